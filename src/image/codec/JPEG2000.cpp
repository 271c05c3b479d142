#include "image/codec/JPEG2000.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <openjpeg.h>

#include "base/core/Debug.h"
#include "base/io/Stream.h"
#include "base/platform/Parallel.h"

namespace {

[[noreturn]] void Fail(i32 line, const char* text = nullptr) {
  BVRaise(BVError::GeneralErr, "JPEG2000", line, text);
}

// A part of the data. Reading beyond its end is an error.
struct Span {
  const u8* data;
  u64 size;

  u64 GetNumber(u64 offset, u32 bytes) const {
    if (offset > size || size - offset < bytes) Fail(__LINE__, "JPEG 2000 data stop early");
    u64 number = 0;
    for (u32 i = 0; i < bytes; ++i) number = number << 8 | data[offset + i];
    return number;
  }
  u32 U8(u64 offset) const { return static_cast<u32>(GetNumber(offset, 1)); }
  u32 U16(u64 offset) const { return static_cast<u32>(GetNumber(offset, 2)); }
  u32 U32(u64 offset) const { return static_cast<u32>(GetNumber(offset, 4)); }
};

constexpr double kInch = 0.0254;  // in meters
constexpr u8 kSignature[] = {0, 0, 0, 12, 'j', 'P', ' ', ' ', 13, 10, 0x87, 10};
constexpr u8 kCodestream[] = {0xFF, 0x4F, 0xFF, 0x51};

template <size_t kSize>
bool BeginsWith(Span span, const u8 (&bytes)[kSize]) {
  return span.size >= kSize && std::memcmp(span.data, bytes, kSize) == 0;
}

// Takes the next box off a list of boxes.
bool NextBox(Span& list, u32& type, Span& content) {
  if (list.size < 8) return false;
  u64 size = list.U32(0), head = 8;
  type = list.U32(4);
  if (size == 1) {
    size = list.GetNumber(8, 8);
    head = 16;
  }
  if (size == 0 || size > list.size) size = list.size;  // the last box may leave its size open
  if (size < head) Fail(__LINE__, "Bad size of a JPEG 2000 box");
  content = {list.data + head, size - head};
  list = {list.data + size, list.size - size};
  return true;
}

bool FindBox(Span list, u32 wanted, Span& content) {
  u32 type;
  while (NextBox(list, type, content)) {
    if (type == wanted) return true;
  }
  return false;
}

// The sizes stand at the head of the codestream.
void ReadSizes(Span stream, JPEG2000Info& info) {
  if (!BeginsWith(stream, kCodestream)) Fail(__LINE__, "Bad JPEG 2000 codestream");
  const u32 stepX = std::max(stream.U8(43), 1u), stepY = std::max(stream.U8(44), 1u);
  auto measure = [&](u64 end, u64 start, u32 step) {
    const u64 a = (u64{stream.U32(start)} + step - 1) / step;
    const u64 b = (u64{stream.U32(end)} + step - 1) / step;
    return static_cast<u32>(b > a ? b - a : 0);
  };
  info.width = measure(8, 16, stepX);
  info.height = measure(12, 20, stepY);
  info.components = stream.U16(40);
  info.bitsPerComponent = (stream.U8(42) & 0x7F) + 1;
}

u32 ReadColorType(Span box) {
  switch (box.U8(0)) {
    case 1:
      switch (box.U32(3)) {
        case 12:
          return FourCC("CMYK");
        case 14:
          return FourCC("Lab ");
        case 16:
          return FourCC("RGB ");
        case 17:
          return FourCC("GRAY");
        default:
          return 0;
      }
    case 2:  // the colour space stands in the head of an ICC profile
      switch (const u32 type = box.U32(3 + 16)) {
        case FourCC("RGB "):
        case FourCC("GRAY"):
        case FourCC("CMYK"):
        case FourCC("Lab "):
        case FourCC("XYZ "):
          return type;
        default:
          return 0;
      }
    default:
      return 0;
  }
}

// Dots per meter as a fraction and a power of ten, first for the height.
double ReadResolution(Span box, bool isWidth) {
  const u64 place = isWidth ? 4 : 0;
  const double divisor = box.U16(place + 2);
  const i8 exponent = static_cast<i8>(box.U8(isWidth ? 9 : 8));
  return divisor > 0 ? box.U16(place) / divisor * std::pow(10.0, exponent) * kInch : 0;
}

// How the components of the codestream become colours.
void ReadHeader(Span header, JPEG2000Info& info) {
  u32 type;
  bool hasColor = false;
  for (Span box; NextBox(header, type, box);) {
    if (type == FourCC("colr") && (!hasColor || info.profileSize == 0)) {
      const u32 colorType = ReadColorType(box);
      if (!hasColor) info.colorType = colorType;
      // A profile may follow a name that more programs know.
      const bool fits = !hasColor || colorType == info.colorType;
      hasColor = true;
      if (box.U8(0) == 2 && fits) {
        info.profile = box.data + 3;
        info.profileSize = box.size - 3;
      }
    } else if (Span resolution;
               type == FourCC("res ") && (FindBox(box, FourCC("resc"), resolution) ||
                                          FindBox(box, FourCC("resd"), resolution))) {
      info.resolutionX = ReadResolution(resolution, true);
      info.resolutionY = ReadResolution(resolution, false);
    } else if (type == FourCC("pclr")) {
      info.components = box.U8(2);
      info.bitsPerComponent = (box.U8(3) & 0x7F) + 1;
    }
  }
}

u32 CountOtherChannels(Span header) {
  Span box;
  if (!FindBox(header, FourCC("cdef"), box)) return 0;
  u32 others = 0;
  for (u32 i = 0, count = box.U16(0); i < count; ++i) others += box.U16(2 + 6 * i + 2) != 0;
  return others;
}

struct Input {
  Span span;
  u64 position;
};

OPJ_SIZE_T ReadInput(void* to, OPJ_SIZE_T size, void* data) {
  Input& input = *static_cast<Input*>(data);
  const u64 count = std::min<u64>(size, input.span.size - input.position);
  if (count == 0) return static_cast<OPJ_SIZE_T>(-1);
  std::memcpy(to, input.span.data + input.position, count);
  input.position += count;
  return count;
}

OPJ_OFF_T SkipInput(OPJ_OFF_T size, void* data) {
  Input& input = *static_cast<Input*>(data);
  if (size < 0 || static_cast<u64>(size) > input.span.size - input.position) return -1;
  input.position += static_cast<u64>(size);
  return size;
}

OPJ_BOOL SeekInput(OPJ_OFF_T position, void* data) {
  Input& input = *static_cast<Input*>(data);
  if (position < 0 || static_cast<u64>(position) > input.span.size) return OPJ_FALSE;
  input.position = static_cast<u64>(position);
  return OPJ_TRUE;
}

// The library writes into memory. What fails there must not pass through it.
template <class Work>
bool Try(Work work) {
  try {
    work();
    return true;
  } catch (const BVError&) {
    return false;
  }
}

OPJ_SIZE_T WriteOutput(void* from, OPJ_SIZE_T size, void* data) {
  const bool done = Try([=] { static_cast<BVBuffer*>(data)->Write(from, size); });
  return done ? size : static_cast<OPJ_SIZE_T>(-1);
}

OPJ_OFF_T SkipOutput(OPJ_OFF_T size, void* data) {
  return Try([=] { static_cast<BVBuffer*>(data)->Seek(size, BVStream::kFromHere); }) ? size : -1;
}

OPJ_BOOL SeekOutput(OPJ_OFF_T position, void* data) {
  return Try([=] { static_cast<BVBuffer*>(data)->Seek(position, BVStream::kFromStart); });
}

void KeepError(const char* text, void* error) {
  BVString& kept = *static_cast<BVString*>(error);
  if (kept.IsEmpty()) kept = text;
}

void LogWarning(const char* text, void*) {
  BVDebug::Write(BVDebug::kGeneral, text);
}

// What the library allocates, freed at the end of the scope.
struct Codec {
  opj_codec_t* codec;
  opj_stream_t* stream;
  opj_image_t* image = nullptr;
  BVString error;

