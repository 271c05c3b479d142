#include "image/codec/PixMapCodecs.h"

#include <mutex>

#include "image/codec/PixMapJpeg.h"
#include "image/codec/PixMapJpeg2000.h"
#include "image/codec/PixMapPPM.h"
#include "image/codec/PixMapPSD.h"
#include "image/codec/PixMapTiff.h"

namespace {

constexpr const char* kModuleKind = "PixMap";

struct Codec {
  u32 fileKind;
  const char* module;
  void (*registerCodec)(BVRegisterModule);
};

constexpr Codec kCodecs[] = {
    {BVFileSpec::kJPEG, "PixMapJpeg", RegisterPixMapJpeg},
    {BVFileSpec::kJPEG2000, "PixMapJpeg2000", RegisterPixMapJpeg2000},
    {BVFileSpec::kPPM, "PixMapPPM", RegisterPixMapPPM},
    {BVFileSpec::kPhotoshop, "PixMapPSD", RegisterPixMapPSD},
    {BVFileSpec::kTIFF, "PixMapTiff", RegisterPixMapTiff},
};

template <class T>
void Register(BVRegisterModule registerModule, const char* name) {
  registerModule([](void*) -> void* { return static_cast<BVPixMap*>(new T); }, nullptr, name,
                 kModuleKind);
}

// A host may have registered the codecs, or others in their place.
void RegisterMissing() {
  static std::once_flag once;
  std::call_once(once, [] {
    for (const Codec& codec : kCodecs) {
      if (BVModuleMgr::Get().FindModule(codec.module) < 0) {
        codec.registerCodec(BVModuleMgr::RegisterInternalModule);
      }
    }
  });
}

}  // namespace

void RegisterPixMapJpeg(BVRegisterModule registerModule) {
  Register<BVPixMapJpeg>(registerModule, "PixMapJpeg");
}

void RegisterPixMapJpeg2000(BVRegisterModule registerModule) {
  Register<BVPixMapJpeg2000>(registerModule, "PixMapJpeg2000");
}

void RegisterPixMapPPM(BVRegisterModule registerModule) {
  Register<BVPixMapPPM>(registerModule, "PixMapPPM");
}

void RegisterPixMapPSD(BVRegisterModule registerModule) {
  Register<BVPixMapPSD>(registerModule, "PixMapPSD");
}

void RegisterPixMapTiff(BVRegisterModule registerModule) {
  Register<BVPixMapTiff>(registerModule, "PixMapTiff");
}

BVPtr<BVPixMap> NewPixMapForFile(const BVFileSpec& file) {
  RegisterMissing();
  // These files count as JPEG 2000, but hold portable maps.
  const bool isPortable = file.GetType() == FourCC("pnm ");
  const u32 kind = isPortable ? u32{BVFileSpec::kPPM} : file.DetectFileKind();
  for (const Codec& codec : kCodecs) {
    if (codec.fileKind != kind) continue;
    void* object = BVModuleMgr::Get().CreateObject(codec.module);
    const BVPtr<BVPixMap> image(static_cast<BVPixMap*>(object), true);
    image->SetFileSpec(file);
    return image;
  }
  return nullptr;
}

bool IsImageFileType(u32 fileKind) {
  switch (fileKind) {
    case BVFileSpec::kPhotoshop:
    case BVFileSpec::kPICT:
    case BVFileSpec::kJPEG:
    case BVFileSpec::kTIFF:
    case BVFileSpec::kPNG:
    case BVFileSpec::kTarga:
    case BVFileSpec::kScitexCT:
    case BVFileSpec::kGIF:
    case BVFileSpec::kPPM:
    case BVFileSpec::kJPEG2000:
      return true;
    default:
      return false;
  }
}
