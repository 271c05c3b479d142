/*
 * Puts charts into documents and images, with a graphic and a chart class for each. Begin prepares
 * the writer or the image, and DrawPage wraps it in a graphic for DrawChart. A document collects
 * its pages and is written once in End; an image is drawn anew and written for each page. Chart
 * units count down from the top, so the document graphic scales them by unit_ and turns y around,
 * while the image graphic takes a unit as a pixel.
 */
#include "report/CreateChart_output.h"

#include <algorithm>

#include "color/space/Colors.h"
#include "color/space/ColorTrafo.h"
#include "color/space/InkColorSpace.h"
#include "image/codec/PixMapCodecs.h"
#include "report/FontMetric.h"
#include "report/PDFWriter.h"

namespace {

constexpr char kGlyphs[] = "ASCII-Table-8859-1.tif";
constexpr double kAscent = 0.8;  // of the text height; the rest hangs below the baseline

// In thousandths of the text size, as browsers show it: what the usual font lacks comes from
// others, whose ideographs are as wide as high.
i32 GetBrowserTextWidth(const BVString& text) {
  constexpr u16 kFirstWide = 0x1100;
  constexpr i32 kWide = 1000;
  const BVFontMetric& font = *BVFontMetric::Find("Helvetica", false, BVString(), true);
  i32 width = 0;
  const BVArray<u16> units = text.ToWide();  // which end in a 0
  for (i32 i = 0; i < units.GetCount() - 1; ++i) {
    const BVFontMetric::Shown& shown = font.GetShown(units[i]);
    // A "?" shown for a character from 0x1100 on means that the font lacks it. A real question
    // mark lies below that and keeps its own width.
    width += shown.code == '?' && units[i] >= kFirstWide ? kWide : shown.width;
  }
  return width;
}

}  // namespace

// Documents.

void BVDocWriterGraphic::BeginGraphic(double width, double height) {
  writer_->BeginGraphic(width * unit_, height * unit_, BVDocWriter::kLeft, BVDocWriter::kBelowPen);
  // Kept in chart units, since y is turned around before it is scaled.
  width_ = width;
  height_ = height;
}

void BVDocWriterGraphic::SetRotation(double angle) {
  writer_->SetOption("Rotate", BVString().FromInt(static_cast<i32>(angle)));
}

void BVDocWriterGraphic::SetTextSize(double size) {
  writer_->SetOption("TextSize", BVString::Format("%f", size * unit_));
}

void BVDocWriterGraphic::SetColor(const BVVector& color) {
  if (BVColors::IsNColorType(color.GetType())) {
    // Colours of n inks are written as the name of their ink space and the amounts, so Begin must
    // have found that space first.
    writer_->SetOption("Color", inkSpace_ + " " + NormalizeColor(color).ToText());
  } else {
    writer_->SetColorOption("Color", color);
  }
}

void BVDocWriterGraphic::DrawText(const BVString& text, double x, double y) {
  // Leading blanks become a shift to the right: "   7" is drawn as "7", three blanks further on,
  // which keeps row numbers aligned.
  const BVString trimmed = text.TrimChars(" ", true, false);
  const i32 blanks = text.GetLength() - trimmed.GetLength();
  writer_->DrawText(trimmed, (x + blanks * GetTextWidth(" ")) * unit_,
                    (height_ - y - kAscent * GetTextHeight()) * unit_);
}

void BVDocWriterGraphic::FillRect(double x, double y, double width, double height) {
  // The lower edge counts here: y = 10 with a height of 20 on a page of 100 gives 70.
  writer_->FillRect(x * unit_, (height_ - y - height) * unit_, width * unit_, height * unit_);
}

double BVDocWriterGraphic::GetTextHeight() {
  // The option holds the scaled size, so the unit is divided out again.
  return writer_->GetOption("TextSize", "10").ToDouble() / unit_;
}

double BVDocWriterGraphic::GetTextWidth(const BVString& text) {
  auto* pdf = BVCast<BVPDFWriter>(writer_.Get());
  // PDF text is measured by its writer; for other documents the width is an estimate.
  return pdf ? pdf->GetTextWidth(text) / unit_ : GetBrowserTextWidth(text) * GetTextHeight() / 1000;
}

void BVCreateChartDocWriter::Begin() {
  // A writer that is there already has been begun elsewhere and takes the chart as further
  // content.
  if (!writer_) {
    writer_ = CreateDocWriter(file_.GetFileKind());
    writer_->Begin();
  }
  if (auto* pdf = BVCast<BVPDFWriter>(writer_.Get()); pdf && !GetChannelNames().IsEmpty()) {
    BVArray<BVVector> colors;
    for (const BVVector& color : GetChannelColors()) colors.Add(ConvertColor(kColorCMYK, color));
    inkSpace_ = pdf->FindInkColorSpace(GetChannelNames(), colors);
  }
  writer_->SetOption("Font", "sans-serif");
}

