#include "pdf/document/Values.h"

#include <algorithm>

#include "base/settings/Report.h"
#include "pdf/object/Doc.h"

PDFObj GetInheritedEntry(const PDFObj& node, PDFAtom key) {
  PDFDoc* const doc = node.GetOwner();
  if (!doc) BVRaise(BVError::ArgErr, "PDFTools", 2229);
  PDFObj current = node;
  for (i32 left = doc->GetObjectCount(); left > 0 && !current.IsNull(); --left) {
    if (current.DictHas(key)) return current.DictGet(key);
    current = PDFObj(current.DictGet("Parent"_pdf));
  }
  return PDFObj();
}

void CopyPDFEntryToReport(const PDFObj& dictionary, PDFAtom key, const BVString& name,
                          BVReport* report) {
  if (!report || dictionary.GetType() != PDFObj::kDict) return;
  const PDFObj value = dictionary.DictGet(key).Resolve();
  switch (value.GetOwnType()) {
    case PDFObj::kNull:
      break;
    case PDFObj::kString:
      report->SetValue(name, GetPDFText(value));
      break;
    case PDFObj::kName:
      report->SetValue(name, PDFNameToString(value.GetName()));
      break;
    default:
      if (PDFDoc* const doc = value.GetOwner()) report->SetValue(name, doc->ObjectToString(value));
  }
}

BVString GetPDFText(const PDFObj& string) {
  const BVArray<u8>& bytes = string.GetStringBytes();
  const i32 mark = bytes.GetCount() > 2 ? bytes[0] << 8 | bytes[1] : 0;
  if (mark != 0xFEFF && mark != 0xFFFE) return string.GetString().Latin1ToUTF8();
  BVString text;
  text.FromUnicode(bytes.GetData(), bytes.GetCount(), 2);
  return text;
}

PDFObj NewPDFText(PDFDoc* doc, const BVString& text) {
  const char* const bytes = text.CStr();
  const auto isASCII = [](char character) { return static_cast<u8>(character) < 128; };
  if (std::all_of(bytes, bytes + text.GetLength(), isASCII)) return doc->NewString(false, text);
  const BVArray<u16> units = text.ToUTF16(kBigEndian, true);  // with a 0 at the end
  return doc->NewStringBytes(
      false, BVArray<u8>(reinterpret_cast<const u8*>(units.GetData()), 2 * (units.GetCount() - 1)));
}
