// Writes colours with their record as a CxF3 document that is valid by the published schema: an
// object for each sample, and one colour specification for all of them, made out of the record's
// keywords. A writer makes one document.
#pragma once

#include <span>

#include "base/core/Templates.h"
#include "chart/format/CxFBase.h"

class BVFileSpec;
class BVTinyXMLWriter;

class BVCxFWriter : public BVCxFBase {
 public:
  BVCxFWriter(const BVArray<BVMatrix>& dataSets, const BVChartInfo& chartInfo);

  BVPtr<BVTinyXMLWriter> GetDocument();
  void Save(const BVFileSpec& file);  // the file appears once it is complete

 private:
  void WriteFileInformation(TiXmlElement* root);
  void WriteObjectCollection(TiXmlElement* resources);
  void WriteObject(TiXmlElement* collection, i32 sample);
  void WriteColorValue(TiXmlElement* object, const BVMatrix& data, i32 sample);
  void WriteSpectrum(TiXmlElement* element, const BVVector& color, i32 sample);
  void WriteRGB(TiXmlElement* element, const BVVector& color);
  void WriteInks(TiXmlElement* element, const BVVector& color, i32 processInks);
  void WriteRecipe(TiXmlElement* object, i32 sample);
  void WriteTags(TiXmlElement* object, i32 sample);
  void WritePhysicalAttributes(TiXmlElement* object, i32 sample);
  void WriteColorSpecification(TiXmlElement* resources);
  void WriteTristimulusSpec(TiXmlElement* specification);
  void WriteGeometry(TiXmlElement* specification);
  void WriteDevice(TiXmlElement* specification);
  void WriteCustomResources(TiXmlElement* root);

  // One of the words that the schema allows, or the last of them with the text beside it.
  void AddEnumerated(TiXmlElement* parent, const char* name, const BVString& text,
                     std::span<const char* const> words, const char* otherAttribute);
  void MakeObjectIds();
  BVString GetInkName(u32 type, i32 channel) const;

  BVPtr<BVTinyXMLWriter> document_;
  BVArray<BVMatrix> dataSets_;
  BVChartInfo chartInfo_;
  BVArray<BVString> objectIds_;
  BVString now_, specId_;
  i32 illumination_ = -1;  // 0 to 3 for M0 to M3
  bool hasSpotInks_ = false;
};
