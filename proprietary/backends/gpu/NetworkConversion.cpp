#include "proprietary/backends/gpu/NetworkConversion.h"

#include <algorithm>

#include "common/Arithmetic.h"
#include "common/Log.h"
#include "proprietary/backends/gpu/ArmnnLibManager.h"
#include "qir/Float16.h"

namespace quiren::gpu {
namespace {

using namespace qir;
using Kind = LayerKind;
using Library = ArmnnLibManager;

// Returns the wrapper's name for a data type, or kNone if the wrapper doesn't have it.
ArmnnDataType GetArmnnDataType(DataType type) {
  switch (BaseType(type)) {
    case DataType::Float16:
      return ArmnnDataType::kFloat16;
    case DataType::Float32:
      return ArmnnDataType::kFloat32;
    case DataType::Int32:
      return ArmnnDataType::kSigned32;
    case DataType::Boolean:
      return ArmnnDataType::kBoolean;
    case DataType::UInt8:
      return IsAsymmetric(type) ? ArmnnDataType::kQAsymmU8 : ArmnnDataType::kNone;
    case DataType::Int16:
      return IsSymmetric(type) ? ArmnnDataType::kQSymmS16 : ArmnnDataType::kNone;
    case DataType::Int8:
      if (IsSymmetric(type)) return ArmnnDataType::kQSymmS8;
      return IsAsymmetric(type) ? ArmnnDataType::kQAsymmS8 : ArmnnDataType::kNone;
    default:
      return ArmnnDataType::kNone;
  }
}

// The arguments with which one layer is handed to the wrapper library. With a network, the layer is
// added to it. Without one, the wrapper is asked whether it could run the layer.
class Call {
 public:
  // Describes the inputs that GetOperands returns for `numOperands`, and all outputs.
  Call(const Layer& calledLayer, uint32_t numOperands, ArmnnNetwork* network)
      : layer(calledLayer), library(*Library::GetInstance()), network_(network) {
    for (const Tensor* tensor : GetOperands(layer, numOperands)) {
      inputs.push_back(ToArmnnTensorInfo(tensor));
    }
    for (const OpResult& result : layer.GetOutputs()) outputs.push_back(ToArmnnTensorInfo(&result));
  }

  // Returns the inputs that the wrapper gets as tensors: usually the first `count` ones, or all for
  // kAnyNumber. For an LSTMLayer or a QLSTMLayer, these are the input and the two states of the
  // previous run, while ExtraOperands has the weights.
  static llvm::SmallVector<const Tensor*, 4> GetOperands(const Layer& layer, uint32_t count) {
    if (layer.Is<LSTMLayer>()) {
      constexpr uint32_t kPreviousOutputState = 18, kPreviousCellState = 19;
      return {layer.GetInput(0), layer.GetInput(kPreviousOutputState),
              layer.GetInput(kPreviousCellState)};
    }
    if (layer.Is<QLSTMLayer>()) {
      constexpr uint32_t kPreviousCellState = 13, kPreviousOutput = 14;
      return {layer.GetInput(0), layer.GetInput(kPreviousCellState),
              layer.GetInput(kPreviousOutput)};
    }
    if (const auto* binary = layer.As<ElementWiseBase>()) {
      return {binary->GetFirstInput(), binary->GetSecondInput()};
    }
    llvm::SmallVector<const Tensor*, 4> operands;
    for (uint32_t i = 0; i < std::min(count, layer.GetNumInputs()); ++i) {
      operands.push_back(layer.GetInput(i));
    }
    return operands;
  }

  // Calls the wrapper's function for the operation, either the one that adds it to the network or
  // the one that verifies it. Returns whether the wrapper accepts the operation.
  template <typename... Operands>
  bool Invoke(const ArmnnOperation<Operands...>& operation,
              std::type_identity_t<Operands>... operands) const {
    return network_ ? operation.add(network_, operands...) : operation.verify(operands...);
  }

  // Returns the values of input i, a constant. The result is empty if the input isn't constant, or
  // has fewer than `minCount` values.
  llvm::ArrayRef<int32_t> GetIntegers(uint32_t i, size_t minCount = 1) const {
    const auto values = GetConstantValues<int32_t>(layer.GetInput(i));
    return values.size() >= minCount ? values : llvm::ArrayRef<int32_t>();
  }

