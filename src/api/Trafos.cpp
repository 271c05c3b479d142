// Transform handles: making, chaining and asking them, and converting single colours.
#include "api/Frame.h"
#include "color/cie/Spectra.h"
#include "color/curve/VectorLinearization.h"
#include "color/space/Colors.h"
#include "color/space/ColorTrafo.h"
#include "math/trafo/TrafoList.h"

namespace {

constexpr i32 kMaxCallbackChannels = 16;

// Calls the host for each colour.
class BVCallbackTrafo : public BVTrafo {
 public:
  BVCallbackTrafo(i32 srcDim, i32 dstDim, u32 srcType, u32 dstType, BVTrafoCallback callback,
                  void* user)
      : srcDim_(srcDim),
        dstDim_(dstDim),
        srcType_(srcType),
        dstType_(dstType),
        callback_(callback),
        user_(user) {
    SetParam(kSharedByThreads, 1);
  }

  i32 GetSrcDim() const override { return srcDim_; }
  i32 GetDstDim(i32) const override { return dstDim_; }
  u32 GetSrcType() const override { return srcType_; }
  u32 GetDstType(u32) const override { return dstType_; }

  BVVector Apply(const BVVector& in) override {
    if (in.GetDim() != srcDim_) BVRaise(BVError::ArgErr, "CallbackTrafo", __LINE__);
    double source[kMaxCallbackChannels] = {}, result[kMaxCallbackChannels] = {};
    in.GetValues(source);
    const i32 answer = callback_(source, result, user_);
    if (answer != 0) BVRaise(answer, "CallbackTrafo", __LINE__);
    return BVVector(dstDim_, dstType_, result);
  }

 private:
  i32 srcDim_, dstDim_;
  u32 srcType_, dstType_;
  BVTrafoCallback callback_;
  void* user_;
};

}  // namespace

BVTrafoRef BVNewBVTrafoRef(void) {
  return MakeForHost([] { return NewTNRTrafo(BVNew<BVTrafo>()); });
}

BVTrafoRef BVNewCustomTrafoRef(int32_t srcDim, uint32_t dstDim, uint32_t srcType, uint32_t dstType,
                               BVTrafoCallback fn, void* user) {
  return MakeForHost([&]() -> BVTrafoRef {
    const bool srcKnown = BVColors::IsKnownType(srcType), dstKnown = BVColors::IsKnownType(dstType);
    if (!fn) {
      if (!srcKnown || !dstKnown) return nullptr;
      return NewTNRTrafo(BVNew<BVDefaultColorTrafo>(srcType, dstType));
    }
    const i32 from = srcDim == 0 && srcKnown ? BVColors::GetChannelCount(srcType) : srcDim;
    const u32 to =
        dstDim == 0 && dstKnown ? static_cast<u32>(BVColors::GetChannelCount(dstType)) : dstDim;
    if (from < 0 || from > kMaxCallbackChannels || to > kMaxCallbackChannels) {
      RecordError(BVError::DimMismatch, "CallbackTrafo", __LINE__);
      return nullptr;
    }
    return NewTNRTrafo(
        BVNew<BVCallbackTrafo>(from, static_cast<i32>(to), srcType, dstType, fn, user));
  });
}

BVTrafoRef BVConcatenateTrafos(BVTrafoRef t1, BVTrafoRef t2, BVTrafoRef t3, BVTrafoRef t4,
                               BVTrafoRef t5, BVTrafoRef t6) {
  return MakeForHost([&] {
    const BVPtr<BVTrafoList> list = BVNew<BVTrafoList>();
    for (const BVTrafoRef handle : {t1, t2, t3, t4, t5, t6}) list->Append(GetTrafo(handle), false);
    return NewTNRTrafo(list);
  });
}

void BVFreeBVTrafoRef(BVTrafoRef trafo) {
  delete FromHandle(trafo);
}
void BVFreeBVLink16Ref(BVTrafoRef link) {
  BVFreeBVTrafoRef(link);
}
void BVFreeBVLink8Ref(BVTrafoRef link) {
  BVFreeBVTrafoRef(link);
}
void BVFreeBVLinearizationRef(BVTrafoRef linearization) {
  BVFreeBVTrafoRef(linearization);
}

