#include "proprietary/backends/neon/Operations.h"

#include <algorithm>

#include "common/Log.h"

namespace quiren::neon {
namespace {

using namespace qir;
using Code = NeonOperationCode;

// The driver library's operations by the kind of layer. PadLayer and ResizeLayer aren't listed:
// they have several, of which FindCode chooses one.
constexpr struct {
  LayerKind kind;
  Code code;
} kOperations[] = {
    {LayerKind::ReLULayer, Code::RELU},
    {LayerKind::ReLU1Layer, Code::RELU1},
    {LayerKind::ReLU6Layer, Code::RELU6},
    {LayerKind::SigmoidLayer, Code::LOGISTIC},
    {LayerKind::TanhLayer, Code::TANH},
    {LayerKind::EluLayer, Code::ELU},
    {LayerKind::PReluLayer, Code::PRELU},
    {LayerKind::SoftMaxLayer, Code::SOFTMAX},
    {LayerKind::HardSwishLayer, Code::HARD_SWISH},
    {LayerKind::ArgMaxLayer, Code::ARGMAX},
    {LayerKind::ArgMinLayer, Code::ARGMIN},
    {LayerKind::BatchToSpaceLayer, Code::BATCH_TO_SPACE_ND},
    {LayerKind::ConcatLayer, Code::CONCATENATION},
    {LayerKind::Conv2DLayer, Code::CONV_2D},
    {LayerKind::DepthwiseConv2DLayer, Code::DEPTHWISE_CONV_2D},
    {LayerKind::GroupConv2DLayer, Code::GROUPED_CONV_2D},
    {LayerKind::TransposeConv2DLayer, Code::TRANSPOSE_CONV_2D},
    {LayerKind::FullyConnectedLayer, Code::FULLY_CONNECTED},
    {LayerKind::DepthToSpaceLayer, Code::DEPTH_TO_SPACE},
    {LayerKind::ElementWiseAddLayer, Code::ADD},
    {LayerKind::ElementWiseDivLayer, Code::DIV},
    {LayerKind::ElementWiseMaxLayer, Code::MAXIMUM},
    {LayerKind::ElementWiseMinLayer, Code::MINIMUM},
    {LayerKind::ElementWiseMulLayer, Code::MUL},
    {LayerKind::ElementWiseSubLayer, Code::SUB},
    {LayerKind::LessLayer, Code::LESS},
    {LayerKind::LessEqualLayer, Code::LESS_EQUAL},
    {LayerKind::EqualLayer, Code::EQUAL},
    {LayerKind::NotEqualLayer, Code::NOT_EQUAL},
    {LayerKind::GreaterLayer, Code::GREATER},
    {LayerKind::GreaterEqualLayer, Code::GREATER_EQUAL},
    {LayerKind::LogicalNotLayer, Code::LOGICAL_NOT},
    {LayerKind::LogicalAndLayer, Code::LOGICAL_AND},
    {LayerKind::LogicalOrLayer, Code::LOGICAL_OR},
    {LayerKind::DequantizeLayer, Code::DEQUANTIZE},
    {LayerKind::L2NormLayer, Code::L2_NORMALIZATION},
    {LayerKind::InstanceNormLayer, Code::NEON_INSTANCE_NORMALIZATION},
    {LayerKind::LRNLayer, Code::LOCAL_RESPONSE_NORMALIZATION},
    {LayerKind::LSTMLayer, Code::LSTM},
    {LayerKind::AvgPool2DLayer, Code::AVERAGE_POOL_2D},
    {LayerKind::L2Pool2DLayer, Code::L2_POOL_2D},
    {LayerKind::MaxPool2DLayer, Code::MAX_POOL_2D},
    {LayerKind::QLSTMLayer, Code::QUANTIZED_16BIT_LSTM},
    {LayerKind::QuantizeLayer, Code::QUANTIZE},
    {LayerKind::MeanLayer, Code::MEAN},
    {LayerKind::RequantizeLayer, Code::REQUANTIZE},
    {LayerKind::ReshapeLayer, Code::RESHAPE},
    {LayerKind::AbsLayer, Code::ABS},
    {LayerKind::FloorLayer, Code::FLOOR},
    {LayerKind::NegLayer, Code::NEG},
    {LayerKind::RSqrtLayer, Code::RSQRT},
    {LayerKind::SqrtLayer, Code::SQRT},
    {LayerKind::StridedSliceLayer, Code::STRIDED_SLICE},
    {LayerKind::SpaceToBatchLayer, Code::SPACE_TO_BATCH_ND},
    {LayerKind::SpaceToDepthLayer, Code::SPACE_TO_DEPTH},
    {LayerKind::TransposeLayer, Code::TRANSPOSE},
};

// Returns the code of the driver library's operation that computes this layer, or std::nullopt if
// this backend knows none.
std::optional<Code> FindCode(const Layer& layer) {
  if (layer.Is<PadLayer>()) {
    constexpr uint32_t kPadValue = 2;  // an optional operand
    const bool hasPadValue = AsConstant(layer.GetInput(kPadValue));
    return hasPadValue ? Code::PAD_V2 : Code::PAD;
  }
  if (const auto* resize = layer.As<ResizeLayer>()) {
    if (resize->mode == ResizeMode::kBilinear) return Code::RESIZE_BILINEAR;
    if (resize->mode == ResizeMode::kNearest) return Code::RESIZE_NEAREST_NEIGHBOR;
    return std::nullopt;
  }
  const auto* row = std::ranges::find(kOperations, layer.GetKind(),
                                      [](const auto& operation) { return operation.kind; });
  return row == std::end(kOperations) ? std::nullopt : std::optional(row->code);
}

// Return the parameters of a layer in the form in which the driver library takes them, which
// NeonDriver.h describes. Most operations have none.
uint32_t GetWords(const Layer&) { return 0; }
uint32_t GetWords(const ConcatLayer& layer) { return layer.axis; }
uint32_t GetWords(const ArgMinMaxBase& layer) { return layer.axis; }
int32_t GetWords(const DepthToSpaceLayer& layer) { return layer.blockSize; }
int32_t GetWords(const SpaceToDepthLayer& layer) { return layer.blockSize; }
uint32_t GetWords(const MeanLayer& layer) { return layer.keepDims; }
float GetWords(const EluLayer& layer) { return layer.alpha; }
float GetWords(const InstanceNormLayer& layer) { return layer.epsilon; }
NeonSoftmaxWords GetWords(const SoftMaxLayer& layer) {
  return {layer.beta, static_cast<int32_t>(layer.axis)};
}
NeonLocalResponseWords GetWords(const LRNLayer& layer) {
  return {static_cast<uint32_t>(layer.radius), layer.bias, layer.alpha, layer.beta};
}
NeonResizeWords GetWords(const ResizeLayer& layer) { return {layer.alignCorners, 0}; }
uint32_t GetWords(const LSTMLayer& layer) {
  return layer.activationMode <= ActivationMode::kSigmoid
             ? static_cast<uint32_t>(layer.activationMode)
             : 0;
}
NeonConvolutionWords GetWords(const Conv2DBase& layer) {
  return {.paddingTop = layer.padding.top,
          .paddingBottom = layer.padding.bottom,
          .paddingLeft = layer.padding.left,
          .paddingRight = layer.padding.right,
          .strideWidth = layer.stride.width,
          .strideHeight = layer.stride.height,
          .dilationWidth = layer.dilationRate.width,
          .dilationHeight = layer.dilationRate.height};
}
NeonConvolutionWords GetWords(const GroupConv2DLayer& layer) {
  NeonConvolutionWords words = GetWords(static_cast<const Conv2DBase&>(layer));
  words.groups = layer.numGroups;
  return words;
}
NeonPoolWords GetWords(const Pool2DBase& layer) {
  return {.paddingTop = layer.padding.top,
          .paddingBottom = layer.padding.bottom,
          .paddingLeft = layer.padding.left,
          .paddingRight = layer.padding.right,
          .strideWidth = layer.stride.width,
          .strideHeight = layer.stride.height,
          .windowWidth = layer.filterShape.width,
          .windowHeight = layer.filterShape.height};
}

// The id of a missing tensor. An LSTM has optional inputs. If one of them is nullptr, the driver
// library still gets a description for it, with kAbsentId as the tensor's id.
constexpr uint64_t kAbsentId = ~uint64_t{0};

// Returns the driver library's name for the type of a tensor, or NONE if the library doesn't know
// the type. Some constants without dimensions have types of their own, and so have symmetric Int8
// tensors with a scale for each channel.
NeonDataType GetNeonDataType(const Shape& shape, bool isConstant) {
  const bool isScalar = shape.empty() && isConstant;
  switch (BaseType(shape.type)) {
    case DataType::Boolean:
      return isScalar ? NeonDataType::BOOL : NeonDataType::TENSOR_BOOL8;
    case DataType::Int8:
      if (IsAsymmetric(shape.type)) return NeonDataType::TENSOR_QUANT8_ASYMM_SIGNED;
      if (!IsSymmetric(shape.type)) return NeonDataType::NONE;
      return shape.IsPerChannelQuantized() ? NeonDataType::TENSOR_QUANT8_SYMM_PER_CHANNEL
                                           : NeonDataType::TENSOR_QUANT8_SYMM;
    case DataType::Int16:
      if (IsAsymmetric(shape.type)) return NeonDataType::TENSOR_QUANT16_ASYMM;
      return IsSymmetric(shape.type) ? NeonDataType::TENSOR_QUANT16_SYMM : NeonDataType::NONE;
    case DataType::Int32:
      return isScalar ? NeonDataType::INT32 : NeonDataType::TENSOR_INT32;
    case DataType::UInt8:
      return NeonDataType::TENSOR_QUANT8_ASYMM;
    case DataType::UInt32:
      return NeonDataType::UINT32;
    case DataType::Float16:
      return isScalar ? NeonDataType::FLOAT16 : NeonDataType::TENSOR_FLOAT16;
    case DataType::Float32:
      return isScalar ? NeonDataType::FLOAT32 : NeonDataType::TENSOR_FLOAT32;
    default:
      return NeonDataType::NONE;
  }
}

NeonLifetime GetLifetime(const Tensor& tensor) {
  if (tensor.IsInput()) return NeonLifetime::INPUT;
  if (tensor.IsConstant()) return NeonLifetime::CONSTANT;
  return tensor.IsGraphOutput() ? NeonLifetime::OUTPUT : NeonLifetime::TEMP;
}

}  // namespace

std::optional<NeonParameterBlock> MakeOperation(const Layer& layer) {
  const std::optional<Code> code = FindCode(layer);
  if (!code) return std::nullopt;
  NeonParameterBlock operation{.code = *code};
  Dispatch(layer, [&](const auto& typed) { operation.Set(GetWords(typed)); });
  return operation;
}

// Describes a tensor to the driver library: its role in the graph, its type with scale and zero
// point, and its dimensions.
NeonTensorDesc MakeNeonTensorDesc(const Tensor& tensor, bool isDepthwise) {
  const Shape& shape = tensor.shape;
  NeonTensorDesc record;
  record.id = tensor.GetId();
  record.lifetime = GetLifetime(tensor);
  record.dataType = GetNeonDataType(shape, tensor.IsConstant());
  if (const Constant* constant = AsConstant(&tensor)) {
    record.memoryId = reinterpret_cast<uintptr_t>(constant->data);
  }

  // For the library, only Int8 tensors have a scale for each channel. Others get the first one.
  const bool hasChannelScales =
      shape.IsPerChannelQuantized() && BaseType(shape.type) == DataType::Int8;
  if (hasChannelScales) {
    const llvm::ArrayRef<float> scales = shape.quant.GetScales();  // a view of the tensor's scales
    record.channelDim = isDepthwise ? Dimensions::C : Dimensions::N;  // where output channels are
    record.scalesSize = scales.size();
    record.scales = scales.data();
  } else if (shape.IsQuantized()) {
    record.scale = shape.GetScale();
  }
  if (shape.IsQuantized()) record.zeroPoint = shape.GetZeroPoint();

  record.rank = shape.GetRank();
  std::copy_n(shape.begin(), std::min(shape.size(), record.dims.size()), record.dims.begin());
  return record;
}

// Returns the description of an input that an LSTM doesn't have.
static NeonTensorDesc MakeAbsentTensorDesc() {
  NeonTensorDesc record;
  record.id = kAbsentId;
  return record;
}

// Describes the inputs and outputs of a layer to the driver library. Optional inputs that the layer
// doesn't have are left out. But an LSTM has an entry for each of them, since the library tells its
// inputs apart by their position.
NeonOperandLists BuildNeonOperandLists(const Layer& layer) {
  NeonOperandLists lists;
  const bool isDepthwise = layer.Is<DepthwiseConv2DLayer>();
  llvm::SmallVector<Tensor*, 4> inputs = layer.GetInputTensors();
  // The layer itself says which of its inputs is the first operand, and which the second.
  if (const auto* binary = layer.As<TwoOperandLayer>()) {
    inputs = {binary->GetFirstInput(), binary->GetSecondInput()};
  }

  for (const Tensor* input : inputs) {
    // An input that the layer doesn't have is either nullptr or an invalid tensor.
    const bool isAbsent = !input || input->IsInvalid();
    if (isAbsent && !layer.Is<LSTMLayer>()) continue;
    // An absent input of an LSTM gets a record with the data type NONE, whether it is nullptr or an
    // invalid tensor.
    lists.inputs.push_back(input ? MakeNeonTensorDesc(*input, isDepthwise)
                                 : MakeAbsentTensorDesc());
  }
  for (const OpResult& output : layer.GetOutputs()) {
    lists.outputs.push_back(MakeNeonTensorDesc(output));
  }
  return lists;
}

}  // namespace quiren::neon
