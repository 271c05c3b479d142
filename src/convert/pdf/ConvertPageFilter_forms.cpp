// What forms share. A form is converted once for all places that make the same of it; what that
// depends on is noted while it is converted, and written into the key here. Fonts, tiles, masks and
// whatever else draws and stays as it is may lack resources as well, and gets those of the place.
#include <bit>
#include <iterator>
#include <set>

#include "convert/pdf/ConvertPageFilter.h"
#include "convert/pdf/Elements.h"
#include "convert/pdf/Images.h"
#include "convert/pdf/Overprint.h"
#include "pdf/content/PaintScan.h"
#include "pdf/document/Forgiving.h"
#include "pdf/document/PageContents.h"
#include "pdf/document/PageTree.h"
#include "pdf/document/Resources.h"

namespace {

constexpr i32 kFill = PDFGraphicState::kFill, kStroke = PDFGraphicState::kStroke;
constexpr size_t kMostForms = 100;  // that a glyph, tile or mask draws, also within each other

constexpr i32 kFirstState = PDFFormNotes::kFillAlpha, kFirstStyle = 1 << 13;
constexpr i32 kTransparency = kFirstStyle - kFirstState;

BVString Write(double value) {
  return BVString::Format("%.9g", value);
}

BVString DescribeRendering(const PDFColorProcessor& processor, const PDFGraphicState& state) {
  BVString text =
      BVString(state.GetRenderingIntent().CStr()) + " " + state.GetBlackPointCompensation().CStr();
  for (const char* const transfer : {"TR", "TR2"}) {
    const PDFAtom key = processor.GetDoc()->InternName(transfer);
    text += " " + processor.Describe(state.GetExtGStateEntry(key));
  }
  return text;
}

// The values of PDFFormNotes::kLineStyle, those of kTextStyle, and kRendering.
using State = PDFGraphicState;
constexpr BVString (*kStyles[])(const PDFColorProcessor& processor, const State& state) = {
    [](const PDFColorProcessor&, const State& state) { return Write(state.GetLineWidth()); },
    [](const PDFColorProcessor&, const State& state) { return Write(state.GetLineCap()); },
    [](const PDFColorProcessor&, const State& state) { return Write(state.GetLineJoin()); },
    [](const PDFColorProcessor&, const State& state) { return Write(state.GetMiterLimit()); },
    [](const PDFColorProcessor&, const State& state) { return Write(state.GetStrokeAdjustment()); },
    [](const PDFColorProcessor&, const State& state) {
      BVString dashes = Write(state.GetDashPhase());
      for (const double length : state.GetDashArray()) dashes += " " + Write(length);
      return dashes;
    },
    [](const PDFColorProcessor&, const State& state) { return Write(state.GetFontSize()); },
    [](const PDFColorProcessor&, const State& state) { return Write(state.GetCharSpacing()); },
    [](const PDFColorProcessor&, const State& state) { return Write(state.GetWordSpacing()); },
    [](const PDFColorProcessor&, const State& state) {
      return Write(state.GetHorizontalScaling());
    },
    [](const PDFColorProcessor&, const State& state) { return Write(state.GetLeading()); },
    [](const PDFColorProcessor&, const State& state) { return Write(state.GetTextRise()); },
    [](const PDFColorProcessor&, const State& state) { return Write(state.GetTextRenderMode()); },
    [](const PDFColorProcessor& processor, const State& state) {
      return processor.Describe(state.GetFontObject());
    },
    DescribeRendering,
};

constexpr i32 kStateCount = 5 + std::size(kStyles);  // of bits

// What decisions see of one value of the state. Opaque, "Normal" and no mask are empty.
BVString DescribeValue(const PDFColorProcessor& processor, i32 reading,
                       const PDFGraphicState& state) {
  switch (reading) {
    case PDFFormNotes::kFillAlpha:
    case PDFFormNotes::kStrokeAlpha:
      return state.GetAlpha(reading == PDFFormNotes::kStrokeAlpha) == 1 ? "" : "1";
    case PDFFormNotes::kBlendMode:
      return state.GetBlendMode() == "Normal"_pdf ? "" : state.GetBlendMode().CStr();
    case PDFFormNotes::kIsMasked:
    case PDFFormNotes::kSoftMask: {
      const PDFObj& mask = state.GetExtGStateEntry("SMask"_pdf);
      if (mask.GetType() != PDFObj::kDict) return "";
      return reading == PDFFormNotes::kIsMasked ? "1" : processor.Describe(mask);
    }
    default:
      return kStyles[std::countr_zero(static_cast<u32>(reading / kFirstStyle))](processor, state);
  }
}

// A group begins without transparency, whoever draws it.
bool IsGroup(const PDFObj& form) {
  return form.DictHas("Group"_pdf);
}

// Finds what a content names and has not, also by the forms that it draws. Each is looked at once.
class NameFinder : public PDFPaintScan {
 public:
  NameFinder(const PDFObj& content, PDFPageFilter* drawer, std::set<u64>& seen)
      : PDFPaintScan(content, PDFGraphicState(), drawer), seen_(seen) {}

