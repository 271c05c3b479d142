// Object streams: many small objects, packed together. A document keeps the data of those that it
// has unpacked, and reads from them only the objects that somebody asks for.
#include <algorithm>

#include "pdf/object/Doc.h"
#include "pdf/object/Limits.h"
#include "pdf/object/Syntax.h"

// Some writers forget the type, but the cross-reference table says what the stream is.
void PDFDoc::UnpackObjects(const PDFObj& stream, PackedObjects& objects) {
  const i64 count = stream.DictGetChecked("N"_pdf, PDFObj::kInt).GetInt64();
  const i64 first = stream.DictGetChecked("First"_pdf, PDFObj::kInt).GetInt64();
  objects.data = BVNew<BVBuffer>();
  Unpack(stream, *objects.data);
  const i64 size = static_cast<i64>(objects.data->GetSize());
  if (count < 0 || count > size || first < 0 || first > size) {
    RaisePDFSyntax("Invalid ObjStm", __LINE__);
  }
  BVByteReader input;
  input.SetStream(objects.data.Get(), true);
  input.Seek(0, BVStream::kFromStart);
  objects.places.Reserve(static_cast<i32>(count));
  for (i64 i = 0; i < count; ++i) {
    const i64 number = ReadPDFNumber(input), offset = ReadPDFNumber(input);
    const bool isGood = number >= 0 && offset >= 0 && offset <= size - first;
    if (!isGood && !forgiving_) RaisePDFSyntax("Invalid ObjStm", __LINE__);
    if (isGood && number <= maxNumber_) {
      objects.places.Add({static_cast<u32>(number), true, first + offset});
    }
  }
}

void PDFDoc::UnpackObjectStream(const PDFObj& stream,
                                const std::function<void(u32, const PDFObj&)>& store) {
  PackedObjects objects;
  UnpackObjects(stream, objects);
  BVByteReader input;
  input.SetStream(objects.data.Get(), true);
  for (i32 i = 0; i < objects.places.GetCount(); ++i) {
    const u32 number = objects.places.GetAt(i).number;
    try {
      store(number, ParsePacked(objects, i, input));
    } catch (const BVError& error) {
      if (!forgiving_) throw;
      PassOverObject(error, 0, objects.data->GetSize(), objects.read);
      damagedObjects_.insert(number);
    }
  }
}

// Objects may overlap, and each of them run on to the end of the data: strangers must not make that
// happen again and again.
PDFObj PDFDoc::ParsePacked(PackedObjects& objects, i32 index, BVByteReader& input) {
  constexpr u64 kFreeBytes = 64 << 20, kMostPasses = 10;
  PackedObjects::Place& place = objects.places.GetBuffer()[index];
  const u64 start = static_cast<u64>(place.offset);
  if (place.isNew && objects.read > kFreeBytes + kMostPasses * objects.data->GetSize()) {
    RaisePDFSyntax("The objects of a stream overlap", __LINE__);
  }
  if (input.Tell() != start) input.Seek(place.offset, BVStream::kFromStart);
  struct Count {
    ~Count() {
      if (place.isNew) read += input.Tell() - start;
      place.isNew = false;
    }
    PackedObjects::Place& place;
    BVByteReader& input;
    u64& read;
    const u64 start;
  };
  const Count count{place, input, objects.read, start};
  bool isDamaged = false;
  const PDFObj value = ParseValue(input, nullptr, false, &isDamaged);
  if (isDamaged) damagedObjects_.insert(place.number);
  return value;
}

bool PDFDoc::HoldObjectStream(u32 number, const PDFObj& stream) {
  constexpr u64 kMostHeld = 32 << 20;
  if (heldSize_ > kMostHeld) return false;
  PackedObjects objects;
  UnpackObjects(stream, objects);
  objects.data->SetCapacity(objects.data->GetSize());
  // Of several objects with one number the first holds.
  PackedObjects::Place* const places = objects.places.GetBuffer();
  std::stable_sort(places, places + objects.places.GetCount(),
                   [](const auto& a, const auto& b) { return a.number < b.number; });
  heldSize_ += objects.data->GetSize();
  heldStreams_.emplace(number, objects);
  return true;
}

// What is not there stays as it is.
void PDFDoc::LoadHeldObject(PackedObjects& objects, u32 number) {
  const PackedObjects::Place *const begin = objects.places.begin(), *const end =
                                                                        objects.places.end();
  const PackedObjects::Place* const place = std::lower_bound(
      begin, end, number, [](const auto& a, u32 wanted) { return a.number < wanted; });
  if (place == end || place->number != number) return;
  BVByteReader input;
  input.SetStream(objects.data.Get(), true);
  StoreObject(ParsePacked(objects, static_cast<i32>(place - begin), input), number, 0);
}
