// Seeds: tests/data/icc
#include "base/core/Error.h"
#include "base/io/XStream.h"
#include "fuzz/Fuzz.h"
#include "icc/display/Gamma.h"
#include "icc/profile/ICCProfileBasic.h"
#include "icc/tag/ICCColorTags.h"

void Fuzz(const std::string& data) {
  BVBuffer file(data.data(), data.size());
  BVICCProfileBasic profile;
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
  profile.Write(&nothing);
}
