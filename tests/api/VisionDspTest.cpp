#include "api/ModelTypes.h"
#include "api/Registrations.h"
#include "tests/api/SmallModels.h"
#include "tests/api/Surroundings.h"
#include "tests/api/mapping/TestModel.h"

// Tests operations that the vision DSP supports, but not the CPU.

namespace quiren::test {
namespace {

using Bytes = std::vector<uint8_t>;

// Returns a quantised 8-bit tensor with a scale of 0.5: its byte 6 stands for 3.
TestOperand Image(Dimensions extents, bool isInput = false) {
  return {QUIREN_TENSOR_QUANT8_ASYMM, std::move(extents), {}, isInput, 0.5f};
}

// Returns the corners of boxes, in steps of 0.125 pixels.
TestOperand Corners(Dimensions extents, const std::vector<uint16_t>& values = {}) {
  return {QUIREN_TENSOR_QUANT16_ASYMM, std::move(extents), ToValue(values), false, 0.125f};
}

// An operation whose first operand is an 8-bit tensor. That is the only input of the network.
// `input` and `expected` are the bytes of this tensor and of the results.
struct Case {
  int32_t operation;
  std::vector<TestOperand> operands, results;
  Bytes input;
  Buffers expected;
};

std::vector<Case> MakeCases() {
  const TestOperand x = Image({2, 3}, /*isInput=*/true);
  const Bytes input = {1, 5, 3,  //
                       4, 2, 6};
  return {
      {QUIREN_GATHER,
       {x, /*axis=*/I(1), /*indexes=*/Ints({2, 0})},
       {Image({2, 2})},
       input,
       {{3, 1, 6, 4}}},
      {QUIREN_TILE,
       {x, /*multiples=*/Ints({1, 2})},
       {Image({2, 6})},
       input,
       {{1, 5, 3, 1, 5, 3, 4, 2, 6, 4, 2, 6}}},
      // The two largest elements of each row, and their indexes.
      {QUIREN_TOPK_V2,
       {x, /*k=*/I(2)},
       {Image({2, 2}), {QUIREN_TENSOR_INT32, {2, 2}}},
       input,
       {{5, 3, 6, 4}, ToValue<int32_t>({1, 2, 2, 0})}},
      {QUIREN_REDUCE_MIN,
       {x, /*axes=*/Ints({0}), /*keepDims=*/B(false)},
       {Image({3})},
       input,
       {{1, 2, 3}}},
      // The result is a single sample, in the middle between four pixels. So it is their mean.
      {QUIREN_ROI_ALIGN,
       {Image({1, 2, 2, 1}, /*isInput=*/true), Corners({1, 4}, {0, 0, 8, 8}),
        /*batchIndexes=*/Ints({0}), /*height=*/I(1), /*width=*/I(1), /*heightRatio=*/F(1),
        /*widthRatio=*/F(1), /*samplesH=*/I(1), /*samplesW=*/I(1), /*nchw=*/B(false)},
       {Image({1, 1, 1, 1})},
       {10, 20, 30, 40},
       {{25}}},
      // Each box has a score and four coordinates for class 0, the background, which doesn't count,
      // and then for class 1. The last box lies in the second one, which has a higher score. So it
      // is left out. Of the other two, that with the higher score comes first.
      {QUIREN_BOX_WITH_NMS_LIMIT,
       {Image({3, 2}, /*isInput=*/true), Corners({3, 8}, {0, 0, 0, 0, 200, 200, 280, 280,  //
                                                          0, 0, 0, 0, 0,   0,   80,  80,   //
                                                          0, 0, 0, 0, 0,   0,   80,  72}),
        /*batchIndexes=*/Ints({0, 0, 0}), /*scoreThreshold=*/F(1), /*maxDetections=*/I(-1),
        /*kernel=*/I(0), /*iouThreshold=*/F(0.5f), /*sigma=*/F(1), /*nmsScoreThreshold=*/F(1)},
       {Image({2}), Corners({2, 4}), {QUIREN_TENSOR_INT32, {2}}, {QUIREN_TENSOR_INT32, {2}}},
       {0, 6, 0, 8, 0, 7},
       {{8, 6},
        ToValue<uint16_t>({0, 0, 80, 80, 200, 200, 280, 280}),
        ToValue<int32_t>({1, 1}),
        ToValue<int32_t>({0, 0})}},
      // Two boxes are found, but the results only have room for one: that with the higher score.
      {QUIREN_BOX_WITH_NMS_LIMIT,
       {Image({2, 2}, /*isInput=*/true),
        Corners({2, 8}, {0, 0, 0, 0, 200, 200, 280, 280,  //
                         0, 0, 0, 0, 0, 0, 80, 80}),
        /*batchIndexes=*/Ints({0, 0}), /*scoreThreshold=*/F(1), /*maxDetections=*/I(-1),
        /*kernel=*/I(0), /*iouThreshold=*/F(0.5f), /*sigma=*/F(1), /*nmsScoreThreshold=*/F(1)},
       {Image({1}), Corners({1, 4}), {QUIREN_TENSOR_INT32, {1}}, {QUIREN_TENSOR_INT32, {1}}},
       {0, 6, 0, 8},
       {{8}, ToValue<uint16_t>({0, 0, 80, 80}), ToValue<int32_t>({1}), ToValue<int32_t>({0})}},
  };
}

// Each operation must be unsupported on a machine that only has a CPU, and run with a DSP.
TEST(VisionDsp, RunsWhatTheCpuRefuses) {
  for (const Case& c : MakeCases()) {
    SCOPED_TRACE(GetOperationName(c.operation));
    TestModel model(c.operation, c.operands, c.results);
    model.Finish();
    const auto isSupported = [&] {
      bool answer = false;
      EXPECT_EQ(QuirenModel_getSupportedOperations(&model.model, &answer, 1), 0);
      return answer;
    };
    {
      const Machine machine(R"({"devices": {"NEON": {}}})");
      RegisterAll();
      EXPECT_FALSE(isSupported());
    }
    const Machine machine(R"({"devices": {"NEON": {}, "VPU": {"version": 2000000}}})");
    RegisterAll();
    EXPECT_TRUE(isSupported());
    const CompilationPtr compilation = Create(&model.model);
    ASSERT_EQ(QuirenCompilation_finish(compilation.get()), 0);
    // Infer only takes the sizes of its outputs from its last argument, not the bytes.
    EXPECT_EQ(Infer(Start(compilation), {c.input}, c.expected), c.expected);
  }
}

// Converts 8-bit numbers to floats and back. The DSP has no floats, so it can't run the two
// operations one by one. The compiler has to merge them, at every level of optimisation.
TEST(VisionDsp, CompilesWhatItPromisesAtEveryLevel) {
  const Machine machine(R"({"devices": {"VPU": {"version": 2000000}}})");
  RegisterAll();
  TestModel model(QUIREN_DEQUANTIZE, {Image({4}, /*isInput=*/true)},
                  std::vector<TestOperand>{{QUIREN_TENSOR_FLOAT32, {4}}});
  const TestOperand result = {
      QUIREN_TENSOR_QUANT8_ASYMM, {4}, /*value=*/{}, /*isInput=*/false, /*scale=*/1};
  const uint32_t floats = 1, bytes = model.Add(result);
  QuirenModel_addOperation(&model.model, QUIREN_QUANTIZE, 1, &floats, 1, &bytes);
  const uint32_t input = 0;
  QuirenModel_identifyInputsAndOutputs(&model.model, 1, &input, 1, &bytes);
  ASSERT_EQ(QuirenModel_finish(&model.model), 0);
  bool supported[2] = {};
  EXPECT_EQ(QuirenModel_getSupportedOperations(&model.model, supported, 2), 0);
  EXPECT_TRUE(supported[0] && supported[1]);

  // The input has a scale of 0.5, and the result a scale of 1. So the bytes are halved.
  for (const char* level : {"--opt=0", "--opt=1", "--opt=2", "--opt=3"}) {
    const CompilationPtr compilation = Create(&model.model);
    QuirenCompilation_setOptimizationString(compilation.get(), level);
    ASSERT_EQ(QuirenCompilation_finish(compilation.get()), 0) << level;
    EXPECT_EQ(Infer(Start(compilation), {{0, 2, 4, 254}}, {Bytes(4)}), (Buffers{{0, 1, 2, 127}}));
  }
}

}  // namespace
}  // namespace quiren::test
