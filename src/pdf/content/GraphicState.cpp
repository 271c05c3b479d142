/*
 * Holds the parts of the graphics state that are more than plain reading and setting: sharing and
 * detaching the values, the defaults of a page, and the entries of graphics-state dictionaries.
 * Changes go through Edit, which calls MakeUnique, so states copied earlier keep what they had.
 * Setters that find the value already there skip this and leave the state shared. ApplyExtGState
 * writes the entries it knows into fields and also merges all of them into one dictionary, from
 * which alpha, blend mode and black point compensation are read on demand.
 */
#include "pdf/content/GraphicState.h"

#include <algorithm>
#include <iterator>

#include "math/linear/Vector.h"
#include "pdf/object/Doc.h"
#include "pdf/object/PDFError.h"

// The header declares this instantiation as extern, so it has to be made in exactly one source
// file, or the program doesn't link.
template class BVArray<PDFGraphicState>;

namespace {

// The standard knows some 30 entries. The state of every element may hold its own copy of them.
constexpr i32 kMaxExtGStateEntries = 200;

const PDFAtom kDeviceGray = "DeviceGray"_pdf;

}  // namespace

bool IsFontOfDrawings(const PDFObj& font) {
  // Only these have a box beside their descriptor.
  return font.GetType() == PDFObj::kDict && font.DictHas("FontBBox"_pdf);
}

PDFGraphicStateData::~PDFGraphicStateData() = default;

void PDFGraphicState::RaiseEmpty() {
  BVRaise(BVError::PtrInvalid, "PDFGraphics", __LINE__);
}

// With a count of one nobody else can see the values, and they are changed in place. An empty
// reference gets the plain initial values of Data, without the gray colour spaces that SetDefaults
// puts in.
void PDFGraphicState::MakeUnique() {
  if (!data_) {
    data_ = BVNew<Data>();
  } else if (data_->GetRefCount() > 1) {
    data_ = BVNew<Data>(*data_);
  }
}

// Fills new data instead of changing the old, which other states may still hold. Both sides become
// gray 0, which is black.
void PDFGraphicState::SetDefaults() {
  const BVPtr<Data> data = BVNew<Data>();
  for (Data::Side& side : data->sides) {
    side.colorSpaceName = kDeviceGray;
    side.colorSpace = kDeviceGray;
    side.color.Add(0);
  }
  // The constructor comes here without data, and then there is nothing to carry over.
  if (data_) {
    data->clippingPath = data_->clippingPath;
    data->extGState = data_->extGState;
  }
  data_ = data;
}

u64 PDFGraphicState::CalcSize() const {
  const Data& data = Get();
  // Dash lengths are counted at the size of a PDFObj too, which is near enough for an estimate. A
  // new state has two numbers, one colour value for each side.
  const i32 numbers = data.sides[kFill].color.GetCount() + data.sides[kStroke].color.GetCount() +
                      data.dashArray.GetCount();
  return sizeof(Data) + sizeof(PDFObj) * static_cast<u64>(numbers) + data.extGState.CalcSize();
}

void PDFGraphicState::SetColorSpace(i32 side, PDFAtom name, const PDFObj& colorSpace) {
  // Any side other than kStroke means the fill. The colour values stay as they are, so whoever
  // changes the space must set them as well.
  Data::Side& target = Edit().sides[side == kStroke];
  target.colorSpaceName = name;
  target.colorSpace = colorSpace;
}

void PDFGraphicState::SetColorValues(i32 side, const BVArray<PDFObj>& values) {
  Edit().sides[side == kStroke].color = values;
}

void PDFGraphicState::SetFont(PDFAtom name, const PDFObj& object) {
  // Spares a detached copy when the same font is selected again. The data is tested first because
  // GetFont raises on an empty reference.
  if (data_ && GetFont() == name && PDFObj::IsSame(GetFontObject(), object)) return;
  Data& data = Edit();
  data.font = name;
  data.fontObject = object;
}

