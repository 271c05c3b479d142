/*
 * Checks which channels of a test press are taken for cyan, magenta, yellow and black, and what
 * follows from that choice. A press is built from a string with one letter per channel, so the
 * expected numbers are positions in that string, and -1 means that no ink was found. The cases
 * cover the search by colour and by name, light versions of inks, inks that are off, and the
 * channel order made from the result.
 */
#include "color/separation/PressInks.h"

#include <gtest/gtest.h>

#include "device/model/Press_test.h"

TEST(PressInks, TheFourAreFoundWhereverTheyStand) {
  const struct {
    const char* letters;
    i32 cyan, magenta, yellow, black;
  } kPresses[] = {
      {"CMYK", 0, 1, 2, 3},
      {"KCMY", 1, 2, 3, 0},
      {"CMYKOGV", 0, 1, 2, 3},
      {"cmCMYK", 2, 3, 4, 5},
      {"CMYOG", 0, 1, 2, -1},
      {"YK", -1, -1, 0, 1},
      {"CMYKT", 0, 1, 2, 3},  // a deeper black for text
      {"KCMYT", 1, 2, 3, 0},
      {"NCMYK", 1, 2, 3, 4},
      {"CMYNK", 0, 1, 2, 4},
      {"ACMYK", 1, 2, 3, 4},
      {"NK", -1, -1, -1, 1},
      {"BK", -1, -1, -1, 1},
      // Other inks stand among the first four, with cyan, magenta or yellow behind them.
      {"NCMYKOGV", 1, 2, 3, 4},
      {"GMYCK", 3, 1, 2, 4},
      {"CVYMK", 0, 3, 2, 4},
      {"KCMOY", 1, 2, 4, 0},
      {"cMYKC", 4, 1, 2, 3},
      {"mVGOKYMC", 7, 6, 5, 4},
  };
  for (const auto& expected : kPresses) {
    SCOPED_TRACE(expected.letters);
    TestPressOfInks press(expected.letters);
    const BVPressInks inks = FindPressInks(&press);
    EXPECT_EQ(inks.cyan, expected.cyan);
    EXPECT_EQ(inks.magenta, expected.magenta);
    EXPECT_EQ(inks.yellow, expected.yellow);
    EXPECT_EQ(inks.black, expected.black);
  }
  // Without a press nothing is searched, so the four keep their default of -1.
  EXPECT_FALSE(FindPressInks(nullptr).HasCMYK());
}

TEST(PressInks, TheNameTellsWhichOfTwoBlacksIsMeant) {
  TestPressOfInks press("TCMYK"), usual("CMYTK");
  const auto find = [&](const char* first, const char* last) {
    const BVArray<BVString> names{first, "Cyan", "Magenta", "Yellow", last};
    return FindPressInks(&press, BVPressInks::kAll, BVInkColorSpace(names)).black;
  };
  const BVArray<BVString> names{"CYAN", "MAGENTA", "GIALLO", "TESTO", "NERO"};
  // Without names the black in fourth place wins, since that place counts in its favour.
  EXPECT_EQ(FindPressInks(&usual).black, 3);
  EXPECT_EQ(FindPressInks(&usual, BVPressInks::kAll, BVInkColorSpace(names)).black, 4);
  EXPECT_EQ(find("Text", "black"), 4);
  EXPECT_EQ(find("Text", "Schwarz"), 4);
  EXPECT_EQ(find("Black", "Deep"), 0);
  // As our own profiles name them by their colours.
  EXPECT_EQ(find("Black", "Black-2"), 0);
}

TEST(PressInks, NamesThatContradictTheColoursDoNotCount) {
  // The yellow ink is called Cyan here. Its hue is too far from cyan to give any fit, and a name
  // only adds to a fit that is good enough by itself.
  TestPressOfInks press("YCMK");
  const BVArray<BVString> names{"Cyan", "Magenta", "Yellow", "Black"};
  const BVPressInks inks = FindPressInks(&press, BVPressInks::kAll, BVInkColorSpace(names));
  EXPECT_STREQ(BVString::IntArrayToString(inks.GetFour()).TrimChars().CStr(), "1 2 0 3");
}

TEST(PressInks, LightInksAreVersionsOfOthers) {
  TestPressOfInks press("CMYKcmkO");
  BVArray<BVString> names{"Cyan", "Magenta", "Yellow", "Black", "", "", "Silver", ""};
  const auto find = [&] {
    return FindPressInks(&press, BVPressInks::kAll, BVInkColorSpace(names)).versionOf;
  };
  EXPECT_STREQ(BVString::IntArrayToString(find()).TrimChars().CStr(), "-1 -1 -1 -1 0 1 -1 -1");
  // The lambda holds the names by reference, so the second search sees the new one. The ink is the
  // same; only the word "Black" in its name makes it a version of channel 3.
  names[6] = "Light Black";
  EXPECT_STREQ(BVString::IntArrayToString(find()).TrimChars().CStr(), "-1 -1 -1 -1 0 1 3 -1");
}

TEST(PressInks, WhatIsOffIsNeverPrinted) {
  TestPressOfInks press("CMYKO");
  // 0x17 is 10111 in binary: channel 3, the black, is off and the orange in channel 4 stays on,
  // but must not stand in for black.
  const BVPressInks inks = FindPressInks(&press, 0x17);
  EXPECT_EQ(inks.black, -1);
  EXPECT_TRUE(inks.IsOff(3));
  EXPECT_FALSE(inks.IsOff(4));
}

TEST(PressInks, CMYKStandsInFrontBehindItsOrder) {
  const auto getOrder = [](const char* letters) {
    TestPressOfInks press(letters);
    const BVPtr<BVChannelOrderTrafo> order = NewInkOrder(FindPressInks(&press));
    BVString places;
    for (i32 i = 0; order && i < press.GetSrcDim(); ++i) {
      places += BVString::Format("%d", order->MapChannel(i));
    }
    return places;
  };
  EXPECT_EQ(getOrder("CMYKO"), "");
  EXPECT_EQ(getOrder("KCMY"), "1230");
  // Cyan to black come from channels 1 to 4, and the ink that stood first fills the place left at
  // the end.
  EXPECT_EQ(getOrder("NCMYK"), "12340");
  // Channel 0, the first that is none of the three found, takes the place of black.
  EXPECT_EQ(getOrder("OCMY"), "1230");  // one of four may be missing
  EXPECT_EQ(getOrder("NK"), "");
}
