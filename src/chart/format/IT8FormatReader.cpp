#include "chart/format/IT8FormatReader.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <vector>

#include "base/core/Numbers.h"
#include "base/core/Templates.h"
#include "base/io/File.h"
#include "base/io/ReadAll.h"
#include "chart/model/ChartInfo.h"
#include "color/space/Colors.h"
#include "color/space/InkColorSpace.h"

namespace {

constexpr u64 kMaxTextSize = u64{1} << 30;
constexpr i32 kMaxGroupChannels = 36;

constexpr const char* kIdentifiers[] = {"CGATS.17", "IS12642", "ISO28178"};

// Types whose first field begins a group, in the order in which they are tried.
constexpr u32 kGroupTypes[] = {
    kColorReflectance, kColorEmission, kColorTransmission, kColorDensity,  kColorKelvin,
    kColorXYZ,         kColorLab,      kColorLCh,          kColorLuv,      kColorYxy,
    kColorJCh,         kColorJab,      kColorRGB,          kColorHSV,      kColorHLS,
    kColorCMY,         kColorCMYK,     kColorGray,         FourCC("1CLR"), FourCC("2CLR"),
    FourCC("3CLR"),    FourCC("4CLR"), FourCC("5CLR"),     FourCC("6CLR"), FourCC("7CLR"),
    FourCC("8CLR"),    FourCC("9CLR"), FourCC("ACLR"),     FourCC("BCLR"), FourCC("CCLR"),
    FourCC("DCLR"),    FourCC("ECLR"), FourCC("FCLR"),     kColorLcs,      kColorLcsh,
    kColorCMYKDensity, kColorLabX};

constexpr struct {
  const char *field, *name;
} kExtraInks[] = {{"CMYK_R", "Red"},
                  {"CMYK_O", "Orange"},
                  {"CMYK_G", "Green"},
                  {"CMYK_B", "Blue"},
                  {"CMYK_V", "Violet"}};

// Some tools put the letters of all inks before the name of a field, as in "CMYKcm_c".
constexpr struct {
  const char *letter, *name;
} kInkLetters[] = {{"C", "Cyan"},
                   {"M", "Magenta"},
                   {"Y", "Yellow"},
                   {"K", "Black"},
                   {"O", "Orange"},
                   {"R", "Red"},
                   {"G", "Green"},
                   {"B", "Blue"},
                   {"c", "Light Cyan"},
                   {"m", "Light Magenta"},
                   {"y", "Light Yellow"},
                   {"k", "Light Black"},
                   {"2c", "Medium Cyan"},
                   {"2m", "Medium Magenta"},
                   {"2y", "Medium Yellow"},
                   {"2k", "Medium Black"},
                   {"1k", "Light Light Black"}};

bool IsBlank(char c) {
  return c == ' ' || c == '\t' || c == '\r' || c == '\n' || c == '\0';
}

bool IsLineEnd(char c) {
  return c == '\r' || c == '\n';
}

bool IsNumeric(const BVString& text) {
  return !text.IsEmpty() && text.FilterChars("0123456789").GetLength() == text.GetLength();
}

// Without the quotes around it; inside, backslashes only protect quotes and each other.
BVString Unquote(BVTextRef text) {
  const char* data = text.GetData();
  i32 length = text.GetLength();
  if (length < 2 || data[0] != '"' || data[length - 1] != '"') return BVString(data, length);
  ++data;
  length -= 2;
  if (!std::memchr(data, '\\', static_cast<u32>(length))) return BVString(data, length);
  BVString result(length);
  for (i32 i = 0; i < length; ++i) {
    if (data[i] == '\\' && i + 1 < length && (data[i + 1] == '\\' || data[i + 1] == '"')) ++i;
    result += data[i];
  }
  return result;
}

// A piece of the text, with the quotes it had.
struct Token {
  const char* text = nullptr;
  i32 length = 0;

  BVTextRef Ref() const { return BVTextRef(text, length); }
  BVString Text() const { return Unquote(Ref()); }
  bool Is(const char* word) const {
    return static_cast<i32>(std::strlen(word)) == length && CompareNoCase(text, word, length) == 0;
  }
};

class Tokenizer {
 public:
  Tokenizer(const char* text, i32 length) : begin_(text), next_(text), end_(text + length) {}

