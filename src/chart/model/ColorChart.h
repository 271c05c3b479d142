// A set of colours: the patches of a test chart or of a measurement. Each colour type that is known
// of them has a matrix with a column for each patch; ChartInfo keeps keywords, texts and channels
// beside them. Everything that reads, writes, merges or evaluates measured data goes through here.
//
// Copies share their data until one changes. A chart serves one thread at a time.
#pragma once

#include "base/core/Templates.h"
#include "base/io/FileSpec.h"
#include "chart/model/ChartInfo.h"
#include "math/linear/Matrix.h"

class BVColorChart : public BVObject {
 public:
  BVColorChart() = default;
  explicit BVColorChart(const BVFileSpec& file);  // loads it, if it has a name
  explicit BVColorChart(const BVString& text);    // as ReadText
  BVColorChart(const BVMatrix& device, const BVMatrix& cie, const BVChartInfo* info = nullptr);

  // Without conversion: what there is of a type or of a class of types, else an empty matrix. Of
  // colorimetric data (also for 0) spectra come first, then Lab.
  BVMatrix GetData(u32 type) const;
  i32 GetDataCount() const { return data_.GetCount(); }
  const BVMatrix& GetDataAt(i32 index) const { return data_.GetAt(index); }
  const BVArray<BVMatrix>& GetAllData() const { return data_; }
  u32 FindColorType(u32 type) const;  // of the first such matrix; 0 when there is none
  enum SetDataMode : u32 {
    kReplaceClass = 1,  // all data of the same class go first
    kReplaceType = 2,   // those of the same type
    kNameChannels = 4,  // afterwards
  };
  void SetData(const BVMatrix& data, u32 mode);
  void RemoveAllData() { data_.RemoveAll(); }

  const BVFileSpec& GetFileSpec() const { return file_; }
  void SetFileSpec(const BVFileSpec& file) { file_ = file; }
  // What the data came from and keeps them company, such as the reader of a CxF file.
  BVObject* GetSource() const { return source_.GetOrNull(); }
  void SetSource(const BVPtr<BVObject>& source) { source_ = source; }

  // Files of every kind that charts come in. What cannot be read leaves the chart as it was; what
  // cannot be written leaves the old file.
  void LoadFile(const BVFileSpec& file);
  void SaveFile(const BVFileSpec& file) const;
  void ReadText(const BVString& text, u32 fileKind = 0);
  BVString WriteIT8(u32 flags = 0) const;

  BVChartInfo& GetInfo() { return info_; }
  const BVChartInfo& GetInfo() const { return info_; }
  BVString GetInfoValue(const BVString& key, const BVString& defaultValue = BVString()) const {
    return info_.GetValue(key, defaultValue);
  }
  BVString GetInfoValue(i32 id, const BVString& defaultValue = BVString()) const {
    return info_.GetInfo(id, defaultValue);
  }
  // The two keywords of the layout are kept in step.
  void SetInfoValue(const BVString& key, const BVString& value);
  void SetInfoValue(i32 id, const BVString& value) {
    SetInfoValue(BVChartInfo::KeywordName(id), value);
  }
  BVString GetSampleInfo(i32 kind, i32 sample, const BVString& defaultValue = BVString()) const {
    return info_.GetSampleInfo(kind, sample, defaultValue);
  }
  void SetSampleInfo(i32 kind, i32 sample, const BVString& text) {
    info_.SetSampleInfo(kind, sample, text);
  }
  void TrimSampleInfo();  // no more rows than patches
  void CopyInfo(const BVChartInfo& info);

  // How patches are arranged: so many lines, or lines of so many patches for a negative number; 0
  // is not set. With `compute` what is not set is chosen and stored.
  i32 GetLayout(bool compute);
  void SetLayout(const BVString& key, i32 layout);
  static i32 LayoutForPatchCount(i32 count);

  // The channels of the device data.
  enum NameFlags : u32 { kDefaultNames = 1, kUniqueNames = 2, kWithGray = 4 };
  BVArray<BVString> GetChannelNames(u32 flags) const;
  BVArray<BVVector> GetChannelColors(u32 type) const;  // to show them in
  // Names the channels after the colours of their solids, or after letters in the file's name.
  void DeriveChannelInfo();

  // Adds the patches of another chart. Channels go by their position, or with `mergeChannels` by
  // their name; another number of channels is then error 7.
  void AppendChart(const BVColorChart& other, bool mergeChannels);

 private:
  class ChannelMerger;

  void NameChannelsFromSolids(const BVMatrix& device, const BVMatrix& cie);
  void NameChannelsFromFile(const BVMatrix& device);
  void AppendSamples(const BVColorChart& other, i32 first, i32 count, bool uniqueNames);

  BVArray<BVMatrix> data_;
  BVFileSpec file_;
  BVChartInfo info_;
  BVPtr<BVObject> source_;
};

extern template class BVArray<BVColorChart>;

// Several charts as tables of one text file; other kinds of files are error 1.
void SaveChartsAsCGATS(const BVArray<BVColorChart>& charts, const BVFileSpec& file);

i32 IntegerSquareRoot(i32 n);  // rounded down
// Reflectances in percent become fractions; other data stay.
BVMatrix NormalizeSpectralData(const BVMatrix& data);
