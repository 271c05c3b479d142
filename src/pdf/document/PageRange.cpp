#include "pdf/document/PageRange.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "base/core/Error.h"
#include "math/formula/Evaluate.h"

namespace {

constexpr char kSource[] = "PDFTools";

bool IsNumber(const BVString& text) {
  for (i32 i = 0; i < text.GetLength(); ++i) {
    if (text.GetAt(i) < '0' || text.GetAt(i) > '9') return false;
  }
  return !text.IsEmpty();
}

BVString ReplaceWords(const BVString& item, i32 pageCount) {
  const BVString last = BVString().FromInt(pageCount), middle = BVString().FromInt(pageCount / 2);
  return item.Replace("first", "1")
      .Replace("last", last)
      .Replace("end", last)
      .Replace("mid", middle);
}

// Puts the results of formulas in brackets in their place. False when one has no end or no result.
bool ReplaceFormulas(BVString& item) {
  for (i32 start = item.FindChar('['); start >= 0; start = item.FindChar('[')) {
    const i32 end = item.FindChar(']', start);
    if (end < 0) return false;
    const double value = BVEvaluateDouble().Evaluate(item.Mid(start + 1, end - start - 1)) + 0.5;
    if (!(std::fabs(value) < 1e9)) return false;
    item = item.Mid(0, start) + BVString().FromInt(static_cast<i32>(value)) + item.Mid(end + 1);
  }
  return true;
}

}  // namespace

bool PDFPageRange::AddSpan(const BVString& item, bool isComputed) const {
  const i32 dash = item.FindChar('-');
  const BVString first = dash < 0 ? item : item.Mid(0, dash).TrimChars(" ");
  const BVString last = dash < 0 ? item : item.Mid(dash + 1).TrimChars(" ");
  if (!IsNumber(first) || !IsNumber(last)) return false;
  const Span span = {first.ToInt(), last.ToInt()};
  // "9-last" is right for any document, and lists nothing in a short one.
  if (span.last < span.first) return isComputed;
  spans_.Add(span);
  return true;
}

void PDFPageRange::Read(i32 pageCount) const {
  if (readCount_ == pageCount) return;
  spans_.RemoveAll();
  isValid_ = true;
  for (i32 position = 0; isValid_;) {
    const BVString written = text_.NextToken(position, false, ",;").TrimChars(" ").ToLower();
    if (written.IsEmpty()) {
      // A typing error such as "1,,3" must not delete page 3.
      isValid_ = text_.Mid(position).TrimChars(" ,;").IsEmpty();
      break;
    }
    BVString item = ReplaceWords(written, pageCount);
    isValid_ = ReplaceFormulas(item) && AddSpan(item, !(item == written));
  }
  JoinSpans();
  readCount_ = pageCount;
}

// Puts them in order, so that a page is soon found among thousands.
void PDFPageRange::JoinSpans() const {
  std::vector<Span> all(spans_.begin(), spans_.end());
  std::sort(all.begin(), all.end(), [](const Span& a, const Span& b) { return a.first < b.first; });
  spans_.RemoveAll();
  for (const Span& span : all) {
    if (!spans_.IsEmpty() && span.first <= spans_.Last().last) {
      spans_.Last().last = std::max(spans_.Last().last, span.last);
    } else {
      spans_.Add(span);
    }
  }
}

bool PDFPageRange::Matches(i32 page, i32 pageCount, bool* isValid) const {
  Read(pageCount);
  if (isValid) *isValid = isValid_;
  if (isValid && !isValid_) return false;
  const auto span = std::lower_bound(spans_.begin(), spans_.end(), page,
                                     [](const Span& own, i32 wanted) { return own.last < wanted; });
  return span != spans_.end() && span->first <= page;
}

bool PDFPageRange::IsValid() const {
  bool isValid = true;
  if (option_ != kAll) Matches(0, 1, &isValid);
  return isValid;
}

bool PDFPageRange::Contains(i32 page, i32 pageCount) const {
  if (option_ == kAll) return true;
  const bool isListed = Matches(page, pageCount);
  if (option_ == kListed || option_ == kOnlyListed) return isListed;
  if (option_ == kNotListed || option_ == kRemoveListed) return !isListed;
  BVRaise(BVError::ArgErr, kSource, 5096);
}

bool PDFPageRange::IsRemoved(i32 page, i32 pageCount) const {
  if (option_ >= kAll && option_ <= kNotListed) return false;
  if (option_ == kOnlyListed) return !Matches(page, pageCount);
  if (option_ == kRemoveListed) return Matches(page, pageCount);
  BVRaise(BVError::ArgErr, kSource, 5119);
}

BVString PDFPageRange::FormatPages(bool invert, i32 pageCount, i32* count) const {
  BVString text;
  i32 hits = 0, first = 0;  // of the run that has begun, or 0
  for (i32 page = 1; page <= pageCount; ++page) {
    const bool isHit = Matches(page, pageCount) != invert;
    if (isHit) {
      ++hits;
      if (!first) first = page;
    }
    if (!first || (isHit && page < pageCount)) continue;
    const i32 last = isHit ? page : page - 1;
    if (!text.IsEmpty()) text += ',';
    text += BVString::Format(first == last ? "%d" : "%d-%d", first, last);
    first = 0;
  }
  if (count) *count = hits;
  return text;
}

BVString PDFPageRange::GetSelectedPagesText(i32 pageCount, i32* count) const {
  if (option_ < kAll || option_ > kRemoveListed) BVRaise(BVError::ArgErr, kSource, 5252);
  return FormatPages(option_ == kNotListed || option_ == kRemoveListed, pageCount, count);
}

BVString PDFPageRange::GetRemovedPagesText(i32 pageCount, i32* count) const {
  if (option_ < kAll || option_ > kRemoveListed) BVRaise(BVError::ArgErr, kSource, 5275);
  if (option_ <= kNotListed) return BVString();
  return FormatPages(option_ == kOnlyListed, pageCount, count);
}
