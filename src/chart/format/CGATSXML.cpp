// CGATS data as XML documents, the form of ISO 28178: keywords as elements, and a table of fields
// and rows.
#include <algorithm>
#include <cstring>
#include <string>
#include <unordered_map>
#include <vector>

#include "base/core/Numbers.h"
#include "base/io/TinyXMLWriter.h"
#include "chart/format/ChartFormats.h"
#include "chart/format/CxFElements.h"
#include "chart/format/IT8FormatReader.h"
#include "chart/model/ColorChart.h"
#include "color/space/Colors.h"

namespace {

using Info = BVChartInfo;

constexpr const char* kSource = "CGATSXML";

// The order matters for the two "STRING" entries: the first such column of a table is the first
// text of a patch, the next one the second. Reader and writer both rely on it.
constexpr struct {
  const char* name;
  i32 kind;
} kSampleFields[] = {{"SAMPLE_ID", Info::kSampleID},
                     {"SAMPLE_NAME", Info::kSampleName},
                     {"SAMPLE_LOC", Info::kSampleLocation},
                     {"STRING", Info::kString1},
                     {"STRING", Info::kString2}};

// Keywords with parts of their own, which are attributes here and one text in a chart.
constexpr struct {
  // A null ends the attributes when there are fewer than three. The separator joins their values:
  // manufacturer "Maker", model "M1" and serial number "7" are "Maker, M1, 7" in the chart.
  // Indexed records may occur repeatedly and get keys with a running number, such as
  // "WEIGHTING_FUNCTION/0".
  const char *element, *keyword;
  const char* attributes[3];
  const char* separator;
  bool isIndexed;
} kRecords[] = {
    {"computational_parameter",
     "COMPUTATIONAL_PARAMETER",
     {"name", "parameter", "value"},
     ", ",
     true},
    {"weighting_function", "WEIGHTING_FUNCTION", {"name", "value"}, ", ", true},
    {"prod_date", "PROD_DATE", {"year", "month"}, ":", false},
    {"instrumentation", "INSTRUMENTATION", {"manufacturer", "model", "serial_number"}, ", ", false},
    {"data_format_identifier", "DATA_FORMAT_IDENTIFIER", {"name"}, ", ", true},
};

// What the table itself tells, or the head of the document.
constexpr const char* kComputed[] = {"CREATED",  "FILE_DESCRIPTOR",  "ORIGINATOR",
                                     "CGATS.17", "ISO28178",         "ISOS28178",
                                     "IS12642",  "NUMBER_OF_FIELDS", "NUMBER_OF_SETS"};

template <size_t kCount>
bool IsOneOf(const BVString& text, const char* const (&words)[kCount]) {
  // Compares with case, so callers bring the text into the case of the list first.
  return std::any_of(words, words + kCount, [&text](const char* word) { return text == word; });
}

struct Channel {
  u32 type;
  i32 channel;
};

// All channels that the name of a field may mean, the names in capitals: letters of different size
// are no difference, so that one name may mean two channels of a type.
const std::unordered_map<std::string, std::vector<Channel>>& GetChannelsByName() {
  // Built on the first call and kept. The order in which types are added is a preference: a field
  // takes the first channel in its list that is still free, so moving a type changes how ambiguous
  // names are read.
  static const auto channels = [] {
    std::unordered_map<std::string, std::vector<Channel>> result;
    const auto add = [&result](u32 type) {
      for (i32 i = 0; i < BVColors::GetChannelCount(type); ++i) {
        result[BVColors::GetChannelName(type, i, BVColors::kFieldName).ToUpper().CStr()].push_back(
            {type, i});
      }
    };
    for (const u32 type :
         {kColorReflectance, kColorEmission, kColorTransmission, kColorDensity, kColorKelvin,
          kColorXYZ, kColorLab, kColorLCh, kColorLuv, kColorYxy, kColorJCh, kColorJab, kColorRGB,
          kColorHSV, kColorHLS, kColorCMY, kColorCMYK, kColorGray}) {
      add(type);
    }
    for (i32 i = 1; i <= 15; ++i) add(BVColors::GetNCLRColorType(i));
    // Added last, these types get a shared name only when the channels before them are taken.
    for (const u32 type : {kColorLcs, kColorLcsh, kColorCMYKDensity, kColorLabX}) add(type);
    return result;
  }();
  return channels;
}

// The colours of one type, with the field of each channel or -1.
struct Group {
  u32 type = 0;
  std::vector<i32> fields;
  // One row for each channel and one column for each patch, the table turned on its side.
  BVMatrix data;
  i32 count = 0;  // of patches up to the last one with a value
};

// Reads the table in three steps that must follow each other: the constructor assigns columns to
// sample texts and colour channels, ReadRows fills the matrices, and StoreColors hands them to the
// chart.
class TableReader {
 public:
  TableReader(BVColorChart& chart, const TiXmlElement& format) : chart_(chart) {
    i32 field = 0;
    // The place of an element among its siblings is its column; the attribute "pos" is not read.
    for (const TiXmlElement& element : ChildrenOf(format)) {
      const BVString name = GetAttribute(element, "name");
      AddField(name.IsEmpty() ? BVString(GetText(element)) : name, field++);
    }
  }

