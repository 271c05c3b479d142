/*
 * Offers the C functions of the library as methods of one object, which calls them through a table
 * of pointers. The table starts with the functions linked into this process; Load fills it from a
 * library file, and Unload returns to the start. One object lives as long as the process, others
 * are made by BVNewTintoraPlugin and ended with Release. Nothing here locks, so a library must not
 * be changed while another thread is calling through the same object.
 */
#include "api/TintoraPluginImpl.h"

#include <memory>
#include <tuple>

#include "base/core/Error.h"
#include "base/platform/Library.h"

// Every function of the facade, with the number of its arguments, and 1 where a missing function is
// an error rather than a silent 0. Table, look-up and operations are made from this list.
#define TINTORA_PLUGIN_FUNCTIONS(X)   \
  X(NewBVProfilerRef, 0, 0)           \
  X(FreeBVProfilerRef, 1, 0)          \
  X(SetProfilerData, 4, 1)            \
  X(SetProfilerTrafo, 2, 1)           \
  X(SaveProfile, 4, 1)                \
  X(CalcProfile, 4, 1)                \
  X(SetProfilerOption, 3, 1)          \
  X(GetProfilerOption, 3, 1)          \
  X(SetOptionProfile, 3, 1)           \
  X(ImportProfilerOptions, 2, 1)      \
  X(ExportProfilerOptions, 2, 1)      \
  X(GetProfilerSeparation, 1, 0)      \
  X(LinkProfiles2Trafo, 5, 1)         \
  X(LinkProfiles, 8, 1)               \
  X(LinkProfilesEx, 11, 1)            \
  X(InitVectorDataSet, 4, 0)          \
  X(TintoraSetOption, 2, 1)           \
  X(GetICCProfileTrafo, 4, 1)         \
  X(ConcatICCProfiles, 4, 1)          \
  X(ConcatICCProfileRefs, 4, 1)       \
  X(ConcatICCProfilesEx, 6, 1)        \
  X(NewFileSpecRef, 0, 0)             \
  X(FreeFileSpecRef, 1, 0)            \
  X(Name2FileSpec, 2, 0)              \
  X(FileSpec2Name, 3, 0)              \
  X(FileSpec2FullName, 3, 0)          \
  X(FSSpec2FileSpec, 2, 0)            \
  X(NewICCProfileRef, 0, 0)           \
  X(FreeICCProfileRef, 1, 0)          \
  X(ReadProfile, 2, 1)                \
  X(WriteProfile, 3, 1)               \
  X(WriteProfileToMemory, 4, 1)       \
  X(ReadProfileFromMemory, 3, 1)      \
  X(NewBVLinearizationRef, 0, 0)      \
  X(FreeBVLinearizationRef, 1, 0)     \
  X(CalcLinearization, 5, 1)          \
  X(CalcReferenceLinearization, 7, 1) \
  X(CalcGrayBalance, 4, 1)            \
  X(AdjustGrayBalance, 4, 1)          \
  X(LimitSlope, 3, 1)                 \
  X(NewBVLink8Ref, 0, 0)              \
  X(FreeBVLink8Ref, 1, 0)             \
  X(ColorTrafo2Link8, 3, 0)           \
  X(Link8Match, 8, 1)                 \
  X(Link8MatchPlanes, 8, 1)           \
  X(SaveLink8, 2, 1)                  \
  X(LoadLink8, 2, 1)                  \
  X(SaveLink8ToMemory, 4, 1)          \
  X(LoadLink8FromMemory, 3, 1)        \
  X(NewBVLink16Ref, 0, 0)             \
  X(FreeBVLink16Ref, 1, 0)            \
  X(ColorTrafo2Link16, 3, 1)          \
  X(Link16Match, 8, 1)                \
  X(Link16MatchPlanes, 8, 1)          \
  X(SaveLink16, 2, 1)                 \
  X(LoadLink16, 2, 1)                 \
  X(SaveLink16ToMemory, 4, 1)         \
  X(LoadLink16FromMemory, 3, 1)       \
  X(NewBVMCLink8Ref, 0, 0)            \
  X(DLProfiles2MCLink8, 4, 1)         \
  X(DLTrafos2MCLink8, 4, 1)           \
  X(NewBVMCLink16Ref, 0, 0)           \
  X(DLProfiles2MCLink16, 4, 1)        \
  X(DLTrafos2MCLink16, 4, 1)          \
  X(NewMixProfilerRef, 0, 0)          \
  X(SetMixProfilerProfile, 2, 1)      \
  X(NewBVTrafoRef, 0, 0)              \
  X(NewCustomTrafoRef, 6, 0)          \
  X(FreeBVTrafoRef, 1, 0)             \
  X(ConcatenateTrafos, 6, 0)          \
  X(GetTrafoSrcDim, 1, 0)             \
  X(GetTrafoDstDim, 1, 0)             \
  X(GetTrafoSrcType, 1, 0)            \
  X(GetTrafoDstType, 1, 0)            \
  X(DoTrafo, 3, 1)                    \
  X(NewExceptionTrafoRef, 4, 0)       \
  X(SetTrafoOption, 3, 0)             \
  X(GetProfileOption, 4, 0)           \
  X(SetProfileOption, 3, 0)           \
  X(NewBVCorrectionRef, 0, 0)         \
  X(FreeBVCorrectionRef, 1, 0)        \
  X(CorrectionSetData, 4, 1)          \
  X(CorrectionGetDataInfo, 6, 1)      \
  X(CorrectionGetDataSample, 6, 1)    \
  X(CorrectionReadData, 2, 1)         \
  X(CorrectionWriteData, 2, 1)        \
  X(DoCorrection, 5, 1)               \
  X(NewMemory, 1, 0)                  \
  X(FreeMemory, 1, 0)                 \
  X(CorrectionWriteToMemory, 2, 0)    \
  X(TintoraGetInfo, 3, 1)

