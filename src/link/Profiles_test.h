// Profiles of real devices for tests, as Debian's packages have them.
#pragma once

#include <filesystem>

#include "base/io/FileSpec.h"

inline const BVFileSpec kScreenFile("/usr/share/color/icc/colord/sRGB.icc");
inline const BVFileSpec kAdobeFile("/usr/share/color/icc/colord/AdobeRGB1998.icc");
inline const BVFileSpec kPressFile("/usr/share/color/icc/ghostscript/default_cmyk.icc");
inline const BVFileSpec kGrayFile("/usr/share/color/icc/ghostscript/default_gray.icc");
inline const BVFileSpec kPressChart("/usr/share/color/icc/FOGRA39L.ti3");

inline bool HasProfiles() {
  for (const BVFileSpec* file :
       {&kScreenFile, &kAdobeFile, &kPressFile, &kGrayFile, &kPressChart}) {
    if (!std::filesystem::exists(file->GetPath().CStr())) return false;
  }
  return true;
}
