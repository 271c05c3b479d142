// A hash that tells data of strangers apart: nobody can make some with the hash of others, since it
// is another one in each process.
#pragma once

#include "base/core/Types.h"

u64 HashSecretly(const void* data, u64 size);
