/*
 * Tests the channel name lists and the transform that carries ink values from one such list to
 * another. The first half covers the type derived from names, lookup from both ends, set
 * operations and when a stored type is forgotten; the second checks that values follow their
 * names, also when pixels are converted in place. Some expectations build on the state left by the
 * lines before them, so their order matters.
 */
#include "color/space/InkColorSpace.h"

#include <gtest/gtest.h>

#include "base/core/Error_test.h"
#include "color/space/ChangeInkColorSpaceTrafo.h"
#include "color/space/Colors.h"
#include "color/space/ProcessInkNames.h"

namespace {

using Names = BVArray<BVString>;

TEST(InkColorSpace, TypeOfNames) {
  Names spots;
  for (i32 i = 0; i < 20; ++i) spots.Add(BVString::Format("Spot %d", i));
  const struct {
    Names names;
    u32 type;
  } cases[] = {
      {{"cyan", "MAGENTA", "Yellow  ", "black\n"}, kColorCMYK},
      {{"Black", "Cyan", "Magenta", "Yellow"}, kColor4CLR},
      {{"Cyan", "Magenta", "Yellow"}, kColor3CLR},
      {{"RGB_R", "rgb G", "RGB_B"}, kColorRGB},
      {{"Gold"}, kColor1CLR},
      {{}, 0},
      {spots, FourCC("mc0K")},
  };
  for (const auto& c : cases) EXPECT_EQ(BVInkColorSpace(c.names).GetColorType(), c.type);
  EXPECT_ERROR(23, BVInkColorSpace(Names(1296)).GetColorType());
}

TEST(InkColorSpace, Bases) {
  BVInkColorSpace space = BVInkColorSpace::MakeCMYK();
  EXPECT_TRUE(space.IsCMYKBased(true) && !space.IsCMYKBased(false));
  space.AddChannel("Orange");
  EXPECT_TRUE(space.IsCMYKBased(true) && space.IsCMYKBased(false));
  const BVInkColorSpace rgb("rgb_r", "rgb_g", "rgb_b");
  // Lower case passes IsEqual, which matches leniently, but not IsRGBBased, which compares with
  // ==.
  EXPECT_TRUE(rgb.IsEqual(BVInkColorSpace::MakeRGB()) && !rgb.IsRGBBased(true));
  EXPECT_TRUE(BVInkColorSpace::MakeRGB().IsRGBBased(true));
  EXPECT_FALSE(BVInkColorSpace::MakeRGB().IsRGBBased(false));
}

TEST(InkColorSpace, ProcessInksHaveNamesInOtherLanguages) {
  const struct {
    // Names are replaced where the list begins with cyan, magenta and yellow in that order, in
    // whichever of these languages; a fourth name for black is then translated too, and "Oro"
    // stays. A black on its own or in third place changes nothing.
    const char *names, *expected;
  } kCases[] = {{"Ciano Magenta Giallo Nero Oro", "Cyan Magenta Yellow Black Oro"},
                {"cyan Magenta Gelb", "Cyan Magenta Yellow"},
                {"Magenta Ciano Giallo", "Magenta Ciano Giallo"},  // who knows what these are
                {"Cyan Magenta Noir", "Cyan Magenta Noir"},
                {"Nero", "Nero"}};
  for (const auto& [names, expected] : kCases) {
    BVInkColorSpace inks;
    inks.SetChannelNames(BVString(names).Split(" "));
    NameProcessInks(inks);
    EXPECT_STREQ(BVString::Join(inks.GetChannelNames(), " ").CStr(), expected);
  }
}

TEST(InkColorSpace, NamesAreFoundFromBothEnds) {
  const BVInkColorSpace space(Names{"Red", "spot_1", "Red ", " Red"});
  EXPECT_EQ(space.FindChannel("RED"), 0);
  // Blanks at the end are ignored, but the one in front of " Red" counts, so index 3 is no match.
  EXPECT_EQ(space.FindLastChannel("RED"), 2);
  EXPECT_EQ(space.FindChannel("Spot 1"), 1);
  // An underscore at the end is not dropped as white space is, so this matches neither "Red" nor
  // "Red ".
  EXPECT_EQ(space.FindChannel("Red_"), -1);
  EXPECT_EQ(space.FindChannel("Red "), 2);  // to the letter, if there is such a one
}

TEST(InkColorSpace, SetsOfChannels) {
  const BVInkColorSpace cmyk = BVInkColorSpace::MakeCMYK(), other("Black", "Orange", "Cyan");
  EXPECT_TRUE(cmyk.Intersect(other).IsEqual(BVInkColorSpace(Names{"Black", "Cyan"})));
  EXPECT_FALSE(cmyk.Contains(other));
  EXPECT_TRUE(cmyk.Contains(BVInkColorSpace()));
  // The number of channels is compared first, so a repeated name does not fit into a single one.
  EXPECT_FALSE(BVInkColorSpace("Cyan").Contains(BVInkColorSpace(Names{"Cyan", "Cyan"})));

  BVInkColorSpace space = cmyk;
  space.AddChannels(cmyk);  // nothing new: the type stays
  EXPECT_EQ(space.GetStoredColorType(), kColorCMYK);
  // Four channels and "Gold" make five: "Cyan" is there already, and "gold" matches the "Gold"
  // just added.
  space.AddChannels(BVInkColorSpace("Gold", "Cyan", "gold"));
  EXPECT_EQ(space.GetChannelCount(), 5);
  EXPECT_EQ(space.GetStoredColorType(), 0u);
  space.AddChannels(space, true);
  EXPECT_EQ(space.GetChannelCount(), 10);
  // Of the doubled list the first cyan, magenta, yellow and black go, which leaves 10 - 4 = 6 with
  // "Gold" in front.
  space.RemoveChannels(cmyk);
  EXPECT_EQ(space.GetChannelCount(), 6);
  EXPECT_EQ(space.GetChannelName(0), "Gold");
  space.KeepChannels(other);
  EXPECT_TRUE(space.IsEqual(BVInkColorSpace(Names{"Cyan", "Black"})));
  space.RemoveChannel(-1);
  EXPECT_ERROR(7, space.RemoveChannel(2));
  EXPECT_ERROR(7, space.SetChannelName(2, "Red"));
  space = cmyk;
  space.RemoveAllChannels();
  // RemoveAllChannels leaves the stored type alone, so an empty space still answers CMYK.
  EXPECT_EQ(space.GetColorType(), kColorCMYK);
}

TEST(ChangeInkColorSpace, ByName) {
  const BVInkColorSpace cmyk = BVInkColorSpace::MakeCMYK();
  BVChangeInkColorSpaceTrafo trafo(cmyk, BVInkColorSpace("Black", "Orange", "Cyan"));
  const BVVector in(4, kColorCMYK, 10, 20, 30, 40), out = trafo.Apply(in);
  // Black brings 40 and cyan 10; orange has no source and gets 0, which is no ink.
  EXPECT_EQ(out, BVVector::Of(40, 0, 10));
  EXPECT_EQ(out.GetType(), kColor3CLR);
  EXPECT_EQ(trafo.ApplyMatrix(BVMatrix(in)).GetColumn(0), out);
  EXPECT_ERROR(7, trafo.Apply(BVVector(3)));
  EXPECT_ERROR(7, trafo.ApplyMatrix(BVMatrix(3, 2)));

  BVChangeInkColorSpaceTrafo light(BVInkColorSpace("Cyan"), BVInkColorSpace::MakeRGB());
  // A missing RGB channel is filled with 255 instead, since in light that is the value for no ink.
  EXPECT_EQ(light.Apply(BVVector::Of(70)), BVVector::Of(255, 255, 255));

  const BVInkColorSpace twice(Names{"Gold", "Gold"}), gold("Gold");
  EXPECT_EQ(BVChangeInkColorSpaceTrafo(twice, gold).Apply(BVVector::Of(1, 2))[0], 1);
  EXPECT_EQ(
      BVChangeInkColorSpaceTrafo(twice, gold, BVSameNames::kTakeLast).Apply(BVVector::Of(1, 2))[0],
      2);
}

// Pixels may be written where they are read, whatever the number of channels.
TEST(ChangeInkColorSpace, PixelsInPlace) {
  for (const i32 channels : {4, 50}) {
    Names names, reversed;
    for (i32 i = 0; i < channels; ++i) {
      names.Add(BVString::Format("Ink %d", i));
      reversed.Add(BVString::Format("Ink %d", channels - 1 - i));
    }
    reversed[0] = "RGB_G";
    // The extra parentheses are needed: without them this line would declare a function with two
    // parameters.
    BVChangeInkColorSpaceTrafo trafo((BVInkColorSpace(names)), BVInkColorSpace(reversed));
    constexpr i32 kPixels = 300;
    BVArray<u8> bytes(kPixels * channels);
    BVArray<u16> words(kPixels * channels);
    for (i32 i = 0; i < bytes.GetCount(); ++i) {
      bytes[i] = static_cast<u8>(i * 7);
      words[i] = static_cast<u16>(i * 777);
    }
    // The conversion overwrites its source, so the expected values must come from copies made
    // beforehand.
    const BVArray<u8> oldBytes = bytes;
    const BVArray<u16> oldWords = words;
    u8* byte = bytes.GetBuffer();
    u16* word = words.GetBuffer();
    trafo.Convert8(100, 3, byte, byte, 0, 0);
    trafo.Convert16(100, 3, word, word, 0, 0);
    for (i32 i = 0; i < bytes.GetCount(); ++i) {
      // The source is the mirrored channel of the same pixel. With 4 channels, i = 6 is channel 2
      // of the pixel that starts at 4, so it comes from 6 - 2 + 3 - 2 = 5. Channel 0 is RGB_G,
      // which no source has, and is filled with the maximum.
      const i32 channel = i % channels, from = i - channel + channels - 1 - channel;
      ASSERT_EQ(byte[i], channel ? oldBytes[from] : 255) << i;
      ASSERT_EQ(word[i], channel ? oldWords[from] : 65535) << i;
    }
  }
}

}  // namespace
