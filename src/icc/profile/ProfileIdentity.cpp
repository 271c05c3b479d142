/*
 * Decides whether two ICC profiles are the same, at several levels of strictness. IsSameProfile
 * compares pointers and headers first, then the printing condition if the mode asks for it, and
 * tags last. CompareConditions looks for the condition in the list of output conditions and then
 * in the targ tags, so its answer can depend on whether that list is loaded. DescribeSameDevice
 * also accepts profiles with different contents if they give nearly the same Lab colours.
 */
#include "icc/profile/ProfileIdentity.h"

#include <cmath>

#include "base/core/Error.h"
#include "color/cie/ICCIntent.h"
#include "color/space/Colors.h"
#include "color/space/ColorTrafo.h"
#include "icc/profile/ICCProfile.h"
#include "icc/profile/OutputConditions.h"
#include "icc/tag/ICCTextTags.h"

namespace {

constexpr const char* kReferenceConditions[] = {
    "CGATS21-2-CRPC7", "JCS2011",         "CGATS TR 006",    "JC200103",     "EUROSB104",
    "CGATS21-2-CRPC6", "CGATS21-2-CRPC5", "CGATS TR 001",    "CGATS TR 003", "CGATS TR 005",
    "JCW2003",         "EUROSB204",       "CGATS21-2-CRPC3", "JC200104",     "CGATS21-2-CRPC4",
    "CGATS21-2-CRPC2", "CGATS21-2-CRPC1", "IFRA26",          "JCN2002",      "CGATS TR 002"};

// A tag that both profiles lack does not count as the same.
bool IsSameTag(const BVICCProfileBasic& a, const BVICCProfileBasic& b, u32 signature) {
  const BVICCTag *x = a.FindTag(signature), *y = b.FindTag(signature);
  return x && y && x->IsSameData(*y);
}

enum class Answer { kNo, kYes, kUnknown };

Answer CompareConditions(const BVICCProfileBasic& a, const BVICCProfileBasic& b) {
  const BVOutputConditionList& conditions = GetOutputConditions();
  const auto* first = conditions.FindByProfileDescription(a.GetText(FourCC("desc")));
  const auto* second = conditions.FindByProfileDescription(b.GetText(FourCC("desc")));
  // ISO Coated v2 (ECI) and Coated FOGRA39 (ISO 12647-2:2004) both lead to FOGRA39, hence kYes.
  // ISO Coated leads to FOGRA27, so against either of them it is kNo.
  if (first && second) {
    return first->GetOutputConditionIdentifier() == second->GetOutputConditionIdentifier()
               ? Answer::kYes
               : Answer::kNo;
  }
  const BVString name = GetCharacterizationName(a), otherName = GetCharacterizationName(b);
  if (!name.IsEmpty() && name == otherName) return Answer::kYes;
  if (!name.IsEmpty() && !otherName.IsEmpty()) return Answer::kNo;
  // Equal data speaks for one condition, but different data does not speak against it, so the
  // answer is kUnknown and not kNo.
  const bool hasSameData = IsSameTag(a, b, FourCC("A2B1")) || IsSameTag(a, b, FourCC("targ"));
  return hasSameData ? Answer::kYes : Answer::kUnknown;
}

}  // namespace

// A line DESCRIPTOR "FOGRA39L" yields FOGRA39L and finally FOGRA39, so names with and without the
// L compare equal. The first line with a keyword decides: if its name is no reference condition,
// the result is empty.
BVString GetCharacterizationName(const BVICCProfileBasic& profile) {
  const auto* tag = BVCast<BVICCTextTag>(profile.FindTag(FourCC("targ")));
  if (!tag) return {};
  const BVString text = tag->GetText();
  BVString name;
  for (i32 position = 0; position < text.GetLength() && name.IsEmpty();) {
    const BVString line = text.NextToken(position, false, "\r\n").TrimChars(" \t");
    if (line.Find("BEGIN_DATA") == 0) return {};
    for (const char* keyword : {"ICCHDAT", "DESCRIPTOR", "FILEDESCRIPTOR"}) {
      if (line.Find(keyword) != 0) continue;
      name = line.Mid(BVTextRef(keyword).GetLength()).TrimChars(" \t\"");
      if (!IsReferenceCondition(name)) return {};
      break;
    }
  }
  return name.Find("FOGRA") == 0 ? name.RemoveSuffix("L") : name;
}

