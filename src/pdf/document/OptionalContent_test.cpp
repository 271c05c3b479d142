// Layers: those of documents, those that a conversion adds, and the rules for them.
#include "pdf/document/OptionalContent.h"

#include "base/core/Error_test.h"
#include "base/platform/Platform_test.h"
#include "pdf/document/DocTool.h"
#include "pdf/document/LayerCollector.h"
#include "pdf/document/LayerRules.h"
#include "pdf/document/PageTree.h"
#include "pdf/document/Resources.h"
#include "pdf/object/Doc_test.h"

namespace {

// Objects 2 and 3 are the two groups. The cases go from no usable configuration, where everything
// is shown, to base states with exceptions; the fifth names group 2 in both lists, and only the
// list against the base state counts.
TEST(PDFOptionalContent, WhichGroupsAreOn) {
  const struct {
    const char* properties;
    bool first, second;  // null stands for an error
  } kCases[] = {
      {"null", true, true},
      {"<</D 5>>", true, true},
      {"<</D<</OFF[2 0 R]>>>>", false, true},
      {"<</D<</BaseState/ON/ON[3 0 R]>>>>", true, true},
      {"<</D<</BaseState/OFF/ON[2 0 R]/OFF[2 0 R]>>>>", true, false},
      {"<</D<</BaseState/Unchanged/OFF[3 0 R]>>>>", true, false},
      {"<</D<</BaseState/OFF>>>>", false, false},
  };
  for (const auto& [properties, first, second] : kCases) {
    PDFDoc doc;
    doc.Open(MakeInput(MakePDF(
        {std::string("<</OCProperties ") + properties + ">>", "<</Type/OCG>>", "<</Type/OCG>>"})));
    // The groups are asked for as references, just as the lists hold them.
    EXPECT_EQ(IsPDFOptionalContentGroupOn(&doc, doc.MakeRef(2)), first) << properties;
    EXPECT_EQ(IsPDFOptionalContentGroupOn(&doc, doc.MakeRef(3)), second) << properties;
  }
  PDFDoc doc;
  EXPECT_ERROR(BVError::ArgErr, IsPDFOptionalContentGroupOn(nullptr, PDFObj()));
}

TEST(PDFOptionalContent, MembershipsCombineGroups) {
  // In the case with both "OCGs" and "VE", the group alone would be shown, so false proves that
  // the expression wins. A list that holds nothing but null counts as no groups at all.
  const struct {
    const char* layer;  // 2 is on, 3 is off
    bool isOn;
  } kCases[] = {
      {"null", true},
      {"3 0 R", false},
      {"<</Type/OCMD>>", true},
      {"<</Type/OCMD/OCGs[null]>>", true},
      {"<</Type/OCMD/OCGs 3 0 R>>", false},
      {"<</Type/OCMD/OCGs 3 0 R/P/AllOff>>", true},
      {"<</Type/OCMD/OCGs[2 0 R 3 0 R]>>", true},
      {"<</Type/OCMD/OCGs[2 0 R 3 0 R]/P/AllOn>>", false},
      {"<</Type/OCMD/OCGs[2 0 R 3 0 R]/P/AnyOff>>", true},
      {"<</Type/OCMD/OCGs[2 0 R 3 0 R]/P/AllOff>>", false},
      {"<</Type/OCMD/OCGs 2 0 R/VE[/Not 2 0 R]>>", false},
      {"<</Type/OCMD/VE[/And 2 0 R[/Not 3 0 R]]>>", true},
      {"<</Type/OCMD/VE[/Or 3 0 R[/And 2 0 R 3 0 R]]>>", false},
      {"<</Type/OCMD/VE 4 0 R>>", true},
  };
  for (const auto& [layer, isOn] : kCases) {
    PDFDoc doc;
    // The layer stands in the catalog under "A", so a case may be null, a reference or a
    // dictionary. Object 4 holds itself twice: its expression ends when the budget of arrays is
    // used up, and since what lies beyond counts as shown, the "And" is true.
    doc.Open(
        MakeInput(MakePDF({std::string("<</OCProperties<</D<</OFF[3 0 R]>>>>/A ") + layer + ">>",
                           "<</Type/OCG>>", "<</Type/OCG>>", "[/And 4 0 R 4 0 R]"})));
    EXPECT_EQ(IsPDFOptionalContentOn(&doc, doc.GetRoot().DictGet(doc.InternName("A"))), isOn)
        << layer;
  }
}

// Objects 2 and 4 are separate layers with equal entries, and 7 is another one. Two memberships
// refer to 2, one of them also through an expression, and object 8 is an array that holds itself,
// so copying must end by its own limit.
TEST(PDFOptionalContent, EachLayerOnceInTheTarget) {
  PDFDoc source, target;
  source.Open(MakeInput(
      MakePDF({"<</A<</Properties<</Text 2 0 R/Both 3 0 R/Other<</Key(text)>>/One 5 0 R>>"
               "/ColorSpace<</C[/ICCBased 6 0 R]>>/Shading<</S<</ColorSpace[/ICCBased 6 0 R]>>>>>>"
               "/B<</Properties<</X 4 0 R>>>>>>",
               "<</Type/OCG/Name(Text)>>",
               "<</Type/OCMD/P/AllOn/OCGs[2 0 R 7 0 R]/VE[/And 7 0 R[/Not 2 0 R]8 0 R]>>",
               "<</Type/OCG/Name(Text)>>", "<</Type/OCMD/OCGs 2 0 R>>",
               MakeStreamObject("/N 1", "icc"), "<</Type/OCG/Name(Image)>>", "[8 0 R 8 0 R]"})));
  target.Open(MakeInput(MakePDF({"<<>>"})));
  PDFObj copies[2];
  // Each round builds a merger of its own, so the second one can know the first one's layers only
  // from the target's catalog.
  for (i32 i = 0; i < 2; ++i) {
    copies[i] = target.NewDict(false);
    CopyPDFResources(source.GetRoot().DictGet(source.InternName(i ? "B" : "A")), &target,
                     copies[i]);
  }
  const PDFObj properties = target.GetRoot().DictGet("OCProperties"_pdf);
  // Of the three layers, 2 and 4 became one. The source has no list of layers, so just the entries
  // could tell.
  EXPECT_EQ(properties.DictGet("OCGs"_pdf).ArraySize(), 2);
  // Nothing was hidden in the source, so no "OFF" list was made.
  EXPECT_EQ(properties.DictGet("D"_pdf).DictSize(), 0);
  const auto get = [&](i32 i, const char* name) {
    return PDFObj(copies[i].DictGet("Properties"_pdf).DictGet(target.InternName(name)));
  };
  const u32 text = get(0, "Text").GetObjNum();
  EXPECT_EQ(get(1, "X").GetObjNum(), text);
  EXPECT_EQ(get(0, "One").DictGet("OCGs"_pdf).GetObjNum(), text);
  const PDFObj both = get(0, "Both");
  EXPECT_EQ(both.DictGet("OCGs"_pdf).ArrayAt(0).GetObjNum(), text);
  // The expression is [/And 7 [/Not 2] 8]: place 2 is the inner array, and place 1 in it is the
  // text layer.
  EXPECT_EQ(both.DictGet("VE"_pdf).ArrayAt(2).ArrayAt(1).GetObjNum(), text);
  // A property that is no layer is copied as well, and belongs to the target.
  EXPECT_EQ(get(0, "Other").GetOwner(), &target);
  const PDFObj shading = copies[0].DictGet("Shading"_pdf).DictValueAt(0).DictGet("ColorSpace"_pdf);
  // Colour space and shading use the same ICC stream, object 6. It is still one object because
  // both categories were copied in one call.
  EXPECT_EQ(shading.ArrayAt(1).GetObjNum(),
            copies[0].DictGet("ColorSpace"_pdf).DictValueAt(0).ArrayAt(1).GetObjNum());
}

TEST(PDFOptionalContent, LayersOfEqualNamesStayApart) {
  // Both parts have the same objects, so the numbers below tell which layer of the target was
  // chosen.
  PDFDoc parts[2];  // of one document
  for (PDFDoc& part : parts) {
    part.Open(
        MakeInput(MakePDF({"<</Page<</Properties<</A 2 0 R/B 3 0 R>>>>"
                           "/OCProperties<</OCGs[2 0 R 3 0 R]/D<</OFF[3 0 R]>>>>>>",
                           "<</Type/OCG/Name(Ink)>>", "<</Type/OCG/Name(Ink)>>"})));
  }
  const PDFObj copy = parts[1].NewDict(false);
  CopyPDFResources(parts[0].GetRoot().DictGet("Page"_pdf), &parts[1], copy);
  const PDFObj layers = copy.DictGet("Properties"_pdf);
  // Both layers are named "Ink", and a search by entries alone would give 2 for each of them. The
  // places in the "OCGs" lists keep them apart, and no new object is made.
  EXPECT_EQ(layers.DictValueAt(0).GetObjNum(), 2u);
  EXPECT_EQ(layers.DictValueAt(1).GetObjNum(), 3u);
}

TEST(PDFOptionalContent, HiddenLayersStayHidden) {
  // Layers 4 and 5 have equal entries, and only 5 is hidden. Mixing them up would show in the
  // checks below.
  const std::string hidden = "/OCProperties<</OCGs[4 0 R 5 0 R]/D<</OFF[5 0 R]>>>>";
  const struct {
    std::string layers;  // of the target
    i32 count;
    bool isShared;
  } kCases[] = {{"", 2, false}, {hidden, 2, true}, {"/OCProperties<</OCGs[2 0 R]>>", 3, false}};
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.layers);
    PDFDoc source, target;
    // Both documents use one table of names, and the target is given it before it reads its first
    // name.
    target.SetNameContext(BVPtr<PDFNameContext>(source.GetNameContext(), false));
    for (PDFDoc* doc : {&source, &target}) {
      doc->Open(MakeInput(
          MakePDF({"<</Pages 2 0 R" + (doc == &source ? hidden : c.layers) + ">>",
                   "<</Kids[3 0 R]/Count 1>>",
                   "<</Type/Page/Parent 2 0 R/Resources<</Properties<</A 4 0 R/B 5 0 R>>>>>>",
                   "<</Type/OCG/Name(Ink)>>", "<</Type/OCG/Name(Ink)>>"})));
    }
    AppendPDFPages(&source, &target);
    const PDFObj groups = target.GetRoot().DictGet("OCProperties"_pdf).DictGet("OCGs"_pdf);
    EXPECT_EQ(groups.ArraySize(), c.count);
    // The target had one page, so the appended one is at index 1.
    const PDFObj layers = GetPDFResourceCategory(GetPDFPages(&target)[1], "Properties"_pdf, false);
    const PDFObj shown = layers.DictValueAt(0), second = layers.DictValueAt(1);
    EXPECT_TRUE(IsPDFOptionalContentGroupOn(&target, shown));
    EXPECT_FALSE(IsPDFOptionalContentGroupOn(&target, second));
    EXPECT_GE(groups.ArrayFind(second), 0);
    // Object 5 is the target's own hidden layer. The copied page refers to it only if the layers
    // were merged; otherwise the copy has a number behind the target's first five objects.
    EXPECT_EQ(second.GetObjNum() == 5, c.isShared);
  }

  PDFDoc source, target;
  // The catalog serves as the resources here, too. It has an "OFF" list but no "OCGs", so there
  // are no places to compare, and yet the layer must arrive hidden.
  source.Open(MakeInput(MakePDF({"<</Properties<</A 2 0 R>>/OCProperties<</D<</OFF[2 0 R]>>>>>>",
                                 "<</Type/OCG/Name(Ink)>>"})));
  target.Open(MakeInput(MakePDF({"<<>>"})));
  const PDFObj copy = target.NewDict(false);
  CopyPDFResources(source.GetRoot(), &target, copy);
  EXPECT_FALSE(IsPDFOptionalContentGroupOn(&target, copy.DictGet("Properties"_pdf).DictValueAt(0)));
}