  i32 GetFieldCount() const { return static_cast<i32>(names_.size()); }

  // The row count must be the number of children of the table, because the matrices are sized by
  // it and ReadColor writes to them unchecked.
  void ReadRows(const TiXmlElement& table, i32 rowCount) {
    for (Group& group : groups_) {
      group.data = BVMatrix(static_cast<i32>(group.fields.size()), rowCount, group.type);
    }
    // Points at texts inside the document, which must outlive the loop.
    std::vector<const char*> cells;
    i32 row = 0;
    for (const TiXmlElement& line : ChildrenOf(table)) {
      cells.clear();
      for (const TiXmlElement& cell : ChildrenOf(line)) cells.push_back(GetText(cell));
      // The assigned columns index the cells directly, so a short row has to stop here. With four
      // fields and three cells in the second row the error names patch 2. Cells beyond the fields
      // are ignored.
      if (cells.size() < names_.size()) {
        BVRaise(BVError::IndexError, kSource, __LINE__,
                BVString::Format("Patch %d has fewer values than fields", row + 1).CStr());
      }
      for (const auto& [kind, field] : sampleFields_) {
        const char* text = cells[static_cast<size_t>(field)];
        // An empty cell sets nothing, so it does not overwrite or create a text.
        if (*text) chart_.SetSampleInfo(kind, row, text);
      }
      for (Group& group : groups_) ReadColor(group, cells, row);
      ++row;
    }
  }

  void StoreColors() {
    for (Group& group : groups_) {
      // Columns were there, but no cell had a value: such a group gives the chart no data.
      if (group.count == 0) continue;
      // Cuts patches behind the last value. With 10 rows and the last value in the seventh, 7
      // columns remain. This undoes the empty cells that the writer adds for shorter data.
      group.data.Resize(group.data.GetRows(), group.count);
      // Gets the column of each channel too, where -1 marks one that the table lacks.
      if (BVColors::IsMeasurementType(group.type)) FillSpectrum(group.data, group.fields.data());
      chart_.SetData(NormalizeSpectralData(group.data), 0);
    }
  }

