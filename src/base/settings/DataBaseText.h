// The text form of a store in pieces, for a file that is written again and again while little of it
// changes.
#pragma once

#include "base/io/Stream.h"
#include "base/settings/DataBase.h"

// An entry of a store inside the file, as the text of the file has it.
BVString MakeDataBaseLines(const BVDataBase& file, const BVString& key, const BVString& value,
                           const BVDataBase* below);
// Writes the text of the file. The lines stand for the store below the entry at that position.
void WriteDataBaseText(BVStream& output, const BVDataBase& file, i32 index,
                       const BVArray<BVString>& lines);
