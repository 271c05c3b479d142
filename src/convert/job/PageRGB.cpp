#include "convert/job/PageRGB.h"

#include "base/io/Stream.h"
#include "math/linear/Algebra.h"
#include "pdf/document/CalProfiles.h"
#include "pdf/document/ColorSpace.h"
#include "pdf/document/Forgiving.h"
#include "pdf/document/OutputIntents.h"

namespace {

constexpr u64 kMaxProfileSize = u64{1} << 28;

bool HasPrimaries(const BVICCProfile& profile) {
  return profile.FindTag(FourCC("rXYZ")) && profile.FindTag(FourCC("gXYZ")) &&
         profile.FindTag(FourCC("bXYZ"));
}

BVMatrix GetPrimaries(const BVICCProfile& profile) {
  BVVector red, green, blue;
  profile.GetPrimaryXYZ(red, green, blue);
  BVMatrix primaries;
  for (const BVVector& primary : {red, green, blue}) primaries.InsertColumn(-1, primary);
  return primaries;
}

// Whether the first mixes the primaries of the second, but for what programs round.
bool Holds(const BVICCProfile& wide, const BVICCProfile& other) {
  constexpr double kRounding = 0.01;
  const BVMatrix inverse = Invert(GetPrimaries(wide), kInvertOrEmpty);
  return !inverse.IsEmpty() && Multiply(inverse, GetPrimaries(other)).GetMin() > -kRounding;
}

}  // namespace

PageRGB::PageRGB(const BVPtr<BVICCProfile>& usual)
    : usual_(usual && HasPrimaries(*usual) ? usual : nullptr), profile_(usual_) {}

const BVPtr<BVICCProfile>& PageRGB::Read(const PDFObj& space) {
  const auto [known, isNew] = known_.try_emplace(space.ArrayAt(1).GetSameHash());
  BVPtr<BVICCProfile>& profile = known->second;
  if (!isNew) return profile;
  TryPDFEntry([&] {
    BVPtr<BVICCProfile> read;
    if (GetPDFColorSpaceFamily(space) == "CalRGB"_pdf) {
      read = NewCalRGBProfile(space);
    } else {
      const BVPtr<BVStream> data = space.ArrayAt(1).OpenStream(PDFStream::kDecoded);
      read = ReadPDFProfile(data.Get(), kMaxProfileSize);
    }
    if (HasPrimaries(*read)) profile = read;
  });
  return profile;
}

void PageRGB::Widen(const BVArray<PDFPagePaint>& pages) {
  if (!profile_) return;
  for (const PDFPagePaint& page : pages) {
    for (const PDFObj& space : page.profileSpaces) {
      const BVPtr<BVICCProfile>& own = Read(space);
      if (own && ::Holds(*own, *profile_) && !::Holds(*profile_, *own)) profile_ = own;
    }
  }
}

bool PageRGB::Holds(const BVPtr<BVICCProfile>& profile, const PDFPagePaint& page) {
  if (!profile) return false;
  for (const PDFObj& space : page.profileSpaces) {
    const BVPtr<BVICCProfile>& own = Read(space);
    if (!own || !::Holds(*profile, *own)) return false;
  }
  return true;
}
