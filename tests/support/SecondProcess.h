#pragma once

#include <gtest/gtest.h>
#include <malloc.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <optional>
#include <sstream>
#include <string>
#include <vector>

namespace quiren::test {

// Whether these tests pass in a process of their own, which knows nothing but what lies in files
// and the environment. Disabled ones run, too: they can be made for this.
inline bool PassInSecondProcess(const std::string& tests) {
  setenv("QUIREN_PROGRAM", std::filesystem::read_symlink("/proc/self/exe").c_str(), 1);
  return std::system((R"(exec ${QUIREN_EMULATOR:+"$QUIREN_EMULATOR"} "$QUIREN_PROGRAM")"
                      " --gtest_also_run_disabled_tests --gtest_filter=" +
                      tests)
                         .c_str()) == 0;
}

// Second processes open another library under this name than the one that lies with the stand-ins:
// a file that is none, unless there is a replacement. Programs with sanitizers search their own
// path first.
class ReplacedLibrary {
 public:
  explicit ReplacedLibrary(const std::string& name, const std::filesystem::path& replacement = {}) {
    std::filesystem::remove_all(folder_);
    std::filesystem::create_directory(folder_);
    if (replacement.empty()) {
      std::ofstream(folder_ / name) << "no library";
    } else {
      std::filesystem::create_symlink(replacement, folder_ / name);
    }
    if (const char* path = std::getenv("LD_LIBRARY_PATH")) before_ = path;
    setenv("LD_LIBRARY_PATH", (folder_.string() + ":" + before_.value_or("")).c_str(), 1);
  }
  ~ReplacedLibrary() {
    before_ ? setenv("LD_LIBRARY_PATH", before_->c_str(), 1) : unsetenv("LD_LIBRARY_PATH");
    std::filesystem::remove_all(folder_);
  }
  ReplacedLibrary(const ReplacedLibrary&) = delete;
  ReplacedLibrary& operator=(const ReplacedLibrary&) = delete;

#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
  static constexpr bool kWorks = false;
#else
  static constexpr bool kWorks = true;
#endif

 private:
  const std::filesystem::path folder_ =
      testing::TempDir() + "libraries-" + std::to_string(getpid());
  std::optional<std::string> before_;
};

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
