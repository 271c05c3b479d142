// The colour server of the process, and what stands behind the handles that convert files with it.
#pragma once

#include "convert/setup/ColorServer.h"

// Error 81 before BVInitFileConversion.
BVPtr<BVColorServer> GetColorServer();

// One configuration as a host works on it. The handle keeps its server for as long as it lives.
class BVFileConversion : public BVObject {
 public:
  BV_CLASS_NAME(BVFileConversion, BVObject)

  BVFileConversion() : server_(GetColorServer()) {}

  // Copies from the server's configurations, by the configuration's "Name" (error 9), and to them.
  void LoadConfiguration(const BVString& name);
  void SaveConfiguration();
  BVDataBase& GetConfiguration() { return configuration_; }

 private:
  BVPtr<BVColorServer> server_;
  BVDataBase configuration_;
  BVString key_;  // in the server's configurations; empty for a new one
};
