#include <gmock/gmock.h>

#include "compiler/CompilerOptions.h"
#include "compiler/TargetPriority.h"

namespace quiren {
namespace {

using compiler::TargetId;

// Returns the compiler's options for these command-line arguments.
CompilerOptions Parse(std::vector<std::string> arguments) {
  arguments.insert(arguments.begin(), "program");
  return CompilerOptions(*GlobalOptions().Parse(arguments));
}

TEST(CompilerOptions, ReadsTheOptimizationLevel) {
  EXPECT_EQ(Parse({}).optimizationLevel, 2);  // the default
  EXPECT_EQ(Parse({"--opt=1"}).optimizationLevel, 1);
  EXPECT_EQ(Parse({"--opt=7"}).optimizationLevel, 3);  // the highest level

  // Optimising for bandwidth sets the highest level, whatever "--opt" says.
  const CompilerOptions bandwidth = Parse({"--opt=1", "--opt-bw"});
  EXPECT_EQ(bandwidth.optimizationLevel, 3);
  EXPECT_TRUE(bandwidth.optimizeForBandwidth);
}

TEST(CompilerOptions, MemorySizesAreInBytesAndStayInRange) {
  EXPECT_EQ(Parse({}).l1Size, 0u);
  EXPECT_EQ(Parse({"--l1-size-kb", "512"}).l1Size, 512u * 1024);

  // 4194304 KB are 4 GiB, one byte more than fits into 32 bits. The result is the highest number of
  // whole kilobytes that fits.
  EXPECT_EQ(Parse({"--l2-size-kb=4194304"}).l2Size, 0xFFFFFC00u) << "4 GiB would wrap to 0";
}

TEST(CompilerOptions, ReadsFlagsAndZunaSettings) {
  const CompilerOptions options =
      Parse({"--relax-fp32", "--num-zuna=2", "--zuna-bw=7", "--intval-coloring-coverage=0.5"});
  EXPECT_TRUE(options.RelaxFp32ViaBridging());
  EXPECT_EQ(options.zunaCores, 2);
  EXPECT_EQ(options.zunaBandwidth, 7u);
  EXPECT_EQ(options.zunaFrequency, 960u);  // isn't given, so this is the default
  EXPECT_EQ(options.intervalColoringCoverage, 0.5f);

  // Half precision needs conversions at inputs and outputs, which the second option forbids.
  EXPECT_FALSE(Parse({"--relax-fp32", "--disable-graph-bridging"}).RelaxFp32ViaBridging());
}

// The bridging device is the target that converts tensors for the others. Only targets with a
// priority can do that. The QVM always has priority 0.
TEST(CompilerOptions, TheBridgingDeviceIsTheEnabledTargetOfHighestPriority) {
  compiler::RegisterTargetPriority(TargetId::EDMA_3_0, /*priority=*/20);
  compiler::RegisterTargetPriority(TargetId::EDMA_2_0, /*priority=*/10);

  CompilerOptions options;
  EXPECT_EQ(options.GetBridgingDevice(), TargetId::QVM) << "even when it isn't enabled";
  options.targets = {TargetId::GPU, TargetId::EDMA_2_0};
  EXPECT_EQ(options.GetBridgingDevice(), TargetId::EDMA_2_0);
  options.targets = {TargetId::EDMA_3_0, TargetId::EDMA_2_0, TargetId::QVM};
  EXPECT_EQ(options.GetBridgingDevice(), TargetId::EDMA_3_0);
}

}  // namespace
}  // namespace quiren
