// Passwords and keys of encrypted PDF files, by the standard security handler of ISO 32000-1: RC4
// with keys of 40 to 128 bits, and AES with 128. Only user passwords open a file. The values that a
// handler is given belong to its document.
#pragma once

#include "pdf/object/Obj.h"

class PDFStandardSecurityHandler {
 public:
  enum Method { kNone, kRC4, kAES };

  virtual ~PDFStandardSecurityHandler() = default;

  // The dictionary "Encrypt" and the value "ID" of the trailer. Without a dictionary nothing is
  // encrypted.
  virtual void SetEncryptDict(const PDFObj& encrypt, const PDFObj& id);

  // False for encryption that this handler does not know, such as AES with 256 bits.
  bool IsSupported() const;
  bool CheckUserPassword(const BVString& password) const;
  BVArray<u8> ComputeFileKey(const BVString& password) const;
  static BVArray<u8> ComputeObjectKey(const BVArray<u8>& fileKey, u32 number, u32 generation,
                                      bool aes);

  // How strings are enciphered, or the data of the stream with that dictionary.
  Method GetMethod(const PDFObj* streamDictionary) const;

 private:
  Method GetFilterMethod(PDFAtom name) const;
  void ComputeUValue(const BVArray<u8>& fileKey, u8 value[16]) const;

  PDFObj encrypt_, id_;
  i32 revision_ = 2, version_ = 0;
  i32 keyBits_ = 40;
};
