// PDF functions as transforms: tint transforms, transfer curves and the colours of shadings go
// through the ordinary Apply, with the numbers that stand in the file. Functions read their
// dictionary or stream once and need neither it nor the document afterwards. A finished function is
// read only, so that threads may share it, and no result of up to eight values takes memory from
// the heap.
//
// Functions come from strangers. Reading one that is too big or too deep is PDF error 18, and what
// is no number comes out as the lower end of its range.
#pragma once

#include "math/trafo/Trafo.h"
#include "pdf/object/Obj.h"

// What a function may still take while it is read, with all functions that it contains.
struct PDFFunctionLimits {
  PDFFunctionLimits();
  void TakeValues(i64 count);  // before room is made for them

  i64 valuesLeft;
  i32 nestingLeft = 32;  // functions within functions; they may contain themselves
};

class PDFFunctionTrafo : public BVTrafo {
 public:
  PDFFunctionTrafo();
  PDFFunctionTrafo(const PDFFunctionTrafo&) = delete;
  PDFFunctionTrafo& operator=(const PDFFunctionTrafo&) = delete;
  ~PDFFunctionTrafo() override;

  i32 GetSrcDim() const override { return inputs_; }
  i32 GetDstDim(i32 srcDim) const override { return outputs_; }
  BVPtr<BVTrafo> CloneForThread() override;  // itself, unless it writes a trace

  // Pairs of lowest and highest value, one for each input or output. No range has dimension 0.
  const BVVector& GetDomain() const { return domain_; }
  const BVVector& GetRange() const { return range_; }
  BVVector GetRangeMin() const;
  BVVector GetRangeMax() const;
  // More values than there are pairs are error 7. Without a range everything is within it.
  BVVector ClipToDomain(const BVVector& in) const;
  BVVector ClipToRange(const BVVector& in) const;

  // Calculator functions write what each of their operators does to the stream, in the syntax of
  // the document.
  void SetTrace(BVPtr<BVStream> stream) { trace_ = static_cast<BVPtr<BVStream>&&>(stream); }
  virtual void SetDocument(BVPtr<PDFDoc> document);

  virtual void ReadFunction(const PDFObj& function, PDFFunctionLimits& limits);

 protected:
  i32 inputs_ = 0, outputs_ = 0;
  BVVector domain_, range_;
  BVPtr<PDFDoc> document_;
  BVPtr<BVStream> trace_;
};

// The transform of a function dictionary or stream; null for a type that there is not.
BVPtr<PDFFunctionTrafo> NewPDFFunctionTrafo(const PDFObj& function,
                                            BVPtr<BVStream> trace = nullptr);
// For a function within another one.
BVPtr<PDFFunctionTrafo> NewPDFFunctionTrafo(const PDFObj& function, PDFFunctionLimits& limits,
                                            BVPtr<BVStream> trace = nullptr);

// The functions of a shading: one that answers a colour, or one for each component.
class PDFShadingFunctions {
 public:
  PDFShadingFunctions(const PDFObj& functions, i32 components);
  BVVector Apply(const BVVector& in) const;
  // About how many numbers they hold, and so how long they take.
  i64 GetSize() const { return size_; }
  // Lent; null where there are several.
  PDFFunctionTrafo* GetSingle() const { return components_ == 0 ? functions_[0].Get() : nullptr; }

 private:
  void Add(const PDFObj& function);

  i32 components_;  // 0 for a single function
  i64 size_ = 0;
  BVArray<BVPtr<PDFFunctionTrafo>> functions_;
};
