// The sampled form of a device link. It fills itself through the five entry functions, which its
// subclass binds to transforms, and converts runs of pixels in whole numbers only.
//
// A table is filled at once or on demand: then a node is computed, under a lock, when the first
// pixel needs it, and never without one. The entry functions must keep working until IsComplete.
// Any number of threads may convert through one table, but not while one fills, loads or changes
// it.
#pragma once

#include <mutex>

#include "color/table/LinkTable.h"

class BVProgress;
class BVStream;

class BVLinkGeneric {
 public:
  enum Options : u32 { kOnDemand = 1, kFillMode = 3 };  // any other fill mode fills at once

  BVLinkGeneric() = default;
  BVLinkGeneric(const BVLinkGeneric&) = delete;
  BVLinkGeneric& operator=(const BVLinkGeneric&) = delete;
  virtual ~BVLinkGeneric() = default;

  // `gridSize` is the number of points for each input, 2 to 65, or a request of CalcGridPoints.
  void Init(i32 inputs, i32 outputs, i32 gridSize, u32 options);
  void Fill(bool inputCurvesActive, bool outputCurvesActive, BVProgress* progress = nullptr);
  void CopyFrom(BVLinkGeneric& other);
  // The other table on another grid, with its curves. What the other has not computed yet is
  // computed first.
  void CopyResampled(BVLinkGeneric& other, i32 gridPoints);

  i32 GetInputChannels() const { return data_.inputs; }
  i32 GetOutputChannels() const { return data_.outputs; }
  i32 GetGridPoints() const { return data_.gridPoints; }
  i32 GetNodeCount() const { return data_.nodeCount; }
  i32 GetFilledCount() const;
  bool IsComplete() const { return GetFilledCount() == data_.nodeCount; }

  // Runs of pixels with a pointer and a step in samples for each channel. Source and destination
  // may share memory as long as no pixel is written before it is read. Without a table error 20.
  void Convert16To16(i32 count, const u16* const* src, u16* const* dst, const i32* srcSteps,
                     const i32* dstSteps, BVProgress* progress = nullptr);
  void Convert8To8(i32 count, const u8* const* src, u8* const* dst, const i32* srcSteps,
                   const i32* dstSteps, BVProgress* progress = nullptr);
  void Convert8To16(i32 count, const u8* const* src, u16* const* dst, const i32* srcSteps,
                    const i32* dstSteps, BVProgress* progress = nullptr);
  void Evaluate16(const u16* in, u16* out);  // one colour through curves and grid

  // The outputs of one node. Reading fills it when need be; writing takes no lock.
  void GetNode(i32 node, u16* out);
  void SetNode(i32 node, const u16* in);

  // A block from outside is checked before anything is allocated, and a failure leaves the table as
  // it was. Error 19 for what is no such block, 3 for too many channels.
  void Load(BVStream* stream);
  void Save(BVStream* stream);  // completes the table first

 protected:
  // Takes over all that the other one holds.
  void TakeFrom(BVLinkGeneric& other) noexcept;
  void FillWordCLut();  // what is not filled yet
  // Files may hold anything in tables that are not in use. Those for bytes always are, as the codes
  // of some types need them.
  void RenewUnusedTables();

  // Each converts `count` colours that lie side by side; without a subclass they copy.
  virtual void InputCurveEntry(i32 count, const u16* in, u16* out);
  virtual void InputTable8Entry(i32 count, const u8* in, u16* out);
  virtual void NodeValue(i32 count, const u16* in, u16* out, BVProgress* progress);
  virtual void OutputCurveEntry(i32 count, const u16* in, u16* out);
  virtual void OutputTable8Entry(i32 count, const u16* in, u8* out);

 private:
  template <class In, class Out>
  void Convert(i32 count, const In* const* src, Out* const* dst, const i32* srcSteps,
               const i32* dstSteps, BVProgress* progress);
  void FillInputTables8();
  void FillNodes(i32 first, i32 count, BVProgress* progress);
  void FillMissing(BVArray<i32>& nodes);  // together, and each once; sorts them
  u8* GetFlags();
  bool IsFilled(i32 node) const;
  void MarkFilled(i32 node);

  BVLinkTable data_;
  BVArray<u8> filled_;  // flags for each node of a table on demand; they live as long as the table
  i32 filledCount_ = 0;

 protected:
  std::mutex fillLock_;  // held while a node is computed on demand
};
