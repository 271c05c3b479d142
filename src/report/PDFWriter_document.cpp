// The PDF document itself, built when everything has been written.
#include "base/core/ForeignText.h"
#include "base/io/Stream.h"
#include "color/space/Colors.h"
#include "color/space/InkColorSpace.h"
#include "icc/profile/ICCProfile.h"
#include "icc/profile/ProfileSpec.h"
#include "image/PixMap.h"
#include "pdf/document/DocTool.h"
#include "pdf/document/ProfileColorSpace.h"
#include "pdf/document/SpotColorSpace.h"
#include "pdf/document/Values.h"
#include "report/DocWriterRecorder.h"
#include "report/DrawnFont.h"
#include "report/FontMetric.h"
#include "report/PDFWriter.h"

namespace {

// Prefixes that tell MakeColorSpace how to read a definition. Text with neither is taken as PDF
// syntax.
constexpr char kInks[] = "DEVICEN:", kProfileFile[] = "ICC:";

i32 Round(double value) {
  return static_cast<i32>(value + 0.5);
}

// Passes the count along, because page content may hold zero bytes.
BVString ToString(const BVArray<u8>& bytes) {
  return BVString(reinterpret_cast<const char*>(bytes.GetData()), bytes.GetCount());
}

// Takes "CMYK" as well as "DeviceCMYK". Other names are looked up among the resources, so
// AddResources has to run before.
PDFObj FindBlendingSpace(PDFDocTool& tool, const BVString& name) {
  for (const char* device : {"CMYK", "RGB", "Gray"}) {
    const BVString full = BVString("Device") + device;
    if (name == device || name == full) return tool.ParseObject(false, "/" + full);
  }
  return tool.GetResource(PDFObj(), "ColorSpace", name);
}

// Makes the page or form blend its colours in that space.
void SetBlendingSpace(PDFDocTool& tool, const PDFObj& target, const BVString& name,
                      bool isIsolated) {
  if (name.IsEmpty()) return;
  const PDFObj group = tool.ParseObject(true, "<</Type /Group /S /Transparency>>");
  group.DictSet("CS"_pdf, FindBlendingSpace(tool, name));
  // Blocks ask for an isolated group, pages do not.
  if (isIsolated) group.DictSet("I"_pdf, true);
  target.DictSet("Group"_pdf, group);
}

}  // namespace

BVPDFWriter::BVPDFWriter() = default;
BVPDFWriter::~BVPDFWriter() = default;

void BVPDFWriter::SetOption(const BVString& name, const BVString& value) {
  // Lines still waiting belong to the old options, such as their colour, and must be drawn before
  // these change.
  StrokePendingPath();
  BVDocWriter::SetOption(name, value);
}

BVString BVPDFWriter::GetOption(BVTextRef name, const BVString& defaultValue) {
  // Computed from the current area, so a box changes the answer and the default is not used. A4
  // with margins of 50 gives 495 and, for the height, 742.
  if (name == "PageAreaWidth") return BVString().FromInt(Round(GetRightEdge() - GetLeftMargin()));
  if (name == "PageAreaHeight") return BVString().FromInt(Round(GetTopEdge() - GetBottomMargin()));
  return BVDocWriter::GetOption(name, defaultValue);
}

void BVPDFWriter::RestoreState() {
  // The restored options would otherwise apply to lines that were added before.
  StrokePendingPath();
  BVDocWriter::RestoreState();
}

void BVPDFWriter::Cmd(const BVString& kind, const BVString& data) {
  if (kind == "Comment") {
    // Every line is one: what follows a break would be taken for operators.
    const BVString lines = data.ReplaceLineBreaks("\n").RemoveSuffix("\n");
    // The text "a", a break and "b" becomes the two lines "% a" and "% b".
    AppendText("% " + (lines == "\n" ? BVString() : lines.Replace("\n", "\n% ")) + "\n");
  } else if (kind == "PDFWrite") {
    // The raw operators may stroke or fill, so both kinds of painting are prepared.
    BeginPainting(true);
    BeginPainting(false);
    AppendText(data + "\n");
  } else if (kind == "Separator") {
    // The rule is a graphic one point high across the whole area, with a new line before and after
    // it.
    NewLine();
    const double width = GetRightEdge() - GetLeftMargin();
    BeginGraphic(Round(width), 1, kCenter, kBelowPen);
    Move(0, 0);
    Line(width, 0);
    EndGraphic(kNextLine);
    NewLine();
  }
}

void BVPDFWriter::AddColorSpace(const BVString& name, const BVString& definition,
                                const BVString& family) {
  colorSpaces_[name] = {definition, family, nullptr};
  // The remembered operators may come from a space that had this name until now, so both are
  // forgotten.
  for (ColorMemo& memo : colorMemos_) memo = ColorMemo();
}

