// Rules for the layers of a document: elements of a layer are converted, keep their colours, or go.
#include <algorithm>

#include "convert/pdf/ConvertPageFilter.h"
#include "pdf/document/Forgiving.h"
#include "pdf/document/OptionalContent.h"
#include "pdf/document/Values.h"

namespace {

// Names that rules may use for elements which have no layer of that name.
constexpr char kHiddenLayers[] = "InvisibleLayers";
constexpr char kBackground[] = "$BACKGROUND";
constexpr char kInkPrefix[] = "SpotColor:";
constexpr char kProcessingSteps[] = "ProcessingSteps";

bool IsGroup(const PDFObj& value) {
  return value.GetType() == PDFObj::kDict && value.DictGet("Type"_pdf).IsName("OCG"_pdf);
}

// The groups that the properties of marked content, or the "OC" of a form or image, stand for.
void AddGroups(const PDFObj& properties, BVArray<PDFObj>& groups) {
  if (properties.GetType() != PDFObj::kDict) return;
  if (IsGroup(properties)) groups.Add(properties);
  if (!properties.DictGet("Type"_pdf).IsName("OCMD"_pdf)) return;
  const PDFObj members = properties.DictGet("OCGs"_pdf);
  if (members.GetType() == PDFObj::kDict) groups.Add(members);
  if (members.GetType() != PDFObj::kArray) return;
  for (i32 i = 0; i < members.ArraySize(); ++i) {
    if (IsGroup(members.ArrayAt(i))) groups.Add(members.ArrayAt(i));
  }
}

i32 FindRule(const PDFLayerRulesLib& rules, const BVString& name, i32 mode) {
  const PDFActiveLayerRuleFilter isActive;
  return rules.FindItem(name, mode, &isActive);
}

// By the name of the layer, or else by the step of production that it says it is for.
i32 FindRule(const PDFLayerRulesLib& rules, const BVString& name, const PDFObj& group) {
  i32 rule = FindRule(rules, name, BVLibBase::kItemIsPattern);
  if (rule >= 0 || group.IsNull()) return rule;
  const PDFObj metadata = group.DictGet("GTS_Metadata"_pdf);
  if (metadata.GetType() != PDFObj::kDict) return -1;
  for (const PDFAtom key : {"GTS_ProcStepsType"_pdf, "GTS_ProcStepsGroup"_pdf}) {
    const PDFObj step = metadata.DictGet(key);
    if (step.IsNull()) continue;
    rule = FindRule(rules, BVString::Format("%s:%s", kProcessingSteps, step.GetName().CStr()),
                    BVLibBase::kItemIsPattern);
    if (rule >= 0) return rule;
  }
  rule = FindRule(rules, kProcessingSteps, BVLibBase::kItemIsPattern);
  return rule >= 0 ? rule
                   : FindRule(rules, BVString(kProcessingSteps) + ":All", BVLibBase::kExactName);
}

}  // namespace

void PDFConvertPageFilter::SetUpLayerRules() {
  const BVICCColorMatcher* const matcher = processor_.GetColorMatcher();
  if (!matcher || !matcher->settings.layerRules) return;
  const auto* const rules =
      dynamic_cast<const PDFLayerRulesLib*>(matcher->settings.layerRules.GetOrNull());
  if (!rules || rules->GetItemCount() < 1) return;
  layerRules_ = rules;
  rulesNameInks_ = FindRule(*rules, BVString(kInkPrefix) + "*", BVLibBase::kNameIsPattern) >= 0;
}

// The groups around the element that is being looked at, the outermost first. A form lies in all
// layers in which it is drawn.
const BVArray<PDFObj>& PDFConvertPageFilter::GetLayerGroups() {
  if (hasLayerGroups_ && AreSamePDFValues(layerContent_, markedContent_)) return layerGroups_;
  hasLayerGroups_ = true;
  layerContent_ = markedContent_;
  PDFConvertPageFilter* const parent = BVCast<PDFConvertPageFilter>(parent_);
  layerGroups_ = parent ? parent->GetLayerGroups() : BVArray<PDFObj>();
  AddGroups(content_.DictGet("OC"_pdf), layerGroups_);
  for (const PDFObj& properties : layerContent_) {
    AddGroups(properties.GetType() == PDFObj::kName
                  ? GetResource("Properties"_pdf, properties.GetName())
                  : properties,
              layerGroups_);
  }
  return layerGroups_;
}

