// Random pages, and what Ghostscript prints of them before and after a conversion. It turns RGB
// into inks by the same plain arithmetic as the conversion, so that each plate must stay as it was:
// nothing is missing, and nothing shines through or is knocked out that was not before.
//
// TINTORA_SEED begins with other pages than usual, and TINTORA_PAGES tries more of them.
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <random>
#include <set>
#include <unistd.h>

#include "base/io/ReadAll.h"
#include "convert/pdf/Conversion_test.h"
#include "image/codec/PixMapCodecs.h"
#include "pdf/document/LayerRules.h"
#include "report/MediaWedge.h"

namespace {

constexpr i32 kSize = 100;  // of a page, in points and pixels

// The usual value counts if the variable is not set. A text that does not begin with a number is
// read as 0.
u32 ReadWish(const char* name, u32 usual) {
  const char* const value = std::getenv(name);
  return value ? static_cast<u32>(std::atoi(value)) : usual;
}

// A page and its reference come from the same seed and must roll the same dice in the same order.
// That holds because `isReference_` is asked in one place alone, the PaintPath that rolls nothing.
// Whoever rolls depending on it gets two pages that have nothing to do with each other. Odd seeds
// make pages with a soft mask, which do without operators that fill and stroke at once.
class RandomPage {
 public:
  // Ghostscript forgets the overprint of one side where it fills and strokes at once. It therefore
  // gets the same page with two operators for these, but for transparent ones, which have none.
  RandomPage(u32 seed, bool isReference)
      : random_(seed), isMasked_(seed % 2), isReference_(isReference) {}

  // Two areas lie below everything: magenta on the left and cyan with some black at the bottom.
  // They cross from 0 to 60 and 0 to 50, so that the objects on them meet one ink, the other or
  // bare paper, and a wrong overprint shows on some plate.
  std::string Draw() {
    std::string content = "0 1 0 0 k 0 0 60 100 re f 1 0 0 0.2 k 0 0 100 50 re f\n";
    for (i32 i = 0; i < 12; ++i) content += DrawGroup(2);
    return content;
  }

 private:
  // `sides` must not be 0. The numbers of mt19937 are laid down by the C++ standard, whereas those
  // of its distributions may differ from one library to the next.
  u32 Roll(u32 sides) { return static_cast<u32>(random_()) % sides; }
  // A text that is listed twice comes up twice as often.
  std::string Pick(std::initializer_list<const char*> texts) {
    return texts.begin()[Roll(static_cast<u32>(texts.size()))];
  }
  std::string Number(u32 sides) { return std::to_string(Roll(sides)) + " "; }
  std::string Tints(i32 count) {
    std::string text;
    while (count--) text += Pick({"0 ", "0 ", "1 ", ".2 ", ".6 "});
    return text;
  }
  // The corner lies between 0 and 79, so that a rectangle may stick out of the page: 79 + 25 =
  // 104.
  std::string Rectangle() { return Number(80) + Number(80) + Pick({"9 ", "25 "}) + "20 re "; }