void BVCreateChartDocWriter::DrawPage(i32 page, i32 pageCount, const BVMatrix& patches,
                                      const BVDataBase& settings) {
  // The first page uses the one that is open.
  if (page > 0) writer_->NewPage();
  const BVDocWriterStateGuard state(writer_.Get());
  BVDocWriterGraphic graphic(writer_.Get(), settings.GetDouble("PDFUnit", 1), inkSpace_);
  DrawChart(&graphic, patches, settings);
  // Additions come before EndGraphic, so they share the coordinates of the chart.
  DrawOnPage(graphic, patches, settings);
  writer_->EndGraphic(BVDocWriter::kNextLine);
}

void BVCreateChartDocWriter::End() {
  // Without a file name the document stays open, and ending it is up to the owner of the writer.
  if (!file_.HasName()) return;
  writer_->End();
  writer_->WriteToFile(file_);
}

// Images.

void BVPixMapGraphic::BeginGraphic(double width, double height) {
  image_->Create(static_cast<i32>(width + 0.5), static_cast<i32>(height + 0.5), colorType_);
}

double BVPixMapGraphic::GetTextWidth(const BVString& text) {
  // Every glyph has the same width; the 0 at the end does not count.
  return font_.GetWidth() * (text.ToWide().GetCount() - 1);
}

void BVPixMapGraphic::DrawText(const BVString& text, double x, double y) {
  const BVPtr<BVPixMap> image = font_.Render(text, color_);
  if (!image) return;
  // The rendered text has a white ground, which would blot out what lies beneath if it were simply
  // copied.
  image_->Draw(*image, static_cast<i32>(x), static_cast<i32>(y), BVPixMap::kDarkest);
}

void BVPixMapGraphic::FillRect(double x, double y, double width, double height) {
  const i32 left = std::max(static_cast<i32>(x), 0), top = std::max(static_cast<i32>(y), 0);
  // The edges are cut to whole pixels, not the width: 2.5 with a width of 3 fills pixels 2 to 4.
  // Rectangles that touch thus still meet.
  const i32 right = std::min(static_cast<i32>(x + width), image_->GetWidth());
  const i32 bottom = std::min(static_cast<i32>(y + height), image_->GetHeight());
  if (left >= right || top >= bottom) return;
  // One pixel gives the samples for a row, and that row the others.
  image_->SetPixel(left, top, color_);
  const i32 size = image_->GetChannelCount() * GetBytesPerSample(image_->GetDataType());
  BVArray<u8> row(size * (right - left));
  u8* samples = row.GetBuffer();
  image_->ReadRows(left, top, 1, 1, samples);
  // Each byte comes from one pixel before, so the first pixel spreads along the row: at 3 bytes
  // each, byte 3 copies byte 0 and byte 6 copies byte 3.
  for (i32 i = size; i < row.GetCount(); ++i) samples[i] = samples[i - size];
  for (i32 line = top; line < bottom; ++line) {
    image_->WriteRows(left, line, right - left, 1, samples);
  }
}

void BVCreateChartPixMap::Begin() {
  if (!image_) image_ = NewPixMapForFile(file_);
  const BVArray<BVString>& names = GetChannelNames();
  // Without names, resources left in the image are removed.
  if (names.IsEmpty()) return image_->SetImageResources(nullptr);
  // TIFF files have the four inks of a press in their colour space; the others follow it.
  i32 first = 0;
  if (file_.GetFileKind() == BVFileSpec::kTIFF && names.GetCount() >= 4) {
    while (first < 4 && names[first] == BVColors::kProcessInks[first]) ++first;
    // The first four are left out only if all of them match in order; otherwise every channel is
    // listed.
    if (first < 4) first = 0;
  }
  BVArray<BVString> extraNames;
  BVArray<PhotoShopDisplayInfo> infos;
  for (i32 i = first; i < names.GetCount(); ++i) {
    extraNames.Add(names[i]);
    // Display infos run parallel to the names, so both have to be added in step.
    infos.Add(
        {PhotoShopColorFromColor(GetChannelColors().GetAt(i)), 0, PhotoShopDisplayInfo::kSpot});
  }
  BVPhotoShopImageResource resources;
  resources.SetChannelNames(extraNames);
  resources.SetDisplayInfo(infos);
  image_->SetImageResources(&resources);
}

void BVCreateChartPixMap::DrawPage(i32 page, i32 pageCount, const BVMatrix& patches,
                                   const BVDataBase& settings) {
  image_->SetResolutionX(settings.GetInt("HRes", 72));
  image_->SetResolutionY(settings.GetInt("VRes", 72));
  BVPixMapGraphic graphic(image_.Get(), patches.GetType());
  // If the glyphs cannot be loaded, the font that is built in serves instead.
  graphic.GetFont().Load(BVFileSpec(kGlyphs));
  DrawChart(&graphic, patches, settings);
  // Written at once, because the next page is drawn into the same image.
  image_->Write(BVFileSpec(MakePageFileName(file_, page, pageCount)));
}
