// The operators of page content: what each one is, to which group it belongs, and the operands of
// colour operators as numbers. Operators are names without a solidus; all questions take one load.
#pragma once

#include "pdf/object/Obj.h"

class BVVector;

// Keyword, name here, group.
#define PDF_OPERATORS(X)                        \
  X("cm", ConcatMatrix, State)                  \
  X("CS", StrokeColorSpace, State)              \
  X("cs", FillColorSpace, State)                \
  X("SC", StrokeColor, State)                   \
  X("sc", FillColor, State)                     \
  X("SCN", StrokeColorN, State)                 \
  X("scn", FillColorN, State)                   \
  X("G", StrokeGray, State)                     \
  X("g", FillGray, State)                       \
  X("RG", StrokeRGB, State)                     \
  X("rg", FillRGB, State)                       \
  X("K", StrokeCMYK, State)                     \
  X("k", FillCMYK, State)                       \
  X("w", LineWidth, State)                      \
  X("J", LineCap, State)                        \
  X("j", LineJoin, State)                       \
  X("M", MiterLimit, State)                     \
  X("d", Dash, State)                           \
  X("ri", RenderingIntent, State)               \
  X("i", Flatness, State)                       \
  X("gs", ExtGState, State)                     \
  X("Tc", CharSpacing, State)                   \
  X("Tw", WordSpacing, State)                   \
  X("Tz", HorizontalScaling, State)             \
  X("TL", Leading, State)                       \
  X("Tf", Font, State)                          \
  X("Tr", TextRenderMode, State)                \
  X("Ts", TextRise, State)                      \
  X("W", Clip, State)                           \
  X("W*", ClipEvenOdd, State)                   \
  X("m", MoveTo, Path)                          \
  X("l", LineTo, Path)                          \
  X("c", CurveTo, Path)                         \
  X("v", CurveToV, Path)                        \
  X("y", CurveToY, Path)                        \
  X("h", ClosePath, Path)                       \
  X("re", Rectangle, Path)                      \
  X("n", EndPath, Paint)                        \
  X("S", Stroke, Paint)                         \
  X("s", CloseStroke, Paint)                    \
  X("f", Fill, Paint)                           \
  X("F", FillOld, Paint)                        \
  X("f*", FillEvenOdd, Paint)                   \
  X("B", FillStroke, Paint)                     \
  X("B*", FillStrokeEvenOdd, Paint)             \
  X("b", CloseFillStroke, Paint)                \
  X("b*", CloseFillStrokeEvenOdd, Paint)        \
  X("Tj", ShowText, TextShow)                   \
  X("TJ", ShowSpacedText, TextShow)             \
  X("'", NextLineShowText, TextShow)            \
  X("\"", NextLineShowTextSpacing, TextShow)    \
  X("q", Save, Other)                           \
  X("Q", Restore, Other)                        \
  X("BT", BeginText, Other)                     \
  X("ET", EndText, Other)                       \
  X("Td", MoveText, Other)                      \
  X("TD", MoveTextSetLeading, Other)            \
  X("Tm", TextMatrix, Other)                    \
  X("T*", NextLine, Other)                      \
  X("Do", XObject, Other)                       \
  X("sh", Shading, Other)                       \
  X("BI", InlineImage, Other)                   \
  X("BMC", BeginMarkedContent, Other)           \
  X("BDC", BeginMarkedContentProperties, Other) \
  X("EMC", EndMarkedContent, Other)             \
  X("BX", BeginCompatibility, Other)            \
  X("EX", EndCompatibility, Other)              \
  X("_BVOP", OwnContent, Other)

enum class PDFOperator : u8 {
  kUnknown,
#define PDF_OPERATOR(text, name, group) k##name,
  PDF_OPERATORS(PDF_OPERATOR)
#undef PDF_OPERATOR
};

PDFOperator GetPDFOperator(PDFAtom name);

bool IsPDFStateOperator(PDFAtom name);  // with colours, text state and clipping, without q and Q
bool IsPDFPathOperator(PDFAtom name);
bool IsPDFPaintOperator(PDFAtom name);  // paints or ends a path
bool IsPDFTextShowOperator(PDFAtom name);

// Another number of operands than expected is PDF error 18; -1 expects any.
BVVector PDFOperandsToVector(const BVArray<PDFObj>& operands, i32 expectedCount = -1);
BVArray<PDFObj> VectorToPDFOperands(const BVVector& values);
// The same number of values, each of the same type and the same value or container.
bool AreSamePDFValues(const BVArray<PDFObj>& a, const BVArray<PDFObj>& b);