  // The numbers of tints must fit the colour spaces in MakeDocument: one for /Gold, two for /Duo,
  // and three for /Stamped, whose pattern has no colour of its own and gets them as RGB before its
  // name. Patterns without tints take just their name.
  std::string SetColor(bool stroke) {
    switch (Roll(10)) {
      case 0:
      case 1:
        return Tints(3) + (stroke ? "RG " : "rg ");
      case 2:
      case 3:
        return Tints(4) + (stroke ? "K " : "k ");
      case 4:
        return Tints(1) + (stroke ? "G " : "g ");
      case 5:
        return (stroke ? "/Gold CS " : "/Gold cs ") + Tints(1) + (stroke ? "SCN " : "scn ");
      case 6:
        return (stroke ? "/Duo CS " : "/Duo cs ") + Tints(2) + (stroke ? "SCN " : "scn ");
      case 7:
        return (stroke ? "/Pattern CS " : "/Pattern cs ") + Pick({"/Tiles ", "/Shaded "}) +
               (stroke ? "SCN " : "scn ");
      case 8:
        return stroke ? "/None CS 1 SCN " : "/None cs 1 scn ";
      default:
        return (stroke ? "/Stamped CS " : "/Stamped cs ") + Tints(3) + "/Stamp " +
               (stroke ? "SCN " : "scn ");
    }
  }
  // These changes last until a Q takes them back, so that an object may be painted with what was
  // set several objects ago.
  std::string ChangeState() {
    switch (Roll(6)) {
      case 0:
      case 1:
        return "/" + Pick({"On", "On0", "Off", "Fills", "Strokes", "Mode1"}) + " gs ";
      case 2:
        return SetColor(true);
      case 3:
        return Pick({"2", "5"}) + " w ";
      default:
        return SetColor(false);
    }
  }
  std::string Paint() {
    switch (Roll(12)) {
      case 0:
      case 1:
        return PaintPath("");
      case 2:  // as many programs write it
        return PaintPath(ChangeState());
      case 3:
        // The same for text: there both sides must overprint, or none, and strokes have no pattern.
        return Pick({"/On gs ", "/On0 gs ", "/Off gs "}) + "0 .2 0 1 K BT /F 30 Tf " +
               Pick({"0", "1", isMasked_ ? "0" : "2"}) + " Tr .3 .3 Td " + Number(80) + Number(80) +
               "Td (I) Tj ET ";
      case 4:
      case 5:
        // On masked pages /Plain is the one form in use, as it fills and strokes with two
        // operators. The others have content that does both at once, which the reference could not
        // split without mixing it twice.
        return "q 1 0 0 1 " + Number(70) + Number(70) + "cm /" +
               (isMasked_ ? "Plain" : Pick({"Plain", "Own", "Over", "Nested", "Bare"})) + " Do Q ";
      case 6:
        return "q 20 0 0 20 " + Number(80) + Number(80) + "cm /" + Pick({"Photo", "Inks", "Mask"}) +
               " Do Q ";
      case 7:
        // The image is a single pixel of three bytes, and the > ends its hexadecimal data.
        return "q 20 0 0 20 " + Number(80) + Number(80) + "cm BI /W 1/H 1/BPC 8/CS/RGB/F/AHx ID " +
               Pick({"ff0000>", "3366cc>"}) + " EI Q ";
      case 8:
      case 9:
        return PaintPile();
      case 10:
        // Ghostscript forgets a path that clips and is filled with a pattern.
        return "q 0 .6 0 .2 k 1 0 0 RG " + Rectangle() + Pick({"W n ", "W* n ", "W f ", "W* S "}) +
               Paint() + "Q ";
      default:
        return "q " + Rectangle() + "W n /Sweep sh Q ";
    }
  }
  // With something between the path and its painting.
  std::string PaintPath(const std::string& between) {
    // The path is rolled in a statement of its own, so that it is settled before the painting is
    // rolled.
    const std::string path = Rectangle();
    return PaintPath(path, between, PickPainting());
  }
  std::string PickPainting() {
    return isMasked_ ? Pick({"f ", "S "}) : Pick({"f ", "S ", "B ", "b* "});
  }
  std::string PaintPath(const std::string& path, const std::string& between,
                        const std::string& op) const {
    // For the reference, `b* ` after a path P becomes P f* P s, and `B ` becomes P f P S. Painting
    // ends a path, which is why it comes twice. What stood between the path and its painting moves
    // to the front, so that it counts for both operators.
    if (!isReference_ || op == "f " || op == "S ") return path + between + op;
    return between + path + (op == "B " ? "f " : "f* ") + path + (op == "B " ? "S " : "s ");
  }
  // Several objects in one place, which may become one. Strokes never have the colour of the
  // filling: Ghostscript paints such a path in another way, or crashes.
  std::string PaintPile() {
    // The objects of a pile share one path and one operator, or one place for images, so that each
    // covers the one before it exactly.
    const std::string path = Rectangle(), op = PickPainting(),
                      place = "q 20 0 0 20 " + Number(80) + Number(80) + "cm /";
    const bool areImages = Roll(4) == 0;
    std::string content;
    for (u32 i = 2 + Roll(2); i > 0; --i) {
      // Each of these strokes has a tint of .4, which Tints never gives. So the stroke cannot have
      // the colour of the filling, whatever SetColor rolls.
      content += Pick({"", "", "/On gs ", "/On0 gs ", "/Off gs "}) + SetColor(false) +
                 Pick({"0 .4 .2 0 K ", ".4 0 .8 RG ", "/Gold CS .4 SCN ", "/None CS .4 SCN "});
      content += areImages ? place + Pick({"Photo", "Inks", "Unseen", "Golden"}) + " Do Q "
                           : PaintPath(path, "", op);
    }
    return content;
  }
  std::string DrawGroup(i32 depth) {
    // At depth 0 the group is one object, which ends the recursion. Above that, three of eight
    // rolls wrap further groups, so that a depth of 2 makes four objects at most.
    switch (depth ? Roll(8) : 7) {
      case 0:
        return "q " + DrawGroup(depth - 1) + DrawGroup(depth - 1) + "Q\n";
      case 1:
        // Marked content does not save the graphics state: what is set inside the layer still
        // holds after EMC.
        return "/OC /Layer BDC " + DrawGroup(depth - 1) + "EMC\n";
      case 2:
        return std::string(isMasked_ ? "q /Masked gs " : "q ") + DrawGroup(depth - 1) + "Q\n";
      default:
        return ChangeState() + Paint() + "\n";
    }
  }

  std::mt19937 random_;
  const bool isMasked_, isReference_;
};

// Red, green and blue without black ink, and gray as black alone.
class PlainInks : public BVTrafo {
 public:
  BV_CLASS_NAME(PlainInks, BVTrafo)
  explicit PlainInks(u32 type) : type_(type) {}
  i32 GetSrcDim() const override { return BVColors::GetChannelCount(type_); }
  i32 GetDstDim(i32) const override { return 4; }
  u32 GetSrcType() const override { return type_; }
  u32 GetDstType(u32) const override { return kColorCMYK; }
  BVVector Apply(const BVVector& in) override {
    // The gray value goes into black as it is, and the other three inks stay empty.
    if (type_ == kColorGray) return BVVector(4, kColorCMYK, 0, 0, 0, in[0]);
    // The values of RGB go up to 255 and those of inks to 100: 255 gives 0, 51 gives 80 and 0
    // gives 100.
    const auto invert = [&in](i32 i) { return 100 - in[i] / 2.55; };
    return BVVector(4, kColorCMYK, invert(0), invert(1), invert(2), 0);
  }

 private:
  const u32 type_;
};

class PlatesOfPages : public PDFConversion {
 protected:
  void SetUp() override {
    // The number of the process keeps tests apart that run at the same time.
    folder_ = testing::TempDir() + "plates" + std::to_string(getpid());
    std::filesystem::create_directories(folder_);
    // The conversion has to reckon as Ghostscript does with UseFastColor. With other formulas here
    // the plates would differ although nothing was lost.
    matcher_.grayTrafo = BVNew<PlainInks>(kColorGray);
    matcher_.rgbTrafo = BVNew<PlainInks>(kColorRGB);
  }
  void TearDown() override {
    // With a seed of one's own the files stay, to be looked at: documents, plates and logs.
    if (!std::getenv("TINTORA_SEED")) std::filesystem::remove_all(folder_);
  }

