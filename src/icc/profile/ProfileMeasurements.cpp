/*
 * Turns the measurement text or CxF document inside an ICC profile into a colour matrix, and gives
 * the colours of a chart in a wanted type. On the first path FindData picks a tag, GetTagText
 * makes text of it and ReadText parses that as a chart, with GetEmbeddedCxF as the source where no
 * tag was found. The second path starts from a chart and, for a different number of device
 * colours, runs them through the profile that its file spec names. An empty matrix stands for no
 * result.
 */
#include "icc/profile/ProfileMeasurements.h"

#include <algorithm>
#include <cstring>

#include "base/core/AskHost.h"
#include "base/core/Error.h"
#include "base/io/Flate.h"
#include "base/io/ReadAll.h"
#include "base/io/Stream.h"
#include "base/platform/System.h"
#include "base/settings/GlobalSettings.h"
#include "chart/model/ColorChart.h"
#include "color/cie/ICCIntent.h"
#include "color/space/Colors.h"
#include "color/space/ColorTrafo.h"
#include "icc/profile/ICCProfile.h"
#include "icc/tag/ICCDataTags.h"

namespace {

// The first tag present wins, whether or not its text is of any use. Flags of 3 look for trg2,
// targ, CIED and ONXC in this order; without kMeasurementsNewFirst trg2 is left out and targ
// merely stands twice.
const BVICCTag* FindData(const BVICCProfileBasic& profile, u32 flags) {
  const bool isCIE = flags & kMeasurementsCIE;
  const u32 signatures[] = {flags & kMeasurementsNewFirst ? FourCC("trg2") : FourCC("targ"),
                            FourCC("targ"), isCIE ? FourCC("CIED") : FourCC("DevD"),
                            isCIE ? FourCC("ONXC") : FourCC("ONXD")};
  for (const u32 signature : signatures) {
    if (const BVICCTag* tag = profile.FindTag(signature)) return tag;
  }
  return nullptr;
}

BVString GetTagText(const BVICCTag& tag) {
  BVBuffer bytes;
  if (const auto* data = BVCast<BVDataTag>(&tag)) {
    data->WritePayload(&bytes);
    return bytes.GetString();
  }
  BVArray<u8> data = tag.GetData();
  // Raw tag data need not end in a zero, which the string constructor needs to find the end.
  data.Add(0);
  return BVString(reinterpret_cast<const char*>(data.GetData()));
}

// Which of the types on offer is wanted most; -1 for none.
i32 ChooseType(const BVArray<u32>& types, const BVICCProfileBasic& profile, bool isCIE) {
  const u32 first = isCIE ? profile.GetPCS() : profile.GetColorSpace();
  const u32 second = isCIE ? profile.GetColorSpace() : profile.GetPCS();
  for (const u32 wanted : {first, second}) {
    // An exact match beats a compatible type, and both beat the second wish. For the device
    // colours of a CMYK profile with Lab as PCS, the types {Lab, CMYK} give 1.
    const i32 same = types.Find(wanted);
    if (same >= 0) return same;
    for (i32 i = 0; i < types.GetCount(); ++i) {
      if (BVColors::AreTypesCompatible(types.GetAt(i), wanted)) return i;
    }
  }
  return -1;
}

BVMatrix ReadText(const BVString& text, u32 kind, const BVICCProfileBasic& profile, bool isCIE,
                  BVChartInfo* info) {
  if (text.IsEmpty()) return BVMatrix();
  BVColorChart chart;
  chart.ReadText(text, kind);
  if (info) info->CopyAll(chart.GetInfo());
  // The chart chooses among its own CIE types; ChooseType sees a CIE request only when it has
  // none.
  if (isCIE && chart.FindColorType(kClassCIE) != 0) return chart.GetData(kClassCIE);
  BVArray<u32> types;
  for (const BVMatrix& data : chart.GetAllData()) types.Add(data.GetType());
  const i32 chosen = ChooseType(types, profile, isCIE);
  return chosen < 0 ? BVMatrix() : chart.GetDataAt(chosen);
}

// A wanted type of 0 takes anything. Two CIE types fit each other because GetMeasurementColors
// converts between them at its end.
bool Fits(u32 wanted, u32 type) {
  return wanted == 0 || wanted == type ||
         (BVColors::IsCIEType(wanted) && BVColors::IsCIEType(type));
}

}  // namespace

