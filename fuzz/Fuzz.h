// A fuzzer is a file of this folder that defines this function and hands the data to one parser. To
// refuse data with a BVError is right; all else that ends the program is a finding.
#pragma once

#include <string>

void Fuzz(const std::string& data);
