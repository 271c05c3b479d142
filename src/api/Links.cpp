// Link tables for hosts: filling, converting pixels, files, and several links merged into one.
#include <algorithm>

#include "api/Frame.h"
#include "base/io/Stream.h"
#include "color/table/LinkGenericTrafo.h"
#include "color/table/LinkTrafos.h"
#include "icc/profile/ICCProfile.h"
#include "link/MCMergeTrafo.h"
#include "math/trafo/PixelChannels.h"

namespace {

constexpr const char* kSource = "Links";
// Size of the fixed arrays in HostPixels. Transforms with more channels on either side are refused
// by IsValid.
constexpr i32 kMaxChannels = 36;
constexpr u32 kPixelsPerCall = 1u << 30;  // the loops count in 32 bits with a sign

// The second parameter carries no value; its type picks the test for 8 or 16 bits at compile time.
bool HasFastPath(const BVTrafo& trafo, u8) {
  return trafo.HasFast8();
}
bool HasFastPath(const BVTrafo& trafo, u16) {
  return trafo.HasFast16();
}

// A run of pixels of the host, for a transform that can convert it.
template <class Sample>
class HostPixels {
 public:
  // Without a fast path, or with too many channels, IsValid answers false.
  explicit HostPixels(BVTrafo* trafo) : trafo_(trafo) {
    // Leaving here keeps both dimensions at 0, which IsValid then reports.
    if (!trafo || !HasFastPath(*trafo, Sample())) return;
    srcDim_ = trafo->GetSrcDim();
    dstDim_ = trafo->GetDstDim(0);
  }

  // Has to be true before SetInterleaved or SetPlanes is called, as these fill arrays of
  // kMaxChannels entries up to the dimensions without a check of their own.
  bool IsValid() const {
    return srcDim_ > 0 && srcDim_ <= kMaxChannels && dstDim_ > 0 && dstDim_ <= kMaxChannels;
  }

  // The extras count samples to skip after the channels of a pixel. Three channels with an extra
  // of 1, as in RGB with alpha, give a step of 4.
  bool SetInterleaved(const Sample* src, Sample* dst, u32 srcExtra, u32 dstExtra) {
    if (!src || !dst || srcExtra > kMaxStep || dstExtra > kMaxStep) return false;
    // Interleaved pixels are treated as planes that start one sample apart and share the same
    // step, so Convert needs only one form.
    for (i32 c = 0; c < srcDim_; ++c) src_[c] = src + c;
    for (i32 c = 0; c < dstDim_; ++c) dst_[c] = dst + c;
    // The sum is at most 2^30 + 36, which still fits the signed 32 bits of a step.
    SetSteps(srcExtra + static_cast<u32>(srcDim_), dstExtra + static_cast<u32>(dstDim_));
    return true;
  }

  // Here the steps are whole distances between two samples of a plane, with nothing added: 1 for
  // tightly packed planes.
  bool SetPlanes(const Sample* const* src, Sample* const* dst, u32 srcStep, u32 dstStep) {
    if (!src || !dst || srcStep > kMaxStep || dstStep > kMaxStep) return false;
    // Convert moves the pointers forward, so it works on copies and the host's arrays stay as they
    // were.
    std::copy_n(src, srcDim_, src_);
    std::copy_n(dst, dstDim_, dst_);
    SetSteps(srcStep, dstStep);
    // A single missing plane is enough to refuse the call. The pointers are only looked at, not
    // followed.
    return std::count(src_, src_ + srcDim_, nullptr) + std::count(dst_, dst_ + dstDim_, nullptr) ==
           0;
  }

  // Converts the run in parts and moves the pointers on after each, so the object is used up
  // afterwards and serves one call. A count of zero does nothing.
  void Convert(u32 count, BVProgressCallback callback, void* user) {
    BVCallBackProgress progress(callback, user);
    // As a double, so that the shares of progress below are not cut to whole numbers.
    const double all = count;
    for (u32 done = 0; done < count;) {
      // For 3,000,000,000 pixels the parts are 1,073,741,824 twice and then 852,516,352.
      const u32 part = std::min(count - done, kPixelsPerCall);
      // Each part reports within its own share; in the same example the first one runs from 0 to
      // about 0.36.
      BVSubProgress partProgress(&progress, done / all, (done + part) / all);
      ConvertFast(*trafo_, static_cast<i32>(part), src_, dst_, srcSteps_, dstSteps_,
                  callback ? &partProgress : nullptr);
      // Widened before the multiplication: 2^30 pixels with a step of 4 are 2^32 samples, too many
      // for 32 bits.
      for (i32 c = 0; c < srcDim_; ++c) src_[c] += i64{part} * srcSteps_[c];
      for (i32 c = 0; c < dstDim_; ++c) dst_[c] += i64{part} * dstSteps_[c];
      done += part;
    }
  }

