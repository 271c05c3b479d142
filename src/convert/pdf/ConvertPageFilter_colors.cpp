// The colours, overprint and overprint mode that something is painted with. Only what differs from
// what the output has already is written.
#include "convert/pdf/ColorValues.h"
#include "convert/pdf/ConvertPageFilter.h"
#include "convert/pdf/Overprint.h"
#include "pdf/document/ColorSpace.h"
#include "pdf/document/Resources.h"

namespace {

constexpr i32 kFill = PDFGraphicState::kFill, kStroke = PDFGraphicState::kStroke;

// What is known of the colour that the output has on a side, each shifted by the side.
enum Mark : i32 {
  kUnconverted = 1,
  kWritten = 4,    // by this content, and not by who draws it
  kOutdated = 16,  // the content has set another one since then, or the same again
  kAllMarks = kUnconverted | kWritten | kOutdated,
};

}  // namespace

void PDFConvertPageFilter::ResetWrittenColor(i32 side) {
  outputState_.SetColorSpace(side, PDFAtom(), PDFObj());
  outputState_.SetColorValues(side, {});
  outputState_.SetConversionMark(
      static_cast<u8>(outputState_.GetConversionMark() & ~(kAllMarks << side)));
}

// What the output has is still known if it was written here, and need not be written again.
void PDFConvertPageFilter::ColorChanged(i32 side) {
  const u8 mark = outputState_.GetConversionMark();
  if (!(mark & (kWritten << side))) return ResetWrittenColor(side);
  outputState_.SetConversionMark(static_cast<u8>(mark | kOutdated << side));
}

// Whether a form seems to have the colour from the content that draws it. Others may draw it with
// another one.
bool PDFConvertPageFilter::IsInheritedColor(i32 side, const PDFGraphicState& state) const {
  return drawnState_ && state.GetColorSpaceName(side) == drawnState_.GetColorSpaceName(side) &&
         AreSamePDFValues(state.GetColorValues(side), drawnState_.GetColorValues(side));
}

// Inherited colours stay away from the content of a form. Only overprint may call for colours that
// it must name, and what it has named once it names again.
void PDFConvertPageFilter::ResetConvertedColors() {
  const bool preserves = processor_.IsOptionSet("PreserveOverprint");
  for (const i32 side : {kFill, kStroke}) {
    const bool isWritten = (outputState_.GetConversionMark() >> side) & kWritten;
    const bool isNeeded = preserves && state_.GetOverprint(side);
    if (isWritten || isNeeded || !IsInheritedColor(side, state_)) ResetWrittenColor(side);
  }
}

void PDFConvertPageFilter::NoteOverprintUse(i32 side) {
  if (!options_.removeUnusedOverprint || !state_.GetOverprint(side)) return;
  SetPrivateValue(content_, side == kStroke ? "OP"_pdf : "op"_pdf, true);
}

void PDFConvertPageFilter::EmitColor(i32 side, const PDFPaintElement& element) {
  // A colour that was written unconverted must not pass for a converted one.
  const bool isKept = element.TestFlags(PDFElement::kKeepColors);
  const i32 mark = outputState_.GetConversionMark() >> side;
  if (outputState_.GetColorSpaceName(side) && !(mark & kOutdated) &&
      ((mark & kUnconverted) != 0) == isKept) {
    return;
  }

  PDFPaintedColor source{state_.GetColorSpaceName(side), PDFObj(), state_.GetColorValues(side),
                         state_.GetOverprint(side), state_.GetOverprintMode()};
  PDFPaintedColor result = source;
  BVPtr<BVTrafo> trafo;
  if (!isKept) {
    const PDFColorUse use{kUseVector, state_.GetRenderingIntent(),
                          state_.GetBlackPointCompensation()};
    result.name = ConvertResourceColorSpace(source.name, use, trafo, false);
  }
  source.space = LookupColorSpace(source.name, false);
  result.space = LookupColorSpace(result.name, false);
  if (trafo) result.values = ConvertColorValues(source, result.space, *trafo);

  if (report_ && source.overprint && !(result.name == source.name)) {
    report_->IncrementValue("OverprintProblem");
  }
  if (processor_.IsOptionSet("PreserveOverprint")) PreserveOverprint(*this, source, result);
  if (processor_.GetOptions().GetInt("ReportWarning_OverprintProblem") &&
      HasOverprintProblem(processor_, source, result)) {
    processor_.Warn("OverprintProblem");
  }
  WriteColor(side, result);
  WriteOverprint(side, result.overprint);
  WriteOverprintMode(result.overprintMode);
  const i32 others = outputState_.GetConversionMark() & ~(kAllMarks << side);
  const i32 own = isKept ? kWritten | kUnconverted : kWritten;
  outputState_.SetConversionMark(static_cast<u8>(others | own << side));
}