// A space follows every name, the last one included, and so the expected texts end with one.
std::string GetNames(const PDFObj& groups) {
  std::string names;
  for (i32 i = 0; i < groups.ArraySize(); ++i) {
    names += groups.ArrayAt(i).DictGet("Name"_pdf).GetString().CStr() + std::string(" ");
  }
  return names;
}

TEST(PDFLayerCollector, ListsItsLayersBehindThoseOfTheDocument) {
  // New layers stand in "OCGs" in the order in which they were asked for, behind the old one.
  // "Order" has an order of its own, also behind the old entry.
  const struct {
    const char* catalog;
    const char* groups;
    const char* order;
  } kCases[] = {
      {"<<>>", "Form[A] Image[B] Vector Box ", "Vector Box Image[B] Form[A] "},
      {"<</OCProperties<</OCGs[2 0 R]/D<</BaseState/OFF/Order[2 0 R]>>>>>>",
       "Old Form[A] Image[B] Vector Box ", "Old Vector Box Image[B] Form[A] "},
  };
  PDFLayerCollector layers;
  // A collector without a document has nowhere to put a layer, and raises an error.
  EXPECT_ERROR(BVError::PtrInvalid, layers.GetLayer("Text"_pdf, "Text"));
  for (const auto& [catalog, groups, order] : kCases) {
    const BVPtr<PDFDoc> doc = BVNew<PDFDoc>();
    doc->Open(MakeInput(MakePDF({catalog, "<</Type/OCG/Name(Old)>>"})));
    layers.SetDocument(doc.Get());
    const PDFObj before = doc->GetRoot().Resolve().Clone();
    layers.WriteProperties();
    // Writing before any layer was asked for leaves the catalog as it was.
    EXPECT_TRUE(PDFObj::Compare(doc->GetRoot(), before, 9));
    // "Vector" is asked for twice and must be listed once.
    for (const char* name : {"Form[A]", "Image[B]", "Vector", "Box", "Vector"}) {
      layers.GetLayer(doc->InternName(name), name);
    }
    const PDFAtom box = doc->InternName("Box");
    EXPECT_EQ(layers.GetLayer(box, "Box").GetObjNum(), layers.GetLayer(box, "Box").GetObjNum());
    // The second call must not list the layers again.
    for (int i = 0; i < 2; ++i) layers.WriteProperties();
    const PDFObj properties = doc->GetRoot().DictGet("OCProperties"_pdf);
    EXPECT_EQ(GetNames(properties.DictGet("OCGs"_pdf)), groups);
    EXPECT_EQ(GetNames(properties.DictGet("D"_pdf).DictGet("Order"_pdf)), order);
    // In the second case the base state is "OFF", so a new layer is on only if "ON" lists it.
    // GetLayer gives a membership here, and the group stands in its "OCGs".
    EXPECT_TRUE(
        IsPDFOptionalContentGroupOn(doc.Get(), layers.GetLayer(box, "").DictGet("OCGs"_pdf)));
    // One collector serves both documents, and lets go of each before it is destroyed at the end
    // of the round.
    layers.SetDocument(nullptr);
  }
  layers.WriteProperties();  // nothing is left to write
}