  // The next token that is no comment; false at the end of the text.
  bool Next(Token& token) {
    while (true) {
      while (next_ < end_ && IsBlank(*next_)) ++next_;
      if (next_ == end_) return false;
      if (*next_ != '#') break;
      SkipLine();
    }
    const char* start = next_;
    if (*start == '"') {
      for (++next_; next_ < end_ && *next_ != '"'; ++next_) next_ += *next_ == '\\';
      next_ = std::min(next_ + 1, end_);
    } else {
      while (next_ < end_ && !IsBlank(*next_)) ++next_;
    }
    token = {start, static_cast<i32>(next_ - start)};
    return true;
  }
  // What follows on the line, without blanks around it. A quoted text may go on over line ends.
  BVTextRef RestOfLine() {
    while (next_ < end_ && (*next_ == ' ' || *next_ == '\t')) ++next_;
    const char* start = next_;
    SkipLine();
    const char* last = next_;
    while (last > start && IsBlank(last[-1])) --last;
    if (start < last && *start == '"' && (last - start == 1 || last[-1] != '"')) {
      next_ = start;
      Token token;
      Next(token);
      return token.Ref();
    }
    return BVTextRef(start, static_cast<i32>(last - start));
  }
  void SkipLine() {
    while (next_ < end_ && !IsLineEnd(*next_)) ++next_;
  }
  [[noreturn]] void Fail(i32 line, const char* what) const {
    const i64 number = 1 + std::count(begin_, next_, '\n');
    BVRaise(BVError::FormatErr, "IT8FormatReader", line,
            BVString::Format("%s in line %lld", what, static_cast<long long>(number)).CStr());
  }

 private:
  const char *begin_, *next_, *end_;
};

// The names of the device channels, as keywords and fields bring them.
class ChannelNames {
 public:
  const BVArray<BVString>& Get() const { return names_; }
  void Add(const BVString& name) { names_.Add(name); }
  void AddNew(const BVString& name) {
    if (names_.Find(name) < 0) names_.Add(name);
  }
  void AddCMYKInFront() {
    BVArray<BVString> all = BVInkColorSpace::MakeCMYK().GetChannelNames();
    for (const BVString& name : names_) all.Add(name);
    names_ = all;
  }

  // "NAME", "CHANNEL NAME", or "CHANNELS CHANNEL NAME" with the channel counted from 1.
  void AddProcessColor(const BVString& value) {
    const BVArray<BVString> words = value.Split(" \t\r\n");
    if (words.IsEmpty()) return;
    i32 used = IsNumeric(words.GetAt(0));
    i32 channel = -1;
    if (words.GetCount() >= 3 && used) {
      const i32 channels = words.GetAt(0).ToInt();
      if (channels <= BVColors::kMaxChannels) names_.SetSize(channels);
      if (IsNumeric(words.GetAt(1))) {
        channel = words.GetAt(1).ToInt() - 1;
        used = 2;
      }
    }
    const BVString name = Rest(value, used);
    if (names_.Find(name) >= 0) return;
    Place(channel, name);
  }
  // "NAME", or "INDEX NAME" with the index counted from 0.
  void AddSpot(const BVString& value) {
    const BVArray<BVString> words = value.Split(" \t\r\n");
    if (words.GetCount() < 2) return Add(value);
    const BVString name = Rest(value, 1);
    if (!IsNumeric(words.GetAt(0))) {
      AddNew(value);
    } else if (names_.Find(name) < 0) {
      Place(words.GetAt(0).ToInt(), name);
    }
  }
  void Place(i32 index, const BVString& name) {
    if (index >= 0 && index < names_.GetCount()) {
      names_[index] = name;
    } else {
      names_.Add(name);
    }
  }
  // The text behind the first words.
  static BVString Rest(const BVString& value, i32 words) {
    i32 position = 0;
    for (i32 i = 0; i < words; ++i) value.NextToken(position, false);
    return Unquote(value.Mid(position).TrimChars());
  }

 private:
  BVArray<BVString> names_;
};

BVString ToUTF8(const BVString& text) {
  return text.CountUTF8Errors() > 0 ? text.Latin1ToUTF8() : text;
}

}  // namespace

// The parts of the text, as they stand in it.
struct IT8FormatReader::Table {
  struct Keyword {
    Token name;
    BVTextRef value;  // the whole rest of its line
  };

