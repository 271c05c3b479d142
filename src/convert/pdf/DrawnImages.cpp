/*
 * Scans what pages draw, directly or through forms, masks, tiles, glyphs and appearances of notes,
 * and keeps for each image how often and how large it is drawn. A nested Scan starts for each
 * content not met before, and its result is stored after those of what it draws, with sizes in its
 * own units. Fit walks this list backwards, multiplying uses from the pages down to the images,
 * and replaces images with many needless pixels. FindLoads walks it forwards and sums pixels up to
 * the pages. Both cover only the pages added before.
 */
#include "convert/pdf/DrawnImages.h"

#include <algorithm>
#include <cmath>

#include "pdf/content/PaintScan.h"
#include "pdf/document/Forgiving.h"
#include "pdf/document/PageContents.h"
#include "pdf/document/PageTree.h"

namespace {

// What is damaged ends there.
const auto kIgnoreDamage = [](const BVString&, const PDFObj&) {};

// The longest that a line of length 1 can become.
double FindStretch(const PDFMatrix& matrix) {
  // The larger singular value of the matrix. For 3 0 0 4 the sum is 25 and the area 12, so the
  // inner root is that of 625 - 576, which is 7, and half of 25 + 7 is 16: a stretch of 4.
  const double sum = matrix.a * matrix.a + matrix.b * matrix.b + matrix.c * matrix.c +
                     matrix.d * matrix.d,
               area = matrix.GetArea();
  // Turns and even scalings have a difference of 0 here, which rounding can make negative. Without
  // the maximum the root would be NaN.
  return std::sqrt((sum + std::sqrt(std::max(sum * sum - 4 * area * area, 0.))) / 2);
}

bool IsSlanted(const PDFMatrix& matrix) {
  constexpr double kTiny = 1e-4;
  // The limit grows with the matrix, so rounding errors count as little at large scales as at
  // small ones. A quarter turn has a and d near 0 and is not slanted.
  const double size = kTiny * FindStretch(matrix);
  return std::max(std::abs(matrix.b), std::abs(matrix.c)) > size &&
         std::max(std::abs(matrix.a), std::abs(matrix.d)) > size;
}

double CountPixelsOf(const PDFObj& image) {
  double pixels = 0;
  for (const PDFObj& drawn : {image, PDFObj(image.DictGet("SMask"_pdf))}) {
    TryPDFEntry([&] {
      constexpr double kBit = 1. / 8;
      const bool isThin = drawn.DictGet("BitsPerComponent"_pdf).IsIntValue(1);
      // A double, since the product of two integers may not fit one: 50000 by 50000 are 2.5e9.
      const double width = drawn.DictGetInt("Width"_pdf, 0);
      pixels += std::max(width * drawn.DictGetInt("Height"_pdf, 0), 0.) * (isThin ? kBit : 1);
    });
  }
  return pixels;
}

}  // namespace

class PDFDrawnImages::Scan : public PDFPaintScan {
 public:
  Scan(const PDFObj& content, Scan* drawnBy, PDFDrawnImages& all)
      : PDFPaintScan(content, PDFGraphicState(), drawnBy),
        all_(all),
        depth_(drawnBy ? drawnBy->depth_ + 1 : 0) {}

  // Of a font, each of its glyphs, which use its resources.
  void Look() {
    const PDFObj& content = GetContentObject();
    if (!IsFontOfDrawings(content)) {
      return Run(OpenPDFContentStream(content, kIgnoreDamage).Get(), nullptr);
    }
    const PDFObj glyphs = content.DictGet(doc_->InternName("CharProcs"));
    if (glyphs.GetType() != PDFObj::kDict) return;
    // The font is used 0 times at infinite size, so these single uses add no load but keep the
    // images of glyphs as they are.
    for (i32 i = 0; i < glyphs.DictSize(); ++i) AddContent(glyphs.DictValueAt(i), 1, 1);
  }

  // What a note shows fills its place.
  void AddNote(const PDFObj& note) {
    const PDFRect place(note.DictGet("Rect"_pdf));
    for (const PDFObj& look : GetPDFAppearances(note)) {
      const PDFRect box = PDFRect(look.DictGet("BBox"_pdf));
      const PDFMatrix matrix = ReadPDFMatrix(look.DictGet("Matrix"_pdf));
      // The size of the upright box around the transformed BBox. A place of 100 by 50 for a box of
      // 10 by 10 gives the ratios 10 and 5, and the larger counts. The matrix itself is applied
      // once more by Begin, when the appearance is scanned as a form.
      const double width =
                       std::abs(matrix.a) * box.GetWidth() + std::abs(matrix.c) * box.GetHeight(),
                   height =
                       std::abs(matrix.b) * box.GetWidth() + std::abs(matrix.d) * box.GetHeight();
      AddContent(look, std::max(place.GetWidth() / width, place.GetHeight() / height), 1);
    }
  }

