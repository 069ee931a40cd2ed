#include <fmt/format.h>
#include <gmock/gmock.h>

#include "compiler/CompilerOptions.h"
#include "proprietary/backends/vpu/Hardware.h"
#include "tests/api/Surroundings.h"

namespace quiren::vpu {
namespace {

using compiler::TargetId;
using Sizes = std::vector<uint32_t>;

// The bits of VPUCompiledOptions::flags, as compiled networks store them.
constexpr uint64_t kBankContiguous = 1, kFpu = 2, kDualCore = 16;

// GetHardware() takes the sizes of the DSP's two memory banks from the device configuration or, if
// they aren't there, from its table of platforms.
TEST(VpuHardwareTest, PropertiesComeFromTheConfigurationOrThePlatform) {
  struct Case {
    const char* vpu;       // the DSP's entry in the device configuration
    const char* platform;  // the chip that the caller compiles for
    uint64_t flags;
    Sizes banks;  // in bytes
  };
  for (const Case& c : std::vector<Case>{
           // Without a configuration, the platform decides. An unknown one counts as "default".
           {"{}", "default", kBankContiguous, {101040, 104448}},
           {"{}", "vyk7", kBankContiguous, {119920, 118784}},
           {"{}", "unheard-of", kBankContiguous, {101040, 104448}},

           // The sizes in the configuration win over those of the platform.
           {R"({"attributes": {"memory": {"bank0": 131072, "bank1": 4096}}})",
            "vyk7",
            kBankContiguous,
            {131072, 4096}},

           // If one of them is 0, both come from the platform.
           {R"({"attributes": {"memory": {"bank0": 131072, "bank1": 0}}})",
            "vyk6",
            kBankContiguous,
            {118448, 118784}},

           // Networks can only use two cores if the machine has several.
           {R"({"amount": 2, "attributes": {"dual-core": true}})",
            "default",
            kBankContiguous | kDualCore,
            {101040, 104448}},
           {R"({"amount": 1, "attributes": {"dual-core": true}})",
            "default",
            kBankContiguous,
            {101040, 104448}},
       }) {
    const test::Machine machine(fmt::format(R"({{"devices": {{"VPU": {}}}}})", c.vpu));
    CompilerOptions options;
    options.platform = c.platform;
    const VPUCompiledOptions hardware = GetHardware(options, TargetId::VPU);
    EXPECT_EQ(hardware.flags, c.flags) << c.vpu;
    EXPECT_EQ(hardware.bankFreeSpace, c.banks) << c.vpu;
    EXPECT_EQ(GetHardware(options, TargetId::VPU_FPU).flags, c.flags | kFpu) << c.vpu;
  }

  // A command has room for 256 bytes of parameters, 32 inputs and 32 outputs. The other entries
  // stay 0.
  Sizes limits(16);
  limits[0] = 256, limits[1] = limits[2] = 32;
  EXPECT_EQ(GetHardware(CompilerOptions(), TargetId::VPU).recordLimits, limits);
}

}  // namespace
}  // namespace quiren::vpu
