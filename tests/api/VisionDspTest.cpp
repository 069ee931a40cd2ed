#include <gmock/gmock.h>

#include "api/Registrations.h"
#include "tests/api/SmallModels.h"
#include "tests/api/Surroundings.h"

// Operations that the CPU refuses, and the vision DSP takes.

namespace quiren::test {
namespace {

struct Operand {
  int32_t type;
  std::vector<uint32_t> extents;
  std::vector<float> values;  // none: computed, or given to each execution
  float scale = 0;
};

template <typename T>
std::vector<uint8_t> Store(const std::vector<float>& values) {
  const std::vector<T> stored(values.begin(), values.end());
  const auto* bytes = reinterpret_cast<const uint8_t*>(stored.data());
  return {bytes, bytes + stored.size() * sizeof(T)};
}

std::vector<uint8_t> Store(const Operand& operand) {
  switch (operand.type) {
    case QUIREN_BOOL:
    case QUIREN_TENSOR_QUANT8_ASYMM:
      return Store<uint8_t>(operand.values);
    case QUIREN_TENSOR_QUANT16_ASYMM:
      return Store<uint16_t>(operand.values);
    case QUIREN_FLOAT32:
      return Store<float>(operand.values);
    default:
      return Store<int32_t>(operand.values);
  }
}

// A model of one operation on a tensor of bytes.
struct Case {
  const char* name;
  int32_t code;
  Operand input;
  std::vector<Operand> others, results;
};

Operand Bytes(std::vector<uint32_t> extents, std::vector<float> values) {
  return {QUIREN_TENSOR_QUANT8_ASYMM, std::move(extents), std::move(values), 0.5f};
}
// In eighths of a pixel
Operand Corners(std::vector<uint32_t> extents, std::vector<float> values) {
  return {QUIREN_TENSOR_QUANT16_ASYMM, std::move(extents), std::move(values), 0.125f};
}
Operand Ints(std::vector<float> values) {
  return {QUIREN_TENSOR_INT32, {static_cast<uint32_t>(values.size())}, values};
}
Operand Int(float value) { return {QUIREN_INT32, {}, {value}}; }

std::vector<Case> MakeCases() {
  const Operand input = Bytes({2, 3}, {1, 5, 3, 4, 2, 6});
  const Operand ratio = {QUIREN_FLOAT32, {}, {1}}, half = {QUIREN_FLOAT32, {}, {0.5f}},
                no = {QUIREN_BOOL, {}, {0}};
  return {
      {"SLICE", QUIREN_SLICE, input, {Ints({0, 1}), Ints({2, 2})}, {Bytes({2, 2}, {5, 3, 2, 6})}},
      {"GATHER", QUIREN_GATHER, input, {Int(1), Ints({2, 0})}, {Bytes({2, 2}, {3, 1, 6, 4})}},
      {"TILE",
       QUIREN_TILE,
       input,
       {Ints({1, 2})},
       {Bytes({2, 6}, {1, 5, 3, 1, 5, 3, 4, 2, 6, 4, 2, 6})}},
      {"TOPK_V2",
       QUIREN_TOPK_V2,
       input,
       {Int(2)},
       {Bytes({2, 2}, {5, 3, 6, 4}), {QUIREN_TENSOR_INT32, {2, 2}, {1, 2, 2, 0}}}},
      {"REDUCE_MAX", QUIREN_REDUCE_MAX, input, {Ints({0}), no}, {Bytes({3}, {4, 5, 6})}},
      // One sample, half a pixel from each of four
      {"ROI_ALIGN",
       QUIREN_ROI_ALIGN,
       Bytes({1, 2, 2, 1}, {10, 20, 30, 40}),
       {Corners({1, 4}, {0, 0, 8, 8}), Ints({0}), Int(1), Int(1), ratio, ratio, Int(1), Int(1), no},
       {Bytes({1, 1, 1, 1}, {25})}},
      // The last box lies in the second one.
      {"BOX_WITH_NMS_LIMIT",
       QUIREN_BOX_WITH_NMS_LIMIT,
       Bytes({3, 2}, {0, 6, 0, 8, 0, 7}),
       {Corners({3, 8}, {0, 0, 0, 0, 200, 200, 280, 280,  //
                         0, 0, 0, 0, 0,   0,   80,  80,   //
                         0, 0, 0, 0, 0,   0,   80,  72}),
        Ints({0, 0, 0}), ratio, Int(-1), Int(0), half, ratio, ratio},
       {Bytes({2}, {8, 6}), Corners({2, 4}, {0, 0, 80, 80, 200, 200, 280, 280}), Ints({1, 1}),
        Ints({0, 0})}},
  };
}

// The constants must outlive the model.
struct OneOperationModel {
  explicit OneOperationModel(const Case& test) {
    QuirenModel* created = nullptr;
    QuirenModel_create(&created);
    model.reset(created);
    std::vector<uint32_t> inputs = {Add(test.input)}, results;
    constants.reserve(test.others.size());
    for (const Operand& operand : test.others) {
      inputs.push_back(Add(operand));
      const auto& bytes = constants.emplace_back(Store(operand));
      EXPECT_EQ(QuirenModel_setOperandValue(created, inputs.back(), bytes.data(), bytes.size()), 0);
    }
    for (const Operand& operand : test.results) results.push_back(Add(operand));
    EXPECT_EQ(QuirenModel_addOperation(created, test.code, inputs.size(), inputs.data(),
                                       results.size(), results.data()),
              0);
    EXPECT_EQ(QuirenModel_identifyInputsAndOutputs(created, 1, inputs.data(), results.size(),
                                                   results.data()),
              0);
    EXPECT_EQ(QuirenModel_finish(created), 0);
  }