void BVPDFWriter::AddProfileColorSpace(const BVString& name, BVICCProfile* profile,
                                       const BVString& family) {
  AddColorSpace(name, BVString(), family);
  // Has to follow AddColorSpace, which resets the entry with a null profile. The definition stays
  // empty; MakeColorSpace looks at the profile first.
  colorSpaces_[name].profile.Set(profile);
}

void BVPDFWriter::AddDeviceNColorSpace(const BVString& name, const BVInkColorSpace& inks) {
  // Only the names of the inks are stored, separated by tabs. Their colours are read from the
  // "SpotColor." options when the document is built.
  AddColorSpace(name, kInks + BVString::Join(inks.GetChannelNames(), "\t"));
}

BVString BVPDFWriter::FindInkColorSpace(const BVArray<BVString>& inks,
                                        const BVArray<BVVector>& colors) {
  // The first line holds the inks, and each further line the type and values of one colour in the
  // same order. Equal inks with equal colours thus give equal text, which the search below
  // compares.
  BVString definition = kInks + BVString::Join(inks, "\t");
  for (const BVVector& color : colors) {
    definition += "\n" + BVColors::GetTypeName(color.GetType()) + " " + color.ToText();
  }
  // Tries CS0, CS1 and so on up to a name that is free or already has this definition. If CS0
  // holds other inks and CS1 is free, the new space becomes CS1; the same request later finds CS1
  // again.
  for (i32 i = 0;; ++i) {
    const BVString name = BVString::Format("CS%d", i);
    const i32 known = colorSpaces_.Find(name);
    if (known < 0) AddColorSpace(name, definition);
    if (known < 0 || colorSpaces_.GetAt(known).definition == definition) return name;
  }
}

void BVPDFWriter::AddResource(const BVString& category, const BVString& name,
                              const BVString& object) {
  // Kept as text under its category; AddResources parses it at the end.
  resources_.GetSubDataBase(category, true)->SetString(name, object);
}

void BVPDFWriter::Begin() {
  pages_.RemoveAll();
  path_ = BVString();
  hasLine_ = isTextOpen_ = isGraphicOpen_ = hasBoxEnded_ = isInCallback_ = false;
  hasPageBegunByItself_ = false;
  table_ = Table();
  ResetPage();
  // Lets colours and images name "Lab" without adding it first.
  AddColorSpace("Lab", "[/Lab << /WhitePoint [0.9642 1 0.8250] /Range [-128 127 -128 127]>>]");
}

PDFObj BVPDFWriter::MakeColorSpace(PDFDoc* doc, const ColorSpace& space) {
  const BVString& text = space.definition;
  // A profile that was handed over takes precedence over a path in the definition.
  if (space.profile || text.Find(kProfileFile) == 0) {
    BVProfileSpec profile(BVFileSpec(text.RemovePrefix(kProfileFile)));
    if (space.profile) profile.SetProfile(space.profile);
    const u32 type = profile.GetProfile()->GetColorSpace();
    // ICCBased spaces in PDF have at most four components, so profiles with n-colour types become
    // DeviceN spaces. Those for CMY take the same way.
    return BVColors::IsNColorType(type) || type == kColorCMY
               ? CreatePDFProfileDeviceNColorSpace(profile, *doc)
               : CreatePDFICCBasedColorSpace(*doc, profile);
  }
  if (text.Find(kInks) != 0) return doc->ParseString(text);

  const BVArray<BVString> lines = text.RemovePrefix(kInks).SplitAt('\n');
  const BVInkColorSpace inks(lines[0].SplitAt('\t'));
  BVArray<BVVector> colors;
  u32 type = 0;
  for (i32 i = 0; i < inks.GetChannelCount(); ++i) {
    const bool isGiven = i + 1 < lines.GetCount();
    colors.Add(BVColors::ParseColor(
        0, isGiven ? lines[i + 1] : GetOption("SpotColor." + inks.GetChannelName(i))));
    const u32 own = colors.Last().GetType();
    // One type serves all inks if they agree, otherwise Lab. RGB, RGB and CMYK lead to RGB, RGB
    // and Lab, and once it is Lab it stays so.
    type = i == 0 || own == type ? own : u32{kColorLab};
  }
  return CreatePDFSpotColorSpace(inks, colors, doc, type, kTintCoarse);
}

