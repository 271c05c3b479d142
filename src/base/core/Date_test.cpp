#include "base/core/Date.h"

#include <cstdio>
#include <cstdlib>
#include <gtest/gtest.h>
#include <memory>
#include <string>

namespace {

TEST(Date, ReadsTheFormsItKnows) {
  struct {
    const char *text, *date;
  } const cases[] = {{"2018-04-30 12:05:09", "2018-4-30 12:05:09"},
                     {"2018 4 30 12 5 9", "2018-4-30 12:05:09"},
                     {"30.4.2018 12:05:09", "2018-4-30 12:05:09"},
                     {"2018-04-30 12:05", "2018-4-30 12:05:00"},
                     {"2018-04-30", "2018-4-30 00:00:00"},
                     {"2018-04-30T12:05:09", "2018-4-30 00:00:00"},
                     {"30.4.2018", nullptr},
                     {"2018-04-30 12", "2018-4-30 00:00:00"},
                     {"", nullptr},
                     {"yesterday", nullptr}};
  for (const auto& c : cases) {
    BVDate date(1, 2, 3, 4, 5, 6);
    date.ZoneSign() = 'Z';
    try {
      date.Parse(c.text);
      EXPECT_STREQ(date.ToString().CStr(), c.date ? c.date : "an error") << c.text;
    } catch (const BVError& error) {
      EXPECT_EQ(error.GetCode(), BVError::FormatErr);
      EXPECT_EQ(c.date, nullptr) << c.text;
      EXPECT_STREQ(date.ToString().CStr(), "1-2-3 04:05:06") << "a failure changes nothing";
    }
    EXPECT_EQ(date.ZoneSign(), 'Z');
  }
}

TEST(Date, WritesTheZoneItHas) {
  BVDate date(2018, 4, 30, 12, 5, 9);
  EXPECT_STREQ(date.ToISOString().CStr(), "2018-04-30T12:05:09");
  EXPECT_STREQ(date.ToDateString().CStr(), "2018-04-30");
  date.ZoneHours() = 5;
  date.ZoneMinutes() = 30;
  date.ZoneSign() = 'Z';
  EXPECT_STREQ(date.ToISOString("", "").CStr(), "20180430T120509Z");
  date.ZoneSign() = '-';
  EXPECT_STREQ(date.ToISOString().CStr(), "2018-04-30T12:05:09-05:30");
  EXPECT_EQ(BVDate::Compare(date, BVDate(2018, 4, 30, 12, 5, 9)), 0);
  EXPECT_FALSE(date == BVDate(2018, 4, 30, 12, 5, 9));
  EXPECT_EQ(BVDate::Compare(date, BVDate(2018, 4, 30, 11, 59, 10)), 1);
  EXPECT_EQ(BVDate::Compare(BVDate(2017, 12, 31), date), -1);
}

TEST(Date, IsValidLooksAtEachField) {
  EXPECT_TRUE(BVDate(2018, 2, 31, 23, 59, 59).IsValid());
  for (const BVDate& date : {BVDate(2018, 0, 1), BVDate(2018, 13, 1), BVDate(2018, 1, 0),
                             BVDate(2018, 1, 32), BVDate(2018, 1, 1, 24), BVDate(2018, 1, 1, -1),
                             BVDate(2018, 1, 1, 0, 60), BVDate(2018, 1, 1, 0, 0, 60), BVDate()}) {
    EXPECT_FALSE(date.IsValid()) << date.ToString().CStr();
  }
}

i64 TimeByTool(const char* date) {
  const std::string command = std::string("date +%s -d '") + date + "'";
  const std::unique_ptr<FILE, int (*)(FILE*)> pipe(popen(command.c_str(), "r"), pclose);
  char text[64] = "";
  return pipe && std::fgets(text, sizeof text, pipe.get()) ? std::atoll(text) : -1;
}

TEST(Date, TimeAgreesWithTheSystemsTool) {
  struct {
    const char* zone;
    const char* date;
    i64 late;  // in summer the fields still count as standard time
  } const cases[] = {{"UTC0", "2018-07-30 12:05:09", 0},
                     {"Europe/Berlin", "2018-01-30 12:05:09", 0},
                     {"Europe/Berlin", "2018-07-30 12:05:09", 3600},
                     {"America/New_York", "1969-12-31 23:59:59", 0},
                     {"America/New_York", "2040-07-01 00:00:00", 3600},
                     {"Asia/Kolkata", "2018-07-30 12:05:09", 0}};
  for (const auto& c : cases) {
    setenv("TZ", c.zone, 1);
    BVDate date;
    date.Parse(c.date);
    const i64 time = TimeByTool(c.date);
    EXPECT_EQ(date.ToTime(), time + c.late) << c.zone << " " << c.date;
    EXPECT_EQ(BVDate::FromTime(time), date) << c.zone << " " << c.date;
  }
  unsetenv("TZ");
  EXPECT_EQ(BVDate::SecondsSince(BVDate(2018, 1, 31), BVDate(2018, 2, 1)), -86400);
  EXPECT_EQ(BVDate::MakeTime(2018, 13, 1, 0, 0, 0), BVDate::MakeTime(2019, 1, 1, 0, 0, 0));
}

}  // namespace
