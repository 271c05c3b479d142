// The text form of a store: lines of `key = value`, and a block in braces below an entry that has a
// store of its own. The block "_DBInfo" holds what the store tells about itself.
#include "base/io/File.h"
#include "base/platform/Platform.h"
#include "base/settings/DataBase.h"
#include "base/settings/DataBaseEntry.h"
#include "base/settings/DataBaseText.h"

namespace {

constexpr const char* kSource = "BVDataBase";
constexpr const char* kInfoKey = "_DBInfo";
constexpr BVTextRef kSeparators(" \t\r\n", 4);

bool IsBlank(char c) {
  return c == ' ' || c == '\t';
}
bool IsLineBreak(char c) {
  return c == '\r' || c == '\n';
}
// The 0 behind the text counts as one.
bool IsSeparator(char c) {
  return IsBlank(c) || IsLineBreak(c) || c == 0;
}

// The byte-order mark that some editors put in front of a file.
bool HasMark(const BVString& text) {
  return std::strncmp(text.CStr(), "\xEF\xBB\xBF", 3) == 0;
}

}  // namespace

class DataBaseWriter {
 public:
  explicit DataBaseWriter(const BVDataBase& file)
      : lineEnd_(file.lineEnd_.IsEmpty() ? BVString("\r\n") : file.lineEnd_) {}

  void WriteInfo(const BVDataBase& store, i32 level) {
    const BVDataBase* const info = store.GetInfoDataBase();
    if (!info) return;
    Indent(level);
    text_ += kInfoKey;
    text_ += " =";
    Indent(level);
    text_ += lineEnd_;
    WriteBraces(*info, level);
  }
  void WriteBlock(const BVDataBase& store, i32 level) {
    WriteInfo(store, level);
    for (const BVDataBaseEntry& entry : store.entries_) {
      WriteEntry(entry.key, entry.value, entry.subDataBase.GetOrNull(), level);
    }
  }
  void WriteEntry(const BVString& key, const BVString& value, const BVDataBase* below, i32 level) {
    Indent(level);
    text_ += KeyNeedsQuotes(key) ? key.Quote() : key;
    text_ += " = ";
    text_ += NeedsQuotes(value) ? value.Quote() : value;
    text_ += lineEnd_;
    if (below) WriteBraces(*below, level);
  }
  // The entries from one position up to another one. That at `open` ends with its open brace.
  void WriteEntries(const BVDataBase& store, i32 first, i32 end, i32 open) {
    for (i32 i = first; i < end; ++i) {
      const BVDataBaseEntry& entry = store.entries_.GetAt(i);
      WriteEntry(entry.key, entry.value, i == open ? nullptr : entry.subDataBase.GetOrNull(), 0);
      if (i == open) text_ += "{" + lineEnd_;
    }
  }
  void CloseBlock() { text_ += "}" + lineEnd_; }
  const BVString& GetText() const { return text_; }

 private:
  static bool NeedsQuotes(const BVString& text) { return text.FindOneOf(" \t\r\n\"") >= 0; }
  // A key that begins like a comment, a block, a bracketed entry or a file would be taken for one.
  static bool KeyNeedsQuotes(const BVString& key) {
    return key.IsEmpty() || std::strchr("#{}<", *key.CStr()) || HasMark(key) || NeedsQuotes(key);
  }

  void WriteBraces(const BVDataBase& store, i32 level) {
    Indent(level);
    text_ += "{";
    text_ += lineEnd_;
    WriteBlock(store, level + 1);
    Indent(level);
    text_ += "}";
    text_ += lineEnd_;
  }
  void Indent(i32 level) {
    for (i32 i = 0; i < level; ++i) text_ += '\t';
  }

  BVString text_;
  BVString lineEnd_;
};

class DataBaseReader {
 public:
  explicit DataBaseReader(const BVString& text) : text_(text) {}

  // False when the text ends inside a block.
  bool ReadAll(BVDataBase* store) {
    if (HasMark(text_)) position_ = 3;
    const i32 start = position_;
    // One outer pair of braces may stand around everything.
    if (NextSignificantChar() != '{') position_ = start;
    ReadBlock(store, 0);
    return isWhole_;
  }

 private:
  // The next byte outside of white space and comments, or 0 at the end; the position is behind it.
  char NextSignificantChar() {
    const char* const text = text_.CStr();
    const i32 length = text_.GetLength();
    while (position_ < length) {
      const char c = text[position_++];
      if (c == '#') {
        SkipComment();
      } else if (!IsSeparator(c)) {
        return c;
      }
    }
    return 0;
  }

  // Reads on behind the '#' of a comment: to the end of the line, or from "#{" to a line that
  // begins with "#}".
  void SkipComment() {
    const char* const text = text_.CStr();
    const bool isBlock = text[position_] == '{';
    SkipLine();
    if (!isBlock) return;
    while (position_ < text_.GetLength()) {
      if (text[position_] == '#' && text[position_ + 1] == '}') {
        position_ += 2;
        return;
      }
      SkipLine();
    }
  }

  void SkipLine() {
    const char* const text = text_.CStr();
    const i32 length = text_.GetLength();
    while (position_ < length && !IsLineBreak(text[position_])) ++position_;
    if (position_ == length) return;
    const char first = text[position_++];
    if (IsLineBreak(text[position_]) && text[position_] != first) ++position_;
  }

