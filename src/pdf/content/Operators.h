// The operators of page content: what each one is, to which group it belongs, and the operands of
// colour operators as numbers. Operators are names without a solidus; all questions take one load.
#pragma once

#include "pdf/object/Obj.h"

class BVVector;

// Colours are counted with their space, and what stands before BX and EX is for the next operator.
inline constexpr i8 kAnyOperands = -1;

// Keyword, name here, group, operands.
#define PDF_OPERATORS(X)                           \
  X("cm", ConcatMatrix, State, 6)                  \
  X("CS", StrokeColorSpace, State, 1)              \
  X("cs", FillColorSpace, State, 1)                \
  X("SC", StrokeColor, State, kAnyOperands)        \
  X("sc", FillColor, State, kAnyOperands)          \
  X("SCN", StrokeColorN, State, kAnyOperands)      \
  X("scn", FillColorN, State, kAnyOperands)        \
  X("G", StrokeGray, State, kAnyOperands)          \
  X("g", FillGray, State, kAnyOperands)            \
  X("RG", StrokeRGB, State, kAnyOperands)          \
  X("rg", FillRGB, State, kAnyOperands)            \
  X("K", StrokeCMYK, State, kAnyOperands)          \
  X("k", FillCMYK, State, kAnyOperands)            \
  X("w", LineWidth, State, 1)                      \
  X("J", LineCap, State, 1)                        \
  X("j", LineJoin, State, 1)                       \
  X("M", MiterLimit, State, 1)                     \
  X("d", Dash, State, 2)                           \
  X("ri", RenderingIntent, State, 1)               \
  X("i", Flatness, State, 1)                       \
  X("gs", ExtGState, State, 1)                     \
  X("Tc", CharSpacing, State, 1)                   \
  X("Tw", WordSpacing, State, 1)                   \
  X("Tz", HorizontalScaling, State, 1)             \
  X("TL", Leading, State, 1)                       \
  X("Tf", Font, State, 2)                          \
  X("Tr", TextRenderMode, State, 1)                \
  X("Ts", TextRise, State, 1)                      \
  X("W", Clip, State, 0)                           \
  X("W*", ClipEvenOdd, State, 0)                   \
  X("m", MoveTo, Path, 2)                          \
  X("l", LineTo, Path, 2)                          \
  X("c", CurveTo, Path, 6)                         \
  X("v", CurveToV, Path, 4)                        \
  X("y", CurveToY, Path, 4)                        \
  X("h", ClosePath, Path, 0)                       \
  X("re", Rectangle, Path, 4)                      \
  X("n", EndPath, Paint, 0)                        \
  X("S", Stroke, Paint, 0)                         \
  X("s", CloseStroke, Paint, 0)                    \
  X("f", Fill, Paint, 0)                           \
  X("F", FillOld, Paint, 0)                        \
  X("f*", FillEvenOdd, Paint, 0)                   \
  X("B", FillStroke, Paint, 0)                     \
  X("B*", FillStrokeEvenOdd, Paint, 0)             \
  X("b", CloseFillStroke, Paint, 0)                \
  X("b*", CloseFillStrokeEvenOdd, Paint, 0)        \
  X("Tj", ShowText, TextShow, 1)                   \
  X("TJ", ShowSpacedText, TextShow, 1)             \
  X("'", NextLineShowText, TextShow, 1)            \
  X("\"", NextLineShowTextSpacing, TextShow, 3)    \
  X("q", Save, Other, 0)                           \
  X("Q", Restore, Other, 0)                        \
  X("BT", BeginText, Other, 0)                     \
  X("ET", EndText, Other, 0)                       \
  X("Td", MoveText, Other, 2)                      \
  X("TD", MoveTextSetLeading, Other, 2)            \
  X("Tm", TextMatrix, Other, 6)                    \
  X("T*", NextLine, Other, 0)                      \
  X("Do", XObject, Other, 1)                       \
  X("sh", Shading, Other, 1)                       \
  X("BI", InlineImage, Other, kAnyOperands)        \
  X("BMC", BeginMarkedContent, Other, 1)           \
  X("BDC", BeginMarkedContentProperties, Other, 2) \
  X("EMC", EndMarkedContent, Other, 0)             \
  X("BX", BeginCompatibility, Other, kAnyOperands) \
  X("EX", EndCompatibility, Other, kAnyOperands)   \
  X("_BVOP", OwnContent, Other, kAnyOperands)

enum class PDFOperator : u8 {
  kUnknown,
#define PDF_OPERATOR(text, name, group, operands) k##name,
  PDF_OPERATORS(PDF_OPERATOR)
#undef PDF_OPERATOR
};

PDFOperator GetPDFOperator(PDFAtom name);
i32 GetPDFOperandCount(PDFAtom name);

bool IsPDFStateOperator(PDFAtom name);  // with colours, text state and clipping, without q and Q
bool IsPDFPathOperator(PDFAtom name);
bool IsPDFPaintOperator(PDFAtom name);  // paints or ends a path
bool IsPDFTextShowOperator(PDFAtom name);

// Another number of operands than expected is PDF error 18; -1 expects any.
BVVector PDFOperandsToVector(const BVArray<PDFObj>& operands, i32 expectedCount = -1);
BVArray<PDFObj> VectorToPDFOperands(const BVVector& values);
// The same number of values, each of the same type and the same value or container.
bool AreSamePDFValues(const BVArray<PDFObj>& a, const BVArray<PDFObj>& b);
