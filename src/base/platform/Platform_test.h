// A folder of its own for each test that works with files.
#pragma once

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <iterator>
#include <string>

class TestFolder : public testing::Test {
 protected:
  TestFolder() {
    char name[] = "/tmp/tintora_test_XXXXXX";
    folder = std::string(mkdtemp(name)) + "/";
  }
  ~TestFolder() override { std::filesystem::remove_all(folder); }

  // Writes a file, and answers its path.
  std::string Put(const std::string& name, const std::string& text) {
    std::ofstream(folder + name, std::ios::binary) << text;
    return folder + name;
  }
  std::string Text(const std::string& name) const {
    std::ifstream file(folder + name, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
  }
  bool Exists(const std::string& name) const { return std::filesystem::exists(folder + name); }

  std::string folder;  // with a "/" at the end
};

// An environment variable for the length of a test.
class TestVariable {
 public:
  TestVariable(const char* name, const std::string& value) : name_(name) {
    const char* const before = std::getenv(name);
    had_ = before != nullptr;
    if (had_) before_ = before;
    setenv(name, value.c_str(), 1);
  }
  ~TestVariable() { had_ ? setenv(name_, before_.c_str(), 1) : unsetenv(name_); }
  TestVariable(const TestVariable&) = delete;
  TestVariable& operator=(const TestVariable&) = delete;

 private:
  const char* name_;
  std::string before_;
  bool had_;
};
