// The options of the whole process. The host sets them through the exported functions; each is
// read, with a default of its own, by the code that it concerns. Safe from any thread. Nothing is
// loaded from or saved to a file.
#pragma once

#include "base/core/String.h"

class BVGlobalSettings {
 public:
  BVGlobalSettings() = delete;

  // Keys are paths, as in BVDataBase. With `store` a missing option takes the default, which later
  // readers then see whatever default they bring.
  static bool GetBool(BVTextRef key, bool defaultValue = false, bool store = false);
  static i32 GetInt(BVTextRef key, i32 defaultValue = 0, bool store = false);
  static double GetDouble(BVTextRef key, double defaultValue = 0, bool store = false);
  static BVString GetString(BVTextRef key, const BVString& defaultValue = BVString(),
                            bool store = false);
  static void SetInt(BVTextRef key, i32 value);
  static void SetDouble(BVTextRef key, double value);
  static void SetString(BVTextRef key, const BVString& value);
  static void Reset();
};
