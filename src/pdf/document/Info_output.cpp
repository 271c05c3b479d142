/*
 * Works out the printing order of the spot colours and collects spectral data, layers and embedded
 * ICC profiles. CollectPrintingOrder needs spotColors_ and colorSpaces_ to be complete: it starts
 * with the order that the output intents give and lets MergeOrders fill in spot colours from the
 * hints of DeviceN spaces. CollectEmbeddedProfiles also starts from colorSpaces_ and sorts the
 * streams into readable and unreadable ones.
 */
#include <algorithm>

#include "pdf/document/Info.h"
#include "pdf/document/OutputIntents.h"
#include "pdf/document/PDFCharts.h"
#include "pdf/object/ComplexObject.h"

namespace {

// A value of another type counts as absent, so an entry like /OCProperties 5 gives the null
// object.
const PDFObj& GetDict(const PDFObj& holder, PDFAtom key) {
  const PDFObj& value = holder.DictGet(key);
  return value.GetType() == PDFObj::kDict ? value : PDFObj::GetNull();
}

// The names of "PrintingOrder" in the "MixingHints" of output intents and DeviceN attributes.
BVInkColorSpace GetOrderHint(const PDFObj& holder) {
  BVInkColorSpace inks;
  const PDFObj& hints = GetDict(holder, "MixingHints"_pdf);
  if (hints.IsNull()) return inks;
  const PDFObj& order = hints.DictGet("PrintingOrder"_pdf);
  if (order.GetType() != PDFObj::kArray) return inks;
  for (i32 i = 0; i < order.ArraySize(); ++i) {
    const PDFObj& ink = order.ArrayAt(i);
    if (ink.GetType() == PDFObj::kName) inks.AddChannel(PDFNameToString(ink.GetName()));
  }
  return inks;
}

BVInkColorSpace GetOrderOfIntents(const PDFObj& catalog) {
  BVInkColorSpace inks;
  if (catalog.GetType() != PDFObj::kDict) return inks;
  const PDFObj& intents = catalog.DictGet("OutputIntents"_pdf);
  if (intents.GetType() != PDFObj::kArray) return inks;
  for (i32 i = 0; i < intents.ArraySize(); ++i) {
    const PDFObj& intent = intents.ArrayAt(i);
    if (IsPDFXOutputIntent(intent)) inks.AddChannels(GetOrderHint(intent));
  }
  return inks;
}

BVArray<BVInkColorSpace> GetOrdersOfColorSpaces(const PDFObjList& spaces) {
  BVArray<BVInkColorSpace> orders;
  for (const PDFObj& listed : spaces) {
    if (listed.GetType() != PDFObj::kArray) continue;
    // An Indexed space is looked through to its base. Only a DeviceN array of five elements has
    // attributes, which follow the tint function.
    const bool isIndexed = listed.ArrayAt(0).IsName("Indexed"_pdf);
    const PDFObj& space = isIndexed ? listed.ArrayAt(1) : listed;
    const bool hasAttributes = space.GetType() == PDFObj::kArray && space.ArraySize() == 5 &&
                               space.ArrayAt(0).IsName("DeviceN"_pdf) && !space.ArrayAt(4).IsNull();
    if (!hasAttributes) continue;
    const BVInkColorSpace order = GetOrderHint(space.ArrayAt(4));
    if (order.GetChannelCount() > 0) orders.Add(order);
  }
  return orders;
}

// Adds the inks that are left to the order, so that each comes behind those that any of the orders
// puts before it. Where these contradict each other, the first ink that is left goes on.
void MergeOrders(BVArray<BVInkColorSpace> orders, BVInkColorSpace left, BVInkColorSpace& result) {
  // The first order that names all inks left is taken whole: of B A D and A B D, the former wins.
  // This relies on the caller having cut the orders down to spot colours, or foreign inks would
  // slip in.
  for (const BVInkColorSpace& order : orders) {
    if (!order.Contains(left)) continue;
    result.AddChannels(order);
    return;
  }
  while (left.GetChannelCount() > 0) {
    // Stays 0 if no ink is free, which breaks a contradiction and makes sure that each round
    // removes one ink.
    i32 next = 0;
    for (i32 i = 0; i < left.GetChannelCount(); ++i) {
      const BVString name = left.GetChannelName(i);
      const bool isFree = std::none_of(orders.begin(), orders.end(), [&](const auto& order) {
        // An index above 0 means that another ink of this order still has to go first. With B A, A
        // B and D, neither A nor B is free, so D goes first; then A is taken as the first one
        // left, and B follows: D A B.
        return order.FindLastChannel(name) > 0;
      });
      if (!isFree) continue;
      next = i;
      break;
    }
    const BVString name = left.GetChannelName(next);
    result.AddChannel(name);
    for (i32 i = 0; i < orders.GetCount(); ++i) {
      BVInkColorSpace& order = orders.ElementAt(i);
      // Once the ink is placed, those behind it move up. Without this they would never reach index
      // 0 and never become free.
      order.RemoveChannel(order.FindChannel(name));
    }
    left.RemoveChannel(next);
  }
}

}  // namespace

