// Small PDF files for tests, with offsets that are right.
#pragma once

#include <string>
#include <vector>

#include "pdf/object/Doc.h"

// Objects get the numbers from 1 on; the first one is the catalog. The trailer gets `extra`.
inline std::string MakePDF(const std::vector<std::string>& objects, const std::string& extra = "") {
  std::string file = "%PDF-1.5\n", xref = "0000000000 65535 f \n";
  int number = 0;
  for (const std::string& object : objects) {
    char line[21];
    snprintf(line, sizeof line, "%010zu 00000 n \n", file.size());
    xref += line;
    file += std::to_string(++number) + " 0 obj\n" + object + "\nendobj\n";
  }
  const std::string count = std::to_string(number + 1), offset = std::to_string(file.size());
  return file + "xref\n0 " + count + "\n" + xref + "trailer\n<</Size " + count + "/Root 1 0 R" +
         extra + ">>\nstartxref\n" + offset + "\n%%EOF\n";
}

inline std::string MakeStreamObject(const std::string& entries, const std::string& data) {
  return "<<" + entries + "/Length " + std::to_string(data.size()) + ">>stream\n" + data +
         "\nendstream";
}

inline BVPtr<BVStream> MakeInput(const std::string& file) {
  return BVNew<BVBuffer>(file.data(), file.size());
}

inline std::string ReadData(const PDFObj& stream, i32 mode = PDFStream::kDecoded) {
  const BVPtr<BVStream> data = stream.OpenStream(mode);
  std::string all(1 << 16, 0);
  all.resize(data->Read(all.data(), all.size()));
  return all;
}
