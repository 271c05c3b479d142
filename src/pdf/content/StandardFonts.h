// Metrics of the 14 fonts that every PDF viewer brings, in thousandths of the text size. The file
// with the numbers is made by tools/font-metrics.
#pragma once

#include "base/core/Types.h"

// The faces that differ in their metrics. Slanted Helvetica is as wide as the upright one.
enum BVStandardFace : i32 {
  kHelvetica,
  kHelveticaBold,
  kTimes,
  kTimesBold,
  kTimesItalic,
  kTimesBoldItalic,
  kStandardFaceCount
};

struct BVStandardFont {
  const char* name;
  BVStandardFace face;
  bool isFixed;  // every glyph as wide as the next
};
inline constexpr BVStandardFont kStandardFonts[] = {
    {"Helvetica", kHelvetica, false},
    {"Helvetica-Bold", kHelveticaBold, false},
    {"Helvetica-Oblique", kHelvetica, false},
    {"Helvetica-BoldOblique", kHelveticaBold, false},
    {"Courier", kHelvetica, true},
    {"Courier-Bold", kHelvetica, true},
    {"Courier-Oblique", kHelvetica, true},
    {"Courier-BoldOblique", kHelvetica, true},
    {"Times-Roman", kTimes, false},
    {"Times-Bold", kTimesBold, false},
    {"Times-Italic", kTimesItalic, false},
    {"Times-BoldItalic", kTimesBoldItalic, false},
};
inline constexpr i32 kStandardFixedWidth = 600;

// A glyph of the text fonts, with its code in Adobe's standard encoding, or -1.
struct BVLatinGlyph {
  const char* name;
  u16 character;
  i16 code;
  u16 widths[kStandardFaceCount];
};
extern const BVLatinGlyph kLatinGlyphs[];
extern const i32 kLatinGlyphCount;

// How much closer two ASCII characters stand, or wider apart where it is positive.
struct BVStandardKern {
  u8 first, second;
  i16 amount;
};
struct BVStandardKerns {
  const BVStandardKern* pairs;
  u32 count;
};
extern const BVStandardKerns kStandardKerns[kStandardFaceCount];

// A glyph of Symbol or ZapfDingbats, which have encodings of their own.
struct BVCodedGlyph {
  const char* name;
  i16 code;
  u16 width;
};
extern const BVCodedGlyph kSymbolGlyphs[];
extern const i32 kSymbolGlyphCount;
extern const BVCodedGlyph kDingbatGlyphs[];
extern const i32 kDingbatGlyphCount;
