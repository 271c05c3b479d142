/*
 * Packs an ICC profile with Flate, or answers the packed form from a small table shared by all
 * threads. A profile is found again by comparing all its bytes, so each entry keeps the plain form
 * beside the packed one.
 */
#include "pdf/object/PackedProfiles.h"

#include <cstring>

#include "base/core/Mutex.h"
#include "base/io/Flate.h"

namespace {

constexpr i32 kMostProfiles = 4;
constexpr u64 kLargest = 4 << 20, kHeaderSize = 128;

struct Profile {
  BVPtr<BVBuffer> plain, packed;
};

struct Memory {
  BVMutex mutex;
  Profile profiles[kMostProfiles] BV_GUARDED_BY(mutex);
  i32 next BV_GUARDED_BY(mutex) = 0;

  BVPtr<BVBuffer> Find(const BVBuffer& plain) {
    const BVLock lock(mutex);
    for (const Profile& profile : profiles) {
      if (profile.plain && profile.plain->GetSize() == plain.GetSize() &&
          std::memcmp(profile.plain->GetData(), plain.GetData(), plain.GetSize()) == 0) {
        return profile.packed;
      }
    }
    return nullptr;
  }

  void Add(const Profile& profile) {
    const BVLock lock(mutex);
    profiles[next] = profile;
    // Goes round the table: the fifth profile replaces the first.
    next = (next + 1) % kMostProfiles;
  }
} memory;

bool IsProfile(const BVBuffer& data) {
  // The size is checked first, so that bytes 36 to 39, the signature of ICC profiles, exist.
  return data.GetSize() > kHeaderSize && data.GetSize() <= kLargest &&
         std::memcmp(data.GetData() + 36, "acsp", 4) == 0;
}

}  // namespace

BVPtr<BVBuffer> GetPackedPDFProfile(const BVBuffer& plain) {
  if (!IsProfile(plain)) return nullptr;
  if (const BVPtr<BVBuffer> packed = memory.Find(plain)) return packed;
  const Profile profile{BVNew<BVBuffer>(plain.GetData(), plain.GetSize()), BVNew<BVBuffer>()};
  const BVPtr<FlateEncode> encoder = BVNew<FlateEncode>();
  encoder->SetStream(profile.packed.Get());
  BVStream::Copy(profile.plain.Get(), encoder.Get(), 0, 1 << 16);
  encoder->Finish();
  // Packing runs without the lock, so two threads that miss together may both add the same
  // profile.
  memory.Add(profile);
  return profile.packed;
}