  bool IsSupported() const {
    bool isSupported = false;
    EXPECT_EQ(QuirenModel_getSupportedOperations(model.get(), &isSupported, 1), 0);
    return isSupported;
  }

  uint32_t Add(const Operand& operand) {
    const QuirenOperandType type = {operand.type, static_cast<uint32_t>(operand.extents.size()),
                                    operand.extents.data(), operand.scale, 0};
    EXPECT_EQ(QuirenModel_addOperand(model.get(), &type), 0);
    return count++;
  }

  std::vector<std::vector<uint8_t>> constants;
  ModelPtr model;
  uint32_t count = 0;
};

TEST(VisionDsp, RunsWhatTheCpuRefuses) {
  for (const Case& test : MakeCases()) {
    SCOPED_TRACE(test.name);
    const OneOperationModel model(test);
    {
      const Machine machine(R"({"devices": {"NEON": {}}})");
      RegisterAll();
      EXPECT_FALSE(model.IsSupported());
    }
    const Machine machine(R"({"devices": {"NEON": {}, "VPU": {"version": 2000000}}})");
    RegisterAll();
    EXPECT_TRUE(model.IsSupported());
    const CompilationPtr compilation = Create(model.model);
    ASSERT_EQ(QuirenCompilation_finish(compilation.get()), 0);
    const ExecutionPtr execution = Start(compilation);
    const std::vector<uint8_t> input = Store(test.input);
    EXPECT_EQ(QuirenExecution_setInput(execution.get(), 0, nullptr, input.data(), input.size()), 0);
    std::vector<std::vector<uint8_t>> results, expected;
    for (const Operand& result : test.results) expected.push_back(Store(result));
    for (const auto& bytes : expected) results.emplace_back(bytes.size());
    for (size_t i = 0; i < results.size(); ++i) {
      EXPECT_EQ(QuirenExecution_setOutput(execution.get(), i, nullptr, results[i].data(),
                                          results[i].size()),
                0);
    }
    EXPECT_EQ(QuirenExecution_compute(execution.get()), 0);
    EXPECT_EQ(results, expected);
  }
}

}  // namespace
}  // namespace quiren::test
