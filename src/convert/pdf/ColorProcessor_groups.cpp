// The groups in which transparent objects of pages and forms are mixed: the colour space that this
// happens in follows the conversion, or is set by options.
#include "color/space/Colors.h"
#include "convert/pdf/ColorSpaces.h"
#include "convert/pdf/EmbeddedProfiles.h"
#include "convert/pdf/Leftovers.h"
#include "convert/setup/Configuration.h"
#include "pdf/document/ColorSpace.h"
#include "pdf/document/PageContents.h"
#include "pdf/document/PageForms.h"
#include "pdf/document/Structure.h"

namespace {

const PDFColorUse kMixing = {.use = kUseImage};

bool IsForm(const PDFObj& holder) {
  return holder.DictGet("Subtype"_pdf).IsName("Form"_pdf);
}

// The group of a page or form, or null.
PDFObj GetGroup(const PDFObj& holder) {
  const PDFObj group = holder.DictGet("Group"_pdf);
  return group.GetType() == PDFObj::kDict ? group : PDFObj();
}

PDFObj GetMixingSpace(const PDFObj& holder) {
  const PDFObj group = GetGroup(holder);
  return group.IsNull() ? PDFObj() : group.DictGet("CS"_pdf);
}

// Nothing can be mixed in a space of named inks. That of the process inks among them takes its
// place.
PDFObj ConvertMixingSpace(PDFColorSpaces& spaces, const PDFObj& space) {
  const PDFObj result = spaces.Convert(space, kMixing).space;
  if (result.IsNull()) return result;
  const PDFAtom family = GetPDFColorSpaceFamily(result);
  if (family != "DeviceN"_pdf && family != "Separation"_pdf) return result;
  const BVInkColorSpace inks = GetPDFInkColorSpace(result);
  const auto shares = [&inks](const BVInkColorSpace& process) {
    return inks.Intersect(process).GetChannelCount() > 0;
  };
  const bool isRGB = !shares(BVInkColorSpace::MakeCMYK()) && shares(BVInkColorSpace::MakeRGB());
  return isRGB ? "DeviceRGB"_pdf : "DeviceCMYK"_pdf;
}

// What the page draws becomes an isolated form, which the page paints. False for a blank page.
bool PutPageInGroup(PDFColorProcessor& processor, const PDFObj& page, bool isOnWhite) {
  const PDFObj form = WrapPDFPageInForm(processor.GetDoc(), page, isOnWhite,
                                        [&processor](const BVString& what, const PDFObj& object) {
                                          processor.ReportDamage(what, object);
                                        });
  if (form.IsNull()) return false;
  processor.GetPageTags().MoveInto(page, form);
  PDFObj group = GetGroup(page);
  if (group.IsNull()) {
    group = processor.GetDoc()->NewDict(false);
    group.DictSet("S"_pdf, "Transparency"_pdf);
  } else {
    group = group.Resolve().Clone();
  }
  group.DictSet("I"_pdf, true);
  form.DictSet("Group"_pdf, group);
  return true;
}

// Objects are not blended with the paper that a proof paints below them.
void KeepPaperOutOfBlending(PDFColorProcessor& processor, const PDFObj& page) {
  if (!processor.GetPDFInfo().HasBlendModes() ||
      processor.GetColorSpaces().GetPaperSpace().IsNull()) {
    return;
  }
  if (!(processor.GetPaintEffects().Find(page) & kPDFBlended) ||
      !PutPageInGroup(processor, page, false))
    return;
  if (GetGroup(page).IsNull()) return;
  const PDFObj group = GetGroup(page).Resolve().Clone();
  group.DictRemove("K"_pdf);  // the paper stays below
  page.DictSet("Group"_pdf, group);
}

// What the options want for one page or form.
class GroupSettings {
 public:
  GroupSettings(PDFColorProcessor& processor, const PDFObj& holder)
      : processor_(processor), settings_(processor.settings), holder_(holder) {}

  void Apply(PDFPageFilter* filter) {
    if (holder_.DictGet("Type"_pdf).IsName("Page"_pdf)) ApplyToPage();
    if (!GetGroup(holder_).IsNull()) SetSpace(filter);
    if (!isPageChanged_) CompareOutputCondition();
  }

 private:
  void Report(const BVString& text) const { processor_.AddConversionInfo(text); }
  void ApplyToPage();
  void AddBackground();
  void SetIsolated(const PDFObj& group);
  void SetSpace(PDFPageFilter* filter);
  BVString ChooseTarget(const PDFObj& space) const;
  PDFObj GetTargetSpace(const PDFObj& space);
  void CompareOutputCondition() const;

