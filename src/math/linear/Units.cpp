/*
 * Converts values between units of one quantity and names the units, both from a single table. A
 * conversion multiplies by the source's factor to reach the first unit of the quantity, then
 * divides by the target's; temperatures add their offsets around that middle step. A code without
 * a usable factor is refused.
 */
#include "math/linear/Units.h"

#include "base/core/Error.h"
#include "math/linear/Numeric.h"

namespace {

enum : i32 { kCelsius = 401, kFahrenheit = 402, kKelvin = 403 };

// The factor leads to the first unit of the quantity; quantities have none. Temperatures also have
// offsets.
const struct Row {
  i32 unit;
  const char* name;
  double factor;
} kUnits[] = {
    {100, "Length", 0},
    {101, "Meter", 1},
    {102, "Centimeter", 0.01},
    {103, "Millimeter", 0.001},
    {104, "Kilometer", 1000},
    {105, "Mile (US)", 1609.347218694},
    {106, "Foot", 0.3048},
    {107, "Yard", 0.9144},
    {108, "Inch", 0.0254},
    {109, "Point", 0.0254 / 72},
    {110, "Point (150 dpi)", 0.0254 / 150},
    {200, "Volume", 0},
    {201, "Litre", 1},
    {202, "Millilitre", 0.001},
    {203, "Gallon", 3.785411784},
    {204, "Liquid ounce", 0.0295735295625},
    {300, "Area", 0},
    {301, "Square metre", 1},
    {302, "Square kilometer", 1000000},
    {303, "Square mile", 2589988.110336},
    {304, "Square foot", 0.09290304},
    {305, "Square yard", 0.83612736},
    {306, "Acre", 1e12 / 247105380},
    {400, "Temperature", 0},
    {kCelsius, "Celsius", 1},
    {kFahrenheit, "Fahrenheit", 1},
    {kKelvin, "Kelvin", 1},
    {500, "Weight", 0},
    {501, "Gramm", 1},
    {502, "Milligramm", 0.001},
    {503, "Kilogramm", 1000},
    {504, "Ton", 1000000},
    {505, "Pound (US)", 453.59237},
    {506, "Stone (US)", 5669.904625},
    {600, "Angle", 0},
    {601, "Degree", 1},
    {602, "Radian", 57.29577951308232},
};

const Row* FindUnit(i32 unit) {
  for (const Row& row : kUnits) {
    if (row.unit == unit) return &row;
  }
  return nullptr;
}

double GetFactor(i32 unit) {
  const Row* row = FindUnit(unit);
  // Quantities such as 100 are in the table for their names. Their factor of 0 marks them, and
  // refusing it here also keeps the division in ConvertUnit from dividing by 0.
  if (!row || row->factor == 0) BVRaise(BVError::ArgErr, "BVUnits", __LINE__);
  return row->factor;
}

}  // namespace

double ConvertUnit(double value, i32 from, i32 to, u32 flags) {
  // Comes before the checks and the rounding, so equal codes pass even if they name a quantity or
  // nothing at all.
  if (from == to) return value;
  // The hundreds must agree: 103 and 108 both give 1. Unknown codes within a hundred get through
  // and are caught by GetFactor.
  if (from / 100 != to / 100) BVRaise(BVError::ArgErr, "BVUnits", __LINE__);
  value *= GetFactor(from);
  // Temperatures meet in Celsius. 212 Fahrenheit becomes 180 / 9 * 5 = 100, and 373.15 Kelvin
  // after the offset below.
  if (from == kFahrenheit) value = (value - 32) / 9 * 5;
  if (from == kKelvin) value -= 273.15;
  value /= GetFactor(to);
  if (to == kFahrenheit) value = value * 9 / 5 + 32;
  if (to == kKelvin) value += 273.15;
  return flags & 1 ? RoundHalfAway(value) : value;
}

const char* GetUnitName(i32 unit) {
  const Row* row = FindUnit(unit);
  return row ? row->name : "";
}
