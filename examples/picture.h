// What proof.c shows: a picture in RGB, and a sheet that tells what became of it.
#include <stdint.h>

enum { kWidth = 2880, kHeight = 2160, kPixels = kWidth * kHeight };

// Shaded balls between a sweep of all hues and a gray scale.
void PaintPicture(uint8_t* picture);
// The original and its proof side by side, above the four printing plates, as a PNG file.
void WriteSheet(const char* path, const uint8_t* original, const uint8_t* inks,
                const uint8_t* proof);