  Codec(opj_codec_t* codec, bool isInput)
      : codec(codec), stream(opj_stream_create(1 << 16, isInput ? OPJ_TRUE : OPJ_FALSE)) {
    if (!codec || !stream) BVRaise(BVError::MemFullErr, "JPEG2000", __LINE__);
    opj_set_error_handler(codec, KeepError, &error);
    opj_set_warning_handler(codec, LogWarning, nullptr);
  }
  Codec(const Codec&) = delete;
  Codec& operator=(const Codec&) = delete;
  ~Codec() {
    if (stream) opj_stream_destroy(stream);
    if (codec) opj_destroy_codec(codec);
    if (image) opj_image_destroy(image);
  }
  // Small images are done before other threads have begun.
  void UseThreads(u64 samples) const {
    if (samples >= 1 << 18) opj_codec_set_threads(codec, GetWorkerCount());
  }
  void Check(OPJ_BOOL done, i32 line) const {
    if (!done) Fail(line, error.CStr());
  }
};

// One colour of a row. `store` gets the position of a pixel and its sample, from 0 up.
template <class Store>
void ReadPlane(const opj_image_comp_t& first, const opj_image_comp_t& plane, u32 row, u32 width,
               Store store) {
  const i64 offset = plane.sgnd ? i64{1} << (plane.prec - 1) : 0;
  const i64 highest = (i64{1} << plane.prec) - 1;
  auto place = [](u32 at, u32 start, u32 step, u32 otherStart, u32 otherStep, u32 size) {
    const u64 there = (u64{at} + start) * step / otherStep;
    return static_cast<u32>(std::min<u64>(there > otherStart ? there - otherStart : 0, size - 1));
  };
  const u32 y = place(row, first.y0, first.dy, plane.y0, plane.dy, plane.h);
  const OPJ_INT32* samples = plane.data + u64{y} * plane.w;
  const bool isWhole = plane.dx == first.dx && plane.x0 == first.x0 && plane.w >= width;
  for (u32 x = 0; x < width; ++x) {
    const u32 at = isWhole ? x : place(x, first.x0, first.dx, plane.x0, plane.dx, plane.w);
    store(x, static_cast<u64>(std::clamp<i64>(samples[at] + offset, 0, highest)));
  }
}

void WriteBox(BVStream* stream, u32 type, const u8* content, u64 size) {
  BVStream::WriteUInt32(stream, static_cast<u32>(size + 8));
  BVStream::WriteUInt32(stream, type);
  BVStream::WriteBytes(stream, content, size);
}

void WriteColorBox(BVStream* stream, u32 colorType, const JPEG2000Options& options) {
  if (options.profileSize > 0 && colorType == FourCC("CMYK")) {
    // Many programs only expect profiles of gray and RGB.
    WriteColorBox(stream, colorType, JPEG2000Options());
  }
  BVBuffer box;
  if (options.profileSize > 0) {
    box.Write("\2\0\0", 3);
    box.Write(options.profile, options.profileSize);
  } else {
    box.Write("\1\0\0", 3);
    BVStream::WriteUInt32(&box, colorType == FourCC("CMYK")   ? 12
                                : colorType == FourCC("Lab ") ? 14
                                : colorType == FourCC("RGB ") ? 16
                                                              : 17);
  }
  WriteBox(stream, FourCC("colr"), box.GetData(), box.GetSize());
}

void WriteResolutionBox(BVStream* stream, const JPEG2000Options& options) {
  BVBuffer box, inner;
  // Dots per meter are dots per inch times 10000 / 254; the numbers have 16 bits.
  for (const double resolution : {options.resolutionY, options.resolutionX}) {
    const double dots = std::clamp(resolution * 10 + 0.5, 1.0, 65535.0);
    BVStream::WriteUInt16(&inner, static_cast<u16>(dots));
    BVStream::WriteUInt16(&inner, 254);
  }
  BVStream::WriteUInt16(&inner, 0x0303);
  WriteBox(&box, FourCC("resc"), inner.GetData(), inner.GetSize());
  WriteBox(stream, FourCC("res "), box.GetData(), box.GetSize());
}

void WriteHeader(BVStream* stream, Span old, u32 colorType, const JPEG2000Options& options) {
  BVBuffer header;
  u32 type;
  for (Span box; NextBox(old, type, box);) {
    if (type == FourCC("colr")) {
      WriteColorBox(&header, colorType, options);
    } else {
      WriteBox(&header, type, box.data, box.size);
    }
  }
  if (options.resolutionX > 0 && options.resolutionY > 0) WriteResolutionBox(&header, options);
  WriteBox(stream, FourCC("jp2h"), header.GetData(), header.GetSize());
}

}  // namespace