  const ArmnnTensorInfo* in(size_t i = 0) const { return &inputs[i]; }
  const ArmnnTensorInfo* out() const { return &outputs[0]; }

  const Layer& layer;
  const Library& library;
  llvm::SmallVector<ArmnnTensorInfo, 4> inputs;
  llvm::SmallVector<ArmnnTensorInfo, 4> outputs;

 private:
  ArmnnNetwork* network_;
};

// Each function below with the parameter `call` hands a layer to the wrapper. Each function is
// for one kind of layer, or for several similar kinds. It returns false if the wrapper refuses the
// layer, or if the layer can't be described to the wrapper, for example because an operand isn't
// constant.

// Positions of the operands of convolutions and fully connected layers.
constexpr uint32_t kFilter = 1, kBias = 2;
// Positions of the operands of a PadLayer.
constexpr uint32_t kPadWidths = 1, kPadValue = 2;

template <ArmnnActivation function, int a = 0, int b = 0>
bool Activation(const Call& call) {
  const ArmnnActivationParams params{function, a, b};
  return call.Invoke(call.library.activation, call.in(), call.out(), &params);
}

bool Elu(const Call& call) {
  const ArmnnActivationParams params{ArmnnActivation::kElu, call.layer.As<EluLayer>()->alpha, 0};
  return call.Invoke(call.library.activation, call.in(), call.out(), &params);
}

bool PRelu(const Call& call) {
  return call.Invoke(call.library.prelu, call.in(), call.out(), call.in(1));
}

bool SoftMax(const Call& call) {
  const auto& layer = *call.layer.As<SoftMaxLayer>();
  const ArmnnSoftmaxParams params{layer.beta, static_cast<int32_t>(layer.axis)};
  return call.Invoke(call.library.softmax, call.in(), call.out(), &params);
}

template <ArmnnArgMinMax function>
bool ArgMinMax(const Call& call) {
  const auto axis = static_cast<int32_t>(call.layer.As<ArgMinMaxBase>()->axis);
  const ArmnnArgMinMaxParams params{function, axis};
  return call.Invoke(call.library.arg_min_max, call.in(), call.out(), &params);
}

// Hands a BatchToSpaceLayer or a SpaceToBatchLayer to the wrapper.
template <auto operation>
bool BatchSpace(const Call& call) {
  // The height and the width of a block, and the paddings or crops on the four sides.
  constexpr uint32_t kBlock = 1, kEdges = 2;  // positions of the operands
  const auto block = call.GetIntegers(kBlock, /*minCount=*/2);
  const auto edges = call.GetIntegers(kEdges, /*minCount=*/4);
  if (block.empty() || edges.empty()) return false;
  ArmnnBatchSpaceParams params;
  std::copy_n(block.begin(), 2, params.block);
  std::copy_n(edges.begin(), 4, params.edges);
  return call.Invoke(call.library.*operation, call.in(), call.out(), &params);
}

// Hands a DepthToSpaceLayer or a SpaceToDepthLayer to the wrapper.
template <typename LayerType, auto operation>
bool DepthSpace(const Call& call) {
  const ArmnnDepthSpaceParams params{static_cast<uint32_t>(call.layer.As<LayerType>()->blockSize)};
  return call.Invoke(call.library.*operation, call.in(), call.out(), &params);
}

bool Concat(const Call& call) {
  return call.Invoke(call.library.concat, call.inputs.data(), call.inputs.size(), call.out(),
                     &call.layer.As<ConcatLayer>()->axis);
}

bool Split(const Call& call) {
  return call.Invoke(call.library.split, call.in(), call.outputs.data(), call.outputs.size(),
                     &call.layer.As<SplitLayer>()->axis);
}

// Returns the parameters of a convolution or a pooling with only paddings and strides set.
template <typename Params>
Params MakeWindowParams(const NNPadding& padding, const NNSize& stride) {
  Params params;
  params.padLeft = padding.left;
  params.padRight = padding.right;
  params.padTop = padding.top;
  params.padBottom = padding.bottom;
  params.strideX = stride.width;
  params.strideY = stride.height;
  return params;
}

// Returns the parameters of a convolution with paddings, strides and dilation set.
template <typename Params>
Params MakeDilatedParams(const Conv2DBase& layer) {
  auto params = MakeWindowParams<Params>(layer.padding, layer.stride);
  params.dilationX = layer.dilationRate.width;
  params.dilationY = layer.dilationRate.height;
  return params;
}

bool Convolution(const Call& call) {
  const auto& layer = *call.layer.As<Conv2DLayer>();
  const auto params = MakeDilatedParams<ArmnnConv2dParams>(layer);
  return call.Invoke(call.library.conv2d, call.in(), call.out(), call.in(kFilter), call.in(kBias),
                     &params);
}

bool DepthwiseConvolution(const Call& call) {
  const auto& layer = *call.layer.As<DepthwiseConv2DLayer>();
  const auto params = MakeDilatedParams<ArmnnDepthwiseConv2dParams>(layer);
  return call.Invoke(call.library.dw_conv2d, call.in(), call.out(), call.in(kFilter),
                     call.in(kBias), &params);
}

bool GroupedConvolution(const Call& call) {
  const auto& layer = *call.layer.As<GroupConv2DLayer>();
  auto params = MakeDilatedParams<ArmnnConv2dParams>(layer);
  params.groupCount = layer.numGroups;
  return call.Invoke(call.library.grouped_conv2d, call.in(), call.out(), call.in(kFilter),
                     call.in(kBias), &params);
}

// Hands a TransposeConv2DLayer to the wrapper, whose parameters for it have no dilation.
bool TransposedConvolution(const Call& call) {
  const auto& layer = *call.layer.As<TransposeConv2DLayer>();
  const auto params = MakeWindowParams<ArmnnTransposeConv2dParams>(layer.padding, layer.stride);
  return call.Invoke(call.library.transpose_conv2d, call.in(), call.out(), call.in(kFilter),
                     call.in(kBias), &params);
}

bool FullyConnected(const Call& call) {
  return call.Invoke(call.library.fully_connected, call.in(), call.out(), call.in(kFilter),
                     call.in(kBias));
}

template <ArmnnPooling algorithm>
bool Pooling(const Call& call) {
  const auto& layer = *call.layer.As<Pool2DBase>();
  auto params = MakeWindowParams<ArmnnPoolingParams>(layer.padding, layer.stride);
  params.algorithm = algorithm;
  params.poolWidth = layer.filterShape.width;
  params.poolHeight = layer.filterShape.height;
  return call.Invoke(call.library.pooling, call.in(), call.out(), &params);
}

template <auto operation>
bool Binary(const Call& call) {
  return call.Invoke(call.library.*operation, call.in(0), call.in(1), call.out());
}

// Hands a layer with one input and no parameters to `operation`, a function of the wrapper library.
template <auto operation>
bool WithoutParams(const Call& call) {
  return call.Invoke(call.library.*operation, call.in(), call.out());
}

template <ArmnnUnary operation>
bool Unary(const Call& call) {
  const ArmnnUnaryParams params{operation};
  return call.Invoke(call.library.elementwise_unary, call.in(), call.out(), &params);
}

// Returns the value of a constant of floats whose elements are all the same. Returns std::nullopt
// if they differ, or if the tensor isn't such a constant.
std::optional<float> GetUniformValue(const Tensor* tensor) {
  const auto areAllEqual = [](const auto& values) {
    return !values.empty() &&
           std::ranges::all_of(values, [&](auto value) { return value == values.front(); });
  };
  const auto floats = GetConstantValues<float>(tensor);
  if (BaseType(tensor->shape.type) == DataType::Float32 && areAllEqual(floats)) {
    return floats.front();
  }
  // Half-precision floats are stored as 16-bit numbers.
  const auto halves = GetConstantValues<uint16_t>(tensor);
  if (BaseType(tensor->shape.type) == DataType::Float16 && areAllEqual(halves)) {
    return Float16::ToFloat(halves.front());
  }
  return std::nullopt;
}

// Hands an instance normalisation to the wrapper, which takes one gamma and one beta for all
// channels. So layers whose channels have different ones are refused.
bool InstanceNorm(const Call& call) {
  const auto gamma = GetUniformValue(call.layer.GetInput(1));
  const auto beta = GetUniformValue(call.layer.GetInput(2));
  if (!gamma || !beta) return false;
  const ArmnnInstanceNormParams params{*gamma, *beta, call.layer.As<InstanceNormLayer>()->epsilon};
  return call.Invoke(call.library.instance_norm, call.in(), call.out(), &params);
}

// Inputs of a layer that follow each other, by the positions of the first and the last one.
struct InputRange {
  uint32_t first, last;
};

// Weights and biases of a recurrent layer, in the form in which the wrapper takes them: an array of
// pointers, which are nullptr for inputs that are absent or that the wrapper can't take.
struct ExtraOperands {
  ExtraOperands(const Layer& layer, std::initializer_list<InputRange> ranges) {
    for (const InputRange& range : ranges) {
      for (uint32_t i = range.first; i <= range.last; ++i) {
        infos.push_back(ToArmnnTensorInfo(layer.GetInput(i)));
      }
    }
    for (const ArmnnTensorInfo& info : infos) {
      operands.push_back(info.dataType == ArmnnDataType::kNone ? nullptr : &info);
    }
  }
  llvm::SmallVector<ArmnnTensorInfo, kArmnnLstmExtras> infos;
  llvm::SmallVector<ArmnnOperand, kArmnnLstmExtras> operands;
};

// Returns the wrapper's number for an activation. The wrapper numbers them as ActivationMode does.
// Modes that it doesn't have count as ReLU.
uint32_t GetArmnnLstmActivation(ActivationMode mode) {
  constexpr auto kLastMode = static_cast<uint32_t>(ActivationMode::kSigmoid);
  const auto number = static_cast<uint32_t>(mode);
  return number <= kLastMode ? number : static_cast<uint32_t>(ActivationMode::kReLU);
}

// Returns the value of a Float32 constant that limits other values. Returns 0, which means no
// limit, if there is no constant, or if it is in half precision.
float GetLimit(const Tensor* constant) {
  const auto values = GetConstantValues<float>(constant);
  return values.empty() ? 0 : values.front();
}

// Returns the activation and the limits of an LSTM cell.
ArmnnLstmParams MakeLstmParams(const LSTMLayer& layer) {
  constexpr uint32_t kCellLimit = 20, kProjectionLimit = 21;  // positions of the layer's inputs
  return {.activation = GetArmnnLstmActivation(layer.activationMode),
          .cellClip = GetLimit(layer.GetInput(kCellLimit)),
          .projectionClip = GetLimit(layer.GetInput(kProjectionLimit))};
}

// Hands an LSTM cell to the wrapper. The layer has these inputs:
//
//   0         the data
//   1 to 17   weights and biases
//   18, 19    the output state and the cell state of the previous run
//   20, 21    limits
//   22 to 25  weights of the normalisation
bool Lstm(const Call& call) {
  constexpr InputRange kWeightsAndBiases{.first = 1, .last = 17};
  constexpr InputRange kNormalisationWeights{.first = 22, .last = 25};
  const ExtraOperands weights(call.layer, {kWeightsAndBiases, kNormalisationWeights});
  const ArmnnLstmParams limitsAndActivation = MakeLstmParams(*call.layer.As<LSTMLayer>());

  // `call` only has the data and the two states, which are the layer's inputs 0, 18 and 19.
  const ArmnnTensorInfo *data = call.in(0), *outputState = call.in(1), *cellState = call.in(2);
  return call.Invoke(call.library.lstm, data, outputState, cellState, call.outputs.data(),
                     call.outputs.size(), weights.operands.data(), &limitsAndActivation);
}

bool QLstm(const Call& call) {
  constexpr InputRange kWeightsAndBiases{.first = 1, .last = 12};
  const ExtraOperands extras(call.layer, {kWeightsAndBiases});
  return call.Invoke(call.library.qlstm, call.in(0), call.in(1), call.in(2), call.outputs.data(),
                     call.outputs.size(), extras.operands.data());
}

// Hands a PadLayer, which puts a border around its input, to the wrapper. The wrapper has two
// operations for that: one takes the value of the border, and the other always uses 0.
bool Pad(const Call& call) {
  ArmnnPadParams params;

  // The layer can have a constant for the value of the border. Without one, the value is 0.
  const bool hasBorderValue = AsConstant(call.layer.GetInput(kPadValue));
  if (hasBorderValue) {
    const std::optional<float> value = GetPadValue(*call.layer.As<PadLayer>());
    if (!value) {  // the wrapper can't take the constant
      LogWarning("Operation has invalid inputs: type mismatch");
      return false;
    }
    params.value = *value;
  }

  // The layer and the wrapper have the widths of the border in the same order: for each dimension,
  // the one before the data and the one behind it.
  const auto widths = call.GetIntegers(kPadWidths);
  if (widths.empty() || widths.size() > std::size(params.pads)) return false;
  std::ranges::copy(widths, params.pads);

  const auto& operation = hasBorderValue ? call.library.pad_v2 : call.library.pad;
  return call.Invoke(operation, call.in(), call.out(), &params);
}

bool Mean(const Call& call) {
  const auto axes = call.GetIntegers(1);
  if (axes.empty()) return false;
  const ArmnnMeanParams params{axes.data(), static_cast<uint32_t>(axes.size()),
                               call.layer.As<MeanLayer>()->keepDims};
  return call.Invoke(call.library.mean, call.in(), call.out(), &params);
}

bool Resize(const Call& call) {
  const Shape& shape = call.layer.GetOutput()->shape;
  if (shape.GetRank() < 4) return false;
  const bool isBilinear = call.layer.As<ResizeLayer>()->mode == ResizeMode::kBilinear;
  const ArmnnResizeParams params{shape[Dimensions::W], shape[Dimensions::H], isBilinear ? 0u : 1u};
  return call.Invoke(call.library.resize, call.in(), call.out(), &params);
}

// Hands a StridedSliceLayer, which copies every nth element of its input, to the wrapper. The
// wrapper wants to know where the slice ends, which follows from its extents.
bool StridedSlice(const Call& call) {
  const Shape& shape = call.layer.GetOutput()->shape;
  constexpr uint32_t kBegin = 1, kStride = 2;  // positions of the operands
  const auto begin = call.GetIntegers(kBegin, /*minCount=*/shape.GetRank());
  const auto stride = call.GetIntegers(kStride, /*minCount=*/shape.GetRank());
  if (begin.empty() || stride.empty()) return false;
  const auto end = GetSliceEnd(shape, begin, stride);
  const ArmnnStridedSliceParams params{.begin = begin.data(),
                                       .beginCount = static_cast<uint32_t>(begin.size()),
                                       .end = end.data(),
                                       .endCount = static_cast<uint32_t>(end.size()),
                                       .stride = stride.data(),
                                       .strideCount = static_cast<uint32_t>(stride.size())};
  return call.Invoke(call.library.strided_slice, call.in(), call.out(), &params);
}

bool Transpose(const Call& call) {
  const auto order = call.GetIntegers(1);
  if (order.empty()) return false;
  return call.Invoke(call.library.transpose, call.in(), call.out(),
                     reinterpret_cast<const uint32_t*>(order.data()), order.size());
}

// The kinds of layers that can be converted. For each kind, `call` is the function that hands a
// layer to the wrapper. The wrapper gets the first `numOperands` inputs of the layer as tensors. If
// it needs another input, such as the axes of a MeanLayer, it gets the values as a parameter. Such
// an input must be constant. An LSTMLayer and a QLSTMLayer are different: see GetOperands and
// ExtraOperands.
constexpr struct Conversion {
  Kind kind;
  uint32_t numOperands;
  bool (*call)(const Call&);
} kConversions[] = {
    {Kind::ReLULayer, 1, Activation<ArmnnActivation::kReLu>},
    {Kind::ReLU1Layer, 1, Activation<ArmnnActivation::kBoundedReLu, 1, -1>},
    {Kind::ReLU6Layer, 1, Activation<ArmnnActivation::kBoundedReLu, 6>},
    {Kind::SigmoidLayer, 1, Activation<ArmnnActivation::kSigmoid>},
    {Kind::TanhLayer, 1, Activation<ArmnnActivation::kTanH, 1, 1>},
    {Kind::EluLayer, 1, Elu},
    {Kind::PReluLayer, 2, PRelu},
    {Kind::SoftMaxLayer, 1, SoftMax},
    {Kind::HardSwishLayer, 1, Activation<ArmnnActivation::kHardSwish>},
    {Kind::ArgMaxLayer, 1, ArgMinMax<ArmnnArgMinMax::kMax>},
    {Kind::ArgMinLayer, 1, ArgMinMax<ArmnnArgMinMax::kMin>},
    {Kind::BatchToSpaceLayer, 1, BatchSpace<&Library::batch_to_space>},
    {Kind::ConcatLayer, kAnyNumber, Concat},
    {Kind::Conv2DLayer, 3, Convolution},
    {Kind::DepthwiseConv2DLayer, 3, DepthwiseConvolution},
    {Kind::GroupConv2DLayer, 3, GroupedConvolution},
    {Kind::TransposeConv2DLayer, 3, TransposedConvolution},
    {Kind::FullyConnectedLayer, 3, FullyConnected},
    {Kind::DepthToSpaceLayer, 1, DepthSpace<DepthToSpaceLayer, &Library::depth_to_space>},
    {Kind::ElementWiseAddLayer, 2, Binary<&Library::addition>},
    {Kind::ElementWiseDivLayer, 2, Binary<&Library::division>},
    {Kind::ElementWiseMaxLayer, 2, Binary<&Library::maximum>},
    {Kind::ElementWiseMinLayer, 2, Binary<&Library::minimum>},
    {Kind::ElementWiseMulLayer, 2, Binary<&Library::mul>},
    {Kind::ElementWiseSubLayer, 2, Binary<&Library::sub>},
    {Kind::DequantizeLayer, 1, WithoutParams<&Library::dequantize>},
    {Kind::InstanceNormLayer, 1, InstanceNorm},
    {Kind::LSTMLayer, 3, Lstm},
    {Kind::PadLayer, 1, Pad},
    {Kind::AvgPool2DLayer, 1, Pooling<ArmnnPooling::kAverage>},
    {Kind::L2Pool2DLayer, 1, Pooling<ArmnnPooling::kL2>},
    {Kind::MaxPool2DLayer, 1, Pooling<ArmnnPooling::kMax>},
    {Kind::QLSTMLayer, 3, QLstm},
    {Kind::QuantizeLayer, 1, WithoutParams<&Library::quantize>},
    {Kind::MeanLayer, 1, Mean},
    {Kind::ReshapeLayer, 1, WithoutParams<&Library::reshape>},
    {Kind::ResizeLayer, 1, Resize},
    {Kind::AbsLayer, 1, Unary<ArmnnUnary::kAbs>},
    {Kind::NegLayer, 1, Unary<ArmnnUnary::kNeg>},
    {Kind::RSqrtLayer, 1, Unary<ArmnnUnary::kRsqrt>},
    {Kind::SqrtLayer, 1, Activation<ArmnnActivation::kSqrt>},
    {Kind::StridedSliceLayer, 1, StridedSlice},
    {Kind::SpaceToBatchLayer, 1, BatchSpace<&Library::space_to_batch>},
    {Kind::SpaceToDepthLayer, 1, DepthSpace<SpaceToDepthLayer, &Library::space_to_depth>},
    {Kind::SplitLayer, 1, Split},
    {Kind::TransposeLayer, 1, Transpose},
};

// Returns nullptr for a kind that isn't in the table above.
const Conversion* FindConversion(Kind kind) {
  const Conversion* conversion = std::ranges::find(kConversions, kind, &Conversion::kind);
  return conversion != std::end(kConversions) ? conversion : nullptr;
}

// Adds `tensors` to a network, as its inputs or as its outputs. `entry` is the wrapper's function
// that adds one of them: armnn_add_input or armnn_add_output.
template <auto entry>
void AddInputsOrOutputs(ArmnnNetwork* network, llvm::ArrayRef<const Tensor*> tensors) {
  for (uint32_t id = 0; id < tensors.size(); ++id) {
    const ArmnnTensorInfo info = ToArmnnTensorInfo(tensors[id]);
    (Library::GetInstance()->*entry)(network, &info, &id);
  }
}

// Returns the first value as a float, or std::nullopt if there are none.
template <typename T>
std::optional<float> GetFirst(llvm::ArrayRef<T> values) {
  if (values.empty()) return std::nullopt;
  return values.front();
}

// Returns whether a conversion to float and back gives the same number. That isn't certain, since a
// float has only 24 significant bits.
bool IsUnchangedByFloat(int32_t number) {
  return SaturatingCast<int32_t>(static_cast<float>(number)) == number;
}

}  // namespace

// Describes a tensor to the wrapper: its type, extents, scales and constant data. The type is kNone
// if the wrapper can't take the tensor.
ArmnnTensorInfo ToArmnnTensorInfo(const Tensor* tensor) {
  ArmnnTensorInfo info;
  if (!tensor) return info;
  const Shape& shape = tensor->shape;
  info.id = tensor->GetId();
  info.rank = std::max(shape.GetRank(), 1u);  // a scalar has one dimension of extent 1
  info.dims[0] = 1;
  std::copy_n(shape.begin(), std::min(shape.GetRank(), info.kMaxRank), info.dims);
  info.byteSize = shape.GetByteSize();
  if (shape.GetRank() <= info.kMaxRank && !shape.quant.HasVaryingOffsets()) {
    info.dataType = GetArmnnDataType(shape.type);
  }
  if (shape.IsQuantized()) {
    info.scales = shape.quant.GetScales().data();
    // The wrapper expects this number as a float.
    info.scaleCount = static_cast<float>(shape.quant.GetScales().size());
    info.zeroPoint = shape.GetZeroPoint();
    if (shape.IsPerChannelQuantized()) info.scaleDimension = 0;
  }
  if (const Constant* constant = AsConstant(tensor)) info.data = constant->data;
  return info;
}

void AddArmnnInputs(ArmnnNetwork* network, llvm::ArrayRef<const Tensor*> tensors) {
  AddInputsOrOutputs<&Library::armnn_add_input>(network, tensors);
}

void AddArmnnOutputs(ArmnnNetwork* network, llvm::ArrayRef<const Tensor*> tensors) {
  AddInputsOrOutputs<&Library::armnn_add_output>(network, tensors);
}

bool AddArmnnLayer(ArmnnNetwork* network, const Layer& layer) {
  if (layer.Is<OutputLayer>()) return true;
  if (const Conversion* conversion = FindConversion(layer.GetKind())) {
    return conversion->call(Call(layer, conversion->numOperands, network));
  }
  LogWarning("{} in GPU backend is not supported", layer.GetKindName());
  return false;
}

bool VerifyArmnnLayer(const Layer& layer) {
  const Conversion* conversion = FindConversion(layer.GetKind());
  return conversion && conversion->call(Call(layer, conversion->numOperands, /*network=*/nullptr));
}

std::optional<llvm::SmallVector<const Tensor*, 4>> GetArmnnOperands(const Layer& layer) {
  const Conversion* conversion = FindConversion(layer.GetKind());
  if (!conversion) return std::nullopt;
  auto operands = Call::GetOperands(layer, conversion->numOperands);
  for (const OpResult& result : layer.GetOutputs()) operands.push_back(&result);
  return operands;
}

// Returns the value of the border that a PadLayer puts around its input, or 0 if the layer has no
// constant for it. Returns std::nullopt if the constant is empty, or if the switch below lacks its
// type. The wrapper takes the value as a float. So this function also returns std::nullopt for an
// Int32 such as 16777217, which becomes another number if it is converted to a float and back.
std::optional<float> GetPadValue(const PadLayer& layer) {
  const Constant* value = AsConstant(layer.GetInput(kPadValue));
  if (!value) return 0;
  switch (BaseType(value->shape.type)) {
    case DataType::Float32:
      return GetFirst(value->GetValues<float>());
    case DataType::UInt8:
      return GetFirst(value->GetValues<uint8_t>());
    case DataType::Int32: {
      const auto numbers = value->GetValues<int32_t>();
      if (!numbers.empty() && !IsUnchangedByFloat(numbers.front())) return std::nullopt;
      return GetFirst(numbers);
    }
    case DataType::Float16: {
      // Half-precision floats are stored as 16-bit numbers.
      const auto halves = value->GetValues<uint16_t>();
      if (halves.empty()) return std::nullopt;
      return Float16::ToFloat(halves.front());
    }
    default:
      return std::nullopt;
  }
}

// Returns the end of a slice in each dimension, for ArmnnStridedSliceParams. `output` has the
// extents of the slice. The end is begin + extent * stride, or begin + extent * stride - extent if
// the first formula gives a negative number. For example, with begin 4, extent 5 and stride -1, the
// first formula gives 4 - 5 = -1, so the end is -1 - 5 = -6. Such a negative end can be wrong, see
// ArmnnStridedSliceParams.
llvm::SmallVector<int32_t, 5> GetSliceEnd(const Dimensions& output, llvm::ArrayRef<int32_t> begin,
                                          llvm::ArrayRef<int32_t> stride) {
  llvm::SmallVector<int32_t, 5> end;
  for (uint32_t i = 0; i < output.GetRank(); ++i) {
    const int64_t extent = output[i];
    const int64_t position = begin[i] + extent * stride[i];
    end.push_back(static_cast<int32_t>(position < 0 ? position - extent : position));
  }
  return end;
}

}  // namespace quiren::gpu
