// The colour server of the process, and what stands behind the handles that convert files with it.
#pragma once

#include "convert/setup/ColorServer.h"
#include "math/trafo/Trafo.h"

class BVInkColorSpace;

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
  const BVDataBase& GetConfiguration() const { return configuration_; }
  void SetOption(const BVString& key, const BVString& value);

  // The transform that the configuration gives for colours of a type, or for named inks. The names
  // of the converted channels go to `result`. Null when nothing is to be converted.
  BVPtr<BVTrafo> GetTrafo(u32 use, u32 colorType, const BVInkColorSpace& inks,
                          BVInkColorSpace& result);
  // With a named report file, what the job has to tell is saved there. Why it failed is kept for
  // the host, as the last error of the process may be that of another job.
  void ConvertFile(const BVFileSpec& source, const BVFileSpec& destination,
                   const BVFileSpec& reportFile, BVProgress* progress);
  const BVString& GetLastError() const { return lastError_; }

 private:
  void Run(const BVFileSpec& source, const BVFileSpec& destination, const BVFileSpec& reportFile,
           BVProgress* progress);

  BVPtr<BVColorServer> server_;
  BVDataBase configuration_;
  BVString lastError_ = "No Error";
  BVString key_;  // in the server's configurations; empty for a new one
};