  // Each content makes a page for each of the `kinds`, which are further entries.
  static std::string MakeDocument(const std::vector<std::string>& pages, bool isReference,
                                  const std::vector<std::string>& kinds = {""}) {
    // The same split as in RandomPage, for the content of the forms. `path` must end with a blank.
    const auto fillAndStroke = [isReference](const std::string& path) {
      return isReference ? path + "f " + path + "S " : path + "B ";
    };
    const std::string form = "/Type/XObject/Subtype/Form/BBox[0 0 100 100]/Resources ";
    // It ends right after /BitsPerComponent, so that whoever uses it begins with the depth: 8 for
    // colours, 1 for the stencil. Of the two pixels of the stencil, whose bits are 01, the first
    // is painted.
    const std::string image =
        "/Type/XObject/Subtype/Image/Width 2/Height 1/Filter/ASCIIHexDecode/BitsPerComponent ";
    // The full ink is .2 magenta, .8 yellow and .1 black. The function of /Duo agrees with it:
    // from the tints c and g it makes c, .2 g, .8 g and .1 g, so that its Gold looks like that of
    // /Gold.
    const std::string tint = "<</FunctionType 2/N 1/Domain[0 1]/C0[0 0 0 0]/C1[0 .2 .8 .1]>>";
    const std::string sweep =
        "<</FunctionType 2/N 1/Domain[0 1]/C0[1 0 0]/C1[0 .2 1]>>/Coords[0 0 100 0]/Extend[true "
        "true]/ColorSpace/DeviceRGB";
    // The place in this list gives the number of an object, from 1 on, and the texts refer to each
    // other by it: 3 has the resources, 10 to 14 are the forms and 18 is the function of /Duo.
    // Something new belongs at the end. The test of equal pages also names 10 and 14.
    std::vector<std::string> objects = {
        "<</Type/Catalog/Pages 2 0 R/OCProperties<</OCGs[5 0 R]/D<<>>>>>>",
        "",  // the pages
        "<</ColorSpace 4 0 R/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica-Bold>>>>"
        "/Properties<</Layer 5 0 R>>/Shading<</Sweep 6 0 R>>"
        "/Pattern<</Tiles 7 0 R/Shaded<</PatternType 2/Shading 6 0 R>>/Stamp 8 0 R>>"
        "/ExtGState<</On<</OP true/op true/OPM 1>>/On0<</OP true/op true/OPM 0>>"
        "/Off<</OP false/op false>>/Fills<</OP false/op true/OPM 1>>"
        "/Strokes<</OP true/op false/OPM 1>>/Mode1<</OPM 1>>"
        "/Masked<</SMask<</Type/Mask/S/Luminosity/G 9 0 R>>>>>>"
        "/XObject<</Plain 10 0 R/Own 11 0 R/Over 12 0 R/Nested 13 0 R/Bare 14 0 R/Photo 15 0 R"
        "/Inks 16 0 R/Mask 17 0 R/Unseen 19 0 R/Golden 20 0 R>>>>",
        "<</Gold[/Separation/Gold/DeviceCMYK" + tint + "]/None[/Separation/None/DeviceCMYK" + tint +
            "]/Duo[/DeviceN[/Cyan/Gold]/DeviceCMYK "
            "18 0 R]/Stamped[/Pattern/DeviceRGB]>>",
        "<</Type/OCG/Name(Layer)>>",
        "<</ShadingType 2/Function" + sweep + ">>",
        MakeStreamObject("/PatternType 1/PaintType 1/TilingType 1/BBox[0 0 8 8]/XStep 8/YStep 8"
                         "/Resources 3 0 R",
                         "1 0 0 rg 0 0 4 4 re f 0 0 1 0 k 4 4 4 4 re f"),
        MakeStreamObject("/PatternType 1/PaintType 2/TilingType 1/BBox[0 0 8 8]/XStep 8/YStep 8"
                         "/Resources 3 0 R",
                         "0 0 4 8 re f"),
        MakeStreamObject(form + "3 0 R/Group<</S/Transparency/CS/DeviceRGB>>",
                         "/Stamped cs 1 1 1 /Stamp scn 0 0 100 100 re f .5 g 0 0 50 100 re f"),
        MakeStreamObject(form + "3 0 R", "0 0 20 20 re f 5 5 10 10 re S"),
        MakeStreamObject(form + "3 0 R",
                         "1 0 0 rg 0 0 20 20 re f 0 1 0 0 k " + fillAndStroke("5 5 10 10 re ")),
        MakeStreamObject(form + "3 0 R", "/On gs 0 0 20 20 re f 0 .6 .2 rg " +
                                             fillAndStroke("10 10 15 15 re ") +
                                             "/Off gs 3 3 4 4 re f"),
        MakeStreamObject(form + "3 0 R",
                         "/Plain Do q 1 0 0 1 8 8 cm 0 0 1 rg /Over Do Q /Fills gs /Plain Do"),
        MakeStreamObject(
            "/Type/XObject/Subtype/Form/BBox[0 0 100 100]",
            "/Gold cs .5 scn 0 0 20 9 re f /On gs 0 .2 0 1 K BT /F 20 Tf 2 Tr .3 .3 Td (o) Tj ET"),
        MakeStreamObject(image + "8/ColorSpace/DeviceRGB", "ff000000cc33>"),
        MakeStreamObject(image + "8/ColorSpace/DeviceCMYK", "ff00000000ff0033>"),
        MakeStreamObject(image + "1/ImageMask true", "40>"),
        MakeStreamObject("/FunctionType 4/Domain[0 1 0 1]/Range[0 1 0 1 0 1 0 1]",
                         "{dup .2 mul exch dup .8 mul exch .1 mul}"),
        MakeStreamObject(image + "8/ColorSpace[/Separation/None/DeviceCMYK" + tint + "]", "ff88>"),
        MakeStreamObject(image + "8/ColorSpace[/Separation/Gold/DeviceCMYK" + tint + "]", "ff33>"),
    };
    std::string kids;
    for (const std::string& content : pages) {
      // The stream follows the pages that share it: with 20 objects and one kind, the page becomes
      // 21 and its stream 22.
      const std::string stream = std::to_string(objects.size() + kinds.size() + 1);
      for (const std::string& entries : kinds) {
        kids += std::to_string(objects.size() + 1) + " 0 R ";
        objects.push_back("<</Type/Page/Parent 2 0 R/TrimBox[20 20 80 80]/Contents " + stream +
                          " 0 R" + entries + ">>");
      }
      objects.push_back(MakeStreamObject("", content));
    }
    // Now that the numbers of the pages are known, the second object can be filled in. Size and
    // resources stand here and are inherited, so that a kind may replace them with entries of its
    // own.
    objects[1] = "<</Type/Pages/Kids[" + kids + "]/Count " +
                 std::to_string(pages.size() * kinds.size()) +
                 "/MediaBox[0 0 100 100]/Resources 3 0 R>>";
    return MakePDF(objects);
  }