u32 PDFGraphicState::GetTextPainting() const {
  // Modes 4 to 7 add clipping to 0 to 3, so the remainder is what paints: 5 strokes like 1. For a
  // font of drawings mode 5 fills instead, and so does 7; only mode 3 stays invisible.
  const u32 mode = GetTextRenderMode(), painting = mode % 4;
  const bool isAlwaysFilled =
      painting && mode != kPaintsNoText && IsFontOfDrawings(GetFontObject());
  return isAlwaysFilled ? u32{kFillsText} : painting;
}

void PDFGraphicState::SetOverprint(i32 side, bool overprint) {
  // The template Set takes a pointer to a member of Data and can't reach into the array of sides,
  // so its test is repeated here.
  if (!data_ || GetOverprint(side) != overprint)
    Edit().sides[side == kStroke].overprint = overprint;
}

void PDFGraphicState::ConcatMatrix(const BVArray<PDFObj>& operands) {
  double numbers[6];
  // All six are read before the matrix changes, so a bad operand leaves it untouched. Operands
  // beyond the sixth are ignored.
  for (i32 i = 0; i < 6; ++i) numbers[i] = operands.GetAt(i).GetReal();
  ConcatMatrix(PDFMatrix{numbers[0], numbers[1], numbers[2], numbers[3], numbers[4], numbers[5]});
}

void PDFGraphicState::SetDash(const PDFObj& lengths, const PDFObj& phase) {
  // Lengths and phase are converted before either is stored, so an error in one of them leaves the
  // old dash in place.
  BVArray<double> numbers(lengths.ArraySize());
  for (i32 i = 0; i < numbers.GetCount(); ++i) numbers[i] = lengths.ArrayAt(i).GetReal();
  SetDashPhase(phase.GetReal());
  SetDashArray(numbers);
}

BVVector PDFGraphicState::TransformPoint(const BVVector& point) const {
  if (!data_) return point;
  double x = point.Get(0), y = point.Get(1);
  GetCTM().Apply(x, y);
  // The answer keeps the number type of the point given.
  return BVVector(2, point.GetType(), x, y);
}

// A value of another type than expected changes nothing, as in viewers.
void PDFGraphicState::ApplyEntry(PDFAtom key, const PDFObj& value) {
  struct Flag {
    PDFAtom key;
    bool& field;
  };
  struct Number {
    PDFAtom key;
    double& field;
  };
  struct Choice {
    PDFAtom key;
    u32& field;
  };
  // Detaches before the tables below bind references to the fields; otherwise they would write
  // into values that other states share.
  Data& data = Edit();
  if (value.GetType() == PDFObj::kBool) {
    for (const Flag& row :
         {Flag{"op"_pdf, data.sides[kFill].overprint},
          Flag{"OP"_pdf, data.sides[kStroke].overprint}, Flag{"SA"_pdf, data.strokeAdjustment}}) {
      if (row.key == key) row.field = value.GetBool();
    }
  } else if (value.IsNumber()) {
    for (const Number& row :
         {Number{"LW"_pdf, data.lineWidth}, Number{"ML"_pdf, data.miterLimit}}) {
      if (row.key == key) row.field = value.GetReal();
    }
    for (const Choice& row : {Choice{"OPM"_pdf, data.overprintMode}, Choice{"LC"_pdf, data.lineCap},
                              Choice{"LJ"_pdf, data.lineJoin}}) {
      if (row.key == key) row.field = static_cast<u32>(value.GetInt());
    }
  } else if (key == "RI"_pdf && value.GetType() == PDFObj::kName) {
    data.renderingIntent = value.GetName();
  } else if (key == "D"_pdf && value.GetType() == PDFObj::kArray && value.ArraySize() == 2) {
    const PDFObj &lengths = value.ArrayAt(0), &phase = value.ArrayAt(1);
    // SetDash raises on values of the wrong type, so all are checked first and a bad entry is
    // passed over. From [[3 2] 0] come the lengths 3 and 2 and the phase 0.
    bool isDash = phase.IsNumber() && lengths.GetType() == PDFObj::kArray;
    for (i32 i = 0; isDash && i < lengths.ArraySize(); ++i) isDash = lengths.ArrayAt(i).IsNumber();
    if (isDash) SetDash(lengths, phase);
  }
}

