/*
 * Records events with a file set, then compares the list in memory with the store that loading the
 * file gives. The event of a switched-off type and the one of an invalid type must show up in
 * neither.
 */
#include "base/settings/EventLog.h"

#include "base/core/Error_test.h"
#include "base/platform/Platform_test.h"

namespace {

using EventLogFile = TestFolder;

TEST_F(EventLogFile, GrowsAndReadsBack) {
  BVEventLog log;
  log.SetEventFile(BVFileSpec((folder + "events.txt").c_str()));
  log.SetTypeEnabled(BVEventLog::kQueueStarted, false);
  log.AddEvent(BVEventLog::kQueueStarted, "not recorded");
  // The text holds an equals sign, a brace and quotes, which all have a meaning in the file
  // format.
  log.AddEvent(BVEventLog::kRenamedConfig, "press = 1 } \"A\"", 3, -4);
  log.AddEvent(BVEventLog::kQueueCreated);
  EXPECT_ERROR(BVError::IndexError, log.AddEvent(45, "no such type"));

  ASSERT_EQ(log.GetEvents().GetCount(), 2);
  EXPECT_EQ(log.GetEvents()[1].number, 2);
  const BVString line = BVEventLog::GetEventLine(log.GetEvents()[1]);
  EXPECT_EQ(line, "[2] " + log.GetEvents()[1].time.ToString() + " QueueCreated");
  EXPECT_EQ(BVEventLog::GetEventTypeName(18), "UnknownEvent");
  EXPECT_EQ(BVEventLog::GetEventTypeName(43), "SpotColorLibImported");

  BVDataBase read;
  read.Load(log.GetEventFile());
  ASSERT_EQ(read.GetCount(), 2);
  const BVDataBase& first = *read.GetSubDataBaseAt(0);
  EXPECT_EQ(first.GetString("I"), "press = 1 } \"A\"");
  EXPECT_EQ(first.GetString("T"), "RenamedCofig");
  EXPECT_EQ(first.GetInt("F"), 3);
  EXPECT_EQ(first.GetInt("S"), -4);
  // ID, T and D: the empty text and both zero numbers were left out.
  EXPECT_EQ(read.GetSubDataBaseAt(1)->GetCount(), 3);
}

}  // namespace
