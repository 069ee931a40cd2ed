#pragma once

#include <gtest/gtest.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <sstream>
#include <string>

namespace quiren::test {

// Expects `text` to be the content of `file`. If it isn't, the failure names a new file with the
// text, which can replace the old one.
inline void ExpectText(const std::string& text, const std::filesystem::path& file) {
  std::ostringstream expected;
  expected << std::ifstream(file).rdbuf();
  if (text == expected.str()) return;
  const std::string path =
      testing::TempDir() + std::to_string(getpid()) + "-" + file.filename().string();
  std::ofstream(path) << text;
  EXPECT_EQ(text, expected.str()) << "If that is right, copy " << path;
}

}  // namespace quiren::test
