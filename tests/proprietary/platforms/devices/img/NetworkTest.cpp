#include <gmock/gmock.h>

#include <algorithm>
#include <cstdio>
#include <fstream>

#include "common/HwConfig.h"
#include "proprietary/platforms/devices/img/Register.h"
#include "tests/support/CallerNetwork.h"

namespace quiren {
namespace {

TEST(IMGNetwork, GivesTheNumbersOfTheCpu) {
  const std::string path = testing::TempDir() + "img-and-neon.json";
  std::ofstream(path) << R"({"devices": {"NEON": {"version": 1000000}, "IMG": {}}})";
  setenv("QUIREN_HOST_DEVICES", path.c_str(), 1);
  HwConfig::LoadDeviceConfiguration();
  img::Register();
  const test::CallerNetwork network;
  const std::vector<float> expected = network.Run("NEON");
  EXPECT_GT(*std::ranges::max_element(expected), 0.1f);
  EXPECT_THAT(network.Run("IMG"), testing::Pointwise(testing::FloatNear(1e-5f), expected));
  unsetenv("QUIREN_HOST_DEVICES");
  std::remove(path.c_str());
}

}  // namespace
}  // namespace quiren
