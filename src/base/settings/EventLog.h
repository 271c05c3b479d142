// What happened to configurations, queues, jobs and profiles, in the order it was recorded. Each
// event is also written to the debug log and, when a file is set, appended to that file at once.
// The log belongs to the component that records, and to its thread.
#pragma once

#include "base/io/FileSpec.h"
#include "base/settings/DataBase.h"

struct BVEventRecord {
  BVEventRecord();  // of the present moment

  i32 number = 0;  // counts from 1
  i32 type = 0;
  i32 second = 0;
  i32 first = 0;
  i32 isValid = 1;
  BVString text;
  BVDate time;
};

class BVEventLog : public BVObject {
 public:
  BV_CLASS_NAME(BVEventLog, BVObject)

  // The names are those of the stored files, spelling included.
  enum Type : i32 {
    kNoEvent = 0,
    kChangedConfig = 7,
    kRenamedConfig = 8,
    kNewConfig = 9,
    kRemovedConfig = 10,
    kLastJob = 11,
    kQueueCreated = 13,
    kQueueRemoved = 14,
    kQueueStarted = 15,
    kQueueStopped = 16,
    kConfigurationImportOverwrite = 21,
    kConfigurationImportNew = 22,
    kError = 26,
    kProfiling = 39,
    kSpotColorLibImported = 43,
    kReplacedProfile = 44,
    kTypeCount = 45
  };

  BVEventLog();

  // Records nothing when the type is switched off; error 7 for a type that there is not. The event
  // is in the list even if writing the file fails.
  void AddEvent(i32 type, const BVString& text = BVString(), i32 first = 0, i32 second = 0);
  void RemoveFirst() { events_.RemoveAt(0); }  // numbers run on
  void SetTypeEnabled(i32 type, bool enabled) { typeEnabled_.ElementAt(type) = enabled; }
  void SetEventFile(const BVFileSpec& file) { eventFile_ = file; }
  const BVFileSpec& GetEventFile() const { return eventFile_; }
  bool IsModified() const { return isModified_; }

  const BVArray<BVEventRecord>& GetEvents() const { return events_; }
  BVString GetEventText(i32 index) const { return events_.GetAt(index).text; }
  i32 GetEventType(i32 index) const { return events_.GetAt(index).type; }
  BVString GetEventsText() const;  // a line for each event
  static BVString GetEventLine(const BVEventRecord& event);
  static BVString GetEventTypeName(i32 type);
  static void EventToDataBase(const BVEventRecord& event, BVDataBase& store);

 private:
  void AppendToFile(const BVEventRecord& event) const;

  BVArray<BVEventRecord> events_;
  bool isModified_ = false;
  i32 lastNumber_ = 0;
  BVFileSpec eventFile_;
  BVArray<u8> typeEnabled_;
};