// The judges are qpdf and poppler: a layer that is off leaves its part of the page white.
class PDFLayerFiles : public TestFolder {};

TEST_F(PDFLayerFiles, OtherProgramsShowAndHideLayers) {
  for (const bool isOff : {false, true}) {
    PDFDocTool tool;
    PDFDoc* const doc = tool.GetDocument();
    tool.CreateCatalog();
    PDFLayerCollector layers;
    layers.SetDocument(doc);
    // The marked content paints a black square, as black is the colour at the start of a page. It
    // covers the whole 9 by 9 page, so any pixel can tell whether the layer is shown.
    const PDFObj page = tool.AddPage("/OC /L BDC 0 0 9 9 re f EMC");
    page.DictSet("MediaBox"_pdf, doc->ParseString("[0 0 9 9]"));
    tool.AddResource(page, "Properties", "L", layers.GetLayer(doc->InternName("Mark"), "Mark"));
    layers.WriteProperties();
    const PDFObj defaults = doc->GetRoot().DictGet("OCProperties"_pdf).DictGet("D"_pdf);
    // "Order" lists just this layer, so a clone of it serves as the "OFF" list. It exists only
    // after WriteProperties.
    if (isOff) defaults.DictSet("OFF"_pdf, defaults.DictGet("Order"_pdf).Clone());

    BVBuffer file;
    doc->Save(&file);
    const std::string path =
        Put("a.pdf", {reinterpret_cast<const char*>(file.GetData()), file.GetSize()});
    EXPECT_EQ(std::system(("qpdf --check " + path + " >/dev/null").c_str()), 0);
    EXPECT_EQ(std::system(("pdftoppm -r 72 -singlefile " + path + " " + folder + "a").c_str()), 0);
    // The last byte of the picture is the last colour value of the last pixel: 0 where the black
    // square is shown, 255 where the paper stays white.
    EXPECT_EQ(Text("a.ppm").back(), isOff ? '\xFF' : '\0');
  }
}

