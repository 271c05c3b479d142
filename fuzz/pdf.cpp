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

void ReadObjects(PDFDoc& doc) {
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
}

// What could be saved can be opened: an error there ends the fuzzer.
void Save(PDFDoc& doc, u32 flags, const std::string& old) {
  const BVPtr<BVBuffer> file = BVNew<BVBuffer>();
  BVStream::WriteBytes(file.Get(), old.data(), old.size());
  try {
    doc.Save(file.Get(), flags | PDFDoc::kKeepChangedMarks);
  } catch (const BVError&) {
    return;
  }
  PDFDoc again;
  again.Open(file);
  ReadObjects(again);
}

}  // namespace

// Opens a document by its cross-reference sections, or without them, reads all that it holds, saves
// it and copies it.
void Fuzz(const std::string& data) {
  BVGlobalSettings::SetDouble("PDFMaxDecodedBytes", 1 << 20);
  BVGlobalSettings::SetDouble("PDFMaxObjectNumber", 10000);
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
    Save(doc, 0, "");
    ReadObjects(doc);
    try {
      doc.GetRoot().SetChanged(true);
      PDFDoc copy;
      copy.SetRoot(copy.CopyObject(doc.GetRoot(), true));
      Save(copy, 0, "");
    } catch (const BVError&) {
    }
    if (mode == PDFDoc::kByXref) Save(doc, PDFDoc::kIncremental, data);
    try {
      doc.GetMetadata(true);
      doc.RemoveUnusedObjects(true);
      doc.RemoveFreeEntries();
    } catch (const BVError&) {
    }
    Save(doc, 0, "");
  }
}
