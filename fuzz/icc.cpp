// Seeds: tests/data/icc
#include "base/core/Error.h"
#include "base/io/XStream.h"
#include "base/settings/DataBase.h"
#include "color/cie/ICCIntent.h"
#include "fuzz/Fuzz.h"
#include "icc/display/Gamma.h"
#include "icc/profile/ICCProfile.h"
#include "icc/profile/ProfileIdentity.h"
#include "icc/profile/ProfileInks.h"
#include "icc/profile/ProfileMeasurements.h"
#include "icc/profile/ProfileSettings.h"
#include "icc/tag/ICCColorTags.h"
#include "icc/tag/ICCDataTags.h"
#include "math/trafo/Trafo.h"

namespace {

// What the library asks of every profile that it finds.
void AskEverything(const BVICCProfileBasic& profile) {
  const auto ask = [](auto question) {
    try {
      question();
    } catch (const BVError&) {
      // One bad tag does not keep the others from being used.
    }
  };
  ask([&] { GetCharacterizationName(profile); });
  ask([&] { GetProfileSettings(profile); });
  for (const u32 flags : {0, 1, 2, 4, 6}) ask([&] { GetProfileMeasurementData(profile, flags); });
  for (const bool outputSide : {false, true}) {
    ask([&] { GetProfileInkNames(profile, outputSide, true); });
    ask([&] { GetProfileInkName(profile, 3, outputSide); });
    ask([&] { GetProfileInkColor(profile, 3, outputSide); });
  }
  if (const auto* links = BVCast<BVICCSequenceIdentifierTag>(profile.FindTag(FourCC("psid")))) {
    ask([&] {
      for (const auto& record : links->GetRecords()) record.description->GetText();
    });
  }
}

// A few colours through every transform that the profile has.
void Convert(const BVICCProfile& profile) {
  for (const i32 intent : {kIntentPerceptual, kIntentAbsolute, kIntentBlackCompensation}) {
    for (const bool forward : {true, false}) {
      try {
        const BVPtr<BVTrafo> trafo =
            forward ? profile.GetForwardTrafo(intent) : profile.GetInverseTrafo(intent);
        if (!trafo) continue;
        for (const double level : {0.0, 40.0, 1e9}) {
          BVVector color(trafo->GetSrcDim(), trafo->GetSrcType());
          color += level;
          trafo->Apply(color);
        }
      } catch (const BVError&) {
        // Many have no such transform.
      }
    }
  }
}

}  // namespace

void Fuzz(const std::string& data) {
  BVBuffer file(data.data(), data.size());
  BVICCProfile profile;
  profile.Read(&file);
  BVNullStream nothing;
  BVXStream text(&nothing);
  for (i32 i = 0; i < profile.GetTagCount(); ++i) {
    BVICCTag* tag = profile.GetTagAt(i);
    try {
      if (const auto* colors = BVCast<BVNamedColor2TypeTag>(tag)) colors->GetColors();
      if (tag->GetTypeSignature() == FourCC("vcgt")) BVGamma().SetFromVcgt(tag->GetData());
      tag->GetSummary();
      tag->Dump(text);
    } catch (const BVError&) {
      // One bad tag does not keep the others from being used.
    }
  }
  AskEverything(profile);
  Convert(profile);
  profile.Write(&nothing);
}
