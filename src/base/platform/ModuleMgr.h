// How the system is extended at run time: a table of named factories, filled by the system itself
// for its built-in parts and by plug-in libraries when they are loaded; and a registry in which one
// part publishes an object for another to find. There is one of each for the whole process, safe
// from any thread.
#pragma once

#include "base/core/Templates.h"
#include "base/platform/Library.h"

class BVDataBase;
class BVStream;
class BVWaitObject;

class BVModuleMgr {
 public:
  using CreateFunction = void* (*)(void*);
  using CallFunctionType = void* (*)(void*);

  static BVModuleMgr& Get();

  // Adds a factory, or replaces the one of that name; nothing without a function or a name.
  // Plug-ins register through the same function while they are being loaded.
  static void RegisterInternalModule(CreateFunction create, CallFunctionType call, const char* name,
                                     const char* kind);
  // A new object, owned by the caller; error 27 when there is no such module or it makes none.
  void* CreateObject(const BVString& name) const;
  // What the module's second function answers; null without one.
  void* CallFunction(const BVString& name, void* argument) const;
  i32 FindModule(const BVString& name) const;  // -1 when there is none
  i32 GetModuleCount() const;
  i32 CountModules(const BVString& kind) const;  // an empty kind means all, as in ListModules
  void GetModuleInfo(i32 index, BVString& name, BVString& kind) const;
  void RemoveModule(const BVString& name);
  void ListModules(BVStream& stream, const BVString& kind) const;

  // Loads a plug-in and lets it register its modules; error 26 when it cannot be loaded.
  void LoadLibrary(const BVFileSpec& file);
  // All plug-ins of a folder, and those that a list named "Plugins.txt" in it names. One that fails
  // does not keep the others out: they are error 26 together, at the end.
  void LoadLibraries(const BVFileSpec& folder, i32 depth);
  void LoadLibrariesFromList(const BVDataBase& list, const BVFileSpec& folder);
  // Nobody may use objects of the library any longer.
  void UnloadLibrary(BVLibrary* library);
  void UnloadAll();
  void ReloadModuleLibrary(const BVString& moduleName);
  BVLibrary* FindLibrary(const BVString& baseName) const;  // lent; null when there is none

 private:
  struct Module;

  BVModuleMgr();
  void Register(CreateFunction create, CallFunctionType call, const char* name, const char* kind);

  BVWaitObject* mutex_;
  BVArray<Module> modules_;
  BVArray<BVLibrary*> libraries_;  // a slot is null once its library is gone, and used again
  i32 registering_ = -1;           // the slot of the library that is being loaded
  BVString failed_;
};

class BVObjectMgr {
 public:
  static BVObjectMgr& Get();

  // Publishes an object, in place of an older one under the same two texts. An empty name is made
  // from the object's class. Null does nothing.
  void Register(const BVString& name, const BVString& category, BVObject* object,
                bool adopt = false);
  // Questions begin with the object registered last; an empty text or a null object fits all.
  BVPtr<BVObject> GetObject(const BVString& name, const BVString& category = BVString(),
                            const BVObject* object = nullptr) const;
  // The last object of that name that is of the class.
  BVPtr<BVObject> Find(const BVString& name, const char* className) const;
  i32 Count(const BVString& name, const BVString& category = BVString(),
            const BVObject* object = nullptr) const;
  i32 GetCount() const;
  BVPtr<BVObject> GetEntry(i32 index, BVString& name, BVString& category) const;
  void Remove(const BVString& name, const BVString& category, const BVObject* object = nullptr);
  void RemoveObject(const BVObject* object) { Remove(BVString(), BVString(), object); }

 private:
  struct Entry;

  BVObjectMgr();

  BVWaitObject* mutex_;
  BVArray<Entry> entries_;
  u32 lastNumber_ = 0;
};
