/*
 * Turns colour matrices and their record into one CGATS text. The constructor sorts the matrices,
 * device values first, and keeps those with equal patch counts, so that the first one can speak
 * for the table's patch count and its inks. WriteToString then adds keywords, field names, a line
 * for each patch and, where the record has one, a calibration table. Field names and values are
 * made by separate methods that must walk the same columns in the same order, or values end up
 * under the wrong names.
 */
#include "chart/format/IT8FormatWriter.h"

#include "base/core/Numbers.h"
#include "base/core/Templates.h"
#include "base/io/NewFile.h"
#include "base/platform/System.h"
#include "base/settings/GlobalSettings.h"
#include "chart/format/IT8FormatReader.h"
#include "chart/model/ChartInfo.h"
#include "color/space/Colors.h"

namespace {

constexpr i32 kSampleColumns = 3;  // number, name and place of a patch

void AddLine(BVString& text, const BVString& name, const BVString& value) {
  text += name;
  // A keyword without a value stands alone on its line, with no tab after it. Quotes are the
  // caller's task.
  if (!value.IsEmpty()) text += "\t" + value;
  text += '\n';
}

// Small numbers need more decimals.
const char* GetValueFormat(u32 type) {
  // Five decimals keep 0.01234 whole, where three would leave 0.012. Seven significant digits
  // serve any magnitude: 0.0001234567 stays as it is.
  const bool isSmall = BVColors::IsNormType(type) || type == kColorYxy || type == kColorYuv ||
                       type == kColorXYZNorm || type == kColorCMYKDensity ||
                       type == kColorReflectance || type == kColorTransmission;
  // Radiances range from those of lamps to those of a display's black.
  return type == kColorEmission ? "%.7g" : isSmall ? "%.5f" : "%.3f";
}

void AddValues(BVString& text, const BVMatrix& data, i32 sample) {
  const char* format = GetValueFormat(data.GetType());
  for (i32 channel = 0; channel < data.GetRows(); ++channel) {
    // Room for the longest double in "%.5f": a sign, 309 digits, the point and five decimals make
    // 316 characters.
    char number[400];
    const i32 length = FormatText(number, sizeof number, format, data.Get(channel, sample));
    if (channel > 0) text += '\t';
    text.Append(number, length);
  }
}

BVString MakeCreationDate() {
  const BVDate date = BVSystem::GetCurrentDate();
  return BVString::Format("%04d-%02d-%02dT%02d:%02d:%02d", date.Year(), date.Month(), date.GetDay(),
                          date.Hour(), date.Minute(), date.Second());
}

// Names come from anywhere. In some programs a quoted text ends with its line, and the next one
// would be a patch of its own.
BVString RemoveLineEnds(const BVString& name) {
  // Each character becomes a blank of its own, so "\r\n" leaves two.
  return name.ReplaceChar('\r', ' ').ReplaceChar('\n', ' ');
}

// Whether a reader takes the text for something else than one word, or for "END_DATA" and its kin.
bool NeedsQuotes(const BVString& text) {
  // A leading '#' would begin a remark and a leading quote a quoted text; a blank or tab would
  // split the name into two values and shift the rest of the line.
  return text.GetAt(0) == '#' || text.GetAt(0) == '"' || text.FindOneOf(" \t") >= 0 ||
         text.Find("_DATA", 0, true) >= 0;
}

}  // namespace

IT8FormatWriter::IT8FormatWriter(const BVArray<BVMatrix>& data, const BVChartInfo* info, u32 flags)
    : info_(info), flags_(flags) {
  i32 patches = 0;
  for (const bool wantsDevice : {true, false}) {
    for (const BVMatrix& matrix : data) {
      if (matrix.GetCols() < 1 || BVColors::IsDeviceType(matrix.GetType()) != wantsDevice) continue;
      // The first matrix taken sets the count. That is a device matrix if there is one, even where
      // it stands later in `data`. Empty matrices are passed over before, so a table that exists
      // has at least one patch.
      if (data_.IsEmpty()) patches = matrix.GetCols();
      if (matrix.GetCols() == patches) data_.Add(matrix);
    }
  }
}

bool IT8FormatWriter::HasSampleColumn(i32 kind) const {
  // Patch 0 decides for the whole column. AddFields and AddSample both ask here, which keeps the
  // names in step with the values.
  return info_ && !info_->GetSampleInfo(kind, 0).IsEmpty();
}

BVString IT8FormatWriter::WriteToString() const {
  BVString text;
  if (data_.IsEmpty()) return text;
  AddHeader(text);
  for (i32 sample = 0; sample < data_.GetAt(0).GetCols(); ++sample) AddSample(text, sample);
  text += "END_DATA\n";
  if (info_) AddCalibration(text);
  return text;
}

void IT8FormatWriter::Write(BVStream* stream) const {
  BVStream::WriteText(stream, WriteToString().CStr());
}

void IT8FormatWriter::Write(const BVFileSpec& file) const {
  const BVPtr<BVNewFile> target = BVNew<BVNewFile>(file);
  Write(target.GetOrNull());
  // If writing raises an error, this is not reached and the file does not appear.
  target->Complete();
}

