/*
 * Passwords are enciphered with AES under the user's key and written as a mark followed by
 * hexadecimal digits, and revealing takes the same way back. The mark decides in both directions:
 * marked text is not enciphered a second time, and unmarked text is returned as it stands.
 */
#include "convert/setup/Passwords.h"

#include "base/core/Error.h"
#include "base/io/ReadAll.h"
#include "base/platform/Platform.h"
#include "pdf/filter/Crypt.h"

namespace {

constexpr char kMark[] = "$Protected:";     // in front of hexadecimal digits
constexpr char kStart[] = "PDFPasswords=";  // tells whether the key was the right one
constexpr u64 kMaxLength = 1 << 20;

BVArray<u8> GetKey() {
  u8 key[32];
  if (const i32 error = platform::GetUserKey(key)) {
    BVError::ThrowSystemError(error, "the key for passwords");
  }
  return BVArray<u8>(key, sizeof key);
}

bool IsProtected(const BVString& text) {
  return text.Find(kMark) == 0;
}

}  // namespace

BVString ProtectPasswords(const BVString& passwords) {
  if (passwords.IsEmpty() || IsProtected(passwords)) return passwords;
  BVBuffer bytes;
  AESEncode cipher(GetKey());
  cipher.SetStream(&bytes);
  cipher.PutString(kStart + passwords);
  cipher.Finish();
  BVString digits;
  digits.SetHexBytes(bytes.GetData(), CheckedIntCast(static_cast<i64>(bytes.GetSize())));
  return kMark + digits;
}

BVString RevealPasswords(const BVString& stored) {
  if (!IsProtected(stored)) return stored;
  try {
    const BVString bytes = stored.RemovePrefix(kMark).FromHex();
    BVBuffer ciphered(bytes.CStr(), static_cast<u64>(bytes.GetLength())), plain;
    AESDecode cipher(GetKey());
    cipher.SetStream(&ciphered);
    ReadAll(&cipher, plain, kMaxLength);
    const BVString text = plain.GetString();
    // A wrong key can also yield bytes without any error, so plain text that lacks the known start
    // counts as undeciphered and gives no passwords.
    return text.Find(kStart) == 0 ? text.RemovePrefix(kStart) : BVString();
  } catch (const BVError&) {
    return BVString();  // the document then says that it needs a password
  }
}
