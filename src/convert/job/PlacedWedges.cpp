#include "convert/job/PlacedWedges.h"

#include "pdf/content/PaintScan.h"
#include "pdf/document/Forgiving.h"
#include "pdf/document/PageContents.h"
#include "pdf/document/Resources.h"
#include "pdf/object/Doc.h"
#include "report/MediaWedge.h"

namespace {

// Without their places.
std::vector<PDFPlacedWedge> ListWedges(const PDFObj& page) {
  std::vector<PDFPlacedWedge> wedges;
  const PDFObj objects = GetPDFResourceCategory(page, "XObject"_pdf, false);
  for (i32 i = 0; objects.GetType() == PDFObj::kDict && i < objects.DictSize(); ++i) {
    const PDFAtom name = objects.DictKeyAt(i);
    if (BVString(name.CStr()).Find(kPDFMediaWedgeName) != 0) continue;
    wedges.push_back({name, objects.DictValueAt(i), PDFMatrix()});
  }
  return wedges;
}

class Scan : public PDFPaintScan {
 public:
  Scan(const PDFObj& page, std::vector<PDFPlacedWedge>& wedges)
      : PDFPaintScan(page, PDFGraphicState(), nullptr), wedges_(wedges) {}

 protected:
  void Begin() override {
    state_ = initialState_;
    state_.SetDefaults();
  }
  void OnPaint(const PDFPaintElement& element) override {
    if (!element.IsForm()) return;
    for (PDFPlacedWedge& wedge : wedges_) {
      if (PDFObj::IsSame(wedge.form, element.GetObject()))
        wedge.place = element.GetGraphicState().GetCTM();
    }
  }

 private:
  std::vector<PDFPlacedWedge>& wedges_;
};

}  // namespace

std::vector<PDFPlacedWedge> FindPDFPlacedWedges(const PDFObj& page) {
  std::vector<PDFPlacedWedge> wedges = ListWedges(page);
  if (wedges.empty()) return wedges;
  TryPDFEntry([&] {
    const PDFObj contents = page.DictGet("Contents"_pdf);
    Scan(page, wedges)
        .Run(OpenPDFPageContents(contents, [](const BVString&, const PDFObj&) {}).Get(), nullptr);
  });
  return wedges;
}

bool EmptyPDFPlacedWedges(const PDFObj& page) {
  const std::vector<PDFPlacedWedge> wedges = ListWedges(page);
  const PDFObj nothing = page.GetOwner()->ParseString("[0 0 0 0]");
  for (const PDFPlacedWedge& wedge : wedges) wedge.form.DictSet("BBox"_pdf, nothing);
  return !wedges.empty();
}

void PaintPDFPlacedWedges(const PDFObj& page, const std::vector<PDFPlacedWedge>& wedges) {
  for (const auto& [name, form, place] : wedges) {
    GetPDFResourceCategory(page, "XObject"_pdf, true).DictSet(name, form);
    AddPDFPageContent(page.GetOwner(), page,
                      BVString::Format("q\n%.9f %.9f %.9f %.9f %f %f cm\n/%s Do\nQ\n", place.a,
                                       place.b, place.c, place.d, place.e, place.f, name.CStr()),
                      false);
  }
}
