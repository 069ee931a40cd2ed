// Runs every operation of the NEON driver library with each type that it supports, and compares the
// results with those of the plain kernels.

#include <gmock/gmock.h>

#include <cmath>
#include <random>

#include "tests/host/NeonModel.h"

namespace quiren::neon {
namespace {

using Code = NeonOperationCode;
using DataType = NeonDataType;

// An input of an operation. Its element type depends on its kind and on the type that the case is
// run with. kData and kPositive are inputs of the model, all others are constants. kIntegers are
// parameters such as axes, with given elements. All others get random elements.
struct Input {
  enum Kind { kData, kPositive, kConstant, kFilter, kBias, kIntegers, kScalar } kind;
  std::vector<uint32_t> dims;
  std::vector<double> integers = {};  // the elements of kIntegers
};

Input Data(std::vector<uint32_t> dims) { return {Input::kData, std::move(dims)}; }
Input Positive(std::vector<uint32_t> dims) { return {Input::kPositive, std::move(dims)}; }
Input Constant(std::vector<uint32_t> dims) { return {Input::kConstant, std::move(dims)}; }
Input Filter(std::vector<uint32_t> dims) { return {Input::kFilter, std::move(dims)}; }
Input Bias(uint32_t count) { return {Input::kBias, {count}}; }
Input Integers(std::vector<uint32_t> dims, std::vector<double> values) {
  return {Input::kIntegers, std::move(dims), std::move(values)};
}
const Input kScalar{Input::kScalar, {}};

// The attributes of an operation, made from the struct that belongs to it.
struct Words {
  template <class T>
  Words(const T& value) {
    std::memcpy(bytes.data(), &value, sizeof(T));
  }
  Words() = default;
  std::array<std::byte, 128> bytes = {};
};

// The quantisation of a UInt8 tensor. For Int8, the zero point is 128 lower.
struct Quantisation {
  float scale = 0.1f;
  int32_t zeroPoint = 100;
};
// The quantisation of inputs, except symmetric filters, and of some outputs.
constexpr Quantisation kAsInput = {0.03f, 119};

// An operation, and the types of data that it supports.
struct Case {
  Code code;
  std::string types;  // f Float32, h Float16, u UInt8, s Int8, i Int32, b Boolean
  std::vector<Input> inputs;
  std::vector<uint32_t> output;    // its dimensions
  Words words = {};                // its attributes
  Quantisation quantisation = {};  // of the output
};

const std::vector<uint32_t> kImage = {2, 13, 11, 5}, kWide = {3, 7, 29, 9};

// The attributes of convolutions and pools are these numbers, in this order:
// - padding at the top, at the bottom, on the left and on the right
// - stride along the width and along the height
// - for a convolution, the dilation along the width and along the height, and the number of groups
// - for a pool, the width and height of its window
const Case kCases[] = {
    {Code::CONV_2D,
     "fhus",
     {Data(kImage), Filter({7, 3, 2, 5}), Bias(7)},
     {2, 7, 10, 7},
     NeonConvolutionWords{2, 1, 0, 2, 1, 2, 3, 1},
     {0.5f}},
    // The output has fewer rows, and more columns, than follow from the padding.
    {Code::CONV_2D,
     "fhus",
     {Data(kImage), Filter({7, 1, 3, 5}), Bias(7)},
     {2, 5, 12, 7},
     NeonConvolutionWords{0, 0, 1, 1, 1, 2, 1, 1},
     {0.5f}},
    // XNNPACK gets pairs of columns as one pixel here. The filter ends in the middle of a pair.
    {Code::CONV_2D,
     "fhus",
     {Data({2, 9, 14, 3}), Filter({7, 3, 3, 3}), Bias(7)},
     {2, 9, 8, 7},
     NeonConvolutionWords{1, 1, 2, 1, 2, 1, 1, 1},
     {0.5f}},
    {Code::DEPTHWISE_CONV_2D,
     "fhus",
     {Data(kImage), Filter({1, 3, 3, 15}), Bias(15)},
     {2, 6, 9, 15},
     NeonConvolutionWords{1, 0, 0, 0, 1, 2, 1, 1},
     {0.3f}},
    {Code::GROUPED_CONV_2D,
     "fhus",
     {Data({1, 9, 11, 12}), Filter({9, 3, 3, 4}), Bias(9)},
     {1, 9, 10, 9},
     NeonConvolutionWords{1, 1, 1, 0, 1, 1, 1, 1, 3},
     {0.5f}},
    {Code::TRANSPOSE_CONV_2D,
     "fhus",
     {Data({1, 6, 5, 7}), Filter({5, 3, 4, 7}), Bias(5)},
     {1, 13, 14, 5},
     NeonConvolutionWords{0, 0, 1, 1, 3, 2, 1, 1},
     {0.5f}},
    {Code::FULLY_CONNECTED,
     "fhus",
     {Data({3, 5, 2, 11}), Filter({67, 55}), Bias(67)},
     {6, 67},
     {},
     {0.7f}},
    {Code::AVERAGE_POOL_2D,
     "fus",
     {Data(kImage)},
     {2, 7, 6, 5},
     NeonPoolWords{1, 1, 1, 1, 2, 2, 3, 3}},
    {Code::AVERAGE_POOL_2D,
     "fus",
     {Data({2, 13, 11, 37})},
     {2, 6, 5, 37},
     NeonPoolWords{0, 0, 0, 0, 2, 2, 3, 2}},
    // Without strides, the window is the whole image.
    {Code::AVERAGE_POOL_2D, "fus", {Data({2, 13, 11, 37})}, {2, 1, 1, 37}, NeonPoolWords{}},
    {Code::L2_POOL_2D, "fhus", {Data(kImage)}, {2, 7, 6, 5}, NeonPoolWords{1, 1, 1, 1, 2, 2, 3, 3}},
    {Code::MAX_POOL_2D,
     "fhus",
     {Data({2, 13, 11, 37})},
     {2, 7, 6, 37},
     NeonPoolWords{1, 1, 1, 1, 2, 2, 3, 3}},
    {Code::MAX_POOL_2D,
     "fhus",
     {Data({2, 13, 11, 37})},
     {2, 7, 6, 37},
     NeonPoolWords{0, 0, 0, 0, 2, 2, 1, 1}},
    {Code::MAX_POOL_2D,
     "fhus",
     {Data(kWide)},
     {3, 3, 14, 9},
     NeonPoolWords{0, 0, 0, 0, 2, 2, 2, 3},
     kAsInput},
    {Code::ADD, "fhusi", {Data(kWide), Data({29, 1})}, kWide},
    {Code::SUB, "fhusi", {Data({1, 7, 1, 9}), Data({3, 1, 29, 1})}, kWide},
    {Code::MUL, "fhus", {Data(kWide), Constant({9})}, kWide},
    {Code::MUL, "fhus", {Data(kWide), kScalar}, kWide},
    {Code::DIV, "fhus", {Data(kWide), Positive(kWide)}, kWide, {}, {0.5f}},
    {Code::MAXIMUM, "fhus", {Data(kWide), Data({7, 1, 1})}, kWide},
    {Code::MINIMUM, "fhus", {Data(kWide), Data({9})}, kWide},
    {Code::EQUAL, "fhusib", {Data({7, 3}), Data({3})}, {7, 3}},
    {Code::NOT_EQUAL, "fhusib", {Data({7, 3}), Data({7, 1})}, {7, 3}},
    {Code::GREATER, "fhusib", {Data({7, 3}), Data({7, 3})}, {7, 3}},
    {Code::GREATER_EQUAL, "fhusib", {Data({7, 3}), Data({7, 3})}, {7, 3}},
    {Code::LESS, "fhusib", {Data({7, 3}), Data({7, 3})}, {7, 3}},
    {Code::LESS_EQUAL, "fhusib", {Data({7, 3}), Data({7, 3})}, {7, 3}},
    {Code::LOGICAL_AND, "b", {Data({7, 3}), Data({3})}, {7, 3}},
    {Code::LOGICAL_OR, "b", {Data({7, 3}), Data({3})}, {7, 3}},
    {Code::LOGICAL_NOT, "b", {Data({7, 3})}, {7, 3}},
    {Code::RELU, "fhus", {Data(kWide)}, kWide},
    {Code::RELU1, "fhus", {Data(kWide)}, kWide},
    {Code::RELU6, "fhus", {Data(kWide)}, kWide},
    {Code::LOGISTIC, "fhus", {Data(kWide)}, kWide, {}, {1.0f / 256, 0}},
    {Code::TANH, "fhus", {Data(kWide)}, kWide, {}, {1.0f / 128, 128}},
    {Code::ELU, "fh", {Data(kWide)}, kWide, /*alpha=*/0.7f},
    {Code::HARD_SWISH, "fhus", {Data(kWide)}, kWide},
    {Code::PRELU, "fhus", {Data(kWide), Constant({9})}, kWide},
    {Code::SOFTMAX,
     "fhus",
     {Data({61, 83})},
     {61, 83},
     NeonSoftmaxWords{.beta = 1, .axis = 1},
     {1.0f / 256, 0}},
    {Code::SOFTMAX,
     "fhus",
     {Data({61, 83})},
     {61, 83},
     NeonSoftmaxWords{.beta = 0.5f, .axis = -2},
     {0.01f, 3}},
    {Code::ABS, "fh", {Data(kWide)}, kWide},
    {Code::NEG, "fh", {Data(kWide)}, kWide},
    {Code::SQRT, "fh", {Positive(kWide)}, kWide},
    {Code::RSQRT, "fh", {Positive(kWide)}, kWide},
    {Code::FLOOR, "f", {Data(kWide)}, kWide},
    {Code::REQUANTIZE, "u", {Data(kWide)}, kWide},
    {Code::L2_NORMALIZATION,
     "fus",
     {Data({5, 7, 3}), /*axis*/ Integers({1}, {-1})},
     {5, 7, 3},
     {},
     {0.01f}},
    {Code::NEON_INSTANCE_NORMALIZATION,
     "f",
     {Data(kImage), Data({5}), Data({5})},
     kImage,
     /*epsilon=*/0.01f},
    {Code::MEAN, "fhus", {Data(kImage), /*axes*/ Integers({3}, {-3, 2, 1})}, {2, 5}},
    {Code::ARGMAX, "fhus", {Data(kImage)}, {2, 13, 5}, /*axis=*/2},
    {Code::ARGMIN, "fhus", {Data(kImage)}, {2, 13, 11}, /*axis=*/-1},
    {Code::RESHAPE, "fhus", {Data(kImage)}, {10, 143}},
    {Code::TRANSPOSE,
     "fhus",
     {Data(kImage), /*permutation*/ Integers({4}, {3, 0, 2, 1})},
     {5, 2, 11, 13}},
    {Code::CONCATENATION,
     "fus",
     {Data({2, 3, 5}), Data({2, 1, 5}), Constant({2, 7, 5})},
     {2, 11, 5},
     /*axis=*/-2},
    // Each dimension has a pair of numbers: the padding before and behind its elements.
    {Code::PAD, "fhus", {Data({2, 3, 5}), Integers({3, 2}, {1, 0, 0, 2, 3, 1})}, {3, 5, 9}},
    {Code::PAD_V2, "fhus", {Data({3, 5}), Integers({2, 2}, {1, 0, 0, 2}), kScalar}, {4, 7}},
    {Code::STRIDED_SLICE,
     "fhus",
     {Data({5, 7, 9}), /*begins*/ Integers({3}, {4, 1, -9}), /*steps*/ Integers({3}, {-2, 3, 4})},
     {3, 2, 3}},
    {Code::DEPTH_TO_SPACE, "fhus", {Data({2, 3, 5, 12})}, {2, 6, 10, 3}, /*blockSize=*/2},
    {Code::SPACE_TO_DEPTH, "fhus", {Data({2, 6, 9, 3})}, {2, 2, 3, 27}, /*blockSize=*/3},
    {Code::BATCH_TO_SPACE_ND,
     "fhus",
     {Data({12, 3, 5, 3}), /*block*/ Integers({2}, {2, 3}),
      /*crops*/ Integers({2, 2}, {1, 0, 0, 2})},
     {2, 5, 13, 3}},
    {Code::SPACE_TO_BATCH_ND,
     "fhus",
     {Data({2, 5, 7, 3}), /*block*/ Integers({2}, {3, 2}),
      /*padding*/ Integers({2, 2}, {4, 0, 1, 0})},
     {12, 3, 4, 3}},
    {Code::RESIZE_BILINEAR, "fhus", {Data({2, 7, 5, 13})}, {2, 11, 17, 13}},
    {Code::RESIZE_BILINEAR, "fhus", {Data({2, 7, 5, 13})}, {2, 11, 17, 13}, {}, kAsInput},
    {Code::RESIZE_NEAREST_NEIGHBOR, "fhus", {Data({2, 7, 5, 3})}, {2, 11, 3, 3}},
};

// Returns the type for a letter of Case::types.
DataType TypeOf(char type) {
  switch (type) {
    case 'f':
      return DataType::TENSOR_FLOAT32;
    case 'h':
      return DataType::TENSOR_FLOAT16;
    case 'u':
      return DataType::TENSOR_QUANT8_ASYMM;
    case 's':
      return DataType::TENSOR_QUANT8_ASYMM_SIGNED;
    case 'i':
      return DataType::TENSOR_INT32;
    default:
      return DataType::TENSOR_BOOL8;
  }
}

// Returns the type of a single number that belongs to tensors of this type.
DataType ScalarOf(DataType type) {
  switch (type) {
    case DataType::TENSOR_FLOAT32:
      return DataType::FLOAT32;
    case DataType::TENSOR_FLOAT16:
      return DataType::FLOAT16;
    default:
      return type;
  }
}

bool IsQuantised(DataType type) {
  return type == DataType::TENSOR_QUANT8_ASYMM || type == DataType::TENSOR_QUANT8_ASYMM_SIGNED ||
         type == DataType::TENSOR_QUANT8_SYMM || type == DataType::TENSOR_QUANT8_SYMM_PER_CHANNEL;
}

// A model with one operation and random inputs. `type` is the letter of its data type, `filter` the
// type of its filter.
class OperationTest {
 public:
  OperationTest(const Case& c, char type, DataType filter)
      : case_(c), type_(TypeOf(type)), filter_(filter) {
    std::vector<uint64_t> inputs;
    for (const Input& input : c.inputs) inputs.push_back(Add(input));
    Operand output{OutputType(), c.output};
    Quantise(output, c.quantisation);
    output_ = model_.Output(output);
    model_.Operation(c.code, c.words, inputs, {output_});
  }

