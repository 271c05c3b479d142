/*
 * Keeps the factories and the published objects of the process in two tables, each behind a mutex
 * of its own. A library is first put in a slot and then asked to register; the slot number noted
 * meanwhile marks the modules it adds, so that unloading can find them again. Methods call one
 * another with the mutex held, which works because its holder may lock it again. Factories are
 * looked up under the lock but called without it, and published objects are handed out as counted
 * pointers.
 */
#include "base/platform/ModuleMgr.h"

#include <utility>

#include "base/core/Debug.h"
#include "base/io/IterateDir.h"
#include "base/io/Stream.h"
#include "base/platform/Locks.h"
#include "base/settings/DataBase.h"

namespace {

using RegisterFunction = void (*)(BVModuleMgr::CreateFunction, BVModuleMgr::CallFunctionType,
                                  const char*, const char*);

// Given to a library as a plain function pointer, which can carry no manager, so it asks for the
// one of the process.
void UnregisterModule(const char* name) {
  BVModuleMgr::Get().RemoveModule(name);
}

// Tries each file of a folder walk as a library, except that a text file counts only if it is the
// list named Plugins. Errors end here, so that one bad file does not stop the walk.
class LibraryLoader : public BVIterateDir {
 public:
  void OnEntry(const BVFileInfo& entry) override {
    if (!entry.IsFile()) return;
    const bool isText = entry.GetFileKind() == BVFileSpec::kText;
    if (isText && entry.GetBaseName() != "Plugins") return;
    try {
      if (!isText) return BVModuleMgr::Get().LoadLibrary(entry);
      BVDataBase list;
      list.Load(entry);
      // Paths in the list are relative to the folder in which the list itself lies.
      BVModuleMgr::Get().LoadLibrariesFromList(list, BVFileSpec(entry.GetFolder()));
    } catch (const BVError&) {
      // The manager keeps the names of what failed.
    }
  }
};

// An empty wish fits any text, but an empty text fits only an empty wish.
bool Fits(const BVString& wanted, const BVString& text) {
  return wanted.IsEmpty() || wanted == text;
}

}  // namespace

struct BVModuleMgr::Module {
  CreateFunction create;
  CallFunctionType call;
  BVString name, kind;
  // A position in libraries_, which is why slots there are emptied and never closed up while
  // modules refer to them.
  i32 library;  // -1 for a part of the system itself
};

BVModuleMgr::BVModuleMgr() : mutex_(BVThreads::NewMutex()) {}

BVModuleMgr& BVModuleMgr::Get() {
  // Never destroyed: other threads may still use it while the process ends.
  static BVModuleMgr& manager = *new BVModuleMgr;
  return manager;
}

void BVModuleMgr::RegisterInternalModule(CreateFunction create, CallFunctionType call,
                                         const char* name, const char* kind) {
  // Static, so that its address can be handed to a library as the function to register with.
  Get().Register(create, call, name, kind);
}

void BVModuleMgr::Register(CreateFunction create, CallFunctionType call, const char* name,
                           const char* kind) {
  if (!create || !name || !*name) return;
  const BVMutexLock lock(mutex_);
  // Built under the lock, because registering_ belongs to the thread that is loading. Outside a
  // load it is -1, which marks a built-in part.
  const Module module = {create, call, name, kind, registering_};
  const i32 index = FindModule(module.name);
  if (index < 0) {
    modules_.Add(module);
  } else {
    // The new module keeps the old index but belongs to its own library, so unloading the library
    // of the replaced one no longer removes it.
    modules_[index] = module;
  }
}

// Only the function pointer is fetched under the lock. The factory runs without it, so it may be
// slow or use the manager without holding up other threads. An unknown name and a factory that
// returns null end in the same error.
void* BVModuleMgr::CreateObject(const BVString& name) const {
  CreateFunction create = nullptr;
  {
    const BVMutexLock lock(mutex_);
    const i32 index = FindModule(name);
    if (index >= 0) create = modules_.GetAt(index).create;
  }
  void* object = create ? create(nullptr) : nullptr;
  if (!object) BVRaise(BVError::CreateObjectErr, "BVModuleMgr", __LINE__, name.CStr());
  return object;
}

void* BVModuleMgr::CallFunction(const BVString& name, void* argument) const {
  CallFunctionType call = nullptr;
  {
    const BVMutexLock lock(mutex_);
    const i32 index = FindModule(name);
    if (index >= 0) call = modules_.GetAt(index).call;
  }
  return call ? call(argument) : nullptr;
}

// The index holds only as long as the table is unchanged, so callers that go on to use it take the
// mutex first and keep it.
i32 BVModuleMgr::FindModule(const BVString& name) const {
  const BVMutexLock lock(mutex_);
  for (i32 i = 0; i < modules_.GetCount(); ++i) {
    if (modules_.GetAt(i).name == name) return i;
  }
  return -1;
}

i32 BVModuleMgr::GetModuleCount() const {
  return CountModules(BVString());
}

i32 BVModuleMgr::CountModules(const BVString& kind) const {
  const BVMutexLock lock(mutex_);
  i32 count = 0;
  for (const Module& module : modules_) count += Fits(kind, module.kind);
  return count;
}

