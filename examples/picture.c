/*
 * Paints a test picture by formula and later composes a 1440 by 810 sheet from it, its proof and
 * its four ink plates. PaintPicture fills the caller's buffer, which is converted elsewhere.
 * WriteSheet then has Place shrink each buffer into its part of the sheet, Write blend labels over
 * that, and WritePNG pack the result with zlib. Pictures must be placed before their labels, since
 * Place overwrites pixels while Write mixes with them. Failures end the program.
 */
#include "picture.h"

#include <math.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <zlib.h>

// Two pictures of 720 by 540 stand above a row of plates half as high: 540 + 270 = 810 rows.
enum { kScale = 4, kSheetWidth = 2 * kWidth / kScale, kSheetHeight = 3 * kHeight / kScale / 2 };

// Answers 0 to 1. The channels are a third of a turn apart, so turn 0 gives red 1 and green and
// blue 0.25.
static double Hue(double turn, int channel) {  // a smooth rainbow, red at 0
  return 0.5 + 0.5 * cos(2 * 3.14159265 * (turn - channel / 3.0));
}

void PaintPicture(uint8_t* picture) {
  static const double balls[][6] = {
      // place, radius, colour
      {0.17, 0.50, 0.150, 0.90, 0.06, 0.10}, {0.42, 0.42, 0.115, 1.00, 0.72, 0.05},
      {0.65, 0.52, 0.140, 0.05, 0.55, 0.25}, {0.87, 0.40, 0.100, 0.05, 0.25, 0.85},
      {0.34, 0.66, 0.070, 0.87, 0.66, 0.54}, {0.83, 0.66, 0.080, 0.45, 0.10, 0.55}};
  for (int y = 0; y < kHeight; ++y) {
    for (int x = 0; x < kWidth; ++x) {
      const double u = (x + 0.5) / kWidth, v = (y + 0.5) / kHeight;
      double color[3];
      for (int c = 0; c < 3; ++c) {
        // The exponent falls from 1.6 at the top to 0.2 at v = 0.2, so the hues run from deep to
        // pale. It must stay above 0. The gray scale has 21 steps, from 0 to 1.
        color[c] = v < 0.2   ? pow(Hue(u, c), 1.6 - 7 * v)
                   : v > 0.9 ? floor(u * 21) / 20
                             : 0.55 + 0.4 * v - 0.1 * c * (0.9 - v);
      }
      // Later balls cover earlier ones and cast their shadows on them, so the order of the table
      // matters.
      for (int b = 0; b < 6 && v >= 0.2 && v <= 0.9; ++b) {
        // Offsets are in radii of the ball. The factor 0.75 is kHeight / kWidth and makes the
        // balls round in pixels.
        const double dx = (u - balls[b][0]) / balls[b][2],
                     dy = (v - balls[b][1]) / balls[b][2] * 0.75;
        // The shadow is a flat ellipse to the lower right of the ball, darkest (0.45) at its
        // centre and fading to nothing at its edge.
        const double shadow = hypot(dx - 0.25, 3.2 * (dy - 0.95));
        if (shadow < 1) {
          for (int c = 0; c < 3; ++c) color[c] *= 0.45 + 0.55 * shadow * shadow;
        }
        if (dx * dx + dy * dy >= 1) continue;
        // The skip above keeps the root real. Light comes from the upper left and the front, and
        // its 40th power gives a small highlight.
        const double dz = sqrt(1 - dx * dx - dy * dy),
                     light = fmax(0, -0.45 * dx - 0.6 * dy + 0.66 * dz);
        for (int c = 0; c < 3; ++c) {
          color[c] = balls[b][3 + c] * (0.12 + 0.95 * light) + 0.8 * pow(light, 40);
        }
      }
      // Highlights can exceed 1, so values are clamped before they are scaled. Adding 0.5 rounds
      // to the nearest byte.
      for (int c = 0; c < 3; ++c) *picture++ = (uint8_t)(255 * fmin(fmax(color[c], 0), 1) + 0.5);
    }
  }
}

