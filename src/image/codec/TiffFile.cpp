#include "image/codec/TiffFile.h"

#include <algorithm>
#include <cstdarg>
#include <cstring>
#include <iterator>
#include <tiffio.h>

#include "base/core/Debug.h"
#include "base/core/Numbers.h"
#include "base/io/Stream.h"
#include "image/codec/Limits.h"

namespace {

using State = TiffFile::State;

// The answer 1 keeps messages from the process-wide handlers.
int KeepError(TIFF*, void* state, const char*, const char* format, va_list arguments) {
  char text[256];
  FormatTextV(text, sizeof text, format, arguments);
  BVString& kept = static_cast<State*>(state)->error;
  if (kept.IsEmpty()) kept = text;
  return 1;
}

int LogWarning(TIFF*, void*, const char*, const char* format, va_list arguments) {
  char text[256];
  FormatTextV(text, sizeof text, format, arguments);
  BVDebug::Write(BVDebug::kPixMap, text);
  return 1;
}

// Errors of the stream must not pass through the library.
template <class Work>
bool Try(State& state, Work work) {
  try {
    work();
    return true;
  } catch (const BVError& error) {
    if (!state.streamError.GetCode()) state.streamError = error;
  } catch (...) {
    state.streamError = BVError(BVError::UnexpectedErr, nullptr, "TiffFile", __LINE__);
  }
  return false;
}

void GoToPosition(State& state) {
  if (state.stream->Tell() != state.position) {
    state.stream->Seek(static_cast<i64>(state.position), BVStream::kFromStart);
  }
}

u64 GetNumber(const u8* bytes, u64 size, i32 order) {
  u64 number = 0;
  for (u64 i = 0; i < size; ++i) {
    number = number << 8 | bytes[order == kBigEndian ? i : size - 1 - i];
  }
  return number;
}

toff_t GetSize(thandle_t handle) {
  State& state = *static_cast<State*>(handle);
  if (state.taken) return *state.taken;
  u64 size = 0;
  Try(state, [&] {
    state.stream->Seek(0, BVStream::kFromEnd);
    size = state.stream->Tell();
  });
  return size;
}

// The library loads all data that an entry leads to, for each file that is opened. Those that
// nobody here asks for, such as the layers of Photoshop, may be many times the picture, and many
// entries may share theirs: together they get no more than the file has, and the others a byte.
void HideLargeData(State& state, u8* bytes, u64 size) {
  constexpr u64 kMostPrivate = 1 << 16, kFirstPrivate = 32768, kFirstRare = 533;
  constexpr u64 kUsed[] = {TIFFTAG_RICHTIFFIPTC, TIFFTAG_PHOTOSHOP, TIFFTAG_ICCPROFILE};
  TiffDirectories& found = state.directories;
  const u64 start = state.position;
  if (start == 0 && size >= 4) {
    found.order = bytes[0] == 'M' ? kBigEndian : kLittleEndian;
    found.isLarge = GetNumber(bytes + 2, 2, found.order) == 43;
  }
  const u64 entrySize = found.isLarge ? 20 : 12, countSize = found.isLarge ? 8 : 2;
  const bool isDirectory = size % entrySize == 0 && start == found.place &&
                           size / entrySize == found.entries && size > 0;
  found.entries = size == countSize ? GetNumber(bytes, size, found.order) : 0;
  found.place = start + size;
  u64 left = isDirectory ? GetSize(&state) : 0;
  for (u8* entry = bytes; isDirectory && entry < bytes + size; entry += entrySize) {
    const u64 tag = GetNumber(entry, 2, found.order), room = found.isLarge ? 8 : 4;
    const u64 type = GetNumber(entry + 2, 2, found.order),
              count = GetNumber(entry + 4, room, found.order),
              step = std::max(TIFFDataWidth(static_cast<TIFFDataType>(type)), 1);
    const bool isUsed = std::find(std::begin(kUsed), std::end(kUsed), tag) != std::end(kUsed),
               isText = std::find(std::begin(kTiffTexts), std::end(kTiffTexts), tag) !=
                        std::end(kTiffTexts);
    if (tag < kFirstRare && !isText) continue;  // says where the picture is
    const bool isLarge = tag >= kFirstPrivate && !isUsed && count > kMostPrivate;
    if (!isLarge && count <= left / step) {
      left -= count * step;
      continue;
    }
    std::memset(entry + 2, 0, 2 + room);
    const u64 last = found.order == kBigEndian ? 1 : 0;
    entry[2 + last] = TIFF_BYTE;
    entry[4 + last * (room - 1)] = 1;
  }
}

tmsize_t Read(thandle_t handle, void* data, tmsize_t size) {
  constexpr u64 kHeader = 8;
  State& state = *static_cast<State*>(handle);
  // It is read once. Strips that claim to stand there as well are damaged.
  if (state.directories.order && state.position < kHeader) return 0;
  u64 count = 0;
  Try(state, [&] {
    GoToPosition(state);
    count = state.stream->Read(data, static_cast<u64>(size));
  });
  HideLargeData(state, static_cast<u8*>(data), count);
  state.position += count;
  return static_cast<tmsize_t>(count);
}

tmsize_t Write(thandle_t handle, void* data, tmsize_t size) {
  State& state = *static_cast<State*>(handle);
  const auto write = [&] {
    GoToPosition(state);
    BVStream::WriteBytes(state.stream, data, static_cast<u64>(size));
  };
  if (!state.taken && !Try(state, write)) return -1;
  state.position += static_cast<u64>(size);
  return size;
}

toff_t Seek(thandle_t handle, toff_t offset, int origin) {
  State& state = *static_cast<State*>(handle);
  const u64 from = origin == SEEK_SET ? 0 : origin == SEEK_CUR ? state.position : GetSize(handle);
  return state.position = from + offset;
}

int Close(thandle_t) {
  return 0;
}

int Map(thandle_t handle, void** data, toff_t* size) {
  const BVBuffer* buffer = BVCast<BVBuffer>(static_cast<State*>(handle)->stream);
  if (!buffer) return 0;
  *data = buffer->GetData();
  *size = buffer->GetSize();
  return 1;
}

void Unmap(thandle_t, void*, toff_t) {}

}  // namespace

