/*
 * Serves reads of any size from the pieces that Refill decodes, asking for a new one when the last
 * is used up and remembering the end.
 */
#include "base/io/BufferedDecoder.h"

#include <algorithm>
#include <cstring>

#include "base/core/AskHost.h"

void BufferedDecoder::Clear() {
  left_ = 0;
  ended_ = false;
  Reset();
}

void BufferedDecoder::SetStream(BVStream* stream, bool adopt) {
  BVFilter::SetStream(stream, adopt);
  Clear();
}

void BufferedDecoder::ReleaseStream() {
  Clear();
  BVFilter::ReleaseStream();
}

u64 BufferedDecoder::Read(void* buffer, u64 size) {
  u8* to = static_cast<u8*>(buffer);
  u64 done = 0;
  while (done < size) {
    if (left_ == 0) {
      AskHost();
      if (ended_ || !Refill()) {
        ended_ = true;
        break;
      }
      // A piece may be empty; then the next is fetched.
      continue;
    }
    const u64 count = std::min(left_, size - done);
    std::memcpy(to + done, next_, count);
    next_ += count;
    left_ -= count;
    done += count;
  }
  return done;
}

u64 BufferedDecoder::ReadWhatIsThere(void* buffer, u64 size) {
  // Asks for at least one byte, so that an empty buffer is refilled.
  return Read(buffer, std::min(size, std::max<u64>(left_, 1)));
}