// Draws a picture of 3 or 4 channels at a place of the sheet, so many times smaller. Of four
// channels, one is drawn in the colour of its ink.
static void Place(uint8_t* sheet, const uint8_t* from, int channels, int plate, int left, int top,
                  int scale) {
  // Screen colours of the inks, in the channel order of the CMYK pixels and of the names in
  // WriteSheet.
  static const uint8_t inks[4][3] = {{0, 158, 224}, {226, 0, 122}, {255, 237, 0}, {29, 29, 27}};
  for (int y = 0; y < kHeight / scale; ++y) {
    for (int x = 0; x < kWidth / scale; ++x) {
      uint8_t* pixel = sheet + 3 * ((top + y) * kSheetWidth + left + x);
      for (int c = 0; c < 3; ++c) {
        int sum = 0;
        for (int i = 0; i < scale * scale; ++i) {
          // Index i walks the square of scale by scale source pixels row by row; their mean
          // becomes one pixel of the sheet.
          const int at = (y * scale + i / scale) * kWidth + x * scale + i % scale;
          sum += from[channels * at + (channels == 4 ? plate : c)];
        }
        const int mean = sum / (scale * scale);
        // No ink leaves white, and full ink gives the colour of the ink. Half cyan, a mean of 128,
        // gives red 255 - 128 * 255 / 255 = 127.
        pixel[c] = (uint8_t)(channels == 4 ? 255 - mean * (255 - inks[plate][c]) / 255 : mean);
      }
    }
  }
}

// Strokes of letters in a box of 4 by 6: x and y of each point, and a blank where the pen is
// lifted.
static const char* const letters[26] = {['A' - 'A'] = "0602204246 0444",
                                        ['B' - 'A'] = "0333445536060030414233",
                                        ['C' - 'A'] = "4130100105163645",
                                        ['E' - 'A'] = "40000646 0333",
                                        ['G' - 'A'] = "41301001051636454323",
                                        ['I' - 'A'] = "2026",
                                        ['K' - 'A'] = "0006 400346",
                                        ['L' - 'A'] = "000646",
                                        ['M' - 'A'] = "0600234046",
                                        ['N' - 'A'] = "06004640",
                                        ['O' - 'A'] = "103041453616050110",
                                        ['P' - 'A'] = "06003041423303",
                                        ['R' - 'A'] = "06003041423303 2346",
                                        ['S' - 'A'] = "413010010213334445361605",
                                        ['T' - 'A'] = "0040 2026",
                                        ['W' - 'A'] = "0016233640",
                                        ['Y' - 'A'] = "002340 2326"};

// Takes the first four digits as two points, which must differ, or the division would be by 0.
// Clamping the projection to 0..1 measures beyond the ends from the nearest end, which makes them
// round.
static double DistanceToStroke(double x, double y, const char* from) {
  const double left = from[0] - '0', top = from[1] - '0', dx = from[2] - '0' - left,
               dy = from[3] - '0' - top;
  const double part = ((x - left) * dx + (y - top) * dy) / (dx * dx + dy * dy);
  const double nearest = fmin(fmax(part, 0), 1);
  return hypot(x - left - nearest * dx, y - top - nearest * dy);
}

// Writes a word around a place of the sheet; `unit` is a sixth of the height of its letters.
static void Write(uint8_t* sheet, const char* word, int centre, int top, double unit) {
  // Letters are 4 units wide and start 6 apart, so n of them take 6n - 2 units, of which half lies
  // left of the centre. Four letters at unit 2 start 22 pixels before it.
  const int length = (int)strlen(word), left = centre - (int)(unit * (3 * length - 1));
  for (int i = 0; i < length; ++i) {
    for (int y = (int)-unit; y < 7 * unit; ++y) {
      // One unit of margin on each side leaves room for the thickness of the strokes. A space only
      // advances.
      for (int x = (int)-unit; x < 5 * unit && word[i] != ' '; ++x) {
        double distance = 9;
        // Steps one point on, or three characters across a blank, so no line joins separate
        // strokes. Letters without strokes in the table are null pointers and must not occur in a
        // word.
        for (const char* at = letters[word[i] - 'A']; strlen(at) > 3; at += at[2] == ' ' ? 3 : 2) {
          if (at[2] != ' ') distance = fmin(distance, DistanceToStroke(x / unit, y / unit, at));
        }
        // Strokes reach 0.45 units to each side. Multiplying by the unit turns the distance into
        // pixels, so the edge fades over one pixel.
        const double ink = fmin(fmax(0.5 + unit * (0.45 - distance), 0), 1);
        uint8_t* pixel = sheet + 3 * ((top + y) * kSheetWidth + left + (int)(6 * unit * i) + x);
        for (int c = 0; c < 3; ++c) pixel[c] = (uint8_t)(pixel[c] + ink * (50 - pixel[c]));
      }
    }
  }
}

