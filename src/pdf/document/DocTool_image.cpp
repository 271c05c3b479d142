// Images in PDF documents.
#include <algorithm>

#include "base/io/File.h"
#include "base/io/ReadAll.h"
#include "color/space/Colors.h"
#include "color/space/ColorTypes.h"
#include "image/ChannelResources.h"
#include "image/codec/PixMapCodec.h"
#include "image/PixMapStream.h"
#include "pdf/document/ColorSpace.h"
#include "pdf/document/DocTool.h"

namespace {

constexpr i64 kLargeImage = 65536;  // pixels, from where on loss is not seen
// The limit that ReadAll gets for a JPEG file, 2 GiB.
constexpr u64 kMaxFileSize = u64{1} << 31;

// The samples and how they are packed. The filter is a piece of dictionary syntax that AddImage
// puts into its text, empty for none. When isFile is set, the samples follow the conventions of a
// JPEG file and not those of a pixmap, which decides about Decode.
struct ImageData {
  PDFStreamData data;
  const char* filter = "";
  bool isFile = false;
};

// Tries the choices in order: a mere reference, the bytes of the JPEG file, then the pixels of the
// image. The first two don't touch the pixels.
ImageData ChooseData(const BVFileSpec& file, const BVPtr<BVPixMap>& image, i32 encoding) {
  const u32 type = image->GetColorType();
  // DCT is used for these three types alone. A Lab image gets Flate even if kDCT is asked for.
  const bool canPack = type == kColorGray || type == kColorRGB || type == kColorCMYK;
  const bool isJPEG = canPack && file.HasName() && file.GetFileKind() == BVFileSpec::kJPEG;
  // Numbers below 0 are caught as well, so both -1 and 17 end up as kDCT.
  if (encoding < PDFDocTool::kAutomatic || encoding > PDFDocTool::kPlain)
    encoding = PDFDocTool::kDCT;
  if (encoding == PDFDocTool::kReference) return {{BVNew<BVBuffer>("", 1)}};
  // Holds for kAutomatic, kFileOrFlate and kDCT. The file goes in byte for byte, without a second
  // loss. With kFlate and kPlain the pixels are stored even if a JPEG file is named.
  if (isJPEG && encoding <= PDFDocTool::kDCT) {
    BVFile source(file, BVFile::kRead);
    const auto bytes = BVNew<BVBuffer>();
    ReadAll(&source, *bytes, kMaxFileSize);
    return {{bytes, 0, PDFStreamData::kToEnd, true}, "/Filter [/DCTDecode]", true};
  }
  // Multiplied in 64 bits, as the product of two large sides can exceed 32. 200 x 300 is 60000 and
  // small, 300 x 300 is 90000 and large.
  const bool isSmall = i64{image->GetWidth()} * image->GetHeight() <= kLargeImage;
  const bool packs =
      canPack && (encoding == PDFDocTool::kDCT || (encoding == PDFDocTool::kAutomatic && !isSmall));
  const char* const filter = encoding == PDFDocTool::kPlain ? ""
                             : packs                        ? "/Filter [/DCTDecode]"
                                                            : "/Filter [/FlateDecode]";
  return {{BVNew<BVPixMapStream>(image)}, filter};
}

// Pictures of 8 bits with transparency show all of their colours here.
BVPtr<BVPixMap> RemoveTransparency(const BVPtr<BVPixMap>& image) {
  const BVInkColorSpace names = image->GetChannelNames();
  const u32 type = names.IsCMYKBased(false)  ? kColorCMYK
                   : names.IsRGBBased(false) ? kColorRGB
                   : IsGrayBased(names)      ? kColorGray
                                             : 0;
  const i32 channels = names.GetChannelCount(), colors = type ? BVColors::GetChannelCount(type) : 0;
  // Just one channel may follow the colours, and it must be the transparency. For RGB that means 4
  // channels, with the name at index 3. Any other image comes back as it was.
  if (!type || channels != colors + 1 || !(names.GetChannelName(colors) == kTransparencyName)) {
    return image;
  }
  const BVPtr<BVPixMap> result = BVNew<BVPixMap>();
  result->Create(image->GetWidth(), image->GetHeight(), type, BVPixMap::k8Bits);
  for (i32 row = 0; row < image->GetHeight(); ++row) {
    const u8* from = image->GetRow(row);
    u8* to = result->LockWrite(result->GetRowOffset(row), result->GetRowSize());
    // The source moves on by one sample more than the target, which skips the transparency.
    for (i32 x = 0; x < image->GetWidth(); ++x, from += channels, to += colors) {
      std::copy_n(from, colors, to);
    }
  }
  result->UnlockData();
  return result;
}

}  // namespace

