// Complete sets of settings that an automatic set-up begins with.
#pragma once

#include "base/core/Types.h"

class BVConfiguration;

// In CMYK, RGB and GRAY documents become ready for print without changing their colours' space;
// the other names tell what happens to the document.
enum BVConfigurationTemplate : i32 {
  kTemplateGradations,  // empty, for gradations alone
  kTemplateNormalizeOutput,
  kTemplateNormalizeOutputTrivoLink,
  kTemplateNormalizeCMYK,
  kTemplateNormalizeGRAY,
  kTemplateNormalizeRGB,
  kTemplateOutput,
  kTemplateOutputTrivoLink,
  kTemplateProof,
  kTemplateSaveInk,
  kTemplateTACReduction,
  kTemplateWorkingSpace,
  kTemplateCount
};

// Writes the keys of the template into the current configuration; others stay as they are.
void SetTemplate(BVConfigurationTemplate number, BVConfiguration& configuration);
