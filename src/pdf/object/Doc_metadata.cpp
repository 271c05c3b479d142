// The XMP metadata of a document, in a stream of its catalog.
#include "base/core/Debug.h"
#include "pdf/object/Doc.h"
#include "pdf/object/XMPPacket.h"

void PDFDoc::GetMetadata(bool create) {
  metadata_ = nullptr;
  const PDFObj stream = GetRoot().DictGet("Metadata"_pdf).Resolve();
  if (stream.GetOwnType() == PDFObj::kStream) {
    try {
      BVBuffer data;
      Unpack(stream, data);
      const BVPtr<BVXMPPacket> packet = BVNew<BVXMPPacket>();
      if (packet->Parse(data.GetString())) {
        metadata_ = packet;
        return;
      }
    } catch (const BVError& error) {
      if (error.GetCode() == BVError::Cancel) throw;
    }
    // Half a packet must never replace the one in the file.
    BVDebug::Write(BVDebug::kPDFEngine, "The XMP metadata of the document cannot be read");
  }
  if (!create) return;
  metadata_ = BVNew<BVXMPPacket>();
  metadata_->MakeEmpty();
}

void PDFDoc::StoreMetadata() {
  if (!metadata_) return;
  const BVString text = metadata_->ToString();
  const BVPtr<BVStream> data = BVNew<BVBuffer>(text.CStr(), static_cast<u64>(text.GetLength()));
  const PDFObj root = GetRoot();
  const PDFObj old = root.DictGet("Metadata"_pdf);
  if (old.GetType() == PDFObj::kStream) {
    old.SetStreamData(data, false);
    old.DictSet("Length"_pdf, -1);
    old.SetChanged(true);
    return;
  }
  const PDFObj dictionary = NewDict(false);
  dictionary.DictSet("Length"_pdf, -1);
  dictionary.DictSet("Type"_pdf, "Metadata"_pdf);
  dictionary.DictSet("Subtype"_pdf, "XML"_pdf);
  root.DictSet("Metadata"_pdf, NewStream(true, {data}, dictionary));
  root.SetChanged(true);
}