// Answers the place after the number, so that calls can be nested, as for width and height in
// WritePNG.
static uint8_t* PutNumber(uint8_t* at, uint32_t number) {  // highest byte first
  for (int shift = 24; shift >= 0; shift -= 8) *at++ = (uint8_t)(number >> shift);
  return at;
}

static void WriteChunk(FILE* file, const char* type, const uint8_t* data, uint32_t size) {
  uint8_t number[4];
  PutNumber(number, size);
  fwrite(number, 1, 4, file);
  fwrite(type, 1, 4, file);
  fwrite(data, 1, size, file);
  // The checksum covers type and data but not the size, as PNG requires.
  PutNumber(number, (uint32_t)crc32(crc32(0, (const uint8_t*)type, 4), data, size));
  fwrite(number, 1, 4, file);
}

static void Fail(const char* path) {
  perror(path);
  exit(1);
}

static void WritePNG(const char* path, const uint8_t* sheet) {
  const uint32_t row = 3 * kSheetWidth, height = kSheetHeight;
  uint8_t header[13] = {[8] = 8, [9] = 2};  // 8 bits, RGB
  PutNumber(PutNumber(header, kSheetWidth), height);
  // The bound for the worst case gives compress enough room; compress then sets size to what it
  // used.
  uLongf size = compressBound((row + 1) * height);
  uint8_t *rows = calloc(height, row + 1), *packed = malloc(size);
  if (!rows || !packed) abort();
  // Each PNG row starts with a filter byte, left at 0 (no filter) by calloc. With rows of 4320
  // bytes, sheet byte 4320 goes to 4322, past the filter byte at 4321.
  for (uint32_t i = 0; i < row * height; ++i) rows[i + i / row + 1] = sheet[i];
  compress(packed, &size, rows, (row + 1) * height);
  FILE* file = fopen(path, "wb");
  if (!file) Fail(path);
  fwrite("\x89PNG\r\n\x1a\n", 1, 8, file);
  WriteChunk(file, "IHDR", header, sizeof header);
  WriteChunk(file, "IDAT", packed, (uint32_t)size);
  // The chunk is empty, but the pointer must not be null: crc32 would then start afresh and lose
  // the checksum of the type.
  WriteChunk(file, "IEND", header, 0);
  // Buffered data may reach the disk only now, so a full disk can show up here.
  if (fclose(file) != 0) Fail(path);
  free(rows);
  free(packed);
}

void WriteSheet(const char* path, const uint8_t* original, const uint8_t* inks,
                const uint8_t* proof) {
  uint8_t* sheet = calloc(kSheetWidth * kSheetHeight, 3);
  if (!sheet) abort();
  Place(sheet, original, 3, 0, 0, 0, kScale);
  Place(sheet, proof, 3, 0, kWidth / kScale, 0, kScale);
  static const char* const names[] = {"CYAN", "MAGENTA", "YELLOW", "BLACK"};
  for (int plate = 0; plate < 4; ++plate) {
    const int scale = 2 * kScale;
    Place(sheet, inks, 4, plate, plate * (kWidth / scale), kHeight / kScale, scale);
    // The centres of the plates are at 180, 540, 900 and 1260.
    Write(sheet, names[plate], (2 * plate + 1) * kWidth / scale / 2, 758, 2);
  }
  Write(sheet, "ORIGINAL", kWidth / kScale / 2, 446, 3.5);
  Write(sheet, "AS IT PRINTS", kWidth / kScale * 3 / 2, 446, 3.5);
  WritePNG(path, sheet);
  free(sheet);
}
