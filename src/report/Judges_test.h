// What independent programs say about documents.
#pragma once

#include <cstdio>
#include <gtest/gtest.h>
#include <string>
#include <vector>

// What the command prints.
inline std::string RunJudge(const std::string& command) {
  // Collects standard output only, so callers that also want error messages add "2>&1". The exit
  // status is not looked at; the text alone decides.
  std::string text;
  FILE* pipe = popen(command.c_str(), "r");
  // This text fails each check below: it lacks the line of qpdf, is not empty and holds no words.
  if (!pipe) return "no shell";
  char buffer[4096];
  for (size_t count; (count = fread(buffer, 1, sizeof buffer, pipe)) > 0;) {
    text.append(buffer, count);
  }
  pclose(pipe);
  return text;
}

inline void ExpectValidPDF(const std::string& path) {
  const std::string check = RunJudge("qpdf --check '" + path + "' 2>&1");
  EXPECT_NE(check.find("No syntax or stream encoding errors found"), std::string::npos) << check;
}

inline void ExpectPaintablePDF(const std::string& path) {
  // With -q a file that paints without complaint prints nothing, so any output is a failure.
  EXPECT_EQ(RunJudge("gs -q -dNOPAUSE -dBATCH -sDEVICE=nullpage '" + path + "' 2>&1"), "");
}

// Words stay on the page, at least `margin` points from its sides, and off each other.
inline void ExpectNoWordsOverlap(const std::string& path, double margin) {
  struct Word {
    double left, top, right, bottom;
    std::string text;
  };
  const std::string text = RunJudge("pdftotext -bbox '" + path + "' -");
  std::vector<Word> page;
  double width = 0;
  int found = 0;
  for (size_t start = 0; start < text.size();) {
    // The last line may lack a line break; find then gives npos, which is cut to the size.
    const size_t end = std::min(text.find('\n', start), text.size());
    const std::string line = text.substr(start, end - start);
    start = end + 1;
    Word word;
    // Words are compared within one page only.
    if (sscanf(line.c_str(), " <page width=\"%lf\"", &width) == 1) page.clear();
    if (sscanf(line.c_str(), " <word xMin=\"%lf\" yMin=\"%lf\" xMax=\"%lf\" yMax=\"%lf\"",
               &word.left, &word.top, &word.right, &word.bottom) != 4) {
      continue;
    }
    ++found;
    word.text = line.substr(line.find('>') + 1);
    // One point of tolerance: with a margin of 36 a word may begin at 35.
    EXPECT_GE(word.left, margin - 1) << word.text;
    EXPECT_LE(word.right, width - margin + 1) << word.text;
    for (const Word& other : page) {
      // The boxes of lines with little space between them touch.
      const double x = std::min(word.right, other.right) - std::max(word.left, other.left);
      const double y = std::min(word.bottom, other.bottom) - std::max(word.top, other.top);
      // A negative x or y means a gap. For a word 12 high, up to 3 of shared height passes.
      EXPECT_FALSE(x > 0.5 && y > 0.25 * (word.bottom - word.top)) << word.text << other.text;
    }
    page.push_back(word);
  }
  // Without this, a document with no words would pass.
  EXPECT_GT(found, 0);
}
