#pragma once

#include <gmock/gmock.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <optional>

#include "common/HwConfig.h"
#include "tests/support/CallerNetwork.h"
#include "tests/support/SecondProcess.h"

namespace quiren::test {

// A caller's network on an accelerator: in this process, and in a second one that restores what the
// first has stored.
class CallerNetworkTest : public testing::Test {
 protected:
  CallerNetworkTest(const char* device, void (*registerBackend)())
      : device_(device), registerBackend_(registerBackend) {}

  void SetUp() override {
    if (const char* directory = std::getenv(kDirectory)) {
      directory_ = directory;
    } else {
      directory_ = testing::TempDir() + device_ + "-" + std::to_string(getpid());
      std::filesystem::create_directory(directory_);
      setenv(kDirectory, directory_.c_str(), 1);
      std::ofstream(Path("devices"))
          << R"({"devices": {"NEON": {"version": 1000000}, ")" << device_ << R"(": {}}})";
      isFirst_ = true;
    }
    setenv("QUIREN_HOST_DEVICES", Path("devices").c_str(), 1);
    HwConfig::LoadDeviceConfiguration();
    registerBackend_();
  }
  void TearDown() override {
    unsetenv("QUIREN_HOST_DEVICES");
    if (!isFirst_) return;
    unsetenv(kDirectory);
    std::filesystem::remove_all(directory_);
  }

  // Also runs the program again, with the tests called "AfterwardsToo".
  void ExpectNumbersOfTheCpu() const {
    const CallerNetwork network;
    const std::vector<float> expected = network.Run("NEON");
    std::vector<uint8_t> stored;
    ExpectSame(network.Run(device_.c_str(), &stored), expected);
    Write("network", stored);
    Write("expected", expected);
    EXPECT_TRUE(PassInSecondProcess("*AfterwardsToo"));
  }

  void ExpectStoredNumbers() const {
    kept_.emplace(Read<uint8_t>("network"));
    ExpectSame(CallerNetwork::Compute(kept_->compilation.get()), Read<float>("expected"));
  }

 private:
  // Where the second process finds what the first one leaves.
  static constexpr char kDirectory[] = "QUIREN_NETWORK_TEST_DIRECTORY";

  static void ExpectSame(const std::vector<float>& values, const std::vector<float>& expected) {
    EXPECT_THAT(values, testing::Pointwise(testing::FloatNear(1e-5f), expected));
  }
  template <typename T>
  void Write(const char* name, const std::vector<T>& values) const {
    std::ofstream(Path(name), std::ios::binary)
        .write(reinterpret_cast<const char*>(values.data()), values.size() * sizeof(T));
  }
  template <typename T>
  std::vector<T> Read(const char* name) const {
    std::vector<T> values(std::filesystem::file_size(Path(name)) / sizeof(T));
    std::ifstream(Path(name), std::ios::binary)
        .read(reinterpret_cast<char*>(values.data()), values.size() * sizeof(T));
    return values;
  }
  std::string Path(const char* name) const { return directory_ + "/" + name; }

  // Released at the very end of the process, when the accelerator's library may be leaving.
  static inline std::optional<Restored> kept_;

  std::string device_;
  void (*registerBackend_)();
  std::string directory_;
  bool isFirst_ = false;
};

}  // namespace quiren::test
