#include "base/core/Sort.h"

BVSortClass::~BVSortClass() = default;

bool BVSortClass::IsSorted(i32 first, i32 last) const {
  for (i32 i = first; i < last; ++i) {
    if (Compare(i, i + 1) > 0) return false;
  }
  return true;
}

void BVSortClass::Sort(i32 first, i32 last) {
  if (last < first) last = GetCount() - 1;
  QuickSort(first, last, true);
}

// The smaller side is sorted by a call, the larger one by the loop, so that calls stay few deep.
// The left side is left alone when it is in order, the right side never is: partitioning it again
// may exchange equal items, and their order must stay what it always was.
void BVSortClass::QuickSort(i32 first, i32 last, bool mayBeSorted) {
  while (first < last) {
    if (mayBeSorted && IsSorted(first, last)) return;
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
    mayBeSorted = j - first >= last - i;
    if (mayBeSorted) {
      QuickSort(i, last, false);
      last = j;
    } else {
      QuickSort(first, j, true);
      first = i;
    }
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
