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

// A base for tests that run a CallerNetwork on an accelerator, first in this process, then in a
// second one, which restores the network that the first one has stored. Each class has two tests.
// The first one starts the second process, which runs the second test:
//
//   TEST_F(GPUNetworkTest, GivesTheNumbersOfTheCpu) { ExpectNumbersOfTheCpu(); }
//   TEST_F(GPUNetworkTest, DISABLED_AfterwardsToo) { ExpectStoredNumbers(); }
class CallerNetworkTest : public testing::Test {
 protected:
  // `device` is the accelerator's name, both in the machine's configuration and as a target.
  CallerNetworkTest(const char* device, void (*registerBackend)())
      : device_(device), registerBackend_(registerBackend) {}

  // Simulates a machine with the CPU and the accelerator. The first process creates a directory for
  // the machine's configuration and the network, and the second process uses the same directory.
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

  // Expects the accelerator to compute the same as the CPU. Then stores the network and the
  // expected numbers in files, and runs the test "AfterwardsToo" in a second process.
  void ExpectNumbersOfTheCpu() const {
    const CallerNetwork network;
    const std::vector<float> expected = network.Run("NEON");
    std::vector<uint8_t> stored;
    ExpectSame(network.Run(device_.c_str(), &stored), expected);
    Write("network", stored);
    Write("expected", expected);
    EXPECT_TRUE(PassInSecondProcess("*AfterwardsToo"));
  }

  // In the second process: restores and runs the network, and expects the numbers that the CPU
  // computed in the first process.
  void ExpectStoredNumbers() const {
    restored_.emplace(Read<uint8_t>("network"));
    ExpectSame(CallerNetwork::Compute(restored_->compilation.get()), Read<float>("expected"));
  }

 private:
  // The environment variable that tells the second process where the first one has left its files.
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

  // The restored network. It is static, and thus released at the very end of the process, when the
  // accelerator's library may be unloaded already: that must work, too.
  static inline std::optional<Restored> restored_;

  std::string device_;
  void (*registerBackend_)();
  std::string directory_;  // with the files that both processes use
  bool isFirst_ = false;   // whether this is the first process
};

}  // namespace quiren::test
