// Small documents that go through a conversion without profiles: RGB and gray become CMYK by plain
// arithmetic, and other colours stay.
#pragma once

#include <functional>
#include <gtest/gtest.h>
#include <map>
#include <string>
#include <vector>

#include "color/space/Colors.h"
#include "color/space/ColorTrafo.h"
#include "convert/pdf/ColorProcessor.h"
#include "pdf/document/PageContents.h"
#include "pdf/document/PageTree.h"
#include "pdf/object/Doc_test.h"

// A press with other inks: it takes a little cyan away, adds magenta to all but white, and yellow
// to cyan.
class ToOtherPress : public BVTrafo {
 public:
  i32 GetSrcDim() const override { return 4; }
  i32 GetDstDim(i32) const override { return 4; }
  u32 GetSrcType() const override { return kColorCMYK; }
  u32 GetDstType(u32) const override { return kColorCMYK; }
  BVVector Apply(const BVVector& in) override {
    const bool isWhite = MaxDistance(in, BVVector(4)) == 0;
    return BVVector(4, kColorCMYK, std::max(in.Get(0) - 10, 0.),
                    std::min(in.Get(1) + (isWhite ? 0 : 5), 100.),
                    std::min(in.Get(2) + in.Get(0) / 2, 100.), in.Get(3));
  }
};

class PlainMatcher : public BVICCColorMatcher {
 public:
  explicit PlainMatcher(BVICCTrafoMgr* cache) : BVICCColorMatcher(cache) {}

  BVPtr<BVTrafo> cmykTrafo;            // for CMYK, which stays without one
  BVPtr<BVTrafo> grayTrafo, rgbTrafo;  // in place of the usual ones
  std::function<BVPtr<BVTrafo>(const BVColorSpaceRequest&)> chooseRGBTrafo;

  BVPtr<BVTrafo> GetColorSpaceTrafo(BVColorSpaceRequest& request) override {
    if (request.type == kColorCMYK) return cmykTrafo;
    if (request.type == kColorGray && grayTrafo) return grayTrafo;
    if (request.type == kColorRGB && chooseRGBTrafo) return chooseRGBTrafo(request);
    if (request.type == kColorRGB && rgbTrafo) return rgbTrafo;
    if (request.type != kColorRGB && request.type != kColorGray) return nullptr;
    return BVNew<BVDefaultColorTrafo>(request.type, kColorCMYK);
  }
};

// A form that covers the whole page.
inline std::string MakeFormObject(const std::string& entries, const std::string& content) {
  return MakeStreamObject("/Type/XObject/Subtype/Form/BBox[0 0 100 200]" + entries, content);
}

class PDFConversion : public testing::Test {
 protected:
  using Options = std::map<const char*, const char*>;

  // The first objects are the catalog, the pages, a page and its contents; others follow from 5 on.
  // The page gets `entries`, such as "/Resources<<...>>".
  void Convert(const std::string& content, const std::string& entries,
               const std::vector<std::string>& objects = {}, const Options& options = {}) {
    std::vector<std::string> all = {
        "<</Type/Catalog/Pages 2 0 R" + catalog_ + ">>",
        "<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 100 200]>>",
        "<</Type/Page/Parent 2 0 R/Contents 4 0 R" + entries + ">>",
        MakeStreamObject("", content),
    };
    all.insert(all.end(), objects.begin(), objects.end());
    ConvertFile(MakePDF(all), options);
  }
  void ConvertFile(const std::string& file, const Options& options) {
    PDFColorProcessor processor;
    processor.SetColorMatcher(&matcher_);
    processor.SetReport(&report_);
    if (prepare_) prepare_(processor);
    BVDataBase store;
    store.SetString("PageCompressionMethod", "None");
    for (const auto& [key, value] : options) store.SetString(key, value);
    processor.SetOptions(store);
    const BVPtr<BVBuffer> output = BVNew<BVBuffer>();
    processor.Process(MakeInput(file).Get(), output.Get(), nullptr);
    output_.assign(reinterpret_cast<const char*>(output->GetData()), output->GetSize());
    output->Seek(0, BVStream::kFromStart);
    result_ = BVNew<PDFDoc>();
    result_->Open(output);

    PDFDoc source;
    source.OpenForgiving(MakeInput(file));
    places_.clear();
    FollowObjects(source.GetRoot(), result_->GetRoot());
  }

  PDFObj GetPage() { return GetPDFPages(result_.Get())[0]; }
  PDFObj GetPageResource(PDFAtom category, const char* name) {
    const PDFObj resources = GetPage().DictGet("Resources"_pdf);
    const PDFObj entries = resources.DictGet(category);
    return entries.IsNull() ? entries : entries.DictGet(result_->InternName(name));
  }
  // What has taken the place of an object of the source.
  PDFObj GetObject(u32 number) {
    const auto place = places_.find(number);
    return PDFObj::NewRef(result_.Get(), place == places_.end() ? number : place->second, 0);
  }
  std::string GetFormContent(u32 number) {
    return ReadText(*GetObject(number).OpenStream(PDFStream::kDecoded));
  }
  // What the page draws, with a blank for each line end.
  std::string GetContent() {
    const BVPtr<BVStream> data = OpenPDFPageContents(GetPage().DictGet("Contents"_pdf));
    return ReadText(*data);
  }
  static std::string ReadText(BVStream& data) {
    std::string text(1 << 20, 0);
    text.resize(data.Read(text.data(), text.size()));
    for (char& c : text) c = c == '\n' ? ' ' : c;
    return text;
  }
  std::string GetList(const char* key) {
    std::string all;
    for (i32 i = 0; i < report_.GetListCount(key); ++i) {
      all += (i ? "|" : "") + std::string(report_.GetListValue(key, i).CStr());
    }
    return all;
  }

  // Documents may be nested deeper than calls can be.
  void FollowObjects(const PDFObj& sourceRoot, const PDFObj& resultRoot) {
    std::vector<std::pair<PDFObj, PDFObj>> waiting{{sourceRoot, resultRoot}};
    while (!waiting.empty()) {
      const auto [before, after] = waiting.back();
      waiting.pop_back();
      if (before.IsRef() && after.IsRef() &&
          !places_.emplace(before.GetObjNum(), after.GetObjNum()).second) {
        continue;
      }
      if (before.GetType() != after.GetType()) continue;
      const bool isArray = before.GetType() == PDFObj::kArray;
      const bool isDict = before.GetType() == PDFObj::kDict || before.GetType() == PDFObj::kStream;
      // The first one is followed next.
      for (i32 i = isArray ? before.ArraySize() : 0; i-- > 0;) {
        waiting.emplace_back(before.ArrayAt(i), after.ArrayAt(i));
      }
      for (i32 i = isDict ? before.DictSize() : 0; i-- > 0;) {
        const PDFAtom key = result_->InternName(before.DictKeyAt(i).CStr());
        if (after.DictHas(key)) waiting.emplace_back(before.DictValueAt(i), after.DictGet(key));
      }
    }
  }

  std::string catalog_;
  std::function<void(PDFColorProcessor&)> prepare_;  // may set more than options
  BVPtr<BVICCTrafoMgr> cache_ = BVNew<BVICCTrafoMgr>();
  PlainMatcher matcher_{cache_.Get()};
  BVReport report_;
  BVPtr<PDFDoc> result_;
  std::string output_;         // the file
  std::map<u32, u32> places_;  // objects of the result, by those of the source
};
