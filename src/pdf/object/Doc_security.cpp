// Encrypted documents: finding a password that fits, and the ciphers of single objects.
#include "base/core/Debug.h"
#include "base/io/ReadAll.h"
#include "pdf/document/Forgiving.h"
#include "pdf/filter/Crypt.h"
#include "pdf/object/Doc.h"
#include "pdf/object/PDFError.h"

namespace {

// Whatever becomes of the objects that the trailer names, a document keeps its identifier.
PDFObj CopyIdentifier(const PDFObj& id) {
  PDFObj copy;
  TryPDFEntry([&] {
    if (id.GetType() != PDFObj::kArray) return;
    copy = PDFObj::NewArray(id.ArraySize());
    for (i32 i = 0; i < id.ArraySize(); ++i) copy.ArrayAppend(id.ArrayAt(i).Resolve());
  });
  return copy;
}

}  // namespace

void PDFDoc::InitSecurity() {
  encrypted_ = authenticated_ = false;
  fileKey_.RemoveAll();
  // Both are read while nothing counts as enciphered.
  const PDFObj encrypt = encrypt_.Resolve();
  id_ = CopyIdentifier(id_);
  security_.SetEncryptDict(encrypt, id_);
  if (encrypt.IsNull()) return;

  auto tryPassword = [this](const BVString& password) {
    authenticated_ = security_.CheckUserPassword(password);
    if (authenticated_) fileKey_ = security_.ComputeFileKey(password);
  };
  tryPassword(BVString());
  for (i32 position = 0; !authenticated_ && position < passwords_.GetLength();) {
    const BVString password = passwords_.NextToken(position, true, ";,\n\r \t").Unquote();
    if (password.IsEmpty()) continue;
    tryPassword(password);
    // Documents count accented letters as one byte each; some programs wrote them as UTF-8.
    if (!authenticated_) tryPassword(password.UTF8ToLatin1());
  }
  encrypted_ = true;
  if (!security_.IsSupported()) {
    BVDebug::Write(BVDebug::kPDFEngine, "The document is encrypted in an unknown way");
  }
}

void PDFDoc::CheckReadable() const {
  if (IsReadable()) return;
  ThrowPDFError(pdfErrPermisssionDenied,
                security_.IsSupported()
                    ? ""
                    : "This PDF file is encrypted in a way that is not supported, such as AES-256.",
                "PDFDoc", __LINE__);
}

BVPtr<BVFilter> PDFDoc::NewCryptFilter(u32 number, u32 generation, const PDFObj* streamDictionary,
                                       bool decode) {
  if (!encrypted_ || !authenticated_) return nullptr;
  // The dictionary that tells how to decipher is in the clear. A stream may have had its number
  // before the objects were renumbered.
  if (!streamDictionary && encrypt_.IsRef() && encrypt_.GetObjNum() == number) return nullptr;
  const auto method = security_.GetMethod(streamDictionary);
  if (method == PDFStandardSecurityHandler::kNone) return nullptr;
  const bool isAES = method == PDFStandardSecurityHandler::kAES;
  const BVArray<u8> key =
      PDFStandardSecurityHandler::ComputeObjectKey(fileKey_, number, generation, isAES);
  if (!isAES) return BVNew<RC4Decode>(key);
  if (decode) return BVNew<AESDecode>(key);
  return BVNew<AESEncode>(key);
}

void PDFDoc::DecryptObject(const PDFObj& value, u32 number, u32 generation) {
  if (!encrypted_ || !authenticated_) return;
  const BVPtr<BVFilter> filter = NewCryptFilter(number, generation, nullptr, true);
  if (filter) DecryptStrings(value, filter.Get());
  if (value.GetOwnType() == PDFObj::kStream) {
    value.SetStreamRef(PDFObj::NewRef(this, number, generation));
  }
}

void PDFDoc::DecryptStrings(const PDFObj& value, BVFilter* filter) {
  switch (value.GetOwnType()) {
    case PDFObj::kString: {
      const BVArray<u8>& bytes = value.GetStringBytes();
      if (bytes.IsEmpty()) return;
      const u64 size = static_cast<u64>(bytes.GetCount());
      BVBuffer plain;
      filter->SetStream(new BVBuffer(bytes.GetData(), size), true);
      ReadAll(filter, plain, size);
      filter->ReleaseStream();
      return value.SetStringBytes(plain.GetBytes());
    }
    case PDFObj::kArray:
      for (i32 i = 0; i < value.ArraySize(); ++i) DecryptStrings(value.ArrayAt(i), filter);
      return;
    case PDFObj::kDict:
    case PDFObj::kStream:
      for (i32 i = 0; i < value.DictSize(); ++i) DecryptStrings(value.DictValueAt(i), filter);
      return;
    default:
      return;
  }
}
