/*
 * Derives the keys of an encrypted document from a password and the entries of its "Encrypt"
 * dictionary, and picks the cipher for strings and streams. SetEncryptDict comes first, as the
 * checks and the file key rest on what it reads. CheckUserPassword computes the file key and from
 * it the value that "U" must begin with. The same file key then goes into ComputeObjectKey,
 * together with the number of an object and whether GetMethod chose AES.
 */
#include "pdf/object/StandardSecurityHandler.h"

#include <algorithm>
#include <cstring>

#include "base/core/MD5.h"
#include "pdf/filter/Ciphers.h"

namespace {

// Fills passwords up to 32 bytes.
constexpr u8 kPadding[32] = {0x28, 0xBF, 0x4E, 0x5E, 0x4E, 0x75, 0x8A, 0x41, 0x64, 0x00, 0x4E,
                             0x56, 0xFF, 0xFA, 0x01, 0x08, 0x2E, 0x2E, 0x00, 0xB6, 0xD0, 0x68,
                             0x3E, 0x80, 0x2F, 0x0C, 0xA9, 0xFE, 0x64, 0x53, 0x69, 0x7A};

// An MD5 sum built by chained calls. End may write over bytes that were added before, since Add
// has already taken them in; the repeated rounds below rely on that.
class Digest {
 public:
  Digest() { MD5Init(context_); }
  Digest& Add(const void* bytes, i32 size) {
    MD5Update(context_, bytes, static_cast<size_t>(size));
    return *this;
  }
  Digest& Add(const PDFObj& text, i32 mostBytes) {
    const BVArray<u8>& bytes = text.GetStringBytes();
    return Add(bytes.GetData(), std::min(bytes.GetCount(), mostBytes));
  }
  // The low bytes of a number, the lowest first.
  Digest& AddNumber(u32 number, i32 size) {
    const u8 bytes[] = {static_cast<u8>(number), static_cast<u8>(number >> 8),
                        static_cast<u8>(number >> 16), static_cast<u8>(number >> 24)};
    return Add(bytes, size);
  }
  // The first element of the document's "ID".
  Digest& AddID(const PDFObj& id) {
    // A document without a usable "ID" adds nothing to the sum, which is not an error.
    if (id.GetType() != PDFObj::kArray || id.ArrayAt(0).GetType() != PDFObj::kString) return *this;
    return Add(id.ArrayAt(0), 1024);
  }
  void End(u8 digest[16]) { MD5Final(digest, context_); }

 private:
  MD5Context context_;
};

}  // namespace

void PDFStandardSecurityHandler::SetEncryptDict(const PDFObj& encrypt, const PDFObj& id) {
  encrypt_ = encrypt;
  id_ = id;
  // These defaults stay when there is no dictionary; version 0 then makes IsSupported answer
  // false.
  revision_ = 2;
  version_ = 0;
  keyBits_ = 40;
  if (encrypt_.GetType() != PDFObj::kDict) return;
  revision_ = encrypt_.DictGetInt("R"_pdf, 2);
  version_ = encrypt_.DictGetInt("V"_pdf, 0);
  // Version 1 always has 40 bits. Version 4 names its ciphers one by one and often says nothing
  // here.
  if (version_ != 1) keyBits_ = encrypt_.DictGetInt("Length"_pdf, version_ == 4 ? 128 : 40);
  // AES here has keys of 16 bytes, so a different "Length" is overruled as soon as streams or
  // strings use it.
  if (version_ == 4 &&
      (GetFilterMethod(encrypt_.DictGetName("StmF"_pdf, "Identity"_pdf)) == kAES ||
       GetFilterMethod(encrypt_.DictGetName("StrF"_pdf, "Identity"_pdf)) == kAES)) {
    keyBits_ = 128;
  }
}

bool PDFStandardSecurityHandler::IsSupported() const {
  const bool isVersion = version_ == 1 || version_ == 2 || version_ == 4;
  // Below revision 3 the key has 5 bytes whatever keyBits_ says, so the range matters only from 3
  // on. Its upper end keeps the key within the 16 bytes of a digest.
  return isVersion && revision_ <= 4 && (revision_ < 3 || (keyBits_ >= 8 && keyBits_ <= 128));
}

bool PDFStandardSecurityHandler::CheckUserPassword(const BVString& password) const {
  if (!IsSupported()) return false;
  const PDFObj& expected = encrypt_.DictGet("U"_pdf);
  // Only the first 16 bytes are compared, but a shorter string would be read past its end.
  if (expected.GetType() != PDFObj::kString || expected.GetStringLength() < 16) return false;
  u8 value[16];
  ComputeUValue(ComputeFileKey(password), value);
  return std::memcmp(value, expected.GetStringBytes().GetData(), sizeof value) == 0;
}

