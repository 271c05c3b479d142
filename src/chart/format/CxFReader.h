// Reads colour exchange documents (CxF3): objects with colour values, each measured under one of
// the document's colour specifications. After loading, one specification at a time can be had as
// matrices with a column for each sample, and a record of keywords and texts. The document itself
// is not kept. One reader serves one thread.
#pragma once

#include "base/core/Dictionary.h"
#include "base/io/FileSpec.h"
#include "chart/format/CxFBase.h"

class BVProgress;
class BVTinyXMLWriter;

class BVCxFReader : public BVCxFBase {
 public:
  BVCxFReader() = default;
  explicit BVCxFReader(const BVFileSpec& file, bool throwOnError = true);
  explicit BVCxFReader(BVTinyXMLWriter& document, bool throwOnError = true);

  // These replace all that was read before. A document that is no CxF3 leaves the reader empty and
  // its reason in the state or, with `throwOnError`, is error 19 as well; damaged values are
  // left out, and an error where nothing else is there. Of a profile the CxF text in it is read;
  // one without such a text is never an error.
  void Load(const BVFileSpec& file, bool throwOnError, BVProgress* progress = nullptr);
  void LoadFromText(const BVString& text, bool throwOnError, BVProgress* progress = nullptr);
  void LoadFromDocument(BVTinyXMLWriter& document, bool throwOnError,
                        BVProgress* progress = nullptr);

  enum State : i32 {
    kNoError = 0,
    kNoCxFText = 1,
    kNoCxFFile = 2,
    kFormerVersionText = 3,
    kFormerVersionFile = 4,
    kOtherXML = 5,
  };
  i32 GetState() const { return state_; }
  BVString GetStateText() const;

  bool HasObjects() const { return !objects_.IsEmpty(); }
  // The specifications in use, those that describe the same conditions as one. Spectra depend on no
  // illuminant, so that they may come under another one than the Lab values measured with them.
  i32 GetColorSpecificationCount() const { return specKeys_.GetCount(); }
  bool HasMeasurements(i32 index) const {  // not only what a device was driven with
    return HasMeasuredTypes(specKeys_.GetAt(index));
  }
  bool IsForD50(i32 index) const;  // and an observer of 2 degrees, or for any light, as spectra
  // The text form of a BVDataBase: below the name of the file the key of each specification.
  BVString GetAttributes() const;

  // Select a specification, by index (else error 7) or by its key (else error 3). Afterwards
  // GetDataSets answers its best measurements, spectra before Lab before others, and the device
  // values that belong to them; GetChartInfo the conditions and a row of texts for each sample.
  void GetColorSpecification(i32 index);
  void ReadColorSpecification(const BVString& key, BVProgress* progress = nullptr);
  const BVArray<BVMatrix>& GetDataSets() const { return dataSets_; }
  const BVChartInfo& GetChartInfo() const { return chartInfo_; }
  // The other values that all samples selected have under the same conditions.
  BVArray<BVMatrix> ReadFurtherData() const;

 private:
  struct ColorValue {
    using BVRelocatable = ColorValue;
    BVVector value;
    BVArray<BVString> channelNames;
    BVDictionary<BVString> attributes;
    i32 key = 0;  // index into keys_
  };
  struct SampleText {
    i32 kind;
    BVString text;
  };
  struct Object {
    using BVRelocatable = Object;
    BVArray<ColorValue> colorValues, deviceColorValues;
    BVDictionary<BVString> attributes;
    BVArray<SampleText> texts;
  };
  // The conditions of a measurement. Missing wavelengths are -1.
  struct ColorSpec {
    using BVRelocatable = ColorSpec;
    BVString id, illuminant, observer;
    BVString geometry, angleConfiguration;
    BVString instrument, filter, filterName, illumination;
    bool polarization = false;
    i32 wavelengthStart = -1, wavelengthIncrement = -1;
    i32 keyIndex = 0, spectralKeyIndex = 0;  // into keys_
  };
  // What is selected together, with the types of its values in the order of the document.
  struct SpecKey {
    using BVRelocatable = SpecKey;
    BVString key;
    BVArray<u32> types;
    bool isUsed = false;
    bool isForOthers = false;  // another illuminant than D50, or another observer
  };
  struct SpotMeasurement {
    using BVRelocatable = SpotMeasurement;
    i32 object;
    BVString valueName, background, tintLevel;
  };
  struct SpotInk {
    using BVRelocatable = SpotInk;
    BVDictionary<BVString> attributes;
    BVArray<SpotMeasurement> measurements;
  };
  // A column of the tables: the object that was measured and the one with its device values, which
  // may be the same. Either value may be null.
  struct Sample {
    i32 object, deviceObject;
    const ColorValue *measured, *device;
  };
  class SpecFinder;
  class ObjectFinder;

  bool HasColors() const;  // any values at all

  void Reset();
  void ReadDocument(BVTinyXMLWriter& document, bool throwOnError, BVProgress* progress);
  i32 FindState(BVTinyXMLWriter& document) const;

  void ReadFileInformation(const TiXmlElement* root);
  void ReadColorSpecifications(const TiXmlElement* root);
  void ReadObjectCollection(const TiXmlElement* root, BVProgress* progress);
  void ReadCustomResources(const TiXmlElement* root);
  void ReportReference(const BVString& reference, i32 object, const BVString& valueName) const;
  void ListKeys();
  bool HasMeasuredTypes(i32 key) const;
  void SelectKey(i32 key, BVProgress* progress);
  void DeclareKeyword(const BVString& name);

  static void ReadMeasurementSpec(const TiXmlElement& element, ColorSpec& spec, BVString& name);
  i32 AddKey(const BVString& key);
  void ReadObject(const TiXmlElement& element, const SpecFinder& specs, Object& object);
  void ReadColorValue(const TiXmlElement& element, const SpecFinder& specs, Object& object);
  static void ReadPhysicalAttribute(const TiXmlElement& element, Object& object);
  static BVVector ReadInks(const TiXmlElement& element, u32 type, BVArray<BVString>& names);
  void AddColorValue(const ColorValue& value, Object& object);

  void SetSampleInfo(i32 sample, const Object& object, const ColorValue* measured,
                     const ColorValue* device);
  u32 FindDeviceType(i32 key) const;
  const ColorValue* FindValue(const Object& object, i32 key, u32 type) const;
  const ColorValue* FindDeviceValue(const Object& object, i32 key, u32 type) const;
  const ColorValue* FindSpotValue(const SpotMeasurement& measurement, i32 key, u32 type) const;
  void PairWithTargets(BVArray<Sample>& samples, const BVArray<Sample>& targets) const;
  void BuildTables(i32 key, u32 type, BVProgress* progress);
  bool BuildSpotInkTables(i32 key, u32 type);
  void SetBlackFirst(const BVArray<BVString>& inks);
  void SetSpotInkInfo(const BVArray<BVString>& inks);
  void SetConditions(i32 key);

  BVFileSpec file_;
  BVArray<Object> objects_;
  BVError firstError_;  // of a value that was left out
  BVArray<ColorSpec> specs_;
  BVArray<SpecKey> keys_;
  BVArray<i32> specKeys_;  // of keys_, those in use
  BVArray<SpotInk> spotInks_;
  BVChartInfo chartInfo_;
  BVArray<BVMatrix> dataSets_;
  BVArray<i32> samples_;  // the object of each column
  i32 selectedKey_ = -1;
  i32 state_ = kNoError;
};
