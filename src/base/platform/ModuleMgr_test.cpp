/*
 * Tests the module table, the loading of plug-ins and the object registry. Both managers live as
 * long as the process and are shared by the tests, so each test takes out what it put in and
 * counts only within a kind or category of its own. The plug-in used here registers two modules of
 * the kind "Test", which makes 2 the sign that it is loaded.
 */
#include "base/platform/ModuleMgr.h"

#include <gtest/gtest.h>

#include "base/core/Error_test.h"
#include "base/platform/Platform_test.h"
#include "base/platform/System.h"
#include "base/settings/DataBase.h"

namespace {

void* NewInt(void*) {
  return new int(1);
}
// Stands for a module that is found but makes no object, which must give the same error as a
// missing one.
void* NewNothing(void*) {
  return nullptr;
}

const BVFileSpec kPlugin("libtest_plugin.so");  // beside the test program

TEST(ModuleMgr, AModuleOfTheSameNameReplacesTheOlderOne) {
  BVModuleMgr& manager = BVModuleMgr::Get();
  BVModuleMgr::RegisterInternalModule(NewNothing, nullptr, "One", "Replacing");
  EXPECT_ERROR(BVError::CreateObjectErr, manager.CreateObject("One"));
  BVModuleMgr::RegisterInternalModule(NewInt, nullptr, "One", "Replacing");
  // This call lacks a function and the next a name. Both are dropped without an error, so the
  // count stays at 1.
  BVModuleMgr::RegisterInternalModule(nullptr, nullptr, "Two", "Replacing");
  BVModuleMgr::RegisterInternalModule(NewInt, nullptr, "", "Replacing");
  EXPECT_EQ(manager.CountModules("Replacing"), 1);
  int* number = static_cast<int*>(manager.CreateObject("One"));
  EXPECT_EQ(*number, 1);
  delete number;
  EXPECT_EQ(manager.CallFunction("One", &manager), nullptr);
  manager.RemoveModule("One");
  EXPECT_EQ(manager.FindModule("One"), -1);
  EXPECT_ERROR(BVError::CreateObjectErr, manager.CreateObject("One"));
}

TEST(ModuleMgr, PlugInsBringModulesAndTakeThemAway) {
  BVModuleMgr& manager = BVModuleMgr::Get();
  manager.LoadLibrary(kPlugin);
  EXPECT_EQ(manager.CountModules("Test"), 2);
  // The function of the plug-in hands back its argument, which shows that the call got through.
  EXPECT_EQ(manager.CallFunction("TestModule", &manager), &manager);
  free(manager.CreateObject("TestModule"));
  manager.ReloadModuleLibrary("TestModule");
  EXPECT_EQ(manager.CountModules("Test"), 2);
  // The library is looked up by its base name, without the ending.
  manager.UnloadLibrary(manager.FindLibrary("libtest_plugin"));
  EXPECT_EQ(manager.CountModules("Test"), 0);
}

using ModuleFolder = TestFolder;

TEST_F(ModuleFolder, LoadsWhatItCanAndNamesTheRest) {
  const BVFileSpec here((folder + "good.so").c_str());
  BVFileSpec plugin;
  plugin.SetPath(BVSystem::GetApplicationSpec().GetFolder(), kPlugin.GetPath());
  BVSystem::CopyFile(plugin, here);
  Put("bad.so", "no library");
  Put("worse.so", "nor this");
  // A text file with another name than Plugins is no list, so it is neither read nor reported as a
  // failure.
  Put("notes.txt", "a = good.so\n");
  BVModuleMgr& manager = BVModuleMgr::Get();
  try {
    manager.LoadLibraries(BVFileSpec(here.GetFolder()), 1);
    FAIL();
  } catch (const BVError& error) {
    EXPECT_EQ(error.GetCode(), BVError::LibraryNLoadErr);
    EXPECT_STREQ(error.GetMessage(), "Couldn't load librarie(s): bad.so, worse.so");
  }
  // The good library stays loaded although the call as a whole raised an error.
  EXPECT_EQ(manager.CountModules("Test"), 2);
  manager.UnloadAll();

  BVSystem::DeleteFile(BVFileSpec((folder + "bad.so").c_str()));
  BVSystem::DeleteFile(BVFileSpec((folder + "worse.so").c_str()));
  BVSystem::CreateDirectory(BVFileSpec((folder + "inside").c_str()));
  BVSystem::MoveFile(here, BVFileSpec((folder + "inside/good.so").c_str()));
  // The path is relative to the folder of the list, so it leads to the library that was just
  // moved.
  Put("Plugins.txt", "a = inside/good.so\n");
  // Must not raise: the names of the two bad files from the first call are forgotten when a new
  // one starts.
  manager.LoadLibraries(BVFileSpec(here.GetFolder()), 1);
  EXPECT_EQ(manager.CountModules("Test"), 2);
  manager.UnloadAll();
}

TEST(Library, TheEmptyNameIsNoLibrary) {
  EXPECT_EQ(BVLibrary::Create(BVFileSpec()), nullptr);
  EXPECT_EQ(BVLibrary::Create(BVFileSpec("no such library.so")), nullptr);
}

TEST(ObjectMgr, TheLatestObjectIsFoundFirst) {
  BVObjectMgr& manager = BVObjectMgr::Get();
  const BVPtr<BVObject> a = BVNew<BVObject>(), b = BVNew<BVDataBase>(), c = BVNew<BVObject>();
  manager.Register("Helvetica", "Metric", a.GetOrNull());
  manager.Register("Helvetica", "Metric", b.GetOrNull());
  // Only the test's own pointer is left, because b took the place of a under the same name and
  // category.
  EXPECT_EQ(a->GetRefCount(), 1u);
  manager.Register("Courier", "Metric", c.GetOrNull());
  EXPECT_EQ(manager.Count("", "Metric"), 2);
  EXPECT_EQ(manager.GetObject("", "Metric"), c);
  EXPECT_EQ(manager.GetObject("Helvetica"), b);
  EXPECT_EQ(manager.Find("Helvetica", "BVDataBase"), b);
  // The object is there but is a plain BVObject, so the class test turns it down.
  EXPECT_FALSE(manager.Find("Courier", "BVDataBase"));
  // The name is made up from the class, so this adds a third entry instead of replacing one.
  manager.Register("", "Metric", a.GetOrNull());
  EXPECT_EQ(manager.Count("", "Metric"), 3);
  manager.RemoveObject(a.GetOrNull());
  // An empty name fits all, which clears the category for other tests.
  manager.Remove("", "Metric");
  EXPECT_EQ(manager.Count("", "Metric"), 0);
  EXPECT_EQ(b->GetRefCount(), 1u);
}

}  // namespace