BVArray<u8> PDFStandardSecurityHandler::ComputeFileKey(const BVString& password) const {
  // From revision 3 on, 128 bits give 16 bytes.
  const i32 keySize = revision_ < 3 ? 5 : keyBits_ / 8;
  const i32 length = std::min<i32>(password.GetLength(), sizeof kPadding);
  u8 digest[16];
  Digest all;
  // Password and padding together always make 32 bytes: one of 6 bytes is followed by the first 26
  // of the padding, and a longer one is cut. The order of all the parts added from here on is
  // fixed by the standard; another order gives another key.
  all.Add(password.CStr(), length).Add(kPadding, static_cast<i32>(sizeof kPadding) - length);
  all.Add(encrypt_.DictGet("O"_pdf), 32);
  // Some writers store the permissions as an unsigned number.
  all.AddNumber(static_cast<u32>(encrypt_.DictGet("P"_pdf).GetInt64()), 4).AddID(id_);
  const bool leavesMetadata = encrypt_.DictGet("EncryptMetadata"_pdf).IsBoolValue(false);
  // Four bytes of 0xFF, so that leaving the metadata plain changes the key.
  if (revision_ >= 4 && leavesMetadata) all.AddNumber(~0u, 4);
  all.End(digest);
  // From revision 3 on, the sum is taken 50 more times, each time over only the first keySize
  // bytes of the last one.
  for (i32 i = 0; i < 50 && revision_ >= 3; ++i) Digest().Add(digest, keySize).End(digest);
  return BVArray<u8>(digest, keySize);
}

// The first half of what "U" must hold; the other half is free.
void PDFStandardSecurityHandler::ComputeUValue(const BVArray<u8>& fileKey, u8 value[16]) const {
  RC4State state;
  const u64 size = static_cast<u64>(fileKey.GetCount());
  if (revision_ < 3) {
    RC4SetKey(state, fileKey.GetData(), size);
    return RC4Crypt(state, kPadding, 16, value);
  }
  // From revision 3 on, the start is a sum over padding and "ID", which is then enciphered in
  // place 20 times. Pass 0 uses the file key itself, and pass n has n XORed into each byte of it.
  Digest().Add(kPadding, sizeof kPadding).AddID(id_).End(value);
  for (u8 pass = 0; pass < 20; ++pass) {
    u8 key[16];
    for (u64 i = 0; i < size; ++i) key[i] = fileKey.GetData()[i] ^ pass;
    RC4SetKey(state, key, size);
    RC4Crypt(state, value, 16, value);
  }
}

BVArray<u8> PDFStandardSecurityHandler::ComputeObjectKey(const BVArray<u8>& fileKey, u32 number,
                                                         u32 generation, bool aes) {
  u8 digest[16];
  Digest all;
  all.Add(fileKey.GetData(), fileKey.GetCount()).AddNumber(number, 3).AddNumber(generation, 2);
  if (aes) all.Add("sAlT", 4);
  all.End(digest);
  // The key grows by the 5 bytes of number and generation, and by 4 more for AES, up to the 16
  // that MD5 yields: 5 bytes become 10, while 16 stay 16.
  return BVArray<u8>(digest, std::min(fileKey.GetCount() + (aes ? 9 : 5), 16));
}

PDFStandardSecurityHandler::Method PDFStandardSecurityHandler::GetFilterMethod(PDFAtom name) const {
  if (name == "Identity"_pdf) return kNone;
  const PDFObj& filters = encrypt_.DictGet("CF"_pdf);
  // Without any "CF" a named filter means RC4, but a name that "CF" does not hold means no cipher.
  if (filters.GetType() != PDFObj::kDict) return kRC4;
  const PDFObj& filter = filters.DictGet(name);
  if (filter.GetType() != PDFObj::kDict) return kNone;
  const PDFAtom method = filter.DictGetName("CFM"_pdf, "None"_pdf);
  return method == "AESV2"_pdf ? kAES : method == "V2"_pdf ? kRC4 : kNone;
}

PDFStandardSecurityHandler::Method PDFStandardSecurityHandler::GetMethod(
    const PDFObj* streamDictionary) const {
  // Only version 4 names its ciphers; the others use RC4 for strings and streams alike.
  if (version_ != 4) return kRC4;
  if (!streamDictionary) {
    return GetFilterMethod(encrypt_.DictGetName("StrF"_pdf, "Identity"_pdf));
  }
  // A stream may choose for itself, by a filter that must be its first one.
  const PDFObj& filter = streamDictionary->DictGet("Filter"_pdf);
  const PDFObj& parameters = streamDictionary->DictGet("DecodeParms"_pdf);
  const bool isList = filter.GetType() == PDFObj::kArray;
  if ((isList ? filter.ArrayAt(0) : filter).IsName("Crypt"_pdf)) {
    // The parameters belong to the first filter, so of a list the first element counts. Without a
    // dictionary there is no name, which means "Identity".
    const PDFObj& own = parameters.GetType() == PDFObj::kArray ? parameters.ArrayAt(0) : parameters;
    if (own.GetType() != PDFObj::kDict) return kNone;
    return GetFilterMethod(own.DictGetName("Name"_pdf, "Identity"_pdf));
  }
  const bool isMetadata = streamDictionary->DictGet("Type"_pdf).IsName("Metadata"_pdf);
  const bool leavesMetadata = encrypt_.DictGet("EncryptMetadata"_pdf).IsBoolValue(false);
  // Comes after the stream's own choice, so a "Crypt" filter on metadata still decides.
  if (isMetadata && leavesMetadata) return kNone;
  return GetFilterMethod(encrypt_.DictGetName("StmF"_pdf, "Identity"_pdf));
}
