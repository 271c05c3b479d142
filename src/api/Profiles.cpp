// ICC profiles, transforms made from them, and colour spaces.
#include <cstring>

#include "api/Frame.h"
#include "base/io/Stream.h"
#include "color/space/Colors.h"
#include "color/space/ColorTrafo.h"
#include "color/space/InkColorSpace.h"
#include "device/profile/SaveProfile.h"
#include "icc/profile/ICCProfile.h"
#include "icc/profile/ProfileInks.h"
#include "icc/trafo/ConcatProfiles.h"
#include "math/trafo/TrafoList.h"

namespace {

constexpr const char* kSource = "Profiles";

// A handle is the address of the object under another type. Nothing is checked here, so the
// exported functions turn null away before they use the result.
BVICCProfile* FromHandle(BVICCProfileRef handle) {
  return reinterpret_cast<BVICCProfile*>(handle);
}

// A host that asks for both versions gets the older one.
u32 GetVersionFlag(u32 flags) {
  // Other bits are dropped, and flags with neither version give 0.
  if (flags & BVICCProfile::kVersion2) return BVICCProfile::kVersion2;
  return flags & BVICCProfile::kVersion4;
}

}  // namespace

BVICCProfileRef BVNewICCProfileRef(void) {
  return MakeForHost([] {
    const auto handle = reinterpret_cast<BVICCProfileRef>(new BVICCProfile);
    TraceCall("BVNewICCProfileRef", "--> %1", handle);
    return handle;
  });
}

// Null is allowed and does nothing beyond the trace.
void BVFreeICCProfileRef(BVICCProfileRef profile) {
  TraceCall("BVFreeICCProfileRef", "%1", profile);
  if (profile) FromHandle(profile)->Release();
}

int32_t BVReadProfile(BVICCProfileRef profile, BVFileSpecRef file) {
  if (!profile || !file) return RecordArgument(kSource, __LINE__);
  TraceCall("BVReadProfile", "%1 %2", profile, FromHandle(file));
  // RunExport gives the host its code: 0 when the lambda returns nothing, the lambda's own number
  // otherwise, and the code of an error raised inside.
  return RunExport([&] { FromHandle(profile)->ReadFile(*FromHandle(file)); });
}

// Only null pointers are refused here; a size of 0 goes on to the reader.
int32_t BVReadProfileFromMemory(BVICCProfileRef profile, const void* data, uint32_t size) {
  if (!profile || !data) return RecordArgument(kSource, __LINE__);
  TraceCall("BVReadProfileFromMemory", "%1 ... %2", profile, size);
  return RunExport([&] {
    BVBuffer buffer(data, size);
    FromHandle(profile)->Read(&buffer);
  });
}

int32_t BVWriteProfile(BVICCProfileRef handle, BVFileSpecRef fileHandle, uint32_t flags) {
  if (!handle || !fileHandle) return RecordArgument(kSource, __LINE__);
  TraceCall("BVWriteProfile", "%1 %2 %3", handle, FromHandle(fileHandle), flags);
  return RunExport(
      [&] { SaveProfile(*FromHandle(handle), *FromHandle(fileHandle), GetVersionFlag(flags)); });
}

// Made for two calls: one without a buffer to learn the size, one with a buffer to get the bytes.
// Each of them writes the whole profile anew into memory, so the profile should not change in
// between. With neither buffer nor size there is nothing to do, and that is no error.
int32_t BVWriteProfileToMemory(BVICCProfileRef profile, void* buffer, uint32_t capacity,
                               uint32_t* size) {
  TraceCall("BVWriteProfileToMemory", "%1 ... %2 ...", profile, capacity);
  if (!profile) return RecordArgument(kSource, __LINE__);
  if (!buffer && !size) return 0;
  return RunExport([&]() -> i32 {
    BVBuffer bytes;
    FromHandle(profile)->Write(&bytes);
    // The size is told in 32 bits; a larger one would be cut off by the cast below.
    if (bytes.GetSize() > UINT32_MAX) {
      return RecordError(BVError::OutOfRange, kSource, __LINE__);
    }
    // Told before the capacity is checked, so that a host with too small a buffer learns what it
    // needs. For a profile of 5000 bytes and a capacity of 4096, size becomes 5000, the result is
    // BufferTooSmall, and the buffer stays as it was.
    if (size) *size = static_cast<uint32_t>(bytes.GetSize());
    if (!buffer) return 0;
    if (capacity < bytes.GetSize()) {
      return RecordError(BVError::BufferTooSmall, kSource, __LINE__);
    }
    std::memcpy(buffer, bytes.GetData(), bytes.GetSize());
    return 0;
  });
}

