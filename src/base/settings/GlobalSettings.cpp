#include "base/settings/GlobalSettings.h"

#include "base/core/Mutex.h"
#include "base/settings/DataBase.h"

namespace {

// What hosts may ask for from the start: how colours are searched for.
BVDataBase NewStore() {
  BVDataBase store;
  store.SetDouble("gInvColorDefaultRho", 0.7);
  store.SetDouble("gInvColorDefaultErrLimit", 0.1);
  store.SetInt("gInvColorFlags", 1);
  return store;
}

struct Options {
  // The log asks for options while an error is raised, maybe one that was raised in here: the
  // thread that holds the mutex may take it again.
  BVRecursiveMutex mutex;
  BVDataBase store BV_GUARDED_BY(mutex) = NewStore();
};

// Never destroyed: other threads may still ask while the process ends.
Options& GetOptions() {
  static Options* const options = new Options;
  return *options;
}

// Does one operation on the store.
template <class Work>
auto WithStore(Work work) {
  Options& options = GetOptions();
  const BVLock lock(options.mutex);
  return work(options.store);
}

}  // namespace

bool BVGlobalSettings::GetBool(BVTextRef key, bool defaultValue, bool store) {
  return WithStore([&](BVDataBase& o) { return o.GetOrAddBool(key, defaultValue, store); });
}

i32 BVGlobalSettings::GetInt(BVTextRef key, i32 defaultValue, bool store) {
  return WithStore([&](BVDataBase& o) { return o.GetOrAddInt(key, defaultValue, store); });
}

double BVGlobalSettings::GetDouble(BVTextRef key, double defaultValue, bool store) {
  return WithStore([&](BVDataBase& o) { return o.GetOrAddDouble(key, defaultValue, store); });
}

BVString BVGlobalSettings::GetString(BVTextRef key, const BVString& defaultValue, bool store) {
  return WithStore([&](BVDataBase& o) { return o.GetOrAddString(key, defaultValue, store); });
}

void BVGlobalSettings::SetInt(BVTextRef key, i32 value) {
  WithStore([&](BVDataBase& o) { o.SetInt(key, value); });
}

void BVGlobalSettings::SetDouble(BVTextRef key, double value) {
  WithStore([&](BVDataBase& o) { o.SetDouble(key, value); });
}

void BVGlobalSettings::SetString(BVTextRef key, const BVString& value) {
  WithStore([&](BVDataBase& o) { o.SetString(key, value); });
}

void BVGlobalSettings::Reset() {
  WithStore([](BVDataBase& o) { o = NewStore(); });
}
