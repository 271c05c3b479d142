// Transform handles: making, chaining and asking them, and converting single colours.
#include "api/Frame.h"
#include "base/core/Numbers.h"
#include "color/cie/Spectra.h"
#include "color/curve/VectorLinearization.h"
#include "color/space/Colors.h"
#include "color/space/ColorTrafo.h"
#include "link/ColorException.h"
#include "link/ReplaceColorTrafo.h"
#include "math/trafo/TrafoList.h"

namespace {

// Sizes the two stack buffers in Apply. BVNewCustomTrafoRef refuses larger dimensions before it
// builds the object, so a callback that keeps to its declared dimensions stays inside them.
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
    // Must come before GetValues, which writes as many values into source as the vector has.
    if (in.GetDim() != srcDim_) BVRaise(BVError::ArgErr, "CallbackTrafo", __LINE__);
    // Zeroed, so that channels the callback leaves alone come out as 0.
    double source[kMaxCallbackChannels] = {}, result[kMaxCallbackChannels] = {};
    in.GetValues(source);
    // The host's answer doubles as the error code: 0 goes on, anything else is raised unchanged
    // and result is dropped.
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

// Without a callback the dimensions are ignored and both types must be known, as the built-in
// conversion is chosen by type alone.
BVTrafoRef BVNewCustomTrafoRef(int32_t srcDim, uint32_t dstDim, uint32_t srcType, uint32_t dstType,
                               BVTrafoCallback fn, void* user) {
  return MakeForHost([&]() -> BVTrafoRef {
    const bool srcKnown = BVColors::IsKnownType(srcType), dstKnown = BVColors::IsKnownType(dstType);
    if (!fn) {
      if (!srcKnown || !dstKnown) return nullptr;
      return NewTNRTrafo(BVNew<BVDefaultColorTrafo>(srcType, dstType));
    }
    // Dimension 0 asks for the channel count of a known type: kColorCMYK with 0 gives 4, with 5 it
    // stays 5. For an unknown type 0 stays 0.
    const i32 from = srcDim == 0 && srcKnown ? BVColors::GetChannelCount(srcType) : srcDim;
    const u32 to =
        dstDim == 0 && dstKnown ? static_cast<u32>(BVColors::GetChannelCount(dstType)) : dstDim;
    // A host's -1 for dstDim arrives as 4294967295 and fails the upper bound, so from alone needs
    // the test below 0. Passing the test also makes the later cast of to exact.
    if (from < 0 || from > kMaxCallbackChannels || to > kMaxCallbackChannels) {
      RecordError(BVError::DimMismatch, "CallbackTrafo", __LINE__);
      return nullptr;
    }
    return NewTNRTrafo(
        BVNew<BVCallbackTrafo>(from, static_cast<i32>(to), srcType, dstType, fn, user));
  });
}

BVTrafoRef BVNewExceptionTrafoRef(BVTrafoRef handle, uint32_t flags, double tolerancePercent,
                                  const char* rules) {
  return MakeForHost([&]() -> BVTrafoRef {
    const BVPtr<BVTrafo> trafo(GetTrafo(handle), false);
    if (!trafo) return nullptr;
    const BVPtr<BVColorException> exception =
        BVNew<BVColorException>(trafo->GetSrcType(), trafo->GetDstType(0));
    exception->SetFlags(flags);
    // Percent becomes a fraction: 5 is stored as 0.05.
    exception->SetTolerance(0.01 * tolerancePercent);
    exception->SetExceptionList(TextOf(rules));
    // One exception object serves twice: inside the second step, ahead of trafo, and as the last
    // step, behind it. What the second step leaves in it is thus there when the result of trafo
    // arrives; two separate objects, or another order, would break that link.
    return NewTNRTrafo(BVNew<BVTrafoList>(std::initializer_list<BVPtr<BVTrafo>>{
        BVNew<BVDefaultColorTrafo>(trafo->GetSrcType(), 0u), BVNew<BVSetRefVectorTrafo>(exception),
        trafo, exception}));
  });
}

BVTrafoRef BVConcatenateTrafos(BVTrafoRef t1, BVTrafoRef t2, BVTrafoRef t3, BVTrafoRef t4,
                               BVTrafoRef t5, BVTrafoRef t6) {
  return MakeForHost([&] {
    const BVPtr<BVTrafoList> list = BVNew<BVTrafoList>();
    // The order of the arguments is the order of the steps, t1 first.
    for (const BVTrafoRef handle : {t1, t2, t3, t4, t5, t6}) list->Append(GetTrafo(handle), false);
    return NewTNRTrafo(list);
  });
}

// Links and linearizations are the same kind of handle, so the three functions below end here.
// Free a handle once, through one of the four.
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

// The host provides GetSrcDim() numbers at in and room for GetDstDim(0) numbers at out.
int32_t BVDoTrafo(BVTrafoRef handle, const double* in, double* out) {
  return RunExport([&]() -> i32 {
    BVTrafo* trafo = GetTrafo(handle);
    if (!trafo || !in || !out) return RecordError(BVError::ArgErr, "Trafos", __LINE__);
    const BVVector result = trafo->Apply(BVVector(trafo->GetSrcDim(), trafo->GetSrcType(), in));
    // The host has sized out by the declared dimension. A result of 4 values where 3 were declared
    // would be written past its end, so it is refused while out is still untouched.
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
  // Stays 0 when the handle holds no transform or the question raises an error, so the host cannot
  // tell these cases from a true 0.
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
  // Asks with the same 0 as BVDoTrafo, so this is the number of values that function writes.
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
  // Tested before the general case, so that a spectrum stays an illuminant, set with 100, instead
  // of being reduced to an XYZ white.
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
  // A '2' anywhere decides first: "2" and an empty text choose the 2 degree table, "10" the other
  // one, and "5" is an error.
  const bool isUsual = value.IsEmpty() || value.FindChar('2') >= 0;
  if (!isUsual && value.Find("10") < 0) {
    return RecordError(BVError::ArgErr, "Trafos", __LINE__, "No such observer");
  }
  // White is as bright for the one as for the other.
  const double light = trafo.GetWhite()[1];
  trafo.SetObserver(isUsual ? GetObserver2Table() : GetObserver10Table());
  // The order counts: light is read from the old white, then the tables change, then the same
  // illuminant is set again with that brightness.
  trafo.SetIlluminant(trafo.GetIlluminant(), light);
  return 0;
}

// Reads the name of a colour type and its values; empty when one is missing.
BVVector ParseTrafoOptionColor(const BVString& text, i32& position) {
  // The type decides how many numbers follow. With no channels the loop is skipped and the vector
  // comes back with dimension 0, which AddReplacement reports as a missing colour.
  const u32 type = BVColors::GetTypeFromName(text.NextToken(position));
  BVVector color(BVColors::GetChannelCount(type), type);
  for (i32 i = 0; i < color.GetDim(); ++i) {
    const BVString number = text.NextToken(position);
    const char* end;
    ScanDouble(number.CStr(), &end);
    // The scan stopped where it began: the token is empty or does not start with a number.
    if (end == number.CStr()) return {};
    color[i] = number.ToDouble();
  }
  if (color.GetDim() > 0) BVColors::ClipColor(color);
  return color;
}

// Puts a replacing transform around what the handle holds, unless there is one.
BVReplaceColorTrafo& GetReplacingTrafo(BVTrafoRef handle) {
  // The host's handle stays the same while its content is exchanged, so later options find this
  // wrapper and add to it. The handle must already hold a transform; BVSetTrafoOption checks that.
  if (BVReplaceColorTrafo* trafo = GetTrafoAs<BVReplaceColorTrafo>(handle)) return *trafo;
  const BVPtr<BVReplaceColorTrafo> trafo = BVNew<BVReplaceColorTrafo>(GetTrafo(handle), false);
  FromHandle(handle)->SetTrafo(trafo);
  return *trafo;
}

// Expects four colours for a range or two for a single replacement, then up to two pairs of key
// and setting in either order. "Tolerance 2 Mode 3" gives mode 3 and tolerance 2; with no pairs
// they stay 0 and 1.
i32 AddReplacement(BVTrafoRef handle, bool isRange, const BVString& value) {
  i32 position = 0;
  BVVector colors[4];
  for (i32 i = 0; i < (isRange ? 4 : 2); ++i) {
    colors[i] = ParseTrafoOptionColor(value, position);
    if (colors[i].GetDim() == 0) {
      return RecordError(BVError::ArgErr, "Trafos", __LINE__, "A colour is missing");
    }
  }
  i32 code = 0;
  u32 mode = 0;
  double tolerance = 1;
  for (i32 i = 0; i < 2; ++i) {
    const BVString key = value.NextToken(position), setting = value.NextToken(position);
    if (key.CompareNoCase("Mode") == 0) {
      mode = static_cast<u32>(setting.ToInt());
    } else if (key.CompareNoCase("Tolerance") == 0) {
      tolerance = setting.ToDouble();
    } else if (!key.IsEmpty()) {
      // Recorded but not fatal: the replacement is still added with the values known so far, and
      // the host gets the error code.
      code = RecordError(BVError::ArgErr, "Trafos", __LINE__, "Neither Mode nor Tolerance");
    }
  }
  // The handle is first changed here, after the colours were read, so a missing colour leaves it
  // as it was.
  BVReplaceColorTrafo& trafo = GetReplacingTrafo(handle);
  if (isRange) {
    trafo.AddRange(colors[0], colors[1], colors[2], colors[3], mode, tolerance);
  } else {
    trafo.AddColor(colors[0], colors[1], mode, tolerance);
  }
  return code;
}

}  // namespace

int32_t BVSetTrafoOption(BVTrafoRef handle, const char* name, const char* value) {
  return RunExport([&]() -> i32 {
    const BVString option = TextOf(name);
    // An empty name counts as success even without a handle; so does an unknown name, but that one
    // needs a handle.
    if (option.IsEmpty()) return 0;
    if (!handle) return RecordError(BVError::ArgErr, "Trafos", __LINE__);
    const bool isWhite = option.CompareNoCase("WhiteBase") == 0;
    if (isWhite || option.CompareNoCase("Observer") == 0) {
      BVCIETrafo* trafo = GetTrafoAs<BVCIETrafo>(handle);
      if (!trafo) return RecordError(BVError::TrafoErr, "Trafos", __LINE__);
      return isWhite ? SetWhiteBase(*trafo, TextOf(value)) : SetObserver(*trafo, TextOf(value));
    }
    const bool isMode = option.CompareNoCase("ReplaceMode") == 0,
               isRange = option.CompareNoCase("ReplaceGradient") == 0;
    if (isMode || isRange || option.CompareNoCase("ReplaceSpot") == 0) {
      // GetReplacingTrafo would otherwise wrap a null transform.
      if (!GetTrafo(handle)) return RecordError(BVError::TrafoErr, "Trafos", __LINE__);
      const BVString text = TextOf(value);
      if (!isMode) return AddReplacement(handle, isRange, text);
      // An empty value switches to all modes. This adds the wrapper even if no colour has been
      // given yet.
      GetReplacingTrafo(handle).SetModes(text.IsEmpty() ? BVReplaceColorTrafo::kAllModes
                                                        : static_cast<u32>(text.ToInt()));
    }
    return 0;
  });
}

BVVectorDataSet* BVInitVectorDataSet(BVVectorDataSet* set, uint32_t colorType, BVVectorCallback fn,
                                     void* user) {
  // Fills memory that belongs to the host and allocates nothing; null is handed back as null.
  if (set) *set = {colorType, fn, user};
  return set;
}

BVTrafoRef BVNewBVLinearizationRef(void) {
  return MakeForHost([] { return NewTNRTrafo(BVNew<BVColorLinearization>(kColorCMYK)); });
}