void IT8FormatWriter::AddHeader(BVString& text) const {
  // Types are checked before the first line is added, since names and number formats depend on
  // them.
  for (const BVMatrix& data : data_) {
    if (!BVColors::IsKnownType(data.GetType())) {
      BVRaise(BVError::WrongDataType, "IT8FormatWriter", __LINE__);
    }
  }
  // Standard lines are made up here just where the record lacks them; those it has come from
  // AddKeywords, and would otherwise appear twice.
  const auto has = [this](i32 id) { return info_ && !info_->GetInfo(id).IsEmpty(); };
  if (!(flags_ & kNoStandardLines)) {
    text += has(BVChartInfo::kIdentifier) ? info_->GetInfo(BVChartInfo::kIdentifier) : "CGATS.17";
    text += '\n';
    if (!has(BVChartInfo::kOriginator)) {
      const BVString name = BVGlobalSettings::GetString("ApplicationName", "Unknown", true);
      text += "ORIGINATOR " + name.Quote() + "\n";
    }
    if (!has(BVChartInfo::kFileDescriptor)) text += "FILE_DESCRIPTOR \"Unknown\"\n";
    if (!has(BVChartInfo::kCreated)) text += "CREATED " + MakeCreationDate().Quote() + "\n";
  }
  if (info_) AddKeywords(text);
  AddFields(text);
}

void IT8FormatWriter::AddKeywords(BVString& text) const {
  const u32 type = data_.GetAt(0).GetType();
  // Device values come first, so the first matrix tells the number of inks if any matrix does.
  const i32 inks = BVColors::IsDeviceType(type) ? BVColors::GetChannelCount(type) : 0;
  for (i32 i = 0; i < info_->GetCount(); ++i) {
    const BVString &name = info_->GetNameAt(i), &value = info_->GetValueAt(i);
    const BVString ink = RemoveLineEnds(value);
    if (name.GetAt(0) == '.' && !(flags_ & kInternalKeywords)) continue;
    bool isKnown = false;
    // These are derived elsewhere: the counts in AddFields, the orientation from a negative row
    // length below. A copy from the record could contradict them.
    for (const char* known : {"NUMBER_OF_FIELDS", "NUMBER_OF_SETS", "BVORIENTATION"}) {
      isKnown = isKnown || name.CompareNoCase(known) == 0;
    }
    if (isKnown) continue;
    if (name.Find("KEYWORD/") == 0) {
      AddLine(text, "KEYWORD", value.Quote());
    } else if (name == "SPOT_ID/0" && inks == 1) {
      AddLine(text, "SPOT_ID", ("1 " + ink).Quote());
    } else if (name.Find("SPOT_ID/") == 0) {
      // Ink indexes count from 0 in the record and from 1 in the text: "SPOT_ID/1" of three inks
      // becomes "3 2 Warm Red".
      const i32 channel = name.Mid(8).ToInt() + 1;
      AddLine(text, "PROCESSCOLOR_ID", (BVString::Format("%d %d ", inks, channel) + ink).Quote());
    } else if (name.CompareNoCase("LGOROWLENGTH") == 0 && value.ToInt() != 0) {
      // The sign carries the orientation: -12 is written as LGOROWLENGTH 12, which stays a plain
      // length, and BVORIENTATION -12, from which the reader gets the sign back.
      const i32 layout = value.ToInt();
      AddLine(text, "LGOROWLENGTH", BVString().FromInt(layout < 0 ? -layout : layout));
      if (layout < 0) AddLine(text, "BVORIENTATION", BVString().FromInt(layout));
    } else {
      // Quoting an empty value would give a pair of quotes, and the keyword would no longer stand
      // alone.
      AddLine(text, name, value.IsEmpty() ? value : value.Quote());
    }
  }
}

// A table of its own, which other programs know as well.
void IT8FormatWriter::AddCalibration(BVString& text) const {
  const BVString lines = info_->GetInfo(BVChartInfo::kCalibration);
  if (lines.IsEmpty()) return;
  text +=
      "CAL\nDEVICE_CLASS \"DISPLAY\"\nCOLOR_REP \"RGB\"\nNUMBER_OF_FIELDS 4\nBEGIN_DATA_FORMAT\n"
      "RGB_I RGB_R RGB_G RGB_B\nEND_DATA_FORMAT\n";
  // The stored lines must end with a line end, as END_DATA follows them directly.
  text += BVString::Format("NUMBER_OF_SETS %d\nBEGIN_DATA\n", lines.CountTokens(false, "\n")) +
          lines + "END_DATA\n";
}

void IT8FormatWriter::AddFields(BVString& text) const {
  BVString names;
  // Counted while the names are gathered, because the number has to stand before them in the text.
  i32 count = 0;
  const auto add = [&](const BVString& name) {
    if (count++ > 0) names += '\t';
    names += name;
  };
  for (i32 kind = 0; kind < kSampleColumns; ++kind) {
    if (HasSampleColumn(kind)) add(BVChartInfo::SampleInfoName(kind));
  }
  for (const BVMatrix& data : data_) {
    const u32 style = data.GetRows() == 1 ? kFieldSpot : kFieldProcessColor;
    for (i32 channel = 0; channel < data.GetRows(); ++channel) {
      add(GetFieldName(data.GetType(), channel, kFieldForWriting | style));
    }
  }
  text += BVString::Format("NUMBER_OF_FIELDS %d\nBEGIN_DATA_FORMAT\n", count) + names +
          BVString::Format("\nEND_DATA_FORMAT\nNUMBER_OF_SETS %d\nBEGIN_DATA\n",
                           data_.GetAt(0).GetCols());
}

void IT8FormatWriter::AddSample(BVString& text, i32 sample) const {
  for (i32 kind = 0; kind < kSampleColumns; ++kind) {
    if (!HasSampleColumn(kind)) continue;
    BVString name = RemoveLineEnds(info_->GetSampleInfo(kind, sample));
    // A patch without a name gets its index from 0, so that the column is never empty and later
    // values do not move to the left.
    if (name.IsEmpty()) name.FromInt(sample);
    text += NeedsQuotes(name) ? name.Quote() : name;
    text += '\t';
  }
  for (i32 i = 0; i < data_.GetCount(); ++i) {
    if (i > 0) text += '\t';
    AddValues(text, data_.GetAt(i), sample);
  }
  text += '\n';
}
