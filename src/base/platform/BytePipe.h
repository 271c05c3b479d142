// Hands blocks of bytes to another thread, which uses them in their order while the caller makes
// the next ones. One thread at a time puts them in.
#pragma once

#include <functional>
#include <memory>

#include "base/core/Types.h"

class BVBytePipe {
 public:
  using Use = std::function<void(const u8* data, u64 size)>;

  explicit BVBytePipe(Use use);
  BVBytePipe(const BVBytePipe&) = delete;
  BVBytePipe& operator=(const BVBytePipe&) = delete;
  ~BVBytePipe();  // what still waits is dropped

  // Copies the block. Raises the error that using an earlier one has ended with.
  void Put(const u8* data, u64 size);
  // All blocks have been used then, the last ones on the calling thread if there were few.
  void Finish();

 private:
  struct State;

  void HandOver();
  void Stop();

  // Shared, as the thread may still be leaving.
  std::shared_ptr<State> state_;
};
