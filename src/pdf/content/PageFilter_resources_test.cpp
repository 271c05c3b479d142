/*
 * Tests how resources are found, named and replaced, using filters on small pages built from
 * strings, without running any content. The tests call the resource methods directly and check
 * both the names that come back and what is left in the dictionaries. They cover the numbering of
 * new names, names that an object keeps on each page, and lookup through the parents of a page,
 * including default colour spaces.
 */
#include "pdf/content/PageFilter_test.h"
#include "pdf/document/Resources.h"
#include "pdf/object/Doc_test.h"

namespace {

TEST(PDFContentResources, NewNamesAreFree) {
  PDFDoc doc;
  TestFilter page(doc.AddObject(doc.ParseString("<</Type/Page>>")), PDFGraphicState());
  EXPECT_TRUE(page.GetResources(false).IsNull());
  const PDFObj category = page.GetResourceCategory("ColorSpace"_pdf, true);
  EXPECT_STREQ(page.NewResourceName(category, "cs").CStr(), "cs0");
  // NewResourceName did not enter cs0, it only moved the stored number to 1. So the next search
  // begins at cs1, finds it and cs2 taken, settles on cs3 and stores 4.
  category.DictSet(doc.InternName("cs1"), 1);
  category.DictSet(doc.InternName("cs2"), 2);
  EXPECT_STREQ(page.NewResourceName(category, "cs").CStr(), "cs3");
  EXPECT_EQ(GetPrivateValues(category, "_nr"_pdf).GetInt(), 4);
}

TEST(PDFContentResources, ObjectsKeepTheirNames) {
  PDFDoc doc;
  const auto newPage = [&doc] { return doc.AddObject(doc.ParseString("<</Type/Page>>")); };
  TestFilter first(newPage(), PDFGraphicState()), second(newPage(), PDFGraphicState());
  // A direct array cannot be known by reference, so the second call has to find its name by value.
  const PDFObj space = doc.ParseString("[/CalGray<<>>]");
  const PDFAtom name = first.AddColorSpaceResource(space);
  EXPECT_STREQ(name.CStr(), "cs0");
  EXPECT_EQ(first.AddColorSpaceResource(space), name);
  EXPECT_EQ(first.AddColorSpaceResource("DeviceRGB"_pdf), "DeviceRGB"_pdf);
  EXPECT_TRUE(PDFObj::IsSame(first.LookupColorSpace(name, true), space));

  // One object may have a name on each page.
  const PDFObj object = doc.AddObject(doc.ParseString("<<>>"));
  // Takes im0 on the second page only, so that the object must get a different name there. The
  // later calls then show that each page finds its own name again.
  second.SetResource("XObject"_pdf, doc.InternName("im0"), 1);
  const PDFAtom onFirst = first.AddResource(object, "XObject"_pdf, "im", true);
  const PDFAtom onSecond = second.AddResource(object, "XObject"_pdf, "im", true);
  EXPECT_STREQ(onFirst.CStr(), "im0");
  EXPECT_STREQ(onSecond.CStr(), "im1");
  EXPECT_EQ(first.AddResource(object, "XObject"_pdf, "im", true), onFirst);
  EXPECT_EQ(second.AddResource(object, "XObject"_pdf, "im", true), onSecond);
}

TEST(PDFContentResources, AreFoundWhereTheyMayStand) {
  PDFDoc doc;
  // Everything looked up below stands in the parent node, none of it in the page. Only DefaultRGB
  // is defined, so gray and CMYK must stay unreplaced.
  const PDFObj page = doc.ParseString(
      "<</Type/Page/Parent<</Rotate 90/Resources<</ColorSpace<</DefaultRGB[/CalRGB<<>>]>>>>>>>>");
  TestFilter filter(page, PDFGraphicState());
  EXPECT_EQ(filter.GetInheritedEntry("Rotate"_pdf).GetInt(), 90);
  EXPECT_TRUE(filter.GetInheritedEntry("CropBox"_pdf).IsNull());
  const PDFObj spaces = filter.GetResourceCategory("ColorSpace"_pdf, false);
  EXPECT_EQ(PDFPageFilter::GetDefaultColorSpaceName("DeviceRGB"_pdf, spaces), "DefaultRGB"_pdf);
  EXPECT_EQ(PDFPageFilter::GetDefaultColorSpaceName("DeviceGray"_pdf, spaces), "DeviceGray"_pdf);
  EXPECT_EQ(PDFPageFilter::GetDefaultColorSpaceName("DeviceRGB"_pdf, PDFObj()), "DeviceRGB"_pdf);
  EXPECT_FALSE(PDFPageFilter::GetDefaultColorSpace("DeviceRGB"_pdf, spaces).IsNull());
  EXPECT_TRUE(PDFPageFilter::GetDefaultColorSpace("DeviceCMYK"_pdf, spaces).IsNull());
  // The device space lies one, two or three arrays deep, and at place 1 or 2 depending on the
  // family. In each case only the innermost base may change.
  for (const std::string space : {"[/Separation/Gold/DeviceRGB 1]", "[/DeviceN[/Gold]/DeviceRGB 1]",
                                  "[/Indexed[/Separation/Gold/DeviceRGB 1]1<00ff>]",
                                  "[/Pattern[/Indexed[/DeviceN[/Gold]/DeviceRGB 1]1<00ff>]]"}) {
    const size_t place = space.find("/DeviceRGB");
    // The 10 is the length of "/DeviceRGB", so the expected text differs from the given one in the
    // base alone.
    const std::string meant = std::string(space).replace(place, 10, "[/CalRGB<<>>]");
    EXPECT_TRUE(
        PDFObj::Compare(PDFPageFilter::GetDefaultColorSpace(doc.ParseString(space.c_str()), spaces),
                        doc.ParseString(meant.c_str()), 2))
        << space;
  }
  EXPECT_TRUE(filter.LookupColorSpace("Pattern"_pdf, true).IsName("Pattern"_pdf));
  EXPECT_TRUE(filter.LookupColorSpace("Black"_pdf, false).IsNull());
}

}  // namespace