namespace {

// A name of older libraries.
constexpr std::nullptr_t BVFSSpec2FileSpec = nullptr;

// Takes the type of a method apart, so that the list needs no types: from a method it makes the
// type of a plain function with the same result and arguments. Anything but a method of
// TintoraPlugin finds no definition and does not compile.
template <class Operation>
struct Signature;
template <class R, class... A>
struct Signature<R (TintoraPlugin::*)(A...)> {
  using Result = R;
  using Function = R (*)(A...);
  using Arguments = std::tuple<A...>;
};

// Entry by entry, null where the bound library lacks the function.
struct Functions {
#define X(name, count, isError) Signature<decltype(&TintoraPlugin::name)>::Function name;
  TINTORA_PLUGIN_FUNCTIONS(X)
#undef X
};

// The same list makes the fields and these values, so their order agrees. A function whose type
// differs from that of its method does not compile here. FSSpec2FileSpec gets null from the
// constant above, and calling it gives an empty result.
constexpr Functions kOwnFunctions = {
#define X(name, count, isError) BV##name,
    TINTORA_PLUGIN_FUNCTIONS(X)
#undef X
};

// The types are deduced from the function alone; type_identity keeps the arguments out of it, so
// that they are converted as in an ordinary call.
template <bool kIsError, class R, class... A>
R Call(R (*function)(A...), std::type_identity_t<A>... arguments) {
  if (function) return function(arguments...);
  // Decided at compile time, because only functions that return a number can return an error code.
  // R() also serves functions without a result, so those need a 0 in the list.
  if constexpr (kIsError) {
    return BVError(BVError::UndefProc, nullptr, "TintoraPlugin", __LINE__).GetCode();
  } else {
    return R();
  }
}

// A library has to go through its own Delete, not through the delete that unique_ptr would use.
struct DeleteLibrary {
  void operator()(BVLibrary* library) const { library->Delete(); }
};

class TintoraPluginImpl final : public TintoraPlugin {
 public:
  void Load(const char* path) override {
    // The new library comes before the old one goes, so that loading a file twice keeps it.
    BVLibrary* library = BVLibrary::Create(BVFileSpec(path));
    // Raised before anything has changed, so after a failure the object still works with what it
    // had.
    if (!library) BVRaise(BVError::LibraryNLoadErr, "TintoraPlugin", __LINE__);
    library_.reset(library);
// Exported names carry the prefix: DoTrafo is looked up as "BVDoTrafo". Every entry is
// overwritten, with null if need be, so functions of the process and of the library do not mix.
#define X(name, count, isError) Find(functions_.name, "BV" #name);
    TINTORA_PLUGIN_FUNCTIONS(X)
#undef X
  }
  // Null asks whether a library is loaded at all. Other names go to the library as they are, so
  // they need the BV prefix. Without a loaded library the answer is false, although the functions
  // of the process can be called.
  bool HasFunction(const char* name) override {
    return library_ && (!name || library_->GetFunction(name));
  }
  // With a library loaded the object deletes itself and must not be used afterwards. Without one,
  // nothing happens.
  void Release() override {
    if (library_) delete this;
  }
  void Unload() override {
    library_.reset();
    // The old entries point into the library that was just let go.
    functions_ = kOwnFunctions;
  }
  void Reload() override {
    if (!library_) return;
    // Copied first, because the library that knows the path is gone after Unload.
    const BVString path = library_->GetFileSpec().GetPath();
    // Unlike in Load, the old library goes first; otherwise the file would stay loaded and not be
    // read anew. If loading then fails, the error goes to the caller and the object is left with
    // the functions of the process.
    Unload();
    Load(path.CStr());
  }

// The type of one argument of a method, counted from 0: P(DoTrafo, 1) is the type of its second.
#define P(name, index) \
  std::tuple_element_t<index, Signature<decltype(&TintoraPlugin::name)>::Arguments>
// One pair for each number of arguments in the list, picked by pasting the count to the name. A
// function with 9 or 10 arguments would need a new pair. The values begin with a comma, so that a
// function without arguments leaves none behind in the call.
#define PARAMETERS_0(f)
#define VALUES_0
#define PARAMETERS_1(f) P(f, 0) a0
#define VALUES_1 , a0
#define PARAMETERS_2(f) P(f, 0) a0, P(f, 1) a1
#define VALUES_2 , a0, a1
#define PARAMETERS_3(f) P(f, 0) a0, P(f, 1) a1, P(f, 2) a2
#define VALUES_3 , a0, a1, a2
#define PARAMETERS_4(f) P(f, 0) a0, P(f, 1) a1, P(f, 2) a2, P(f, 3) a3
#define VALUES_4 , a0, a1, a2, a3
#define PARAMETERS_5(f) P(f, 0) a0, P(f, 1) a1, P(f, 2) a2, P(f, 3) a3, P(f, 4) a4
#define VALUES_5 , a0, a1, a2, a3, a4
#define PARAMETERS_6(f) P(f, 0) a0, P(f, 1) a1, P(f, 2) a2, P(f, 3) a3, P(f, 4) a4, P(f, 5) a5
#define VALUES_6 , a0, a1, a2, a3, a4, a5
#define PARAMETERS_7(f) \
  P(f, 0) a0, P(f, 1) a1, P(f, 2) a2, P(f, 3) a3, P(f, 4) a4, P(f, 5) a5, P(f, 6) a6
#define VALUES_7 , a0, a1, a2, a3, a4, a5, a6
#define PARAMETERS_8(f) \
  P(f, 0) a0, P(f, 1) a1, P(f, 2) a2, P(f, 3) a3, P(f, 4) a4, P(f, 5) a5, P(f, 6) a6, P(f, 7) a7
#define VALUES_8 , a0, a1, a2, a3, a4, a5, a6, a7
#define PARAMETERS_11(f)                                                                  \
  P(f, 0)                                                                                 \
  a0, P(f, 1) a1, P(f, 2) a2, P(f, 3) a3, P(f, 4) a4, P(f, 5) a5, P(f, 6) a6, P(f, 7) a7, \
      P(f, 8) a8, P(f, 9) a9, P(f, 10) a10
#define VALUES_11 , a0, a1, a2, a3, a4, a5, a6, a7, a8, a9, a10
// Makes the methods. X(DoTrafo, 3, 1) becomes a method with a0 to a2 that returns
// Call<1>(functions_.DoTrafo, a0, a1, a2). Because of override, a method that does not match the
// interface fails to compile.
#define X(name, count, isError)                                                               \
  Signature<decltype(&TintoraPlugin::name)>::Result name(PARAMETERS_##count(name)) override { \
    return Call<isError>(functions_.name VALUES_##count);                                     \
  }
  TINTORA_PLUGIN_FUNCTIONS(X)
#undef X

 private:
  // A library gives addresses without types, so the cast takes the signature on trust: a loaded
  // library has to declare its functions just as this one does.
  template <class Function>
  void Find(Function& entry, const char* name) {
    entry = reinterpret_cast<Function>(library_->GetFunction(name));
  }

  std::unique_ptr<BVLibrary, DeleteLibrary> library_;
  Functions functions_ = kOwnFunctions;
};

// Without a destructor at exit: other threads may still call through it.
union InProcess {
  // The members of a union are not destroyed on their own, and the empty destructor leaves the
  // plugin alone.
  constexpr InProcess() : plugin() {}
  ~InProcess() {}
  TintoraPluginImpl plugin;
};
// Initialized at compile time, so the plugin can already be used while other globals are being
// constructed.
constinit InProcess inProcess;

}  // namespace

constinit TintoraPlugin* const gTintoraPlugin = &inProcess.plugin;

// Gives a plugin with its library loaded, to be ended with Release. Any failure gives null and no
// reason; the unique_ptr then deletes the object, and is released only after loading has worked.
TintoraPlugin* BVNewTintoraPlugin(const char* path) {
  try {
    auto plugin = std::make_unique<TintoraPluginImpl>();
    plugin->Load(path);
    return plugin.release();
  } catch (...) {
    return nullptr;
  }
}
