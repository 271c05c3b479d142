/*
 * Tells whether a document shows a layer when it is opened, and keeps layers single when content
 * moves between documents. Both ways of moving use LayerMerger, whose constructor adds missing
 * entries to the catalog, so it is built only once there are properties to handle.
 * CopyPDFResources looks for an equal layer in the target before it copies one. MergePDFLayers
 * finds the copies already made, so it redirects their references to the equal layer and deletes
 * the spare objects afterwards.
 */
#include "pdf/document/OptionalContent.h"

#include <algorithm>

#include "pdf/object/Doc.h"

namespace {

// A configuration that is no dictionary, or has no such array, lists nothing.
bool IsListed(const PDFObj& configuration, PDFAtom key, const PDFObj& group) {
  if (configuration.GetType() != PDFObj::kDict) return false;
  const PDFObj& list = configuration.DictGet(key);
  return list.GetType() == PDFObj::kArray && list.ArrayFind(group) >= 0;
}

// A visibility expression: a group, or "And", "Or" or "Not" with others behind it. What stands
// behind too many arrays is shown.
bool IsExpressionOn(PDFDoc* doc, const PDFObj& value, i32& arraysLeft) {
  if (value.GetType() != PDFObj::kArray) return IsPDFOptionalContentGroupOn(doc, value);
  // The budget is shared by the whole expression and counts arrays, not depth. An array that holds
  // itself twice would double the work at each level; so it ends after a fixed number of arrays.
  if (--arraysLeft < 0 || value.ArraySize() == 0) return true;
  const PDFObj& rule = value.ArrayAt(0);
  const bool isAnd = rule.IsName(doc->InternName("And"));
  const bool isNot = rule.IsName(doc->InternName("Not"));
  for (i32 i = 1; i < value.ArraySize(); ++i) {
    const bool isOn = IsExpressionOn(doc, value.ArrayAt(i), arraysLeft);
    if (isNot) return !isOn;
    // "And" is settled by the first operand that is off, and any other rule by the first that is
    // on. In [/Or 3 [/And 2 3]] with only 2 on, the inner array stops at 3 with false, the outer
    // one finds nothing that is on, and the result is false. "Not" has returned already, after its
    // first operand.
    if (isOn != isAnd) return isOn;
  }
  return isAnd;
}

// The layers of a document that gets content from another one. Those with the same entries are the
// same layer.
class LayerMerger {
 public:
  explicit LayerMerger(PDFDoc* target) : target_(target) {
    const PDFObj properties = NeedEntry(target->GetRoot(), "OCProperties"_pdf, PDFObj::kDict);
    groups_ = NeedEntry(properties, "OCGs"_pdf, PDFObj::kArray);
    defaults_ = NeedEntry(properties, "D"_pdf, PDFObj::kDict);  // an empty one shows every layer
  }

  const PDFObj& GetGroups() const { return groups_; }

  // A layer that was hidden stays so.
  void AddGroup(const PDFObj& group, bool isHidden) {
    groups_.ArrayAppend(group);
    if (isHidden) NeedEntry(defaults_, "OFF"_pdf, PDFObj::kArray).ArrayAppend(group);
  }

  PDFObj CopyProperty(const PDFObj& value) {
    if (value.GetType() == PDFObj::kDict) {
      const PDFObj& type = value.DictGet("Type"_pdf);
      if (type.IsName("OCG"_pdf)) return CopyGroup(value);
      if (type.IsName("OCMD"_pdf)) return CopyMembership(value);
    }
    return target_->CopyObject(value, true);
  }

 private:
  PDFObj NeedEntry(const PDFObj& holder, PDFAtom key, PDFObj::Type type) {
    if (holder.DictGet(key).IsNull()) {
      holder.DictSet(key,
                     type == PDFObj::kArray ? target_->NewArray(true) : target_->NewDict(true));
    }
    return holder.DictGet(key);
  }

  PDFObj CopyGroup(const PDFObj& group) {
    PDFDoc* const source = group.GetOwner();
    const PDFObj properties = source ? source->GetRoot().DictGet("OCProperties"_pdf) : PDFObj();
    const bool hasLayers = properties.GetType() == PDFObj::kDict;
    const PDFObj others = hasLayers ? PDFObj(properties.DictGet("OCGs"_pdf)) : PDFObj();
    // Parts of one document have the same layers in the same order, and maybe some of equal names.
    const i32 count = others.GetType() == PDFObj::kArray ? others.ArraySize() : 0;
    for (i32 i = 0; i < std::min(count, groups_.ArraySize()); ++i) {
      if (!PDFObj::IsSame(others.ArrayAt(i), group)) continue;
      // The place decides before the contents do. If two layers are both named "Ink", the second
      // one is found at place 1 here, while a search by contents alone would give place 0 for
      // both. If the layer at that place differs, the search below takes over.
      if (PDFObj::Compare(groups_.ArrayAt(i), group, 1)) return groups_.ArrayAt(i);
      break;
    }
    for (i32 i = 0; i < groups_.ArraySize(); ++i) {
      if (PDFObj::Compare(groups_.ArrayAt(i), group, 1)) return groups_.ArrayAt(i);
    }
    const PDFObj copy = target_->CopyObject(group, true);
    // The source's "OFF" list holds the source's group, so it is asked about that one and not
    // about the copy.
    AddGroup(copy, hasLayers && IsListed(properties.DictGet("D"_pdf), "OFF"_pdf, group));
    return copy;
  }

