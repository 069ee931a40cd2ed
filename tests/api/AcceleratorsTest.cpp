#include <gmock/gmock.h>

#include <algorithm>

#include "api/DeviceTable.h"
#include "api/Registrations.h"
#include "host/platform/LogRecords.h"
#include "tests/api/SmallModels.h"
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
  std::string_view device;  // its name in a machine's configuration
  int32_t version;
};
void PrintTo(const Accelerator& accelerator, std::ostream* os) { *os << accelerator.name; }

// Returns all targets that can take work from the CPU.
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

// The types in which a caller can have a network computed. Most accelerators support only some.
struct Form {
  const char* name;
  int32_t type;
  bool isRelaxed;  // whether the network may be computed in half precision
};
constexpr Form kForms[] = {{"floats", QUIREN_TENSOR_FLOAT32, false},
                           {"half precision", QUIREN_TENSOR_FLOAT32, true},
                           {"8-bit", QUIREN_TENSOR_QUANT8_ASYMM, false}};

// Returns an image of 8 x 8 pixels with 16 channels. It holds whole numbers from -127 to 127, but
// `least` in place of smaller ones.
std::vector<uint8_t> MakeImage(const Form& form, int least = -127) {
  constexpr int kZeroPoint = 128;  // the byte that stands for 0
  std::vector<float> floats;
  std::vector<uint8_t> bytes;
  for (int i = 0; i < 8 * 8 * 16; ++i) {
    const int number = std::max(i % 255 - 127, least);
    floats.push_back(number);
    bytes.push_back(number + kZeroPoint);
  }
  return form.type == QUIREN_TENSOR_FLOAT32 ? ToValue(floats) : bytes;
}

class AcceleratorsTest : public testing::TestWithParam<Accelerator> {
 protected:
  // Compiles y = relu(x) with numbers in this form. Returns whether the accelerator runs it, and in
  // this case expects the right results. `chosen` names the target that has to run it, or is empty
  // if the compiler may choose.
  static bool Runs(const Form& form, const char* chosen) {
    SCOPED_TRACE(fmt::format("{}, chosen: {}", form.name, chosen));
    const auto describe = [&](bool isInput) -> TestOperand {
      return {form.type, {1, 8, 8, 16}, {}, isInput, /*scale=*/1, /*zeroPoint=*/128};
    };
    TestModel model(QUIREN_RELU, {describe(true)}, std::vector{describe(false)});
    QuirenModel_relaxComputationFloat32toFloat16(&model.model, form.isRelaxed);
    model.Finish();

    // With this variable, the log names the target that runs the model.
    const Variable plan("VYKNN_ADAPTER_SHOW_EXEC_PLAN", "1");
    const Variable targets("VYKNN_ADAPTER_CONFIG_TARGET", chosen);
    host::TakeLogTexts();
    const CompilationPtr compilation = Create(&model.model);
    const bool isCompiled = QuirenCompilation_finish(compilation.get()) == 0;
    const std::vector<std::string> log = host::TakeLogTexts();
    const auto isPlanned = Contains(HasSubstr(fmt::format(" {}\n", GetParam().name)));
    if (!isCompiled || !testing::Matches(isPlanned)(log)) return false;

    EXPECT_THAT(log, Not(Contains(StartsWith("WARNING"))));
    const std::vector<uint8_t> x = MakeImage(form), y = MakeImage(form, /*least=*/0);
    EXPECT_EQ(Infer(Start(compilation), {x}, {x}), Buffers{y});
    return true;
  }
};
INSTANTIATE_TEST_SUITE_P(, AcceleratorsTest, testing::ValuesIn(GetAccelerators()),
                         [](const auto& test) { return std::string(test.param.name); });

// Fails if a new accelerator is missing in one of the places that proprietary/README.md lists.
TEST_P(AcceleratorsTest, TakeWorkFromTheCpu) {
  // Simulate a machine that has only a CPU and this accelerator.
  const auto& [kind, name, device, version] = GetParam();
  const Machine machine(fmt::format(
      R"({{"global": {{"kolvex_present": true, "kolvex_version": 2000000}},
          "devices": {{"NEON": {{}}, "{}": {{"version": {}, "attributes": {{"fpu": {}}}}}}}}})",
      device, version, kind == TargetId::VPU_FPU));
  RegisterAll();
  const auto target = std::ranges::find(GetDeviceTargets(), kind, &DeviceTarget::kind);
  ASSERT_TRUE(target != GetDeviceTargets().end()) << "has no row in api/DeviceTable.cpp";
  EXPECT_TRUE(target->isPresent());

  // Returns in how many of the forms the accelerator runs a network.
  const auto countForms = [](const char* chosen) {
    return std::ranges::count_if(kForms, [=](const Form& form) { return Runs(form, chosen); });
  };
  EXPECT_GT(countForms(/*chosen=*/name), 0) << "it takes none of the forms";
  // The accelerator must also get work if the compiler may choose between it and the CPU. The IMG
  // is an exception: the compiler prefers the CPU to it.
  EXPECT_EQ(countForms(/*chosen=*/"") > 0, kind != TargetId::IMG);
}

}  // namespace
}  // namespace quiren::test