  // Returns whether the driver library says that it supports the operation.
  bool IsSupported() {
    NeonOpParams params;
    params.code = case_.code;
    const NeonOperation& operation = model_.operations()[0];
    std::vector<NeonTensorDesc> inputs;
    for (uint32_t i = 0; i < operation.inputCount; ++i) {
      inputs.push_back(model_.tensor(operation.inputs[i]));
    }
    return NeonIsSupport(model_.driver(), operation.inputCount, inputs.data(), 1,
                         &model_.tensor(output_), params) != 0;
  }

  NeonModel& model() { return model_; }

  // Compares the results of the driver library and of the plain kernels. Quantised numbers may
  // differ by 1, and floats by a small error.
  void Run() {
    ASSERT_TRUE(model_.Run());
    const std::vector<double> actual = model_.Result(output_);
    model_.RunPlainly();
    const std::vector<double> expected = model_.Result(output_);
    for (size_t i = 0; i < expected.size(); ++i) {
      const double size = std::max(std::abs(expected[i]), 1.0);
      const double tolerance = IsQuantised(OutputType())           ? 1
                               : type_ == DataType::TENSOR_FLOAT16 ? 2e-3 * size
                                                                   : 1e-5 * size;
      ASSERT_NEAR(actual[i], expected[i], tolerance) << "element " << i;
    }
  }