  // The plates of each page, by their names.
  using Plates = std::map<std::string, BVPtr<BVPixMap>>;
  using Pages = std::vector<Plates>;
  // At 72 dots per inch a pixel is a point, which makes plates of kSize by kSize. Ghostscript puts
  // the number of the page, from 1 on, in the place of %d and adds the ink in brackets. `name`
  // tells the files of one test apart, and a name used again overwrites them.
  Pages Print(const std::string& name, const std::string& file, size_t pages,
              const std::string& options = "-dUseFastColor=true") {
    const std::string path = folder_ + "/" + name;
    std::ofstream(path + ".pdf", std::ios::binary) << file;
    EXPECT_EQ(std::system(("gs -q -dSAFER -dBATCH -dNOPAUSE -sDEVICE=tiffsep -sCompression=none " +
                           options + " -r72 '-sOutputFile=" + path + "%d.tif' " + path + ".pdf > " +
                           path + ".log 2>&1")
                              .c_str()),
              0);
    Pages plates(pages);
    for (size_t page = 0; page < pages; ++page) {
      for (const char* ink : {"Cyan", "Magenta", "Yellow", "Black", "Gold"}) {
        const std::string plate = path + std::to_string(page + 1) + "(" + ink + ").tif";
        // An ink without a file is left out of the map, and Compare takes a plate that is missing
        // in its second argument for an empty one.
        if (!std::filesystem::exists(plate)) continue;
        const BVFileSpec spec(plate.c_str());
        plates[page][ink] = NewPixMapForFile(spec);
        plates[page][ink]->Read(spec);
      }
    }
    return plates;
  }

  // The plates that differ, with the number of their pixels that have another value.
  static std::string Compare(const Plates& a, const Plates& b) {
    // Values go up to 255. Differences of up to 3 come from rounding on the way and do not count.
    constexpr i32 kRounding = 3;
    std::string differences;
    for (const auto& [ink, plate] : a) {
      const auto other = b.find(ink);
      i32 count = 0;
      for (i32 row = 0; row < kSize; ++row) {
        for (i32 x = 0; x < kSize; ++x) {
          // A plate that `b` lacks counts as 0 everywhere, so that an ink that was lost shows with
          // all the pixels it had.
          const i32 value = other == b.end() ? 0 : other->second->GetRow(row)[x];
          count += std::abs(plate->GetRow(row)[x] - value) > kRounding;
        }
      }
      if (count) differences += ink + ": " + std::to_string(count) + " ";
    }
    // Empty if nothing differs, which is what the tests expect; otherwise something like `Cyan: 12
    // Gold: 3 `.
    return differences;
  }

  std::string folder_;
};

TEST_F(PlatesOfPages, StayAsTheyWere) {
  const u32 seed = ReadWish("TINTORA_SEED", 1), count = ReadWish("TINTORA_PAGES", 16);
  std::vector<std::string> pages, references;
  // Page i has the seed `seed + i` in both lists. A page that fails can be drawn alone, with the
  // seed of the message and a count of 1.
  for (u32 i = 0; i < count; ++i) {
    pages.push_back(RandomPage(seed + i, false).Draw());
    references.push_back(RandomPage(seed + i, true).Draw());
  }
  // What a job has by default.
  Options options = {{"PreserveOverprint", "1"},
                     {"HandleCompositePaint", "1"},
                     {"OptimizeElements", "1"},
                     {"DuplicateImages", "1"}};
  const std::string reference = MakeDocument(references, true);
  // The reference is printed once and is the measure for the conversions that follow.
  const Pages before = Print("before", reference, count);
  const auto compare = [&](const char* name, const Pages& expected, const Pages& found) {
    for (u32 i = 0; i < count; ++i) {
      EXPECT_EQ(Compare(expected[i], found[i]), "") << name << ", seed " << seed + i << "\n"
                                                    << pages[i];
    }
  };
  ConvertFile(MakeDocument(pages, false), options);
  const Pages after = Print("after", output_, count);
  compare("converted", before, after);
  // Without that arithmetic any RGB that was left would look different.
  compare("RGB", Print("exact", output_, count, ""), after);

  // No step that saves time or bytes makes a difference.
  for (const auto& [step, value] : {std::pair{"HandleCompositePaint", "0"},
                                    {"OptimizeElements", "0"},
                                    {"DuplicateImages", "0"},
                                    {"RemoveUnusedOverprint", "1"},
                                    {"HandleBlackOrWhiteSMask", "1"}}) {
    // The copy keeps the steps apart: each one is changed alone against the defaults.
    Options others = options;
    others[step] = value;
    ConvertFile(MakeDocument(pages, false), others);
    compare(step, before, Print(step, output_, count));
  }

  // Kept colours of a part of the page and of a layer are printed as the converted ones.
  options["ConvertBox"] = "TrimBox";
  const BVPtr<PDFLayerRulesLib> rules = BVNew<PDFLayerRulesLib>();
  PDFLayerRule rule;
  rule.SetName("Layer");
  rule.SetOption(PDFLayerRule::kPreserve);
  rules->AddItemCopy(rule);
  matcher_.settings.layerRules = rules;
  // This time the reference is converted. What is kept still has its old operators, and where one
  // of them filled and stroked at once, Ghostscript would print it differently from `before`. It
  // comes last because the rules stay in `matcher_`.
  ConvertFile(reference, options);
  compare("kept", before, Print("kept", output_, count));
}

// A document whose pages draw the same few things in many places. In its twin each place has copies
// of its own, down to the last image.
class SharingDocument {
 public:
  // Both documents roll the same dice, since `isTwin_` is asked in Get alone and MakeObject rolls
  // nothing. Make is meant to be called once for each object: it begins the list of objects anew,
  // but `known_` would still have the numbers of the old one.
  SharingDocument(u32 seed, bool isTwin) : random_(seed), isTwin_(isTwin) {}

