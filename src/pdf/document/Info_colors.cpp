/*
 * Gathers the colour spaces of a document, derives the spot colours and an index from ink names to
 * spaces, and looks up the colour of an ink. CollectColorSpaces reads resources_, images_ and
 * shadings_, so these must be filled before it. The other collectors work on the colorSpaces_ that
 * it leaves, and CollectSpacesOfInks also needs the colorantSpaces_ from CollectDeviceNColorants.
 * The lookups at the end use nothing but that index, so an ink missing there has no colour.
 */
#include <cstring>
#include <set>

#include "base/settings/Lib.h"
#include "color/space/Colors.h"
#include "math/trafo/TrafoList.h"
#include "pdf/document/ColorSpace.h"
#include "pdf/document/ColorTrafos.h"
#include "pdf/document/Forgiving.h"
#include "pdf/document/Info.h"
#include "pdf/object/Doc.h"

namespace {

// An array that holds the family name alone, like [/Separation], does not count, so callers may
// read element 1.
bool IsArrayOf(const PDFObj& space, PDFAtom family) {
  return space.GetType() == PDFObj::kArray && space.ArraySize() > 1 &&
         space.ArrayAt(0).IsName(family);
}

bool NamesInks(const PDFObj& space) {
  return IsArrayOf(space, "Separation"_pdf) || IsArrayOf(space, "DeviceN"_pdf);
}

// The comparison is exact: a separation called "black" is no process ink here and ends up among
// the spot colours.
bool IsProcessInk(const BVString& name) {
  for (const char* known : {"None", "Cyan", "Magenta", "Yellow", "Black", "All"}) {
    if (name == known) return true;
  }
  return false;
}

// Some programs write Lab as three channels with a profile, whose header alone tells that they are
// not RGB. Then the space gets the alternate that it lacks.
void NameLabProfile(PDFDoc& doc, const PDFObj& space) {
  if (!IsArrayOf(space, "ICCBased"_pdf)) return;
  const PDFObj profile = space.ArrayAt(1);
  if (profile.GetType() != PDFObj::kStream || profile.DictGetInt("N"_pdf, 0) != 3) return;
  // An ICC header keeps the signature of its colour space in bytes 16 to 19. The buffer starts as
  // zeros, so a stream that is too short fails the comparison below.
  char header[20] = {};
  profile.OpenStream(PDFStream::kDecoded)->Read(header, sizeof header);
  if (std::memcmp(header + 16, "Lab ", 4) != 0) return;
  // This changes the stream's own dictionary, so other spaces that refer to the same profile get
  // the alternate too.
  profile.DictSet("Alternate"_pdf, MakePDFLabColorSpace(doc));
}

}  // namespace

void PDFInfo::AddColorSpace(const PDFObj& space, u32 use) {
  if (space.IsNull()) return;
  // A space that is new gets a flag word of 0 at the same time, which keeps both lists at equal
  // length and index. Later finds of the same space only add their bits.
  if (colorSpaces_.Add(space)) colorSpaceFlags_.Add(0);
  colorSpaceFlags_.ElementAt(colorSpaces_.Find(space)) |= use;
}

void PDFInfo::CollectColorSpaces() {
  PDFObjList lists;  // which many resources may share
  ForEachGoodEntry(resources_, [&](const PDFObj& resources) {
    const PDFObj& spaces = resources.DictGet("ColorSpace"_pdf);
    if (spaces.GetType() != PDFObj::kDict || !lists.Add(spaces)) return;
    for (i32 i = 0; i < spaces.DictSize(); ++i) {
      const PDFAtom key = spaces.DictKeyAt(i);
      const bool isNote = key == "_BV_VALUES"_pdf || key == "_BV_MAP"_pdf;
      if (!isNote) AddColorSpace(spaces.DictValueAt(i), kListed);
    }
  });
  for (const Image& image : images_) {
    const PDFObj& space = image.object.DictGet("ColorSpace"_pdf);
    AddColorSpace(space.IsNull() ? image.object.DictGet("CS"_pdf) : space, kUsedByImage);
  }
  for (const PDFObj& shading : shadings_) {
    const PDFObj::Type type = shading.GetType();
    if (type != PDFObj::kDict && type != PDFObj::kStream) continue;
    AddColorSpace(shading.DictGet("ColorSpace"_pdf), kUsedByShading);
  }
  // Runs backwards from the count at the start, so bases that are appended on the way are not
  // visited themselves. A base takes over the flags of its Indexed space: if an image uses the
  // latter, the base gets kUsedByImage | kBaseOfIndexed.
  for (i32 i = colorSpaces_.GetCount() - 1; i >= 0; --i) {
    const PDFObj space = GetColorSpaces().GetAt(i);
    if (!IsArrayOf(space, "Indexed"_pdf)) continue;
    AddColorSpace(space.ArrayAt(1), colorSpaceFlags_.GetAt(i) | kBaseOfIndexed);
  }
  ForEachGoodEntry(colorSpaces_, [&](const PDFObj& space) {
    // No further than the alternate, which may lead back.
    NameLabProfile(*doc_, NamesInks(space) ? PDFObj(space.ArrayAt(2)) : space);
  });
}

