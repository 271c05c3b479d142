#include "base/core/Sort.h"

BVSortClass::~BVSortClass() = default;

bool BVSortClass::IsSorted(i32 first, i32 last) const {
  for (i32 i = first; i < last; ++i) {
    if (Compare(i, i + 1) > 0) return false;
  }
  return true;
}

// The left side of each partition is sorted first, since both sides may share one item. The right
// sides wait in a list: calls within calls would need a deep stack for some inputs. A left side
// that is in order is left alone, a right side never: partitioning it may exchange equal items, and
// their order must stay what it always was.
void BVSortClass::Sort(i32 first, i32 last) {
  struct Range {
    i32 first, last;
  };
  if (last < first) last = GetCount() - 1;
  BVArray<Range> waiting;
  bool isLeft = true;
  while (true) {
    if (first >= last || (isLeft && IsSorted(first, last))) {
      if (waiting.IsEmpty()) return;
      first = waiting.Last().first;
      last = waiting.Last().last;
      waiting.RemoveLast();
      isLeft = false;
      continue;
    }
    i32 i = first, j = last;
    i32 pivot = first + (last - first) / 2;
    do {
      while (i != pivot && Compare(i, pivot) < 0) ++i;
      while (j != pivot && Compare(pivot, j) < 0) --j;
      if (i > j) break;
      if (i == pivot) {
        pivot = j;
      } else if (j == pivot) {
        pivot = i;
      }
      Swap(i, j);
      ++i;
      --j;
    } while (i < j);
    if (i < last) waiting.Add({i, last});
    last = j;
    isLeft = true;
  }
}

void BVSortClass::ShellSort(i32 first, i32 last) {
  if (last < first) last = GetCount() - 1;
  if (first >= last || IsSorted(first, last)) return;
  const i64 count = i64{last} - first + 1;
  i64 gap = 1;
  while (gap <= count) gap = 3 * gap + 1;
  do {
    gap /= 3;
    if (gap >= count) continue;
    const i32 step = static_cast<i32>(gap);
    for (i32 k = first + step; k <= last; ++k) {
      for (i32 m = k; m - step >= first && Compare(m - step, m) > 0; m -= step) Swap(m - step, m);
    }
  } while (gap > 1);
}