namespace {

// "ChannelInfo3" and "DstChannelInfo3"; false for other names.
bool ParseChannelOption(const BVString& name, i32& channel, bool& isOutput) {
  // Find has to give 0, so the name must begin with the word, in the same case. The longer word is
  // tried first; 14 and 11 are the lengths of the two words, and what follows is the channel.
  // "DstChannelInfo3" gives channel 3 of the output, and "ChannelInfo" without a number gives
  // channel 0.
  isOutput = name.Find("DstChannelInfo") == 0;
  if (!isOutput && name.Find("ChannelInfo") != 0) return false;
  channel = name.Mid(isOutput ? 14 : 11).ToInt();
  return true;
}

}  // namespace

// Answers with name, type and values of an ink, such as "Orange,Lab,65.00 50.00 70.00". An empty
// option name is a success that leaves the buffer alone, even without a profile.
int32_t BVGetProfileOption(BVICCProfileRef handle, const char* name, char* buffer, int32_t size) {
  TraceCall("BVGetProfileOption", "%1 %2 ... %3", handle, name, size);
  if (!name || !*name) return 0;
  if (!handle) return RecordArgument(kSource, __LINE__);
  return RunExport([&]() -> i32 {
    const BVICCProfile& profile = *FromHandle(handle);
    i32 channel;
    bool isOutput;
    if (!ParseChannelOption(name, channel, isOutput)) return RecordArgument(kSource, __LINE__);
    BVString text = GetProfileInkName(profile, channel, isOutput, 1);
    // A channel without a name is one that the profile does not have.
    if (text.IsEmpty()) return RecordArgument(kSource, __LINE__);
    const BVVector color = GetProfileInkColor(profile, channel, isOutput);
    // Without a known colour type the whole answer is empty, the name included.
    if (BVColors::IsKnownType(color.GetType())) {
      text += "," + BVColors::GetTypeName(color.GetType()) + "," + BVColors::ColorToString(color);
    } else {
      text = BVString();
    }
    // Comes after the checks, so a host can ask without a buffer whether the channel exists.
    if (!buffer || size <= 0) return 0;
    // The text needs one byte more than its length. The 28 characters of "Orange,Lab,65.00 50.00
    // 70.00" fit into 29 bytes; with 28 the buffer is not cleared and CopyToHost reports the
    // error.
    if (text.GetLength() < size) std::memset(buffer, 0, static_cast<u32>(size));
    return CopyToHost(text, buffer, size);
  });
}

// Takes what BVGetProfileOption gives. Fields that are missing or empty leave their part of the
// ink unchanged, so "Cyan" sets the name and keeps the colour.
int32_t BVSetProfileOption(BVICCProfileRef handle, const char* name, const char* value) {
  TraceCall("BVSetProfileOption", "%1 %2 %3", handle, name, value);
  if (!name || !*name) return 0;
  if (!handle) return RecordArgument(kSource, __LINE__);
  return RunExport([&]() -> i32 {
    BVICCProfile& profile = *FromHandle(handle);
    i32 channel;
    bool isOutput;
    if (!ParseChannelOption(name, channel, isOutput)) return RecordArgument(kSource, __LINE__);
    // Semicolons and commas both separate fields, so the numbers of a colour are separated by
    // blanks: "Orange;Lab;65 50 70" gives three fields.
    const BVArray<BVString> fields = TextOf(value).ReplaceChar(';', ',').SplitAt(',');
    const auto getField = [&fields](i32 i) {
      return i < fields.GetCount() ? fields.GetAt(i) : BVString();
    };
    const BVString type = getField(1).TrimChars(), numbers = getField(2).TrimChars();
    BVVector color;
    // The colour is parsed before anything is set. If it is wrong, as in "Bad,Lab,1 2", the error
    // leaves this function while the profile still has its old name.
    if (!type.IsEmpty() && !numbers.IsEmpty()) {
      color = BVColors::ParseColor(type.Mid(0, 4).ToSignature(), numbers, true);
    }
    if (!getField(0).IsEmpty()) SetProfileInkName(profile, channel, getField(0), isOutput);
    // No dimensions means that no colour was given.
    if (color.GetDim() > 0) SetProfileInkColor(profile, channel, color, isOutput);
    return 0;
  });
}