  PDFColorProcessor& processor_;
  const ConversionSettings& settings_;
  const PDFObj holder_;
  BVString target_;  // a device space, or the file of a profile
  bool isPageChanged_ = false;
};

void GroupSettings::ApplyToPage() {
  if (settings_.AddDeviceBackground) return AddBackground();
  const BVString space = settings_.PageTransparencyCS;
  const bool setsIsolated = settings_.SetPageGroupIsolated.has_value();
  PDFObj group = GetGroup(holder_);
  if (group.IsNull() && (setsIsolated || !space.IsEmpty())) {
    group = processor_.GetDoc()->NewDict(false);
    group.DictSet("S"_pdf, "Transparency"_pdf);
    holder_.DictSet("Group"_pdf, group);
    isPageChanged_ = true;
    Report("CreatedTransparencyGroup, Page");
  }
  if (!space.IsEmpty() &&
      (group.DictGet("CS"_pdf).IsNull() || settings_.OverwritePageTransparencyCS)) {
    target_ = space;
  }
  if (setsIsolated) SetIsolated(group);
}

// What the page draws becomes a group of its own on white.
void GroupSettings::AddBackground() {
  if (!PutPageInGroup(processor_, holder_, true)) return;
  holder_.DictRemove("Group"_pdf);
  isPageChanged_ = true;
  Report("AddedDeviceBackground");
}

void GroupSettings::SetIsolated(const PDFObj& group) {
  const bool isIsolated = settings_.SetPageGroupIsolated.value_or(false);
  const PDFObj old = group.DictGet("I"_pdf);
  if (old.IsBoolValue(isIsolated)) return;
  group.DictSet("I"_pdf, isIsolated);
  isPageChanged_ = true;
  Report(BVString(old.IsNull() ? "SetPageGroup" : "ChangedPageGroup") +
         (isIsolated ? "Isolated" : "NonIsolated"));
}

void GroupSettings::SetSpace(PDFPageFilter* filter) {
  const PDFObj group = GetGroup(holder_), space = group.DictGet("CS"_pdf);
  PDFObj result;
  if (space.IsNull() && IsForm(holder_)) {
    // What is mixed in the group around it stays there.
    result = GetPDFMixingSpaceAround(filter);
    if (!result.IsNull()) {
      if (!result.IsRef()) result = result.Clone();
      Report("FixedMissingTransparencyCS,");
    }
  } else {
    if (target_.IsEmpty()) target_ = ChooseTarget(space);
    result = GetTargetSpace(space);
  }
  if (result.IsNull()) return;
  group.DictSet("CS"_pdf, result);
  const i32 slash = target_.ReverseFind('/');
  Report(BVString("SetTransparencyCS,") + (IsForm(holder_) ? "Form," : "Page,") +
         target_.Mid(slash + 1));
}

BVString GroupSettings::ChooseTarget(const PDFObj& space) const {
  if (space.IsNull()) return settings_.DefaultTransparencyCS;
  const PDFAtom family = GetPDFColorSpaceFamily(space);
  if (family == "DeviceCMYK"_pdf) return settings_.CMYKTransparencyCS;
  if (family == "DeviceRGB"_pdf) return settings_.RGBTransparencyCS;
  if (family == "DeviceGray"_pdf) return settings_.GrayTransparencyCS;
  return BVString();
}

// Null when the group can keep what it has.
PDFObj GroupSettings::GetTargetSpace(const PDFObj& space) {
  for (const PDFAtom device : {"DeviceCMYK"_pdf, "DeviceRGB"_pdf, "DeviceGray"_pdf}) {
    if (target_ != device.CStr()) continue;
    return !space.IsNull() && GetPDFColorSpaceFamily(space) == device ? PDFObj() : device;
  }
  if (!target_.IsEmpty()) {
    BVProfileSpec profile = MakeProfileSpec(target_);
    return processor_.GetEmbeddedProfiles().Embed(profile, 0, true);
  }
  // Those that are set are converted only if somebody asks for that, too.
  const bool converts =
      processor_.GetOptions().HasKey(key::ConvertTransparencyCS) && settings_.ConvertTransparencyCS;
  if (space.IsNull() || !converts) return PDFObj();
  return ConvertMixingSpace(processor_.GetColorSpaces(), space);
}

// A page that is mixed with what lies below it should do so in the colours of the output.
void GroupSettings::CompareOutputCondition() const {
  enum Level : i32 { kByType = 1, kByProfile = 2 };
  const PDFObj space = GetMixingSpace(holder_);
  if (IsForm(holder_) || space.IsNull() || !GetGroup(holder_).DictGet("I"_pdf).IsBoolValue(false)) {
    return;
  }
  const i32 level = settings_.CompareOutputConditions ? kByProfile : kByType;
  if (!processor_.GetColorSpaces().MatchesOutputCondition(space, level)) {
    processor_.Warn("TransparencyColorSpacesDoesntMatch");
  }
}

void HandleGroup(PDFColorProcessor& processor, const PDFObj& holder, PDFPageFilter* filter) {
  // Others may have the same group, and soft masks keep theirs.
  if (holder.DictGet("Group"_pdf).IsRef() && !GetGroup(holder).IsNull()) {
    holder.DictSet("Group"_pdf, GetGroup(holder).Resolve().Clone());
  }
  if (processor.settings.SetTransparencyCS) {
    return GroupSettings(processor, holder).Apply(filter);
  }
  const PDFObj space = GetMixingSpace(holder);
  if (space.IsNull() || !processor.settings.ConvertTransparencyCS) return;
  const PDFObj result = ConvertMixingSpace(processor.GetColorSpaces(), space);
  if (result.IsNull() || PDFObj::Equals(result, space)) return;
  processor.GetLeftovers().AddGroup(space, result);
  GetGroup(holder).DictSet("CS"_pdf, result);
  processor.AddConversionInfo(BVString("ConvertTransparencyCS, ") +
                              (IsForm(holder) ? "Form," : "Page,"));
}

}  // namespace

PDFObj GetPDFMixingSpaceAround(const PDFPageFilter* filter) {
  PDFObj space;
  for (; filter && space.IsNull(); filter = filter->GetParentFilter()) {
    space = GetMixingSpace(filter->GetContentObject());
  }
  return space;
}

void PDFColorProcessor::HandleFormGroup(const PDFObj& form, PDFPageFilter* filter) {
  HandleGroup(*this, form, filter);
}

void PDFColorProcessor::HandlePageGroup(const PDFObj& page) {
  KeepPaperOutOfBlending(*this, page);
  HandleGroup(*this, page, nullptr);
}
