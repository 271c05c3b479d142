/*
 * Checks colour spaces made of profiles by reading them back instead of comparing their objects.
 * Device links are built in memory, with or without a table of inks, and the names, the warnings
 * and the colours that the written tint function yields are compared. An embedded profile is read
 * again from its stream, and renaming is followed through the spaces and the colorants in their
 * attributes.
 */
#include "pdf/document/ProfileColorSpace.h"

#include "base/core/Error_test.h"
#include "base/settings/Report.h"
#include "color/space/ColorTrafo.h"
#include "device/ink/SubtractiveInkTrafo.h"
#include "device/profile/DefaultProfiles.h"
#include "device/profile/ICCProfileAuto.h"
#include "icc/profile/ProfileSpec.h"
#include "icc/tag/ICCColorTags.h"
#include "math/trafo/TrafoList.h"
#include "pdf/document/ColorSpace.h"
#include "pdf/document/ColorTrafos.h"
#include "pdf/document/SpotColorSpace.h"
#include "pdf/object/Doc_test.h"

namespace {

struct Ink {
  const char* name;
  BVVector lab;
};

// A device link that ends in as many inks as the type has; without names it has no table of them.
BVPtr<BVICCProfile> MakeLink(u32 type, const BVArray<Ink>& inks) {
  const BVPtr<BVICCProfileAuto> link = BVNew<BVICCProfileAuto>();
  const BVPtr<BVTrafo> trafo = BVNew<BVDefaultColorTrafo>(kColorRGB, type);
  link->SetTrafos(trafo.Get(), nullptr, nullptr, 2, 0, 0);
  // Leaves before the table is added, which is what the case with numbered channels and its
  // warning need.
  if (inks.IsEmpty()) return link;
  const BVPtr<BVColorantTableTag> table = BVNew<BVColorantTableTag>(FourCC("clot"));
  table->SetCount(inks.GetCount());
  for (i32 i = 0; i < inks.GetCount(); ++i) {
    table->SetName(i, inks[i].name);
    table->SetColor(i, inks[i].lab);
  }
  link->AddTag(table);
  return link;
}

BVVector Lab(double lightness, double a, double b) {
  return BVVector(3, kColorLab, lightness, a, b);
}

TEST(PDFProfileColorSpace, InksOfDeviceLinks) {
  const BVArray<Ink> process = {{"Cyan", Lab(55, -37, -50)},
                                {"Magenta", Lab(48, 74, -3)},
                                {"Gelb", Lab(89, -5, 93)},
                                {"Schwarz", Lab(16, 0, 0)},
                                {"Orange", Lab(65, 55, 80)}};
  const BVArray<Ink> spots = {{"Gold", Lab(60, 5, 50)}, {"Blue", Lab(30, 20, -60)}};
  // Covers each way to the names: a table that begins with process inks, some with German names, a
  // table of spot inks, no table, and CMY, whose names are fixed and which therefore gives no
  // warning.
  const struct {
    u32 type;
    const BVArray<Ink>& inks;
    const char* names;
    i32 warnings;
  } kCases[] = {
      {FourCC("5CLR"), process, "Cyan+Magenta+Gelb+Schwarz+Orange", 0},
      {kColor2CLR, spots, "Gold+Blue", 0},
      {kColor2CLR, {}, "Channel 1+Channel 2", 1},
      {kColorCMY, {}, "Cyan+Magenta+Yellow", 0},
  };
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.names);
    PDFDoc doc;
    BVReport report;
    BVProfileSpec link(MakeLink(c.type, c.inks));
    const PDFObj space = CreatePDFProfileDeviceNColorSpace(link, doc, &report);
    EXPECT_EQ(report.GetListCount("Warnings"), c.warnings);
    EXPECT_STREQ(BVString::Join(GetPDFInkNames(space), "+").CStr(), c.names);
    // Entry 2 is the alternate space, in which the results of the tint function are given.
    EXPECT_EQ(GetPDFColorSpaceType(space.ArrayAt(2)), kColorLab);
    const BVPtr<BVTrafoList> look = NewPDFTintTrafo(space);
    const i32 channels = GetPDFColorSpaceComponentCount(space);
    // No ink at all has to stay paper white, with a lightness of almost 100.
    EXPECT_GT(look->Apply(BVVector(channels))[0], 99);
    for (i32 i = 0; i < c.inks.GetCount(); ++i) {
      BVVector solid(channels);
      // Full ink is 100 here, not 1. One ink at a time is printed solid and compared with the
      // colour in its table.
      solid[i] = 100;
      // Process inks are taken as inks of a standard printer.
      EXPECT_LT(Distance(look->Apply(solid), c.inks[i].lab), channels == 5 ? 30 : 1.5) << i;
    }
  }
}

