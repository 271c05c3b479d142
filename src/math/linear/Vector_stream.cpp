// The form in which vectors stand inside files.
#include "base/core/Numbers.h"
#include "base/core/String.h"
#include "base/io/XStream.h"
#include "math/linear/Vector.h"

void BVVector::WriteStream(BVStream& stream, const char* format) const {
  stream.PutString(
      BVString::Format("DIM %2d\nTYPE %d\nBEGIN_DATA\n", dim_, static_cast<i32>(type_)));
  for (i32 i = 0; i < dim_; ++i) {
    stream.PutString(BVString::Format(format ? format : "%f", GetData()[i]) + '\t');
  }
  stream.PutText("\nEND_DATA\n");
}

void BVVector::ReadStream(BVStream& stream) {
  // A list may end before its dimension is reached, and zeros follow. That many zeros, and no more,
  // are given to a file that announces elements it does not have.
  constexpr i32 kMostMissing = 1 << 16;

  BVXStream words(&stream);
  char word[64];
  bool inData = false;
  i32 dim = 0, count = 0;
  u32 type = 0;
  const auto readWord = [&] {
    char delimiter = 0;
    // An empty word is the end of the data.
    if (words.ReadToken(word, sizeof word, &delimiter, false) == 0) RaiseIndex(__LINE__);
    return delimiter;
  };
  for (;;) {
    const char delimiter = readWord();
    if (*word == '#') {
      if (delimiter != '\n' && delimiter != '\r') words.ReadLine(nullptr, 1000);
    } else if (inData) {
      if (CompareNoCase(word, "END_DATA") == 0) break;
      if (count == dim) RaiseIndex(__LINE__);
      SetDim(count + 1);
      GetBuffer()[count++] = ScanDouble(word);
    } else if (CompareNoCase(word, "DIM") == 0) {
      readWord();
      dim = ScanInt(word);
    } else if (CompareNoCase(word, "TYPE") == 0) {
      readWord();
      type = static_cast<u32>(ScanInt64(word));
    } else if (CompareNoCase(word, "BEGIN_DATA") == 0) {
      if (dim < 1) BVRaise(BVError::ArgErr, "BVVector", __LINE__);
      SetDim(0);
      SetType(type);
      inData = true;
    }
  }
  if (dim - count > kMostMissing) RaiseIndex(__LINE__);
  SetDim(dim);
}
