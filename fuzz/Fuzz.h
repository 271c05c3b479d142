// A fuzzer is a file of this folder that defines this function and hands the data to one parser. To
// refuse data with a BVError is right; all else that ends the program is a finding.
#pragma once

#include <string>

#include "base/core/Error.h"

void Fuzz(const std::string& data);

// One bad object does not keep the others from being used.
template <class Function>
void Try(const Function& function) {
  try {
    function();
  } catch (const BVError&) {
  }
}
