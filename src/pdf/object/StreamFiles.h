// Files outside a document that hold the data of its streams. Documents of strangers may name any
// file, so what they ask for is checked here.
#pragma once

#include "base/core/Templates.h"

class BVStream;

// A file below the folder; any other path, and every path without a folder, is PDF error 20.
BVPtr<BVStream> OpenPDFExternalFile(const BVString& folder, const BVString& path);

// Image files whose pixels stand in for the data of a stream. Only those count that this process
// has written for the purpose and noted. Safe from any thread.
class PDFPixMapFiles {
 public:
  static void Note(const BVString& path);
  static bool IsNoted(const BVString& path);
  static BVPtr<BVStream> Open(const BVString& path);  // the samples, row after row
};