BVMatrix GetProfileMeasurementData(const BVICCProfileBasic& profile, u32 flags, BVChartInfo* info) {
  const bool isCIE = flags & kMeasurementsCIE;
  const BVICCTag* tag = FindData(profile, flags);
  try {
    if (!tag && !(flags & kMeasurementsFromCxF)) return BVMatrix();
    return NormalizeSpectralData(
        tag ? ReadText(GetTagText(*tag), BVFileSpec::kText, profile, isCIE, info)
            : ReadText(GetEmbeddedCxF(profile), BVFileSpec::kCxF, profile, isCIE, info));
  } catch (const BVError& error) {
    // A cancelled operation has to reach the caller, while another BVError counts as no data. A
    // tag that was found but cannot be read does not lead on to the CxF document.
    if (error.GetCode() == BVError::Cancel) throw;
    return BVMatrix();
  }
}

BVMatrix GetMeasurementColors(const BVColorChart& measurements, u32 type,
                              const BVMatrix& deviceColors, BVChartInfo* info) {
  const bool isCIE = BVColors::IsCIEType(type);
  BVMatrix result = measurements.GetData(type);
  if (isCIE && result.IsEmpty()) result = measurements.GetData(kClassCIE);
  if (info) *info = measurements.GetInfo();

  const BVFileSpec& file = measurements.GetFileSpec();
  // The number of patches decides whether the measured colours answer the question. If neither
  // direction of the profile suits the types, the measured result stays.
  if (deviceColors.GetCols() > 0 && deviceColors.GetCols() != result.GetCols() &&
      file.GetFileKind() == BVFileSpec::kProfile) {
    BVICCProfile profile;
    profile.ReadFile(file);
    const u32 space = profile.GetColorSpace(), pcs = profile.GetPCS();
    if (deviceColors.GetType() == space && Fits(type, pcs)) {
      result = profile.GetForwardTrafo(kIntentAbsolute)->ApplyMatrix(deviceColors);
    } else if (deviceColors.GetType() == pcs && Fits(type, space)) {
      result = profile.GetInverseTrafo(kIntentAbsolute)->ApplyMatrix(deviceColors);
    }
  }
  // kClassCIE accepts whichever CIE type came out, so only a request for a particular one, such as
  // Lab when the result is XYZ, needs the conversion.
  const bool mustConvert =
      isCIE && type != kClassCIE && !result.IsEmpty() && result.GetType() != type;
  return mustConvert ? ConvertColors(type, result) : result;
}

BVMatrix LoadMeasurementColors(const BVFileSpec& file, u32 type, const BVMatrix& deviceColors,
                               BVChartInfo* info) {
  if (!BVSystem::FileExists(file)) return BVMatrix();
  return GetMeasurementColors(BVColorChart(file), type, deviceColors, info);
}

BVString GetEmbeddedCxF(const BVICCProfileBasic& profile) {
  const BVICCTag* tag = profile.FindTag(FourCC("CxF "));
  if (!tag) return {};
  BVArray<u8> data = tag->GetData();
  u64 size = static_cast<u64>(data.GetCount());
  // The size is taken before the zero is added, so that the zero ends plain text but is not
  // counted as packed data. The pointer is taken after it, since a growing array may move.
  data.Add(0);
  const u8* const start = data.GetData();
  if (tag->GetTypeSignature() != FourCC("ZXML")) {
    return BVString(reinterpret_cast<const char*>(start));
  }
  // The packed text stands behind a few bytes that differ.
  const void* packed = size > 0 ? std::memchr(start, 'x', size) : nullptr;
  if (!packed) return {};
  size -= static_cast<u64>(static_cast<const u8*>(packed) - start);
  // Declared outside the try block so that it outlives the filter reading from it.
  BVBuffer input(packed, size), text;
  // Measurements are packed to a tenth of their size.
  const i64 explained = (i64{16} << 20) + 100 * static_cast<i64>(size);
  const i64 limit = std::min(i64{BVGlobalSettings::GetInt("MaxCxFBytes", i32{1} << 28)}, explained);
  const BVHostScope nobody(nullptr);  // others may be waiting for the list of profiles
  try {
    FlateDecode filter;
    filter.SetStream(&input);
    ReadAll(&filter, text, static_cast<u64>(limit > 0 ? limit : 0));
    filter.ReleaseStream();
  } catch (const BVError&) {
    return {};
  }
  // Each takes hundreds of bytes once it is read.
  constexpr i64 kMostElements = 1'000'000;
  const u8* const letters = text.GetData();
  // Counting '<' avoids parsing the text first. An element with an end tag counts twice, as in
  // <L>50</L>.
  if (std::count(letters, letters + text.GetSize(), '<') > kMostElements) return {};
  return text.GetString();
}
