// The built-in presets of the transform selector, as tables of text.
#pragma once

#include "base/core/Types.h"

class BVDataBase;

struct BVPresetTable {
  const char* block;
  const char* common;  // settings of all records
  const char* keys;    // of the values in each row, behind the key of the record
  const char* rows;
};
extern const BVPresetTable kTrivoPresets[];
extern const i32 kTrivoPresetTableCount;

// Stores the blocks under their names, in place of those that are there.
void BuildTrivoPresets(BVDataBase& presets);
