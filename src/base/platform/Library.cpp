/*
 * Loads a shared library from the first of up to three places that works and looks up its
 * functions. The object remembers the place where it was found; pointers from GetFunction are good
 * just as long as it lives.
 */
#include "base/platform/Library.h"

#include <string>

#include "base/core/Debug.h"
#include "base/platform/Platform.h"

BVLibrary* BVLibrary::Create(const BVFileSpec& file) {
  const BVString& path = file.GetPath();
  // The system takes the empty name for the host program itself.
  if (path.IsEmpty()) return nullptr;
  std::string error;
  const BVString ownFolder(platform::GetLibraryFolder().c_str());
  const BVFileSpec places[] = {file, BVFileSpec(ownFolder + "/" + path),
                               BVFileSpec(path, BVFileSpec::kApplicationFolder)};
  // A path with a slash is tried as given and nowhere else.
  const i32 count = path.FindChar('/') < 0 ? 3 : 1;
  for (i32 i = 0; i < count; ++i) {
    // The message below reports the error of the first place; the later ones keep none.
    void* module = platform::LoadLibrary(places[i].GetPath().CStr(), i ? nullptr : &error);
    if (module) return new BVLibrary(places[i], module);
  }
  BVDebug::Printf(BVDebug::kGeneral, "Couldn't load library: %s (%s)", path.CStr(), error.c_str());
  return nullptr;
}

BVLibrary::~BVLibrary() {
  platform::UnloadLibrary(module_);
}

void* BVLibrary::GetFunction(const char* name) const {
  return name ? platform::FindFunction(module_, name) : nullptr;
}