 private:
  // Adds an input with random elements, unless it has integers, and returns its id.
  uint64_t Add(const Input& input) {
    size_t count = 1;
    for (uint32_t extent : input.dims) count *= extent;
    Operand operand{type_, input.dims, input.integers};
    switch (input.kind) {
      case Input::kIntegers:
        operand.type = DataType::TENSOR_INT32;
        return model_.Constant(operand);
      case Input::kScalar:
        operand.type = ScalarOf(type_);
        break;
      case Input::kFilter:
        operand.type = filter_;
        break;
      case Input::kBias:
        if (IsQuantised(type_)) operand.type = DataType::TENSOR_INT32;
        break;
      default:
        break;
    }
    std::uniform_real_distribution<double> numbers(input.kind == Input::kPositive ? 0.5 : -3, 3);
    std::uniform_int_distribution<int> integers(-128, 127);
    for (size_t i = 0; i < count; ++i) {
      const bool real = operand.type == type_ || input.kind == Input::kScalar;
      double element = real ? numbers(random_) : integers(random_);
      if (type_ == DataType::TENSOR_BOOL8) element = element > 0;
      if (type_ == DataType::TENSOR_INT32) element = std::round(element);
      operand.elements.push_back(element);
    }
    if (operand.type != DataType::TENSOR_INT32) Quantise(operand, kAsInput);
    if (operand.type == DataType::TENSOR_QUANT8_SYMM_PER_CHANNEL) {
      operand.channelDim = case_.code == Code::DEPTHWISE_CONV_2D ? 3 : 0;
      operand.scale = 0;
      for (uint32_t i = 0; i < input.dims[operand.channelDim]; ++i) {
        operand.scales.push_back(0.01f + 0.003f * static_cast<float>(i % 7));
      }
    }
    const bool constant = input.kind != Input::kData && input.kind != Input::kPositive;
    return constant ? model_.Constant(operand) : model_.Input(operand);
  }