void PDFGraphicState::ApplyExtGState(const PDFObj& dictionary) {
  const PDFObj entries = dictionary.Resolve();
  const i32 count = entries.DictSize();
  // Without entries the state is left shared.
  if (count == 0) return;
  Data& data = Edit();
  for (i32 i = 0; i < count; ++i) ApplyEntry(entries.DictKeyAt(i), entries.DictValueAt(i));
  // An OP without an op counts for filling too: OP true alone sets both sides, while OP true with
  // op false sets each its own. This has to follow the loop, which sets the stroke value copied
  // here.
  if (!entries.DictHas("op"_pdf) && entries.DictGet("OP"_pdf).GetType() == PDFObj::kBool) {
    data.sides[kFill].overprint = data.sides[kStroke].overprint;
  }

  // Content often applies what holds already.
  i32 known = 0;
  // Stops at the first entry that is new or has another value. If all are known, the dictionary
  // stays shared and no copy is made.
  while (known < count && !data.extGState.IsNull() &&
         PDFObj::IsSame(data.extGState.DictGet(entries.DictKeyAt(known)),
                        entries.DictValueAt(known))) {
    ++known;
  }
  if (known == count) return;

  // Other states may share the dictionary that this one has.
  PDFObj merged = data.extGState.IsNull() ? PDFObj::NewDict() : data.extGState.Clone();
  merged.SetOwner(entries.GetOwner());
  // Later dictionaries replace entries of the same key and leave the others, so the result grows
  // only by new keys.
  for (i32 i = 0; i < count; ++i) {
    merged.DictSet(entries.DictKeyAt(i), entries.DictValueAt(i).Clone());
  }
  // Checked before storing, so on error the former dictionary stays. With 150 entries, 60 new keys
  // would make 210 and raise.
  if (merged.DictSize() > kMaxExtGStateEntries) {
    ThrowPDFError(pdfErrBadData, "Too many entries in graphics state dictionaries", "PDFGraphics",
                  __LINE__);
  }
  data.extGState = merged;
}

const PDFObj& PDFGraphicState::GetExtGStateEntry(PDFAtom key) const {
  const PDFObj& entries = Get().extGState;
  return entries.IsNull() ? PDFObj::GetNull() : entries.DictGet(key);
}

double PDFGraphicState::GetAlpha(bool stroke) const {
  const PDFObj& alpha = GetExtGStateEntry(stroke ? "CA"_pdf : "ca"_pdf);
  // A missing entry, or one that isn't a number, means opaque.
  return alpha.IsNumber() ? alpha.GetReal() : 1.0;
}

PDFAtom GetPDFBlendMode(const PDFObj& entry) {
  constexpr PDFAtom kModes[] = {
      "Normal"_pdf,    "Compatible"_pdf, "Multiply"_pdf,   "Screen"_pdf,    "Overlay"_pdf,
      "Darken"_pdf,    "Lighten"_pdf,    "ColorDodge"_pdf, "ColorBurn"_pdf, "HardLight"_pdf,
      "SoftLight"_pdf, "Difference"_pdf, "Exclusion"_pdf,  "Hue"_pdf,       "Saturation"_pdf,
      "Color"_pdf,     "Luminosity"_pdf};
  // A single name is returned even when it isn't in the table; only lists are searched for a known
  // one. In [/Foo /Multiply /Screen] that is Multiply, and a list without any gives Normal.
  if (entry.GetType() == PDFObj::kName) return entry.GetName();
  if (entry.GetType() != PDFObj::kArray) return "Normal"_pdf;
  for (i32 i = 0; i < entry.ArraySize(); ++i) {
    const PDFObj& mode = entry.ArrayAt(i);
    if (std::any_of(std::begin(kModes), std::end(kModes),
                    [&mode](PDFAtom known) { return mode.IsName(known); })) {
      return mode.GetName();
    }
  }
  return "Normal"_pdf;
}

PDFAtom PDFGraphicState::GetBlendMode() const {
  return GetPDFBlendMode(GetExtGStateEntry("BM"_pdf));
}

PDFAtom PDFGraphicState::GetBlackPointCompensation() const {
  const PDFObj& value = GetExtGStateEntry("UseBlackPtComp"_pdf);
  return value.GetType() == PDFObj::kName ? value.GetName() : "Default"_pdf;
}
