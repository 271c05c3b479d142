// Packs contents that were written anew. Most contents of pages are short: they wait in plain form
// until there is work for several cores, which pack them while the next ones are written. A
// document may be read and saved at any time meanwhile. The packed bytes are the same on any number
// of cores.
#pragma once

#include "base/io/Filter.h"
#include "base/platform/SideThread.h"
#include "pdf/object/Obj.h"

class PDFContentPacker {
 public:
  // One content while it is written. Long ones are packed at once, on a second thread.
  class Content : public BVStreamImplemented {
   public:
    explicit Content(bool pack) : isPacked_(pack) {}

    u64 Write(const void* buffer, u64 size) override;

   private:
    friend PDFContentPacker;
    static constexpr u64 kMostPlain = 1 << 18;

    void BeginLong();

    const bool isPacked_;
    BVPtr<BVBuffer> plain_ = BVNew<BVBuffer>();
    BVPtr<BVStream> packed_;  // of long data
    BVPtr<BVFilter> encoder_;
  };

  // So many bytes of packed contents stay in memory. The rest waits in one file.
  explicit PDFContentPacker(u64 mostHeld = 64 << 20) : mostHeld_(mostHeld) {}

  // The stream object takes over what was written, and says how it is packed.
  void Add(const PDFObj& stream, Content& content);
  // Packs all that waits.
  void Run();

 private:
  static constexpr u64 kMostTogether = 2 << 20;  // bytes in plain form

  struct Item {
    PDFObj stream;
    BVPtr<BVBuffer> plain, packed;
  };

  void Begin(bool beside);  // on other threads, or right now
  void Finish();
  void SetData(const PDFObj& stream, const BVPtr<BVStream>& data, u64 size);

  BVArray<Item> items_, begun_;  // those that wait, and those that are being packed
  u64 size_ = 0;                 // of the former
  const u64 mostHeld_;
  u64 held_ = 0;
  BVPtr<BVStream> file_;
  BVSideThread thread_;
};
