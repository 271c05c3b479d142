// The RGB that pages are drawn in on their way to another device: that of pictures without a
// profile, or a wider one that a page brings along.
#pragma once

#include <map>

#include "convert/pdf/PagePaint.h"
#include "icc/profile/ICCProfile.h"

class PageRGB {
 public:
  // Without primaries, as displays have them, a profile is of no use here. It may be null.
  explicit PageRGB(const BVPtr<BVICCProfile>& usual);

  void Widen(const BVArray<PDFPagePaint>& pages);
  const BVPtr<BVICCProfile>& GetProfile() const { return profile_; }
  // What RGB without a profile is, and what pages mix their colours in.
  const BVPtr<BVICCProfile>& GetUsualProfile() const { return usual_; }
  // Whether no colour of the page is lost. Never without a profile.
  bool Holds(const PDFPagePaint& page) { return Holds(profile_, page); }
  bool IsWide(const PDFPagePaint& page) { return profile_ != usual_ && !Holds(usual_, page); }

 private:
  bool Holds(const BVPtr<BVICCProfile>& profile, const PDFPagePaint& page);
  // Null for one that cannot be read, or has no primaries.
  const BVPtr<BVICCProfile>& Read(const PDFObj& space);

  const BVPtr<BVICCProfile> usual_;
  BVPtr<BVICCProfile> profile_;
  std::map<u64, BVPtr<BVICCProfile>> known_;  // by their streams or dictionaries
};