  // Damage is for whoever converts the content to tell.
  void Find() {
    TryPDFEntry([this] {
      Run(OpenPDFContentStream(content_, [](const BVString&, const PDFObj&) {}).Get(), nullptr);
    });
  }

 protected:
  void Begin() override {  // glyphs as well
    state_ = initialState_;
    state_.SetDefaults();
  }
  void OnPaint(const PDFPaintElement& element) override {
    const PDFObj object = element.GetObject();
    if (element.IsForm() && seen_.size() < kMostForms &&
        seen_.insert(object.GetSameHash()).second) {
      NameFinder(object, this, seen_).Find();
    }
  }

 private:
  std::set<u64>& seen_;
};

}  // namespace

const PDFGraphicState& PDFConvertPageFilter::Read(i32 values, const PDFGraphicState& state) {
  if (!drawnState_) return state;
  if (IsGroup(content_)) values &= ~kTransparency;
  for (i32 i = 0, reading = kFirstState; i < kStateCount; ++i, reading *= 2) {
    const bool isNew = values & reading && !(notes_.readings & reading);
    if (isNew && DescribeValue(processor_, reading, state) ==
                     DescribeValue(processor_, reading, drawnState_)) {
      notes_.readings |= reading;
    }
  }
  return state;
}

// Each conversion may find out more about the form. The notes on `result` are the newest.
BVString PDFConvertPageFilter::DescribeDrawing(const PDFPaintElement& element,
                                               const PDFObj& result) {
  BVString text;
  const bool preserves = settings_.PreserveOverprint;
  const bool overprints = state_.GetOverprint(kFill) || state_.GetOverprint(kStroke);
  if ((preserves || settings_.HandleCompositePaint) && overprints) {
    text += BVString::Format("/%d%d", state_.GetOverprint(kFill), state_.GetOverprint(kStroke));
  }
  if (preserves && state_.GetOverprintMode()) text += "/OPM";
  if (IsCutByBox(element)) {
    const PDFMatrix& m = state_.GetCTM();
    text += BVString::Format("/%.9g %.9g %.9g %.9g %.9g %.9g", m.a, m.b, m.c, m.d, m.e, m.f);
    if (convertBox_.IsSet()) {  // that of the page
      text += BVString::Format(" in %.9g %.9g %.9g %.9g", convertBox_.GetLeft(),
                               convertBox_.GetBottom(), convertBox_.GetWidth(),
                               convertBox_.GetHeight());
    }
  }
  if (IsOnRuledLayer()) text += "/OC";
  if (settings_.SetTransparencyCS)
    text += "/CS " + processor_.Describe(GetPDFMixingSpaceAround(this));
  PDFFormNotes& notes = processor_.EditFormNotes(element.GetObject());
  if (!result.IsNull()) {
    const PDFFormNotes& found = processor_.EditFormNotes(result);
    notes.readings |= found.readings;
    notes.resources.insert(found.resources.begin(), found.resources.end());
  }
  for (i32 i = 0, reading = kFirstState; i < kStateCount; ++i, reading *= 2) {
    if (!(notes.readings & reading)) continue;
    const BVString value = DescribeValue(processor_, reading, state_);
    if (!value.IsEmpty()) text += BVString::Format("/%d=", reading) + value;
  }
  text += DescribeResources(notes.resources);
  for (const i32 side : {kFill, kStroke}) {
    const PDFPaintedColor& source = drawnColors_[side]->source;
    if (preserves && (notes.readings & (PDFFormNotes::kDependsOnKind << side))) {
      const i32 kind = GetOverprintKind(processor_, source, drawnColors_[side]->result);
      text += BVString::Format("/%d:%d", side, kind);
    }
    if (!(notes.readings & (PDFFormNotes::kDependsOnColor << side))) continue;
    text += BVString::Format("/%d#", side) + processor_.Describe(source.space) + " " +
            processor_.Describe(source.pattern);
    for (const PDFObj& value : source.values) {
      text += value.GetType() == PDFObj::kName ? BVString(" ") + value.GetName().CStr()
                                               : BVString::Format(" %.9g", value.GetReal());
    }
  }
  return text;
}

