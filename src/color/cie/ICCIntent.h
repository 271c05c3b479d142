// The rendering intents of the library, of which ICC profiles know only the first four. An intent
// says how the colours between the black and the white of one medium come to lie between those of
// another; BVXYZTrafoBase::Create makes the transform of a code.
#pragma once

#include "base/core/Types.h"

// Constant, code, name, and the ICC intent that it is based on. Codes that are missing leave
// colours as they are.
#define BV_INTENTS(X)                                                        \
  X(kIntentPerceptual, 0, "Perceptual", 0)                                   \
  X(kIntentRelative, 1, "RelativeColorimetric", 1)                           \
  X(kIntentSaturation, 2, "Saturation", 2)                                   \
  X(kIntentAbsolute, 3, "AbsoluteColorimetric", 3)                           \
  X(kIntentBlackCompensationPerceptual, 9, "BlackCompensationPerceptual", 0) \
  X(kIntentBlackCompensation, 10, "BlackCompensation", 0)                    \
  X(kIntentAbsolutePerceptual, 11, "AbsolutePerceptual", 3)                  \
  X(kIntentLightenerCompensation, 12, "AbsLightenerCompensation", 3)         \
  X(kIntentGamutCompression, 13, "GamutCompression", 0)                      \
  X(kIntentPerceptualCompression, 14, "PerceptualCompression", 0)            \
  X(kIntentRelativeCompression, 15, "RelativeCompression", 0)                \
  X(kIntentAbsoluteCompression, 16, "AbsoluteCompression", 0)                \
  X(kIntentBVRelative, 17, "BVRelative", 1)                                  \
  X(kIntentBVAbsolute, 18, "BVAbsolute", 3)                                  \
  X(kIntentRelativeLightness, 19, "RelativeLightness", 1)                    \
  X(kIntentCustom1, 21, "CustomRendering1", 0)                               \
  X(kIntentCustom2, 22, "CustomRendering2", 0)                               \
  X(kIntentCustom3, 23, "CustomRendering3", 0)                               \
  X(kIntentCustom4, 24, "CustomRendering4", 0)                               \
  X(kIntentCustom5, 25, "CustomRendering5", 0)                               \
  X(kIntentMinimumBlackCompression, 26, "MinimumBlackCompression", 3)        \
  X(kIntentMinimumWhiteCompression, 27, "MinimumWhiteCompression", 1)        \
  X(kIntentMinimumCompression, 28, "MinimumCompression", 0)                  \
  X(kIntentXYZScaling, 29, "XYZ Scaling", 0)                                 \
  X(kIntentTestCompression, 30, "BVTestCompression", 0)

#define BV_INTENT(constant, code, name, base) inline constexpr i32 constant = code;
BV_INTENTS(BV_INTENT)
#undef BV_INTENT

// The ICC intent that an intent is based on, 0 for codes that mean nothing.
i32 GetICCBaseIntent(i32 code);
bool IsICCIntent(i32 code);
bool IsPerceptualLikeIntent(i32 code);  // whether it may move colours that both media have
bool IsNotAbsoluteIntent(i32 code);
// The code with exactly this name, or -1.
i32 RenderingIntentName(const char* name);