 private:
  void AddField(const BVString& name, i32 field) {
    // Names are kept for unknown fields as well, so that an index here is the column, both for the
    // count of fields and for the text of an error.
    names_.push_back(name);
    // Accepts two spellings without the underscore; other names are only brought to capitals.
    const BVString plain = name == "SampleID"     ? BVString("SAMPLE_ID")
                           : name == "SampleName" ? BVString("SAMPLE_NAME")
                                                  : name.ToUpper();
    for (const auto& [known, kind] : kSampleFields) {
      const auto isKind = [kind = kind](const SampleField& other) { return other.kind == kind; };
      // A kind that already has its column is passed over, which sends a second "STRING" to the
      // next entry. When both are taken, the name goes on to the channels.
      if (!(plain == known) || std::ranges::any_of(sampleFields_, isKind)) continue;
      sampleFields_.push_back({kind, field});
      return;
    }
    const auto place = GetChannelsByName().find(plain.CStr());
    // The column stays unread, but still counts as a field.
    if (place == GetChannelsByName().end()) return;
    for (const auto& [type, channel] : place->second) {
      i32& target = FindGroup(type).fields[static_cast<size_t>(channel)];
      // A repeated name moves on to the next channel it may mean. When none is free the column is
      // ignored, so the first one keeps its place.
      if (target >= 0) continue;
      target = field;
      return;
    }
  }

  // Adding a group may move the others, so the reference holds only until the next call.
  Group& FindGroup(u32 type) {
    const auto found = std::ranges::find(groups_, type, &Group::type);
    if (found != groups_.end()) return *found;
    const auto channels = static_cast<size_t>(BVColors::GetChannelCount(type));
    groups_.push_back({type, std::vector<i32>(channels, -1), BVMatrix(), 0});
    return groups_.back();
  }

  void ReadColor(Group& group, const std::vector<const char*>& cells, i32 row) {
    for (size_t i = 0; i < group.fields.size(); ++i) {
      if (group.fields[i] < 0) continue;
      const char* text = cells[static_cast<size_t>(group.fields[i])];
      // The channel keeps the value that the matrix started with, and the patch does not count as
      // having one.
      if (!*text) continue;
      // Takes a decimal comma: "12,5" is read as "12.5".
      const BVString number = std::strchr(text, ',') ? BVString(text).ReplaceChar(',', '.') : text;
      const char* end = nullptr;
      const double value = ScanDouble(number.CStr(), &end);
      // The whole cell has to be a number: nothing read, or something left over as in "12.5x", is
      // an error, while trailing blanks pass.
      if (end == number.CStr() || !BVString(end).TrimChars().IsEmpty()) {
        const BVString& name = names_[static_cast<size_t>(group.fields[i])];
        BVRaise(BVError::FormatErr, kSource, __LINE__,
                BVString::Format("Patch %d: %s is no number for %s", row + 1, text, name.CStr())
                    .CStr());
      }
      group.data.UncheckedAt(static_cast<i32>(i), row) = value;
      // Rows come in ascending order, so the last assignment is the largest.
      group.count = row + 1;
    }
  }

  struct SampleField {
    i32 kind, field;
  };