 private:
  static constexpr u32 kMaxStep = 1u << 30;

  void SetSteps(u32 src, u32 dst) {
    std::fill_n(srcSteps_, srcDim_, static_cast<i32>(src));
    std::fill_n(dstSteps_, dstDim_, static_cast<i32>(dst));
  }

  // Not owned. The host must keep the handle alive until the conversion returns.
  BVTrafo* trafo_;
  i32 srcDim_ = 0, dstDim_ = 0;
  // Only the entries below the dimensions are ever set; the rest stay without a value and must not
  // be read.
  const Sample* src_[kMaxChannels];
  Sample* dst_[kMaxChannels];
  i32 srcSteps_[kMaxChannels], dstSteps_[kMaxChannels];
};

// Common to both depths; Sample follows from the type of the pointers and with it the fast path
// that is required.
template <class Sample>
i32 Match(BVTrafoRef handle, u32 count, const Sample* src, Sample* dst, u32 srcExtra, u32 dstExtra,
          BVProgressCallback callback, void* user) {
  return RunExport([&]() -> i32 {
    HostPixels<Sample> pixels(GetTrafo(handle));
    // The order matters: the pointers are set only once the dimensions are known to fit.
    if (!pixels.IsValid() || !pixels.SetInterleaved(src, dst, srcExtra, dstExtra)) {
      return RecordArgument(kSource, __LINE__);
    }
    pixels.Convert(count, callback, user);
    return 0;
  });
}

template <class Sample>
i32 MatchPlanes(BVTrafoRef handle, u32 count, const Sample* const* src, Sample* const* dst,
                u32 srcStep, u32 dstStep, BVProgressCallback callback, void* user) {
  return RunExport([&]() -> i32 {
    HostPixels<Sample> pixels(GetTrafo(handle));
    // As in Match, IsValid guards the copying of the plane pointers, so it has to stand first.
    if (!pixels.IsValid() || !pixels.SetPlanes(src, dst, srcStep, dstStep)) {
      return RecordArgument(kSource, __LINE__);
    }
    pixels.Convert(count, callback, user);
    return 0;
  });
}

}  // namespace

BVTrafoRef BVNewBVLink16Ref(void) {
  return MakeForHost([] { return NewTNRTrafo(BVNew<BVLinkGenericTrafo>()); });
}

// Samples any transform into an existing link table. The two handles are not alike: trafo may be
// of any kind, link must have come from BVNewBVLink16Ref or BVNewBVLink8Ref.
int32_t BVColorTrafo2Link16(BVTrafoRef link, BVTrafoRef trafo, uint32_t gridExponent) {
  return RunExport([&]() -> i32 {
    if (!GetTrafo(trafo)) return RecordArgument(kSource, __LINE__);
    // Checked separately, because a valid handle to another kind of transform has no table to
    // fill.
    auto* target = GetTrafoAs<BVLinkGenericTrafo>(link);
    if (!target) return RecordArgument(kSource, __LINE__);
    target->SetTrafo(GetTrafo(trafo), GridPointsFromExponent(static_cast<i32>(gridExponent)));
    return 0;
  });
}

int32_t BVLink16Match(BVTrafoRef trafo, uint32_t pixels, const uint16_t* src, uint16_t* dst,
                      uint32_t srcExtra, uint32_t dstExtra, BVProgressCallback cb, void* user) {
  return Match(trafo, pixels, src, dst, srcExtra, dstExtra, cb, user);
}
int32_t BVLink8Match(BVTrafoRef trafo, uint32_t pixels, const uint8_t* src, uint8_t* dst,
                     uint32_t srcExtra, uint32_t dstExtra, BVProgressCallback cb, void* user) {
  return Match(trafo, pixels, src, dst, srcExtra, dstExtra, cb, user);
}
int32_t BVLink16MatchPlanes(BVTrafoRef trafo, uint32_t pixels, const uint16_t* const* src,
                            uint16_t* const* dst, uint32_t srcStep, uint32_t dstStep,
                            BVProgressCallback cb, void* user) {
  return MatchPlanes(trafo, pixels, src, dst, srcStep, dstStep, cb, user);
}
int32_t BVLink8MatchPlanes(BVTrafoRef trafo, uint32_t pixels, const uint8_t* const* src,
                           uint8_t* const* dst, uint32_t srcStep, uint32_t dstStep,
                           BVProgressCallback cb, void* user) {
  return MatchPlanes(trafo, pixels, src, dst, srcStep, dstStep, cb, user);
}

