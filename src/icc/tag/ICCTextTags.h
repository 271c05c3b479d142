// Tags that hold texts. All texts are UTF-8 on this side; threads and errors as in ICCTag.h.
#pragma once

#include "icc/tag/ICCTag.h"

class BVICCTextTag : public BVICCTag {
 public:
  BV_CLASS_NAME(BVICCTextTag, BVICCTag)

  explicit BVICCTextTag(u32 signature = 0) : BVICCTag(signature, FourCC("text")) {}

  BVString GetText() const;  // as it stands, up to its first 0

  void Dump(BVXStream& text) const override;
  void SetText(const BVString& text) override;
  BVString GetSummary() const override;  // the first line, of 255 bytes at most
};

// A description whose type was written backwards by some old program, with a text in Mac OS Roman.
class BVCSEDTag : public BVICCTag {
 public:
  BV_CLASS_NAME(BVCSEDTag, BVICCTag)

  explicit BVCSEDTag(u32 signature = 0) : BVICCTag(signature, FourCC("text")) {}

  BVString GetText() const;

  void Dump(BVXStream& text) const override;
  void SetText(const BVString& text) override;  // error 1
  BVString GetSummary() const override;
};

// The description of version 2 profiles: one text three times, as ASCII, Unicode and Mac OS Roman.
// The Unicode form is read where there is one.
class BVICCDescriptionTag : public BVICCTag {
 public:
  BV_CLASS_NAME(BVICCDescriptionTag, BVICCTag)

  explicit BVICCDescriptionTag(u32 signature = 0) : BVICCTag(signature, FourCC("desc")) {}

  BVString GetText() const;
  BVString GetFormerText() const;  // see GetFormerText below

  void Dump(BVXStream& text) const override;
  void SetText(const BVString& text) override;
  BVString GetSummary() const override;
};

// A text in several languages, of which English counts here, or else the first.
class BVICCMLUCTag : public BVICCTag {
 public:
  BV_CLASS_NAME(BVICCMLUCTag, BVICCTag)

  explicit BVICCMLUCTag(u32 signature = 0) : BVICCTag(signature, FourCC("mluc")) {}

  BVString GetText() const;
  BVString GetFormerText() const;
  // Leaves one language, given with its country as four characters; 0 is "enUS".
  void SetLocalText(const BVString& text, u32 language = 0);

  void Dump(BVXStream& text) const override;
  void SetText(const BVString& text) override;
  BVString GetSummary() const override;
};

// As older versions of this library read a name: device links of theirs remember profiles by it.
// Empty for other tags.
BVString GetFormerText(const BVICCTag* tag);