  BVColorChart& chart_;
  std::vector<BVString> names_;
  std::vector<SampleField> sampleFields_;
  std::vector<Group> groups_;
};

void ReadPreamble(BVColorChart& chart, const TiXmlElement& preamble) {
  constexpr const char* kKnown[] = {"originator",
                                    "file_descriptor",
                                    "created",
                                    "instrumentation",
                                    "measurement_source",
                                    "measurement_geometry",
                                    "polarization",
                                    "print_conditions",
                                    "sample_backing",
                                    "filter",
                                    "weighting_function",
                                    "computational_parameter",
                                    "manufacturer",
                                    "material",
                                    "target_type",
                                    "colorant",
                                    "prod_date",
                                    "serial",
                                    "processcolor_id",
                                    "spot_id",
                                    "copyright",
                                    "keyword",
                                    "data_format_identifier",
                                    "table_descriptor",
                                    "table_name"};
  for (const TiXmlElement& element : ChildrenOf(preamble)) {
    const BVString name = element.Value(), text = GetText(element);
    const BVString date = GetAttribute(element, "date");
    if (name == "standard") {
      // Here the text is the keyword itself, "ISO28178" for example, with an empty value. The
      // writer skips that name and writes its own.
      chart.SetInfoValue(text, "");
    } else {
      // Known elements become keywords in capitals, whatever their case; others keep their
      // spelling. For the creation time the attribute "date" goes before the text.
      chart.SetInfoValue(IsOneOf(name.ToLower(), kKnown) ? name.ToUpper() : name,
                         name == "created" && !date.IsEmpty() ? date : text);
    }
  }
}

void ReadHeader(BVColorChart& chart, const TiXmlElement& header) {
  constexpr i32 kMaxElements = 2000;  // looking up a keyword takes longer with every other one
  i32 elementCount = 0, keywordCount = 0, recordCounts[std::size(kRecords)] = {};
  for (const TiXmlElement& element : ChildrenOf(header)) {
    if (++elementCount > kMaxElements) {
      BVRaise(BVError::FormatErr, kSource, __LINE__, "There are too many keywords");
    }
    const BVString name = element.Value(), text = GetText(element);
    const auto get = [&element](const char* attribute) { return GetAttribute(element, attribute); };
    if (name == "comment") continue;
    if (name == "keyword") {
      // There are two forms: the name as an attribute, often with the value beside it, or the name
      // as text, with the value in an element of its own.
      const BVString keyword = get("name").IsEmpty() ? text : get("name");
      if (keyword == kDisplayCalibration) {
        // The lines are joined by semicolons in the attribute, since XML readers may turn line
        // breaks there into blanks. WriteHeader does the reverse.
        chart.SetInfoValue(Info::KeywordName(Info::kCalibration),
                           get("value").ReplaceChar(';', '\n'));
        continue;
      }
      chart.SetInfoValue(Info::MakeIndexedKey(Info::kKeyword, keywordCount++), keyword);
      if (!get("data_type").IsEmpty()) {
        chart.SetInfoValue(keyword + "/DataType", get("data_type"));
      }
      // Without the attribute nothing is set, so a value from an element of its own is not
      // cleared.
      if (!get("value").IsEmpty()) chart.SetInfoValue(keyword, get("value"));
      continue;
    }
    if (name == "spot_id" || name == "processcolor_id") {
      const i32 number = get(name == "spot_id" ? "number" : "color_number").ToInt();
      // Inks count from 1 in the document and from 0 in the keys: number 5 becomes index 4. A
      // number outside the channels is dropped.
      if (number > 0 && number <= BVColors::kMaxChannels) {
        chart.SetInfoValue(Info::MakeIndexedKey(Info::kSpotID, number - 1), get("color"));
      }
      continue;
    }
    BVString key = name.ToUpper(), value = text;
    for (size_t i = 0; i < std::size(kRecords); ++i) {
      const auto& record = kRecords[i];
      // An element with text of its own is taken as it stands and gets no index. The attributes
      // are joined only when there is no text.
      if (!(name == record.element) || !text.IsEmpty()) continue;
      value = get(record.attributes[0]);
      for (size_t j = 1; j < 3 && record.attributes[j]; ++j) {
        value += record.separator + get(record.attributes[j]);
      }
      // Each kind of record has its own counter, so two weighting functions get the numbers 0 and
      // 1.
      if (record.isIndexed) key += "/" + BVString().FromInt(recordCounts[i]++);
    }
    chart.SetInfoValue(key, value);
  }
}

const TiXmlElement* FindSection(const TiXmlElement* parent, const BVString& prefix,
                                const char* name) {
  // Null passes through, so that lookups can be chained and checked once at the end.
  return parent ? parent->FirstChildElement((prefix + name).CStr()) : nullptr;
}

// Builds the document in the order preamble, header, data. It keeps references to the chart and
// its info, which must outlive it, and fills a single document, so Write is meant for one call.
class DocumentWriter {
 public:
  explicit DocumentWriter(const BVColorChart& chart) : chart_(chart), info_(chart.GetInfo()) {}

