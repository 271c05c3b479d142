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
// Adds lines at the end of the block that a file ends with, and leaves the rest of it alone. They
// are on the disk once this returns, and there all at once: whoever reads the file meanwhile, or
// after a power failure, finds it as before. False where that cannot be done, or when the file is
// no longer in that state; it then has to be written whole.
bool AppendToDataBaseFile(const BVFileSpec& file, u64 state, const BVArray<BVString>& lines);
