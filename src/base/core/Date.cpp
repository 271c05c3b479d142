#include "base/core/Date.h"

#include <ctime>
#include <utility>

#include "base/core/Numbers.h"

i32 BVDate::Compare(const BVDate& a, const BVDate& b) {
  for (i32 BVDate::*field : {&BVDate::year_, &BVDate::month_, &BVDate::day_, &BVDate::hour_,
                             &BVDate::minute_, &BVDate::second_}) {
    if (a.*field != b.*field) return a.*field < b.*field ? -1 : 1;
  }
  return 0;
}

bool BVDate::IsValid() const {
  const auto isIn = [](i32 value, i32 first, i32 last) { return value >= first && value <= last; };
  return isIn(month_, 1, 12) && isIn(day_, 1, 31) && isIn(hour_, 0, 23) && isIn(minute_, 0, 59) &&
         isIn(second_, 0, 59);
}

BVString BVDate::ToString() const {
  return BVString::Format("%d-%d-%d %02d:%02d:%02d", year_, month_, day_, hour_, minute_, second_);
}

BVString BVDate::ToDateString() const {
  return BVString::Format("%04d-%02d-%02d", year_, month_, day_);
}

BVString BVDate::ToISOString(const BVString& dateSeparator, const BVString& timeSeparator) const {
  const char *const d = dateSeparator.CStr(), *const t = timeSeparator.CStr();
  BVString text = BVString::Format("%04d%s%02d%s%02dT%02d%s%02d%s%02d", year_, d, month_, d, day_,
                                   hour_, t, minute_, t, second_);
  if (zoneSign_) text += zoneSign_;
  if (zoneSign_ && zoneSign_ != 'Z') {
    text += BVString::Format("%02d%s%02d", zoneHours_, t, zoneMinutes_);
  }
  return text;
}

BVDate BVDate::FromTime(i64 seconds) {
  std::tm fields;
  if (!localtime_r(&seconds, &fields)) return {};
  return {fields.tm_year + 1900, fields.tm_mon + 1, fields.tm_mday,
          fields.tm_hour,        fields.tm_min,     fields.tm_sec};
}

i64 BVDate::ToTime() const {
  return MakeTime(year_, month_, day_, hour_, minute_, second_);
}

i64 BVDate::MakeTime(i32 year, i32 month, i32 day, i32 hour, i32 minute, i32 second) {
  std::tm fields = {};  // its mark for daylight saving time says no
  fields.tm_year = static_cast<i32>(i64{year} - 1900);
  fields.tm_mon = static_cast<i32>(i64{month} - 1);
  fields.tm_mday = day;
  fields.tm_hour = hour;
  fields.tm_min = minute;
  fields.tm_sec = second;
  return std::mktime(&fields);
}

i64 BVDate::SecondsSince(const BVDate& a, const BVDate& b) {
  return a.ToTime() - b.ToTime();
}

void BVDate::Parse(const BVString& text) {
  BVString copy(text);
  i32 length = 0;
  char* const buffer = copy.GetBuffer(&length);
  for (i32 i = 0; i < length; ++i) {
    if (buffer[i] == '-' || buffer[i] == ':') buffer[i] = ' ';
  }
  i32 a, b, c, d, e, f;
  if (ScanString(copy.CStr(), "%d.%d.%d %d %d %d", &a, &b, &c, &d, &e, &f) == 6) {
    std::swap(a, c);
  } else {
    const i32 count = ScanString(copy.CStr(), "%d%d%d%d%d%d", &a, &b, &c, &d, &e, &f);
    if (count < 3) BVRaise(BVError::FormatErr, "BVDate", __LINE__);
    if (count < 6) f = 0;
    if (count < 5) d = e = 0;
  }
  year_ = a;
  month_ = b;
  day_ = c;
  hour_ = d;
  minute_ = e;
  second_ = f;
}
