#include <gmock/gmock.h>

#include "tests/support/PluginFolder.h"
#include "tests/support/VpuCommands.h"

namespace quiren::vpu {
namespace {

using test::PlanVpuCommand;
using testing::Each;
using testing::ElementsAre;

auto Named(const std::string& name) {
  return [=](qir::BackendCustomLayer& layer) { layer.opName = name, layer.vendorName = "acme"; };
}

TEST(VpuCustomOperationsTest, ThePluginWritesItsParameters) {
  test::UseTestPlugins();
  const auto command =
      PlanVpuCommand<qir::BackendCustomLayer>("u8a[2,2] f32[2] -> u8a[4] u8a[4]", Named("conv"));
  ASSERT_EQ(command.failure, "");
  EXPECT_EQ(command.record.opType, OpType::CUSTOM_OP);
  EXPECT_EQ(command.record.opVersion, 0x100);
  std::vector<uint32_t> words(64);
  std::memcpy(words.data(), command.record.params, kParameterBytes);
  EXPECT_EQ(words[0], 0x42CE99B1u);
  EXPECT_THAT(std::vector(&words[1], &words[7]), ElementsAre(2, 1, 1, 2, 101040, 104448));
  EXPECT_THAT(std::vector(words.begin() + 7, words.end()), Each(0));
}

TEST(VpuCustomOperationsTest, ThePluginWritesNothingBehindItsParameters) {
  test::UseTestPlugins();
  const auto command = PlanVpuCommand<qir::BackendCustomLayer>("u8a[] -> u8a[4]", Named("full"));
  ASSERT_EQ(command.failure, "");
  EXPECT_EQ(command.record.params[kParameterBytes - 1], 0xAB);
  EXPECT_THAT(command.record.inputIndexes, Each(kUnsetIndex));
}

TEST(VpuCustomOperationsTest, FailuresOfThePluginAreReported) {
  test::UseTestPlugins();
  EXPECT_EQ(PlanVpuCommand<qir::BackendCustomLayer>("u8a[4] -> u8a[4]", Named("conv")).failure,
            "Custom OP KernelSetup callback returned an error.");
  EXPECT_EQ(PlanVpuCommand<qir::BackendCustomLayer>("u8a[4] -> u8a[4]", Named("blur")).failure,
            "unknown custom op (opName: blur, vendorName: acme)");
}

}  // namespace
}  // namespace quiren::vpu
