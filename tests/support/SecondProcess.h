#pragma once

#include <fnmatch.h>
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

// Returns whether this program has a test whose name matches `pattern`, such as "*AfterwardsToo".
inline bool HasTest(const std::string& pattern) {
  const testing::UnitTest& program = *testing::UnitTest::GetInstance();
  for (int i = 0; i < program.total_test_suite_count(); ++i) {
    const testing::TestSuite& suite = *program.GetTestSuite(i);
    for (int k = 0; k < suite.total_test_count(); ++k) {
      const std::string name = std::string(suite.name()) + "." + suite.GetTestInfo(k)->name();
      if (fnmatch(pattern.c_str(), name.c_str(), /*flags=*/0) == 0) return true;
    }
  }
  return false;
}

// Runs tests of this program in a second process, and returns whether they pass. `tests` is a
// pattern for --gtest_filter. The second process only knows what lies in files and in the
// environment.
//
//   EXPECT_TRUE(PassInSecondProcess("*AfterwardsToo"));
//
// Disabled tests run, too. So tests that only make sense there have names such as
// DISABLED_AfterwardsToo.
//
// If the program runs in an emulator, as with scripts/on-arm, the second process runs in it, too.
inline bool PassInSecondProcess(const std::string& tests) {
  if (!HasTest(tests)) {  // GoogleTest would report success
    ADD_FAILURE() << "no test is called " << tests;
    return false;
  }
  setenv("QUIREN_PROGRAM", std::filesystem::read_symlink("/proc/self/exe").c_str(), 1);
  return std::system((R"(exec ${QUIREN_EMULATOR:+"$QUIREN_EMULATOR"} "$QUIREN_PROGRAM")"
                      " --gtest_also_run_disabled_tests --gtest_filter=" +
                      tests)
                         .c_str()) == 0;
}

// Until the end of the scope, second processes that load the library `name` get the file
// `replacement` in place of the simulated library. Without a `replacement`, they find a file that
// isn't a library, so that loading fails. That doesn't work in programs with sanitizers, which
// search their own path first:
//
//   if (!ReplacedLibrary::kWorks) GTEST_SKIP();
//   const ReplacedLibrary missing("libIMGDNN.so");
//   EXPECT_TRUE(PassInSecondProcess("*WithoutLibrary"));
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
    if (const char* path = std::getenv("LD_LIBRARY_PATH")) pathBefore_ = path;
    setenv("LD_LIBRARY_PATH", (folder_.string() + ":" + pathBefore_.value_or("")).c_str(), 1);
  }
  ~ReplacedLibrary() {
    pathBefore_ ? setenv("LD_LIBRARY_PATH", pathBefore_->c_str(), 1) : unsetenv("LD_LIBRARY_PATH");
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
  std::optional<std::string> pathBefore_;
};

// Returns the bytes that `makeBytes` returns in a copy of this process, or an empty text if it
// fails there. The copy fills memory that it allocates with a byte that depends on `filling`: if
// the bytes differ for two fillings, they contain memory that was never written.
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
