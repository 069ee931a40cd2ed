#include "host/neon/Operations.h"

#include <fmt/core.h>

#include <cmath>
#include <cstring>

namespace quiren::neon {

using kernels::Attributes;
using kernels::Graph;
using kernels::Op;
using kernels::Tensor;
using kernels::Type;

namespace {

// A set of data types, one bit each.
using Types = uint32_t;

constexpr Types TypesOf(NeonDataType type) {
  return type <= NeonDataType::TENSOR_QUANT8_ASYMM_SIGNED ? Types{1} << static_cast<uint32_t>(type)
                                                          : 0;
}

// A constant without dimensions has a code of its own, but is a tensor like any other.
constexpr NeonDataType AsTensor(NeonDataType type) {
  switch (type) {
    case NeonDataType::FLOAT32:
      return NeonDataType::TENSOR_FLOAT32;
    case NeonDataType::FLOAT16:
      return NeonDataType::TENSOR_FLOAT16;
    case NeonDataType::INT32:
      return NeonDataType::TENSOR_INT32;
    case NeonDataType::BOOL:
      return NeonDataType::TENSOR_BOOL8;
    default:
      return type;
  }
}

// What the kernels call it. Records of other types are never computed with.
Type KernelType(NeonDataType type) {
  switch (AsTensor(type)) {
    case NeonDataType::TENSOR_FLOAT16:
      return Type::kFloat16;
    case NeonDataType::TENSOR_INT32:
      return Type::kInt32;
    case NeonDataType::TENSOR_BOOL8:
      return Type::kBool;
    case NeonDataType::TENSOR_QUANT16_SYMM:
      return Type::kInt16;
    case NeonDataType::TENSOR_QUANT8_ASYMM:
      return Type::kUInt8;
    case NeonDataType::TENSOR_QUANT8_ASYMM_SIGNED:
    case NeonDataType::TENSOR_QUANT8_SYMM:
    case NeonDataType::TENSOR_QUANT8_SYMM_PER_CHANNEL:
      return Type::kInt8;
    default:
      return Type::kFloat32;
  }
}

// The two count alike.
static_assert(
    static_cast<uint32_t>(Graph::Role::kInput) == static_cast<uint32_t>(NeonLifetime::INPUT) &&
    static_cast<uint32_t>(Graph::Role::kOutput) == static_cast<uint32_t>(NeonLifetime::OUTPUT) &&
    static_cast<uint32_t>(Graph::Role::kConstant) == static_cast<uint32_t>(NeonLifetime::CONSTANT));

constexpr Types kFloat32 = TypesOf(NeonDataType::TENSOR_FLOAT32);
constexpr Types kFloats = kFloat32 | TypesOf(NeonDataType::TENSOR_FLOAT16);
constexpr Types kUInt8 = TypesOf(NeonDataType::TENSOR_QUANT8_ASYMM);
constexpr Types kQuantised = kUInt8 | TypesOf(NeonDataType::TENSOR_QUANT8_ASYMM_SIGNED);
constexpr Types kInt32 = TypesOf(NeonDataType::TENSOR_INT32);
constexpr Types kInt16 = TypesOf(NeonDataType::TENSOR_QUANT16_SYMM);
constexpr Types kBoolean = TypesOf(NeonDataType::TENSOR_BOOL8);
constexpr Types kData = kFloats | kQuantised;
constexpr Types kSymmetric = TypesOf(NeonDataType::TENSOR_QUANT8_SYMM) |
                             TypesOf(NeonDataType::TENSOR_QUANT8_SYMM_PER_CHANNEL);
constexpr Types kSameAsInput = 0;

}  // namespace

// What an operation record says besides its data: parameter words and the values of constant
// operands.
class Parameters {
 public:
  Parameters(const GraphReader& reader, const NeonOperation& operation)
      : reader_(reader), operation_(operation) {}

  template <class T = int32_t>
  T Words() const {
    return operation_.Get<T>();
  }
  const Tensor& Operand(size_t i) const {
    return reader_.graph_.values[*reader_.Find(operation_.inputs[i])].tensor;
  }
  // The numbers in an Int32 operand. One that isn't constant has none.
  std::vector<int32_t> Integers(size_t i) const {
    const Tensor& operand = Operand(i);
    if (operand.type != Type::kInt32 || operand.data == nullptr) return {};
    return {operand.As<int32_t>(), operand.As<int32_t>() + operand.Count()};
  }

