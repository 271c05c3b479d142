// Unpacks and parses what the next pages draw on another thread, while the pages before them are
// converted. An odd content is left to its own turn, so that its errors come where they belong.
#pragma once

#include <memory>

#include "base/platform/SideThread.h"
#include "pdf/content/ParsedContent.h"

class PDFContentsAhead {
 public:
  // The pages in the order in which they have their turns.
  explicit PDFContentsAhead(const BVArray<PDFObj>& pages);
  PDFContentsAhead(const PDFContentsAhead&) = delete;
  PDFContentsAhead& operator=(const PDFContentsAhead&) = delete;
  ~PDFContentsAhead();

  // What these streams of a page hold, or null when that was not read ahead.
  BVPtr<BVStream> Take(i32 page, const BVArray<PDFObj>& streams);

 private:
  struct Content;
  struct Group;

  void GoOn(i32 page);

  const BVArray<PDFObj> pages_;
  std::shared_ptr<Group> ready_, next_;
  BVSideThread thread_;  // reads the next ones
};