JPEG2000Info ReadJPEG2000Info(const u8* data, u64 size) {
  JPEG2000Info info;
  const Span file{data, size};
  if (!BeginsWith(file, kSignature)) {
    ReadSizes(file, info);
    info.colorType = info.components >= 3 ? FourCC("RGB ") : FourCC("GRAY");
    return info;
  }
  Span header, stream;
  if (!FindBox(file, FourCC("jp2c"), stream)) Fail(__LINE__, "No JPEG 2000 codestream");
  ReadSizes(stream, info);
  if (FindBox(file, FourCC("jp2h"), header)) {
    ReadHeader(header, info);
    info.components -= std::min(info.components, CountOtherChannels(header));
  }
  return info;
}

JPEG2000Decoder::JPEG2000Decoder(const u8* data, u64 size, u64 maxMemory) {
  const JPEG2000Info info = ReadJPEG2000Info(data, size);
  Input input{{data, size}, 0};
  const bool isFile = BeginsWith(input.span, kSignature);
  Codec codec(opj_create_decompress(isFile ? OPJ_CODEC_JP2 : OPJ_CODEC_J2K), true);
  opj_stream_set_read_function(codec.stream, ReadInput);
  opj_stream_set_skip_function(codec.stream, SkipInput);
  opj_stream_set_seek_function(codec.stream, SeekInput);
  opj_stream_set_user_data(codec.stream, &input, nullptr);
  opj_stream_set_user_data_length(codec.stream, size);
  opj_dparameters_t parameters;
  opj_set_default_decoder_parameters(&parameters);
  codec.Check(opj_setup_decoder(codec.codec, &parameters), __LINE__);
  codec.UseThreads(u64{info.width} * info.height * info.components);
  codec.Check(opj_read_header(codec.stream, codec.codec, &codec.image), __LINE__);

  // Every sample takes four bytes, whatever its depth, and a palette makes more of them.
  const opj_image_t& image = *codec.image;
  u64 samples = 0;
  for (u32 i = 0; i < image.numcomps; ++i) samples += u64{image.comps[i].w} * image.comps[i].h;
  samples = std::max(samples, u64{info.width} * info.height * info.components);
  if (samples > maxMemory / 4) BVRaise(BVError::OutOfRange, "JPEG2000", __LINE__);
  codec.Check(opj_decode(codec.codec, codec.stream, codec.image), __LINE__);
  codec.Check(opj_end_decompress(codec.codec, codec.stream), __LINE__);

  for (u32 i = 0; i < image.numcomps; ++i) {
    const opj_image_comp_t& plane = image.comps[i];
    if (plane.alpha) continue;
    if (!plane.data || !plane.w || !plane.h || plane.prec > 31) Fail(__LINE__);
    planes_.Add(static_cast<i32>(i));
  }
  if (planes_.IsEmpty()) Fail(__LINE__);
  const opj_image_comp_t& first = image.comps[planes_.GetAt(0)];
  width_ = first.w;
  height_ = first.h;
  bytes_ = first.prec > 8 ? 2 : 1;
  image_ = codec.image;
  codec.image = nullptr;
}

