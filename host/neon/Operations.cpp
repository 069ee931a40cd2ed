// Knows which operations this stand-in for the NEON driver library supports, and translates them
// for host/kernels.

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

// A set of data types, with one bit for each type.
using Types = uint32_t;

// Returns the set that has only this type. Returns an empty set for an unknown type and for NONE.
constexpr Types TypesOf(NeonDataType type) {
  return type <= NeonDataType::TENSOR_QUANT8_ASYMM_SIGNED ? Types{1} << static_cast<uint32_t>(type)
                                                          : 0;
}

// Returns the tensor type that corresponds to the type of a single value, e.g. TENSOR_FLOAT32 for
// FLOAT32. Returns any other type unchanged. The kernels treat a single value like a tensor.
constexpr NeonDataType ToTensorType(NeonDataType type) {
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

// Returns the kernels::Type that corresponds to `type`, the data type of a tensor. If there is
// none, returns kFloat32. In this case, no kernel ever gets the tensor.
Type ToKernelType(NeonDataType type) {
  switch (ToTensorType(type)) {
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

// Returns whether there is a kernels::Type that corresponds to `type`. If there is none,
// ToKernelType returns kFloat32, although `type` isn't that of 32-bit floats.
bool HasKernelType(NeonDataType type) {
  return ToKernelType(type) != Type::kFloat32 || ToTensorType(type) == NeonDataType::TENSOR_FLOAT32;
}

// ReadTensor casts a tensor's lifetime to a role, so both must have the same numbers.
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
constexpr Types kReal = kFloats | kQuantised;  // as kernels::IsReal
constexpr Types kComparable = kReal | kInt32 | kBoolean;
constexpr Types kSymmetric = TypesOf(NeonDataType::TENSOR_QUANT8_SYMM) |
                             TypesOf(NeonDataType::TENSOR_QUANT8_SYMM_PER_CHANNEL);
constexpr Types kSameAsInput = 0;  // in Row::output

}  // namespace

// Reads the parameters of an operation. Some are stored as words in its record, and others are
// constant inputs.
class Parameters {
 public:
  Parameters(const GraphReader& reader, const NeonOperation& operation)
      : reader_(reader), operation_(operation) {}

  // Returns the parameters that are stored in the operation's record. T is their type: a number
  // such as float, or a struct such as NeonPoolWords if there are several parameters.
  template <class T = int32_t>
  T Words() const {
    return operation_.Get<T>();
  }
  const Tensor& Input(size_t i) const {
    return reader_.graph_.values[*reader_.FindTensor(operation_.inputs[i])].tensor;
  }
  // Returns the elements of a constant Int32 input, or an empty vector for any other input.
  std::vector<int32_t> Integers(size_t i) const {
    const Tensor& input = Input(i);
    if (input.type != Type::kInt32 || input.data == nullptr) return {};
    return {input.As<int32_t>(), input.As<int32_t>() + input.Count()};
  }

 private:
  const GraphReader& reader_;
  const NeonOperation& operation_;
};

namespace {

// A function that reads the parameters of some kinds of operations, and sets the attributes of
// their kernels. It returns false if it refuses the parameters. Network::Create can still refuse
// the attributes.
using ReadFunction = bool (*)(const Parameters&, Attributes&);

bool ReadNothing(const Parameters&, Attributes&) { return true; }

kernels::Size MakeSize(uint32_t width, uint32_t height) {
  return {static_cast<int32_t>(width), static_cast<int32_t>(height)};
}

template <class Words>
void SetPaddingAndStride(const Words& words, Attributes& attributes) {
  attributes.padding = {
      static_cast<int32_t>(words.paddingTop), static_cast<int32_t>(words.paddingBottom),
      static_cast<int32_t>(words.paddingLeft), static_cast<int32_t>(words.paddingRight)};
  attributes.stride = MakeSize(words.strideWidth, words.strideHeight);
}

bool ReadConvolution(const Parameters& parameters, Attributes& attributes) {
  const auto words = parameters.Words<NeonConvolutionWords>();
  SetPaddingAndStride(words, attributes);
  attributes.dilation = MakeSize(words.dilationWidth, words.dilationHeight);
  return true;
}

bool ReadGroupedConvolution(const Parameters& parameters, Attributes& attributes) {
  attributes.groups = static_cast<int32_t>(parameters.Words<NeonConvolutionWords>().groups);
  return ReadConvolution(parameters, attributes);
}

// Reads the window of a pool, with its stride and padding.
bool ReadPool(const Parameters& parameters, Attributes& attributes) {
  const auto words = parameters.Words<NeonPoolWords>();
  SetPaddingAndStride(words, attributes);
  attributes.window = MakeSize(words.windowWidth, words.windowHeight);
  // If both strides are 0, one window covers the whole image.
  if (words.strideWidth == 0 && words.strideHeight == 0) {
    const kernels::Shape& image = parameters.Input(0).shape;
    if (image.rank() != 4) return false;
    attributes.padding = {};
    attributes.stride = {1, 1};
    attributes.window = {image[kernels::kWidth], image[kernels::kHeight]};
  }
  return true;
}

// Returns whether a resize is supported. Resizes with aligned corners aren't. No attributes are
// set, since their defaults stand for a resize without aligned corners.
bool CheckResize(const Parameters& parameters, Attributes&) {
  return parameters.Words<NeonResizeWords>().alignCorners == 0;
}

bool ReadAxis(const Parameters& parameters, Attributes& attributes) {
  attributes.axis = parameters.Words();
  return true;
}

bool ReadSoftmax(const Parameters& parameters, Attributes& attributes) {
  const auto words = parameters.Words<NeonSoftmaxWords>();
  attributes.beta = words.beta;
  attributes.axis = words.axis;
  return true;
}

bool ReadAlpha(const Parameters& parameters, Attributes& attributes) {
  attributes.alpha = parameters.Words<float>();
  return true;
}

bool ReadEpsilon(const Parameters& parameters, Attributes& attributes) {
  attributes.epsilon = parameters.Words<float>();
  return true;
}

bool ReadActivation(const Parameters& parameters, Attributes& attributes) {
  attributes.activation = parameters.Words();
  return true;
}

// Reads the size of square blocks. The operation's record has a single number for the width and the
// height, and each call of Words() returns this number.
bool ReadSquareBlock(const Parameters& parameters, Attributes& attributes) {
  attributes.block = {parameters.Words(), parameters.Words()};
  return true;
}

// Reads the size of blocks, and the padding that is added to the image or cropped from it. Input 1
// holds the height and the width of a block, and input 2 the padding: top, bottom, left, right.
bool ReadBlockAndPadding(const Parameters& parameters, Attributes& attributes) {
  const auto block = parameters.Integers(1), padding = parameters.Integers(2);
  if (block.size() != 2 || padding.size() != 4) return false;
  attributes.block = {block[1], block[0]};
  attributes.padding = {padding[0], padding[1], padding[2], padding[3]};
  return true;
}

bool ReadDimensions(const Parameters& parameters, Attributes& attributes) {
  attributes.dimensions = parameters.Integers(1);
  return parameters.Input(1).data != nullptr;
}

// Reads where a slice begins along each dimension, which input 1 holds, and its steps, which input
// 2 holds.
bool ReadSlice(const Parameters& parameters, Attributes& attributes) {
  attributes.steps = parameters.Integers(2);
  return ReadDimensions(parameters, attributes);
}

// Reads the padding of each dimension. Input 1 holds a pair of numbers for it: the padding before
// and behind the elements. Only the first number is needed, since the shape of the result is known.
bool ReadPaddings(const Parameters& parameters, Attributes& attributes) {
  const auto pairs = parameters.Integers(1);
  if (pairs.size() != 2 * parameters.Input(0).shape.rank()) return false;
  for (size_t i = 0; i < pairs.size(); i += 2) attributes.dimensions.push_back(pairs[i]);
  return true;
}

// Reads the padding of each dimension, and the value that fills it, which input 2 holds.
bool ReadPaddingsAndValue(const Parameters& parameters, Attributes& attributes) {
  const Tensor& value = parameters.Input(2);
  if (value.data == nullptr || value.Count() != 1) return false;
  const Tensor padValue{Type::kFloat32, {1}, &attributes.padValue};
  kernels::Compute({Op::kConvert}, {&value}, {&padValue});
  return ReadPaddings(parameters, attributes);
}

// Returns whether an operation works along the last axis only. Other axes aren't supported. Input 1
// holds the operation's axes. Attributes::axis isn't set, since the last axis is its default.
bool CheckLastAxis(const Parameters& parameters, Attributes&) {
  const auto axes = parameters.Integers(1);
  const auto last = static_cast<int32_t>(parameters.Input(0).shape.rank()) - 1;
  return axes.size() == 1 && (axes[0] == -1 || axes[0] == last);
}

// Says how to compute an operation, and for which types that is possible.
struct Row {
  NeonOperationCode code;
  Op op;              // the kernel that computes it
  Types input;        // the types that the first input can have
  Types output;       // the types that the first result can have, or kSameAsInput
  size_t dataInputs;  // how many inputs the kernel gets; readParameters reads the others
  ReadFunction readParameters;
};

using Code = NeonOperationCode;
constexpr size_t kAll = ~size_t{0};  // for Row::dataInputs

constexpr Row kRows[] = {
    {Code::ADD, Op::kAdd, kReal | kInt32, kSameAsInput, kAll, ReadNothing},
    {Code::AVERAGE_POOL_2D, Op::kAveragePool, kFloat32 | kQuantised, kSameAsInput, kAll, ReadPool},
    {Code::CONCATENATION, Op::kConcat, kFloat32 | kQuantised, kSameAsInput, kAll, ReadAxis},
    {Code::CONV_2D, Op::kConv2D, kReal, kSameAsInput, kAll, ReadConvolution},
    {Code::DEPTHWISE_CONV_2D, Op::kDepthwiseConv2D, kReal, kSameAsInput, kAll, ReadConvolution},
    {Code::DEPTH_TO_SPACE, Op::kDepthToSpace, kReal, kSameAsInput, kAll, ReadSquareBlock},
    {Code::DEQUANTIZE, Op::kConvert, kQuantised, kFloats, kAll, ReadNothing},
    {Code::FLOOR, Op::kFloor, kFloat32, kSameAsInput, kAll, ReadNothing},
    {Code::FULLY_CONNECTED, Op::kFullyConnected, kReal, kSameAsInput, kAll, ReadNothing},
    {Code::L2_NORMALIZATION, Op::kL2Norm, kFloat32 | kQuantised, kSameAsInput, 1, CheckLastAxis},
    {Code::L2_POOL_2D, Op::kL2Pool, kReal, kSameAsInput, kAll, ReadPool},
    {Code::LOGISTIC, Op::kSigmoid, kReal, kSameAsInput, kAll, ReadNothing},
    {Code::LSTM, Op::kLstm, kFloat32, kSameAsInput, kAll, ReadActivation},
    {Code::MAX_POOL_2D, Op::kMaxPool, kReal, kSameAsInput, kAll, ReadPool},
    {Code::MUL, Op::kMul, kReal, kSameAsInput, kAll, ReadNothing},
    {Code::RELU, Op::kRelu, kReal, kSameAsInput, kAll, ReadNothing},
    {Code::RELU1, Op::kRelu1, kReal, kSameAsInput, kAll, ReadNothing},
    {Code::RELU6, Op::kRelu6, kReal, kSameAsInput, kAll, ReadNothing},
    {Code::RESHAPE, Op::kReshape, kReal, kSameAsInput, kAll, ReadNothing},
    {Code::RESIZE_BILINEAR, Op::kResizeBilinear, kReal, kSameAsInput, kAll, CheckResize},
    {Code::SOFTMAX, Op::kSoftmax, kReal, kSameAsInput, kAll, ReadSoftmax},
    {Code::SPACE_TO_DEPTH, Op::kSpaceToDepth, kReal, kSameAsInput, kAll, ReadSquareBlock},
    {Code::TANH, Op::kTanh, kReal, kSameAsInput, kAll, ReadNothing},
    {Code::BATCH_TO_SPACE_ND, Op::kBatchToSpace, kReal, kSameAsInput, 1, ReadBlockAndPadding},
    {Code::DIV, Op::kDiv, kReal, kSameAsInput, kAll, ReadNothing},
    {Code::MEAN, Op::kMean, kReal, kSameAsInput, 1, ReadDimensions},
    {Code::PAD, Op::kPad, kReal, kSameAsInput, 1, ReadPaddings},
    {Code::SPACE_TO_BATCH_ND, Op::kSpaceToBatch, kReal, kSameAsInput, 1, ReadBlockAndPadding},
    {Code::STRIDED_SLICE, Op::kStridedSlice, kReal, kSameAsInput, 1, ReadSlice},
    {Code::SUB, Op::kSub, kReal | kInt32, kSameAsInput, kAll, ReadNothing},
    {Code::TRANSPOSE, Op::kTranspose, kReal, kSameAsInput, 1, ReadDimensions},
    {Code::ABS, Op::kAbs, kFloats, kSameAsInput, kAll, ReadNothing},
    {Code::ARGMAX, Op::kArgMax, kReal, kInt32, kAll, ReadAxis},
    {Code::ARGMIN, Op::kArgMin, kReal, kInt32, kAll, ReadAxis},
    {Code::EQUAL, Op::kEqual, kComparable, kBoolean, kAll, ReadNothing},
    {Code::GREATER, Op::kGreater, kComparable, kBoolean, kAll, ReadNothing},
    {Code::GREATER_EQUAL, Op::kGreaterEqual, kComparable, kBoolean, kAll, ReadNothing},
    {Code::GROUPED_CONV_2D, Op::kConv2D, kReal, kSameAsInput, kAll, ReadGroupedConvolution},
    {Code::NEON_INSTANCE_NORMALIZATION, Op::kInstanceNorm, kFloat32, kSameAsInput, kAll,
     ReadEpsilon},
    {Code::LESS, Op::kLess, kComparable, kBoolean, kAll, ReadNothing},
    {Code::LESS_EQUAL, Op::kLessEqual, kComparable, kBoolean, kAll, ReadNothing},
    {Code::LOGICAL_AND, Op::kLogicalAnd, kBoolean, kBoolean, kAll, ReadNothing},
    {Code::LOGICAL_NOT, Op::kLogicalNot, kBoolean, kBoolean, kAll, ReadNothing},
    {Code::LOGICAL_OR, Op::kLogicalOr, kBoolean, kBoolean, kAll, ReadNothing},
    {Code::MAXIMUM, Op::kMaximum, kReal, kSameAsInput, kAll, ReadNothing},
    {Code::MINIMUM, Op::kMinimum, kReal, kSameAsInput, kAll, ReadNothing},
    {Code::NEG, Op::kNeg, kFloats, kSameAsInput, kAll, ReadNothing},
    {Code::NOT_EQUAL, Op::kNotEqual, kComparable, kBoolean, kAll, ReadNothing},
    {Code::PAD_V2, Op::kPad, kReal, kSameAsInput, 1, ReadPaddingsAndValue},
    {Code::PRELU, Op::kPRelu, kReal, kSameAsInput, kAll, ReadNothing},
    {Code::QUANTIZE, Op::kConvert, kFloats, kQuantised, kAll, ReadNothing},
    {Code::QUANTIZED_16BIT_LSTM, Op::kQuantizedLstm, kUInt8, kInt16, kAll, ReadNothing},
    {Code::RSQRT, Op::kRsqrt, kFloats, kSameAsInput, kAll, ReadNothing},
    {Code::SQRT, Op::kSqrt, kFloats, kSameAsInput, kAll, ReadNothing},
    {Code::TRANSPOSE_CONV_2D, Op::kTransposeConv2D, kReal, kSameAsInput, kAll, ReadConvolution},
    {Code::RESIZE_NEAREST_NEIGHBOR, Op::kResizeNearest, kReal, kSameAsInput, kAll, CheckResize},
    {Code::ELU, Op::kElu, kFloats, kSameAsInput, kAll, ReadAlpha},
    {Code::HARD_SWISH, Op::kHardSwish, kReal, kSameAsInput, kAll, ReadNothing},
    {Code::REQUANTIZE, Op::kConvert, kUInt8, kSameAsInput, kAll, ReadNothing},
};

// Returns nullptr if the operation isn't supported.
const Row* FindRow(NeonOperationCode code) {
  const Row* row = std::find_if(std::begin(kRows), std::end(kRows),
                                [&](const Row& candidate) { return candidate.code == code; });
  return row != std::end(kRows) ? row : nullptr;
}

// Returns the set of types that input i of an operation can have. `firstType` has only the type of
// input 0, which most other inputs must have, too.
Types GetInputTypes(const Row& row, size_t i, Types firstType) {
  if (i == 0) return row.input;

  // Parameters are integers, except for the value with which PAD_V2 fills the padding.
  if (i >= row.dataInputs) {
    const bool isPadValue = row.code == Code::PAD_V2 && i == 2;
    return isPadValue ? firstType : kInt32;
  }

  switch (row.op) {
    case Op::kConv2D:
    case Op::kDepthwiseConv2D:
    case Op::kTransposeConv2D:
    case Op::kFullyConnected: {
      const bool isQuantised = (firstType & kQuantised) != 0;
      if (!isQuantised) return firstType;
      return i == kernels::kBias ? kInt32 : firstType | kSymmetric;  // the bias, or the filter
    }
    case Op::kQuantizedLstm:
      // Inputs 9 to 12 are the biases, and input 13 is the cell state.
      if (i >= 9 && i <= 12) return kInt32;
      return i == 13 ? kInt16 : firstType;
    default:
      return firstType;
  }
}

// Returns the set of types that result i of an operation can have. `firstType` is the type of the
// operation's first input, as a set with one member.
Types GetOutputTypes(const Row& row, size_t i, Types firstType) {
  if (row.op == Op::kQuantizedLstm && i == 1) return kUInt8;
  return row.output == kSameAsInput ? firstType : row.output;
}

// Reads the extents of a tensor. Returns false if it has 2^31 elements or more.
bool ReadShape(const NeonTensorDesc& record, kernels::Shape& shape) {
  constexpr int64_t kMaxCount = std::numeric_limits<int32_t>::max();
  int64_t count = 1;
  for (uint32_t i = 0; i < record.rank; ++i) {
    count *= std::min<int64_t>(record.dims[i], kMaxCount + 1);  // can't overflow
    if (count > kMaxCount) return false;
    shape.Append(static_cast<int32_t>(record.dims[i]));
  }
  return true;
}

}  // namespace

// Returns whether there is a kernel for the operation that takes this number of operands, with
// these types. Doesn't check the values of parameters, nor shapes, except that no rank is too high.
bool IsSupported(NeonOperationCode code, std::span<const NeonTensorDesc> inputs,
                 std::span<const NeonTensorDesc> outputs) {
  // The row tells which kernel computes the operation, and for which types.
  const Row* row = FindRow(code);
  if (row == nullptr) return false;

  // Check the numbers of inputs and outputs.
  const NeonOperationInfo* info = FindNeonOperation(code);
  if (inputs.empty() || outputs.size() != info->outputs) return false;
  if (info->inputs != kAnyCount && inputs.size() != info->inputs) return false;

  // Check the types and ranks. A `Types` is a set of types. `firstType` has only the type of the
  // first input, which most other operands must have, too.
  const Types firstType = TypesOf(ToTensorType(inputs[0].dataType));
  const auto isAllowed = [](const NeonTensorDesc& tensor, Types allowedTypes) {
    const Types type = TypesOf(ToTensorType(tensor.dataType));
    return tensor.rank <= kernels::kMaxRank && (type & allowedTypes) != 0;
  };
  for (size_t i = 0; i < inputs.size(); ++i) {
    // Only an LSTM has inputs that can be absent.
    const bool isAbsent = row->op == Op::kLstm && inputs[i].dataType == NeonDataType::NONE;
    if (!isAbsent && !isAllowed(inputs[i], GetInputTypes(*row, i, firstType))) return false;
  }
  for (size_t i = 0; i < outputs.size(); ++i) {
    if (!isAllowed(outputs[i], GetOutputTypes(*row, i, firstType))) return false;
  }
  return true;
}

GraphReader::GraphReader(std::span<const NeonTensorDesc> tensors) : tensors_(tensors) {}

std::optional<size_t> GraphReader::FindTensor(uint64_t id) const {
  const auto found = indexes_.find(id);
  return found != indexes_.end() ? std::optional(found->second) : std::nullopt;
}

// Adds all tensors and operations to the graph. If a record is faulty, `problem` also says which
// one it is.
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

// Adds a tensor to the graph. Returns false if its record is invalid, with the reason in `problem`.
bool GraphReader::ReadTensor(const NeonTensorDesc& record, std::string& problem) {
  const auto refuse = [&](const char* reason) {
    problem = reason;
    return false;
  };
  const bool isNew = indexes_.emplace(record.id, graph_.values.size()).second;
  if (!isNew) return refuse("it is known already");
  if (record.rank > kernels::kMaxRank) return refuse("its rank is above 6");
  if (record.lifetime > NeonLifetime::CONSTANT) return refuse("its lifetime is unknown");

  Graph::Value value{{ToKernelType(record.dataType)}, static_cast<Graph::Role>(record.lifetime)};
  Tensor& tensor = value.tensor;
  if (!ReadShape(record, tensor.shape)) return refuse("it is too large");
  if (record.dataType == NeonDataType::TENSOR_QUANT8_SYMM_PER_CHANNEL) {
    if (record.scalesSize == 0 || record.scales == nullptr) return refuse("it has no scales");
    tensor.scales = {record.scales, record.scalesSize};
  } else if (kernels::IsQuantised(tensor.type)) {
    tensor.scale = record.scale;
    tensor.zeroPoint = record.zeroPoint;
  }

  if (value.role == Graph::Role::kConstant) {
    // For a constant, memoryId is the address of its data in the caller's memory.
    const auto address = static_cast<uintptr_t>(record.memoryId);
    tensor.data = reinterpret_cast<void*>(address);
    if (tensor.data == nullptr) return refuse("its data are missing");
    const bool isAligned = record.memoryId % kernels::SizeOf(tensor.type) == 0;
    // The kernels need aligned data, so make an aligned copy if necessary. But don't copy data
    // whose type no kernel supports: no operation can use them, and their size is unknown.
    if (!isAligned && HasKernelType(record.dataType)) {
      std::vector<int32_t> aligned(tensor.Bytes() / sizeof(int32_t) + 1);
      std::memcpy(aligned.data(), tensor.data, tensor.Bytes());
      tensor.data = KeepConstant(std::move(aligned));
    }
  }
  graph_.values.push_back(value);
  return true;
}

// Keeps data for as long as this reader exists, and returns a pointer to them.
void* GraphReader::KeepConstant(std::vector<int32_t> data) {
  return constants_.emplace_back(std::move(data)).data();
}

// Adds an operation to the graph. Returns false if it is invalid or not supported, with the reason
// in `problem`.
bool GraphReader::ReadOperation(const NeonOperation& operation, std::string& problem) {
  // Find the operands by their ids.
  std::vector<NeonTensorDesc> inputs, outputs;
  std::vector<size_t> indexes;  // of the inputs, then of the outputs, in the graph
  const auto collect = [&](uint32_t count, const uint64_t* ids, auto& records) {
    for (uint32_t i = 0; i < count; ++i) {
      const std::optional<size_t> index = FindTensor(ids[i]);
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
  if (!row.readParameters(Parameters(*this, operation), node.operation.attributes)) {
    problem = "its parameters make no sense";
    return false;
  }
  for (size_t i = 0; i < std::min(inputs.size(), row.dataInputs); ++i) {
    const bool isAbsent = inputs[i].dataType == NeonDataType::NONE;
    node.inputs.push_back(isAbsent ? Graph::kAbsent : indexes[i]);
  }
  node.outputs.assign(indexes.begin() + inputs.size(), indexes.end());

  if (kernels::XnnOperator::PacksFilter(row.op)) {
    // The dimension of the filter that its output channels lie along.
    const uint32_t outputDimension = row.op == Op::kDepthwiseConv2D ? 3 : 0;
    const NeonTensorDesc& filter = inputs[kernels::kFilter];
    if (filter.scalesSize > 0 && filter.channelDim != outputDimension) {
      problem = "its filter has its scales along the wrong dimension";
      return false;
    }
    ConvertBias(node, inputs[kernels::kBias].scale);
  }
  graph_.nodes.push_back(std::move(node));
  return true;
}

// Converts a constant quantised bias from `scale`, which its record has, to the scale that the
// kernels expect: that of the image times that of the filter.
void GraphReader::ConvertBias(Graph::Node& node, float scale) {
  const Tensor& image = graph_.values[node.inputs[0]].tensor;
  const Tensor& filter = graph_.values[node.inputs[kernels::kFilter]].tensor;
  const Graph::Value& bias = graph_.values[node.inputs[kernels::kBias]];
  const bool isConstant = bias.role == Graph::Role::kConstant;
  const bool isQuantised = bias.tensor.type == Type::kInt32 && scale > 0;
  if (!isConstant || !isQuantised) return;
  // If the filter has a scale for each channel, `scale` has no meaning.
  if (!filter.scales.empty()) return;

  const float expectedScale = image.scale * filter.scale;
  constexpr float kTolerance = 1e-5f;  // a smaller difference only comes from rounding
  const bool differs = std::abs(scale - expectedScale) > kTolerance * expectedScale;
  if (!differs) return;

  std::vector<int32_t> values(bias.tensor.As<int32_t>(),
                              bias.tensor.As<int32_t>() + bias.tensor.Count());
  using Limits = std::numeric_limits<int32_t>;
  for (int32_t& value : values) {
    const double converted = static_cast<double>(value) * scale / expectedScale;
    value = static_cast<int32_t>(
        std::lrint(std::clamp<double>(converted, Limits::min(), Limits::max())));
  }

  // Another operation may use the same bias with other scales, so this one gets its own.
  Graph::Value copy = bias;
  copy.tensor.data = KeepConstant(std::move(values));
  node.inputs[kernels::kBias] = graph_.values.size();
  graph_.values.push_back(copy);
}

}  // namespace quiren::neon