  BVString text;  // what the tokens point into
  BVString identifier;
  std::vector<Keyword> keywords;
  size_t keywordsBeforeFields = 0;
  std::vector<Token> fields, values;

  explicit Table(const BVString& source) : text(source) { Parse(); }
  void Parse();
  i32 GetSetCount() const {
    return fields.empty() ? 0 : static_cast<i32>(values.size() / fields.size());
  }
  // Such files always count to 100. Scans hardly ever hold that value.
  bool IsOfArgyll() const {
    return !keywords.empty() && (keywords[0].name.Is("CTI1") || keywords[0].name.Is("CTI2") ||
                                 keywords[0].name.Is("CTI3"));
  }
  void CheckSets(const BVChartInfo& info) const;
  void StoreKeyword(const Keyword& keyword, BVChartInfo& info, ChannelNames& names) const;
  void StoreSamples(BVChartInfo& info) const;
  BVMatrix ReadValues(u32 type, const i32* columns) const;
  [[noreturn]] static void FailValue(i32 set, const Token& field, const Token& value);
};

void IT8FormatReader::Table::Parse() {
  Tokenizer tokens(text.CStr(), text.GetLength());
  Token token;
  bool hasFormat = false;
  while (true) {
    if (!tokens.Next(token)) tokens.Fail(__LINE__, "The text ends before its data");
    if (token.Is("BEGIN_DATA")) break;
    if (token.Is("BEGIN_DATA_FORMAT")) {
      if (!hasFormat) keywordsBeforeFields = keywords.size();
      hasFormat = true;
      while (true) {
        if (!tokens.Next(token)) tokens.Fail(__LINE__, "The text ends within the data format");
        if (token.Is("END_DATA_FORMAT")) break;
        fields.push_back(token);
      }
      continue;
    }
    const char* known = nullptr;
    for (const char* name : kIdentifiers) {
      if (token.Is(name)) known = name;
    }
    if (known || CompareNoCase(token.text, "IS126422", std::min(token.length, 8)) == 0) {
      identifier = known ? token.Text() : BVString("IS12642");
      tokens.SkipLine();
    } else {
      keywords.push_back({token, tokens.RestOfLine()});
    }
  }
  if (fields.empty()) tokens.Fail(__LINE__, "No data format before the data");
  while (true) {
    if (!tokens.Next(token)) tokens.Fail(__LINE__, "The text ends within its data");
    if (token.Is("END_DATA")) break;
    values.push_back(token);
  }
}

namespace {

// Which columns of the data hold the colours that are asked for, and which groups there are.
class GroupFinder {
 public:
  GroupFinder(u32 target, bool exact) : target_(target), exact_(exact) { Reset(); }

  void AddField(const BVString& field, ChannelNames& names) {
    const i32 column = column_++;
    if (!BeginGroup(field, column) && !AddSpectral(field, column) &&
        !AddProcessColors(field, column) && !AddInkLetters(field, column, names)) {
      AddExtraInk(field, column, names);
    }
  }
  const BVArray<u32>& GetTypes() const { return types_; }
  u32 GetSelected() const { return selected_; }
  const i32* GetColumns() const { return columns_; }  // of each channel, -1 for none
  // Gray counts ink here. Displays have fields that count light.
  bool CountsLight() const { return countsLight_ && selected_ == kColorGray; }

 private:
  void Reset() { std::fill(std::begin(columns_), std::end(columns_), -1); }
  void Found(u32 type) {
    if (types_.Find(type) < 0) types_.Add(type);
  }

  bool Wants(u32 type) const {
    if (type == selected_) return false;
    if (type == target_) return true;
    if (BVColors::IsTypeClass(target_) && BVColors::GetTypeClass(type) == target_) {
      if (BVColors::IsMeasurementType(type)) return true;
      return type == kColorLab ? !BVColors::IsMeasurementType(selected_) : selected_ == 0;
    }
    if (target_ == 0 && selected_ == 0) return true;
    return !exact_ && BVColors::IsDeviceType(type) && BVColors::AreTypesCompatible(type, target_);
  }
  // Takes the group that begins in a column, when it is wanted.
  void Offer(u32 type, i32 column, i32 firstChannel) {
    Found(type);
    if (!Wants(type)) return;
    if (!BVColors::IsMeasurementType(type)) return Select(type, column);
    selected_ = type;
    Reset();
    columns_[firstChannel] = column;
  }
  // With a column for each channel from that one on.
  void Select(u32 type, i32 column) {
    selected_ = type;
    Reset();
    const i32 count = std::min(BVColors::GetChannelCount(type), kMaxGroupChannels);
    for (i32 channel = 0; channel < count; ++channel) columns_[channel] = column + channel;
  }