// Any direction but 0 asks for the forward transform. The result is null after a failure;
// otherwise it belongs to the host, which frees it with BVFreeBVTrafoRef.
int32_t BVGetICCProfileTrafo(BVTrafoRef* out, BVICCProfileRef profile, uint32_t direction,
                             uint32_t intent) {
  TraceCall("BVGetICCProfileTrafo", "%1 %2 %3 %4", out, profile, direction, intent);
  if (!out || !profile) return RecordArgument(kSource, __LINE__);
  *out = nullptr;
  return RunExport([&] {
    const i32 code = static_cast<i32>(intent);
    *out = NewTNRTrafo(direction ? FromHandle(profile)->GetForwardTrafo(code)
                                 : FromHandle(profile)->GetInverseTrafo(code));
  });
}

int32_t BVConcatICCProfileRefs(BVTrafoRef* out, uint32_t count, const BVICCProfileRef* profiles,
                               const uint32_t* intents) {
  // TraceList goes through whole arrays, so the texts are made only while calls are traced.
  if (BVDebug::IsEnabled(BVDebug::kCalls)) {
    TraceCall("BVConcatICCProfileRefs", "%1 %2 %3 %4", out, count, TraceList(count, profiles),
              TraceList(count, intents));
  }
  if (!out) return RecordArgument(kSource, __LINE__);
  *out = nullptr;
  return RunExport([&] {
    const BVPtr<BVTrafoList> list = BVNew<BVTrafoList>();
    // The count is widened to 64 bits first, so that a number above the signed 32-bit range
    // reaches the check as it is and not as a negative one. The array of handles can be read as an
    // array of pointers because each handle is a pointer to a profile.
    ConcatProfiles(*list, CheckedIntCast(i64{count}),
                   reinterpret_cast<const BVICCProfile* const*>(profiles), intents);
    *out = NewTNRTrafo(list);
  });
}

// Types of 0 leave both ends of the chain as the profiles make them.
int32_t BVConcatICCProfiles(BVTrafoRef* out, uint32_t count, const BVFileSpecRef* files,
                            const uint32_t* intents) {
  return BVConcatICCProfilesEx(out, 0, 0, count, files, intents);
}

namespace {

// Colorimetric types convert into each other; a device has only its own.
i32 EndWithType(BVTrafoList& list, u32 type) {
  // The type that comes out when the chain is given its own source type.
  const u32 current = list.GetDstType(list.GetSrcType());
  // 0 means that the host takes what comes.
  if (type == 0 || type == current) return 0;
  // Lab can be turned into XYZ, but CMYK into Lab would need a profile, and is refused.
  if (!BVColors::IsCIEType(type) || !BVColors::IsCIEType(current)) {
    return RecordError(BVError::WrongDataType, kSource, __LINE__);
  }
  list.Append(BVNew<BVDefaultColorTrafo>(0, type));
  return 0;
}

}  // namespace

int32_t BVConcatICCProfilesEx(BVTrafoRef* out, uint32_t srcType, uint32_t dstType, uint32_t count,
                              const BVFileSpecRef* files, const uint32_t* intents) {
  if (BVDebug::IsEnabled(BVDebug::kCalls)) {
    TraceCall("BVConcatICCProfilesEx", "%1 %2 %3 %4", out, count,
              TraceList(count, reinterpret_cast<const BVFileSpec* const*>(files)),
              TraceList(count, intents));
  }
  if (!out) return RecordArgument(kSource, __LINE__);
  *out = nullptr;
  return RunExport([&]() -> i32 {
    const BVPtr<BVTrafoList> list = BVNew<BVTrafoList>();
    // Goes in before the profiles, because transforms run in the order in which they are appended.
    if (srcType) list->Append(BVNew<BVDefaultColorTrafo>(srcType, srcType));
    ConcatProfileFiles(*list, CheckedIntCast(i64{count}),
                       reinterpret_cast<const BVFileSpec* const*>(files), intents);
    const i32 code = EndWithType(*list, dstType);
    // After an error the result stays null, and the list goes away with its pointer.
    if (code == 0) *out = NewTNRTrafo(list);
    return code;
  });
}

// Colour spaces

