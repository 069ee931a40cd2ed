#include <gmock/gmock.h>

#include <algorithm>

#include "api/Compilation.h"
#include "api/DeviceTable.h"
#include "api/Registrations.h"
#include "host/platform/LogRecords.h"
#include "tests/api/Surroundings.h"
#include "tests/api/mapping/TestModel.h"

namespace quiren::test {
namespace {

using compiler::TargetId;
using testing::Contains;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

struct Accelerator {
  TargetId::Kind kind;
  const char* name;
  std::string_view device;  // of the configuration
  int32_t version;
};
void PrintTo(const Accelerator& accelerator, std::ostream* os) { *os << accelerator.name; }

// Every target but those that take no work from the CPU.
std::vector<Accelerator> GetAccelerators() {
  constexpr TargetId::Kind kOthers[] = {
      TargetId::UnknownTarget,
      TargetId::QVM,         // runs what remains
      TargetId::KOLVEX_1_0,  // drives other accelerators
      TargetId::KOLVEX_2_0,
      TargetId::EDMA_2_0,  // moves data for the others, and can't be chosen
      TargetId::EDMA_3_0,
      TargetId::NEON,        // is the CPU
      TargetId::TFLITE_CPU,  // is the CPU as well, and has no backend
      TargetId::ZUNA_1_0,    // is in no machine
  };
  std::vector<Accelerator> accelerators = {
#define X(name, value, longName, device, version) {TargetId::name, #name, device, version},
      QUIREN_TARGET_KINDS(X)
#undef X
  };
  std::erase_if(accelerators, [&](const Accelerator& accelerator) {
    return std::ranges::count(kOthers, accelerator.kind) != 0;
  });
  return accelerators;
}

class AcceleratorsTest : public testing::TestWithParam<Accelerator> {};
INSTANTIATE_TEST_SUITE_P(, AcceleratorsTest, testing::ValuesIn(GetAccelerators()),
                         [](const auto& test) { return std::string(test.param.name); });

// Whether the library knows all that it has to of an accelerator: proprietary/README.md lists it.
TEST_P(AcceleratorsTest, TakeWorkFromTheCpu) {
  const auto& [kind, name, device, version] = GetParam();
  host::TakeLogTexts();
  const Machine machine(fmt::format(
      R"({{"global": {{"kolvex_present": true, "kolvex_version": 2000000}},
          "devices": {{"NEON": {{}}, "{}": {{"version": {}, "attributes": {{"fpu": {}}}}}}}}})",
      device, version, kind == TargetId::VPU_FPU));
  RegisterAll();
  const auto target = std::ranges::find(GetDeviceTargets(), kind, &DeviceTarget::kind);
  ASSERT_TRUE(target != GetDeviceTargets().end()) << "has no row in api/DeviceTable.cpp";
  EXPECT_TRUE(target->isPresent());

  const auto makePicture = [&](bool isInput) -> TestOperand {
    // Only the VPU refuses floats.
    const int32_t type = device == "VPU" ? QUIREN_TENSOR_QUANT8_ASYMM : QUIREN_TENSOR_FLOAT32;
    return {type, {1, 8, 8, 16}, {}, isInput, /*scale=*/0.5f};
  };
  TestModel model(QUIREN_RELU, {makePicture(true)}, std::vector{makePicture(false)});
  QuirenModel_relaxComputationFloat32toFloat16(&model.model, true);
  model.Finish();

  const Variable plan("VYKNN_ADAPTER_SHOW_EXEC_PLAN", "1");
  const auto expectToRun = [&](const char* chosen) {
    SCOPED_TRACE(chosen);
    const Variable variable("VYKNN_ADAPTER_CONFIG_TARGET", chosen);
    EXPECT_EQ(Compilation::Create(model.model)->Finish(), 0);
    const std::vector<std::string> log = host::TakeLogTexts();
    EXPECT_THAT(log, Contains(HasSubstr(fmt::format(" {}\n", name))));
    EXPECT_THAT(log, Not(Contains(StartsWith("WARNING"))));
  };
  if (kind != TargetId::IMG) expectToRun("");  // which ranks behind the CPU, and has to be chosen
  expectToRun(name);
}

}  // namespace
}  // namespace quiren::test
