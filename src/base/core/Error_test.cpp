#include "base/core/Error_test.h"

#include <atomic>
#include <cstring>
#include <gtest/gtest.h>
#include <string>
#include <thread>
#include <vector>

namespace {

TEST(Error, SourceIsAFileNameWithoutThePrefix) {
  const struct {
    const char* path;
    const char* file;
  } cases[] = {
      {"src\\base\\BVArray", "BVArray"},  // a vowel follows: "BVA" may begin a word
      {"src/base/BVDataBase", "DataBase"},
      {"bvtools", "tools"},
      {"Bvobject", "Bvobject"},
      {"a/b\\BV.cpp", ".cpp"},
      {"BV", ""},
      {"B", "B"},
      {nullptr, ""},
  };
  for (const auto& c : cases) EXPECT_STREQ(BVError(1, nullptr, c.path, 1).GetFile(), c.file);
}

TEST(Error, TextNamesCodeMessageAndLine) {
  EXPECT_STREQ(BVError().GetText(), "No Error");
  EXPECT_STREQ(BVError(9, nullptr, nullptr, 120).GetText(), "Error=9 (NotFound, 120)");
  EXPECT_STREQ(BVError(9, nullptr, nullptr, 0).GetText(), "Error=9 (NotFound)");
  EXPECT_STREQ(BVError(9, "abc", nullptr, 5).GetText(), "Error=9 (abc, 5)");
  EXPECT_STREQ(BVError(9, "", nullptr, 5).GetText(), "Error=9");
  EXPECT_STREQ(BVError(85, nullptr, nullptr, 0).GetCodeName(), "UnknownDstProfile");
  for (const i32 code : {-1, 30, 65, 84, 86, 1000}) {
    EXPECT_STREQ(BVError(code, nullptr, nullptr, 0).GetCodeName(), "UnknownError");
  }
  const std::string longText(10000, 'x');
  EXPECT_EQ(BVError(9, longText.c_str(), nullptr, 0).GetText(), "Error=9 (" + longText + ")");
}

TEST(Error, OnlyFailuresBecomeTheLastError) {
  const BVError failure(BVError::ArgErr, "first", "Some.cpp", 3, BVError::kNotLogged);
  const BVError cancelled(BVError::Cancel, "second", nullptr, 0);
  const BVError none(BVError::NoErr, "third", nullptr, 0);
  const BVError last = BVError::GetLastError();
  EXPECT_EQ(last.GetCode(), BVError::ArgErr);
  EXPECT_STREQ(last.GetMessage(), "first");
  EXPECT_STREQ(last.GetFile(), "Some.cpp");
  EXPECT_EQ(last.GetLine(), 3);
}

TEST(Error, CopiesAreTheirOwn) {
  BVError copy;
  {
    BVError error(3, "message", "file", 1);
    copy = error;
    copy = static_cast<const BVError&>(copy);
    error.Set(4, "other", nullptr, 0, 0);
  }
  EXPECT_STREQ(copy.GetMessage(), "message");
  copy.Set(copy.GetCode(), copy.GetMessage(), copy.GetMessage(), 0, 0);  // its own text again
  EXPECT_STREQ(copy.GetFile(), "message");
}

TEST(Error, SystemErrorsNameTheNumber) {
  for (const char* text : {"", "open /x"}) {
    try {
      BVError::ThrowSystemError(5, text);
      FAIL();
    } catch (const BVError& error) {
      EXPECT_EQ(error.GetCode(), 68);
      EXPECT_EQ(error.GetMessage(), std::string("System error: 5") + (*text ? " " : "") + text +
                                        " (Input/output error)");
    }
  }
}

// Each thread keeps its text while others ask for theirs, and the last error is never half of two.
TEST(Error, ManyThreadsRaiseAtOnce) {
  std::vector<std::thread> threads;
  std::atomic<i32> wrong = 0;
  for (i32 t = 0; t < 8; ++t) {
    threads.emplace_back([t, &wrong] {
      const std::string message(static_cast<size_t>(1 + t * 50), static_cast<char>('a' + t));
      const std::string expected = "Error=" + std::to_string(t + 1) + " (" + message + ")";
      for (i32 i = 0; i < 2000; ++i) {
        const BVError error(t + 1, message.c_str(), nullptr, 0, BVError::kNotLogged);
        const char* text = error.GetText();
        const BVError last = BVError::GetLastError();
        const char letter = static_cast<char>('a' + last.GetCode() - 1);
        const size_t length = static_cast<size_t>(1 + (last.GetCode() - 1) * 50);
        wrong += expected != text || last.GetMessage() != std::string(length, letter);
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(wrong, 0);
}

}  // namespace