int32_t BVLoadLink16(BVTrafoRef link, const char* path) {
  return RunExport([&]() -> i32 {
    if (!path) return RecordArgument(kSource, __LINE__);
    auto* target = GetTrafoAs<BVLinkGenericTrafo>(link);
    if (!target) return RecordArgument(kSource, __LINE__);
    target->LoadFromFile(BVFileSpec(PathOf(path)));
    return 0;
  });
}

int32_t BVLoadLink16FromMemory(BVTrafoRef link, const void* data, int32_t size) {
  return RunExport([&]() -> i32 {
    auto* target = GetTrafoAs<BVLinkGenericTrafo>(link);
    // Size is signed here, so the test also keeps a negative value from turning into a huge
    // unsigned one below.
    if (!target || !data || size < 1) return RecordArgument(kSource, __LINE__);
    BVBuffer buffer(data, static_cast<u64>(size));
    target->LoadFromStream(&buffer);
    return 0;
  });
}

int32_t BVSaveLink16(BVTrafoRef link, const char* path) {
  return RunExport([&]() -> i32 {
    if (!path) return RecordArgument(kSource, __LINE__);
    auto* source = GetTrafoAs<BVLinkGenericTrafo>(link);
    if (!source) return RecordArgument(kSource, __LINE__);
    source->SaveToFile(BVFileSpec(PathOf(path)));
    return 0;
  });
}

// Meant for two calls: first with a null buffer to learn the size, then with a buffer of at least
// that many bytes. The table is written out in full each time, so the first call costs as much as
// the second.
int32_t BVSaveLink16ToMemory(BVTrafoRef link, void* buffer, uint32_t capacity, uint32_t* size) {
  return RunExport([&]() -> i32 {
    auto* source = GetTrafoAs<BVLinkGenericTrafo>(link);
    if (!source) return RecordArgument(kSource, __LINE__);
    // Nothing was asked for, so the work of writing the table is spared.
    if (!buffer && !size) return 0;
    BVBuffer bytes;
    source->SaveToStream(&bytes);
    const u32 count = static_cast<u32>(CheckedIntCast(static_cast<i64>(bytes.GetSize())));
    // Set before the capacity is checked, so a host whose buffer was too small learns how much it
    // needs.
    if (size) *size = count;
    if (!buffer) return 0;
    // Nothing has been copied at this point; the buffer of the host is either filled completely or
    // left alone.
    if (capacity < count) return RecordError(BVError::BufferTooSmall, kSource, __LINE__);
    std::copy_n(bytes.GetData(), count, static_cast<u8*>(buffer));
    return 0;
  });
}

BVTrafoRef BVNewBVMCLink16Ref(void) {
  return MakeForHost([] { return NewTNRTrafo(BVNew<BVMCMergeLinkGenericTrafo>()); });
}

namespace {

BVPtr<BVTrafo> GetMemberLink(BVTrafo* trafo, u32 gridExponent) {
  // A link that already has a table is used as it is, and its grid exponent is ignored. Sampling
  // it again would only lose precision.
  if (BVCast<BVLinkGenericTrafo>(trafo)) return BVPtr<BVTrafo>(trafo, false);
  const BVPtr<BVLinkGenericTrafo> link = BVNew<BVLinkGenericTrafo>();
  // Other transforms are first sampled into a table of their own, since the merged link is put
  // together from links.
  link->SetTrafo(trafo, GridPointsFromExponent(static_cast<i32>(gridExponent)));
  return link;
}

// Replaces the contents of a merged link by the given transforms. Position i in trafos belongs to
// position i in gridExponents, so the two must be lined up by the caller.
i32 FillMCLink(BVTrafoRef handle, const BVArray<BVPtr<BVTrafo>>& trafos, const u32* gridExponents) {
  auto* merged = GetTrafoAs<BVMCMergeLinkGenericTrafo>(handle);
  if (!merged) return RecordArgument(kSource, __LINE__);
  // Comes after the check of the handle. Without it a second call would add to the links of the
  // first.
  merged->Clear();
  merged->SetSkipEmpty(true);
  for (i32 i = 0; i < trafos.GetCount(); ++i) {
    // An empty entry is passed over, but i still moves on, so later entries keep their own
    // exponents.
    if (!trafos[i]) continue;
    const BVPtr<BVTrafo> link =
        GetMemberLink(trafos[i].Get(), gridExponents ? gridExponents[i] : 0);
    merged->AddTrafo(link.Get(), false);
  }
  return 0;
}

}  // namespace

