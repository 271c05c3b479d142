#include "base/io/Stream.h"
#include "color/space/Colors.h"
#include "color/space/ColorTrafo.h"
#include "color/table/LinkGenericTrafo.h"
#include "fuzz/Fuzz.h"

namespace {

std::string MakeFile() {
  BVLinkGenericTrafo link;
  link.SetTrafo(BVNew<BVDefaultColorTrafo>(kColorGray, kColorGray).Get(), 2);
  BVBuffer buffer;
  link.SaveToStream(&buffer);
  return std::string(buffer.GetString().CStr(), buffer.GetSize());
}

}  // namespace

// A link file is large, and nearly all of it are numbers of which any will do. The data say which
// bytes change at its beginning and end. Whatever loads must also convert.
void Fuzz(const std::string& data) {
  static const std::string kFile = MakeFile();
  std::string file = kFile;
  for (size_t i = 0; i + 2 < data.size(); i += 3) {
    const size_t place = static_cast<u8>(data[i]) | static_cast<size_t>(data[i + 1] & 3) << 8;
    (data[i + 1] & 4 ? file[file.size() - 1 - place] : file[place]) = data[i + 2];
  }
  if (data.size() % 3 == 1) file.resize(file.size() - static_cast<u8>(data.back()));

  BVLinkGenericTrafo link;
  BVBuffer buffer(file.data(), file.size());
  link.LoadFromStream(&buffer);
  constexpr i32 kSize = BVLinkTable::kMaxOutputs, kPixels = 20;
  u16 pixels[kPixels * kSize];
  for (i32 i = 0; i < kPixels * kSize; ++i) pixels[i] = static_cast<u16>(i * 4001);
  link.Convert16(kPixels, 1, pixels, pixels, kSize - link.GetSrcDim(), kSize - link.GetDstDim(0));
}
