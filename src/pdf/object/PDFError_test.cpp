/*
 * Checks that a raised PDF error carries the common code, the line it was given and the right
 * message: a given text wins even for error 22, while an empty one gives way to the default.
 */
#include "pdf/object/PDFError.h"

#include <gtest/gtest.h>

#include "base/core/Error.h"

namespace {

TEST(PDFError, SaysWhatIsWrong) {
  struct {
    i32 code;
    const char *text, *expected;
  } const cases[] = {{pdfErrPermisssionDenied, "", "A password is required for this PDF file."},
                     {pdfErrPermisssionDenied, "Locked", "Locked"},
                     {pdfSynErrSyntax, "", "PDF error 11"}};
  for (const auto& c : cases) {
    try {
      ThrowPDFError(c.code, c.text, "PDFObj", 5);
    } catch (const BVError& error) {
      EXPECT_EQ(error.GetCode(), BVError::PDFError);
      EXPECT_STREQ(error.GetMessage(), c.expected);
      EXPECT_EQ(error.GetLine(), 5);
    }
  }
}

}  // namespace