  BVPtr<BVTinyXMLWriter> Write() {
    document_->AddDeclaration("1.0", "UTF-8", "");
    TiXmlElement* root = document_->NewRootElement("iso28178");
    root->SetAttribute("std_version", "1.0");
    root->SetAttribute("schema_version", "1.0");
    root->SetAttribute("xmlns:xsi", "http://www.w3.org/2001/XMLSchema-instance");
    root->SetAttribute("xmlns:iso28178", "urn:iso:std:iso:28178");
    TiXmlElement* preamble = document_->AddElement("iso28178.preamble", root);
    Add(preamble, "standard", "ISO28178");
    for (const i32 id : {Info::kOriginator, Info::kFileDescriptor, Info::kCreated}) {
      const BVString text = info_.GetInfo(id);
      if (!text.IsEmpty()) Add(preamble, Info::KeywordName(id).ToLower(), text);
    }
    TiXmlElement* section = document_->AddElement("iso28178.data_section", root);
    WriteHeader(document_->AddElement("iso28178.data_section_header", section));
    WriteData(document_->AddElement("iso28178.data_section_data", section));
    return document_;
  }

 private:
  TiXmlElement* Add(TiXmlElement* parent, const BVString& name, const BVString& text) {
    return document_->AddTextElement(name, text, parent);
  }

  // Whether the keyword can be an element's name, and is the same after that.
  static bool IsElementName(const BVString& keyword) {
    const BVString name = keyword.ToLower();
    const auto isLetter = [](char c) { return (c >= 'a' && c <= 'z') || c == '_'; };
    const bool isValid = std::all_of(name.CStr(), name.CStr() + name.GetLength(), [&](char c) {
      return isLetter(c) || (c >= '0' && c <= '9') || c == '-' || c == '.';
    });
    // ReadHeader gives these names a meaning of their own, and XML reserves those that begin with
    // "xml".
    const bool isTaken = name == "keyword" || name == "comment" || name == "spot_id" ||
                         name == "processcolor_id" || name.Find("xml") == 0;
    // The reader turns element names into capitals, so a keyword with small letters would come
    // back changed: "PRINT_TYPE" passes and "Print_Type" does not.
    return isValid && isLetter(name.GetAt(0)) && !isTaken && name.ToUpper() == keyword;
  }

  // Writes one of the two forms that ReadHeader knows. In the plain form the value is missing
  // here, as WriteHeader writes it when it meets the keyword itself.
  void WriteKeyword(TiXmlElement* header, const BVString& keyword) {
    const bool isPlain = IsElementName(keyword);  // then its value is an element of its own
    TiXmlElement* element =
        isPlain ? Add(header, "keyword", keyword) : document_->AddElement("keyword", header);
    if (!isPlain) {
      document_->SetAttribute("name", keyword, element);
      document_->SetAttribute("value", info_.GetValue(keyword), element);
    }
    const BVString type = info_.GetValue(keyword + "/DataType");
    if (!type.IsEmpty()) document_->SetAttribute("data_type", type, element);
  }

  // Splits a joined text back into attributes. False means that the keyword is no record or has
  // too few parts, and that the caller must write it in another way.
  bool WriteRecord(TiXmlElement* header, const BVString& keyword, const BVString& value) {
    for (const auto& record : kRecords) {
      if (record.isIndexed ? keyword.Find(BVString(record.keyword) + "/") != 0
                           : !(keyword == record.keyword)) {
        continue;
      }
      TiXmlElement* element = document_->AddElement(record.element, header);
      BVString rest = value;
      for (size_t i = 0; i < 3 && record.attributes[i]; ++i) {
        const bool isLast = i == 2 || !record.attributes[i + 1];
        // From "Maker, M1, 7" the first round takes "Maker" and leaves "M1, 7", the second takes
        // "M1". The last attribute gets all that remains, even if it holds a separator.
        const i32 end = isLast ? -1 : rest.Find(record.separator);
        document_->SetAttribute(record.attributes[i], end < 0 ? rest : rest.Mid(0, end), element);
        if (end < 0 && !isLast) {  // it has no such parts
          // Some attributes may be set by now, so the half-filled element is taken out again.
          // "INSTRUMENTATION" with only "Maker" then becomes an element with text, which the
          // reader accepts.
          header->RemoveChild(element);
          return false;
        }
        rest = rest.Mid(end + static_cast<i32>(std::strlen(record.separator)));
      }
      return true;
    }
    return false;
  }

