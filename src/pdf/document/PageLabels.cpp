#include "pdf/document/PageLabels.h"

#include <algorithm>
#include <iterator>
#include <map>
#include <unordered_set>

#include "pdf/document/Forgiving.h"
#include "pdf/object/Doc.h"

namespace {

// Each label counts from its first page on. Trees of strangers may lead back into themselves.
class LabelTree {
 public:
  LabelTree(PDFDoc& doc, const PDFObj& root) : numbers_(doc.InternName("Nums")) { Read(root, 0); }

  // That of a page, and where it begins; null before the first one.
  const std::pair<const i32, PDFObj>* Find(i32 page) const {
    const auto next = labels_.upper_bound(page);
    return next == labels_.begin() ? nullptr : &*std::prev(next);
  }

 private:
  void Read(const PDFObj& node, i32 depth) {
    constexpr i32 kDeepest = 32;
    if (node.GetType() != PDFObj::kDict || depth > kDeepest) return;
    if (!seen_.insert(node.AsDict()).second) return;
    const PDFObj numbers = node.DictGet(numbers_), kids = node.DictGet("Kids"_pdf);
    for (i32 i = 1; numbers.GetType() == PDFObj::kArray && i < numbers.ArraySize(); i += 2) {
      const PDFObj label = numbers.ArrayAt(i);
      if (numbers.ArrayAt(i - 1).GetType() != PDFObj::kInt || label.GetType() != PDFObj::kDict) {
        continue;
      }
      labels_.emplace(numbers.ArrayAt(i - 1).GetInt(), label);
    }
    for (i32 i = 0; kids.GetType() == PDFObj::kArray && i < kids.ArraySize(); ++i) {
      Read(kids.ArrayAt(i), depth + 1);
    }
  }

  const PDFAtom numbers_;
  std::map<i32, PDFObj> labels_;
  std::unordered_set<const PDFDict*> seen_;
};

}  // namespace

void MovePDFPageLabels(PDFDoc* doc, const BVArray<i32>& pages) {
  const PDFAtom key = doc->InternName("PageLabels"), start = doc->InternName("St");
  TryPDFEntry([&] {
    const PDFObj root = doc->GetRoot(), old = root.DictGet(key);
    if (old.GetType() != PDFObj::kDict) return;
    const LabelTree tree(*doc, old);
    const PDFObj numbers = PDFObj::NewArray(), result = PDFObj::NewDict();
    const std::pair<const i32, PDFObj>* last = nullptr;
    for (i32 i = 0; i < pages.GetCount(); ++i) {
      const i32 page = pages[i] - 1;
      const auto* const label = tree.Find(page);
      const bool goesOn = i > 0 && label == last && pages[i] == pages[i - 1] + 1;
      last = label;
      if (goesOn) continue;
      const PDFObj own = label ? label->second.Resolve().Clone() : PDFObj::NewDict();
      const i64 number = i64{own.DictGetInt(start, 1)} + page - (label ? label->first : 0);
      own.DictSet(start, static_cast<i32>(std::clamp<i64>(number, 1, INT32_MAX)));
      numbers.ArrayAppend(i);
      numbers.ArrayAppend(own);
    }
    result.DictSet(doc->InternName("Nums"), numbers);
    root.DictSet(key, result);
  });
}
