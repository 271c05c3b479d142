#include "pdf/filter/FilterChain.h"

#include <gtest/gtest.h>
#include <random>

#include "base/core/Error_test.h"
#include "base/io/Filters.h"
#include "base/io/Flate.h"
#include "base/platform/ModuleMgr.h"
#include "pdf/filter/Filter_test.h"
#include "pdf/filter/JPX.h"

namespace {

std::string DecodeChain(const std::string& data, const BVArray<PDFDecodeStage>& stages) {
  return ReadToEnd(*NewPDFDecodeChain(MakeStream(data), stages, false, true));
}

TEST(FilterChain, KnowsNamesAndAbbreviations) {
  struct {
    const char *name, *decoder, *encoder;
  } const cases[] = {{"AHx", "ASCIIHexDecode", "ASCIIHexEncode"},
                     {"ASCII85Decode", "ASCII85Decode", nullptr},
                     {"Fl", "FlateDecode", "FlateEncode"},
                     {"LZW", "LZWDecode", nullptr},
                     {"DCTDecode", "DCTDecode", "DCTEncode"},
                     {"RL", "RunLengthDecode", nullptr},
                     {"JPXDecode", "JPXDecode", "JPXEncode"},
                     {"CCF", "CCITTFaxDecode", nullptr},
                     {"JBIG2Decode", nullptr, nullptr}};
  for (const auto& c : cases) {
    const BVPtr<BVFilter> decoder = NewPDFDecodeFilter(c.name, false);
    const BVPtr<BVFilter> encoder = NewPDFEncodeFilter(c.name, false);
    EXPECT_STREQ(decoder ? decoder->ClassName() : nullptr, c.decoder) << c.name;
    EXPECT_STREQ(encoder ? encoder->ClassName() : nullptr, c.encoder) << c.name;
    EXPECT_ERROR(c.encoder ? 0 : BVError::PDFError, NewPDFEncodeFilter(c.name, true));
  }
  EXPECT_STREQ(ExpandPDFFilterName("DCT"), "DCTDecode");
  EXPECT_STREQ(ExpandPDFFilterName("Spot"), "Spot");
  EXPECT_STREQ(NewPDFFilter("PredictorDecode")->ClassName(), "PredictorDecode");
  EXPECT_ERROR(BVError::CreateObjectErr, NewPDFFilter("JBIG2Decode"));
}

TEST(FilterChain, FiltersAreModulesThatCanBeReplaced) {
  EXPECT_TRUE(ArePDFFiltersAvailable());
  EXPECT_EQ(BVModuleMgr::Get().CountModules("PDFFilter"), 9);
  auto replace = [](BVModuleMgr::CreateFunction create) {
    BVModuleMgr::RegisterInternalModule(create, nullptr, "JPXDecode", "PDFFilter");
  };
  replace([](void*) -> void* { return static_cast<BVFilter*>(new BVNoFilter); });
  EXPECT_STREQ(NewPDFDecodeFilter("JPXDecode", true)->ClassName(), "BVNoFilter");
  EXPECT_FALSE(ArePDFFiltersAvailable());
  replace([](void*) -> void* { return static_cast<BVFilter*>(new JPXDecode); });
  EXPECT_TRUE(ArePDFFiltersAvailable());
}

// One filter reaches a thousand bytes for one, which blank pictures need. Two reach a million.
TEST(FilterChain, FewBytesUnpackToNoMoreThanOneFilterPacks) {
  const auto decode = [](u64 size, const BVArray<const char*>& names, bool isImage = false) {
    const auto file = BVNew<BVBuffer>();
    const BVPtr<BVStream> encoder = NewPDFEncodeChain(file, names, {}, true);
    const std::string zeros(1 << 20, 0);
    for (u64 done = 0; done < size; done += zeros.size()) {
      BVStream::WriteBytes(encoder.Get(), zeros.data(), zeros.size());
    }
    BVCast<BVFilter>(encoder.Get())->Finish();
    file->Seek(0, BVStream::kFromStart);
    BVArray<PDFDecodeStage> stages;
    for (const char* name : names) stages.Add({name, {.isImage = isImage}});
    BVStream::Copy(NewPDFDecodeChain(file, stages, false, true).Get(), BVNew<BVNullStream>().Get(),
                   0, 1 << 16);
  };
  EXPECT_NO_THROW(decode(100 << 20, {"FlateDecode"}));
  EXPECT_NO_THROW(decode(100 << 20, {"AHx", "FlateDecode"}));
  EXPECT_NO_THROW(decode(10 << 20, {"FlateDecode", "FlateDecode"}));
  EXPECT_ERROR(BVError::PDFError, decode(20 << 20, {"FlateDecode", "FlateDecode"}));
  EXPECT_NO_THROW(decode(105 << 20, {"FlateDecode", "FlateDecode"}, true));
  EXPECT_ERROR(BVError::PDFError, decode(200 << 20, {"FlateDecode", "FlateDecode"}, true));
}

TEST(FilterChain, WhatIsEncodedIsDecodedInTheSameOrder) {
  const std::string image(20 * 20 * 3, 'a');
  auto file = BVNew<BVBuffer>();
  {
    const BVArray<const char*> names = {"AHx", "FlateDecode", "Crypt", "DCTDecode"};
    const PDFImageParameters parameters = {20, 20, 3, FourCC("RGB "), 100};
    const BVPtr<BVStream> stream = NewPDFEncodeChain(file, names, parameters, true);
    BVStream::WriteBytes(stream.Get(), image.data(), image.size());
    BVCast<BVFilter>(stream.Get())->Finish();
  }
  EXPECT_EQ(file->GetRefCount(), 1u);
  EXPECT_EQ(file->GetData()[file->GetSize() - 1], '>') << "the end of the last filter";
  file->Seek(0, BVStream::kFromStart);
  const BVArray<PDFDecodeStage> stages = {
      {"ASCIIHexDecode", {}}, {"Fl", {}}, {"Crypt", {}}, {"DCT", {}}};
  const std::string decoded = ReadToEnd(*NewPDFDecodeChain(file, stages, false, true));
  ASSERT_EQ(decoded.size(), image.size());
  for (char value : decoded) ASSERT_NEAR(value, 'a', 1);

  EXPECT_TRUE(NewPDFDecodeChain(file, {}, false, true) == file.Get());
  EXPECT_FALSE(NewPDFDecodeChain(file, {{"Fl", {}}, {"JBIG2Decode", {}}}, false, false));
  EXPECT_EQ(file->GetRefCount(), 1u);
  EXPECT_ERROR(BVError::PDFError,
               NewPDFDecodeChain(file, BVArray<PDFDecodeStage>(17, {"Fl", {}}), false, true));
}

TEST(FilterChain, HandsOnTheParameters) {
  PDFDecodeParameters rows, fax;
  rows.hasPredictor = true;
  rows.predictor = 15;
  rows.colors = 3;
  rows.columns = 90;
  EXPECT_TRUE(DecodeChain(ReadFixture("rgb8.flate-png"), {{"FlateDecode", rows}}) ==
              MakeImage(90, 40, 3, 8));
  fax.faxColumns = 100;
  fax.faxRows = GetFaxRows(100, 100, 20, 1, 1);
  fax.k = -1;
  std::string white = DecodeChain(ReadFixture("fax.g4"), {{"CCITTFaxDecode", fax}});
  fax.blackIs1 = true;
  const std::string black = DecodeChain(ReadFixture("fax.g4"), {{"CCITTFaxDecode", fax}});
  for (char& byte : white) byte = static_cast<char>(~byte);
  EXPECT_EQ(black.size(), 20u * 13);
  EXPECT_TRUE(white == black);

  EXPECT_EQ(GetFaxRows(100, 100, 50, 1, 1), 50);
  EXPECT_EQ(GetFaxRows(0, 100, 50, 1, 1), 0);
  EXPECT_EQ(GetFaxRows(1, INT32_MAX, INT32_MAX, INT32_MAX, INT32_MAX), INT32_MAX);
}

// Runs are read many at a time where nobody needs what follows, and damage costs no more for that.
TEST(FilterChain, RunsComeAsFarAsPackedDataAreGood) {
  std::mt19937 random(1);
  std::string samples;
  while (samples.size() < 300000) samples.append(1 + random() % 9, static_cast<char>(random()));
  BVBuffer file;
  FlateEncode outer;
  RunLengthEncode inner;
  outer.SetStream(&file);
  inner.SetStream(&outer);
  BVStream::WriteBytes(&inner, samples.data(), samples.size());
  inner.Finish();
  const std::string packed(reinterpret_cast<char*>(file.GetData()), file.GetSize());
  const auto decode = [](const std::string& data, bool byteWise) {
    std::string text;
    const BVPtr<BVStream> chain =
        NewPDFDecodeChain(MakeStream(data), {{"Fl", {}}, {"RL", {}}}, byteWise, true);
    const BVErrorProbe probe;
    try {
      for (char byte; chain->Read(&byte, 1) == 1;) text += byte;
    } catch (const BVError&) {
    }
    return text;
  };
  EXPECT_TRUE(decode(packed, false) == samples);
  for (size_t place = packed.size() / 2; place < packed.size(); place += 5003) {
    std::string damaged = packed;
    damaged.replace(place, 40, 40, '\xFF');
    const std::string text = decode(damaged, false);
    EXPECT_GT(text.size(), samples.size() / 3);
    EXPECT_TRUE(text == decode(damaged, true)) << place;
  }
}

// An inline image ends where the content goes on.
TEST(FilterChain, LeavesWhatFollowsAnInlineImage) {
  struct {
    const char *name, *file;
  } const cases[] = {{"Fl", "rgb8.flate-png"}, {"LZW", "rgb8.lzw"}, {"DCT", "smooth.jpg"}};
  for (const auto& c : cases) {
    const std::string data = ReadFixture(c.file);
    const BVPtr<BVBuffer> content = MakeStream(data + " EI Q");
    ReadToEnd(*NewPDFDecodeChain(content, {{c.name, {}}}, true, true));
    EXPECT_LE(content->Tell(), data.size()) << c.name;
    EXPECT_GE(content->Tell(), data.size() - 2) << c.name;
  }
}

}  // namespace