int32_t BVDLTrafos2MCLink16(BVTrafoRef mcLink, int32_t count, const BVTrafoRef* trafos,
                            const uint32_t* gridExponents) {
  return RunExport([&]() -> i32 {
    if (!trafos) return RecordArgument(kSource, __LINE__);
    BVArray<BVPtr<BVTrafo>> list;
    // Entries without a transform are kept in the list as null, so the positions still match
    // gridExponents. A count of zero or less gives an empty list and thus clears the merged link.
    for (i32 i = 0; i < count; ++i) list.Add(BVPtr<BVTrafo>(GetTrafo(trafos[i]), false));
    return FillMCLink(mcLink, list, gridExponents);
  });
}

int32_t BVDLProfiles2MCLink16(BVTrafoRef mcLink, int32_t count, const char* const* paths,
                              const uint32_t* gridExponents) {
  return RunExport([&]() -> i32 {
    if (!mcLink || !paths) return RecordArgument(kSource, __LINE__);
    // Missing paths have no grid size either.
    BVArray<BVPtr<BVTrafo>> list;
    for (i32 i = 0; i < count; ++i) {
      // The list closes up over a null path, so the exponents count only the paths given: for a,
      // null, b the exponent of b is gridExponents[1]. BVDLTrafos2MCLink16 counts the empty places
      // as well.
      if (!paths[i]) continue;
      BVICCProfile profile;
      // All profiles are read before FillMCLink clears anything, so a file that cannot be read
      // leaves the merged link as it was.
      profile.ReadFile(BVFileSpec(PathOf(paths[i])));
      // Only the transform is kept; the profile itself goes away at the end of each pass.
      list.Add(profile.GetForwardTrafo(0));
    }
    return FillMCLink(mcLink, list, gridExponents);
  });
}

// One kind of table serves both depths.

BVTrafoRef BVNewBVLink8Ref(void) {
  // Handles from here and from BVNewBVLink16Ref are interchangeable. The depth matters only when
  // pixels are converted.
  return BVNewBVLink16Ref();
}
int32_t BVColorTrafo2Link8(BVTrafoRef link, BVTrafoRef trafo, uint32_t gridExponent) {
  return BVColorTrafo2Link16(link, trafo, gridExponent);
}
int32_t BVLoadLink8(BVTrafoRef link, const char* path) {
  // Files are the same for both depths, so one saved by BVSaveLink16 can be loaded here.
  return BVLoadLink16(link, path);
}
int32_t BVLoadLink8FromMemory(BVTrafoRef link, const void* data, int32_t size) {
  return BVLoadLink16FromMemory(link, data, size);
}
int32_t BVSaveLink8(BVTrafoRef link, const char* path) {
  return BVSaveLink16(link, path);
}
int32_t BVSaveLink8ToMemory(BVTrafoRef link, void* buffer, uint32_t capacity, uint32_t* size) {
  // The capacity and size count bytes of the saved table, not samples, so they are the same as for
  // 16 bits.
  return BVSaveLink16ToMemory(link, buffer, capacity, size);
}
BVTrafoRef BVNewBVMCLink8Ref(void) {
  return BVNewBVMCLink16Ref();
}
int32_t BVDLTrafos2MCLink8(BVTrafoRef mcLink, int32_t count, const BVTrafoRef* trafos,
                           const uint32_t* gridExponents) {
  return BVDLTrafos2MCLink16(mcLink, count, trafos, gridExponents);
}
int32_t BVDLProfiles2MCLink8(BVTrafoRef mcLink, int32_t count, const char* const* paths,
                             const uint32_t* gridExponents) {
  // The rule for null paths and their exponents holds here too.
  return BVDLProfiles2MCLink16(mcLink, count, paths, gridExponents);
}
