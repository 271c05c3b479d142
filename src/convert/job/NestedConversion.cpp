#include "convert/job/NestedConversion.h"

#include "pdf/document/LayerRules.h"
#include "pdf/document/PageRange.h"

namespace {

struct Names {
  const char *configuration, *file;
};

Names GetNames(Nesting nesting) {
  switch (nesting) {
    case Nesting::kPreprocessing:
      return {"PreprocessTransparencyReduction", "PREPROCESSED"};
    case Nesting::kInkAmounts:
      return {"NormalizeForInkSaveCalculation", "CALCINKAMOUNT"};
    case Nesting::kLayers:
      return {"ExtractLayers", "LAYERS"};
    case Nesting::kNone:
      break;
  }
  return {"", "CONVERTED"};
}

PDFLayerRule::Option ChooseOption(i32 option, Extent extent) {
  const bool isLeftAlone = option == PDFLayerRule::kPreserve;
  const bool isIncluded =
      extent == Extent::kLeftAlone ? isLeftAlone : option != PDFLayerRule::kRemove;
  return isIncluded ? PDFLayerRule::kConvert : PDFLayerRule::kRemove;
}

// Empty when the job has no rules, or no layers are left alone that could be all there is.
BVString ChooseLayers(const BVString& text, Extent extent) {
  BVDataBase store, chosen;
  store.Parse(text);
  PDFLayerRulesLib rules;
  rules.ReadFromDataBase(store);
  bool hasAny = false;
  for (i32 i = 0; i < rules.GetItemCount(); ++i) {
    PDFLayerRule& rule = rules.GetItemForWrite(i);
    rule.SetOption(ChooseOption(rule.GetOption(), extent));
    hasAny |= rule.IsActive() &&
              (extent != Extent::kLeftAlone || rule.GetOption() == PDFLayerRule::kConvert);
  }
  if (!hasAny) return BVString();
  if (extent == Extent::kLeftAlone) {
    PDFLayerRule others;
    others.SetName("*");
    others.SetOption(PDFLayerRule::kRemove);
    rules.AddItemCopy(others);
  }
  rules.WriteToDataBase(chosen);
  return chosen.ToText();
}

}  // namespace

BVDataBase MakeNestedSettings(const ProcessingInfo& info, Nesting nesting, Extent extent) {
  const BVDataBase& job = info.settings.texts;
  BVDataBase settings;
  const auto copy = [&](const BVKeyName& key) {
    if (job.HasKey(key)) settings.SetString(key, job.GetString(key));
  };
  settings.SetString(key::Name, GetNames(nesting).configuration);
  copy(key::PDFPasswords);
  if (extent == Extent::kAll) return settings;
  if (info.settings.PageRangeOption >= PDFPageRange::kOnlyListed) {
    copy(key::PageRange);
    copy(key::PageRangeOption);
  }
  const BVString layers = ChooseLayers(info.settings.PDFLayerRules, extent);
  if (!layers.IsEmpty()) settings.SetString(key::PDFLayerRules, layers);
  return settings;
}

BVFileSpec RunNestedConversion(ProcessingInfo& info, Nesting nesting, const BVFileSpec& input,
                               const BVDataBase& settings, BVProgress* progress, BVReport* report) {
  const BVFileSpec output =
      info.job.NewTemporaryFile(GetNames(nesting).file, input.DetectFileKind());
  info.tempFiles.Add(output);
  ConversionJob step = info.job.MakeStep(input, output);
  step.progress = progress;
  step.report = report;
  ConvertDocument(step, settings, nesting);
  return step.GetOutput();
}