  Content drawn;

 protected:
  void Begin() override {
    state_ = initialState_;
    state_.SetDefaults();
    const bool isForm = content_.DictGet("Subtype"_pdf).IsName("Form"_pdf);
    // Only forms start with their own matrix. That of a tile is already in the stretch from
    // LookAtPattern and would count twice.
    if (isForm) matrix_ = ReadPDFMatrix(content_.DictGet("Matrix"_pdf));
    state_.ConcatMatrix(matrix_);
  }
  void OnOperator(PDFAtom op, const BVArray<PDFObj>& operands) override {
    // This comes first, so that the font and matrix read below are those that the operator leaves.
    HandleOperator(op, operands, true);
    const PDFOperator id = GetPDFOperator(op);
    // Nobody looks at how large glyphs are drawn.
    const bool isFont = id == PDFOperator::kFont && IsFontOfDrawings(state_.GetFontObject());
    if (isFont) AddContent(state_.GetFontObject(), HUGE_VAL, 0);
    if (operands.IsEmpty() || operands.Last().GetType() != PDFObj::kName) return;
    const bool isPattern = id == PDFOperator::kFillColorN || id == PDFOperator::kStrokeColorN;
    if (id == PDFOperator::kExtGState) LookAtMask(operands.Last().GetName());
    if (isPattern) LookAtPattern(operands.Last().GetName());
  }
  void OnPaint(const PDFPaintElement& element) override {
    const PDFMatrix& matrix = state_.GetCTM();
    const bool isSlanted = IsSlanted(matrix);
    if (element.IsForm()) AddContent(element.GetObject(), FindStretch(matrix), 1, isSlanted);
    if (!element.IsImage()) return;
    drawn.load.isSlanted |= isSlanted;
    // An inline image has no entry among the images, so Fit passes it by and its pixels go
    // straight into the load of this content.
    if (element.IsInlineImage()) {
      drawn.load.pixels += CountPixelsOf(element.GetObject());
      return;
    }
    // What draws pages picks one pixel for each place: from twice as many edges are the smoothest,
    // and nearer to their place than from all. Each pixel of a slanted image is a path to it.
    constexpr double kFine = 2, kPath = 10;
    // An image fills the unit square, so the lengths of (a, b) and (c, d) are its sides. With 20 0
    // 0 10 it needs 40 by 20 pixels, and with the quarter turn 0 20 -10 0 the same.
    const double fine = isSlanted ? 1 : kFine;
    Add(drawn.images[all_.AddImage(element.GetObject())], isSlanted ? kPath : 1,
        fine * std::hypot(matrix.a, matrix.b), fine * std::hypot(matrix.c, matrix.d));
  }

 private:
  static constexpr i32 kMaxDepth = 30;

  static void Add(Use& use, double times, double width, double height) {
    use.times += times;
    use.width = std::max(use.width, width);
    use.height = std::max(use.height, height);
  }
  void AddContent(const PDFObj& content, double stretch, double times, bool isSlanted = false) {
    // Bounds the recursion through nested scans, which would otherwise use up the stack.
    if (depth_ == kMaxDepth) return;
    const size_t place = all_.AddContent(content, this);
    if (place == kOpen) return;  // it draws itself
    Use& use = drawn.contents[place];
    Add(use, times, stretch, stretch);
    use.isSlanted |= isSlanted;
  }
  // It is drawn each time that one sets it.
  void LookAtMask(PDFAtom name) {
    TryPDFEntry([&] {
      const PDFObj mask = GetResource("ExtGState"_pdf, name).DictGet("SMask"_pdf);
      const PDFObj form =
          mask.GetType() == PDFObj::kDict ? PDFObj(mask.DictGet("G"_pdf)) : PDFObj();
      // The mask can also be a name such as None, which draws nothing.
      if (form.GetType() == PDFObj::kStream) AddContent(form, FindStretch(state_.GetCTM()), 1);
    });
  }
  // A tile is drawn once, and copied. It lies on the page or form, wherever that paints with it.
  void LookAtPattern(PDFAtom name) {
    TryPDFEntry([&] {
      const PDFObj pattern = GetResource("Pattern"_pdf, name);
      // Patterns of gradients are dictionaries without content.
      if (pattern.GetType() != PDFObj::kStream) return;
      AddContent(pattern, FindStretch(ReadPDFMatrix(pattern.DictGet("Matrix"_pdf)) * matrix_), 0);
    });
  }

  PDFDrawnImages& all_;
  const i32 depth_;
  PDFMatrix matrix_;  // of a form, in which it begins
};

