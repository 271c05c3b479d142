// The main function of all test programs.
#include <cstdio>
#include <cstdlib>
#include <gtest/gtest.h>
#include <unistd.h>

int main(int argc, char** argv) {
  if (chdir(SOURCE_DIR) != 0) {
    std::perror(SOURCE_DIR);
    return 1;
  }
  setenv("TINTORA_DATA", "",
         0);  // where it names no folder, tests of files from elsewhere are skipped
  testing::InitGoogleTest(&argc, argv);
  return RUN_ALL_TESTS();
}