  bool BeginGroup(const BVString& field, i32 column) {
    for (const u32 type : kGroupTypes) {
      const bool isGray = type == kColorGray && (field == "GRAY_K" || field == "GRAY_W");
      if (!isGray && field.CompareNoCase(GetFieldName(type, 0)) != 0) continue;
      if (isGray) countsLight_ = field == "GRAY_W";
      Offer(type, column, 0);
      return true;
    }
    return false;
  }

  // Fields of a spectrum bear their wavelength, or a mark alone and are counted.
  bool AddSpectral(const BVString& field, i32 column) {
    i32 channel = -1;
    for (i32 i = 0; i < kSpectrumSize && channel < 0; ++i) {
      if (field.Find(BVString().FromInt(GetWavelength(i))) >= 0) channel = i;
    }
    const bool isDecimal = field.Find("SPECTRAL_DEC") >= 0;
    const bool isMarked = isDecimal || field.Find("SPECTRAL_PCT") >= 0;
    if (channel < 0 && !isMarked) return false;
    if (channel < 0) channel = counters_[isDecimal]++;
    if (channel >= kSpectrumSize) {
      BVRaise(BVError::FormatErr, "IT8FormatReader", __LINE__, "Too many spectral fields");
    }
    const u32 type = GetSpectralType(field);
    if (selected_ == type) {
      columns_[channel] = column;
    } else {
      Offer(type, column, channel);
    }
    return true;
  }
  static u32 GetSpectralType(const BVString& field) {
    if (CompareNoCase(field.CStr(), "E_", 2) == 0) return kColorEmission;
    if (CompareNoCase(field.CStr(), "T_", 2) == 0) return kColorTransmission;
    if (CompareNoCase(field.CStr(), "Density_", 8) == 0) return kColorDensity;
    return kColorReflectance;
  }

  // "PC6_1" begins six process colours.
  bool AddProcessColors(const BVString& field, i32 column) {
    for (i32 count = 1; count <= 15; ++count) {
      if (field != BVString::Format("PC%d_1", count)) continue;
      Offer(BVColors::GetNCLRColorType(count), column, 0);
      return true;
    }
    return false;
  }

  // "CMYKOG_C" begins six inks, whose names are told by the letters.
  bool AddInkLetters(const BVString& field, i32 column, ChannelNames& names) {
    constexpr i32 kProcessInks = 4;
    const i32 end = field.FindChar('_');
    if (end <= kProcessInks || field.Find("CMYK") != 0) return false;
    BVArray<BVString> inks;
    for (i32 position = 0; position < end;) {
      const i32 length = field.GetAt(position) >= '0' && field.GetAt(position) <= '9' ? 2 : 1;
      const BVString letter = field.Mid(position, length);
      const auto* ink = std::ranges::find_if(
          kInkLetters, [&](const auto& known) { return letter == known.letter; });
      if (ink == std::end(kInkLetters)) return false;
      inks.Add(ink->name);
      position += length;
    }
    if (inks.GetCount() > kMaxGroupChannels) return false;
    if (field.Mid(end + 1) != "C") return true;
    for (const BVString& ink : inks) names.AddNew(ink);
    Offer(BVColors::GetNCLRColorType(inks.GetCount()), column, 0);
    return true;
  }