  // Groups that one document combines; names such as "P" say how.
  PDFObj CopyMembership(const PDFObj& membership) {
    const PDFObj copy = target_->NewDict(true);
    copy.DictSet("Type"_pdf, "OCMD"_pdf);
    // "OCGs", "P" and "VE" of one membership draw on the same budget, and the next membership
    // starts with a full one.
    arraysLeft_ = kMaxArrays;
    const PDFObj groups = membership.DictGet("OCGs"_pdf);
    if (groups.GetType() == PDFObj::kDict) copy.DictSet("OCGs"_pdf, CopyGroup(groups));
    if (groups.GetType() == PDFObj::kArray) {
      copy.DictSet("OCGs"_pdf, CopyExpression(groups.Resolve()));
    }
    for (const PDFAtom key : {"P"_pdf, "VE"_pdf}) {
      const PDFObj& value = membership.DictGet(key);
      if (!value.IsNull()) copy.DictSet(key, CopyExpression(value));
    }
    return copy;
  }

  // Arrays of operators, groups and further arrays.
  PDFObj CopyExpression(const PDFObj& value) {
    if (value.GetType() == PDFObj::kDict) return CopyGroup(value);
    if (value.GetType() != PDFObj::kArray) return target_->CopyObject(value, true);
    // Null takes the place of an array beyond the budget, which ends the copying of one that holds
    // itself.
    if (--arraysLeft_ < 0) return PDFObj();
    const PDFObj copy = target_->NewArray(false, value.ArraySize());
    for (i32 i = 0; i < value.ArraySize(); ++i) copy.ArrayAppend(CopyExpression(value.ArrayAt(i)));
    return copy;
  }

  // In one membership; an array of a stranger may hold itself.
  static constexpr i32 kMaxArrays = 1000;

  PDFDoc* const target_;
  PDFObj groups_, defaults_;
  i32 arraysLeft_ = 0;
};

}  // namespace

void CopyPDFResources(const PDFObj& resources, PDFDoc* target, const PDFObj& copy) {
  // All other categories at once, so that what they share stays shared.
  PDFObj others = PDFObj::NewDict();
  // The values in this temporary dictionary still belong to the source document, and so it names
  // that as its owner.
  others.SetOwner(resources.GetOwner());
  for (i32 i = 0; i < resources.DictSize(); ++i) {
    const PDFAtom key = resources.DictKeyAt(i);
    // Layers must pass through the merger; copied with the rest, they would miss the search for an
    // equal one and the list in the catalog.
    if (!(key == "Properties"_pdf)) others.DictSet(key, resources.DictValueAt(i));
  }
  target->CopyDictEntries(others, copy, true);

  const PDFObj properties = resources.DictGet("Properties"_pdf).Resolve();
  if (properties.GetOwnType() != PDFObj::kDict) return;
  LayerMerger merger(target);
  const PDFObj names = target->NewDict(false);
  for (i32 i = 0; i < properties.DictSize(); ++i) {
    // The key goes by way of its text, since the two documents may keep their names in different
    // tables.
    names.DictSet(target->InternName(PDFNameToString(properties.DictKeyAt(i))),
                  merger.CopyProperty(properties.DictValueAt(i)));
  }
  copy.DictSet("Properties"_pdf, names);
}

