// Text from anywhere as part of a document.
#pragma once

#include "base/core/String.h"

// With the characters that mean something to a reader written as entities, in UTF-8. Control
// characters go, since no such document may hold them.
BVString EscapeMarkup(const BVString& text);