// Content with too few operands counts on zeros.
BVArray<PDFObj> PDFConvertPageFilter::ConvertColorValues(const PDFPaintedColor& source,
                                                         const PDFObj& dstSpace, BVTrafo& trafo) {
  const bool isPattern = GetPDFColorSpaceFamily(source.space) == "Pattern"_pdf;
  if (isPattern && source.space.GetType() == PDFObj::kArray && source.space.ArraySize() == 2) {
    const PDFObj name = source.values.Last();
    if (name.GetType() != PDFObj::kName) return {};
    const PDFObj pattern = GetResource("Pattern"_pdf, name.GetName());
    const bool isUncolored = !pattern.IsNull() && pattern.DictGetInt("PatternType"_pdf, 0) == 1 &&
                             pattern.DictGetInt("PaintType"_pdf, 0) == 2;
    if (!isUncolored) return {name};
    BVArray<PDFObj> values = source.values;
    values.RemoveLast();
    const PDFObj dstBase = dstSpace.GetType() == PDFObj::kArray && dstSpace.ArraySize() == 2
                               ? PDFObj(dstSpace.ArrayAt(1))
                               : dstSpace;
    values = ConvertPDFColor(values, source.space.ArrayAt(1), dstBase, trafo);
    values.Add(name);
    return values;
  }
  if (isPattern) return source.values;
  BVArray<PDFObj> values = source.values;
  const i32 count = GetPDFColorSpaceComponentCount(source.space);
  if (values.GetCount() != count) processor_.Warn("TooFewArgumentsForSetcolor");
  while (values.GetCount() < count) values.Add(PDFObj(0.0));
  while (count > 0 && values.GetCount() > count) values.RemoveAt(0);
  return ConvertPDFColor(values, source.space, dstSpace, trafo);
}

void PDFConvertPageFilter::WriteColor(i32 side, const PDFPaintedColor& color) {
  const PDFAtom name = color.name;
  const bool isWritten = name == outputState_.GetColorSpaceName(side) &&
                         AreSamePDFValues(color.values, outputState_.GetColorValues(side));
  if (!isWritten) {
    struct Operators {
      PDFAtom space, fill, stroke;
    };
    static const Operators kDevice[] = {{"DeviceCMYK"_pdf, "k"_pdf, "K"_pdf},
                                        {"DeviceRGB"_pdf, "rg"_pdf, "RG"_pdf},
                                        {"DeviceGray"_pdf, "g"_pdf, "G"_pdf}};
    PDFAtom op = side == kStroke ? "SCN"_pdf : "scn"_pdf;
    bool isDevice = false;
    for (const Operators& device : kDevice) {
      if (!(device.space == name)) continue;
      isDevice = true;
      op = side == kStroke ? device.stroke : device.fill;
    }
    if (!isDevice) {
      WriteOperands({PDFObj(name)});
      WriteOperator(side == kStroke ? "CS"_pdf : "cs"_pdf);
    }
    if (color.values.GetCount()) {
      WriteOperands(color.values);
      WriteOperator(op);
    }
  }
  outputState_.SetColorSpace(side, name, color.space);
  outputState_.SetColorValues(side, color.values);
  SetResourceFlag("ColorSpace"_pdf, name);
}

// Chooses a dictionary with one entry, which the resources get when they lack it.
void PDFConvertPageFilter::SelectOwnExtGState(const BVString& name, PDFAtom key,
                                              const PDFObj& value) {
  const PDFAtom atom = doc_->InternName(name);
  if (GetResource("ExtGState"_pdf, atom).IsNull()) {
    const PDFObj dictionary = PDFObj::NewDict();
    dictionary.DictSet(key, value);
    SetResource("ExtGState"_pdf, atom, dictionary);
  }
  WriteOperands({PDFObj(atom)});
  WriteOperator("gs"_pdf);
  if (options_.handlePaintElements) SetResourceFlag("ExtGState"_pdf, atom);
}

void PDFConvertPageFilter::WriteOverprint(i32 side, bool overprint) {
  if (!output_ || outputState_.GetOverprint(side) == overprint) return;
  const bool isStroke = side == kStroke;
  SelectOwnExtGState(BVString(isStroke ? "BV.OP" : "BV.op") + (overprint ? "1" : "0"),
                     isStroke ? "OP"_pdf : "op"_pdf, overprint);
  outputState_.SetOverprint(side, overprint);
  if (isStroke) outputState_.SetOverprint(kFill, overprint);  // "OP" alone sets both
}

void PDFConvertPageFilter::WriteOverprintMode(u32 mode) {
  if (!output_ || outputState_.GetOverprintMode() == mode) return;
  SelectOwnExtGState(BVString::Format("BV.OPM%u", mode), "OPM"_pdf, mode);
  outputState_.SetOverprintMode(mode);
}