// What the names stand for here.
BVString PDFConvertPageFilter::DescribeResources(const std::set<PDFResourceName>& names) {
  BVString text;
  for (const PDFResourceName& row : names) {
    const PDFObj object = GetResource(row.category, row.name);
    if (object.IsNull()) continue;
    text += BVString("/") + row.category.CStr() + "/" + row.name.CStr() + " " +
            processor_.Describe(object);
  }
  return text;
}

PDFObj PDFConvertPageFilter::ConvertForm(const PDFPaintElement& element) {
  for (const i32 side : {kFill, kStroke}) drawnColors_[side] = ResolveColor(side, element);
  const PDFObj converted = processor_.ProcessForm(
      element.GetObject(), state_, this,
      [&](const PDFObj& result) { return DescribeDrawing(element, result); });
  PlaceImages(converted, state_.GetCTM());
  const i32 readings = processor_.EditFormNotes(converted).readings;
  Read(readings, state_);  // what the form has from here, this content may have from elsewhere
  for (const i32 side : {kFill, kStroke}) {
    if (written_.inherits[side]) {
      const i32 ofColor = PDFFormNotes::kDependsOnKind | PDFFormNotes::kDependsOnColor;
      notes_.readings |= readings & (ofColor << side);
    }
    if (!(readings & (PDFFormNotes::kPaints << side))) continue;
    const bool needsNames = readings & (PDFFormNotes::kNeedsInkNames << side);
    WriteColor(side, needsNames ? NameInks(side, drawnColors_[side]) : drawnColors_[side]);
  }
  WriteOverprint(state_.GetOverprint(kFill), state_.GetOverprint(kStroke));
  WriteOverprintMode(state_.GetOverprintMode());
  return converted;
}

// Pages tell where their images are; forms keep it in mind for whoever draws them.
void PDFConvertPageFilter::PlaceImage(PDFPlacedImage placed, const PDFMatrix& matrix) {
  if (!processor_.GetImages().NeedsPlaces()) return;
  PDFMatrix place = matrix;
  if (drawnState_) {
    if (drawnState_.GetCTM().GetArea() == 0) return;
    place = place * drawnState_.GetCTM().MakeInverse();
  }
  if (isPage_) {
    const double unit = GetPDFPageUnit(doc_, content_);
    place = place * PDFMatrix{unit, 0, 0, unit, 0, 0};
  }
  placed.sides = placed.sides * place;
  placed.area *= std::abs(place.GetArea());
  if (isPage_) return processor_.GetImages().AddPlaces(placed);
  const auto [known, isNew] = notes_.images.try_emplace(placed.image.GetSameHash(), placed);
  if (!isNew) known->second.Add(placed);
}

// Those of a form or tile that is drawn with this matrix.
void PDFConvertPageFilter::PlaceImages(const PDFObj& content, const PDFMatrix& matrix) {
  const auto& images = processor_.EditFormNotes(content).images;
  if (images.empty()) return;
  const PDFMatrix begin = ReadPDFMatrix(content.DictGet("Matrix"_pdf)) * matrix;
  for (const auto& [hash, placed] : images) PlaceImage(placed, begin);
}

// Resources

// The object itself, if it has resources or needs none. Else it gets a copy for each place where
// its names stand for something else.
PDFObj PDFConvertPageFilter::LendResources(const PDFObj& object) {
  const PDFObj::Type type = object.GetType();
  if ((type != PDFObj::kDict && type != PDFObj::kStream) ||
      !object.DictGet("Resources"_pdf).IsNull()) {
    return object;
  }
  // Any number of fonts may have the same glyphs, which are searched once.
  const PDFObj glyphs = object.DictGet(doc_->InternName("CharProcs"));
  const bool isFont = glyphs.GetType() == PDFObj::kDict;
  const PDFObj& drawn = isFont ? glyphs : object;
  PDFFormNotes& notes = processor_.EditFormNotes(drawn);
  std::set<PDFResourceName>& names = notes.resources;
  std::set<u64> searched;  // one drawing may serve for many glyphs
  const auto findNames = [&](const PDFObj& content) {
    if (content.GetType() != PDFObj::kStream) return;
    if (!searched.insert(content.GetSameHash()).second) return;
    std::set<u64> seen;
    NameFinder finder(content, this, seen);
    finder.Find();
    names.insert(finder.GetBorrowedNames().begin(), finder.GetBorrowedNames().end());
  };
  const auto findAllNames = [&] {
    searched.clear();
    findNames(drawn);
    for (i32 i = 0; isFont && i < glyphs.DictSize(); ++i) findNames(glyphs.DictValueAt(i));
  };
  if (!notes.isSearched) findAllNames();
  notes.isSearched = true;
  const BVString meaning = DescribeResources(names);
  if (meaning.IsEmpty()) return object;
  const auto makeResources = [&] {
    findAllNames();  // forms that it draws here may name others
    const PDFObj resources = doc_->NewDict(false);
    for (const PDFResourceName& row : names) {
      const PDFObj entry = GetResource(row.category, row.name);
      if (entry.IsNull()) continue;
      if (!resources.DictHas(row.category)) resources.DictSet(row.category, doc_->NewDict(false));
      resources.DictGet(row.category).DictSet(row.name, entry);
    }
    return isFont ? doc_->AddObject(resources) : resources;
  };
  return processor_.ConvertOnce(object, "with" + meaning, [&] {
    const PDFObj copy = doc_->Duplicate(object);
    copy.DictSet(
        "Resources"_pdf,
        isFont ? processor_.ConvertOnce(glyphs, "with" + meaning, makeResources) : makeResources());
    return copy;
  });
}

