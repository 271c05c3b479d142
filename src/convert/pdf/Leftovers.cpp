/*
 * Counts objects that stay in colours which the conversion was to replace, and turns the counts
 * into lines of text for each page. During the conversion AddKept, AddGroup and AddHiddenWhite
 * note finds; Report then walks annotations, resources and glyphs, and writes the lists last.
 * Finds go to whatever GetFound names: the innermost step that Collect has open, or else the page.
 * Collect stores what a step found under the object that the step answers, so a second page gets
 * the same finds although seen_ stops a second walk. Streams of forms and glyphs are scanned once
 * and remembered by number.
 */
#include "convert/pdf/Leftovers.h"

#include <algorithm>
#include <utility>

#include "color/space/Colors.h"
#include "convert/pdf/Elements.h"
#include "convert/pdf/SpotColors.h"
#include "pdf/content/PaintScan.h"
#include "pdf/document/ColorSpace.h"
#include "pdf/document/Forgiving.h"
#include "pdf/document/PageContents.h"
#include "pdf/document/PageTree.h"
#include "pdf/document/Resources.h"

namespace {

constexpr i32 kMaxDepth = 8;  // of resources within each other
// Forms that paint forms. Deeper ones are left out.
constexpr i32 kMaxFormDepth = 100;
constexpr i32 kMaxCount = 1000000000;  // forms may paint each other again and again
constexpr char kNotConverted[] = "ColorsNotConverted";

std::string GetTypeText(u32 type) {
  return BVColors::GetTypeName(type).CStr();
}

// Both values are at most kMaxCount, so the largest sum is 2000000000, which an i32 still holds;
// it can be cut after the addition.
void Add(i32& sum, i32 count) {
  sum = std::min(sum + count, kMaxCount);
}

bool ChangesTones(PDFDoc& doc, const PDFObj& state) {
  // TR2 goes before TR where a state has both: TR2 /Default beside a function in TR changes
  // nothing.
  const PDFAtom newer = doc.InternName("TR2");
  const PDFObj function = state.DictGet(state.DictHas(newer) ? newer : doc.InternName("TR"));
  return !function.IsNull() && !function.IsName("Identity"_pdf) && !function.IsName("Default"_pdf);
}

}  // namespace

// Counts what a content paints. Whatever cannot be read is not painted by viewers either.
class PDFLeftovers::Scan : public PDFPaintScan {
 public:
  Scan(const PDFObj& content, PDFLeftovers& owner, Counts& counts)
      : PDFPaintScan(content, PDFGraphicState()), owner_(owner), counts_(counts) {}

 protected:
  void Begin() override {  // glyphs as well
    state_ = initialState_;
    state_.SetDefaults();
  }
  void OnOperator(PDFAtom op, const BVArray<PDFObj>& operands) override {
    // Holds for the rest of the stream. Each stream gets a Scan of its own, so the next glyph
    // begins with false again.
    if (op == doc_->InternName("d1")) isShape_ = true;  // a glyph in the colour of its text
    HandleOperator(op, operands, true);
  }
  void OnPaint(const PDFPaintElement& element) override {
    if (!isShape_) owner_.Count(element, counts_);
  }

 private:
  PDFLeftovers& owner_;
  Counts& counts_;
  bool isShape_ = false;
};

// 0 for what the output has, or may keep. Gray is printed with its black.
u32 PDFLeftovers::GetForeignType(const PDFObj& space) {
  if (space.IsNull() || HasPDFNamedInks(space)) return 0;
  const PDFObj base = GetPDFBaseColorSpace(space);
  // Asked again of the base, since a space without named inks of its own may rest on one that has
  // them.
  const u32 type = HasPDFNamedInks(base) ? 0 : GetPDFColorSpaceType(base);
  if (!type || type == kColorGray) return 0;
  BVICCColorMatcher& matcher = *processor_.GetColorMatcher();
  const BVColorSpaceEntry* const entry = matcher.FindColorSpaceEntry(kUseVector, type);
  // A type that is not set to be converted stays by intention, so it is no leftover.
  if (!entry || !entry->converts) return 0;
  // Worked out once, for the first space that gets this far; 0 stands for not yet known. The
  // process inks step in when the output inks have no channels.
  if (!dstType_) {
    const PDFSpotColors& inks = processor_.GetSpotColors();
    const BVInkColorSpace output = inks.GetDstInks();
    dstType_ = (output.GetChannelCount() ? output : inks.GetProcessInks()).GetColorType();
  }
  return type == dstType_ ? 0 : type;
}

void PDFLeftovers::Count(const PDFPaintElement& element, Counts& counts) {
  if (element.IsForm()) {
    // Each painting of a form adds its whole count: content with 3 RGB objects, painted twice,
    // adds 6. A form that paints itself adds its map to itself, which changes values but inserts
    // no key during the loop.
    for (const auto& [type, count] : CountContent(element.GetObject())) Add(counts[type], count);
    return;
  }
  // An object counts once, under its fill if that is foreign, else under its stroke. A path with
  // both in RGB adds 1, not 2.
  for (const i32 side : {PDFGraphicState::kFill, PDFGraphicState::kStroke}) {
    const u32 type = GetForeignType(GetPDFPaintSpace(element, side));
    if (!type) continue;
    Add(counts[type], 1);
    return;
  }
}

