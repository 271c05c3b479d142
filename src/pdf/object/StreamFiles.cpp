/*
 * Opens files outside a document as streams of data. An external file is resolved to its real path
 * and opened for reading only if that lies below the given folder. Image files are decoded to
 * their samples instead, and a set shared by the whole process records which paths were noted.
 */
#include "pdf/object/StreamFiles.h"

#include <algorithm>
#include <filesystem>
#include <set>
#include <string>

#include "base/core/Mutex.h"
#include "base/io/File.h"
#include "image/codec/PixMapCodecs.h"
#include "image/codec/PixMapTiff.h"
#include "image/PixMapStream.h"
#include "pdf/object/PDFError.h"

namespace {

struct Notes {
  BVMutex mutex;
  std::set<std::string> paths BV_GUARDED_BY(mutex);
};

Notes& GetNotes() {
  // Never deleted, so the set can still be used while static objects are destroyed at exit.
  static Notes* const notes = new Notes;
  return *notes;
}

// Compares whole parts of the paths, not characters: /data/in holds /data/in/a but not
// /data/inner/a. Both paths must be resolved already, or a ".." would pass as an ordinary part.
bool IsBelow(const std::filesystem::path& folder, const std::filesystem::path& file) {
  return std::mismatch(folder.begin(), folder.end(), file.begin(), file.end()).first ==
         folder.end();
}

}  // namespace

BVPtr<BVStream> OpenPDFExternalFile(const BVString& folder, const BVString& path) {
  namespace fs = std::filesystem;
  if (!folder.IsEmpty() && !path.IsEmpty() && !BVFileSpec::IsAbsolutePath(path)) {
    // Links are followed before the check, as opening the file would follow them.
    std::error_code error;
    const fs::path root = fs::canonical(folder.CStr(), error);
    // Fails for a file that does not exist, which therefore ends in the same error as a path
    // outside the folder.
    const fs::path file = error ? fs::path() : fs::canonical(root / path.CStr(), error);
    if (!error && IsBelow(root, file) && fs::is_regular_file(file, error)) {
      return BVNew<BVFile>(BVFileSpec(file.c_str()), BVFile::kRead);
    }
  }
  ThrowPDFError(pdfErrRead, "The file with the data of a stream may not be read: " + path,
                "PDFStream", __LINE__);
}

void PDFPixMapFiles::Note(const BVString& path) {
  const BVLock lock(GetNotes().mutex);
  GetNotes().paths.insert(path.CStr());
}

bool PDFPixMapFiles::IsNoted(const BVString& path) {
  const BVLock lock(GetNotes().mutex);
  // Matches the exact text of the path; another spelling of the same file is not found.
  return GetNotes().paths.contains(path.CStr());
}

BVPtr<BVStream> PDFPixMapFiles::Open(const BVString& path) {
  const BVFileSpec file(path);
  const BVPtr<BVPixMap> image = NewPixMapForFile(file);
  if (!image) BVRaise(BVError::UndefProc, "PDFComplexObject", 785, "There is no reader of images");
  // Pages rendered by another program hold their inks as they are.
  if (BVPixMapTiff* tiff = BVCast<BVPixMapTiff>(image.Get())) tiff->SetKeepExtraChannels(true);
  if (image->CanOpenForStreaming()) {
    image->OpenForStreaming(file);
  } else {
    image->Read(file);
  }
  return BVNew<BVPixMapStream>(image);
}
