// Wraps a transform and replaces listed colours exactly: spot colours and brand colours whose
// values somebody chose by hand. A rule replaces one colour, or the straight way between two.
//
// Add the rules first; from then on applying it changes nothing, and threads may share it as far as
// they may share the held transform.
#pragma once

#include "math/trafo/RefTrafo.h"

class BVExceptionList;

// One rule. Pixels are compared as bytes, so that a colour is the same with 8 and with 16 bits.
struct BVReplaceEntry {
  using BVRelocatable = BVReplaceEntry;
  enum Kind : u32 { kColor = 1, kRange = 2 };

  // Works out the whole numbers from the colours.
  void Prepare();

  u32 kind = kColor;
  BVVector source{}, destination{};
  BVVector sourceSpan{}, destinationSpan{};  // of a range: from its low to its high colour
  double tolerance = 0;                      // in the units of the source

  BVArray<i32> source8{}, sourceSpan8{};
  BVArray<i32> otherSource8{};  // where the source lies between two bytes, the other one
  BVArray<i32> destination8{}, destinationSpan8{};
  BVArray<i32> destination16{}, destinationSpan16{};
  i32 squaredSpan8 = 0, tolerance8 = 0;
};

class BVReplaceColorTrafo : public BVRefTrafo {
 public:
  BV_CLASS_NAME(BVReplaceColorTrafo, BVRefTrafo)

  enum Mode : u32 {
    kInstead = 1,  // what the held transform would give
    kBefore = 2,   // what it gets
    kAfter = 4,    // what it gave
    kAllModes = 255,
    kApplyBy8Bits = 0x100,  // colours take the way of pixels
    kApplyBy16Bits = 0x200,
  };

  BVReplaceColorTrafo(BVTrafo* trafo, bool takeOver) : BVRefTrafo(trafo, takeOver) {}

  virtual void SetModes(u32 modes) { modes_ = modes; }  // others than these rest
  virtual u32 GetModes() const { return modes_; }
  virtual void RemoveAll();
  // Error 3 for a mode that is not one of the first three. Of several rules for a colour the first
  // counts.
  virtual void AddColor(const BVVector& source, const BVVector& destination, u32 mode,
                        double tolerance);
  virtual void AddRange(const BVVector& lowSource, const BVVector& highSource,
                        const BVVector& lowDestination, const BVVector& highDestination, u32 mode,
                        double tolerance);

  // What does not come out as expected; 0 is a success.
  enum TestResult : u32 { kWrongColor = 1, kWrong8Bits = 2, kWrong16Bits = 4, kTestFailed = 8 };
  virtual u32 TestReplacement(const BVVector& source, const BVVector& expected);

  i32 GetSrcDim() const override { return ref_ ? ref_->GetSrcDim() : 0; }
  i32 GetDstDim(i32 srcDim) const override { return ref_ ? ref_->GetDstDim(srcDim) : 0; }
  u32 GetSrcType() const override { return ref_ ? ref_->GetSrcType() : 0; }
  u32 GetDstType(u32 srcType) const override { return ref_ ? ref_->GetDstType(srcType) : 0; }
  BVVector Apply(const BVVector& in) override;
  u32 GetParam(u32 index) override;
  BVPtr<BVTrafo> CloneForThread() override;
  bool HasFast8() const override;
  void ConvertFast8(i32 count, const u8* const* srcChannels, u8* const* dstChannels,
                    const i32* srcSteps, const i32* dstSteps, BVProgress* progress) override;
  bool HasFast16() const override;
  void ConvertFast16(i32 count, const u16* const* srcChannels, u16* const* dstChannels,
                     const i32* srcSteps, const i32* dstSteps, BVProgress* progress) override;

  // Whether a rule holds for a colour; then the result is written. It must be of that type, unless
  // that is 0.
  virtual bool ReplaceVector(const BVReplaceEntry& entry, const BVVector& color, BVVector& result,
                             u32 type) const;
  // The same for a pixel, which may be replaced in place; null for `result` only asks.
  virtual bool Replace8(const BVReplaceEntry& entry, const u8* pixel, u8* result, i32 srcChannels,
                        i32 dstChannels) const;
  virtual bool Replace16(const BVReplaceEntry& entry, const u16* pixel, u16* result,
                         i32 srcChannels, i32 dstChannels) const;

 private:
  // The rules of one mode. For each value of each channel, `candidates` has a bit for every rule
  // that it does not exclude: a pixel is compared with 64 rules at once.
  struct Rules {
    BVArray<BVReplaceEntry> entries;
    BVArray<u64> candidates;  // by group of 64 rules, channel and value
    BVArray<u8> isCandidate;  // by channel and value: whether there is any
    i32 channels = 0;

    void Add(const BVReplaceEntry& entry);
  };

  void AddEntry(BVReplaceEntry& entry, u32 mode, i32 line);
  template <class Sample>
  bool ReplacePixel(const Rules& rules, const Sample* pixel, Sample* result, i32 srcChannels,
                    i32 dstChannels) const;
  // Equal pixels, one after the other.
  struct Run {
    i32 first, count;
  };

  // Calls `use` with each run that a rule replaces, and with its result.
  template <class Sample, class Use>
  void ReplaceRun(const Rules& rules, i32 count, const Sample* const* channels, const i32* steps,
                  i32 srcChannels, i32 dstChannels, Use use) const;
  template <class Sample>
  void ConvertPixels(i32 count, const Sample* const* src, Sample* const* dst, const i32* srcSteps,
                     const i32* dstSteps, BVProgress* progress);

  u32 modes_ = kAllModes;
  Rules instead_, before_, after_;
};

// Error 3 for a rule that is neither off, nor a colour, nor a range.
BVPtr<BVReplaceColorTrafo> NewReplaceColorTrafo(const BVExceptionList& rules, BVTrafo* trafo,
                                                bool takeOver);
// The conversion of colours of a type with the rules, which may be null, around it. Colours that
// are not converted (a null transform) only become others of their type; null when none does.
BVPtr<BVTrafo> ReplaceColors(const BVExceptionList* rules, const BVPtr<BVTrafo>& trafo, u32 type);
