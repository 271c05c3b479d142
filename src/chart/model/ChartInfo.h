// What travels with measured data and test charts beside the numbers: keywords, a row of texts for
// each patch, and name and colour of each device channel. A plain value whose copies share their
// texts until one changes.
//
// Entries keep the order in which they were set, which is the order in files. Names that begin with
// "." are the system's own and stay out of text files. Records hold tens of entries: look-ups go
// through them one by one.
#pragma once

#include "base/core/String.h"
#include "math/linear/Vector.h"

using BVSampleTable = BVArray<BVArray<BVString>>;  // a row for each patch, a cell for each kind

class BVChartInfo {
 public:
  // Keywords that the system knows; ChartInfo.cpp has their names.
  enum ID : i32 {
    kRowLength = 0,  // the layout; negative for lines of that many patches
    kKeyword = 1,    // indexed: names of further data fields
    kInstrument = 2,
    kInstrumentation = 3,
    kPurpose = 4,
    kOrientation = 5,
    kReferenceProfile = 6,
    kCreated = 7,
    kOriginator = 8,
    kFileDescriptor = 9,
    kFilter = 10,
    kPolarization = 11,
    kMeasurementGeometry = 12,
    kWeightingFunction = 13,
    kObserverAngle = 14,
    kMeasurementSource = 15,
    kMeasurementType = 16,
    kDeviceIllumination = 17,
    kSingleAngleConfiguration = 18,
    kPrintOrder = 19,
    kSpotInkCount = 20,
    kSpotInkBackground = 21,
    kSpotID = 22,  // indexed: the name of a device channel
    kSpotInkSubstrateName = 23,
    kSpotInkSubstrateType = 24,
    kSpotInkInventoryID = 25,
    kSpotInkPrintProcess = 26,
    kSpotInkSurfaceFinish = 27,
    kFileInfoTags = 29,
    kWavelengthStart = 30,
    kWavelengthIncrement = 31,
    kIdentifier = 32,
    kCalibration = 33,  // what the video card did to a display: a line for each of its levels, with
                        // input, red, green and blue from 0 to 1
  };
  // Cells of a patch's row.
  enum Sample : i32 {
    kSampleID = 0,
    kSampleName = 1,
    kSampleLocation = 2,
    kGUID = 3,
    kObjectType = 5,
    kCreationDate = 6,
    kObjectTags = 7,
    kMeasurementDate = 8,
    kColorRecipe = 9,
    kSpotInkNameRef = 10,
    kSpotInkTintLevel = 11,
    kSpotInkBackgroundOfSample = 12,
    kString1 = 13,
    kString2 = 14,
    kTargetType = 15,
    kFinishType = 16,
    kSubstrateType = 17,
    kQuantity = 18,
    kHeight = 19,
    kWidth = 20,
    kLength = 21,
    kThickness = 22,
    kGloss = 23,
    kOpacity = 24,
    kQuantityUnit = 25,  // then those of height, width, length and thickness
    kSwatchGroup = 30,
    kSampleKindCount = 32,
  };

  static BVString KeywordName(i32 id);  // "Info28" where there is no other name, also below
  static BVString SampleInfoName(i32 kind);
  static BVString MakeIndexedKey(i32 id, i32 index);  // "SPOT_ID/0"

  // A stored value counts even when it is empty, except where a number is asked for.
  BVString GetValue(const BVString& name, const BVString& defaultValue = BVString()) const;
  BVString GetInfo(i32 id, const BVString& defaultValue = BVString()) const {
    return GetValue(KeywordName(id), defaultValue);
  }
  BVString GetInfoIndexed(i32 id, i32 index, const BVString& defaultValue = BVString()) const {
    return GetValue(MakeIndexedKey(id, index), defaultValue);
  }
  i32 GetValueInt(const BVString& name, i32 defaultValue = 0) const;
  i32 GetInfoInt(i32 id, i32 defaultValue = 0) const {
    return GetValueInt(KeywordName(id), defaultValue);
  }
  bool HasValue(const BVString& name) const { return names_.Find(name) >= 0; }

  void SetValue(const BVString& name, const BVString& value);  // nothing without a name
  void SetInfo(i32 id, const BVString& value) { SetValue(KeywordName(id), value); }
  void SetInfoIndexed(i32 id, i32 index, const BVString& value) {
    SetValue(MakeIndexedKey(id, index), value);
  }
  void SetValueInt(const BVString& name, i32 value) { SetValue(name, BVString().FromInt(value)); }
  void SetInfoInt(i32 id, i32 value) { SetValueInt(KeywordName(id), value); }
  void AddInfoIndexed(i32 id, const BVString& value);  // under the first free index
  void Remove(const BVString& name);
  void Clear();

  i32 GetCount() const { return names_.GetCount(); }
  const BVString& GetNameAt(i32 index) const { return names_.GetAt(index); }
  const BVString& GetValueAt(i32 index) const { return values_.GetAt(index); }

  // Takes over the other record's entries, as far as they are not empty; CopyAll also its rows,
  // cell by cell.
  void CopyInfo(const BVChartInfo& other);
  void CopyAll(const BVChartInfo& other);

  BVSampleTable& GetSamples() { return samples_; }
  const BVSampleTable& GetSamples() const { return samples_; }
  BVString GetSampleInfo(i32 kind, i32 sample, const BVString& defaultValue = BVString()) const;
  void SetSampleInfo(i32 kind, i32 sample, const BVString& text);
  i32 FindSampleByInfo(i32 kind, const BVString& text) const;  // the first such row, or -1
  bool HasSampleInfo(i32 kind, const BVString& text) const {
    return FindSampleByInfo(kind, text) >= 0;
  }

  // Device channels, counted from 0. Name and colour are stored as "NAME,Lab,50 60 70".
  BVString GetChannelInfo(i32 channel) const;
  BVVector GetInfoVector(i32 channel) const;  // empty when there is none
  enum ChannelFlags : u32 {
    kInternalChannelInfo = 1,  // out of text files, unless the channel already has an entry there
    kReplaceChannelName = 2,   // else a name that the channel has under "SPOT_ID" wins
  };
  // An empty name removes the channel's entries. `dataType` is the type of the device data.
  void SetChannelTypeInfo(i32 channel, const BVString& name, const BVVector& color, u32 dataType,
                          u32 flags);

 private:
  BVString GetChannelEntry(i32 channel) const;

  BVArray<BVString> values_, names_;  // parallel
  BVSampleTable samples_;
};

extern template class BVArray<BVArray<BVString>>;
