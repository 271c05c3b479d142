#include "api/Frame.h"

#include <cstring>
#include <exception>
#include <filesystem>
#include <new>

#include "base/core/JobMemory.h"

i32 GetCaughtCode() noexcept {
  try {
    throw;
  } catch (const BVError& error) {
    error.ReportFinally();
    return error.GetCode() ? error.GetCode() : i32{BVError::UnexpectedErr};
  } catch (const std::bad_alloc&) {
    return RecordError(BVError::MemFullErr, "Frame", __LINE__);
  } catch (const std::exception& error) {
    return RecordError(BVError::UnexpectedErr, "Frame", __LINE__, error.what());
  } catch (...) {
    return RecordError(BVError::UnexpectedErr, "Frame", __LINE__);
  }
}

i32 RecordError(i32 code, const char* source, i32 line, const char* text) noexcept {
  return BVError(code, text, source, line).GetCode();
}

BVString LastingPathOf(const char* path) {
  if (!path || !*path) return "";
  return std::filesystem::absolute(path).c_str();
}

i32 CopyToHost(const BVString& text, char* buffer, i32 size) noexcept {
  const i32 length = text.GetLength();
  if (size <= length) return RecordError(BVError::BufferTooSmall, "Frame", __LINE__);
  std::memcpy(buffer, text.CStr(), static_cast<u32>(length) + 1);
  return 0;
}

BVTrafoRef NewTNRTrafo(BVPtr<BVTrafo> trafo) {
  return trafo ? reinterpret_cast<BVTrafoRef>(new BVTNRTrafo(std::move(trafo))) : nullptr;
}

void BVCallBackProgress::SetProgress(double value) {
  BVProgressEx::SetProgress(value);
  if (!callback_) return;
  const BVJobMemory::Scope others(nullptr);  // it may run other jobs meanwhile
  const i32 answer = callback_(static_cast<i32>(value * 1000), 1000, user_);
  if (answer != 0) BVRaise(answer, "CallBackProgress", __LINE__);
}
