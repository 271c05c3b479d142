#include "pdf/filter/ConcatStream.h"

BVConcatStream::BVConcatStream(const BVArray<BVStream*>& streams, bool adopt) {
  for (BVStream* stream : streams) {
    if (stream) streams_.Add(BVPtr<BVStream>(stream, adopt));
  }
}

u64 BVConcatStream::Read(void* buffer, u64 size) {
  u64 done = 0;
  while (done < size && current_ < streams_.GetCount()) {
    done += streams_.GetAt(current_)->Read(static_cast<u8*>(buffer) + done, size - done);
    if (done < size) ++current_;
  }
  position_ += done;
  return done;
}

void BVConcatStream::Seek(i64 offset, u32 origin) {
  const bool stays = origin == kFromHere
                         ? offset == 0
                         : origin == kFromStart && static_cast<u64>(offset) == position_;
  if (!stays) BVRaise(BVError::UndefProc, "ConcatStream", 53);
}