  // Sets the quantisation of an operand, and quantises its elements. Those of symmetric types are
  // integers already.
  void Quantise(Operand& operand, const Quantisation& quantisation) {
    const auto& [scale, zeroPoint] = quantisation;
    if (!IsQuantised(operand.type)) return;
    const bool isSigned = operand.type != DataType::TENSOR_QUANT8_ASYMM;
    operand.scale = scale;
    operand.zeroPoint = isSigned ? zeroPoint - 128 : zeroPoint;
    const bool symmetric = operand.type != DataType::TENSOR_QUANT8_ASYMM_SIGNED && isSigned;
    if (symmetric) operand.zeroPoint = 0;
    for (double& element : operand.elements) {
      if (!symmetric) element = std::round(element / scale) + operand.zeroPoint;
      element = std::clamp(element, isSigned ? -128.0 : 0.0, isSigned ? 127.0 : 255.0);
    }
  }

  DataType OutputType() const {
    switch (case_.code) {
      case Code::ARGMAX:
      case Code::ARGMIN:
        return DataType::TENSOR_INT32;
      case Code::EQUAL:
      case Code::NOT_EQUAL:
      case Code::GREATER:
      case Code::GREATER_EQUAL:
      case Code::LESS:
      case Code::LESS_EQUAL:
        return DataType::TENSOR_BOOL8;
      default:
        return type_;
    }
  }