  void WriteHeader(TiXmlElement* header) {
    BVArray<BVString> declared, others;
    for (i32 i = 0; i < info_.GetCount(); ++i) {
      const BVString &name = info_.GetNameAt(i), &value = info_.GetValueAt(i);
      const i32 slash = name.ReverseFind('/');
      // Leaves out names that begin with a dot and those that the preamble or the table states
      // anew.
      if (name.GetAt(0) == '.' || IsOneOf(name, kComputed)) continue;
      if (name.Find("KEYWORD/") >= 0) {
        declared.Add(value);
        // The value of such an entry is the name of the declared keyword.
        WriteKeyword(header, value);
      } else if (name.Find("SPOT_ID") >= 0) {
        TiXmlElement* ink = document_->AddElement("spot_id", header);
        // Back to counting from 1: "SPOT_ID/4" gives number 5, and a key without a slash gives 1.
        ink->SetAttribute("number", 1 + (slash < 0 ? 0 : name.Mid(slash + 1).ToInt()));
        document_->SetAttribute("color", value, ink);
      } else if (WriteRecord(header, name, value)) {
        continue;
      } else if (IsElementName(name)) {
        Add(header, name.ToLower(), value);
      } else if (slash < 0 || !(name.Mid(slash) == "/DataType")) {
        others.Add(name);
      }
    }
    // Waits for the end of the loop, because a keyword may stand before its declaration in the
    // list. Declared ones are already written and would appear twice.
    for (const BVString& name : others) {
      if (declared.Find(name) < 0) WriteKeyword(header, name);
    }
    const BVString calibration = info_.GetInfo(Info::kCalibration);
    if (calibration.IsEmpty()) return;
    TiXmlElement* element = document_->AddElement("keyword", header);
    element->SetAttribute("name", kDisplayCalibration);
    document_->SetAttribute("value", calibration.ReplaceChar('\n', ';'), element);
  }

  void WriteData(TiXmlElement* section) {
    std::vector<i32> kinds;
    i32 sampleCount = 0, fieldCount = 0;
    for (const BVMatrix& data : chart_.GetAllData()) {
      // The longest data decides the number of rows; shorter ones are filled with empty cells.
      sampleCount = std::max(sampleCount, data.GetCols());
    }
    for (const auto& [name, kind] : kSampleFields) {
      // The second text needs a column for the first even if that is empty, or the reader would
      // take the only "STRING" for the first.
      const bool isNeeded = kind == Info::kString1 && HasTexts(Info::kString2, sampleCount);
      if (isNeeded || HasTexts(kind, sampleCount)) kinds.push_back(kind);
    }
    // Created before the format to stand ahead of it in the document, and filled below once the
    // fields are counted.
    TiXmlElement* fieldNumber = document_->AddElement("number_of_fields", section);
    TiXmlElement* format = document_->AddElement("data_format", section);
    const auto addField = [&](const BVString& name) {
      TiXmlElement* field = document_->AddElement("field_info", format);
      field->SetAttribute("pos", ++fieldCount);
      document_->SetAttribute("name", name, field);
    };
    for (const i32 kind : kinds) {
      addField(std::ranges::find(kSampleFields, kind, [](const auto& f) { return f.kind; })->name);
    }
    // The columns are the sample texts and then each channel of each matrix. The loop over the
    // rows must keep this order, as cells are matched to fields by place alone.
    for (const BVMatrix& data : chart_.GetAllData()) {
      for (i32 i = 0; i < data.GetRows(); ++i) {
        addField(BVColors::GetChannelName(data.GetType(), i, BVColors::kFieldName).ToUpper());
      }
    }
    fieldNumber->LinkEndChild(new TiXmlText(BVString().FromInt(fieldCount).CStr()));
    Add(section, "number_of_sets", BVString().FromInt(sampleCount));

    TiXmlElement* table = document_->AddElement("table", section);
    for (i32 i = 0; i < sampleCount; ++i) {
      TiXmlElement* row = document_->AddElement("tr", table);
      for (const i32 kind : kinds) AddCell(row, info_.GetSampleInfo(kind, i));
      for (const BVMatrix& data : chart_.GetAllData()) {
        for (i32 j = 0; j < data.GetRows(); ++j) {
          // With matrices of 10 and 8 patches the last two rows have empty cells for the second,
          // which the reader skips.
          const bool isKnown = i < data.GetCols();
          AddCell(row, isKnown ? BVString::Format("%f", data.Get(j, i)) : BVString());
        }
      }
    }
  }
  // An empty text still gets its cell, since leaving it out would shift all that follow to the
  // left.
  void AddCell(TiXmlElement* row, const BVString& text) {
    if (text.IsEmpty()) {
      document_->AddElement("td", row);
    } else {
      Add(row, "td", text);
    }
  }
  bool HasTexts(i32 kind, i32 sampleCount) const {
    for (i32 i = 0; i < sampleCount; ++i) {
      if (!info_.GetSampleInfo(kind, i).IsEmpty()) return true;
    }
    return false;
  }

