#include <gmock/gmock.h>

#include <cstdio>
#include <filesystem>
#include <fstream>

#include "common/HwConfig.h"
#include "proprietary/platforms/devices/gpu/Register.h"
#include "tests/support/CallerNetwork.h"

namespace quiren {
namespace {

using testing::FloatNear;
using testing::Pointwise;

class GPUNetworkTest : public testing::Test {
 protected:
  // Where another process finds what this one leaves.
  static constexpr char kDirectory[] = "QUIREN_GPU_TEST_DIRECTORY";

  void SetUp() override {
    if (const char* directory = std::getenv(kDirectory)) {
      directory_ = directory;
    } else {
      directory_ = testing::TempDir() + "gpu-" + std::to_string(getpid());
      std::filesystem::create_directory(directory_);
      setenv(kDirectory, directory_.c_str(), 1);
      std::ofstream(Path("devices")) << R"({"devices": {"NEON": {"version": 1000000}, "GPU": {}}})";
      isFirst_ = true;
    }
    setenv("QUIREN_HOST_DEVICES", Path("devices").c_str(), 1);
    HwConfig::LoadDeviceConfiguration();
    gpu::Register();
  }
  void TearDown() override {
    unsetenv("QUIREN_HOST_DEVICES");
    if (!isFirst_) return;
    unsetenv(kDirectory);
    std::filesystem::remove_all(directory_);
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

 private:
  std::string directory_;
  bool isFirst_ = false;
};

TEST_F(GPUNetworkTest, GivesTheNumbersOfTheCpu) {
  const test::CallerNetwork network;
  const std::vector<float> expected = network.Run("NEON");
  std::vector<uint8_t> stored;
  EXPECT_THAT(network.Run("GPU", &stored), Pointwise(FloatNear(1e-5f), expected));
  Write("network", stored);
  Write("expected", expected);
  EXPECT_EQ(std::system(("exec $QUIREN_EMULATOR " +
                         std::filesystem::read_symlink("/proc/self/exe").string() +
                         " --gtest_also_run_disabled_tests --gtest_filter=*AfterwardsToo")
                            .c_str()),
            0);
}

// Runs in the process that the test above starts.
TEST_F(GPUNetworkTest, DISABLED_AfterwardsToo) {
  EXPECT_THAT(test::CallerNetwork::RunStored(Read<uint8_t>("network")),
              Pointwise(FloatNear(1e-5f), Read<float>("expected")));
}

}  // namespace
}  // namespace quiren
