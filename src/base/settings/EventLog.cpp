/*
 * Keeps numbered event records in memory and derives two forms from them: a line to read and a
 * store to save. AddEvent drives this: it checks the switch of the type, fills the record, adds it
 * to the list, then passes it to the file and to the debug log. Both forms take the type name from
 * one table. The line leaves out the two extra numbers, while the store keeps them unless they are
 * zero.
 */
#include "base/settings/EventLog.h"

#include <iterator>

#include "base/core/Debug.h"
#include "base/io/File.h"
#include "base/platform/System.h"

namespace {

// By type. The misspelt ones stand in stored files and stay.
constexpr const char* kTypeNames[] = {"NoEvent",
                                      "ReceivedTrivoLinkPresets",
                                      "NotReceivedTrivoLinkPresets",
                                      "SentTrivoLinkPresets",
                                      "NotSentTrivoLinkPresets",
                                      "ImportedTrivoLinkPresets",
                                      "RemovedTrivoLinkPresets",
                                      "ChangedConfig",
                                      "RenamedCofig",
                                      "NewConfig",
                                      "RemovedConfig",
                                      "LastJob",
                                      "SearchedICCProfiles",
                                      "QueueCreated",
                                      "QueueRemoved",
                                      "QueueStarted",
                                      "QueueStopped",
                                      "ScriptProcessed",
                                      nullptr,
                                      "SpotColorImportConflicts",
                                      "AutoImport",
                                      "ConfigurationImportOverwrite",
                                      "ConfigurationImportNew",
                                      "ApplicatinDataCopied",
                                      "ApplicationInitialized",
                                      "ApplicationDeInitialized",
                                      "Error",
                                      "ProtectedModeActivated",
                                      "ProtectedModeDeactivated",
                                      "ProtectedModePasswordChanged",
                                      "ProtectedModePasswordReset",
                                      "JobsDBSaved",
                                      "TrivoLinkCalulationEnabled",
                                      "FileCopied",
                                      "FileMoved",
                                      "InstalledICCProfile",
                                      "DeletedPantoneLib",
                                      "UpdatedPantoneLib",
                                      "PantoneLiveAutoLoginFailed",
                                      "Profiling",
                                      "DeletedJobs",
                                      "DeletedDuplicateJobIDs",
                                      "CheckSumError",
                                      "SpotColorLibImported",
                                      "ReplacedICCProfile"};

}  // namespace

BVEventRecord::BVEventRecord() : time(BVSystem::GetCurrentDate()) {}

// One switch for each type from 0 to 44, all on at first.
BVEventLog::BVEventLog() : typeEnabled_(kTypeCount, 1) {}

void BVEventLog::AddEvent(i32 type, const BVString& text, i32 first, i32 second) {
  // GetAt refuses a type outside the switches, so 45 fails here before a number is used up. A type
  // that is switched off uses none either.
  if (!typeEnabled_.GetAt(type)) return;
  BVEventRecord event;
  event.number = ++lastNumber_;
  event.type = type;
  event.second = second;
  event.first = first;
  event.text = text;
  // This comes before the file is touched: if AppendToFile throws, the event and its number stay,
  // but the debug line below is not written.
  events_.Add(event);
  isModified_ = true;
  if (eventFile_.HasName()) AppendToFile(event);
  if (BVDebug::IsEnabled(BVDebug::kEvents)) {
    BVDebug::Write(BVDebug::kEvents, "EVENT: " + GetEventLine(event));
  }
}

// Each event is an entry "0" of its own, so that the file reads as one store however often it grew.
void BVEventLog::AppendToFile(const BVEventRecord& event) const {
  BVDataBase store;
  EventToDataBase(event, store);
  BVFile file(eventFile_, BVFile::kReadWrite);
  // Without this step the new entry would be written over the start of the file.
  file.Seek(0, BVStream::kFromEnd);
  // The value of "0" is empty, and the reader hangs a block in braces on the entry before it.
  // ToText puts values with spaces, quotes or line breaks in quotes, so a text of several lines
  // stays one value.
  file.WriteString("0 = \n{\n" + store.ToText() + "}\n");
  file.Close();
}

BVString BVEventLog::GetEventsText() const {
  BVString text;
  for (i32 i = 0; i < events_.GetCount(); ++i) {
    // The leading number is the position in the list, from 0; the one in brackets is the event's
    // own. After one RemoveFirst the first line begins with "0. [2]".
    text += BVString::Format("%d. ", i) + GetEventLine(events_.GetAt(i)) + "\n";
  }
  return text;
}

BVString BVEventLog::GetEventLine(const BVEventRecord& event) {
  BVString line = BVString::Format("[%d] ", event.number) + event.time.ToString() + " " +
                  GetEventTypeName(event.type);
  if (!event.text.IsEmpty()) line += ", " + event.text;
  return line;
}

BVString BVEventLog::GetEventTypeName(i32 type) {
  // The range is tested before the table is read. Type 18 is in range but has a null name, which
  // must not be made into a string.
  const bool isKnown = type >= 0 && type < i32{std::size(kTypeNames)} && kTypeNames[type];
  return isKnown ? kTypeNames[type] : "UnknownEvent";
}

void BVEventLog::EventToDataBase(const BVEventRecord& event, BVDataBase& store) {
  store.Clear();
  store.SetInfoString("Type", "BVEvent");
  store.SetInt("ID", event.number);
  if (event.first != 0) store.SetInt("F", event.first);
  store.SetString("T", GetEventTypeName(event.type));
  if (!event.text.IsEmpty()) store.SetString("I", event.text);
  if (event.second != 0) store.SetInt("S", event.second);
  store.SetString("D", event.time.ToString());
}