  // An ink on top of those before it makes a type with one more channel.
  void AddExtraInk(const BVString& field, i32 column, ChannelNames& names) {
    const u32 last = types_.IsEmpty() ? 0 : types_.Last();
    if (!BVColors::IsInkType(last)) return BeginWithSpotInk(field, column);
    const char* name = nullptr;
    for (const auto& ink : kExtraInks) {
      if (field == ink.field) name = ink.name;
    }
    if (!name && field.Find("SPOT_") < 0) return;
    const i32 channel = BVColors::GetChannelCount(last);
    if (channel >= kMaxGroupChannels) {
      BVRaise(BVError::FormatErr, "IT8FormatReader", __LINE__, "Too many inks");
    }
    const u32 grown = BVColors::GetNCLRColorType(channel + 1);
    types_.Last() = grown;
    const bool wanted = WantsGrown(grown);
    if (last == kColorCMYK && !hasProcessNames_) {
      hasProcessNames_ = true;
      names.AddCMYKInFront();
      if (wanted) Select(kColorCMYK, column - 4);
    }
    if (name) names.Add(name);
    if (!wanted) return;
    selected_ = grown;
    columns_[channel] = column;
  }
  void BeginWithSpotInk(const BVString& field, i32 column) {
    if (field != "SPOT_1" || BVColors::IsDeviceType(selected_)) return;
    Found(kColor1CLR);
    if (WantsGrown(kColor1CLR)) Select(kColor1CLR, column);
  }
  bool WantsGrown(u32 type) const {
    return type == target_ || target_ == 0 || BVColors::IsSameClass(type, target_);
  }

  u32 target_;
  bool exact_;
  i32 column_ = 0;
  u32 selected_ = 0;
  i32 columns_[kMaxGroupChannels];
  i32 counters_[2] = {};
  bool hasProcessNames_ = false;
  bool countsLight_ = false;
  BVArray<u32> types_;
};

// Device values come in two scales: 0 to 100 and 0 to 255. Mostly the largest one tells.
void AdjustScale(BVMatrix& data, bool countsToHundred) {
  if (data.IsEmpty()) return;
  const bool isRGB = data.GetType() == kColorRGB;
  if (!isRGB && !BVColors::IsInkType(data.GetType())) return;
  const double from = isRGB ? 100 : 255, to = isRGB ? 255 : 100, largest = data.GetMax();
  const bool isOther = countsToHundred ? isRGB : std::abs(largest - from) <= 0.01;
  if (!isOther) return;
  data /= from;
  data *= to;
}

// The ink's name in a text such as "InkID = 3 InkName = 'Warm Red'".
BVString FindInkName(const BVString& text) {
  i32 position = 0;
  while (true) {
    const BVString key = text.NextToken(position);
    if (key.IsEmpty()) return BVString();
    BVString value = text.NextToken(position);
    if (value == "=") value = text.NextToken(position);
    if (!value.IsEmpty() && value.GetAt(0) == '\'') {
      const i32 start = text.Find(value, position - value.GetLength() - 1) + 1;
      const i32 end = text.FindChar('\'', start);
      value = text.Mid(start, end < 0 ? -1 : end - start);
      position = end < 0 ? text.GetLength() : end + 1;
    }
    if (key == "InkName") return value;
  }
}

// Four inks of any name are CMYK when these are their names.
bool AreCMYKNames(const BVChartInfo& info) {
  for (i32 channel = 0; channel < 4; ++channel) {
    BVString name = info.GetChannelInfo(channel);
    if (name.IsEmpty()) {
      name = FindInkName(
          info.GetValue(BVString::Format("LGOMCCHANNEL%02d", channel + 1),
                        info.GetValue(BVString::Format("LGOMCCHANNEL%d", channel + 1))));
    }
    if (name != BVColors::kProcessInks[channel]) return false;
  }
  return true;
}

}  // namespace

void FillSpectrum(BVMatrix& data, const i32* columns) {
  i32 first = 0, last = kSpectrumSize - 1;
  while (first < last && columns[first] < 0) ++first;
  while (last > first && columns[last] < 0) --last;
  double* values = data.GetBuffer();
  const i64 width = data.GetCols();
  for (i32 channel = first + 1, known = first; channel <= last; ++channel) {
    if (columns[channel] < 0) continue;
    for (i32 gap = known + 1; gap < channel; ++gap) {
      const double part = double(gap - known) / (channel - known);
      for (i64 i = 0; i < width; ++i) {
        const double a = values[known * width + i], b = values[channel * width + i];
        values[gap * width + i] = a + (b - a) * part;
      }
    }
    known = channel;
  }
  if (first == 0 && last == kSpectrumSize - 1) return;
  for (i32 i = 0; i < data.GetCols(); ++i) {
    data.SetColumn(i, BVColors::ExtrapolateSpectrum(data.GetColumn(i), first, last));
  }
}