void PDFInfo::CollectPrintingOrder() {
  printingOrder_ = GetOrderOfIntents(doc_->GetRoot());
  // Only the numbers are compared: an order from the intents with at least as many inks as there
  // are spot colours is taken as it is. Without spot colours this ends here too.
  if (printingOrder_.GetChannelCount() >= spotColors_.GetChannelCount()) return;
  BVArray<BVInkColorSpace> orders = GetOrdersOfColorSpaces(colorSpaces_);
  BVInkColorSpace ordered;
  for (i32 i = 0; i < orders.GetCount(); ++i) {
    ordered.AddChannels(orders.GetAt(i));
    // Drops process inks and unknown names, so that they cannot hold back a spot colour in the
    // merge.
    orders.ElementAt(i).KeepChannels(spotColors_);
  }
  BVInkColorSpace left = spotColors_;
  left.RemoveChannels(printingOrder_);
  // Spot colours that no hint mentions stay out of the printing order: with spots A, B and D and
  // the single hint D A, the result is D A.
  left.KeepChannels(ordered);
  MergeOrders(orders, left, printingOrder_);
}

void PDFInfo::CollectSpectralData() {
  for (const PDFInkSpectra& ink : ReadPDFInkSpectra(*doc_)) {
    spectralDataNames_.AddChannel(ink.name);
    spectralData_.Add(ink.text);
  }
}

void PDFInfo::CollectLayers() {
  const PDFObj catalog = doc_->GetRoot();
  if (catalog.GetType() != PDFObj::kDict) return;
  const PDFObj groups = GetDict(catalog, "OCProperties"_pdf).DictGet("OCGs"_pdf);
  if (groups.GetType() != PDFObj::kArray) return;
  for (i32 i = 0; i < groups.ArraySize(); ++i) layers_.Add(groups.ArrayAt(i));
}

void PDFInfo::CollectEmbeddedProfiles() {
  PDFObjList streams;
  for (const PDFObj& space : colorSpaces_) {
    if (space.GetType() != PDFObj::kArray || !space.ArrayAt(0).IsName("ICCBased"_pdf)) continue;
    const PDFObj& stream = space.ArrayAt(1);
    // The list keeps a stream once, so a profile that several spaces share is read a single time.
    if (stream.GetType() == PDFObj::kStream) streams.Add(stream);
  }
  const BVErrorProbe probe;
  u64 budget = GetPDFProfileBudget(*doc_);
  for (const PDFObj& stream : streams) {
    try {
      embeddedProfiles_.Add(ReadPDFProfile(stream, budget));
    } catch (const BVError&) {
      // A profile that fails is set aside, and the loop goes on with the next one.
      unreadableProfiles_.Add(stream);
    }
  }
}
