// One tag of an ICC profile: its signature, its type and a block of data. Types that mean something
// to the library have a class of their own, which CreateICCTag picks; all others stay raw and are
// written back byte by byte.
//
// Profiles hold tags by reference, and the copies of a profile share them: what is set in a tag
// changes in all of them. Nothing that asks a tag changes it, so any number of threads may read
// one. Whoever sets something must be alone with it.
//
// Tags come from strangers. Data that contradict themselves stay as they were read, and whatever
// needs them is error 31.
#pragma once

#include "base/core/Templates.h"

class BVStream;
class BVXStream;

class BVICCTag : public BVObject {
 public:
  BV_CLASS_NAME(BVICCTag, BVObject)

  explicit BVICCTag(u32 signature = 0, u32 type = FourCC("bina"))
      : signature_(signature), type_(type) {}

  virtual BVPtr<BVICCTag> Clone() const;  // without the offset

  u32 GetSignature() const { return signature_; }
  void SetSignature(u32 signature) { signature_ = signature; }
  u32 GetTypeSignature() const { return type_; }
  void SetTypeSignature(u32 type);
  bool IsCompatible() const;  // whether a tag of this signature may be of this type

  // Where the tag stands in the file that it was read from, counted from the start of the profile;
  // 0 for a new one. The size includes the 8 bytes in front of the data. Both are known before the
  // data are read, which SetSize is for.
  u32 GetOffset() const { return offset_; }
  void SetOffset(u32 offset) { offset_ = offset; }
  u32 GetSize() const { return size_; }
  void SetSize(u32 size) { size_ = size; }
  u64 GetPaddedSize() const { return (u64{size_} + 3) & ~u64{3}; }

  // What stands behind the type, with all numbers in the byte order of files. Asking costs no copy,
  // except for tables of 16-bit samples.
  BVArray<u8> GetData() const;
  void SetData(const BVArray<u8>& data);
  void SetTextData(const BVString& text);  // the bytes of the text and a 0
  void ShareData(const BVICCTag& other);   // type and data; no copy where the classes are the same
  bool HasData() const { return !data_.IsEmpty(); }
  bool IsSameData(const BVICCTag& other) const;  // the type included

  // Reads type and data of the size that was set; error 19 when the stream ends before.
  void Read(BVStream* stream);
  void Write(BVStream* stream) const;  // with the padding; error 33 when the data were never read

  // For people: the contents as text, the way back (which does nothing where a class has none), and
  // the contents in a line.
  virtual void Dump(BVXStream& text) const;
  virtual void SetText(const BVString& text);
  virtual BVString GetSummary() const;

 protected:
  // The bytes from `start` to `end` of the data are 16-bit samples, which are kept in the byte
  // order of this machine, ready for use.
  struct Samples {
    i32 start = 0;
    i32 end = 0;
  };
  virtual Samples FindSamples(const BVArray<u8>& data) const;

  // The data as they are kept: with samples in the byte order of this machine.
  const BVArray<u8>& GetStored() const { return data_; }
  u8* EditStored() { return data_.GetBuffer(); }

 private:
  BVArray<u8> data_;
  Samples samples_;
  u32 signature_;
  u32 type_;
  u32 offset_ = 0;
  u32 size_ = 8;
};

// A tag of the class that knows the type. The signature 'chad' decides alone.
BVPtr<BVICCTag> CreateICCTag(u32 type, u32 signature);
bool IsICCTagTypeAllowed(u32 type, u32 signature);

extern template class BVArray<BVPtr<BVICCTag>>;