int32_t BVDoTrafo(BVTrafoRef handle, const double* in, double* out) {
  return RunExport([&]() -> i32 {
    BVTrafo* trafo = GetTrafo(handle);
    if (!trafo || !in || !out) return RecordError(BVError::ArgErr, "Trafos", __LINE__);
    const BVVector result = trafo->Apply(BVVector(trafo->GetSrcDim(), trafo->GetSrcType(), in));
    if (result.GetDim() != trafo->GetDstDim(0)) {
      return RecordError(BVError::DimMismatch, "Trafos", __LINE__);
    }
    result.GetValues(out);
    return 0;
  });
}

namespace {

template <class Question>
uint32_t Ask(BVTrafoRef handle, Question question) {
  uint32_t answer = 0;
  RunExport([&] {
    if (const BVTrafo* trafo = GetTrafo(handle)) answer = static_cast<uint32_t>(question(*trafo));
  });
  return answer;
}

}  // namespace

uint32_t BVGetTrafoSrcDim(BVTrafoRef handle) {
  return Ask(handle, [](const BVTrafo& trafo) { return trafo.GetSrcDim(); });
}
uint32_t BVGetTrafoDstDim(BVTrafoRef handle) {
  return Ask(handle, [](const BVTrafo& trafo) { return trafo.GetDstDim(0); });
}
uint32_t BVGetTrafoSrcType(BVTrafoRef handle) {
  return Ask(handle, [](const BVTrafo& trafo) { return trafo.GetSrcType(); });
}
uint32_t BVGetTrafoDstType(BVTrafoRef handle) {
  return Ask(handle, [](const BVTrafo& trafo) { return trafo.GetDstType(0); });
}

namespace {

i32 SetWhiteBase(BVCIETrafo& trafo, const BVString& value) {
  if (value.IsEmpty()) {
    trafo.SetIlluminant(GetD50Spectrum());
    return 0;
  }
  const BVVector white = BVColors::ParseColor(FourCC("emis"), value);
  if (white.GetType() == FourCC("emis") && white.GetDim() > 0) {
    trafo.SetIlluminant(white, 100);
  } else if (BVColors::IsKnownType(white.GetType()) && white.GetDim() > 0) {
    trafo.SetWhite(ConvertColor(FourCC("XYZ "), white));
  } else {
    return RecordError(BVError::ArgErr, "Trafos", __LINE__, "No white or illuminant");
  }
  return 0;
}

i32 SetObserver(BVCIETrafo& trafo, const BVString& value) {
  if (value.IsEmpty() || value.FindChar('2') >= 0) {
    trafo.SetObserver(GetObserver2Table());
  } else if (value.Find("10") >= 0) {
    trafo.SetObserver(GetObserver10Table());
  } else {
    return RecordError(BVError::ArgErr, "Trafos", __LINE__, "No such observer");
  }
  return 0;
}

}  // namespace

int32_t BVSetTrafoOption(BVTrafoRef handle, const char* name, const char* value) {
  return RunExport([&]() -> i32 {
    const BVString option = TextOf(name);
    if (option.IsEmpty()) return 0;
    if (!handle) return RecordError(BVError::ArgErr, "Trafos", __LINE__);
    const bool isWhite = option.CompareNoCase("WhiteBase") == 0;
    if (isWhite || option.CompareNoCase("Observer") == 0) {
      BVCIETrafo* trafo = GetTrafoAs<BVCIETrafo>(handle);
      if (!trafo) return RecordError(BVError::TrafoErr, "Trafos", __LINE__);
      return isWhite ? SetWhiteBase(*trafo, TextOf(value)) : SetObserver(*trafo, TextOf(value));
    }
    for (const char* replacement : {"ReplaceMode", "ReplaceSpot", "ReplaceGradient"}) {
      if (option.CompareNoCase(replacement) == 0) {
        return RecordError(BVError::UndefProc, "Trafos", __LINE__,
                           "Replacing colours is not available in this build");
      }
    }
    return 0;
  });
}

BVVectorDataSet* BVInitVectorDataSet(BVVectorDataSet* set, uint32_t colorType, BVVectorCallback fn,
                                     void* user) {
  if (set) *set = {colorType, fn, user};
  return set;
}

BVTrafoRef BVNewBVLinearizationRef(void) {
  return MakeForHost([] { return NewTNRTrafo(BVNew<BVColorLinearization>(kColorCMYK)); });
}