TEST(PDFProfileColorSpace, EmbeddedProfiles) {
  PDFDoc doc;
  BVProfileSpec rgb(GetDefaultProfile("sRGB")), link(MakeLink(kColorCMYK, {})), none;
  const PDFObj space = CreatePDFICCBasedColorSpace(doc, rgb, kColorRGB);
  EXPECT_STREQ(DescribePDFColorSpace(space).CStr(), "ICCBased (3 channels, DeviceRGB)");
  BVICCProfile copy;
  // Reading the decoded stream as a profile shows that its bytes arrived whole.
  copy.Read(space.ArrayAt(1).OpenStream(PDFStream::kDecoded).Get());
  EXPECT_EQ(copy.GetName(), "sRGB");
  EXPECT_TRUE(CreatePDFICCBasedColorSpace(doc, rgb, kColorCMYK).IsNull());
  // RGB and CMYK both have a device space, so only its being a link can refuse this one.
  EXPECT_TRUE(CreatePDFICCBasedColorSpace(doc, link).IsNull());
  EXPECT_TRUE(CreatePDFICCBasedColorSpace(doc, none).IsNull());
  EXPECT_TRUE(CreatePDFProfileDeviceNColorSpace(none, doc).IsNull());
}

TEST(PDFProfileColorSpace, InksAreRenamedEverywhere) {
  PDFDoc doc;
  const BVInkColorSpace inks(BVArray<BVString>{"Gold", "Silver"});
  const BVArray<BVVector> values = {Lab(60, 5, 50), Lab(70, 0, 0)};
  const PDFObj full = CreatePDFSpotColorSpace(inks, values, &doc, kColorCMYK, 2);
  AddPDFDeviceNColorants(full, inks, values);
  const PDFObj plain = CreatePDFSpotColorSpaceWithoutTint(inks, doc);
  const PDFObj single = CreatePDFSeparationColorSpace("Gold", values[0], &doc);
  // One call meets a DeviceN space with attributes, one without a tint function, a Separation, and
  // a mere name that has to be skipped.
  RenamePDFColorant(doc, {full, plain, single, "DeviceRGB"_pdf}, "Gold", "Brass");
  EXPECT_STREQ(BVString::Join(GetPDFInkNames(full), "+").CStr(), "Brass+Silver");
  EXPECT_STREQ(BVString::Join(GetPDFInkNames(plain), "+").CStr(), "Brass+Silver");
  EXPECT_STREQ(GetPDFInkNames(single)[0].CStr(), "Brass");
  // Two inks of one name would have one plate.
  EXPECT_FALSE(RenamePDFColorant(doc, {full}, "Brass", "Silver"));
  EXPECT_STREQ(BVString::Join(GetPDFInkNames(full), "+").CStr(), "Brass+Silver");
  const PDFObj& colorants = full.ArrayAt(4).DictGet("Colorants"_pdf);
  // Still two entries: Brass took the place of Gold and did not join it.
  EXPECT_EQ(colorants.DictSize(), 2);
  // The Separation inside has to carry the new name too, not just the key that leads to it.
  EXPECT_STREQ(DescribePDFColorSpace(colorants.DictGet(doc.InternName("Brass"))).CStr(),
               "Separation (Brass, Lab (WhitePoint [0.9642 1 0.825], Range [-128 127 -128 127]))");
  // One colour for two inks fails at the second; the array in the next line belongs to no
  // document.
  EXPECT_ERROR(BVError::IndexError, AddPDFDeviceNColorants(full, inks, {values[0]}));
  EXPECT_ERROR(BVError::ArgErr, AddPDFDeviceNColorants(PDFObj::NewArray(), inks, values));
}

}  // namespace
