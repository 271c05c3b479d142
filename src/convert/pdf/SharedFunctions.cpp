#include "convert/pdf/SharedFunctions.h"

#include "base/core/MD5.h"

namespace {

constexpr i32 kMaxDepth = 8;

template <class T>
void AddValue(MD5Context& digest, const T& value) {
  MD5Update(digest, &value, sizeof value);
}

void AddData(MD5Context& digest, const PDFObj& object) {
  const BVPtr<BVStream> data = object.OpenStream(PDFStream::kDecoded);
  u8 bytes[4096];
  while (const u64 count = data ? data->Read(bytes, sizeof bytes) : 0) {
    MD5Update(digest, bytes, count);
  }
}

// False for what belongs to no function.
bool AddObject(MD5Context& digest, const PDFObj& object, i32 depth) {
  const PDFObj::Type type = object.GetType();
  AddValue(digest, i32{type});
  switch (type) {
    case PDFObj::kInt:
    case PDFObj::kReal:
      AddValue(digest, object.GetReal());
      return true;
    case PDFObj::kName:
      AddValue(digest, object.GetName().Get());
      return true;
    case PDFObj::kArray:
      AddValue(digest, object.ArraySize());
      for (i32 i = 0; i < object.ArraySize(); ++i) {
        if (depth == kMaxDepth || !AddObject(digest, object.ArrayAt(i), depth + 1)) return false;
      }
      return true;
    case PDFObj::kDict:
    case PDFObj::kStream:
      AddValue(digest, object.DictSize());
      for (i32 i = 0; i < object.DictSize(); ++i) {
        AddValue(digest, object.DictKeyAt(i).Get());
        if (depth == kMaxDepth || !AddObject(digest, object.DictValueAt(i), depth + 1))
          return false;
      }
      if (type == PDFObj::kStream) AddData(digest, object);
      return true;
    default:
      return false;
  }
}

}  // namespace

PDFObj PDFSharedFunctions::Share(const PDFObj& function) {
  const bool isArray = function.GetType() == PDFObj::kArray;
  const PDFObj parts = isArray ? function : function.DictGet("Functions"_pdf);
  for (i32 i = 0; parts.GetType() == PDFObj::kArray && i < parts.ArraySize(); ++i) {
    const PDFObj part = parts.ArrayAt(i);
    if (part.IsRef()) parts.ArraySet(i, Share(part));
  }
  if (isArray || !function.IsRef()) return function;
  MD5Context context;
  MD5Init(context);
  if (!AddObject(context, function, 0)) return function;
  std::array<u8, 16> digest;
  MD5Final(digest.data(), context);
  return functions_.emplace(digest, function).first->second;
}