BVArray<PDFConvertPageFilter::Layer> PDFConvertPageFilter::GetLayers(
    const PDFPaintElement& element) {
  BVArray<Layer> layers;
  BVArray<PDFObj> groups = GetLayerGroups();
  if (element.IsForm() || element.IsImage()) {
    AddGroups(element.GetObject().DictGet("OC"_pdf), groups);
  }
  for (const PDFObj& group : groups) {
    const PDFObj name = group.DictGet("Name"_pdf);
    layers.Add({name.GetString(), group});
    const BVString text = GetPDFText(name);  // rules may mean either
    if (!(text == name.GetString())) layers.Add({text, group});
  }
  for (const PDFObj& group : groups) {
    if (IsPDFOptionalContentGroupOn(doc_, group)) continue;
    layers.Add({kHiddenLayers, PDFObj()});
    break;
  }
  if (rulesNameInks_) {
    for (const BVString& ink : GetInks(element).GetChannelNames()) {
      layers.Add({kInkPrefix + ink, PDFObj()});
    }
  }
  if (layers.IsEmpty()) layers.Add({kBackground, PDFObj()});
  return layers;
}

// Whether a rule decides about all that is drawn here. The layers inside a form then count for
// nothing.
bool PDFConvertPageFilter::IsOnRuledLayer() {
  if (!layerRules_) return false;
  for (const PDFObj& group : GetLayerGroups()) {
    const PDFObj name = group.DictGet("Name"_pdf);
    for (const BVString& text : {name.GetString(), GetPDFText(name)}) {
      if (FindRule(*layerRules_, text, group) >= 0) return true;
    }
  }
  return false;
}

// Layers that are left alone are drawn over the flattened page, also over what stood above them.
// Lines hide too little to tell of. Looks no deeper than one content.
void PDFConvertPageFilter::FollowLiftedLayers(const PDFPaintElement& element, bool isLifted) {
  constexpr size_t kMostBoxes = 100;
  if (!settings_.TR_Preprocessing || tellsOfLifted_) return;
  if (isLifted ? element.IsPathPainting() && !element.FillsPath() : liftedBoxes_.empty()) return;
  PDFRect box;
  TryPDFEntry([&] {
    double behind = 0;
    box = element.IsText() ? textWidths_.FindBox(element, behind) : element.GetBBox(true);
  });
  if (!box.IsSet()) return;
  if (isLifted) {
    if (liftedBoxes_.size() < kMostBoxes) return liftedBoxes_.push_back(box);
    return liftedBoxes_.back().Union(box);
  }
  tellsOfLifted_ = std::any_of(liftedBoxes_.begin(), liftedBoxes_.end(), [&box](PDFRect lifted) {
    lifted.Intersect(box);
    return lifted.IsSet() && lifted.GetWidth() > 0 && lifted.GetHeight() > 0;
  });
  if (!tellsOfLifted_ || !report_) return;
  report_->AddToList("PagesToCheck",
                     BVString::Format("Page %d: a layer that is left alone covers what lay over it",
                                      processor_.GetPageNumber()));
  processor_.Warn("FlatteningProblem");
}

// The first layer with a rule decides.
bool PDFConvertPageFilter::HandleLayers(i32 index) {
  if (!layerRules_) return false;
  for (const Layer& layer : GetLayers(GetPaintElement(index))) {
    const i32 rule = FindRule(*layerRules_, layer.name, layer.group);
    if (rule < 0) continue;
    const i32 option = layerRules_->GetItem(rule).GetOption();
    if (option != PDFLayerRule::kRemove) {
      FollowLiftedLayers(GetPaintElement(index), option == PDFLayerRule::kPreserve);
    }
    if (option == PDFLayerRule::kPreserve) {
      KeepColors(index, "layer");
      if (settings_.TR_Preprocessing) RemoveElement(index);  // it is drawn over the flattened page
      if (report_) report_->AddToList("SkippedLayer", layer.name);
    } else if (option == PDFLayerRule::kRemove) {
      RemoveElement(index);
      if (report_) report_->AddToList("RemovedLayer", layer.name);
    }
    return true;
  }
  FollowLiftedLayers(GetPaintElement(index), false);
  return false;
}