  std::string Make(u32 pages) {
    // The second object is the list of pages, which is filled in when they are all there.
    objects_ = {"<</Type/Catalog/Pages 2 0 R>>", ""};
    std::string kids;
    for (page_ = 0; page_ < pages; ++page_) {
      // Names are counted anew on each page, so that the same name may stand for something else on
      // the next one.
      uses_ = 0;
      for (std::string& category : resources_) category.clear();
      // Ghostscript has no plate for an ink that only a glyph of an earlier page paints with.
      std::string content = "0 .3 0 0 k 0 0 50 100 re f /Gold cs .2 scn 0 0 5 5 re f\n";
      for (i32 i = 0; i < 8; ++i) content += Draw();
      // What the forms, fonts and tiles without resources find here.
      const std::string own = page_ % 2 ? "Odd" : "Even";
      // The same names lead to different things: on pages 0, 2, 4 /Ink is Magenta, on 1, 3, 5 it
      // is Gold. A shared form without resources therefore paints differently on neighbouring
      // pages, and its converted copy must not serve both. /Gold is the same on all pages, as
      // their background needs it.
      resources_[kXObjects] += "/Own " + Get(own + "Image") + "/Inner " + Get(own + "Inner");
      resources_[kSpaces] += "/Ink " + Get(own + "Ink") + "/Gold " + Get("OddInk");
      // On the pages 1, 4, 7 and so on, DeviceRGB stands for three inks. From c, g and k the
      // function makes c, g, g and k: the first roll gives k c g, dup gives k c g g, and the last
      // roll brings k to the top. As 1 is odd and 4 is even, this meets both meanings of /Ink.
      if (page_ % 3 == 1) {
        resources_[kSpaces] += "/DefaultRGB[/DeviceN[/Cyan/Gold/Black]/DeviceCMYK " +
                               Add(MakeStreamObject("/FunctionType 4/Domain[0 1 0 1 0 1]"
                                                    "/Range[0 1 0 1 0 1 0 1]",
                                                    "{3 1 roll dup 4 -1 roll}")) +
                               "]";
      }
      resources_[kFonts] += "/F " + Get("Font");
      std::string resources;
      for (i32 i = 0; i < kCategories; ++i) {
        resources += kCategoryNames[i] + std::string("<<") + resources_[i] + ">>";
      }
      const std::string stream = Add(MakeStreamObject("", content));
      kids += Add("<</Type/Page/Parent 2 0 R/Contents " + stream + "/Resources<<" + resources +
                  ">>>>") +
              " ";
    }
    objects_[1] = "<</Type/Pages/MediaBox[0 0 100 100]/Count " + std::to_string(pages) + "/Kids[" +
                  kids + "]>>";
    return MakePDF(objects_);
  }

 private:
  // The order is that of kCategoryNames, and kCategories at the end is their number.
  enum Category : i32 { kXObjects, kSpaces, kFonts, kStates, kShadings, kPatterns, kCategories };
  static constexpr const char* kCategoryNames[] = {"/XObject",   "/ColorSpace", "/Font",
                                                   "/ExtGState", "/Shading",    "/Pattern"};

  u32 Roll(u32 sides) { return static_cast<u32>(random_()) % sides; }
  std::string Pick(std::initializer_list<const char*> texts) {
    return texts.begin()[Roll(static_cast<u32>(texts.size()))];
  }
  // What an object leads to is added before the object itself, as its text needs those numbers.
  // The number is the place in the list, from 1 on.
  std::string Add(const std::string& object) {
    objects_.push_back(object);
    return std::to_string(objects_.size()) + " 0 R";
  }

  std::string Get(const std::string& kind) {
    if (isTwin_) return Add(MakeObject(kind));
    // MakeObject may call Get and so add other kinds to the map while this reference is held. That
    // works because a std::map leaves its entries where they are. An empty text means that the
    // kind was not made yet, and no kind may contain itself.
    std::string& known = known_[kind];
    if (known.empty()) known = Add(MakeObject(kind));
    return known;
  }
  // The name under which the page has it.
  std::string Use(Category category, const std::string& kind) {
    // A name such as `/Pair0 ` ends with a blank, so that it can stand before an operator as well
    // as before a reference.
    const std::string name = "/" + kind + std::to_string(uses_++) + " ";
    resources_[category] += name + Get(kind);
    return name;
  }

