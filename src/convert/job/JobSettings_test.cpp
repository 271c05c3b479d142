/*
 * Builds a small PDF in memory whose output intent names one ink with spectral data, lets PDFInfo
 * analyse it, and checks that GetDocumentSpotColors still counts that ink once.
 */
#include "convert/job/JobSettings.h"

#include <gtest/gtest.h>

#include "pdf/document/Info.h"
#include "pdf/object/Doc_test.h"

namespace {

// The ink is known all the same, by what its colour space shows.
TEST(JobSettings, DamagedSpectraOfInksCountForNothing) {
  const BVPtr<PDFDoc> doc = BVNew<PDFDoc>();
  doc->Open(MakeInput(
      MakePDF({"<</Type/Catalog/Pages 2 0 R/OutputIntents[<</SpectralData<</Gold 4 0 R>>>>]>>",
               "<</Type/Pages/Kids[3 0 R]/Count 1>>",
               "<</Type/Page/Parent 2 0 R/Resources<</ColorSpace<</G[/Separation/Gold[/Lab<<>>]"
               "<</FunctionType 2/Domain[0 1]/C0[100 0 0]/C1[60 10 50]/N 1>>]>>>>>>",
               MakeStreamObject("", "<CxF><Resources>")})));
  PDFInfo info;
  info.Analyze(doc);
  // The name comes from the intent, although the XML behind it breaks off. Only then does the
  // single item below say anything.
  ASSERT_EQ(info.GetSpectralDataNames().GetChannelCount(), 1);
  const BVDocumentSpotColors colors = GetDocumentSpotColors(info);
  ASSERT_TRUE(colors.alternate);
  EXPECT_EQ(colors.alternate->GetItemCount(), 1);
}

}  // namespace
