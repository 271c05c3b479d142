// A calendar date with a time of day, as people read it, and optionally the offset of its time
// zone. A plain value: nothing checks the fields until IsValid is asked.
#pragma once

#include "base/core/String.h"

class BVDate {
 public:
  BVDate() = default;
  BVDate(i32 year, i32 month, i32 day, i32 hour = 0, i32 minute = 0, i32 second = 0)
      : year_(year), month_(month), day_(day), hour_(hour), minute_(minute), second_(second) {}

  i32& Year() { return year_; }
  i32& Month() { return month_; }
  i32& GetDay() { return day_; }
  i32& Hour() { return hour_; }
  i32& Minute() { return minute_; }
  i32& Second() { return second_; }
  // The offset from UTC without its sign; the sign is '+', '-', 'Z' for UTC itself, or 0 when no
  // zone is known.
  i32& ZoneHours() { return zoneHours_; }
  i32& ZoneMinutes() { return zoneMinutes_; }
  char& ZoneSign() { return zoneSign_; }
  i32 Year() const { return year_; }
  i32 Month() const { return month_; }
  i32 GetDay() const { return day_; }
  i32 Hour() const { return hour_; }
  i32 Minute() const { return minute_; }
  i32 Second() const { return second_; }
  i32 ZoneHours() const { return zoneHours_; }
  i32 ZoneMinutes() const { return zoneMinutes_; }
  char ZoneSign() const { return zoneSign_; }

  bool operator==(const BVDate& other) const = default;  // the zone included
  static i32 Compare(const BVDate& a, const BVDate& b);  // -1, 0 or 1; without the zone
  // Every field within its range. The length of the month does not count: 31 February passes.
  bool IsValid() const;

  BVString ToString() const;      // 2018-4-30 07:05:09
  BVString ToDateString() const;  // 2018-04-30
  // 2018-04-30T07:05:09+01:00 with "-" and ":", 20180430T070509+0100 with empty separators.
  BVString ToISOString(const BVString& dateSeparator = "-",
                       const BVString& timeSeparator = ":") const;

  // The local date and time of so many seconds since 1970 began in UTC; all 0 beyond the calendar.
  static BVDate FromTime(i64 seconds);
  // Seconds since 1970 began in UTC. The fields are read as local standard time: in summer the
  // result is an hour later than the clock on the wall.
  i64 ToTime() const;
  static i64 MakeTime(i32 year, i32 month, i32 day, i32 hour, i32 minute, i32 second);
  static i64 SecondsSince(const BVDate& a, const BVDate& b);  // a - b

  // Reads "2018-04-30 12:05:09" (also without the seconds or the time) and "30.4.2018 12:05:09".
  // The zone stays as it is. Error 19, and no change, for any other text.
  void Parse(const BVString& text);

 private:
  i32 year_ = 0, month_ = 0, day_ = 0;
  i32 hour_ = 0, minute_ = 0, second_ = 0;
  i32 zoneHours_ = 0, zoneMinutes_ = 0;
  char zoneSign_ = 0;
};