bool IsReferenceCondition(const BVString& name) {
  // An L stands for the longer of two sets of measurements.
  if (name.Find("FOGRA") == 0) return name.RemoveSuffix("L").Mid(5).IsInteger();
  for (const char* condition : kReferenceConditions) {
    if (name == condition) return true;
  }
  return false;
}

bool IsSameProfile(const BVICCProfileBasic* a, const BVICCProfileBasic* b, i32 mode) {
  if (a == b) return true;
  // Two nulls have already passed as the same, so this is for a single one.
  if (!a || !b) BVRaise(BVError::ArgErr, "ProfileIdentity", __LINE__);
  const BVICCHeader &header = a->GetHeader(), &otherHeader = b->GetHeader();
  if (mode == kSameHeader) return std::memcmp(&header, &otherHeader, sizeof header) == 0;
  if (header.deviceClass != otherHeader.deviceClass ||
      header.colorSpace != otherHeader.colorSpace || header.pcs != otherHeader.pcs) {
    return false;
  }
  if (mode == kSameCondition) {
    const Answer answer = CompareConditions(*a, *b);
    if (answer != Answer::kUnknown) return answer == Answer::kYes;
  }
  // With equal counts it is enough to look for the tags of a in b, given that no signature occurs
  // twice.
  if (a->GetTagCount() != b->GetTagCount()) return false;
  if (!(a->GetText(FourCC("desc")) == b->GetText(FourCC("desc")))) return false;
  for (i32 i = 0; i < a->GetTagCount(); ++i) {
    const u32 signature = a->GetTagAt(i)->GetSignature();
    // The texts have just been found equal, so here the desc tags may still differ in their bytes.
    if (mode == kSameContents && signature == FourCC("desc")) continue;
    if (!IsSameTag(*a, *b, signature)) return false;
  }
  return true;
}

bool DescribeSameDevice(const BVICCProfile& a, const BVICCProfile& b) {
  const u32 type = a.GetColorSpace();
  if (type != b.GetColorSpace()) return false;
  if (IsSameProfile(&a, &b, kSameContents)) return true;
  if (type != kColorRGB && type != kColorCMYK) return false;
  // Screens have no black ink. Presses with one paper differ in their tints alone.
  const bool isPress = type == kColorCMYK;
  // kColors is in percent. A press takes it as it is, while for RGB 100 becomes 255 and 39 becomes
  // 99.45.
  const double near = isPress ? 1 : 3, full = isPress ? 1 : 2.55;
  constexpr double kColors[][4] = {
      {100, 0, 0, 0}, {0, 100, 0, 0}, {0, 0, 100, 0}, {39, 39, 39, 0}, {0, 0, 0, 50}};
  const BVPtr<BVTrafo> toLab[] = {a.GetForwardTrafo(kIntentRelative),
                                  b.GetForwardTrafo(kIntentRelative)};
  for (const auto& color : kColors) {
    // Stopping here skips nothing else, because the colour with black is the last one.
    if (color[3] > 0 && !isPress) break;
    BVVector device(BVColors::GetChannelCount(type), type);
    for (i32 i = 0; i < device.GetDim(); ++i) device[i] = color[i] * full;
    const BVVector x = ConvertColor(kColorLab, toLab[0]->Apply(device)),
                   y = ConvertColor(kColorLab, toLab[1]->Apply(device));
    if (std::hypot(x[0] - y[0], x[1] - y[1], x[2] - y[2]) > near) return false;
  }
  return true;
}