  // A kind that is not named here falls through to the mask at the end, which is how `Mask` gets
  // there.
  std::string MakeObject(const std::string& kind) {
    const std::string form = "/Subtype/Form/BBox[0 0 30 30]", twice = " 3 3 20 20 re f ";
    const std::string image = "/Subtype/Image/Height 1/BitsPerComponent 8/Filter/ASCIIHexDecode";
    const std::string tile = "/PatternType 1/TilingType 1/BBox[0 0 6 6]/XStep 6/YStep 6/PaintType ";
    const std::string photo = image + "/Width 2/ColorSpace/DeviceRGB";
    const std::string sweep =
        "/ShadingType 2/Coords[0 0 30 0]/Extend[true true]/ColorSpace"
        "/DeviceRGB/Function<</FunctionType 2/N 1/Domain[0 1]/C0[1 0 0]"
        "/C1[0 .2 1]>>";
    // The second rectangle covers the first exactly. Magenta shows through where the place
    // overprints or mixes, and is knocked out elsewhere, so that one form needs different results.
    if (kind == "Pair") {
      return MakeStreamObject(form + "/Resources<<>>", "0 1 0 0 k" + twice + "1 0 0 0 k" + twice);
    }
    if (kind == "Both") {
      return MakeStreamObject(form + "/Resources<<>>",
                              "0 0 1 0 k 0 1 0 0 K 6 w 5 5 18 18 re B .2 .4 1 rg 9 9 5 5 re f");
    }
    // The first rectangle takes the line width of the place, and the first text its character
    // spacing; the second ones set their own. With 5 w and 3 Tc from Draw the pairs no longer
    // cover each other.
    if (kind == "Lines") {
      return MakeStreamObject(form +
                                  "/Resources<</Font<</H<</Type/Font/Subtype/Type1/BaseFont"
                                  "/Helvetica-Bold>>>>>>",
                              "0 1 0 0 K 5 5 18 18 re S 1 w 1 0 0 0 K 5 5 18 18 re S "
                              "BT /H 20 Tf 0 1 0 0 k (ii) Tj ET BT 0 Tc 1 0 0 0 k (ii) Tj ET");
    }
    // No colour is set here, so that the form is painted with those of the place that draws it.
    if (kind == "Plain") {
      return MakeStreamObject(form + "/Resources<<>>", "0 0 20 20 re f 5 5 20 20 re S");
    }
    if (kind == "Group") {
      return MakeStreamObject(form + "/Group<</S/Transparency>>/Resources<</XObject<</P " +
                                  Get("Pair") + "/B " + Get("Both") + ">>>>",
                              "/P Do .5 0 0 .5 9 9 cm /B Do");
    }
    if (kind == "Nested") {
      return MakeStreamObject(form + "/Resources<</XObject<</P " + Get("Pair") + "/B " +
                                  Get("Both") + "/I " + Get("Photo") + "/W " + Get("Bare") + ">>>>",
                              "/P Do q .5 0 0 .5 9 9 cm /B Do /W Do Q 9 0 0 9 0 0 cm /I Do");
    }
    // Without resources, /Ink, /Own, /Inner and /F are those of the page. What /Inner draws
    // depends on the page in turn.
    if (kind == "Bare") {
      return MakeStreamObject(form,
                              "/Ink cs .7 scn 0 0 15 15 re f q 9 0 0 9 15 15 cm /Own Do Q /Inner Do"
                              " BT /F 20 Tf 9 9 Td (a) Tj ET");
    }
    if (kind == "EvenInner") return MakeStreamObject(form, "0 1 0 rg 20 0 9 9 re f");
    if (kind == "OddInner") return MakeStreamObject(form, "/Ink cs 1 scn 20 0 9 9 re f");
    if (kind == "Photo") return MakeStreamObject(photo, "ff000000cc33>");
    if (kind == "EvenImage") return MakeStreamObject(photo, "ff0000ff0000>");
    if (kind == "OddImage") return MakeStreamObject(photo, "0000ff00ff00>");
    // The mask is a single white pixel that hides nothing, so that /Masked looks as if it had
    // none.
    if (kind == "White") return MakeStreamObject(image + "/Width 1/ColorSpace/DeviceGray", "ff>");
    if (kind == "Masked")
      return MakeStreamObject(photo + "/SMask " + Get("White"), "33ff00aa0033>");
    if (kind == "Sweep") return "<<" + sweep + ">>";
    if (kind == "Shaded") return "<</PatternType 2/Shading " + Get("Sweep") + ">>";
    // The tile has no resources either: one of its squares is RGB, the other has the /Ink of the
    // page.
    if (kind == "Tiles") {
      return MakeStreamObject(tile + "1", "1 0 0 rg 0 0 3 3 re f /Ink cs 1 scn 3 3 3 3 re f");
    }
    if (kind == "EvenInk" || kind == "OddInk") {
      return "[/Separation/" + std::string(kind == "OddInk" ? "Gold" : "Magenta") +
             "/DeviceCMYK<</FunctionType 2/N 1/Domain[0 1]/C0[0 0 0 0]/C1[0 .2 .8 .1]>>]";
    }
    // The glyph begins with d0 and so brings its own colour, which is the /Ink of the page. At 20
    // Tf its square of .6 is 12 points wide.
    if (kind == "Font") {
      return "<</Type/Font/Subtype/Type3/FontBBox[0 0 1 1]/FontMatrix[1 0 0 1 0 0]/FirstChar 97"
             "/LastChar 97/Widths[1]/Encoding<</Differences[97/a]>>/CharProcs<</a " +
             Add(MakeStreamObject("", "1 0 d0 /Ink cs 1 scn 0 0 .6 .6 re f")) + ">>>>";
    }
    // A mask that lets half of everything through.
    return "<</SMask<</Type/Mask/S/Luminosity/G " +
           Add(MakeStreamObject("/Subtype/Form/BBox[0 0 100 100]/Group<</S/Transparency/CS"
                                "/DeviceGray>>",
                                ".5 g 0 0 100 100 re f")) +
           ">>>>";
  }

  std::string Draw() {
    // States are written right into the resources of the page and are not shared, unlike what Get
    // makes.
    const auto state = [this](const std::string& entries) {
      const std::string name = "/G" + std::to_string(uses_++) + " ";
      resources_[kStates] += name + "<<" + entries + ">>";
      return name + "gs ";
    };
    // The last choice stretches one direction alone, so that lines drawn across and along it
    // differ in width.
    std::string text = "q 1 0 0 1 " + std::to_string(Roll(75)) + " " + std::to_string(Roll(75)) +
                       " cm " + Pick({"", "", ".5 0 0 .5 0 0 cm ", "2 0 0 1 0 0 cm "});
    text += Pick({"", "1 0 0 rg ", "0 .5 0 .2 k 0 0 1 RG ", "5 w 3 Tc "});
    // Up to two states follow each other, and the later one wins where both set the same. Intents
    // and black point compensation are among them, as RGB is converted differently for each.
    for (u32 i = Roll(3); i > 0; --i) {
      text += Roll(6) ? state(Pick({"/ca .5/CA .5", "/BM/Multiply", "/BM/Screen", "/ca .7",
                                    "/RI/Perceptual", "/RI/Saturation", "/UseBlackPtComp/ON",
                                    "/UseBlackPtComp/OFF", "/OP true/op true/OPM 1",
                                    "/OP true/op true/OPM 0"}))
                      : Use(kStates, "Mask") + "gs ";
    }
    // Five of nine rolls draw a form, as forms depend most on their place.
    switch (Roll(9)) {
      case 0:
        return text + "20 0 0 20 0 0 cm " + Use(kXObjects, Pick({"Photo", "Masked"})) + "Do Q\n";
      case 1:
        return text + "0 0 20 20 re W n " + Use(kShadings, "Sweep") + "sh Q\n";
      case 2:
        return text + "/Pattern cs " + Use(kPatterns, Pick({"Shaded", "Tiles"})) +
               "scn 0 0 20 20 re f Q\n";
      case 3:
        return text + "BT " + Use(kFonts, "Font") + "20 Tf (a) Tj ET Q\n";
      default:
        return text +
               Use(kXObjects, Pick({"Pair", "Both", "Lines", "Plain", "Group", "Nested", "Bare"})) +
               "Do Q\n";
    }
  }

