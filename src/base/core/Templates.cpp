#include "base/core/Templates.h"

#include <algorithm>

void BVRaiseEmptyPtr() {
  BVRaise(BVError::PtrInvalid, "BVPtr", __LINE__);
}
