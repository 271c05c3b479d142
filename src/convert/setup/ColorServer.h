// The one object behind the conversion of files: the configurations of this installation, the
// presets that they name, and what happened to them. Jobs take a configuration from here by its
// name.
//
// Initialising and de-initialising are for one thread, while no job runs. A job copies its
// configuration under the server's mutex and works on the copy.
#pragma once

#include "base/core/Progress.h"
#include "base/platform/Locks.h"
#include "base/settings/EventLog.h"
#include "convert/setup/Configuration.h"

class BVColorServer : public BVObject {
 public:
  BV_CLASS_NAME(BVColorServer, BVObject)

  BVColorServer();
  ~BVColorServer() override;

  BVConfiguration& GetConfigurations() { return configurations_; }
  BVPresetCategory& GetSharpenPresets() { return sharpenPresets_; }
  BVPresetCategory& GetTransparencyPresets() { return transparencyPresets_; }
  BVMutexLock Lock() { return BVMutexLock(mutex_); }

  // What the labels in converted documents say that they were converted with.
  void SetApplicationVersion(const BVString& version) { applicationVersion_ = version; }
  const BVString& GetApplicationVersion() const { return applicationVersion_; }

  // Takes what imports do to configurations; null for nobody. With `adopt` the caller's reference
  // passes over.
  void SetEventLog(BVEventLog* log, bool adopt = false) { log_ = BVPtr<BVEventLog>(log, adopt); }
  BVEventLog* GetEventLog() const { return log_.GetOrNull(); }  // lent, or null

  // Built-in presets, and those of the preset file, brought up to date. Without a name it is that
  // of the global option "BVPresetFileName".
  void InitPresetStores(const BVString& presetFile = BVString(), bool useFile = true);
  // Brings the current configuration of a store up to date.
  void NormalizeConfiguration(BVConfiguration& configurations);
  // For programs that know one preferred library of spot colours only.
  void UpdateLegacySpotColorLibKeys();
  // Answers whether they are in their file, where their passwords stand protected.
  bool SaveConfigurations();

 private:
  BVConfiguration configurations_;
  BVPresetCategory sharpenPresets_, transparencyPresets_;
  BVString applicationVersion_;
  BVWaitObject* mutex_;
  BVPtr<BVEventLog> log_;
};

// The folders whose profiles are listed besides those of the system: "Profiles" below the host's
// resources, and those that all hosts share.
void SetProfileFolders(const BVString& resourcesFolder);
