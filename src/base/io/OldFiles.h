// For folders that collect files for as long as programs run: what nobody needs any more goes.
// Files that cannot be deleted stay, and nothing is raised.
#pragma once

#include "base/io/FileSpec.h"

// Makes LimitFolder take a file for a new one.
void MarkFileUsed(const BVFileSpec& file);
// Deletes files in the folder and in those right below it, the longest unused first, until the rest
// takes at most `limit` bytes.
void LimitFolder(const BVFileSpec& folder, u64 limit);
// Deletes what programs leave that are ended by force: temporary files, and drafts in the folder
// (see BVNewFile), that are more than a day old.
void DeleteForgottenFiles(const BVFileSpec& folder);
// The drafts alone, when the program asks for this folder first. Their age tells, not whether their
// process lives: several machines may share the folder.
void DeleteForgottenDrafts(const BVFileSpec& folder);
