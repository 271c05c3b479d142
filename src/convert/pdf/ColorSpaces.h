// What the colour spaces of a document become, and the transforms that convert colours with them.
// Equal requests get equal answers, from a cache that lasts as long as the document.
#pragma once

#include <functional>
#include <optional>
#include <unordered_map>

#include "base/settings/GlobalSettings.h"
#include "convert/pdf/ColorProcessor.h"
#include "convert/pdf/OwnProfiles.h"

struct PDFConvertedSpace {
  PDFObj space;               // null: the colours keep their space
  BVPtr<BVTrafo> trafo;       // between colour values of the library; null: their values stay
  bool dependsOnUse = false;  // images and vector content get different answers
};

class PDFColorSpaces {
 public:
  explicit PDFColorSpaces(PDFColorProcessor& processor) : processor_(processor) {}

  // `space` is a name, an array or a reference to one.
  PDFConvertedSpace Convert(const PDFObj& space, const PDFColorUse& use);

  // The space that an image or a shading means: "DefaultRGB" and its kin among the spaces of the
  // content, which may be null, stand for those of devices.
  static PDFObj GetMeantSpace(const PDFObj& space, const PDFObj& colorSpaces);
  // What the result for an image or a shading depends on besides itself: such a space and, where
  // asked for, the intent and the black point.
  BVString DescribeUse(const PDFObj& object, bool byIntent, const PDFColorUse& use) const;

  // The space of a device with named inks; made once for each type.
  PDFObj GetNColorSpace(BVProfileSpec& profile, u32 colorType);
  PDFObj GetLabSpace();
  PDFObj GetNamedCMYK();  // the four inks by their names
  PDFObj GetNoneSpace();  // whose colours are never seen
  // Of the process colours, where their white is the paper of another device that the output shows.
  // Null where the output has paper of its own.
  PDFObj GetPaperSpace();
  // What stands for converted colours: the inks of the destination, its profile if the options and
  // the caller want that, a device space or Lab. Error 10 for other types.
  PDFObj GetResultSpace(BVProfileSpec& profile, u32 colorType, bool mayEmbed);
  // A DeviceN space without some of its inks. Without any left, all are called "None".
  PDFObj ReduceDeviceN(const PDFObj& space, const BVArray<i32>& dropped);
  // The same, but that colours keep their values: some inks are called "None".
  PDFObj HideInks(const PDFObj& space, const BVArray<i32>& hidden);
  // Which of cyan, magenta and yellow has no part in the mixtures that an ink of a DeviceN space
  // stands for: 0, which is cyan, for orange.
  i32 GetOppositeInk(const PDFObj& space, i32 ink);
  // The profile of an ICCBased space, by its stream. Null when it cannot be read, or is for another
  // number of channels than the colours of the space have.
  BVPtr<BVICCProfile> GetICCBasedProfile(const PDFObj& stream);
  // Whether a space stands for the printing condition of the output; at a higher level by its
  // profile, not only by its type.
  bool MatchesOutputCondition(const PDFObj& space, i32 level);

 private:
  class Request;
  struct CacheEntry {
    PDFObj space;
    PDFColorUse use;
    PDFConvertedSpace result;
  };
  struct NColorSpace {
    u32 colorType;
    PDFObj space;
  };

  struct InkLooks {
    PDFObj space;
    BVArray<i32> opposites;  // of all inks
  };

  PDFOwnProfiles& GetOwnProfiles();
  PDFObj FindPaperSpace();
  PDFObj GetReduced(const PDFObj& space, const BVInkColorSpace& inks,
                    const std::function<PDFObj()>& make);
  PDFObj ChooseSpace(BVProfileSpec& profile, u32 type, bool mayEmbed);

  PDFColorProcessor& processor_;
  // For those who look for a fault: the transforms of all documents are published.
  const bool registers_ = BVGlobalSettings::GetBool("RegisterTrafos");
  std::unordered_multimap<u64, CacheEntry> cache_;  // by PDFObj::GetSameHash
  BVArray<NColorSpace> nColorSpaces_;
  BVArray<PDFObj> reducedSpaces_;
  BVArray<InkLooks> inkLooks_;
  std::unordered_map<u32, BVPtr<BVICCProfile>> profiles_;  // by the numbers of their streams
  std::optional<u64> profileBudget_;                       // bytes that further ones may have
  std::optional<PDFOwnProfiles> ownProfiles_;
  PDFObj labSpace_, namedCMYK_, noneSpace_;
  std::optional<PDFObj> paperSpace_;
  i32 depth_ = 0;
};
