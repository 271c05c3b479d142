/*
 * Checks the promises of interning: one atom for each text within a context, shared atoms for
 * known names, and separate ones otherwise. The later tests press the hash table with similar
 * texts, four threads at once and a million names, where a table that grows wrongly would show.
 */
#include "pdf/object/Names.h"

#include <gtest/gtest.h>
#include <malloc.h>
#include <set>
#include <string>
#include <thread>
#include <vector>

#include "base/core/Templates.h"

namespace {

TEST(PDFNames, KnownNamesAreTheSameEverywhere) {
  const auto one = BVNew<PDFNameContext>(), other = BVNew<PDFNameContext>();
  EXPECT_EQ(InternPDFName("Type", one.Get()), "Type"_pdf);
  EXPECT_EQ(InternPDFName("Type", nullptr), "Type"_pdf);
  EXPECT_EQ(InternPDFName("", one.Get()), ""_pdf);
  for (const char* text : kPDFNameTable) {
    EXPECT_EQ(InternPDFName(text, one.Get()), InternPDFName(text, other.Get())) << text;
  }
}

TEST(PDFNames, OtherNamesBelongToTheirContext) {
  const auto one = BVNew<PDFNameContext>(), other = BVNew<PDFNameContext>();
  const PDFAtom type = InternPDFName("type", one.Get());
  EXPECT_FALSE(type == "Type"_pdf);
  EXPECT_EQ(InternPDFName("type", one.Get()), type);
  EXPECT_FALSE(InternPDFName("type", other.Get()) == type);
  EXPECT_FALSE(InternPDFName("type", nullptr) == type);
  // The length is given, since the zero inside would end a C string after "a".
  const BVTextRef zero("a\0b", 3);
  EXPECT_EQ(InternPDFName(zero, one.Get()).GetLength(), 3);
  EXPECT_FALSE(InternPDFName(zero, one.Get()) == InternPDFName("a", one.Get()));
}

TEST(PDFNames, EachByteCounts) {
  const auto context = BVNew<PDFNameContext>();
  std::set<const void*> atoms;
  size_t count = 0;
  // All texts of x and y up to ten bytes, 2 + 4 + ... + 1024 = 2046 of them. Lengths above eight
  // leave the comparison by single words for memcmp.
  for (int length = 1; length <= 10; ++length) {
    for (int bits = 0; bits < 1 << length; ++bits, ++count) {
      std::string text;
      for (int i = 0; i < length; ++i) text += bits >> i & 1 ? 'x' : 'y';
      atoms.insert(InternPDFName(text.c_str(), context.Get()).Get());
    }
  }
  EXPECT_EQ(atoms.size(), count);
}

TEST(PDFNames, ManyNamesFromManyThreads) {
  const auto context = BVNew<PDFNameContext>();
  std::vector<std::vector<PDFAtom>> atoms(4);
  std::vector<std::thread> threads;
  for (auto& mine : atoms) {
    threads.emplace_back([&] {
      for (int i = 0; i < 5000; ++i) {
        // Lengths run from 1 to 53, so that some names outgrow the array in PDFNameText; 3 gives
        // "xxx3".
        const std::string text = std::string(i % 50, 'x') + std::to_string(i);
        mine.push_back(InternPDFName(text.c_str(), context.Get()));
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
  for (const auto& mine : atoms) EXPECT_TRUE(mine == atoms[0]);
  EXPECT_EQ(PDFNameToString(atoms[0][3]), "xxx3");
}

// Content of some megabytes can hold as many.
TEST(PDFNames, AMillionTakesLittleMemory) {
  const auto countHeld = [] {
    const struct mallinfo2 info = mallinfo2();
    return info.uordblks + info.hblkhd;
  };
  const size_t before = countHeld();
  const auto context = BVNew<PDFNameContext>();
  for (int i = 0; i < 1000000; ++i) {
    InternPDFName(std::to_string(i + 1000000).c_str(), context.Get());
  }
  // Each text of seven digits takes 16 bytes, 16 MB in all, and the table ends at 2097152 slots of
  // eight bytes, 16 MiB more.
  EXPECT_LT(countHeld() - before, size_t{40} << 20);
}

}  // namespace