TiffFile::TiffFile(BVStream* stream, const char* mode) : state_(new State{stream}) {
  TIFFOpenOptions* options = TIFFOpenOptionsAlloc();
  TIFFOpenOptionsSetMaxSingleMemAlloc(options, static_cast<tmsize_t>(GetMaxCodecMemory()));
  TIFFOpenOptionsSetErrorHandlerExtR(options, KeepError, state_.get());
  TIFFOpenOptionsSetWarningHandlerExtR(options, LogWarning, nullptr);
  tiff_ = TIFFClientOpenExt("image", mode, state_.get(), ::Read, ::Write, ::Seek, ::Close,
                            ::GetSize, ::Map, ::Unmap, options);
  TIFFOpenOptionsFree(options);
  if (!tiff_) Raise("TiffFile", __LINE__);
}

TiffFile::~TiffFile() {
  TIFFClose(tiff_);
}

// The library puts each strip where it takes the stream to end.
void TiffFile::TakeStrips(const TiffFile& other) {
  other.state_->taken = 0;
  for (u32 i = 0; i < TIFFNumberOfStrips(other.tiff_); ++i) {
    state_->taken = TIFFGetStrileOffset(other.tiff_, i);
    const u64 size = TIFFGetStrileByteCount(other.tiff_, i);
    if (TIFFWriteRawStrip(tiff_, i, state_.get(), static_cast<tmsize_t>(size)) < 0) {
      Raise("TiffFile", __LINE__);
    }
  }
  state_->taken.reset();
}

void TiffFile::Raise(const char* source, i32 line) const {
  if (state_->streamError.GetCode()) throw state_->streamError;
  BVRaise(BVError::FormatErr, source, line,
          state_->error.IsEmpty() ? "Bad TIFF data" : state_->error.CStr());
}