TEST(PDFLayerRules, StoredAndFound) {
  BVDataBase store;
  store.SetString("0/Name", "Logo");
  store.SetString("1/Name", "Ads*");
  store.SetInt("1/Option", PDFLayerRule::kRemove);
  // The first and the third rule have the same name but differ in the rest, so adding what is
  // different keeps both, and the count is 3.
  store.SetString("2/Name", "Logo");
  store.SetInt("2/Option", PDFLayerRule::kPreserve);
  store.SetBool("2/Active", false);
  PDFLayerRulesLib rules;
  rules.ReadFromDataBase(store, BVLibBase::kAddDifferent);
  ASSERT_EQ(rules.GetItemCount(), 3);
  BVDataBase written;
  rules.WriteToDataBase(written);
  // What was read must be written again without loss or additions, also for the first rule, which
  // stored nothing but a name.
  EXPECT_TRUE(written.IsEqual(store)) << written.ToText().CStr();

  const PDFActiveLayerRuleFilter active;
  const auto find = [&](const char* layer) {
    return rules.FindItem(layer, BVLibBase::kItemIsPattern, &active);
  };
  // The star stands for the rest of the name, and case does not matter.
  EXPECT_EQ(find("ads_banner"), 1);
  // A space behind the name of the layer does not matter, either.
  EXPECT_EQ(find("Logo "), 0);
  EXPECT_EQ(find("Text"), -1);
  rules.GetItemForWrite(0).SetActive(false);
  // The third rule has this name too, but was stored as inactive, so the filter passes over both.
  EXPECT_EQ(find("Logo"), -1);
}

}  // namespace
