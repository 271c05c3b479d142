// The shared objects behind the values of PDFObj: strings, arrays, sorted dictionaries, and
// streams, which are a dictionary with data. Values hold the references; most code goes through
// PDFObj.
#pragma once

#include <utility>

#include "base/io/Stream.h"
#include "pdf/object/Obj.h"

class PDFString : public PDFComplexObject {
 public:
  explicit PDFString(BVArray<u8> bytes, bool hex = false)
      : bytes_(static_cast<BVArray<u8>&&>(bytes)), hex_(hex) {}
  ~PDFString() override;

  const BVArray<u8>& GetBytes() const { return bytes_; }
  void SetBytes(const BVArray<u8>& bytes) { bytes_ = bytes; }
  bool IsHex() const { return hex_; }
  void SetHex(bool hex) { hex_ = hex; }

 private:
  BVArray<u8> bytes_;
  bool hex_;
};

class PDFArray : public PDFComplexObject {
 public:
  explicit PDFArray(i32 capacity = 0) { items_.Reserve(capacity); }
  PDFArray(PDFObj* items, i32 count);  // moves them in
  ~PDFArray() override;

  i32 GetCount() const { return items_.GetCount(); }
  const PDFObj& At(i32 index) const;  // null outside the array
  // Places between the end and the index are filled with null; a negative index is error 7.
  void Insert(i32 index, PDFObj value);
  void Set(i32 index, PDFObj value);
  void Append(PDFObj value) { items_.Add(std::move(value)); }
  void Remove(i32 index);  // nothing outside the array

 private:
  BVArray<PDFObj> items_;
};

// Entries are sorted by the bytes of their keys; that order is the one they are written in.
class PDFDict : public PDFComplexObject {
 public:
  PDFDict() = default;
  // Moves in keys and values, which take turns. Of equal keys the last one counts, and null values
  // leave no entry. A key that is no name is PDF error 3.
  PDFDict(PDFObj* items, i32 count);
  ~PDFDict() override;

  i32 GetCount() const { return entries_.GetCount(); }
  i32 Find(PDFAtom key) const;  // or -1
  const PDFObj& Get(PDFAtom key) const;
  void Set(PDFAtom key, PDFObj value);  // null removes the entry
  void Remove(PDFAtom key);
  PDFAtom KeyAt(i32 index) const { return entries_.GetAt(index).key; }
  const PDFObj& ValueAt(i32 index) const { return entries_.GetAt(index).value; }
  void SetValueAt(i32 index, PDFObj value);
  PDFAtom FindValue(const PDFObj& value) const;
  void RemoveIndices(const BVArray<i32>& indices) { entries_.RemoveAt(indices); }

 private:
  struct Entry {
    using BVRelocatable = Entry;
    PDFAtom key;
    PDFObj value;
  };

  // Where the key is, or else belongs.
  i32 Search(PDFAtom key, bool& found) const;

  BVArray<Entry> entries_;
};

// Where the data of a stream come from.
struct PDFStreamData {
  enum Size : u64 {
    kToEnd = ~u64{0},
    // For streams of a file: what "Length" says if that is right, else up to "endstream". Found out
    // when the data are opened for the first time.
    kAsFileSays = ~u64{0} - 1,
  };

  BVPtr<BVStream> source;
  u64 offset = 0;
  u64 size = kToEnd;
  bool encoded = false;  // with the filters that the dictionary names
};

class PDFStream : public PDFComplexObject {
 public:
  enum OpenMode : i32 {
    // As a file holds them, whatever other file it names; error 1 when they would have to be
    // encoded first.
    kStored = 0,
    kHeld = 1,     // whatever form they have
    kDecoded = 2,  // plain
  };
  enum OpenFlags : u32 {
    kPixMap = 1,    // an image file in "_BV_PIXMAP" supplies the data
    kInMemory = 2,  // what is held is copied first, so that any thread may go on with the reading
  };

  // The dictionary must be one, also behind a reference: else PDF error 4.
  PDFStream(const PDFObj& dictionary, PDFStreamData data);
  ~PDFStream() override;

  const PDFObj& GetDict() const { return dictionary_; }
  const PDFStreamData& GetData() const { return data_; }
  // Also forgets the reference and the entry "_BV_PIXMAP".
  void SetData(PDFStreamData data);
  // How many bytes are held; for data of a file, this finds out where they end.
  u64 Measure();
  // False for a source that cannot seek.
  bool CanReadAgain() const { return isOfFile_ || data_.source->CanSeek(); }
  // Takes the bytes into memory, so that the source is needed no longer.
  void CopyData();
  // The object as which the data were enciphered; null for data in the clear.
  const PDFObj& GetRef() const { return reference_; }
  void SetRef(const PDFObj& reference) { reference_ = reference; }

  // A stream that cannot seek is a source for one reading only: a second one is PDF error 18.
  BVPtr<BVStream> Open(i32 mode, u32 flags = 0);
  // Writes the data with the filters of the dictionary applied (`encode`), or plain. A destination
  // that is a filter itself is finished by its owner.
  void WriteData(BVStream* destination, bool encode, u32 flags = 0);
  // What the next WriteData writes in place of encoding the data.
  void SetEncodedAhead(BVPtr<BVBuffer> data) {
    encodedAhead_ = static_cast<BVPtr<BVBuffer>&&>(data);
  }

  // How many bytes of data a file has from the offset on. `length` is what the dictionary claims,
  // or -1. Data without an end are PDF error 11.
  static u64 MeasureData(BVStream* file, u64 offset, i64 length);

 private:
  BVPtr<BVStream> OpenSource();
  BVPtr<BVBuffer> TakeEncodedData();

  PDFObj dictionary_, reference_;
  PDFStreamData data_;
  BVPtr<BVBuffer> encodedAhead_;
  bool isOfFile_;  // read from a document, not set by the program
  bool spent_ = false;
};