JPEG2000Decoder::~JPEG2000Decoder() {
  if (image_) opj_image_destroy(image_);
}

void JPEG2000Decoder::ReadRow(u32 row, u8* samples, bool scale) const {
  const u64 count = GetComponents(), range = bytes_ == 2 ? 0xFFFF : 0xFF;
  const opj_image_comp_t& first = image_->comps[planes_.GetAt(0)];
  for (u64 i = 0; i < count; ++i) {
    const opj_image_comp_t& plane = image_->comps[planes_.GetAt(static_cast<i32>(i))];
    const u64 highest = (u64{1} << plane.prec) - 1;
    u8* to = samples + i * bytes_;
    if (highest == range && bytes_ == 1) {
      ReadPlane(first, plane, row, width_,
                [=](u32 x, u64 value) { to[x * count] = static_cast<u8>(value); });
      continue;
    }
    ReadPlane(first, plane, row, width_, [=, this](u32 x, u64 value) {
      value = scale ? (value * range + highest / 2) / highest : std::min(value, range);
      u8* place = to + x * count * bytes_;
      if (bytes_ == 2) *place++ = static_cast<u8>(value >> 8);
      *place = static_cast<u8>(value);
    });
  }
}

namespace {

template <class Sample>
void FillPlanes(const opj_image_t& image, const Sample* samples, u64 pixels) {
  for (u64 i = 0; i < image.numcomps; ++i) {
    OPJ_INT32* const to = image.comps[i].data;
    for (u64 pixel = 0; pixel < pixels; ++pixel) to[pixel] = samples[pixel * image.numcomps + i];
  }
}

}  // namespace

