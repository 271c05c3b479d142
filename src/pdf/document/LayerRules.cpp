#include "pdf/document/LayerRules.h"

void PDFLayerRule::ReadFromDataBase(const BVDataBase& record) {
  SetName(record.GetString("Name"));
  option_ = record.GetInt("Option", kConvert);
  isActive_ = record.GetBool("Active", true);
}

void PDFLayerRule::WriteToDataBase(BVDataBase& record) const {
  record.SetStringIfNotDefault("Name", GetName(), "");
  record.SetIntIfNotDefault("Option", option_, kConvert);
  record.SetBoolIfNotDefault("Active", isActive_, true);
}
