// The XMP metadata of a document, in a stream of its catalog.
#include "base/core/Debug.h"
#include "base/platform/System.h"
#include "pdf/document/Values.h"
#include "pdf/object/Doc.h"
#include "pdf/object/StreamFilters.h"
#include "pdf/object/XMPPacket.h"

// Loads the packet into metadata_, which ends up null if the stream is absent or unreadable and
// create is false. With create, an empty packet takes its place.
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
      // A cancelled operation says nothing about the stream, so it goes on to the caller instead
      // of counting as unreadable metadata.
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
  // With no packet loaded, whatever the file holds stays untouched.
  if (!metadata_) return;
  const BVString text = metadata_->ToString();
  const BVPtr<BVStream> data = BVNew<BVBuffer>(text.CStr(), static_cast<u64>(text.GetLength()));
  const PDFObj root = GetRoot();
  const PDFObj old = root.DictGet("Metadata"_pdf);
  // An existing stream is filled anew rather than replaced, so its object number and its other
  // entries stay.
  if (old.GetType() == PDFObj::kStream) {
    // Some filters are only for reading; the text may then stand there as it is.
    if (!NewPDFEncodeChain(BVNew<BVBuffer>(), old.DictGet("Filter"_pdf), old, false)) {
      old.DictRemove("Filter"_pdf);
    }
    // The text is handed over as not encoded. Its final length depends on the filter, so Length
    // becomes -1 for now.
    old.SetStreamData(data, false);
    old.DictSet("Length"_pdf, -1);
    // An incremental save would otherwise leave the new text out.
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

void PDFDoc::RemoveMetadata() {
  // The object, too: people do this to keep names out of the file.
  DeleteObject(GetRoot().DictGet("Metadata"_pdf));
  // Comes after the deletion, which finds the object through this entry.
  GetRoot().DictRemove("Metadata"_pdf);
  metadata_ = nullptr;
}

// Only the packet changes here; the document is just read for its info dictionary. The version and
// the identifiers are set even when there is no such dictionary.
void WritePDFXMetadata(BVXMPPacket* packet, PDFDoc* doc, const BVString& version) {
  if (!packet || !doc) return;
  packet->SetProperty("pdfxid:GTS_PDFXVersion", version, true);
  packet->SetProperty("xmpMM:DocumentID", "uuid:" + BVSystem::NewUuidString(), false);
  packet->SetProperty("xmpMM:InstanceID", "uuid:" + BVSystem::NewUuidString(), true);
  packet->SetProperty("xmpMM:RenditionClass", "default", false);
  packet->SetProperty("xmpMM:VersionID", "1", false);

  const PDFObj info = doc->GetInfo();
  if (info.GetType() != PDFObj::kDict) return;
  constexpr struct {
    PDFAtom key;
    const char* property;
    bool isDate;
  } kEntries[] = {
      {"Title"_pdf, "dc:title", false},
      {"Author"_pdf, "dc:creator", false},
      {"Subject"_pdf, "dc:description", false},
      {"Keywords"_pdf, "pdf:Keywords", false},
      {"Creator"_pdf, "xmp:CreatorTool", false},
      {"Producer"_pdf, "pdf:Producer", false},
      {"CreationDate"_pdf, "xmp:CreateDate", true},
      {"ModDate"_pdf, "xmp:ModifyDate", true},
      {"ModDate"_pdf, "xmp:MetadataDate", true},
  };
  // ModDate stands in the table twice, so one date fills both xmp:ModifyDate and xmp:MetadataDate.
  for (const auto& entry : kEntries) {
    const PDFObj& value = info.DictGet(entry.key);
    // For an entry that is missing or no string, the packet keeps the property it had.
    if (value.GetType() != PDFObj::kString) continue;
    const BVString text = GetPDFText(value);  // XML of other bytes cannot be read
    // Dates in the form of PDF, such as D:20240102, have to become ISO dates for XMP.
    packet->SetProperty(entry.property, entry.isDate ? ParsePDFDate(text).ToISOString() : text,
                        entry.isDate);
  }
  // Handled apart from the table because its value is a name, which the test for strings would
  // pass over.
  const PDFObj& trapped = info.DictGet("Trapped"_pdf);
  if (trapped.GetType() != PDFObj::kName) return;
  packet->SetProperty("pdf:Trapped", PDFNameToString(trapped.GetName()), false);
}
