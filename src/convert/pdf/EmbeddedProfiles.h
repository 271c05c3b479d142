// Profiles that the converted document carries: as colour spaces, and as its output intent.
#pragma once

#include "convert/pdf/ColorProcessor.h"

struct PDFPaintUse;

class PDFEmbeddedProfiles {
 public:
  explicit PDFEmbeddedProfiles(PDFColorProcessor& processor) : processor_(processor) {}

  // An ICCBased space with the profile, embedded once; null when the options want none, unless it
  // is forced, and for a profile of another type than the wanted one (0 for any).
  PDFObj Embed(BVProfileSpec& profile, u32 colorType, bool force);
  PDFObj Find(const BVProfileSpec& profile) const;  // null when it was not embedded

  // The version of PDF/X that the document claims, and the one that it will have with the output
  // intent that the options want. Empty for none.
  struct PDFXVersions {
    BVString source, destination;
  };
  PDFXVersions GetPDFXVersions() const;
  // Sets, replaces or removes the output intent.
  void SetOutputIntent();
  // What the finished document says that it is (PDF/X, PDF/A, PDF/VT) stays where it is so, if need
  // be by another intent for PDF/A. Other marks go, and the report tells which.
  void KeepTrueMarks();

 private:
  struct Entry {
    BVProfileSpec profile;
    PDFObj space;
  };

  // Where the profile of the new output intent comes from: a file, or an object of the document.
  // Without any the intent is removed.
  struct IntentSource {
    i32 mode;
    BVProfileSpec profile;
    PDFObj object;
    BVString info;             // about the condition that it stands for
    bool isReference = false;  // for more than four inks, which PDF/X only refers to
  };

  IntentSource ChooseIntent() const;
  void RemoveIntent(bool hadIntents);
  void RenewPDFAIntent(const PDFPaintUse& use);
  PDFObj MakeIntent(PDFAtom standard, const PDFObj& profile, const IntentSource& source) const;

  PDFColorProcessor& processor_;
  BVArray<Entry> entries_;
};