size_t PDFDrawnImages::AddImage(const PDFObj& image) {
  // The size is taken before the insertion and is the index that push_back fills. A known image
  // keeps its old place.
  const auto [place, isNew] = imagePlaces_.try_emplace(image.GetSameHash(), images_.size());
  if (isNew) images_.push_back({image, {}});
  return place->second;
}

size_t PDFDrawnImages::AddContent(const PDFObj& content, Scan* drawnBy) {
  const bool borrows = content.DictGet("Resources"_pdf).IsNull();
  // Without own resources, the same content can draw other images under each parent, so the key
  // holds what it borrows.
  const u64 resources = borrows ? drawnBy->GetResources(false).GetSameHash() : 0;
  // The entry exists before the scan, so a content that reaches itself finds kOpen and stops.
  // Iterators of a map survive the insertions made meanwhile.
  const auto [place, isNew] = contentPlaces_.try_emplace({content.GetSameHash(), resources}, kOpen);
  if (!isNew) return place->second;
  Scan scan(content, drawnBy, *this);
  TryPDFEntry([&] { scan.Look(); });
  scan.drawn.object = content;
  // Only now, after the nested scans have stored theirs: FindUses and FindLoads rely on this
  // order.
  contents_.push_back(std::move(scan.drawn));
  return place->second = contents_.size() - 1;
}

void PDFDrawnImages::AddPage(const PDFObj& page, double resolution) {
  Scan scan(page, nullptr, *this);
  TryPDFEntry([&] {
    scan.Run(OpenPDFPageContents(page.DictGet("Contents"_pdf), kIgnoreDamage).Get(), nullptr);
  });
  ForEachGoodEntry(GetPDFAnnotations(page), [&](const PDFObj& note) { scan.AddNote(note); });
  pages_.emplace_back(contents_.size(), resolution);
  contents_.push_back(std::move(scan.drawn));
}

// Whatever draws others has its own uses by the time that these get theirs.
void PDFDrawnImages::FindUses() {
  std::vector<Use> uses(contents_.size());
  const auto add = [](Use& use, const Use& own, const Use& by) {
    use.times += own.times * by.times;
    use.width = std::max(use.width, own.width * by.width);
    use.height = std::max(use.height, own.height * by.height);
  };
  for (const auto& [place, resolution] : pages_) uses[place] = {1, resolution, resolution};
  for (Image& image : images_) image.use = {};
  // A form drawn 3 times that draws an image twice gives it 6 uses. Sizes multiply likewise, but
  // the largest wins.
  for (size_t i = contents_.size(); i-- > 0;) {
    for (const auto& [place, use] : contents_[i].contents) add(uses[place], use, uses[i]);
    for (const auto& [place, use] : contents_[i].images) add(images_[place].use, use, uses[i]);
  }
}

bool PDFDrawnImages::Fit() {
  constexpr double kWorthIt = 1e8;  // pixels, which take a second
  FindUses();
  constexpr double kOften = 8;
  PDFSmallerImages packed, plain(false);
  bool isAny = false;
  // Infinite sizes become 1e6, which a cast to i32 can hold, and sizes below one pixel become 1.
  const auto fit = [](double length) { return static_cast<i32>(std::clamp(length, 1., 1e6)); };
  for (const Image& image : images_) {
    const PDFImageSize size{fit(image.use.width), fit(image.use.height)};
    // Counting the new pixels twice leaves images alone that would keep half of them or more.
    const double saved = CountPixelsOf(image.object) - 2. * size.width * size.height;
    if (image.use.times * saved > kWorthIt) {
      // The operator evaluates its right side even if isAny is already true, so later images are
      // replaced too.
      isAny |= (image.use.times < kOften ? packed : plain).Replace(image.object, size);
    }
  }
  return isAny;
}

std::vector<PDFDrawnImages::Load> PDFDrawnImages::FindLoads() const {
  std::vector<Load> loads, images;
  for (const Image& image : images_) images.push_back({CountPixelsOf(image.object), false});
  const auto add = [](Load& sum, const std::map<size_t, Use>& uses, const std::vector<Load>& all) {
    for (const auto& [place, use] : uses) {
      if (use.times > 0) sum.pixels += use.times * all[place].pixels;
      // A slanted form counts only if there are pixels in it; slanted text alone does not.
      sum.isSlanted |= all[place].isSlanted || (use.isSlanted && all[place].pixels > 0);
    }
  };
  // What a content draws stands before it, so its load is already in the list.
  for (const Content& content : contents_) {
    Load sum = content.load;
    add(sum, content.contents, loads);
    add(sum, content.images, images);
    loads.push_back(sum);
  }
  std::vector<Load> result;
  for (const auto& page : pages_) result.push_back(loads[page.first]);
  return result;
}
