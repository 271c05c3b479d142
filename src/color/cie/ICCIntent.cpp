#include "color/cie/ICCIntent.h"

i32 GetICCBaseIntent(i32 code) {
  switch (code) {
    case 1:
    case 17:
    case 19:
    case 27:
      return 1;
    case 2:
      return 2;
    case 3:
    case 11:
    case 12:
    case 18:
    case 26:
      return 3;
    default:
      return 0;
  }
}