void BVModuleMgr::GetModuleInfo(i32 index, BVString& name, BVString& kind) const {
  const BVMutexLock lock(mutex_);
  name = modules_.GetAt(index).name;
  kind = modules_.GetAt(index).kind;
}

void BVModuleMgr::RemoveModule(const BVString& name) {
  const BVMutexLock lock(mutex_);
  const i32 index = FindModule(name);
  if (index >= 0) modules_.RemoveAt(index);
}

void BVModuleMgr::ListModules(BVStream& stream, const BVString& kind) const {
  const BVMutexLock lock(mutex_);
  // Counts the lines written, not the places in the table: with a kind given, the first module
  // that fits is number 0 wherever it stands.
  i32 number = 0;
  for (const Module& module : modules_) {
    if (!Fits(kind, module.kind)) continue;
    // The slot still has its library here, because UnloadLibrary removes the modules of a slot
    // before it empties it.
    const BVString origin =
        module.library < 0 ? BVString(" internal")
                           : " from " + libraries_.GetAt(module.library)->GetFileSpec().GetPath();
    const BVString line =
        BVString().FromInt(number++) + ": " + module.name + " " + module.kind + origin + "\n";
    stream.PutText(line.CStr());
  }
}

// The mutex is held until registration is over. The library's calls come back through Register on
// this same thread, while modules from other threads have to wait and so cannot be marked with
// this slot.
void BVModuleMgr::LoadLibrary(const BVFileSpec& file) {
  const BVMutexLock lock(mutex_);
  BVLibrary* library = BVLibrary::Create(file);
  if (!library) {
    // The name is kept besides raising the error, since the folder and list loaders swallow the
    // error and report the names together.
    if (!failed_.IsEmpty()) failed_ += ", ";
    failed_ += file.GetName();
    BVRaise(BVError::LibraryNLoadErr, "BVModuleMgr", __LINE__, file.GetName().CStr());
  }
  // An emptied slot is used before the array grows, and the other slots keep their numbers. With
  // slots A, null, C the new library gets 1; with all three taken it gets 3.
  i32 slot = libraries_.Find(nullptr);
  if (slot < 0) {
    slot = libraries_.GetCount();
    libraries_.Add(nullptr);
  }
  // Must come before registration: a library loaded from within it would otherwise find the same
  // slot empty and take it.
  libraries_[slot] = library;
  if (void* function = library->GetFunction("RegisterModules")) {
    // A plug-in may load another one while it registers.
    const struct Registering {
      Registering(i32& variable, i32 library) : variable(variable), before(variable) {
        variable = library;
      }
      // Runs also when registration throws, so that later modules are not put down to this slot.
      // If the library in slot 2 loads one into slot 3, the variable goes -1, 2, 3, 2, -1.
      ~Registering() { variable = before; }
      i32& variable;
      const i32 before;
    } registering(registering_, slot);
    reinterpret_cast<void (*)(RegisterFunction)>(function)(&RegisterInternalModule);
  }
}

void BVModuleMgr::LoadLibraries(const BVFileSpec& folder, i32 depth) {
  const BVMutexLock lock(mutex_);
  // Names from earlier loads must not make this one fail. The lock is held to the end, so failures
  // in other threads do not mix in.
  failed_ = BVString();
  LibraryLoader().Iterate(folder, depth);
  if (!failed_.IsEmpty()) {
    BVRaise(BVError::LibraryNLoadErr, "BVModuleMgr", __LINE__,
            ("Couldn't load librarie(s): " + failed_).CStr());
  }
}

// Does not clear failed_, so that names from a list join those of the folder walk that found it.
// Called alone, it raises nothing for a library that fails.
void BVModuleMgr::LoadLibrariesFromList(const BVDataBase& list, const BVFileSpec& folder) {
  for (i32 i = 0; i < list.GetCount(); ++i) {
    BVFileSpec file;
    file.SetPath(folder.GetPath(), list.GetValueAt(i));
    try {
      LoadLibrary(file);
    } catch (const BVError&) {
      // The name is kept.
    }
  }
}

// The order matters: the library first takes back its modules by itself, then whatever still bears
// its slot is swept out, and only then is it deleted, since the factories point into its code.
// Null and a library that is in no slot are ignored.
void BVModuleMgr::UnloadLibrary(BVLibrary* library) {
  if (!library) return;
  const BVMutexLock lock(mutex_);
  const i32 slot = libraries_.Find(library);
  if (slot < 0) return;
  if (void* function = library->GetFunction("UnRegisterModules")) {
    reinterpret_cast<void (*)(void (*)(const char*))>(function)(&UnregisterModule);
  }
  // Backwards, so that a removal does not move modules that are still to be looked at.
  for (i32 i = modules_.GetCount() - 1; i >= 0; --i) {
    if (modules_.GetAt(i).library == slot) modules_.RemoveAt(i);
  }
  libraries_[slot] = nullptr;
  library->Delete();
}

