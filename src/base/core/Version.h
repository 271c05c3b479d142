// The version of the library. Files in caches are named after it: a change empties every cache.
#pragma once

constexpr char kVersionText[] = "1.11.0, build 28696 (64 bit)";
constexpr char kBuildText[] = "28696";