  void ReadBlock(BVDataBase* store, i32 depth) {
    if (depth > kMaxDataBaseDepth) {
      BVRaise(BVError::FormatErr, kSource, __LINE__, "too many blocks inside each other");
    }
    BVArray<BVDataBaseEntry>& entries = store->entries_;
    char c;
    while ((c = NextSignificantChar()) && c != '}') {
      if (c == '{') {
        BVPtr<BVDataBase>& place = entries.Last().subDataBase;
        place = BVNew<BVDataBase>();
        ReadBlock(place.Get(), depth + 1);
      } else if (c == '<') {
        entries.Add(ReadEntry());
        if (NextSignificantChar() != '>') BVRaise(BVError::FormatErr, kSource, __LINE__);
      } else {
        --position_;
        entries.Add(ReadEntry());
      }
    }
    if (!c && depth > 0) isWhole_ = false;
    const i32 info = store->FindKey(kInfoKey);
    if (info < 0) return;
    store->info_ = entries.GetAt(info).subDataBase;
    entries.RemoveAt(info);
  }

  BVDataBaseEntry ReadEntry() {
    BVDataBaseEntry entry;
    entry.key = NextQuoted();
    const char* const text = text_.CStr();
    const i32 length = text_.GetLength();
    while (position_ < length && IsSeparator(text[position_])) ++position_;
    if (text[position_] != '=' || !IsSeparator(text[position_ + 1])) {
      BVRaise(BVError::FormatErr, kSource, __LINE__,
              ("Missing \"=\" after \"" + entry.key + "\"").CStr());
    }
    ++position_;
    while (IsBlank(text[position_])) ++position_;
    if (text[position_] == '"') {
      entry.value = NextQuoted();
      return entry;
    }
    const i32 start = position_;
    while (position_ < length && !IsLineBreak(text[position_])) ++position_;
    // Text out of other files may be filled up with zero bytes.
    const size_t size = strnlen(text + start, static_cast<size_t>(position_ - start));
    entry.value = BVString(text + start, static_cast<i32>(size));
    return entry;
  }

  BVString NextQuoted() {
    const BVString token = text_.NextToken(position_, true, kSeparators);
    return *token.CStr() == '"' ? token.Unquote() : token;
  }

  BVString text_;
  i32 position_ = 0;
  bool isWhole_ = true;
};

BVString MakeDataBaseLines(const BVDataBase& file, const BVString& key, const BVString& value,
                           const BVDataBase* below) {
  DataBaseWriter writer(file);
  writer.WriteEntry(key, value, below, 1);
  return writer.GetText();
}

void WriteDataBaseText(BVStream& output, const BVDataBase& file, i32 index,
                       const BVArray<BVString>& lines) {
  constexpr i32 kPieceSize = 1 << 16;  // a call of the system for each preset would take longer
  DataBaseWriter before(file), after(file);
  before.WriteInfo(file, 0);
  before.WriteEntries(file, 0, index + 1, index);
  BVString text = before.GetText();
  for (const BVString& line : lines) {
    text += line;
    if (text.GetLength() < kPieceSize) continue;
    output.PutString(text);
    text = BVString();
  }
  after.CloseBlock();
  after.WriteEntries(file, index + 1, file.GetCount(), -1);
  output.PutString(text + after.GetText());
}

namespace {

void WriteToDisk(const BVFileSpec& file, u64 offset, const BVString& text) {
  BVFile output(file, BVFile::kReadWrite);
  output.Seek(static_cast<i64>(offset), BVStream::kFromStart);
  output.WriteString(text);
  output.Close();
  const i32 error = platform::WriteToDisk(file.GetSystemPath().CStr());
  if (error) BVError::ThrowSystemError(error, file.GetPath().CStr());
}

}  // namespace

// The lines are written into a comment that lasts to the end of the file. Then its beginning and
// the brace before it are overwritten, which a disk does in one step when they lie in one sector.
bool AppendToDataBaseFile(const BVFileSpec& file, u64 state, const BVArray<BVString>& lines) {
  constexpr u64 kSectorSize = 512;
  constexpr u64 kLongestEnd = 3;  // "}" and the line end
  platform::FileStatus status;
  const bool isThere = platform::GetStatus(file.GetSystemPath().CStr(), &status) == 0;
  // Who gave a file a second name may want to keep it as it is.
  if (!isThere || status.isSpecial || status.nameCount != 1 || status.size < kLongestEnd ||
      status.state != state) {
    return false;
  }
  BVFile input(file);
  input.Open(BVFile::kReadWrite, false);
  if (!input.IsOpen()) return false;  // not ours to write, but maybe to replace
  input.Seek(static_cast<i64>(status.size - kLongestEnd), BVStream::kFromStart);
  const BVString tail = input.ReadString();
  input.Close();
  const i32 brace = tail.FindChar('}');
  if (brace < 0) return false;
  const BVString end = tail.Mid(brace);
  if (end != "}\r\n" && end != "}\n") return false;

  const u64 start = status.size - static_cast<u64>(end.GetLength());
  const BVString mark = "#{";
  const u64 markEnd = status.size + static_cast<u64>(mark.GetLength());
  if (start / kSectorSize != (markEnd - 1) / kSectorSize) return false;
  BVString text;
  for (const BVString& line : lines) text += line;
  if (text.Find("#}") >= 0) return false;  // which may end the comment
  text = mark + text + end;
  WriteToDisk(file, status.size, text);
  // An editor takes no lock, and a disk takes its time.
  platform::FileStatus now;
  if (platform::GetStatus(file.GetSystemPath().CStr(), &now) != 0 || now.inode != status.inode ||
      now.size != status.size + static_cast<u64>(text.GetLength())) {
    return false;
  }
  WriteToDisk(file, start, BVString("     ").Mid(0, static_cast<i32>(markEnd - start)));
  return true;
}

BVString BVDataBase::ToText() const {
  DataBaseWriter writer(*this);
  writer.WriteBlock(*this, 0);
  return writer.GetText();
}

bool BVDataBase::Parse(const BVString& text) {
  entries_.RemoveAll();
  lineEnd_ = text.DetectLineBreak();
  return DataBaseReader(text).ReadAll(this);
}
