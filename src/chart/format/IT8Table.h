// CGATS and IT8 text taken apart: the keywords, names of fields and values of each of its tables.
// What spreadsheets make of such files is levelled here: semicolons or commas between the cells,
// names without quotes, empty cells. Tokens point into the text, which its document keeps.
#pragma once

#include <vector>

#include "base/core/String.h"

class BVStream;

// A piece of the text, with the quotes it had.
struct IT8Token {
  const char* text = nullptr;
  i32 length = 0;

  BVTextRef Ref() const { return BVTextRef(text, length); }
  BVString Text() const;            // without quotes
  bool Is(const char* word) const;  // whatever the size of its letters
};

struct IT8Table {
  struct Keyword {
    IT8Token name;
    BVTextRef value;  // the whole rest of its line
  };

  BVString identifier;
  std::vector<Keyword> keywords;
  size_t keywordsBeforeFields = 0;
  std::vector<IT8Token> fields, values;  // the values of a patch after those of another
  bool wasChecked = false;               // these no longer stand as in the text

  i32 GetSetCount() const {
    return fields.empty() ? 0 : static_cast<i32>(values.size() / fields.size());
  }
  const IT8Token& GetValue(i32 set, i32 column) const {
    return values[static_cast<size_t>(i64{set} * static_cast<i64>(fields.size()) + column)];
  }
  i32 FindField(const char* name) const;  // rather with letters of the same size; -1 for none
  // Brings the columns into the order of another table; false when that has other fields. Columns
  // that move must pass CheckSets.
  bool OrderFieldsAs(const IT8Table& other);
  bool BeginsWith(const char* keyword) const {
    return !keywords.empty() && keywords[0].name.Is(keyword);
  }
  BVString GetKeyword(const char* name) const;  // without quotes; empty when there is none
  // A value too few or too many moves all that follow it into other columns: error 19, which names
  // the patch.
  void CheckSets() const;
};

struct IT8Document {
  // A text without a table, or cut short, is error 19, with the line in its message.
  explicit IT8Document(const BVString& source);

  BVString text;
  std::vector<IT8Table> tables;  // one or more
};

// Without the quotes around it; inside, backslashes only protect quotes and each other.
BVString UnquoteIT8(BVTextRef text);
IT8Token GetFirstIT8Token(BVTextRef text);  // an empty one for a text without any

// UTF-16 by its mark, as spreadsheets save "Unicode text"; other text comes as it is. More than 1
// GB is an error.
BVString ReadTextFile(BVStream* stream);