  const BVColorChart& chart_;
  const BVChartInfo& info_;
  BVPtr<BVTinyXMLWriter> document_ = BVNew<BVTinyXMLWriter>();
};

}  // namespace

// Fills the chart from the preamble, the header and the table. Sections that are missing are
// passed over; only a document without a root is an error here.
void ReadChartFromCGATSXML(BVColorChart& chart, const BVPtr<BVTinyXMLWriter>& document) {
  const TiXmlElement* root = document->GetRootElement();
  if (!root) BVRaise(BVError::FormatErr, kSource, __LINE__);
  BVString prefix = "iso28178.";
  // Tries the name of the root first, then the two known prefixes. The first with a preamble
  // counts for the other sections too; when none has one, "iso28178." stays.
  for (const BVString& next : {BVString(root->Value()) + ".", BVString("cgats17."), prefix}) {
    if (const TiXmlElement* preamble = FindSection(root, next, "preamble")) {
      prefix = next;
      ReadPreamble(chart, *preamble);
      break;
    }
  }
  const TiXmlElement* section = FindSection(root, prefix, "data_section");
  if (const TiXmlElement* header = FindSection(section, prefix, "data_section_header")) {
    ReadHeader(chart, *header);
  }
  const TiXmlElement* data = FindSection(section, prefix, "data_section_data");
  const TiXmlElement* format = FindSection(data, "", "data_format");
  const TiXmlElement* table = FindSection(data, "", "table");
  // Without fields or rows the chart keeps the keywords read so far and gets no colours.
  if (!format || !table) return;
  TableReader reader(chart, *format);
  i32 rowCount = 0;
  // Counted ahead, as the matrices get their size before the first row is read.
  for ([[maybe_unused]] const TiXmlElement& row : ChildrenOf(table)) ++rowCount;
  chart.SetInfoValue("NUMBER_OF_FIELDS", BVString().FromInt(reader.GetFieldCount()));
  chart.SetInfoValue("NUMBER_OF_SETS", BVString().FromInt(rowCount));
  reader.ReadRows(*table, rowCount);
  reader.StoreColors();
  // Comes last, when the colours are in the chart.
  chart.DeriveChannelInfo();
}

void SaveChartAsCGATSXML(const BVColorChart& chart, const BVFileSpec& file) {
  // The temporary writer lives to the end of this statement, and so does its document.
  DocumentWriter(chart).Write()->SaveFile(file);
}