void BVModuleMgr::UnloadAll() {
  const BVMutexLock lock(mutex_);
  // Libraries in higher slots go first. Empty slots hand over null, which is ignored; once all are
  // empty the array can be cleared and numbering starts again at 0.
  for (i32 i = libraries_.GetCount() - 1; i >= 0; --i) UnloadLibrary(libraries_.GetAt(i));
  libraries_.RemoveAll();
}

void BVModuleMgr::ReloadModuleLibrary(const BVString& moduleName) {
  const BVMutexLock lock(mutex_);
  const i32 index = FindModule(moduleName);
  const i32 slot = index < 0 ? -1 : modules_.GetAt(index).library;
  // Unknown and built-in modules have no file to load again.
  if (slot < 0) return;
  BVLibrary* library = libraries_.GetAt(slot);
  // A copy, taken before unloading does away with the library that holds the original. If the file
  // then cannot be loaded, the error goes to the caller and the modules stay away.
  const BVFileSpec file = library->GetFileSpec();
  UnloadLibrary(library);
  LoadLibrary(file);
}

BVLibrary* BVModuleMgr::FindLibrary(const BVString& baseName) const {
  const BVMutexLock lock(mutex_);
  for (BVLibrary* library : libraries_) {
    if (library && library->GetFileSpec().GetBaseName() == baseName) return library;
  }
  return nullptr;
}

struct BVObjectMgr::Entry {
  BVPtr<BVObject> object;
  BVString name, category;

  // The member hides the free function of the same name, hence the leading colons.
  bool Fits(const BVString& otherName, const BVString& otherCategory, const BVObject* other) const {
    return ::Fits(otherName, name) && ::Fits(otherCategory, category) &&
           (!other || object == other);
  }
};

BVObjectMgr::BVObjectMgr() : mutex_(BVThreads::NewMutex()) {}

BVObjectMgr& BVObjectMgr::Get() {
  static BVObjectMgr& manager = *new BVObjectMgr;
  return manager;
}

void BVObjectMgr::Register(const BVString& name, const BVString& category, BVObject* object,
                           bool adopt) {
  if (!object) return;
  // What is replaced goes after the lock is given back: an object may ask this registry meanwhile.
  BVPtr<BVObject> held(object, adopt);
  const BVMutexLock lock(mutex_);
  BVString key = name;
  if (key.IsEmpty()) {
    // One number serves all classes: a nameless object of class X may become X_1 and the next, of
    // class Y, Y_2. Nameless objects therefore do not replace each other.
    key = BVString(object->ClassName()) + "_" + BVString().FromUInt64(++lastNumber_);
  }
  for (i32 i = entries_.GetCount() - 1; i >= 0; --i) {
    const Entry& entry = entries_.GetAt(i);
    if (entry.name == key && entry.category == category) {
      // The entry keeps its place, so an object that replaces another does not become the latest
      // one in the searches.
      std::swap(entries_[i].object, held);
      return;
    }
  }
  entries_.Add({held, key, category});
}

BVPtr<BVObject> BVObjectMgr::GetObject(const BVString& name, const BVString& category,
                                       const BVObject* object) const {
  const BVMutexLock lock(mutex_);
  for (i32 i = entries_.GetCount() - 1; i >= 0; --i) {
    // The counted pointer is copied before the lock is given back, so the object outlives a
    // removal by another thread.
    if (entries_.GetAt(i).Fits(name, category, object)) return entries_.GetAt(i).object;
  }
  return nullptr;
}

// Leaves the category aside, and goes on to older entries when the latest of that name is not of
// the class. A null or empty class name accepts any.
BVPtr<BVObject> BVObjectMgr::Find(const BVString& name, const char* className) const {
  const BVMutexLock lock(mutex_);
  for (i32 i = entries_.GetCount() - 1; i >= 0; --i) {
    const Entry& entry = entries_.GetAt(i);
    if (!Fits(name, entry.name)) continue;
    if (!className || !*className || entry.object->Cast(className)) return entry.object;
  }
  return nullptr;
}

i32 BVObjectMgr::Count(const BVString& name, const BVString& category,
                       const BVObject* object) const {
  const BVMutexLock lock(mutex_);
  i32 count = 0;
  for (const Entry& entry : entries_) count += entry.Fits(name, category, object);
  return count;
}

i32 BVObjectMgr::GetCount() const {
  const BVMutexLock lock(mutex_);
  return entries_.GetCount();
}

// All three answers are taken under one lock and so belong to the same entry.
BVPtr<BVObject> BVObjectMgr::GetEntry(i32 index, BVString& name, BVString& category) const {
  const BVMutexLock lock(mutex_);
  const Entry& entry = entries_.GetAt(index);
  name = entry.name;
  category = entry.category;
  return entry.object;
}

// The three conditions must all fit. With both texts empty and no object, that empties the
// registry.
void BVObjectMgr::Remove(const BVString& name, const BVString& category, const BVObject* object) {
  BVArray<Entry> removed;  // gone after the lock is given back
  const BVMutexLock lock(mutex_);
  for (i32 i = entries_.GetCount() - 1; i >= 0; --i) {
    if (!entries_.GetAt(i).Fits(name, category, object)) continue;
    removed.Add(entries_.GetAt(i));
    entries_.RemoveAt(i);
  }
}
