#include "pdf/document/Values.h"

#include <algorithm>

#include "base/settings/Report.h"
#include "pdf/document/Resources.h"
#include "pdf/object/Doc.h"

PDFObj GetInheritedEntry(const PDFObj& node, PDFAtom key) {
  PDFDoc* const doc = node.GetOwner();
  if (!doc) BVRaise(BVError::ArgErr, "PDFTools", 2229);
  PDFObj current = node;
  for (i32 step = 0; step < kPDFMaxPageTreeDepth && current.GetType() == PDFObj::kDict; ++step) {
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
      if (PDFDoc* const doc = dictionary.GetOwner()) {
        report->SetValue(name, doc->ObjectToString(value));
      }
  }
}

namespace {

// What is not Latin-1 in PDF's own encoding, from 18 and from 80 on. 0 stands for nothing.
constexpr u16 kAccents[] = {0x2D8, 0x2C7, 0x2C6, 0x2D9, 0x2DD, 0x2DB, 0x2DA, 0x2DC};
constexpr u16 kSigns[] = {0x2022, 0x2020, 0x2021, 0x2026, 0x2014, 0x2013, 0x0192, 0x2044, 0x2039,
                          0x203A, 0x2212, 0x2030, 0x201E, 0x201C, 0x201D, 0x2018, 0x2019, 0x201A,
                          0x2122, 0xFB01, 0xFB02, 0x0141, 0x0152, 0x0160, 0x0178, 0x017D, 0x0131,
                          0x0142, 0x0153, 0x0161, 0x017E, 0,      0x20AC};

u16 DecodeByte(u8 byte) {
  if (byte >= 0x18 && byte < 0x20) return kAccents[byte - 0x18];
  return byte >= 0x80 && byte <= 0xA0 ? kSigns[byte - 0x80] : byte;
}

}  // namespace

BVString GetPDFText(const PDFObj& string) {
  const BVArray<u8>& bytes = string.GetStringBytes();
  const i32 count = bytes.GetCount(), mark = count > 2 ? ReadU16(bytes.GetData()) : 0;
  BVString text;
  if (mark == 0xFEFF || mark == 0xFFFE) {
    text.FromUnicode(bytes.GetData(), count, 2);
  } else if (mark == 0xEFBB && bytes[2] == 0xBF) {
    text = string.GetString().Mid(3);
  } else {
    BVArray<u16> units;
    units.Reserve(count);
    for (const u8 byte : bytes) {
      if (const u16 unit = DecodeByte(byte)) units.Add(unit);
    }
    if (!units.IsEmpty()) text.FromUnicode(units);
  }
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