void IT8FormatReader::Table::StoreKeyword(const Keyword& keyword, BVChartInfo& info,
                                          ChannelNames& names) const {
  BVString name = keyword.name.Text();
  const BVString line(keyword.value.GetData(), keyword.value.GetLength());
  if (name == "PROCESSCOLOR_ID") return names.AddProcessColor(Unquote(line));
  if (name.Find("SPOT_ID") == 0) {
    // The keyword itself may hold the index and a part of the name.
    const BVArray<BVString> words = name.Split(" \t\r\n");
    if (words.GetCount() < 2) return names.AddSpot(Unquote(line));
    const BVString front = ChannelNames::Rest(name, 2);
    const BVString value = front.IsEmpty() ? Unquote(line) : front + " " + Unquote(line);
    if (IsNumeric(words.GetAt(1))) return names.Place(words.GetAt(1).ToInt(), value);
    return names.Add(words.GetAt(1) + " " + value);
  }
  if (name.Find("LGOMCCHANNEL") == 0) return info.SetValue(name, ToUTF8(Unquote(line)));

  Token first = {line.CStr(), 0};
  Tokenizer(line.CStr(), line.GetLength()).Next(first);
  const BVString value = ToUTF8(first.Text());
  if (name == "KEYWORD") return info.AddInfoIndexed(BVChartInfo::kKeyword, value);
  if (name == "BVORIENTATION") name = BVChartInfo::KeywordName(BVChartInfo::kRowLength);
  if (name == "WEIGHTING_FUNCTION" && info.HasValue(name)) {
    return info.SetValue(name, info.GetValue(name) + "; " + value);
  }
  info.SetValue(name, value);
}

// A value too few or too many moves all that follow it into other columns. Without a number of sets
// the rest may be a remark behind the data.
void IT8FormatReader::Table::CheckSets(const BVChartInfo& info) const {
  const size_t width = fields.size();
  if (values.size() % width == 0 || info.GetValueInt("NUMBER_OF_SETS") <= 0) return;
  const auto isOneLine = [&](size_t first, size_t last) {
    return std::find(values[first].text, values[last].text, '\n') == values[last].text;
  };
  size_t set = 0;
  while ((set + 1) * width < values.size() && isOneLine(set * width, (set + 1) * width - 1) &&
         !isOneLine(set * width, (set + 1) * width)) {
    ++set;
  }
  BVRaise(BVError::FormatErr, "IT8FormatReader", __LINE__,
          BVString::Format("Patch %d does not have %d values", static_cast<i32>(set + 1),
                           static_cast<i32>(width))
              .CStr());
}

void IT8FormatReader::Table::StoreSamples(BVChartInfo& info) const {
  constexpr const char* kNames[][2] = {
      {"SAMPLE_ID", "SampleID"}, {"SAMPLE_NAME", "SampleName"}, {"SAMPLE_LOC", "SAMPLE_LOC"}};
  const i32 count = static_cast<i32>(fields.size());
  for (i32 kind = 0; kind < 3; ++kind) {
    i32 column = -1;
    for (i32 i = 0; i < count; ++i) {
      const Token& field = fields[static_cast<size_t>(i)];
      if (field.Is(kNames[kind][0]) || field.Is(kNames[kind][1])) column = i;
    }
    if (column < 0) continue;
    for (i32 set = 0; set < GetSetCount(); ++set) {
      const BVString text = values[static_cast<size_t>(i64{set} * count + column)].Text();
      info.SetSampleInfo(kind, set, ToUTF8(text));
    }
  }
}

void IT8FormatReader::Table::FailValue(i32 set, const Token& field, const Token& value) {
  BVRaise(BVError::FormatErr, "IT8FormatReader", __LINE__,
          BVString::Format("Patch %d: %s is no number for %s", set + 1, value.Text().CStr(),
                           field.Text().CStr())
              .CStr());
}