PDFObj PDFDocTool::AddImage(const PDFObj& owner, const BVString& name, const BVFileSpec& file,
                            BVPixMap* given, const BVString& colorSpace, i32 encoding) {
  if (!given) BVRaise(BVError::ArgErr, "PDFDocTool", 195);
  // The caller's image is not altered: a conversion to 8 bits works on a copy.
  BVPtr<BVPixMap> image(given, false);
  if (image->GetDataType() != BVPixMap::k8Bits) {
    image = BVNew<BVPixMap>();
    image->CopyFrom(*given);
    image->ConvertDataType(BVPixMap::k8Bits);
  }
  // With a named colour space the channels belong to that space, so none is taken away.
  if (colorSpace.IsEmpty() && BVColors::IsNColorType(image->GetColorType())) {
    image = RemoveTransparency(image);
  }
  // Must be read after the transparency is gone, since an image of 4 channels may have become RGB
  // by then.
  const u32 type = image->GetColorType();
  const ImageData chosen = ChooseData(file, image, encoding);
  const PDFObj dictionary =
      ParseObject(false, BVString("<< /Type /XObject /Subtype /Image ") + chosen.filter +
                             " /BitsPerComponent 8 /Length -1>>");
  dictionary.DictSet("Width"_pdf, image->GetWidth());
  dictionary.DictSet("Height"_pdf, image->GetHeight());

  PDFObj space = MakePDFDeviceColorSpace(type);
  if (!colorSpace.IsEmpty()) {
    space = GetResource(owner, "ColorSpace", colorSpace);
    if (space.IsNull()) BVRaise(BVError::ArgErr, "PDFDocTool", 258, colorSpace.CStr());
  } else if (type == kColorLab) {
    space =
        ParseObject(false, "[/Lab << /WhitePoint [0.9642 1 0.8250] /Range [-128 127 -128 127]>>]");
  } else if (space.IsNull()) {
    // Reached by types such as XYZ, for which there is neither a device space nor a name.
    BVRaise(BVError::UndefProc, "PDFDocTool", 269);
  }
  dictionary.DictSet("ColorSpace"_pdf, space);

  // Gray counts ink here and light there, but for the samples of a file.
  if (type == kColorGray && !chosen.isFile) {
    // A sample of 0 means no ink, but would be black in these two families; [1 0] turns it into 1,
    // white. A Separation space counts ink too and needs no Decode.
    const PDFAtom family = GetPDFColorSpaceFamily(space);
    if (family == "DeviceGray"_pdf || family == "ICCBased"_pdf) {
      dictionary.DictSet("Decode"_pdf, ParseObject(false, "[1 0]"));
    }
  }
  // In such a file 80% ink is stored as about 0.2 of the range, which Decode turns back into 0.8.
  // Pixels packed here get no such entry.
  if (type == kColorCMYK && chosen.isFile) {  // from full ink to none
    dictionary.DictSet("Decode"_pdf, ParseObject(false, "[1 0 1 0 1 0 1 0]"));
  }
  // The path is what a later step needs to find the picture, as the stream holds no samples in
  // this case.
  if (encoding == kReference) {
    dictionary.DictSet("_BV_PIXMAP"_pdf, GetDocument()->NewString(false, file.GetPath()));
  }
  const PDFObj stream = GetDocument()->NewStream(true, chosen.data, dictionary);
  AddResource(owner, "XObject", name, stream);
  return stream;
}
