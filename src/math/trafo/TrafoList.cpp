/*
 * Runs colours through a sequence of transforms and answers questions about the sequence by asking
 * its entries in order. Dimension and type of the source come from the first entry, those of the
 * result are handed from entry to entry. CloneForThread also steers ApplyColumns: when it answers
 * the list itself, whole matrices pass stage by stage, otherwise each column runs through the full
 * chain. Combined parameters are worked out anew at each question, so changes to the entries need
 * no notice to the list.
 */
#include "math/trafo/TrafoList.h"

#include <typeinfo>

#include "math/trafo/CloneScope.h"

BVTrafoList::BVTrafoList(std::initializer_list<BVPtr<BVTrafo>> trafos) {
  for (const BVPtr<BVTrafo>& trafo : trafos) Append(trafo);
}

BVTrafoList::BVTrafoList(i32 count, BVTrafo* const* trafos, bool takeOver) {
  for (i32 i = 0; i < count; ++i) Append(trafos[i], takeOver);
}

BVTrafoList::BVTrafoList(BVTrafo* t1, BVTrafo* t2, BVTrafo* t3, BVTrafo* t4, BVTrafo* t5,
                         BVTrafo* t6, bool takeOver) {
  for (BVTrafo* trafo : {t1, t2, t3, t4, t5, t6}) Append(trafo, takeOver);
}

void BVTrafoList::Append(BVPtr<BVTrafo> trafo) {
  if (trafo) trafos_.Add(static_cast<BVPtr<BVTrafo>&&>(trafo));
}

void BVTrafoList::Prepend(BVPtr<BVTrafo> trafo) {
  if (trafo) trafos_.InsertAt(0, static_cast<BVPtr<BVTrafo>&&>(trafo));
}

void BVTrafoList::AppendList(const BVTrafoList* other, bool flatten) {
  if (!other) return;
  const BVArray<BVPtr<BVTrafo>> entries = other->trafos_;  // the other list may be this one
  for (const BVPtr<BVTrafo>& entry : entries) {
    // With `flatten` the recursion resolves nested lists at any depth, in order: a, {b, {c}} is
    // appended as a, b, c.
    const BVTrafoList* inner = flatten ? BVCast<BVTrafoList>(entry.GetOrNull()) : nullptr;
    if (inner) {
      AppendList(inner, flatten);
    } else {
      Append(entry);
    }
  }
}

void BVTrafoList::RemoveFirst() {
  trafos_.RemoveAt(0);
}

void BVTrafoList::RemoveLast() {
  trafos_.RemoveLast();
}

void BVTrafoList::RemoveAll() {
  trafos_.RemoveAll();
}

BVTrafo* BVTrafoList::GetTrafo(i32 index) const {
  return trafos_[index].GetOrNull();
}

i32 BVTrafoList::GetSrcDim() const {
  return trafos_.IsEmpty() ? 0 : trafos_[0]->GetSrcDim();
}

i32 BVTrafoList::GetDstDim(i32 srcDim) const {
  // Each answer is the next question: entries that turn 3 into 5 and 5 into 4 make 4 out of 3.
  for (const BVPtr<BVTrafo>& trafo : trafos_) srcDim = trafo->GetDstDim(srcDim);
  return srcDim;
}

u32 BVTrafoList::GetSrcType() const {
  return trafos_.IsEmpty() ? 0 : trafos_[0]->GetSrcType();
}

u32 BVTrafoList::GetDstType(u32 srcType) const {
  for (const BVPtr<BVTrafo>& trafo : trafos_) srcType = trafo->GetDstType(srcType);
  return srcType;
}

BVVector BVTrafoList::Apply(const BVVector& in) {
  const BVPtr<BVTrafo>* trafo = trafos_.begin();
  const BVPtr<BVTrafo>* const end = trafos_.end();
  if (trafo == end) return in;
  BVVector color = (*trafo)->Apply(in);
  while (++trafo != end) color = (*trafo)->Apply(color);
  return color;
}

BVMatrix BVTrafoList::ApplyMatrix(const BVMatrix& in, BVProgress* progress) {
  // An empty list hands back the input itself, with nothing to convert or to report.
  return trafos_.IsEmpty() ? in : BVTrafo::ApplyMatrix(in, progress);
}

BVMatrix BVTrafoList::ApplyColumns(const BVMatrix& in) {
  // An entry may put back what another has seen of the same colour: then each colour passes all of
  // them before the next one.
  if (in.GetCols() < 2 || CloneForThread() != this) return BVTrafo::ApplyColumns(in);
  BVMatrix colors = in;
  // Hands each entry the whole matrix, so that one with a faster ApplyColumns of its own can use
  // it.
  for (const BVPtr<BVTrafo>& trafo : trafos_) colors = trafo->ApplyColumns(colors);
  return colors;
}

u32 BVTrafoList::GetParam(u32 index) {
  if (index == kChannelwise || index == kOnlyGradation || index == 4 || index == kSharedByThreads) {
    u32 value = 1;
    for (const BVPtr<BVTrafo>& trafo : trafos_) {
      // The first answer other than 1 wins, kNotSet included: entries answering 1, kNotSet, 0 give
      // kNotSet. Without entries the value stays 1.
      value = trafo->GetParam(index);
      if (value != 1) break;
    }
    // Overwrites what an earlier question stored, so Append and the Remove methods have nothing to
    // clear.
    SetParam(index, value);
  }
  // Parameters that are not combined, such as kGridSize, are the list's own and say nothing about
  // its entries.
  return BVTrafo::GetParam(index);
}

BVPtr<BVTrafo> BVTrafoList::CloneForThread() {
  // One scope spans all entries, so that stages which refer to each other can be copied as a
  // group, with the copies knowing each other.
  BVCloneScope scope;
  BVArray<BVPtr<BVTrafo>> clones;
  bool isShared = true;
  for (const BVPtr<BVTrafo>& trafo : trafos_) {
    const BVPtr<BVTrafo> clone = scope.Clone(trafo.Get());
    if (!clone) return nullptr;
    // A single entry that answers a copy is enough to need a new list. An empty list counts as
    // shared.
    isShared &= clone == trafo;
    clones.Add(clone);
  }
  if (isShared) return BVPtr<BVTrafo>(this, false);
  // A copy of this class alone would lose what a derived one adds.
  if (typeid(*this) != typeid(BVTrafoList)) return nullptr;
  // The copy first takes over the parameters and entries, then the entries are exchanged for the
  // clones. Those that answered themselves stay shared by both lists.
  BVPtr<BVTrafoList> copy = BVNew<BVTrafoList>(*this);
  copy->trafos_ = clones;
  return copy;
}

BVPtr<BVTrafoList> JoinTrafos(const BVPtr<BVTrafo>& first, const BVPtr<BVTrafo>& second) {
  return BVPtr<BVTrafoList>(new BVTrafoList{first, second}, true);
}

BVTrafo* FindTrafo(BVTrafo* trafo, const char* className) {
  if (!trafo || !className) return nullptr;
  // A class derived from the named one matches too. A list is tested before its entries, and the
  // pointer found is lent, without a reference for the caller.
  if (trafo->Cast(className)) return trafo;
  const BVTrafoList* list = BVCast<BVTrafoList>(trafo);
  for (i32 i = 0, count = list ? list->GetCount() : 0; i < count; ++i) {
    if (BVTrafo* found = FindTrafo(list->GetTrafo(i), className)) return found;
  }
  return nullptr;
}
