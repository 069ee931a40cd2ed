#include <gmock/gmock.h>

#include "tests/support/PluginFolder.h"
#include "tests/support/VpuCommands.h"

namespace quiren::vpu {
namespace {

using test::PlanVpuCommand;
using testing::Each;
using testing::ElementsAre;

// Returns a function that sets which operation of a plug-in a layer stands for. UseTestPlugins()
// provides plug-ins for "conv" and "full".
auto SetOperationName(const std::string& name) {
  return [=](qir::BackendCustomLayer& layer) { layer.opName = name, layer.vendorName = "acme"; };
}

TEST(VpuCustomOperationsTest, ThePluginWritesItsParameters) {
  test::UseTestPlugins();
  const auto command = PlanVpuCommand<qir::BackendCustomLayer>("u8a[2,2] f32[2] -> u8a[4] u8a[4]",
                                                               SetOperationName("conv"));
  ASSERT_EQ(command.failure, "");
  EXPECT_EQ(command.record.opType, OpType::CUSTOM_OP);
  EXPECT_EQ(command.record.opVersion, 0x100);  // 1.0

  std::vector<uint32_t> words(kParameterBytes / sizeof(uint32_t));
  std::memcpy(words.data(), command.record.params, kParameterBytes);
  EXPECT_EQ(words[0], 0x42CE99B1u);  // the hash of "convacme", by which the DSP finds the operation

  // The plug-in stores the arguments that it gets as its parameters: the number of inputs and of
  // outputs (only the first output counts), whether the memory banks are contiguous, their number,
  // and their sizes.
  EXPECT_THAT(std::vector(&words[1], &words[7]), ElementsAre(2, 1, 1, 2, 101040, 104448));
  // "conv" has 24 bytes of parameters. What the plug-in writes behind them is dropped.
  EXPECT_THAT(std::vector(words.begin() + 7, words.end()), Each(0));
}

// The parameters of "full" fill the record. The plug-in sets their last byte to 0xAB, and wrongly
// writes 200 bytes more. These must not reach the next field of the record, `inputIndexes`.
TEST(VpuCustomOperationsTest, ThePluginWritesNothingBehindItsParameters) {
  test::UseTestPlugins();
  const auto command =
      PlanVpuCommand<qir::BackendCustomLayer>("u8a[] -> u8a[4]", SetOperationName("full"));
  ASSERT_EQ(command.failure, "");
  EXPECT_EQ(command.record.params[kParameterBytes - 1], 0xAB);
  EXPECT_THAT(command.record.inputIndexes, Each(kUnsetIndex));
}

TEST(VpuCustomOperationsTest, FailuresOfThePluginAreReported) {
  test::UseTestPlugins();
  // The plug-in returns an error for an input with a single dimension.
  EXPECT_EQ(
      PlanVpuCommand<qir::BackendCustomLayer>("u8a[4] -> u8a[4]", SetOperationName("conv")).failure,
      "Custom OP KernelSetup callback returned an error.");
  // No plug-in has this operation.
  EXPECT_EQ(
      PlanVpuCommand<qir::BackendCustomLayer>("u8a[4] -> u8a[4]", SetOperationName("blur")).failure,
      "unknown custom op (opName: blur, vendorName: acme)");
}

}  // namespace
}  // namespace quiren::vpu