// Fonts made of drawings. Any number of contents may have the list, which is searched for them
// once.
PDFObj PDFConvertPageFilter::LendToFonts(const PDFObj& fonts) {
  PDFFormNotes& notes = processor_.EditFormNotes(fonts);
  for (i32 i = 0; !notes.isSearched && i < fonts.DictSize(); ++i) {
    const PDFObj font = fonts.DictValueAt(i);
    const bool borrows = IsFontOfDrawings(font) && font.DictGet("Resources"_pdf).IsNull();
    if (borrows) notes.resources.insert({"Font"_pdf, fonts.DictKeyAt(i)});
  }
  notes.isSearched = true;
  std::vector<std::pair<PDFAtom, PDFObj>> changed;
  BVString meaning = "with";
  for (const PDFResourceName& row : notes.resources) {
    const PDFObj font = fonts.DictGet(row.name), lent = LendResources(font);
    if (PDFObj::IsSame(lent, font)) continue;
    changed.emplace_back(row.name, lent);
    meaning += " " + processor_.Describe(lent);
  }
  if (changed.empty()) return fonts;
  return processor_.ConvertOnce(fonts, meaning, [&] {
    const PDFObj copy = fonts.Resolve().Clone();
    for (const auto& [name, font] : changed) copy.DictSet(name, font);
    return fonts.IsRef() ? doc_->AddObject(copy) : copy;
  });
}

PDFObj PDFConvertPageFilter::LendToMask(const PDFObj& state) {
  if (state.GetType() != PDFObj::kDict) return state;
  const PDFObj mask = state.DictGet("SMask"_pdf);
  const PDFObj form = mask.GetType() == PDFObj::kDict ? PDFObj(mask.DictGet("G"_pdf)) : PDFObj();
  if (form.IsNull()) return state;
  const PDFObj lent = processor_.GetImages().PlanMask(LendResources(form));
  PlaceImages(lent, state_.GetCTM());
  if (PDFObj::IsSame(lent, form)) return state;
  return processor_.ConvertOnce(state, "with " + processor_.Describe(lent), [&] {
    const PDFObj ownMask = mask.Resolve().Clone(), own = state.Resolve().Clone();
    ownMask.DictSet("G"_pdf, lent);
    own.DictSet("SMask"_pdf, ownMask);
    return own;
  });
}

void PDFConvertPageFilter::LendToAnnotations() {
  const PDFObj list = isPage_ ? PDFObj(content_.DictGet("Annots"_pdf)) : PDFObj();
  if (list.GetType() != PDFObj::kArray) return;
  // Pages may share a list; what the first one lends stays there.
  processor_.ConvertOnce(list, "with its page", [&] {
    ForEachGoodEntry(GetPDFAnnotations(content_), [&](const PDFObj& annotation) {
      LendToAppearances(annotation.DictGet("AP"_pdf), 2);
    });
    return list;
  });
}

// Streams, in a dictionary for each use and maybe one for each state.
void PDFConvertPageFilter::LendToAppearances(const PDFObj& value, i32 levels) {
  if (value.GetType() != PDFObj::kDict || levels == 0) return;
  for (i32 i = 0; i < value.DictSize(); ++i) {
    const PDFObj entry = value.DictValueAt(i);
    if (entry.GetType() == PDFObj::kStream) {
      value.DictSetValueAt(i, LendResources(entry));
    } else {
      LendToAppearances(entry, levels - 1);
    }
  }
}
