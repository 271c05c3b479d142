#include "convert/pdf/SoftMaskObjects.h"

#include "pdf/document/Resources.h"

void PDFSoftMaskObjects::Collect(const BVArray<PDFObj>& pages) {
  for (const PDFObj& page : pages) {
    Add(GetInheritedResources(page), false);
    while (!waiting_.IsEmpty()) {
      const Waiting next = waiting_.Last();
      waiting_.RemoveLast();
      Visit(next.resources, next.isInMask);
    }
  }
  for (auto& seen : seen_) seen.clear();
}

void PDFSoftMaskObjects::Add(const PDFObj& resources, bool isInMask) {
  if (resources.GetType() != PDFObj::kDict) return;
  if (seen_[isInMask].insert(resources.AsDict()).second) waiting_.Add({resources, isInMask});
}

void PDFSoftMaskObjects::Visit(const PDFObj& resources, bool isInMask) {
  for (const PDFAtom category : {"XObject"_pdf, "Pattern"_pdf, "Shading"_pdf}) {
    const PDFObj objects = resources.DictGet(category);
    if (objects.GetType() != PDFObj::kDict) continue;
    for (i32 i = 0; i < objects.DictSize(); ++i) VisitHolder(objects.DictValueAt(i), isInMask);
  }
  const PDFObj states = resources.DictGet("ExtGState"_pdf);
  if (states.GetType() != PDFObj::kDict) return;
  for (i32 i = 0; i < states.DictSize(); ++i) {
    const PDFObj state = states.DictValueAt(i);
    const PDFObj mask = state.GetType() == PDFObj::kDict ? state.DictGet("SMask"_pdf) : PDFObj();
    if (mask.GetType() == PDFObj::kDict) VisitHolder(mask.DictGet("G"_pdf), true);
  }
}

// Something that draws, maybe with resources or a shading of its own.
void PDFSoftMaskObjects::VisitHolder(const PDFObj& holder, bool isInMask) {
  if (holder.GetType() != PDFObj::kDict && holder.GetType() != PDFObj::kStream) return;
  if (isInMask) {
    for (const PDFObj& object : {holder, PDFObj(holder.DictGet("Shading"_pdf))}) {
      if (object.IsRef()) numbers_.insert(object.GetObjNum());
    }
  }
  Add(holder.DictGet("Resources"_pdf), isInMask);
}

PDFObj PDFSoftMaskObjects::GetOwn(const PDFObj& object) {
  if (numbers_.empty() || !object.IsRef() || !numbers_.contains(object.GetObjNum())) return object;
  PDFObj& copy = copies_[object.GetObjNum()];
  if (copy.IsNull()) copy = object.GetOwner()->Duplicate(object);
  return copy;
}