const PDFLeftovers::Counts& PDFLeftovers::CountContent(const PDFObj& stream) {
  // The entry is made before the scan, so that a form met again within itself finds it and the
  // recursion ends. Nested scans add entries while this reference is in use, which an
  // unordered_map allows.
  const auto [place, isNew] = contents_.try_emplace(stream.GetObjNum());
  Counts& counts = place->second;
  if (!isNew || depth_ == kMaxFormDepth) return counts;  // also of a form that paints itself
  ++depth_;
  const auto onDamage = [this](const BVString& what, const PDFObj& object) {
    processor_.ReportDamage(what, object);
  };
  TryPDFEntry([&] {
    Scan(stream, *this, counts).Run(OpenPDFContentStream(stream, onDamage).Get(), nullptr);
  });
  --depth_;
  return counts;
}

void PDFLeftovers::Found::Add(const Found& other) {
  for (const auto& [text, count] : other.kept) ::Add(kept[text], count);
  for (const auto& [text, count] : other.drawn) ::Add(drawn[text], count);
  lines.insert(other.lines.begin(), other.lines.end());
}

// The reference holds only until a step is opened or closed, as open_ may move its entries. Ask
// again instead of keeping it across a call of Collect.
PDFLeftovers::Found& PDFLeftovers::GetFound() {
  return open_.empty() ? pages_[page_ ? page_ : processor_.GetPageNumber()] : open_.back();
}

// Runs the step with an empty Found on top of open_, files the finds under the hash of the answer,
// and passes them on to the enclosing step or page. Steps may nest, and each level passes its sum
// outwards.
PDFObj PDFLeftovers::Collect(const std::function<PDFObj()>& step) {
  struct Opening {
    explicit Opening(std::vector<Found>& open) : open(open) { open.emplace_back(); }
    ~Opening() { open.pop_back(); }
    std::vector<Found>& open;
  };
  PDFObj result;
  Found found;
  {
    // The block must end before GetFound is called below, or the finds would go back to the step
    // itself. If the step throws, the destructor still closes it, and its finds are dropped.
    const Opening opening(open_);
    result = step();
    found = std::move(open_.back());
  }
  const u64 object = result.GetSameHash();
  if (!found.kept.empty() || !found.drawn.empty() || !found.lines.empty()) {
    shared_[object].Add(found);
    shared_[object].object = result;
  }
  // Looked up even if this run found nothing: the second page with the same form gets here with an
  // empty Found, and the entry from the first page serves it.
  const auto known = shared_.find(object);
  if (known == shared_.end()) return result;
  Found& drawer = GetFound();
  // One drawer takes the finds of an object once, so a form that a page draws twice does not
  // double its numbers.
  if (drawer.shared.insert(object).second) drawer.Add(known->second);
  return result;
}

void PDFLeftovers::AddCounts(const Counts& counts, const char* reason, bool isBesidePicture) {
  const bool isDrawnNext =
      processor_.settings.TR_Preprocessing && processor_.settings.TR_Rasterize && !isBesidePicture;
  for (const auto& [type, count] : counts) {
    Found& found = GetFound();
    Add((isDrawnNext ? found.drawn : found.kept)[GetTypeText(type) + ", " + reason], count);
  }
}

void PDFLeftovers::AddKept(const PDFPaintElement& element, const char* reason) {
  // Count reaches GetForeignType, which uses the colour matcher without asking whether there is
  // one.
  if (!processor_.GetReport() || !processor_.GetColorMatcher()) return;
  Counts counts;
  Count(element, counts);
  AddCounts(counts, reason);
}

void PDFLeftovers::AddGroup(const PDFObj& oldSpace, const PDFObj& newSpace) {
  const u32 oldType = GetPDFColorSpaceType(oldSpace), newType = GetPDFColorSpaceType(newSpace);
  if (!oldType || !newType || oldType == newType) return;
  // The text is the key, so several such groups on one page make one line.
  GetFound().lines["transparency is mixed in " + GetTypeText(newType) + ", and was in " +
                   GetTypeText(oldType)] = "TransparencyMixedInOtherColors";
}

void PDFLeftovers::AddHiddenWhite() {
  GetFound().lines[kHiddenWhite] = "OverprintProblem";
}

