// What poppler shows of a document.
#pragma once

#include <cstdlib>
#include <filesystem>

#include "base/platform/Platform_test.h"

class PDFRenderings : public TestFolder {
 protected:
  // The first three pages as pictures, one after the other; none when it shows nothing.
  std::string Render(const std::string& file) {
    const std::string images = folder + "image";
    const std::string command = "pdftoppm -r 40 -l 3 '" + file + "' " + images + " >/dev/null 2>&1";
    if (std::system(command.c_str()) != 0) return {};
    std::string all;
    for (const std::string number : {"1", "2", "3", "01", "02", "03"}) {
      const std::string name = "image-" + number + ".ppm";
      if (!Exists(name)) continue;
      all += Text(name);
      std::filesystem::remove(folder + name);
    }
    return all;
  }
};