BVMatrix IT8FormatReader::Table::ReadValues(u32 type, const i32* columns) const {
  const i32 channels = BVColors::GetChannelCount(type);
  BVMatrix data(channels, GetSetCount(), type);
  const size_t width = fields.size();
  for (i32 channel = 0; channel < channels && !data.IsEmpty(); ++channel) {
    const i32 column = columns[channel];
    if (column < 0) continue;
    if (static_cast<size_t>(column) >= width) {
      BVRaise(BVError::FormatErr, "IT8FormatReader", __LINE__, "Fields of a colour are missing");
    }
    const Token* token = values.data() + column;
    for (i32 set = 0; set < data.GetCols(); ++set, token += width) {
      const char* end = nullptr;
      double value = 0;
      if (std::memchr(token->text, ',', static_cast<u32>(token->length))) {
        const BVString text = BVString(token->text, token->length).ReplaceChar(',', '.');
        value = ScanDouble(text.CStr(), &end);
        if (end == text.CStr()) end = nullptr;
      } else {
        value = ScanDouble(token->text, &end);
        if (end == token->text) end = nullptr;
      }
      if (!end || !std::isfinite(value))
        FailValue(set, fields[static_cast<size_t>(column)], *token);
      data.UncheckedAt(channel, set) = value;
    }
  }
  return data;
}

namespace {

BVString ReadText(BVStream* stream) {
  BVBuffer buffer;
  ReadAll(stream, buffer, kMaxTextSize);
  return BVString(reinterpret_cast<const char*>(buffer.GetData()),
                  static_cast<i32>(buffer.GetSize()));
}

}  // namespace

IT8FormatReader::IT8FormatReader(const BVString& text) : table_(new Table(text)) {}

IT8FormatReader::IT8FormatReader(BVStream* stream) : IT8FormatReader(ReadText(stream)) {}

IT8FormatReader::IT8FormatReader(const BVFileSpec& file)
    : IT8FormatReader(BVNew<BVFile>(file, BVFile::kRead).GetOrNull()) {}

IT8FormatReader::~IT8FormatReader() = default;

BVArray<u32> IT8FormatReader::GetColorTypes() const {
  GroupFinder groups(0, false);
  ChannelNames names;
  for (const Token& field : table_->fields) groups.AddField(field.Text(), names);
  return groups.GetTypes();
}

BVMatrix IT8FormatReader::GetData(u32 type, bool exact, BVChartInfo* info) const {
  BVChartInfo ownInfo;
  BVChartInfo& record = info ? *info : ownInfo;
  if (!table_->identifier.IsEmpty()) record.SetInfo(BVChartInfo::kIdentifier, table_->identifier);

  // Keywords and fields name channels in the order in which they stand in the text.
  GroupFinder groups(type, exact);
  ChannelNames names;
  for (size_t i = 0; i <= table_->keywords.size(); ++i) {
    if (i == table_->keywordsBeforeFields) {
      for (const Token& field : table_->fields) groups.AddField(field.Text(), names);
    }
    if (i < table_->keywords.size()) table_->StoreKeyword(table_->keywords[i], record, names);
  }
  if (groups.GetSelected() == 0) {
    BVRaise(BVError::FormatErr, "IT8FormatReader", __LINE__, "No such colours in the data");
  }
  table_->CheckSets(record);
  for (i32 i = 0; i < names.Get().GetCount(); ++i) {
    const BVString name = ToUTF8(names.Get().GetAt(i));
    record.SetInfoIndexed(BVChartInfo::kSpotID, i, name);
    record.SetValue(BVString::Format(".ChannelInfo%d", i), name);
  }
  if (info) table_->StoreSamples(record);

  BVMatrix data = table_->ReadValues(groups.GetSelected(), groups.GetColumns());
  if (data.IsEmpty()) return data;
  if (BVColors::IsMeasurementType(data.GetType())) FillSpectrum(data, groups.GetColumns());
  AdjustScale(data, table_->IsOfArgyll());
  if (groups.CountsLight()) {
    for (i32 i = 0; i < data.GetCols(); ++i) data.UncheckedAt(0, i) = 100 - data.Get(0, i);
  }
  if (data.GetType() == kColor4CLR && AreCMYKNames(record)) data.SetType(kColorCMYK);
  return data;
}

BVString GetFieldName(u32 type, i32 channel, u32 flags) {
  if ((flags & kFieldForWriting) && BVColors::IsNColorType(type)) {
    if (type == kColor1CLR || (flags & kFieldSpot)) return BVString::Format("SPOT_%d", channel + 1);
    if (flags & kFieldProcessColor) {
      return BVString::Format("PC%d_%d", BVColors::GetChannelCount(type), channel + 1);
    }
  }
  const BVString name = BVColors::GetChannelName(type, channel);
  return type == kColorLab ? name.ToUpper() : name;
}