 private:
  const GraphReader& reader_;
  const NeonOperation& operation_;
};

namespace {

// Each fills the attributes of its operations; false when the record makes no sense.
using Reader = bool (*)(const Parameters&, Attributes&);

bool Nothing(const Parameters&, Attributes&) { return true; }

kernels::Size SizeOf(uint32_t width, uint32_t height) {
  return {static_cast<int32_t>(width), static_cast<int32_t>(height)};
}

template <class Words>
void Window(const Words& words, Attributes& attributes) {
  attributes.padding = {
      static_cast<int32_t>(words.paddingTop), static_cast<int32_t>(words.paddingBottom),
      static_cast<int32_t>(words.paddingLeft), static_cast<int32_t>(words.paddingRight)};
  attributes.stride = SizeOf(words.strideWidth, words.strideHeight);
}

bool Convolution(const Parameters& parameters, Attributes& attributes) {
  const auto words = parameters.Words<NeonConvolutionWords>();
  Window(words, attributes);
  attributes.dilation = SizeOf(words.dilationWidth, words.dilationHeight);
  return true;
}

bool GroupedConvolution(const Parameters& parameters, Attributes& attributes) {
  attributes.groups = static_cast<int32_t>(parameters.Words<NeonConvolutionWords>().groups);
  return Convolution(parameters, attributes);
}

bool Pool(const Parameters& parameters, Attributes& attributes) {
  const auto words = parameters.Words<NeonPoolWords>();
  Window(words, attributes);
  attributes.window = SizeOf(words.windowWidth, words.windowHeight);
  if (words.strideWidth == 0 && words.strideHeight == 0) {
    const kernels::Shape& image = parameters.Operand(0).shape;
    if (image.rank() != 4) return false;
    attributes.padding = {};
    attributes.stride = {1, 1};
    attributes.window = {image[2], image[1]};
  }
  return true;
}

bool Resize(const Parameters& parameters, Attributes&) {
  return parameters.Words<NeonResizeWords>().alignCorners == 0;
}

bool Axis(const Parameters& parameters, Attributes& attributes) {
  attributes.axis = parameters.Words();
  return true;
}

bool SoftmaxWords(const Parameters& parameters, Attributes& attributes) {
  const auto words = parameters.Words<NeonSoftmaxWords>();
  attributes.beta = words.beta;
  attributes.axis = words.axis;
  return true;
}

bool Alpha(const Parameters& parameters, Attributes& attributes) {
  attributes.alpha = parameters.Words<float>();
  return true;
}

bool Epsilon(const Parameters& parameters, Attributes& attributes) {
  attributes.epsilon = parameters.Words<float>();
  return true;
}

bool Activation(const Parameters& parameters, Attributes& attributes) {
  attributes.activation = parameters.Words();
  return true;
}

bool BlockWord(const Parameters& parameters, Attributes& attributes) {
  attributes.block = {parameters.Words(), parameters.Words()};
  return true;
}

// [height, width] of a block, then [[top, bottom], [left, right]].
bool BlockOperands(const Parameters& parameters, Attributes& attributes) {
  const auto block = parameters.Integers(1), padding = parameters.Integers(2);
  if (block.size() != 2 || padding.size() != 4) return false;
  attributes.block = {block[1], block[0]};
  attributes.padding = {padding[0], padding[1], padding[2], padding[3]};
  return true;
}

bool Dimensions(const Parameters& parameters, Attributes& attributes) {
  attributes.dimensions = parameters.Integers(1);
  return parameters.Operand(1).data != nullptr;
}

bool Slice(const Parameters& parameters, Attributes& attributes) {
  attributes.steps = parameters.Integers(2);
  return Dimensions(parameters, attributes);
}

bool Paddings(const Parameters& parameters, Attributes& attributes) {
  const auto pairs = parameters.Integers(1);
  if (pairs.size() != 2 * parameters.Operand(0).shape.rank()) return false;
  for (size_t i = 0; i < pairs.size(); i += 2) attributes.dimensions.push_back(pairs[i]);
  return true;
}

bool PaddingsAndValue(const Parameters& parameters, Attributes& attributes) {
  const Tensor& value = parameters.Operand(2);
  if (value.data == nullptr || value.Count() != 1) return false;
  const Tensor real{Type::kFloat32, {1}, &attributes.padValue};
  kernels::Compute({Op::kConvert}, {&value}, {&real});
  return Paddings(parameters, attributes);
}

bool LastAxis(const Parameters& parameters, Attributes&) {
  const auto axes = parameters.Integers(1);
  const auto last = static_cast<int32_t>(parameters.Operand(0).shape.rank()) - 1;
  return axes.size() == 1 && (axes[0] == -1 || axes[0] == last);
}

struct Row {
  NeonOperationCode code;
  Op op;
  Types input;   // What the first input may be; the other data have its type.
  Types output;  // What the result may be.
  size_t data;   // How many inputs are data; what follows them is read as parameters.
  Reader read;
};

using Code = NeonOperationCode;
constexpr size_t kAll = ~size_t{0};

constexpr Row kRows[] = {
    {Code::ADD, Op::kAdd, kData | kInt32, kSameAsInput, kAll, Nothing},
    {Code::AVERAGE_POOL_2D, Op::kAveragePool, kFloat32 | kQuantised, kSameAsInput, kAll, Pool},
    {Code::CONCATENATION, Op::kConcat, kFloat32 | kQuantised, kSameAsInput, kAll, Axis},
    {Code::CONV_2D, Op::kConv2D, kData, kSameAsInput, kAll, Convolution},
    {Code::DEPTHWISE_CONV_2D, Op::kDepthwiseConv2D, kData, kSameAsInput, kAll, Convolution},
    {Code::DEPTH_TO_SPACE, Op::kDepthToSpace, kData, kSameAsInput, kAll, BlockWord},
    {Code::DEQUANTIZE, Op::kConvert, kQuantised, kFloats, kAll, Nothing},
    {Code::FLOOR, Op::kFloor, kFloat32, kSameAsInput, kAll, Nothing},
    {Code::FULLY_CONNECTED, Op::kFullyConnected, kData, kSameAsInput, kAll, Nothing},
    {Code::L2_NORMALIZATION, Op::kL2Norm, kFloat32 | kQuantised, kSameAsInput, 1, LastAxis},
    {Code::L2_POOL_2D, Op::kL2Pool, kData, kSameAsInput, kAll, Pool},
    {Code::LOGISTIC, Op::kSigmoid, kData, kSameAsInput, kAll, Nothing},
    {Code::LSTM, Op::kLstm, kFloat32, kSameAsInput, kAll, Activation},
    {Code::MAX_POOL_2D, Op::kMaxPool, kData, kSameAsInput, kAll, Pool},
    {Code::MUL, Op::kMul, kData, kSameAsInput, kAll, Nothing},
    {Code::RELU, Op::kRelu, kData, kSameAsInput, kAll, Nothing},
    {Code::RELU1, Op::kRelu1, kData, kSameAsInput, kAll, Nothing},
    {Code::RELU6, Op::kRelu6, kData, kSameAsInput, kAll, Nothing},
    {Code::RESHAPE, Op::kReshape, kData, kSameAsInput, kAll, Nothing},
    {Code::RESIZE_BILINEAR, Op::kResizeBilinear, kData, kSameAsInput, kAll, Resize},
    {Code::SOFTMAX, Op::kSoftmax, kData, kSameAsInput, kAll, SoftmaxWords},
    {Code::SPACE_TO_DEPTH, Op::kSpaceToDepth, kData, kSameAsInput, kAll, BlockWord},
    {Code::TANH, Op::kTanh, kData, kSameAsInput, kAll, Nothing},
    {Code::BATCH_TO_SPACE_ND, Op::kBatchToSpace, kData, kSameAsInput, 1, BlockOperands},
    {Code::DIV, Op::kDiv, kData, kSameAsInput, kAll, Nothing},
    {Code::MEAN, Op::kMean, kData, kSameAsInput, 1, Dimensions},
    {Code::PAD, Op::kPad, kData, kSameAsInput, 1, Paddings},
    {Code::SPACE_TO_BATCH_ND, Op::kSpaceToBatch, kData, kSameAsInput, 1, BlockOperands},
    {Code::STRIDED_SLICE, Op::kStridedSlice, kData, kSameAsInput, 1, Slice},
    {Code::SUB, Op::kSub, kData | kInt32, kSameAsInput, kAll, Nothing},
    {Code::TRANSPOSE, Op::kTranspose, kData, kSameAsInput, 1, Dimensions},
    {Code::ABS, Op::kAbs, kFloats, kSameAsInput, kAll, Nothing},
    {Code::ARGMAX, Op::kArgMax, kData, kInt32, kAll, Axis},
    {Code::ARGMIN, Op::kArgMin, kData, kInt32, kAll, Axis},
    {Code::EQUAL, Op::kEqual, kData | kInt32 | kBoolean, kBoolean, kAll, Nothing},
    {Code::GREATER, Op::kGreater, kData | kInt32 | kBoolean, kBoolean, kAll, Nothing},
    {Code::GREATER_EQUAL, Op::kGreaterEqual, kData | kInt32 | kBoolean, kBoolean, kAll, Nothing},
    {Code::GROUPED_CONV_2D, Op::kConv2D, kData, kSameAsInput, kAll, GroupedConvolution},
    {Code::NEON_INSTANCE_NORMALIZATION, Op::kInstanceNorm, kFloat32, kSameAsInput, kAll, Epsilon},
    {Code::LESS, Op::kLess, kData | kInt32 | kBoolean, kBoolean, kAll, Nothing},
    {Code::LESS_EQUAL, Op::kLessEqual, kData | kInt32 | kBoolean, kBoolean, kAll, Nothing},
    {Code::LOGICAL_AND, Op::kLogicalAnd, kBoolean, kBoolean, kAll, Nothing},
    {Code::LOGICAL_NOT, Op::kLogicalNot, kBoolean, kBoolean, kAll, Nothing},
    {Code::LOGICAL_OR, Op::kLogicalOr, kBoolean, kBoolean, kAll, Nothing},
    {Code::MAXIMUM, Op::kMaximum, kData, kSameAsInput, kAll, Nothing},
    {Code::MINIMUM, Op::kMinimum, kData, kSameAsInput, kAll, Nothing},
    {Code::NEG, Op::kNeg, kFloats, kSameAsInput, kAll, Nothing},
    {Code::NOT_EQUAL, Op::kNotEqual, kData | kInt32 | kBoolean, kBoolean, kAll, Nothing},
    {Code::PAD_V2, Op::kPad, kData, kSameAsInput, 1, PaddingsAndValue},
    {Code::PRELU, Op::kPRelu, kData, kSameAsInput, kAll, Nothing},
    {Code::QUANTIZE, Op::kConvert, kFloats, kQuantised, kAll, Nothing},
    {Code::QUANTIZED_16BIT_LSTM, Op::kQuantizedLstm, kUInt8, kInt16, kAll, Nothing},
    {Code::RSQRT, Op::kRsqrt, kFloats, kSameAsInput, kAll, Nothing},
    {Code::SQRT, Op::kSqrt, kFloats, kSameAsInput, kAll, Nothing},
    {Code::TRANSPOSE_CONV_2D, Op::kTransposeConv2D, kData, kSameAsInput, kAll, Convolution},
    {Code::RESIZE_NEAREST_NEIGHBOR, Op::kResizeNearest, kData, kSameAsInput, kAll, Resize},
    {Code::ELU, Op::kElu, kFloats, kSameAsInput, kAll, Alpha},
    {Code::HARD_SWISH, Op::kHardSwish, kData, kSameAsInput, kAll, Nothing},
    {Code::REQUANTIZE, Op::kConvert, kUInt8, kSameAsInput, kAll, Nothing},
};

const Row* FindRow(NeonOperationCode code) {
  const Row* row = std::find_if(std::begin(kRows), std::end(kRows),
                                [&](const Row& candidate) { return candidate.code == code; });
  return row != std::end(kRows) ? row : nullptr;
}

// The types that input i may have when the first one has `data`.
Types InputTypes(const Row& row, size_t i, Types data) {
  if (i == 0) return row.input;
  if (i >= row.data) return row.code == Code::PAD_V2 && i == 2 ? data : kInt32;
  const bool quantised = (data & kQuantised) != 0;
  switch (row.op) {
    case Op::kConv2D:
    case Op::kDepthwiseConv2D:
    case Op::kTransposeConv2D:
    case Op::kFullyConnected:
      if (i == 2) return quantised ? kInt32 : data;
      return quantised ? data | kSymmetric : data;
    case Op::kQuantizedLstm:
      return i == 13 ? kInt16 : i >= 9 && i < 13 ? kInt32 : data;
    default:
      return data;
  }
}

Types OutputTypes(const Row& row, size_t i, Types data) {
  if (row.op == Op::kQuantizedLstm && i == 1) return kUInt8;
  return row.output == kSameAsInput ? data : row.output;
}

}  // namespace

bool IsSupported(NeonOperationCode code, std::span<const NeonTensorDesc> inputs,
                 std::span<const NeonTensorDesc> outputs) {
  const Row* row = FindRow(code);
  const NeonOperationInfo* info = FindNeonOperation(code);
  if (row == nullptr || inputs.empty() || outputs.size() != info->outputs ||
      (info->inputs != kAnyCount && inputs.size() != info->inputs)) {
    return false;
  }
  const Types data = TypesOf(AsTensor(inputs[0].dataType));
  const auto fits = [](const NeonTensorDesc& tensor, Types types) {
    return tensor.rank <= kernels::kMaxRank && (TypesOf(AsTensor(tensor.dataType)) & types) != 0;
  };
  for (size_t i = 0; i < inputs.size(); ++i) {
    const bool absent = row->op == Op::kLstm && inputs[i].dataType == NeonDataType::NONE;
    if (!absent && !fits(inputs[i], InputTypes(*row, i, data))) return false;
  }
  for (size_t i = 0; i < outputs.size(); ++i) {
    if (!fits(outputs[i], OutputTypes(*row, i, data))) return false;
  }
  return true;
}

GraphReader::GraphReader(std::span<const NeonTensorDesc> tensors) : tensors_(tensors) {}

std::optional<size_t> GraphReader::Find(uint64_t id) const {
  const auto found = indexes_.find(id);
  return found != indexes_.end() ? std::optional(found->second) : std::nullopt;
}

bool GraphReader::Read(std::span<const NeonOperation> operations, std::string& problem) {
  for (const NeonTensorDesc& record : tensors_) {
    if (!ReadTensor(record, problem)) {
      problem = fmt::format("tensor {}: {}", record.id, problem);
      return false;
    }
  }
  for (const NeonOperation& operation : operations) {
    if (!ReadOperation(operation, problem)) {
      const NeonOperationInfo* info = FindNeonOperation(operation.code);
      problem = fmt::format("operation {} ({}): {}", &operation - operations.data(),
                            info != nullptr ? info->name : "unknown", problem);
      return false;
    }
  }
  return true;
}

bool GraphReader::ReadTensor(const NeonTensorDesc& record, std::string& problem) {
  const auto refuse = [&](const char* reason) {
    problem = reason;
    return false;
  };
  if (!indexes_.emplace(record.id, graph_.values.size()).second)
    return refuse("it is known already");
  if (record.rank > kernels::kMaxRank) return refuse("its rank is above 6");
  if (record.lifetime > NeonLifetime::CONSTANT) return refuse("its lifetime is unknown");

  Graph::Value value{{KernelType(record.dataType)}, static_cast<Graph::Role>(record.lifetime)};
  Tensor& tensor = value.tensor;
  constexpr int64_t kMost = std::numeric_limits<int32_t>::max();
  int64_t count = 1;
  for (uint32_t i = 0; i < record.rank; ++i) {
    count *= std::min<int64_t>(record.dims[i], kMost + 1);
    if (count > kMost) return refuse("it is too large");
    tensor.shape.Append(static_cast<int32_t>(record.dims[i]));
  }
  if (record.dataType == NeonDataType::TENSOR_QUANT8_SYMM_PER_CHANNEL) {
    if (record.scalesSize == 0 || record.scales == nullptr) return refuse("it has no scales");
    tensor.scales = {record.scales, record.scalesSize};
  } else if (kernels::IsQuantised(tensor.type)) {
    tensor.scale = record.scale;
    tensor.zeroPoint = record.zeroPoint;
  }
  if (value.role == Graph::Role::kConstant) {
    tensor.data = reinterpret_cast<void*>(static_cast<uintptr_t>(record.memoryId));
    if (tensor.data == nullptr) return refuse("its data are missing");
    if (record.memoryId % kernels::SizeOf(tensor.type) != 0) {
      std::vector<int32_t> aligned(tensor.Bytes() / sizeof(int32_t) + 1);
      std::memcpy(aligned.data(), tensor.data, tensor.Bytes());
      tensor.data = Keep(std::move(aligned));
    }
  }
  graph_.values.push_back(value);
  return true;
}

void* GraphReader::Keep(std::vector<int32_t> data) {
  return constants_.emplace_back(std::move(data)).data();
}

bool GraphReader::ReadOperation(const NeonOperation& operation, std::string& problem) {
  std::vector<NeonTensorDesc> inputs, outputs;
  std::vector<size_t> indexes;
  const auto collect = [&](uint32_t count, const uint64_t* ids, auto& records) {
    for (uint32_t i = 0; i < count; ++i) {
      const std::optional<size_t> index = Find(ids[i]);
      if (!index) {
        problem = fmt::format("tensor {} isn't described", ids[i]);
        return false;
      }
      records.push_back(tensors_[*index]);
      indexes.push_back(*index);
    }
    return true;
  };
  if (!collect(operation.inputCount, operation.inputs, inputs) ||
      !collect(operation.outputCount, operation.outputs, outputs)) {
    return false;
  }
  if (!IsSupported(operation.code, inputs, outputs)) {
    problem = "there is no kernel for operands like these";
    return false;
  }
  const Row& row = *FindRow(operation.code);
  Graph::Node node;
  node.operation.op = row.op;
  if (!row.read(Parameters(*this, operation), node.operation.attributes)) {
    problem = "its parameters make no sense";
    return false;
  }
  for (size_t i = 0; i < std::min(inputs.size(), row.data); ++i) {
    const bool absent = inputs[i].dataType == NeonDataType::NONE;
    node.inputs.push_back(absent ? Graph::kAbsent : indexes[i]);
  }
  node.outputs.assign(indexes.begin() + inputs.size(), indexes.end());
  if (kernels::XnnOperator::Packs(row.op)) {
    const uint32_t outputDimension = row.op == Op::kDepthwiseConv2D ? 3 : 0;
    if (inputs[1].scalesSize > 0 && inputs[1].channelDim != outputDimension) {
      problem = "its filter has its scales along the wrong dimension";
      return false;
    }
    ScaleBias(node, inputs[2].scale);
  }
  graph_.nodes.push_back(std::move(node));
  return true;
}

// The kernels want a quantised bias in the scale of the products that it is added to. One that was
// given in another is converted; where each channel has a scale, the bias's own means nothing.
void GraphReader::ScaleBias(Graph::Node& node, float scale) {
  const Tensor& filter = graph_.values[node.inputs[1]].tensor;
  const Graph::Value& bias = graph_.values[node.inputs[2]];
  const float wanted = graph_.values[node.inputs[0]].tensor.scale * filter.scale;
  if (bias.tensor.type != Type::kInt32 || bias.role != Graph::Role::kConstant ||
      !filter.scales.empty() || !(scale > 0) || !(std::abs(scale - wanted) > 1e-5f * wanted)) {
    return;
  }
  std::vector<int32_t> values(bias.tensor.As<int32_t>(),
                              bias.tensor.As<int32_t>() + bias.tensor.Count());
  for (int32_t& value : values) {
    const double scaled = static_cast<double>(value) * scale / wanted;
    value = static_cast<int32_t>(std::lrint(std::clamp(scaled, -2147483648.0, 2147483647.0)));
  }
  Graph::Value copy = bias;
  copy.tensor.data = Keep(std::move(values));
  node.inputs[2] = graph_.values.size();
  graph_.values.push_back(copy);
}

}  // namespace quiren::neon
