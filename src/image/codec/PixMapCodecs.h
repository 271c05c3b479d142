// The image formats, by the kind of a file. The module manager makes them by name ("PixMapJpeg",
// "PixMapJpeg2000", "PixMapPPM", "PixMapPSD", "PixMapTiff"), so that a plug-in can put its own in
// their place. Safe from any thread.
#pragma once

#include "base/platform/ModuleMgr.h"
#include "image/PixMap.h"

// By the kind of the name, else by the first bytes of the file. Null for what is no image. The
// image remembers the file for streaming.
BVPtr<BVPixMap> NewPixMapForFile(const BVFileSpec& file);
bool IsImageFileType(u32 fileKind);  // also formats that have no codec here

using BVRegisterModule = decltype(&BVModuleMgr::RegisterInternalModule);
void RegisterPixMapJpeg(BVRegisterModule registerModule);
void RegisterPixMapJpeg2000(BVRegisterModule registerModule);
void RegisterPixMapPPM(BVRegisterModule registerModule);
void RegisterPixMapPSD(BVRegisterModule registerModule);
void RegisterPixMapTiff(BVRegisterModule registerModule);
