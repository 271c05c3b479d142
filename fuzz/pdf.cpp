// Seeds: tests/data/encrypted
#include "base/core/Error.h"
#include "base/settings/GlobalSettings.h"
#include "fuzz/Fuzz.h"
#include "pdf/object/Doc.h"

namespace {

void ReadData(const PDFObj& stream) {
  char part[4096];
  const BVPtr<BVStream> data = stream.OpenStream(PDFStream::kDecoded);
  for (i32 i = 0; i < 64 && data->Read(part, sizeof part) == sizeof part; ++i) continue;
}

}  // namespace

// Opens a document by its cross-reference sections, or without them, and reads all that it holds.
void Fuzz(const std::string& data) {
  BVGlobalSettings::SetDouble("PDFMaxDecodedBytes", 1 << 20);
  const BVPtr<BVStream> file = BVNew<BVBuffer>(data.data(), data.size());
  for (const auto mode : {PDFDoc::kByXref, PDFDoc::kByScan}) {
    PDFDoc doc;
    try {
      if (mode == PDFDoc::kByXref) {
        doc.Open(file);
      } else {
        doc.OpenAndRepair(file, mode);
      }
    } catch (const BVError&) {
      continue;
    }
    for (i32 i = 1; i < doc.GetObjectCount(); ++i) {
      try {
        const PDFObj& value = doc.GetObject(static_cast<u32>(i));
        value.ToString();
        PDFObj::Compare(value, doc.GetRoot(), 4);
        if (value.GetOwnType() == PDFObj::kStream) ReadData(value);
      } catch (const BVError&) {
        // One bad object does not keep the others from being used.
      }
    }
    try {
      doc.GetMetadata(true);
      doc.RemoveFreeEntries();
    } catch (const BVError&) {
    }
  }
}
