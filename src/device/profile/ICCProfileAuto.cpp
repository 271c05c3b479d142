/*
 * Fills the header from the colour types at both ends of the given transforms, then adds one
 * table, or does the same for a list of named colours. Each public method goes through SetSpaces
 * before it adds its tag. The two that build tables differ in their test for a device link: from
 * Lab to RGB, SetTrafos makes an abstract profile and SetTrafo a link.
 */
#include "device/profile/ICCProfileAuto.h"

#include "chart/model/ColorChart.h"
#include "color/space/Colors.h"
#include "color/space/ColorTrafo.h"
#include "color/table/LinkTrafos.h"
#include "device/profile/LutStages.h"
#include "icc/tag/ICCColorTags.h"
#include "icc/tag/ICCDataTags.h"
#include "math/grid/GridPoints.h"

namespace {

constexpr u32 kLink = FourCC("link"), kAbstract = FourCC("abst");

// The first transform with a type other than 0 decides, so the order of the list is an order of
// preference. Nulls are passed over.
template <class GetType>
u32 FindType(std::initializer_list<BVTrafo*> trafos, GetType getType) {
  for (BVTrafo* trafo : trafos) {
    if (const u32 type = trafo ? getType(*trafo) : 0) return type;
  }
  BVRaise(BVError::ArgErr, "BVICCProfileAuto", 30);
}

}  // namespace

void BVICCProfileAuto::SetSpaces(u32 deviceClass, u32 srcType, u32 dstType) {
  GetHeader().deviceClass = deviceClass;
  GetHeader().colorSpace = srcType;
  GetHeader().pcs = dstType;
  if (deviceClass != kLink) {
    // Only a missing tag is added, so a white or a sequence from before stays when the spaces are
    // set again.
    if (!FindTag(FourCC("wtpt"))) SetXYZTag(FourCC("wtpt"), BVColors::GetD50White());
  } else if (!FindTag(FourCC("pseq"))) {
    const BVPtr<BVICCSequenceDescTag> tag = BVNew<BVICCSequenceDescTag>();
    tag->AddProfile(*this);
    AddTag(tag);
  }
}

void BVICCProfileAuto::SetTrafos(BVTrafo* grid, BVTrafo* input, BVTrafo* output, i32 gridSize,
                                 i32 inputEntries, i32 outputEntries, BVProgress* progress) {
  const u32 srcType =
      FindType({grid, input, output}, [](BVTrafo& trafo) { return trafo.GetSrcType(); });
  // Without a grid the outer parts decide: RGB curves in front and CMYK curves behind get a
  // conversion from RGB to CMYK between them.
  const u32 dstType =
      FindType({grid, output, input}, [](BVTrafo& trafo) { return trafo.GetDstType(0); });
  SetSpaces(BVColors::IsDeviceType(srcType) && BVColors::IsDeviceType(dstType) ? kLink : kAbstract,
            srcType, dstType);
  const auto orConverter = [](BVTrafo* trafo, u32 from, u32 to) -> BVPtr<BVTrafo> {
    if (trafo) return BVPtr<BVTrafo>(trafo, false);
    return BVNew<BVDefaultColorTrafo>(from, to);
  };
  LutStages stages;
  stages.input.Append(orConverter(input, srcType, srcType));
  stages.grid.Append(orConverter(grid, srcType, dstType));
  stages.output.Append(orConverter(output, dstType, dstType));
  AddLutTag(*this, FourCC("A2B0"), srcType, dstType, {gridSize, inputEntries, outputEntries},
            stages, progress);
}

void BVICCProfileAuto::SetTrafo(BVTrafo* trafo, i32 gridSize, i32 inputEntries, i32 outputEntries,
                                BVProgress* progress) {
  if (!trafo) return;
  const u32 srcType = trafo->GetSrcType(), dstType = trafo->GetDstType(0);
  SetSpaces(BVColors::IsCIEType(srcType) && BVColors::IsCIEType(dstType) ? kAbstract : kLink,
            srcType, dstType);
  gridSize = CalcGridPoints(trafo->GetSrcDim(), gridSize);
  LutStages stages;
  LinkTrafos(trafo, &stages.input, &stages.grid, &stages.output, gridSize);
  AddLutTag(*this, FourCC("A2B0"), srcType, dstType, {gridSize, inputEntries, outputEntries},
            stages, progress);
}

void BVICCProfileAuto::SetNamedColors(const BVColorChart& colors) {
  const u32 deviceType = colors.FindColorType(kClassDevice);
  const u32 type = colors.FindColorType(kClassCIE);
  // A chart without a known device type counts as CMYK, and one whose colorimetric type is
  // anything but XYZ counts as Lab.
  SetSpaces(FourCC("nmcl"), BVColors::IsKnownType(deviceType) ? deviceType : kColorCMYK,
            type == kColorXYZ ? type : kColorLab);
  const BVPtr<BVNamedColor2TypeTag> tag = BVNew<BVNamedColor2TypeTag>(FourCC("ncl2"));
  // Read back from the header, so that the tag agrees with it.
  tag->SetColorSpaces(GetColorSpace(), GetPCS());
  tag->SetNamedColors(colors);
  AddTag(tag);
}