  std::mt19937 random_;
  const bool isTwin_;
  // `uses_` numbers the names within one page, whereas `known_` lasts for the whole document.
  u32 page_ = 0, uses_ = 0;
  std::string resources_[kCategories];
  std::vector<std::string> objects_;
  std::map<std::string, std::string> known_;
};

// Red, green and blue with a black that tells how they were converted.
class RenderedInks : public PlainInks {
 public:
  BV_CLASS_NAME(RenderedInks, PlainInks)
  explicit RenderedInks(double black) : PlainInks(kColorRGB), black_(black) {}
  // The first three inks are those of PlainInks; its black of 0 gives way to the mark.
  BVVector Apply(const BVVector& in) override {
    BVVector inks = PlainInks::Apply(in);
    inks[3] = black_;
    return inks;
  }

 private:
  const double black_;
};

// What was converted for one place is not taken for another where it means something else.
TEST_F(PlatesOfPages, TwinsLookAlike) {
  const u32 seed = ReadWish("TINTORA_SEED", 1), count = ReadWish("TINTORA_PAGES", 16);
  matcher_.chooseRGBTrafo = [](const BVColorSpaceRequest& request) {
    // The black tells the settings apart: intent 1 gives 10, and 60 with compensation. With
    // intents below 5 no two settings get the same value, so that a conversion taken from the
    // wrong place shows on the black plate.
    return BVNew<RenderedInks>(10. * request.intent + (request.blackPointCompensation ? 50 : 0));
  };
  matcher_.cmykTrafo = BVNew<ToOtherPress>();
  const Options options = {{"PreserveOverprint", "1"},       {"HandleCompositePaint", "1"},
                           {"OptimizeElements", "1"},        {"DuplicateImages", "1"},
                           {"DuplicateForms", "1"},          {"DuplicatePatterns", "1"},
                           {"HandleBlackOrWhiteSMask", "1"}, {"ConvertTransparencies", "1"}};
  Pages pages[2];
  for (const bool isTwin : {false, true}) {
    // The steps that share converted things are switched on. In the twin nothing is shared to
    // begin with, so that each place is converted for itself and shows what the other document
    // must look like.
    ConvertFile(SharingDocument(seed, isTwin).Make(count), options);
    pages[isTwin] = Print(isTwin ? "twin" : "shared", output_, count);
  }
  for (u32 i = 0; i < count; ++i) {
    EXPECT_EQ(Compare(pages[1][i], pages[0][i]), "") << "seed " << seed << ", page " << i + 1;
  }
}

// All that an object says, with what it leads to, whatever numbers that has.
class Saying {
 public:
  std::string Tell(const PDFObj& object) {
    // `open_` has the objects on the way down to this one. Meeting one of them again means a
    // circle, which would never end, and a mark is written instead. An object that is merely used
    // twice is told in full both times.
    if (object.IsRef() && !open_.insert(object.GetObjNum()).second) return "^";
    std::string text;
    switch (object.GetType()) {
      case PDFObj::kArray:
        for (i32 i = 0; i < object.ArraySize(); ++i) text += Tell(object.ArrayAt(i)) + " ";
        text = "[" + text + "]";
        break;
      case PDFObj::kDict:
      case PDFObj::kStream: {
        // The map sorts the entries, so that their order in the file makes no difference.
        std::map<std::string, std::string> entries;
        for (i32 i = 0; i < object.DictSize(); ++i) {
          const std::string key = object.DictKeyAt(i).CStr();
          // Parent leads back to all other pages. The length and the time may differ between
          // streams and pages that say the same.
          if (key == "Parent" || key == "Length" || key == "LastModified") continue;
          entries[key] = Tell(object.DictValueAt(i));
        }
        for (const auto& [key, value] : entries) text += "/" + key + " " + value + "\n";
        text = "<<" + text + ">>";
        if (object.GetType() == PDFObj::kDict) break;
        BVBuffer data;
        // Decoded data is compared, so that the way it was packed does not matter. The limit is 1
        // << 20 bytes.
        ReadAll(object.OpenStream(PDFStream::kDecoded).Get(), data, 1 << 20);
        text.append(reinterpret_cast<const char*>(data.GetData()), data.GetSize());
        break;
      }
      default:
        text = object.Resolve().ToString().CStr();
    }
    // It is closed again on the way out, or the next use of the object would be taken for a
    // circle.
    if (object.IsRef()) open_.erase(object.GetObjNum());
    return text;
  }