namespace {

// The signature of the type, then the channel names with blanks between them. A name that contains
// a blank is quoted to keep it in one piece: 5CLR Cyan "Warm Red".
BVString SpaceToText(const BVInkColorSpace& space) {
  BVString text = BVString().FromSignature(space.GetColorType());
  for (const BVString& name : space.GetChannelNames()) {
    text += " " + (name.FindChar(' ') >= 0 ? name.Quote() : name);
  }
  return text;
}

// The channels are removed before the text is understood, so a text without a word fails and
// leaves the space without channels.
void SpaceFromText(BVInkColorSpace& space, const BVString& text) {
  const BVArray<BVString> words = text.Split(" ");
  space.RemoveAllChannels();
  const u32 type = words.GetAt(0).ToSignature();  // error 7 without a word
  space.SetColorType(type);
  for (i32 i = 1; i < words.GetCount(); ++i) space.AddChannel(words.GetAt(i));
}

}  // namespace

BVColorSpaceRef BVNewColorSpaceRef(void) {
  return MakeForHost([] { return reinterpret_cast<BVColorSpaceRef>(new BVInkColorSpace); });
}

// The space has this one owner, so it is deleted outright; null does nothing.
void BVFreeColorSpaceRef(BVColorSpaceRef space) {
  delete FromHandle(space);
}

int32_t BVColorSpaceSetType(BVColorSpaceRef space, uint32_t colorType) {
  if (!space) return RecordArgument(kSource, __LINE__);
  return RunExport([&] {
    FromHandle(space)->SetColorType(colorType);
    // Types of the N-colour kind say how many channels there are, not what they are called. 5CLR
    // therefore adds five channels with empty names, to be named with BVColorSpaceSetChannelName.
    // Other types end here.
    if (!BVColors::IsNColorType(colorType)) return;
    for (i32 i = 0; i < BVColors::GetChannelCount(colorType); ++i) {
      FromHandle(space)->AddChannel(BVString());
    }
  });
}

// The result is the type itself, so 0 has to stand for failure. A missing space is only recorded
// in the first step, which is why the lambda tests it again before using it.
uint32_t BVColorSpaceGetType(BVColorSpaceRef space) {
  uint32_t type = 0;
  if (!space) RecordArgument(kSource, __LINE__);
  RunExport([&] {
    if (space) type = FromHandle(space)->GetColorType();
  });
  return type;
}

// A missing space is recorded as an error by the call below and gives 0 channels.
int32_t BVColorSpaceGetDim(BVColorSpaceRef space) {
  const uint32_t type = BVColorSpaceGetType(space);
  return type ? BVColors::GetChannelCount(type) : 0;
}

int32_t BVColorSpaceSetChannelName(BVColorSpaceRef space, uint32_t index, const char* name) {
  if (!space) return RecordArgument(kSource, __LINE__);
  return RunExport(
      [&] { FromHandle(space)->SetChannelName(CheckedIntCast(i64{index}), TextOf(name)); });
}

// Success is told by the pointer: the host gets its own buffer back, or null for a missing
// argument, a wrong index or a buffer that is too small. The code itself is not returned.
char* BVColorSpaceGetChannelName(BVColorSpaceRef space, uint32_t index, char* buffer,
                                 int32_t size) {
  if (!space || !buffer) {
    RecordArgument(kSource, __LINE__);
    return nullptr;
  }
  const i32 code = RunExport([&] {
    return CopyToHost(FromHandle(space)->GetChannelName(CheckedIntCast(i64{index})), buffer, size);
  });
  return code == 0 ? buffer : nullptr;
}

int32_t BVColorSpaceSetString(BVColorSpaceRef space, const char* text) {
  if (!space || !text) return RecordArgument(kSource, __LINE__);
  return RunExport([&] { SpaceFromText(*FromHandle(space), text); });
}

int32_t BVColorSpaceGetString(BVColorSpaceRef space, char* buffer, int32_t size) {
  if (!space || !buffer) return RecordArgument(kSource, __LINE__);
  return RunExport([&] { return CopyToHost(SpaceToText(*FromHandle(space)), buffer, size); });
}

// The profile is not kept; only a missing space is an error.
int32_t BVColorSpaceSetICCProfile(BVColorSpaceRef space, BVICCProfileRef) {
  return space ? 0 : RecordArgument(kSource, __LINE__);
}

BVICCProfileRef BVColorSpaceGetICCProfile(BVColorSpaceRef space) {
  if (!space) RecordArgument(kSource, __LINE__);
  return nullptr;
}
