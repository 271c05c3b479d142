// Converts pixels: a picture from sRGB to the inks of a printing press, and back to see how it
// prints.
//
//    proof PICTURE.png RGB-PROFILE PRESS-PROFILE
//
// "make demo" builds and runs it. picture.c draws what is to be seen.
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <time.h>
#include <TintoraProfiler.h>

#include "picture.h"

// Every function answers 0 or an error code, and the library knows what the last one meant.
static void Check(int32_t code, const char* what) {
  if (code == 0) return;
  char text[500] = "";
  BVTintoraGetInfo("LastErrorString", text, sizeof text);
  fprintf(stderr, "%s: error %d. %s\n", what, code, text);
  exit(1);
}

enum { kRGB = BV_SIGNATURE('R', 'G', 'B', ' '), kCMYK = BV_SIGNATURE('C', 'M', 'Y', 'K') };

// From one profile to the next: first the exact transform, then a table of it for pixels. The types
// say what the buffers hold: profiles of other colours would be written beyond their end.
static BVTrafoRef MakeLink(BVFileSpecRef from, uint32_t fromType, BVFileSpecRef to, uint32_t toType,
                           uint32_t intent) {
  const BVFileSpecRef profiles[] = {from, to};
  const uint32_t intents[] = {intent, intent};
  BVTrafoRef trafo = NULL;
  Check(BVConcatICCProfilesEx(&trafo, fromType, toType, 2, profiles, intents),
        "An RGB profile and one of a CMYK press are needed");
  BVTrafoRef link = BVNewBVLink8Ref();
  Check(BVColorTrafo2Link8(link, trafo, 5), "Filling the table");  // 33 points a channel
  BVFreeBVTrafoRef(trafo);                                         // the table stands alone
  return link;
}

static void Convert(BVTrafoRef link, const uint8_t* from, uint8_t* to, const char* title) {
  struct timespec start, end;
  clock_gettime(CLOCK_MONOTONIC, &start);
  Check(BVLink8Match(link, kPixels, from, to, 0, 0, NULL, NULL), title);
  clock_gettime(CLOCK_MONOTONIC, &end);
  const double seconds = (end.tv_sec - start.tv_sec) + 1e-9 * (end.tv_nsec - start.tv_nsec);
  printf("%s: %.0f million pixels a second\n", title, 1e-6 * kPixels / seconds);
}

int main(int count, char** arguments) {
  if (count != 4) {
    fprintf(stderr, "usage: proof PICTURE.png RGB-PROFILE PRESS-PROFILE\n");
    return 2;
  }
  uint8_t *original = malloc(3 * kPixels), *inks = malloc(4 * kPixels),
          *proof = malloc(3 * kPixels);
  if (!original || !inks || !proof) abort();
  PaintPicture(original);
  // Memory that nobody has written to is only handed out at the first touch, which would take
  // longer than to convert the picture. Zeros would not do: a compiler gets them untouched.
  memset(inks, 1, 4 * kPixels);
  memset(proof, 1, 3 * kPixels);

  BVFileSpecRef screen = BVName2FileSpec(BVNewFileSpecRef(), arguments[2]);
  BVFileSpecRef press = BVName2FileSpec(BVNewFileSpecRef(), arguments[3]);
  BVTrafoRef separation = MakeLink(screen, kRGB, press, kCMYK, 10);  // relative, black meets black
  BVTrafoRef softProof = MakeLink(press, kCMYK, screen, kRGB, 1);    // relative: what prints
  Convert(separation, original, inks, "To the inks of the press");
  Convert(softProof, inks, proof, "Back to the screen");
  WriteSheet(arguments[1], original, inks, proof);
  printf("Original, proof and printing plates: %s\n", arguments[1]);

  BVFreeBVLink8Ref(separation);
  BVFreeBVLink8Ref(softProof);
  BVFreeFileSpecRef(screen);
  BVFreeFileSpecRef(press);
  free(original);
  free(inks);
  free(proof);
  return 0;
}
