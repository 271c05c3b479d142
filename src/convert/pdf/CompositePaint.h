// Two objects that are painted in the same place, the second one over the first. Where it
// overprints, the page shows the inks of both, which a conversion of each for itself would lose;
// such a pair becomes one object that paints them all. Where it hides the first one, that can go.
#pragma once

#include <vector>

#include "color/space/InkColorSpace.h"
#include "convert/pdf/ColorProcessor.h"
#include "pdf/content/Element.h"

class BVPixMap;

struct PDFCompositePaint {
  enum Outcome : u32 { kNotNeeded = 0, kFailed = 1, kRemoved = 2, kCombined = 3 };
  // As the log of a conversion numbers them. The first ones concern all objects, others images,
  // shadings, or text and paths.
  enum Reason : u32 {
    kNoReason = 0,
    kClip = 1,
    kPlacement = 2,
    kTransparency = 3,
    kNoOverprint = 4,
    kSameInks = 5,
    kOverAll = 6,  // the separation "All"
    kColorSpace = 7,
    kBelowAll = 8,
    kShadingBox = 9,
    kShadingType = 10,
    kIndexedShading = 11,
    kShadingGeometry = 12,
    kOtherKind = 13,  // or another layer
    kOperator = 14,
    kPath = 15,
    kLineWidth = 16,
    kLineCap = 17,
    kLineJoin = 18,
    kDashPhase = 19,
    kMiterLimit = 20,
    kStrokeAdjustment = 21,
    kDashArray = 22,
    kText = 23,
    kTextPosition = 24,
    kCharSpacing = 25,
    kWordSpacing = 26,
    kFont = 27,
    kFontSize = 28,
    kLeading = 29,
    kTextRenderMode = 30,
    kTextRise = 31,
    kHorizontalScaling = 32,
    kPattern = 33,
    kMixedOverprint = 34,
    kNoInk = 35,
    kImageMask = 36,
    kSoftMask = 37,
    kStencil = 38,
    kRendering = 39,  // of all objects: the intent, the black point or a transfer function
  };

  Outcome outcome = kFailed;
  Reason reason = kNoReason;
  BVPtr<PDFPaintElement> element;  // that paints both, or null
};

class PDFPaintPair {
 public:
  PDFPaintPair(PDFConvertPageFilter& filter, const PDFPaintElement& below,
               const PDFPaintElement& above);

  // The elements stay as they are. The document gets what the new one needs.
  PDFCompositePaint Combine();
  static bool Overprints(const PDFPaintElement& element);

 private:
  using Result = PDFCompositePaint;
  using Reason = PDFCompositePaint::Reason;

  // What one side is painted with. Inks that it leaves as they are below are missing.
  struct Color {
    PDFObj space;
    BVArray<PDFObj> values;  // one for each ink
    BVInkColorSpace inks;
  };
  struct Side {
    i32 side;
    Color below, above;
  };

  Result CombineTextOrPaths();
  Result CombineImages();
  Result CombineShadings();

  Reason CheckPlace() const;
  Reason CheckTransparency(bool fills, bool strokes) const;
  bool AreRenderedAlike() const;
  Reason CompareShapes(bool strokes) const;
  Reason CompareLines() const;
  Reason CompareText() const;
  // Of images and shadings.
  Result CompareInks(const PDFObj& below, const PDFObj& above) const;
  Result ReplaceObject(const PDFObj& object) const;

  Color GetColor(const PDFGraphicState& state, i32 side) const;
  static bool PutsNoInk(const Color& color);
  PDFObj GetSpace(const Color& color) const;
  Result CombineColors(const std::vector<Side>& sides) const;
  void MergeColors(const Side& side, PDFGraphicState& state) const;

  PDFConvertPageFilter& filter_;
  PDFCombinations& combinations_;
  const PDFPaintElement &below_, &above_;
  const PDFGraphicState &stateBelow_, &stateAbove_;
  const bool differs_;  // whether their states do
};

// Whether both put a box in the same place, but for rounding.
bool IsSamePDFPlacement(const PDFMatrix& a, const PDFMatrix& b, const PDFRect& box);

// The samples of both, each in the channels of its inks; where they share one, the second image
// counts. The larger width and height win, and 16 bits unless there are more than four channels.
// The images may change their number of bits.
BVPtr<BVPixMap> MergePixMaps(BVPixMap& below, BVPixMap& above, const BVInkColorSpace& inksBelow,
                             const BVInkColorSpace& inksAbove, const BVInkColorSpace& inks);