void BVPDFWriter::End() {
  FinishPending();
  // A document without any page could not be opened.
  if ((!isPageEmpty_ && !GetOutput().IsEmpty()) || pages_.IsEmpty()) {
    // Callbacks count pages from 1, while GetPageIndex answers the number of finished ones: after
    // two of them this is page 3.
    if (GetCallback()) GetCallback()->OnEndPage(this, GetPageIndex() + 1);
    // The callback may have left text or lines open, which must reach the output before it is
    // copied.
    FinishPending();
    pages_.Add(GetOutput());
  }
  PDFDocTool tool;
  PDFDoc* const doc = tool.GetDocument();
  tool.CreateCatalog();
  for (const char* key : {"Title", "Author", "Subject", "Creator", "Producer", "Keywords",
                          "CreationDate", "ModDate", "GTS_PDFXVersion"}) {
    const bool isProducer = std::strcmp(key, "Producer") == 0;
    // Only the producer has a default; the other entries are empty unless an option gives them.
    tool.SetInfoString(key, NameToUTF8(GetOption(key, isProducer ? "BVPDFWriter" : "")));
  }
  // Set at the root of the pages, which inherit it. The size is read here once, so the options at
  // the end count for the whole document.
  tool.GetPagesRoot().DictSet(
      "MediaBox"_pdf, tool.ParseObject(false, "[0 0 " + GetOption("PageWidth", kPageWidth) + " " +
                                                  GetOption("PageHeight", kPageHeight) + "]"));
  // Resources come first, since blending spaces and the output intent look up colour spaces by
  // name. Navigation needs the pages, because the opening action refers to the first one.
  AddResources(tool);
  AddPages(tool);
  AddNavigation(tool);
  AddLayers(tool);

  const auto file = BVNew<BVBuffer>();
  file->SetGrowStep(1000000000);
  doc->Save(file.Get(), PDFDoc::kKeepChangedMarks);
  // What drew the last page has been copied into pages_, so the finished file can take its place
  // in the output.
  ClearOutput();
  AppendOutput(file->GetBytes());
}

void BVPDFWriter::AddResources(PDFDocTool& tool) {
  PDFDoc* const doc = tool.GetDocument();
  const PDFObj all;
  for (i32 i = 0; i < fonts_.GetCount(); ++i) {
    // A prefix tells which form of the font is meant: its alternative encoding or the characters
    // that we draw ourselves. Drawn ones are as wide as the question mark of the font that they
    // stand in for.
    const bool isAlternative = fonts_[i].Find("alt_") == 0, isDrawn = fonts_[i].Find("drawn_") == 0;
    const BVString name = fonts_[i].RemovePrefix(isDrawn ? "drawn_" : "alt_");
    const BVFontMetric* font = BVFontMetric::Find(name, false, GetOption("FontPath"), true);
    tool.AddResource(all, "Font", BVString::Format("F%d", i + 1),
                     isDrawn ? NewDrawnFont(doc, drawn_[font], font->GetShown('?').width)
                             : font->MakePDFFont(doc, isAlternative, written_[font]));
  }
  for (i32 i = 0; i < colorSpaces_.GetCount(); ++i) {
    const BVString& name = colorSpaces_.GetKeyAt(i);
    const PDFObj space = MakeColorSpace(doc, colorSpaces_.GetAt(i));
    // Stops with the name of the space instead of writing a document that refers to nothing.
    if (space.IsNull()) {
      BVRaise(BVError::GeneralErr, "BVPDFWriter", __LINE__,
              BVString::Format("Invalid color space definition (%s)", name.CStr()).CStr());
    }
    tool.AddResource(all, "ColorSpace", name, space);
  }
  // After the colour spaces, as an entry may name one of them.
  for (i32 i = 0; i < images_.GetCount(); ++i) {
    const ImageEntry& entry = images_.GetAt(i);
    tool.AddImage(all, BVString::Format("Image%d", i), entry.file, entry.image.Get(),
                  entry.colorSpace, entry.encoding);
  }
  // Two levels: the category, such as a kind of shading or pattern, and in it the names with their
  // objects in PDF syntax.
  for (i32 i = 0; i < resources_.GetCount(); ++i) {
    const BVDataBase* category = resources_.GetSubDataBaseAt(i);
    for (i32 j = 0; j < category->GetCount(); ++j) {
      tool.AddResource(all, resources_.GetKeyAt(i), category->GetKeyAt(j),
                       tool.ParseObject(false, category->GetValueAt(j)));
    }
  }
}

