#pragma once

#include <gtest/gtest.h>
#include <malloc.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <sstream>
#include <string>
#include <vector>

namespace quiren::test {

// Whether these tests pass in a process of their own, which knows nothing but what lies in files
// and the environment. Disabled ones run, too: they can be made for this.
inline bool PassInSecondProcess(const std::string& tests) {
  const std::string program = std::filesystem::read_symlink("/proc/self/exe").string();
  return std::system(("exec $QUIREN_EMULATOR " + program +
                      " --gtest_also_run_disabled_tests --gtest_filter=" + tests)
                         .c_str()) == 0;
}

// What the function makes in a copy of this process, whose fresh memory is full of `filling`. Empty
// when it fails there.
template <typename MakeBytes>
std::string MakeInSecondProcess(int filling, MakeBytes&& makeBytes) {
  const std::string path = testing::TempDir() + "bytes-" + std::to_string(getpid());
  const pid_t process = fork();
  if (process == 0) {
    mallopt(M_PERTURB, filling);
    const std::vector<uint8_t> bytes = makeBytes();
    std::ofstream(path).write(reinterpret_cast<const char*>(bytes.data()), bytes.size());
    _exit(0);
  }
  int status = 0;
  waitpid(process, &status, 0);
  std::ostringstream bytes;
  bytes << std::ifstream(path).rdbuf();
  std::filesystem::remove(path);
  return status == 0 ? bytes.str() : "";
}

}  // namespace quiren::test