  const Case& case_;
  DataType type_, filter_;
  std::mt19937 random_{7};
  NeonModel model_;
  uint64_t output_ = 0;
};

// Returns a text for messages, such as "CONV_2D of f".
std::string Describe(const Case& c, char type) {
  return std::string(FindNeonOperation(c.code)->name) + " of " + type;
}

// Runs each case with each type that it supports. The driver library computes some operations
// with XNNPACK. Its results must agree with those of the plain kernels.
TEST(NeonOperations, DriverAgreesWithPlainKernels) {
  for (const Case& c : kCases) {
    for (char type : c.types) {
      SCOPED_TRACE(Describe(c, type));
      const bool hasFilter = c.inputs.size() > 1 && c.inputs[1].kind == Input::kFilter;
      OperationTest(c, type, TypeOf(type)).Run();

      // The filter of a quantised operation can also have a symmetric type, with one scale or
      // with a scale for each channel.
      if (!hasFilter || !IsQuantised(TypeOf(type))) continue;
      OperationTest(c, type, DataType::TENSOR_QUANT8_SYMM).Run();
      OperationTest(c, type, DataType::TENSOR_QUANT8_SYMM_PER_CHANNEL).Run();
    }
  }
}

// The driver library must refuse a damaged record or compute something, but never crash. Changes up
// to three values in the records of each case, 60 times.
TEST(NeonOperations, DriverSurvivesDamagedRecords) {
  std::mt19937 random(11);
  int runs = 0;  // models that were computed in spite of the damage
  for (const Case& c : kCases) {
    for (int i = 0; i < 60; ++i) {
      const char type = c.types[random() % c.types.size()];
      OperationTest test(c, type, TypeOf(type));
      for (int changes = 0; changes < 3; ++changes) test.model().Damage(random);
      runs += test.model().Run();
    }
  }
  EXPECT_GT(runs, 100) << "nearly all models were refused, so the kernels were hardly tested";
}

TEST(NeonOperations, DriverSupportsExactlyTheTypesOfEachCase) {
  for (const Case& c : kCases) {
    for (char type : {'f', 'h', 'u', 's', 'i', 'b'}) {
      EXPECT_EQ(OperationTest(c, type, TypeOf(type)).IsSupported(),
                c.types.find(type) != std::string::npos)
          << Describe(c, type);
    }
  }
}

}  // namespace
}  // namespace quiren::neon
