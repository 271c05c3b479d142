// What a conversion does with the layers of a document: rules by the names of layers, in libraries
// that configurations keep.
#pragma once

#include "base/settings/Lib.h"

class PDFLayerRule : public BVObject {
 public:
  enum Option : i32 { kConvert = 0, kPreserve = 1, kRemove = 2 };

  i32 GetOption() const { return option_; }
  void SetOption(i32 option) { option_ = option; }
  bool IsActive() const { return isActive_; }
  void SetActive(bool isActive) { isActive_ = isActive; }

  void ReadFromDataBase(const BVDataBase& record);
  void WriteToDataBase(BVDataBase& record) const;
  // The same name, letter by letter, and the same option.
  friend bool operator==(const PDFLayerRule& a, const PDFLayerRule& b) {
    return a.GetName() == b.GetName() && a.option_ == b.option_;
  }

 private:
  i32 option_ = kConvert;
  bool isActive_ = true;
};

using PDFLayerRulesLib = BVLib<PDFLayerRule>;

class PDFActiveLayerRuleFilter : public BVItemFilter<PDFLayerRule> {
 public:
  bool Accept(const PDFLayerRule& rule) const override { return rule.IsActive(); }
};
