// The pages of media wedges that are no PDF files: labels about a conversion, and images.
#include "base/io/File.h"
#include "base/platform/System.h"
#include "image/codec/PixMapCodecs.h"
#include "pdf/document/PageTree.h"
#include "pdf/document/Resources.h"
#include "report/DrawnFont.h"
#include "report/MediaWedge.h"
#include "report/PDFWriter.h"

namespace {

// The wedge's own text is appended to this; the last line break puts it on a new line.
constexpr char kLabel[] =
    "Date: $Date\n"
    "Job: $JobName\n"
    "Converted with: $ApplicationVersion / $Configuration\n"
    "Source Profile: $SrcProfile\n"
    "Output Profile: $DstProfile\n"
    "Rendering Intent: $RenderingIntent\n";

// Case counts, so $date stays as it is, and a value that isn't set leaves nothing in its place.
// Profiles lose their folders: C:\Profiles\Press.icc becomes Press.icc.
BVString FillIn(const BVString& text, const BVDataBase& values) {
  const auto fileName = [&values](const char* key) {
    return BVFileSpec(values.GetString(key)).GetName();
  };
  return text.Replace("$Date", BVSystem::GetCurrentDate().ToString())
      .Replace("$JobName", values.GetString("JobName"))
      .Replace("$ApplicationVersion", values.GetString("ApplicationVersion"))
      .Replace("$Configuration", values.GetString("Name"))
      .Replace("$SrcProfile", fileName("DocumentColorSpace"))
      .Replace("$DstProfile", fileName("DstProfile"))
      .Replace("$RenderingIntent", values.GetString("DocumentConversionMode"));
}

// Ends the writer, and crops its page to what was drawn. The last line of a text reaches below.
BVPtr<PDFDoc> MakeDocument(BVPDFWriter& writer, double below = 0) {
  // The page is written to memory and read back as a document, so that its MediaBox can be set to
  // these bounds, lowered by what the caller adds.
  const PDFRect drawn = writer.GetGraphicsBounds();
  writer.End();
  const BVArray<u8> file = writer.GetText();
  const BVPtr<PDFDoc> doc = BVNew<PDFDoc>();
  doc->Open(BVNew<BVBuffer>(file.GetData(), static_cast<u64>(file.GetCount())));
  const PDFObj box = doc->NewArray(false, 4);
  for (const double edge :
       {drawn.GetLeft(), drawn.GetBottom() - below, drawn.GetRight(), drawn.GetTop()}) {
    box.ArrayAppend(edge);
  }
  GetPDFPages(doc.Get()).GetAt(0).DictSet("MediaBox"_pdf, box);
  return doc;
}

void BeginWithoutMargins(BVPDFWriter& writer) {
  writer.SetOption("LeftMargin", "0");
  writer.SetOption("TopMargin", "0");
  writer.Begin();
}

BVPtr<PDFDoc> MakeImagePage(const BVFileSpec& file) {
  const BVPtr<BVPixMap> image = NewPixMapForFile(file);
  if (!image) {
    BVRaise(BVError::FormatErr, "MediaWedge", __LINE__,
            ("Not a kind of picture that can be read: " + file.GetName()).CStr());
  }
  image->Read(file);
  const double x = image->GetResolutionX(), y = image->GetResolutionY();
  BVPDFWriter writer;
  BeginWithoutMargins(writer);
  // Pixels become points: 300 pixels at a resolution of 300 are 72 points. Without a resolution 72
  // is assumed, one point per pixel, which also avoids dividing by zero.
  writer.PixMapImage(image.Get(), image->GetWidth() * 72 / (x > 0 ? x : 72),
                     image->GetHeight() * 72 / (y > 0 ? y : 72));
  return MakeDocument(writer);
}

}  // namespace

// Fills the names in from values_, writes the lines and has the page cropped to them. values_ and
// bringsFont_ must be set before, since Load keeps the result.
BVPtr<PDFDoc> BVMediaWedge::MakeLabel() const {
  BVPDFWriter writer;
  writer.UseHouseFonts();
  BeginWithoutMargins(writer);
  writer.SetOption("Font", "sans-serif");
  constexpr i32 kTextSize = 4;
  writer.SetOption("TextSize", BVString().FromInt(kTextSize));
  if (bringsFont_) writer.SetOption("Color", "Gray 0");  // which all devices have
  const BVString text = FillIn(kLabel + text_, values_);
  writer.Text(text);
  constexpr double kDescent = 0.3;  // of any usual font
  // Lowers the box by 0.3 * 4 = 1.2 points, room for letters such as "y" in the last line.
  const BVPtr<PDFDoc> doc = MakeDocument(writer, kDescent * kTextSize);
  if (bringsFont_) {
    // Takes the text after FillIn, because the letters of the inserted values need their drawings
    // too.
    DrawNamedFonts(doc.Get(), GetInheritedResources(GetPDFPages(doc.Get()).GetAt(0)), text);
  }
  return doc;
}

// A fault of the wedge must not look like one of the document.
BVPtr<PDFDoc> BVMediaWedge::LoadFile() const {
  if (IsImageFileType(file_.GetFileKind())) return MakeImagePage(file_);
  // Null is no failure here: Load goes on to the label.
  if (file_.GetFileKind() != BVFileSpec::kPDF) return nullptr;
  const BVPtr<PDFDoc> doc = BVNew<PDFDoc>();
  try {
    doc->OpenForgiving(BVNew<BVFile>(file_, BVFile::kRead));
    doc->CheckReadable();
  } catch (const BVError& error) {
    // A PDF error keeps its code and gets the wedge's file name before its message; errors with
    // other codes pass unchanged.
    if (error.GetCode() != BVError::PDFError) throw;
    BVRaise(error.GetCode(), "MediaWedge", __LINE__,
            (file_.GetName() + ": " + error.GetMessage()).CStr());
  }
  return doc;
}