 private:
  std::set<u32> open_;
};

// Each as if it were the only one, and the report tells the same. The result may come again.
TEST_F(PlatesOfPages, EqualPagesBecomeTheSame) {
  const u32 seed = ReadWish("TINTORA_SEED", 1), count = ReadWish("TINTORA_PAGES", 3);
  // This content is damaged on purpose: a Q without q, an object that does not exist, text outside
  // a text object and a rectangle with three numbers. Its warnings have to be reported for each
  // page, also where a result is used again.
  std::vector<std::string> pages = {
      "Q 1 0 0 rg 5 5 9 9 re f /Lost Do BI /W 1/H 1/BPC 8/CS/RGB/F/AHx"
      " ID ff0000> EI 1 0 0 RG (a) Tj 9 9 9 re S"};
  for (u32 i = 0; i < count; ++i) pages.push_back(RandomPage(seed + i, false).Draw());
  std::vector<std::string> kinds;
  // Three rounds make 3 * 12 = 36 kinds. The first seven entries are the same in each round and
  // give equal pages; the others contain the number and give pages that differ in little more than
  // that. With the usual four contents there are 144 pages.
  for (i32 i = 0; i < 3; ++i) {
    const std::string number = std::to_string(i);
    for (const char* const entries :
         {"", "/MediaBox[0 0 60 60]", "/Rotate 90", "/UserUnit 2",
          "/Group<</S/Transparency/CS/DeviceRGB>>", "/Resources<<>>",
          "/Resources<</ColorSpace<</DefaultRGB[/CalRGB<</WhitePoint[1 1 1]>>]>>>>"}) {
      kinds.push_back(entries);
    }
    kinds.push_back("/StructParents " + number);
    // A look with resources, and one that borrows them.
    for (const char* const look : {"10", "14"}) {
      // 10 and 14 are the numbers of /Plain and /Bare in MakeDocument.
      kinds.push_back("/Annots[<</Type/Annot/Rect[0 0 9 " + number + "]/AP<</N " + look +
                      " 0 R>>>>]");
    }
    kinds.push_back("/MediaBox[0 0 90 9" + number + "]");
    kinds.push_back("/CropBox[0 0 50 5" + number + "]");
  }
  BVMediaWedge wedge;
  // A text with the number of the page makes the results differ even where the pages are equal.
  wedge.SetText("$PageNumber");
  wedge.SetActive(true);
  BVMediaWedgePlacement placement;
  placement.Add(wedge);
  BVDataBase store;
  placement.WriteToDataBase(store);
  const BVString wedges = store.ToText();
  const Options usual = {{"PreserveOverprint", "1"}, {"HandleCompositePaint", "1"},
                         {"OptimizeElements", "1"},  {"DuplicateImages", "1"},
                         {"ReportDetails", "1"},     {"ReportWarning_All", "1"}};
  const Options setUps[] = {
      {},
      {{"PreserveText", "1"}, {"ConvertTransparencies", "0"}, {"OptimizeDocument", "0"}},
      {{"ConvertBox", "TrimBox"}, {"PaintConvertBox", "1"}},
      {{"ClipElements", "1"}, {"KeepElements", "1-70"}},
      {{"ReportPaintElements", "1"}, {"HandleClippedImages", "1"}},
      {{"AddDeviceBackground", "1"}, {"SetTransparencyCS", "1"}},
      {{"SetTransparencyCS", "1"}, {"PageTransparencyCS", "DeviceCMYK"}},
      {{"PageRange", "2-25,50"}, {"PageRangeOption", "1"}},
      {{"PageRange", "1,11,21-50"}, {"PageRangeOption", "3"}},
      {{"PageRange", "1-20"}, {"PageRangeOption", "1"}, {"HidePages", "1"}},
      {{"MediaWedges", wedges.CStr()}},
      {{"HandleBlackOrWhiteSMask", "1"}, {"TR_AddDummyTransparency", "1"}},
  };
  const BVPtr<PDFLayerRulesLib> rules = BVNew<PDFLayerRulesLib>();
  PDFLayerRule rule;
  rule.SetName("Layer");
  rule.SetOption(PDFLayerRule::kPreserve);
  rules->AddItemCopy(rule);
  // The round without rules has to come first, as they stay in `matcher_` once they are set.
  for (const bool hasRules : {false, true}) {
    if (hasRules) matcher_.settings.layerRules = rules;
    for (const Options& setUp : setUps) {
      // Each set-up begins with the usual options and replaces or adds its own. The name gathers
      // their keys for the messages.
      Options options = usual;
      std::string name = hasRules ? "rules " : "";
      for (const auto& [key, value] : setUp) {
        options[key] = value;
        name += std::string(key) + " ";
      }
      std::vector<std::string> results[2];
      std::string reports[2];
      for (const bool repeats : {false, true}) {
        // This is the one difference between the two conversions: whether the result of an equal
        // page may be used again.
        prepare_ = [repeats](PDFColorProcessor& processor) { processor.repeatsPages = repeats; };
        std::string file = MakeDocument(pages, false, kinds);
        // The second run converts the result of the first one, whose pages may already share their
        // objects.
        for (i32 run = 0; run < 2; ++run) {  // as a document that was converted before
          report_.Clear();
          ConvertFile(file, options);
          file = output_;
          for (const PDFObj& page : GetPDFPages(result_.Get())) {
            // A new Saying for each page; numbers of objects do not enter the text, so that shared
            // and copied objects read the same.
            std::string text = Saying().Tell(page);
            // The labels of wedges tell when they were made.
            for (size_t date; (date = text.find("e: 20")) != std::string::npos;) {
              // The sample just gives the length of such a label. With the text that was searched
              // for gone, the loop goes on to the next one and ends.
              text.erase(date, std::strlen("e: 2026-12-31 23:59:59"));
            }
            // The pages of both runs go into one list, those of the second after those of the
            // first.
            results[repeats].push_back(text);
          }
          if (run) continue;  // the pages of the first result may share more
          report_.SetValue("UnusedObjectsRemoved", "");  // copies that nobody needs any more
          // There it names forms that the conversion has made, by their numbers.
          if (name.find("AddDeviceBackground") != std::string::npos) report_.RemoveList("Damage");
          BVDataBase report;
          report_.CopyTo(&report);
          reports[repeats] = report.ToText().CStr();
        }
      }
      // This has to hold before the lists are walked together by one index.
      ASSERT_EQ(results[1].size(), results[0].size());
      for (size_t i = 0; i < results[0].size(); ++i) {
        ASSERT_EQ(results[1][i], results[0][i]) << name << i;
      }
      EXPECT_EQ(reports[1], reports[0]) << name;
    }
  }
}

}  // namespace
