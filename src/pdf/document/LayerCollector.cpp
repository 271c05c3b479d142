#include "pdf/document/LayerCollector.h"

#include <algorithm>

#include "pdf/document/Values.h"

namespace {

// The order in which viewers list the layers: kinds of content first, single objects last.
i32 GetRank(const BVString& name) {
  constexpr const char* kFirst[] = {"Image", "Vector", "Text", "Shading", "Inline image"};
  const auto* const place = std::find(std::begin(kFirst), std::end(kFirst), name);
  if (place != std::end(kFirst)) return static_cast<i32>(place - kFirst);
  return name.Find("Image[") >= 0 ? 6 : name.Find("Form[") >= 0 ? 7 : 5;
}

PDFObj NeedEntry(const PDFObj& holder, PDFAtom key, const PDFObj& value) {
  if (holder.DictGet(key).GetType() != value.GetType()) holder.DictSet(key, value);
  return holder.DictGet(key);
}

}  // namespace

PDFDoc* PDFLayerCollector::NeedDocument(i32 line) const {
  if (!doc_) BVRaise(BVError::PtrInvalid, "PDFLayer", line);
  return doc_.Get();
}

void PDFLayerCollector::SetDocument(PDFDoc* doc) {
  if (!(doc_ == doc)) layers_.RemoveAll();
  doc_.Set(doc);
}

PDFObj PDFLayerCollector::GetLayer(PDFAtom name, const BVString& text) {
  PDFDoc* const doc = NeedDocument(187);
  PDFObj& layer = layers_.GetOrAdd(name);
  if (!layer.IsNull()) return layer;
  const PDFObj group = doc->NewDict(true);
  group.DictSet("Type"_pdf, "OCG"_pdf);
  group.DictSet("Name"_pdf, NewPDFText(doc, text));
  layer = doc->NewDict(true);
  layer.DictSet("Type"_pdf, "OCMD"_pdf);
  layer.DictSet("OCGs"_pdf, group);
  return layer;
}

void PDFLayerCollector::WriteProperties() {
  if (layers_.GetCount() == 0) return;
  PDFDoc* const doc = NeedDocument(216);
  const PDFObj properties = NeedEntry(doc->GetRoot(), "OCProperties"_pdf, doc->NewDict(false));
  const PDFObj groups = NeedEntry(properties, "OCGs"_pdf, doc->NewArray(false));
  const PDFObj defaults = NeedEntry(properties, "D"_pdf, doc->NewDict(false));
  const PDFObj order = NeedEntry(defaults, "Order"_pdf, doc->NewArray(false));
  const bool othersAreOff = defaults.DictGet("BaseState"_pdf).IsName("OFF"_pdf);

  BVDictionary<PDFObj> byName;  // of equal names, the last layer is listed
  for (i32 i = 0; i < layers_.GetCount(); ++i) {
    const PDFObj group = layers_.GetAt(i).DictGet("OCGs"_pdf);
    if (groups.ArrayFind(group) >= 0) continue;  // written before
    groups.ArrayAppend(group);
    if (othersAreOff) NeedEntry(defaults, "ON"_pdf, doc->NewArray(false)).ArrayAppend(group);
    byName[GetPDFText(group.DictGet("Name"_pdf))] = group;
  }
  for (i32 rank = 0; rank <= 7; ++rank) {
    for (i32 i = 0; i < byName.GetCount(); ++i) {
      if (GetRank(byName.GetKeyAt(i)) == rank) order.ArrayAppend(byName.GetAt(i));
    }
  }
}
