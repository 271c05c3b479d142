// Photoshop keeps the channels of an image apart; these put a row of one into the pixels of a
// BVPixMap, and take it out again.
#pragma once

#include "image/PixMap.h"

// The modes that documents have.
enum PSDColorMode : i32 {
  kPSDBitmap = 0,
  kPSDGray = 1,
  kPSDIndexed = 2,
  kPSDRGB = 3,
  kPSDCMYK = 4,
  kPSDMultichannel = 7,
  kPSDDuotone = 8,
  kPSDLab = 9,
};

i32 PSDColorModeOf(u32 colorType);    // 7 for what has no mode of its own
u32 GetColorTypeOfPSDMode(i32 mode);  // 0 for 7, and for modes without colours

// Whether the samples of a channel are stored from full to none. Colours of inks are, and all
// channels behind the colours.
bool IsPSDChannelInverted(i32 mode, i32 channel);

// A row as it stands in files, with 8, 16 or 32 bits (a real number). A depth of 1 is a bitmap. The
// first goes to a row of pixels of that image, from several threads if need be.
void StorePSDRow(const u8* row, i32 depth, bool isInverted, const BVPixMap& image, i32 channel,
                 u8* pixels);
void LoadPSDRow(const BVPixMap& image, i32 y, i32 channel, bool isInverted, u8* row);

// A transparent picture stands on white paper in the documents, so that programs may do without its
// transparency. Rows of 8 or 16 bits, as files have them; `white` is the paper in their channel.
u32 GetPSDWhite(i32 mode, i32 channel, i32 depth);
void PutPSDRowOnPaper(u8* row, const u8* opacity, i32 width, i32 depth, u32 white);
void TakePSDRowFromPaper(u8* row, const u8* opacity, i32 width, i32 depth, u32 white);
// Whether a row stands on paper. Colours that are too far from white for their opacity do not, and
// white and opaque ones are the same there. What is not seen at all may have any.
enum PSDPaper : i32 { kPSDSameOnPaper, kPSDMaybeOnPaper, kPSDNotOnPaper };
PSDPaper JudgePSDRow(const u8* row, const u8* opacity, i32 width, i32 depth, u32 white);
