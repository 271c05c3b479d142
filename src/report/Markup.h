// Text from anywhere as part of an HTML or XML document.
#pragma once

#include "base/core/String.h"

// With the characters that mean something to a reader written as entities. What is no UTF-8 is
// taken as Mac OS Roman; control characters go, since no such document may hold them.
BVString EscapeMarkup(const BVString& text);
