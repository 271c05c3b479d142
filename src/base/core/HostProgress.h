// For work that takes a progress object and has none: it only asks the host whether to go on.
#pragma once

#include "base/core/AskHost.h"
#include "base/core/Progress.h"

class BVHostProgress : public BVProgress {
 public:
  void SetProgress(double) override { AskHost(); }
};