void MergePDFLayers(PDFDoc* doc, const PDFObj& properties, i32 firstCopy) {
  if (properties.GetType() != PDFObj::kDict) return;
  const PDFObj root = doc->GetRoot(), copies = properties.DictGet("OCGs"_pdf);
  if (root.DictGet("OCProperties"_pdf).IsNull())
    return root.DictSet("OCProperties"_pdf, properties);
  if (copies.GetType() != PDFObj::kArray) return;
  // Counted before the merger is built, because it may create objects of its own. Those get
  // numbers from here on, and the loops below neither renumber nor delete them.
  const i32 objects = doc->GetObjectCount();  // behind the copies
  LayerMerger merger(doc);
  const PDFObj& groups = merger.GetGroups();
  // Copies are compared just with layers that were there before. Those added in the loop stand
  // behind this count, so two equal layers of one source do not become one.
  const i32 known = groups.ArraySize();
  BVArray<i32> numbers(objects);
  // At first each object keeps its number. If copy 9 equals layer 4, numbers[9] becomes 4:
  // references to 9 then lead to 4, and object 9 is deleted.
  for (i32 i = 0; i < objects; ++i) numbers[i] = i;
  for (i32 i = 0; i < copies.ArraySize(); ++i) {
    const PDFObj copy = copies.ArrayAt(i);
    if (!copy.IsRef() || copy.IsNull()) continue;
    // Parts of one document have the same layers in the same order, and maybe some of equal names.
    const auto isSame = [&](i32 at) {
      return at < known && groups.ArrayAt(at).IsRef() &&
             PDFObj::Compare(groups.ArrayAt(at), copy, 1);
    };
    // The same place is tried first, then all known ones from the start; `same` ends at `known` if
    // none is equal.
    i32 same = isSame(i) ? i : 0;
    while (same < known && !isSame(same)) ++same;
    if (same < known) {
      numbers[static_cast<i32>(copy.GetObjNum())] =
          static_cast<i32>(groups.ArrayAt(same).GetObjNum());
    } else {
      merger.AddGroup(copy, IsListed(properties.DictGet("D"_pdf), "OFF"_pdf, copy));
    }
  }
  // All copies are redirected before any is deleted, or some would still refer to a deleted layer.
  for (i32 i = firstCopy; i < objects; ++i) {
    doc->RenumberReferences(doc->MakeRef(static_cast<u32>(i)), numbers);
  }
  // The copied properties were needed up to here, for their list of layers and their "OFF".
  doc->DeleteObject(properties);
  for (i32 i = firstCopy; i < objects; ++i) {
    if (numbers[i] != i) doc->DeleteObject(doc->MakeRef(static_cast<u32>(i)));
  }
}

bool IsPDFOptionalContentGroupOn(PDFDoc* doc, const PDFObj& group) {
  if (!doc) BVRaise(BVError::ArgErr, "PDFLayer", 309);
  const PDFObj properties = doc->GetRoot().DictGet("OCProperties"_pdf);
  if (properties.GetType() != PDFObj::kDict) return true;
  const PDFObj defaults = properties.DictGet("D"_pdf);
  if (defaults.GetType() != PDFObj::kDict) return true;
  const bool isOff = defaults.DictGet("BaseState"_pdf).IsName("OFF"_pdf);
  // Only the list of exceptions to the base state is read. With BaseState OFF, a group in both
  // "ON" and "OFF" is on; a BaseState other than "OFF" counts as on.
  return isOff ? IsListed(defaults, "ON"_pdf, group) : !IsListed(defaults, "OFF"_pdf, group);
}

bool IsPDFOptionalContentOn(PDFDoc* doc, const PDFObj& layer) {
  constexpr i32 kMostArrays = 100;
  if (layer.GetType() != PDFObj::kDict) return true;
  if (!layer.DictGet("Type"_pdf).IsName("OCMD"_pdf)) return IsPDFOptionalContentGroupOn(doc, layer);
  const PDFObj& expression = layer.DictGet("VE"_pdf);
  i32 arraysLeft = kMostArrays;
  // An expression in an array wins over "OCGs" and "P", which are then not read.
  if (expression.GetType() == PDFObj::kArray) return IsExpressionOn(doc, expression, arraysLeft);

  const PDFObj& groups = layer.DictGet("OCGs"_pdf);
  const PDFObj& policy = layer.DictGet("P"_pdf);
  const auto isPolicy = [&](const char* name) { return policy.IsName(doc->InternName(name)); };
  // The four policies become two questions: which state is wanted, and whether every group needs
  // it. Without a known policy, one group that is on is enough.
  const bool needsAll = isPolicy("AllOn") || isPolicy("AllOff");
  const bool wanted = !isPolicy("AnyOff") && !isPolicy("AllOff");
  if (groups.GetType() == PDFObj::kDict) return IsPDFOptionalContentGroupOn(doc, groups) == wanted;
  if (groups.GetType() != PDFObj::kArray) return true;
  bool hasGroups = false;
  for (i32 i = 0; i < groups.ArraySize(); ++i) {
    if (groups.ArrayAt(i).GetType() != PDFObj::kDict) continue;
    hasGroups = true;
    const bool fits = IsPDFOptionalContentGroupOn(doc, groups.ArrayAt(i)) == wanted;
    // With 2 on and 3 off, "AllOff" ends at 2, which does not fit. "AnyOff" passes over 2 and ends
    // at 3, which does.
    if (fits != needsAll) return fits;
  }
  // No group has settled it: "All" is fulfilled and "Any" is not, but a membership without groups,
  // such as [null], is shown.
  return needsAll || !hasGroups;
}
