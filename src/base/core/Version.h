// The version of the library. Calculated device links are kept under names that depend on it and on
// the ID of the build: a change of either has them calculated anew.
#pragma once

constexpr char kVersionText[] = "1.11.0, build 28696 (64 bit)";
constexpr char kBuildText[] = "28696";
