/*
 * Answers questions about intent codes and names by searching one table, which is unfolded from
 * the list BV_INTENTS.
 */
#include "color/cie/ICCIntent.h"

#include <cstring>

namespace {

constexpr struct {
  i32 code, base;
  const char* name;
} kIntents[] = {
#define BV_INTENT(constant, code, name, base) {code, base, name},
    BV_INTENTS(BV_INTENT)
#undef BV_INTENT
};

}  // namespace

i32 GetICCBaseIntent(i32 code) {
  for (const auto& intent : kIntents) {
    if (intent.code == code) return intent.base;
  }
  // This is also the code of kIntentPerceptual, so an unknown code such as 20 counts as
  // perceptual-like.
  return 0;
}

bool IsICCIntent(i32 code) {
  return code >= kIntentPerceptual && code <= kIntentAbsolute;
}

// The base alone does not decide: codes 11 and 26 are based on 3 and still count.
bool IsPerceptualLikeIntent(i32 code) {
  const i32 base = GetICCBaseIntent(code);
  return base == kIntentPerceptual || base == kIntentSaturation ||
         code == kIntentAbsolutePerceptual || code == kIntentMinimumBlackCompression;
}

bool IsNotAbsoluteIntent(i32 code) {
  return GetICCBaseIntent(code) != kIntentAbsolute;
}

i32 RenderingIntentName(const char* name) {
  if (!name) return -1;
  for (const auto& intent : kIntents) {
    if (std::strcmp(intent.name, name) == 0) return intent.code;
  }
  return -1;
}
