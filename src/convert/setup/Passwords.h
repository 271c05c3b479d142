// The passwords of documents in a configuration. In files they stand enciphered with a key that
// only this user of this machine has, so that a copied file gives none of them away.
#pragma once

#include "base/core/String.h"

// What is stored in place of the passwords. Empty and protected ones stay as they are. Error 68
// when the user has no place to keep a key.
BVString ProtectPasswords(const BVString& passwords);
// The passwords themselves, also when they were never protected. Without the key there are none.
BVString RevealPasswords(const BVString& stored);
