#include <fmt/format.h>
#include <gmock/gmock.h>

#include "compiler/CompilerOptions.h"
#include "proprietary/backends/vpu/Hardware.h"
#include "tests/api/Surroundings.h"

namespace quiren::vpu {
namespace {

using compiler::TargetId;
using Sizes = std::vector<uint32_t>;

TEST(VpuHardwareTest, PropertiesComeFromTheConfigurationOrThePlatform) {
  struct Case {
    const char* vpu;
    const char* platform;
    uint64_t flags;
    Sizes banks;
  };
  for (const Case& c : std::vector<Case>{
           {"{}", "default", 1, {101040, 104448}},
           {"{}", "vyk7", 1, {119920, 118784}},
           {"{}", "unheard-of", 1, {101040, 104448}},
           {R"({"attributes": {"memory": {"bank0": 131072, "bank1": 4096}}})",
            "vyk7",
            1,
            {131072, 4096}},
           {R"({"attributes": {"memory": {"bank0": 131072, "bank1": 0}}})",
            "vyk6",
            1,
            {118448, 118784}},
           {R"({"amount": 2, "attributes": {"dual-core": true}})", "default", 17, {101040, 104448}},
           {R"({"amount": 1, "attributes": {"dual-core": true}})", "default", 1, {101040, 104448}},
       }) {
    const test::Machine machine(fmt::format(R"({{"devices": {{"VPU": {}}}}})", c.vpu));
    CompilerOptions options;
    options.platform = c.platform;
    const VPUCompiledOptions hardware = GetHardware(options, TargetId::VPU);
    EXPECT_EQ(hardware.flags, c.flags) << c.vpu;
    EXPECT_EQ(hardware.bankFreeSpace, c.banks) << c.vpu;
    EXPECT_EQ(GetHardware(options, TargetId::VPU_FPU).flags, c.flags | 2) << c.vpu;
  }
  Sizes limits(16);
  limits[0] = 256, limits[1] = limits[2] = 32;
  EXPECT_EQ(GetHardware(CompilerOptions(), TargetId::VPU).recordLimits, limits);
}

}  // namespace
}  // namespace quiren::vpu
