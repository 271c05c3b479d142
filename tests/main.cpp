// The main function of all test programs.
#include <cstdio>
#include <gtest/gtest.h>
#include <unistd.h>

int main(int argc, char** argv) {
  if (chdir(SOURCE_DIR) != 0) {
    std::perror(SOURCE_DIR);
    return 1;
  }
  testing::InitGoogleTest(&argc, argv);
  return RUN_ALL_TESTS();
}