void WriteJPEG2000(BVStream* stream, const u8* samples, u32 width, u32 height, u32 components,
                   u32 colorType, const JPEG2000Options& options) {
  opj_cparameters_t parameters;
  opj_set_default_encoder_parameters(&parameters);
  parameters.tcp_numlayers = 1;
  parameters.cp_disto_alloc = 1;
  parameters.tcp_rates[0] = options.rate > 0 ? static_cast<float>(1 / options.rate) : 0;
  parameters.irreversible = options.isReal;
  parameters.tcp_mct = colorType == FourCC("RGB ");
  while (parameters.numresolution > 1 &&
         1u << (parameters.numresolution - 1) > std::min(width, height)) {
    --parameters.numresolution;
  }

  BVArray<opj_image_cmptparm_t> planes(static_cast<i32>(components));
  for (i32 i = 0; i < planes.GetCount(); ++i) {
    opj_image_cmptparm_t& plane = planes[i];
    plane.dx = plane.dy = 1;
    plane.w = width;
    plane.h = height;
    plane.prec = 8 * options.bytesPerSample;
  }
  Codec codec(opj_create_compress(OPJ_CODEC_JP2), false);
  const OPJ_COLOR_SPACE space = colorType == FourCC("RGB ")   ? OPJ_CLRSPC_SRGB
                                : colorType == FourCC("GRAY") ? OPJ_CLRSPC_GRAY
                                                              : OPJ_CLRSPC_UNSPECIFIED;
  codec.image = opj_image_create(components, planes.GetBuffer(), space);
  if (!codec.image) BVRaise(BVError::MemFullErr, "JPEG2000", __LINE__);
  codec.image->x1 = width;
  codec.image->y1 = height;
  const u64 pixels = u64{width} * height;
  if (options.bytesPerSample == 2) {
    FillPlanes(*codec.image, reinterpret_cast<const u16*>(samples), pixels);
  } else {
    FillPlanes(*codec.image, samples, pixels);
  }

  BVBuffer file;
  opj_stream_set_write_function(codec.stream, WriteOutput);
  opj_stream_set_skip_function(codec.stream, SkipOutput);
  opj_stream_set_seek_function(codec.stream, SeekOutput);
  opj_stream_set_user_data(codec.stream, &file, nullptr);
  codec.Check(opj_setup_encoder(codec.codec, &parameters, codec.image), __LINE__);
  codec.UseThreads(pixels * components);
  codec.Check(opj_start_compress(codec.codec, codec.image, codec.stream), __LINE__);
  codec.Check(opj_encode(codec.codec, codec.stream), __LINE__);
  codec.Check(opj_end_compress(codec.codec, codec.stream), __LINE__);

  // The library writes no profile or resolution, and has no name for some colours.
  Span header;
  if (!FindBox({file.GetData(), file.GetSize()}, FourCC("jp2h"), header)) Fail(__LINE__);
  const u64 begin = static_cast<u64>(header.data - file.GetData()), end = begin + header.size;
  BVStream::WriteBytes(stream, file.GetData(), begin - 8);
  WriteHeader(stream, header, colorType, options);
  BVStream::WriteBytes(stream, file.GetData() + end, file.GetSize() - end);
}