void PDFLeftovers::Report(const BVArray<PDFObj>& pages) {
  BVReport* const report = processor_.GetReport();
  if (!report || !processor_.GetColorMatcher()) return;
  for (i32 i = 0; i < pages.GetCount(); ++i) {
    const PDFObj page = pages.GetAt(i);
    if (!processor_.IsPageSelected(i) || page.GetType() != PDFObj::kDict) continue;
    // From here on GetFound goes by this number instead of the page being converted. Pages count
    // from 1, as 0 means that none is set.
    page_ = i + 1;
    LookAtAnnotations(page);
    LookAtResources(GetInheritedResources(page), 0);
  }
  for (auto& [page, found] : pages_) {
    // Numbers enter the text only now that they are final; a line made earlier would stay beside
    // its successor.
    for (const auto& [what, count] : found.kept) {
      found.lines[std::to_string(count) + " in " + what] = kNotConverted;
    }
    for (const auto& [what, count] : found.drawn) {
      report->AddToList(kUnlessDrawn,
                        BVString::Format("Page %d: %d in %s", page, count, what.c_str()));
    }
    for (const auto& [text, warning] : found.lines) {
      report->AddToList("PagesToCheck", BVString::Format("Page %d: %s", page, text.c_str()));
      processor_.Warn(warning);
    }
  }
  PDFDoc& doc = *processor_.GetDoc();
  if (doc.GetRoot().DictHas(doc.InternName("Collection"))) {
    report->AddToList("PagesToCheck", "Portfolio: its documents are not converted");
    processor_.Warn(kNotConverted);
  }
}

void PDFLeftovers::LookAtAnnotations(const PDFObj& page) {
  const PDFAtom state = processor_.GetDoc()->InternName("AS");
  const PDFObj list = page.DictGet("Annots"_pdf).Resolve();
  if (list.GetType() != PDFObj::kArray) return;
  Collect([&] {
    // The list is answered in either case, because Collect needs it as the key to the finds of the
    // first visit.
    if (!seen_.insert(list.GetSameHash()).second) return list;  // which pages may share
    ForEachGoodEntry(GetPDFAnnotations(page), [&](const PDFObj& annotation) {
      const PDFObj appearances = annotation.DictGet("AP"_pdf);
      if (appearances.IsNull() || GetPDFAnnotationFlags(annotation) & kPDFHidden) return;
      PDFObj shown = appearances.DictGet("N"_pdf);
      // An appearance with several states is a dictionary of streams, and AS names the one that
      // shows.
      if (shown.GetType() == PDFObj::kDict) {
        shown = PDFObj(shown.DictGet(annotation.DictGetName(state, PDFAtom())));
      }
      // CountContent remembers streams by object number, so it takes only those that are referred
      // to.
      if (shown.IsRef() && shown.GetType() == PDFObj::kStream) {
        // An annotation that is not printed is beside the picture of the page, and stays in the
        // list even when the page is drawn.
        AddCounts(CountContent(shown), "annotations",
                  !IsPDFAnnotationPrinted(processor_.GetDoc(), annotation));
      }
    });
    return list;
  });
}

void PDFLeftovers::LookAtResources(const PDFObj& resources, i32 depth) {
  if (resources.GetType() != PDFObj::kDict || depth == kMaxDepth) return;
  const PDFObj object = resources.Resolve();
  Collect([&] {
    // Also ends the walk where a form refers back to resources that are still being looked at.
    if (!seen_.insert(object.GetSameHash()).second) return object;
    const auto forEach = [&](PDFAtom category, auto&& look) {
      const PDFObj entries = resources.DictGet(category).Resolve();
      if (entries.GetType() != PDFObj::kDict) return;
      // A step of its own for each category, as different resources may share one dictionary of
      // fonts or forms.
      Collect([&] {
        if (!seen_.insert(entries.GetSameHash()).second) return entries;  // of other resources, too
        for (i32 i = 0; i < entries.DictSize(); ++i) {
          const PDFObj entry = entries.DictValueAt(i);
          if (entry.GetType() == PDFObj::kDict || entry.GetType() == PDFObj::kStream) look(entry);
        }
        return entries;
      });
    };
    forEach("Font"_pdf, [&](const PDFObj& font) { LookAtGlyphs(font); });
    forEach("ExtGState"_pdf, [&](const PDFObj& state) {
      if (!ChangesTones(*processor_.GetDoc(), state)) return;
      GetFound().lines["transfer functions that were made for the old colors"] =
          "TransferFunctions";
    });
    for (const PDFAtom category : {"XObject"_pdf, "Pattern"_pdf}) {
      forEach(category, [&](const PDFObj& drawn) {
        LookAtResources(drawn.DictGet("Resources"_pdf), depth + 1);
      });
    }
    return object;
  });
}

void PDFLeftovers::LookAtGlyphs(const PDFObj& font) {
  PDFDoc& doc = *processor_.GetDoc();
  if (!font.DictGet("Subtype"_pdf).IsName(doc.InternName("Type3"))) return;
  const PDFObj object = font.Resolve();
  Collect([&] {
    if (!seen_.insert(object.GetSameHash()).second) return object;
    const PDFObj glyphs = font.DictGet(doc.InternName("CharProcs"));
    if (glyphs.GetType() != PDFObj::kDict) return object;
    for (i32 i = 0; i < glyphs.DictSize(); ++i) {
      const PDFObj glyph = glyphs.DictValueAt(i);
      // Glyphs that only give a shape come back with empty counts, and add nothing.
      if (glyph.IsRef() && glyph.GetType() == PDFObj::kStream) {
        AddCounts(CountContent(glyph), "glyphs of a font");
      }
    }
    return object;
  });
}
