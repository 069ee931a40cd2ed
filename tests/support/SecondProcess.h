#pragma once

#include <cstdlib>
#include <filesystem>
#include <string>

namespace quiren::test {

// Whether these tests pass in a process of their own, which knows nothing but what lies in files
// and the environment. Disabled ones run, too: they can be made for this.
inline bool PassInSecondProcess(const std::string& tests) {
  const std::string program = std::filesystem::read_symlink("/proc/self/exe").string();
  return std::system(("exec $QUIREN_EMULATOR " + program +
                      " --gtest_also_run_disabled_tests --gtest_filter=" + tests)
                         .c_str()) == 0;
}

}  // namespace quiren::test