void PDFInfo::CollectSpotColors() {
  // The set drops duplicates and sorts, so the channel order does not depend on where the document
  // names an ink.
  std::set<BVString> names;
  ForEachGoodEntry(colorSpaces_, [&](const PDFObj& space) {
    if (!NamesInks(space)) return;
    for (const BVString& name : GetPDFInkNames(space)) {
      if (!IsProcessInk(name)) names.insert(name);
    }
  });
  spotColors_ = BVInkColorSpace();
  for (const BVString& name : names) spotColors_.AddChannel(name);
}

void PDFInfo::CollectDeviceNColorants() {
  ForEachGoodEntry(colorSpaces_, [&](const PDFObj& space) {
    if (!IsArrayOf(space, "DeviceN"_pdf)) return;
    const PDFObj& colorants = space.ArrayAt(4).DictGet("Colorants"_pdf);
    if (colorants.GetType() != PDFObj::kDict) return;
    // The keys of the dictionary are not kept, as CollectSpacesOfInks takes the names from the
    // spaces themselves.
    for (i32 i = 0; i < colorants.DictSize(); ++i) colorantSpaces_.Add(colorants.DictValueAt(i));
  });
}

void PDFInfo::CollectSpacesOfInks() {
  // The member pointer chooses which of the two lists of an ink is filled.
  const auto collect = [&](const PDFObjList& spaces, BVArray<PDFObj> InkSpaces::*list) {
    ForEachGoodEntry(spaces, [&](const PDFObj& space) {
      if (!NamesInks(space)) return;
      // Several names of one space may share a key; the set makes sure that the space is listed
      // once under it.
      std::set<std::string> keys;
      for (const BVString& name : GetPDFInkNames(space)) keys.insert(BVItemNames::GetKey(name));
      for (const std::string& key : keys) (spacesOfInks_[key].*list).Add(space);
    });
  };
  collect(colorSpaces_, &InkSpaces::colorSpaces);
  collect(colorantSpaces_, &InkSpaces::colorantSpaces);
}

// Asks the CMYK ink space instead of IsProcessInk, so the answer can differ from spotColors_:
// "black" is no spot here, while "All" is one.
bool PDFInfo::HasSpotColorSpaces() const {
  const BVInkColorSpace process = BVInkColorSpace::MakeCMYK();
  bool hasSpots = false;
  ForEachGoodEntry(colorSpaces_, [&](const PDFObj& space) {
    if (NamesInks(space) && !process.Contains(GetPDFInkColorSpace(space))) hasSpots = true;
  });
  return hasSpots;
}

BVArray<PDFObj> PDFInfo::FindSpacesOfColorant(const BVString& colorant, u32 sources) const {
  const auto spaces = spacesOfInks_.find(BVItemNames::GetKey(colorant));
  if (spaces == spacesOfInks_.end()) return {};
  const BVArray<PDFObj>& listed = spaces->second.colorSpaces;
  BVArray<PDFObj> found;
  const auto addAll = [&](PDFAtom family, bool alone) {
    ForEachGoodEntry(listed, [&](const PDFObj& space) {
      if (!IsArrayOf(space, family)) return;
      if (!alone || GetPDFColorSpaceComponentCount(space) == 1) found.Add(space);
    });
  };
  // Has to come first, since it replaces the whole list where the later steps append. The order of
  // the steps is the order of preference for FindColorSpacesWithColorant.
  if (sources & kColorantsOfDeviceN) found = spaces->second.colorantSpaces;
  if (sources & kSeparations) addAll("Separation"_pdf, false);
  if (sources & kDeviceN) {
    addAll("DeviceN"_pdf, true);  // those that have no other ink tell most about it
    // Spaces with a single ink are added a second time, which changes nothing for a caller that
    // takes the first match.
    addAll("DeviceN"_pdf, false);
  }
  return found;
}

BVVector PDFInfo::FindColorSpacesWithColorant(const BVString& colorant, u32 type, u32 sources,
                                              bool mustExist, double tint) const {
  const BVArray<PDFObj> found = FindSpacesOfColorant(colorant, sources);
  if (found.IsEmpty()) {
    if (mustExist) BVRaise(BVError::NotFound, "PDFInfo", __LINE__, colorant.CStr());
    return {};
  }
  i32 choice = 0;
  // Going backwards leaves the first match in choice. With Gold as Separation on Lab and as
  // DeviceN on CMYK, found holds Lab, CMYK, CMYK; asking for CMYK sets 2, then 1. With type 0 or
  // no match, choice stays 0, the most preferred space.
  for (i32 i = found.GetCount() - 1; i >= 0 && type; --i) {
    if (GetPDFColorSpaceType(found[i].ArrayAt(2)) == type) choice = i;
  }
  const PDFObj& space = found.GetAt(choice);
  BVVector color;
  // An ink whose function is damaged has no colour, like one without a function.
  TryPDFEntry([&] {
    const BVPtr<BVTrafoList> tints = NewPDFTintTrafo(space);
    if (!tints) return;
    const BVInkColorSpace inks = GetPDFInkColorSpace(space);
    BVVector amounts(inks.GetChannelCount(), BVColors::GetNColorType(inks.GetChannelCount()));
    amounts[inks.FindChannel(colorant)] = tint;
    color = tints->Apply(amounts);
  });
  // An empty vector means that the function is missing or failed; this raises the same error as an
  // unknown ink.
  if (color.GetDim() == 0 && mustExist) {
    BVRaise(BVError::NotFound, "PDFInfo", __LINE__, colorant.CStr());
  }
  return color;
}
