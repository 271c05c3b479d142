// Questions about elements of pages that several steps of the conversion ask.
#pragma once

#include "pdf/object/Obj.h"

struct ConversionSettings;

// Whether colours under a blend mode may be converted: some modes calculate with their values, and
// key::ConvertTransparencies decides about these.
bool IsPDFBlendModeConvertible(PDFAtom mode, const ConversionSettings& settings);

class PDFPaintElement;
// Of which the fill colour is painted.
bool IsImageMask(const PDFPaintElement& element);
// What it paints a side with, or null: the space of an image or gradient, else the current one.
PDFObj GetPDFPaintSpace(const PDFPaintElement& element, i32 side);

// From this way to show text on, it clips.
inline constexpr u32 kPDFClippingText = 4;