void BVPDFWriter::AddPages(PDFDocTool& tool) {
  const BVString blendingSpace = GetOption("BlendingColorSpace");
  for (const BVArray<u8>& content : pages_) {
    SetBlendingSpace(tool, tool.AddPage(ToString(content)), blendingSpace, false);
  }
  // Blocks without a name are no longer here, since EndForm wrote them into the content. Forms are
  // clipped to their box, hence boxHeight, which leaves room for the letters of the first line.
  // The blending space is the one set when the block began.
  for (const Form& form : forms_) {
    const PDFObj object =
        tool.AddForm(PDFObj(), form.name, ToString(form.content), form.width, form.boxHeight);
    SetBlendingSpace(tool, object, form.blendingColorSpace, true);
  }
}

void BVPDFWriter::AddNavigation(PDFDocTool& tool) {
  const PDFObj catalog = tool.GetDocument()->GetRoot();
  const BVString intent = GetOption("OutputIntent");
  if (!intent.IsEmpty()) {
    const PDFObj dictionary = tool.ParseObject(false, intent);
    const PDFObj profile = dictionary.DictGet("DestOutputProfile"_pdf);
    // The option may name a colour space in place of a profile. The array of an ICCBased space is
    // its type followed by the profile stream, so element 1 is what the intent needs.
    if (profile.GetType() == PDFObj::kName) {
      const PDFObj space =
          tool.GetResource(PDFObj(), "ColorSpace", PDFNameToString(profile.GetName()));
      dictionary.DictSet("DestOutputProfile"_pdf, space.ArrayAt(1));
    }
    const PDFObj intents = tool.ParseObject(false, "[]");
    intents.ArrayAppend(dictionary);
    catalog.DictSet("OutputIntents"_pdf, intents);
  }

  const bool hasOutline = GetOption("Bookmarks") == "1";
  for (i32 i = 0; hasOutline && i < destinations_.GetCount(); ++i) {
    const Destination& to = destinations_.GetAt(i);
    // Labels without a title serve as targets of links only.
    if (!to.title.IsEmpty())
      tool.AddOutline(NameToUTF8(to.title), to.page, Round(to.x), Round(to.y));
  }
  for (const LinkArea& link : links_) {
    // Targets are resolved now that all labels are known, so text may link to a label that comes
    // later. Links to unknown labels are left out.
    const i32 index = destinations_.Find(link.target);
    if (index < 0) continue;
    const Destination& to = destinations_.GetAt(index);
    tool.AddLink(link.page, Round(link.area.left), Round(link.area.bottom), Round(link.area.right),
                 Round(link.area.top), to.page, Round(to.x), Round(to.y));
  }
  // The outline takes precedence: layers are shown at opening only if there are no bookmarks to
  // show.
  if (hasOutline && destinations_.GetCount() > 0) {
    catalog.DictSet("PageMode"_pdf, "UseOutlines"_pdf);
  } else if (layers_.GetCount() > 0) {
    catalog.DictSet("PageMode"_pdf, "UseOC"_pdf);
  }
  // Opens at the first page, which exists in any case because End adds one to an empty document.
  catalog.DictSet("OpenAction"_pdf,
                  tool.ParseObject(false, BVString::Format("<</Type /Action /D [%u 0 R /FitV "
                                                           "-32768] /S /GoTo>>",
                                                           tool.GetPage(0).GetObjNum())));
}

// Viewers list each display name once, though several layers may bear it.
void BVPDFWriter::AddLayers(PDFDocTool& tool) {
  if (layers_.GetCount() == 0) return;
  PDFDoc* const doc = tool.GetDocument();
  // `groups` lists every layer, `order` only what viewers show.
  const PDFObj groups = doc->NewArray(false), order = doc->NewArray(false);
  BVDictionary<PDFObj> byName;
  for (i32 i = 0; i < layers_.GetCount(); ++i) {
    const PDFObj group = tool.ParseObject(true, "<</Type /OCG>>");
    group.DictSet("Name"_pdf, NewPDFText(doc, NameToUTF8(layers_.GetAt(i))));
    const PDFObj membership = tool.ParseObject(true, "<</Type /OCMD>>");
    membership.DictSet("OCGs"_pdf, group);
    // The key is the resource name that BeginLayer wrote into the page, so the marked content
    // finds its layer here.
    tool.AddResource(PDFObj(), "Properties", layers_.GetKeyAt(i), membership);
    groups.ArrayAppend(group);
    // A later group with the same display name replaces the earlier one here, but both remain in
    // `groups`.
    byName[layers_.GetAt(i)] = group;
  }
  for (i32 i = 0; i < byName.GetCount(); ++i) order.ArrayAppend(byName.GetAt(i));
  const PDFObj properties = tool.ParseObject(false, "<</D <<>>>>");
  properties.DictSet("OCGs"_pdf, groups);
  properties.DictGet("D"_pdf).DictSet("Order"_pdf, order);
  doc->GetRoot().DictSet("OCProperties"_pdf, properties);
}
