#include "proprietary/backends/kipu/OpDescription.h"

#include <algorithm>

#include "common/Log.h"
#include "proprietary/backends/kipu/NetworkInfo.h"
#include "qir/LayerQueries.h"

namespace quiren::kipu {
namespace {

using qir::LayerKind;
using Params = std::shared_ptr<KipuOpParams>;

Size2D MakeSize(const NNSize& size) { return {size.width, size.height}; }

Borders MakeBorders(const NNPadding& padding) {
  const auto pair = [](uint32_t before, uint32_t after) {
    return std::pair(static_cast<int32_t>(before), static_cast<int32_t>(after));
  };
  return {{0, 0}, pair(padding.top, padding.bottom), pair(padding.left, padding.right), {0, 0}};
}

// Each function Make...() below creates the parameters of a layer's operation. The template
// argument kKind is the params::Kind of the parameters. The functions return nullptr if the
// parameters can't express what the layer does.

// Creates parameters with their default values.
template <uint32_t kKind, class LayerParams = KipuOpParams>
Params MakeDefault(const qir::Layer&) {
  return std::make_shared<LayerParams>(kKind);
}

// CopyParams() and Make() create parameters, and set them by one of the functions Copy...() below.
template <class Layer, class LayerParams>
Params CopyParams(uint32_t kind, const qir::Layer& layer,
                  void (*copy)(const Layer& from, LayerParams& to)) {
  const auto params = std::make_shared<LayerParams>(kind);
  copy(*layer.As<Layer>(), *params);
  return params;
}
template <uint32_t kKind, auto kCopy>
Params Make(const qir::Layer& layer) {
  return CopyParams(kKind, layer, kCopy);
}

// Creates the parameters of an ordinary, a depthwise or a transposed convolution. Returns nullptr
// for a transposed one with dilation, which isn't supported.
template <uint32_t kKind>
Params MakeConvolution(const qir::Layer& layer) {
  const auto& convolution = *layer.As<qir::Conv2DBase>();
  const auto params = std::make_shared<ConvolutionParams>(kKind);
  params->padding = MakeBorders(convolution.padding);
  params->stride = MakeSize(convolution.stride);
  params->dilation = MakeSize(convolution.dilationRate);
  if (layer.Is<qir::DepthwiseConv2DLayer>()) params->depthMultiplier = GetDepthMultiplier(layer);
  const bool isDilated = convolution.dilationRate != NNSize{1, 1};
  return layer.Is<qir::TransposeConv2DLayer>() && isDilated ? nullptr : params;
}

void CopyPool(const qir::Pool2DBase& from, PoolParams& to) {
  to.padding = MakeBorders(from.padding);
  to.stride = MakeSize(from.stride);
  to.window = MakeSize(from.filterShape);
}

template <class Layer>
void CopySoftMax(const Layer& from, SoftMaxParams& to) {
  to.beta = from.beta;
  to.axis = from.axis;
}

template <class Layer>
void CopyBlock(const Layer& from, BlockParams& to) {
  to.blockSize = from.blockSize;
}

template <class Layer, class LayerParams>
void CopyAxis(const Layer& from, LayerParams& to) {
  to.axis = from.axis;
}

void CopyReduce(const qir::ReduceBase& from, ReduceParams& to) { to.keepDims = from.keepDims; }

void CopyLRN(const qir::LRNLayer& from, LRNParams& to) {
  to.radius = from.radius;
  to.bias = from.bias;
  to.alpha = from.alpha;
  to.beta = from.beta;
}

// Creates the parameters of a resize. Returns nullptr unless it is bilinear and `halfPixelCenters`
// is false.
template <uint32_t kKind>
Params MakeResize(const qir::Layer& layer) {
  const auto& resize = *layer.As<qir::ResizeLayer>();
  const auto params = std::make_shared<ResizeParams>(kKind);
  params->alignCorners = resize.alignCorners;
  return resize.mode == qir::ResizeMode::kBilinear && !resize.halfPixelCenters ? params : nullptr;
}

void CopyReshape(const qir::ReshapeLayer& from, ReshapeParams& to) {
  to.dimensions = Shape(from.GetOutput()->shape.begin(), from.GetOutput()->shape.end());
}

void CopySplit(const qir::SplitLayer& from, SplitParams& to) {
  to.outputCount = from.GetNumOutputs();
}

void CopyBatchMatMul(const qir::BatchMatMulLayer& from, BatchMatMulParams& to) {
  to.transposesFirst = from.adj_x;
  to.transposesSecond = from.adj_y;
}

void CopyChannelShuffle(const qir::ChannelShuffleLayer& from, ChannelShuffleParams& to) {
  to.numGroups = from.numGroups;
  to.axis = from.axis;
}

void CopyRoiAlign(const qir::RoiAlignLayer& from, RoiAlignParams& to) {
  to.heightRatio = from.heightRatio;
  to.widthRatio = from.widthRatio;
  to.samplingHeight = from.samplingHeight;
  to.samplingWidth = from.samplingWidth;
}

void CopyBoxNmsLimit(const qir::BoxNmsLimitLayer& from, BoxNmsLimitParams& to) {
  to.scoreThreshold = from.scoreThreshold;
  to.maxNumBox = from.maxNumBox;
  to.kernelKind = from.kernelKind;
  to.IoUThreshold = from.IoUThreshold;
  to.sigma = from.sigma;
  to.nmsScoreThreshold = from.nmsScoreThreshold;
}

void CopyQLSTMV2(const qir::QLSTMV2Layer& from, QLSTMV2Params& to) {
  to.cellClip = from.cellClip;
  to.projectionClip = from.projectionClip;
  to.scaleInputGate = from.scaleInputGate;
  to.scaleForgetGate = from.scaleForgetGate;
  to.scaleCellGate = from.scaleCellGate;
  to.scaleOutputGate = from.scaleOutputGate;
  to.zeroPointHiddenState = from.zeroPointHiddenState;
  to.scaleHiddenState = from.scaleHiddenState;
  to.selfUpdate = from.selfUpdate;
}

void CopyGenerateProposals(const qir::GenerateProposalsLayer& from, GenerateProposalsParams& to) {
  to.spatialHeight = from.spatialHeight;
  to.spatialWidth = from.spatialWidth;
  to.preNMSTopN = from.preNMSTopN;
  to.postNMSTopN = from.postNMSTopN;
  to.iouThreshold = from.iouThreshold;
  to.minSize = from.minSize;
}

// Returns the number by which the KIPU's operation for casts knows a type. Returns std::nullopt and
// logs the reason if the operation doesn't support the type. `operand` is "input" or "output", for
// the log.
std::optional<CastType> GetCastType(qir::DataType type, const char* operand) {
  switch (BaseType(type)) {
    case qir::DataType::Float32:
      return CastType::kFloat32;
    case qir::DataType::Float16:
      return CastType::kFloat16;
    case qir::DataType::Int32:
      return CastType::kInt32;
    case qir::DataType::UInt8:
      return CastType::kUInt8;
    case qir::DataType::Int64:
      return CastType::kInt64;
    case qir::DataType::Boolean:
      return CastType::kBoolean;
    case qir::DataType::Int16:
      return CastType::kInt16;
    case qir::DataType::Int8:
      return CastType::kInt8;
    case qir::DataType::Double:
      return CastType::kDouble;
    case qir::DataType::UInt64:
      return CastType::kUInt64;
    default:
      LogInfo("QirConverter::CastLayer Not expected {} type:{}", operand,
              static_cast<int>(BaseType(type)));
      return std::nullopt;
  }
}

// Creates the parameters of a layer that converts elements to another type. Returns nullptr if the
// KIPU doesn't support one of the two types.
template <uint32_t kKind>
Params MakeCast(const qir::Layer& layer) {
  const auto input = GetCastType(layer.GetInput(0)->shape.type, "input");
  const auto output = input ? GetCastType(layer.GetOutput()->shape.type, "output") : std::nullopt;
  if (!output) return nullptr;
  const auto params = std::make_shared<CastParams>(kKind);
  params->input = *input;
  params->output = *output;
  return params;
}

// Creates the parameters of a layer that cuts boxes out of an image and resizes them. Returns
// nullptr if the KIPU doesn't support the way in which it interpolates.
template <uint32_t kKind>
Params MakeCropAndResize(const qir::Layer& layer) {
  const auto& crop = *layer.As<qir::CropAndResizeLayer>();
  const auto params = std::make_shared<CropAndResizeParams>(kKind);
  params->extrapolationValue = crop.extrapolationValue;
  params->method = static_cast<uint32_t>(crop.mode);
  if (crop.mode <= qir::ResizeMode::kNearest) return params;
  LogInfo("QirConverter::CropAndResizeLayer: Unsupport Mode:{}", params->method);
  return nullptr;
}

// A row of the table that tells which operation computes a kind of layer.
struct Conversion {
  LayerKind kind;
  int32_t type;                                       // an op::Type
  Params (*makeParams)(const qir::Layer&) = nullptr;  // nullptr if the operation has no parameters
};
constexpr Conversion kConversions[] = {
    {LayerKind::ReLULayer, op::kReLU},
    {LayerKind::ReLU1Layer, op::kReLU1},
    {LayerKind::ReLU6Layer, op::kReLU6},
    {LayerKind::SigmoidLayer, op::kSigmoid},
    {LayerKind::TanhLayer, op::kTanh},
    {LayerKind::PReluLayer, op::kPReLU},
    {LayerKind::SoftMaxLayer, op::kSoftMax, Make<params::kSoftMax, CopySoftMax<qir::SoftMaxLayer>>},
    {LayerKind::LogSoftMaxLayer, op::kLogSoftMax,
     Make<params::kLogSoftMax, CopySoftMax<qir::LogSoftMaxLayer>>},
    {LayerKind::ArgMaxLayer, op::kArgMax},
    {LayerKind::ArgMinLayer, op::kArgMin},
    {LayerKind::BatchMatMulLayer, op::kBatchMatMul, Make<params::kBatchMatMul, CopyBatchMatMul>},
    {LayerKind::BatchToSpaceLayer, op::kBatchToSpace, MakeDefault<params::kBatchToSpace>},
    {LayerKind::BoxNmsLimitLayer, op::kBoxNmsLimit, Make<params::kBoxNmsLimit, CopyBoxNmsLimit>},
    {LayerKind::BboxTransformLayer, op::kBboxTransform, MakeDefault<params::kBboxTransform>},
    {LayerKind::ChannelShuffleLayer, op::kChannelShuffle,
     Make<params::kChannelShuffle, CopyChannelShuffle>},
    {LayerKind::ConcatLayer, op::kConcat,
     Make<params::kConcat, CopyAxis<qir::ConcatLayer, ConcatParams>>},
    {LayerKind::Conv2DLayer, op::kConv2D, MakeConvolution<params::kConv2D>},
    {LayerKind::DepthwiseConv2DLayer, op::kDepthwiseConv2D,
     MakeConvolution<params::kDepthwiseConv2D>},
    {LayerKind::TransposeConv2DLayer, op::kTransposeConv2D,
     MakeConvolution<params::kTransposeConv2D>},
    {LayerKind::FullyConnectedLayer, op::kFullyConnected,
     MakeDefault<params::kFullyConnected, ActivationParams>},
    {LayerKind::DepthToSpaceLayer, op::kDepthToSpace,
     Make<params::kDepthToSpace, CopyBlock<qir::DepthToSpaceLayer>>},
    {LayerKind::ElementWiseAddLayer, op::kAdd, MakeDefault<params::kAdd, ActivationParams>},
    {LayerKind::ElementWiseDivLayer, op::kDiv, MakeDefault<params::kDiv, ActivationParams>},
    {LayerKind::ElementWiseMaxLayer, op::kMax, MakeDefault<params::kMaxMin>},
    {LayerKind::ElementWiseMinLayer, op::kMin, MakeDefault<params::kMaxMin>},
    {LayerKind::ElementWiseMulLayer, op::kMul, MakeDefault<params::kMul, ActivationParams>},
    {LayerKind::ElementWiseSubLayer, op::kSub, MakeDefault<params::kSub, ActivationParams>},
    {LayerKind::LessLayer, op::kLess, MakeDefault<params::kLess>},
    {LayerKind::LessEqualLayer, op::kLessEqual, MakeDefault<params::kLessEqual>},
    {LayerKind::EqualLayer, op::kEqual, MakeDefault<params::kEqual>},
    {LayerKind::NotEqualLayer, op::kNotEqual, MakeDefault<params::kNotEqual>},
    {LayerKind::GreaterLayer, op::kGreater, MakeDefault<params::kGreater>},
    {LayerKind::GreaterEqualLayer, op::kGreaterEqual, MakeDefault<params::kGreaterEqual>},
    {LayerKind::LogicalNotLayer, op::kLogicalNot, MakeDefault<params::kLogicalNot>},
    {LayerKind::LogicalAndLayer, op::kLogicalAnd, MakeDefault<params::kLogicalAnd>},
    {LayerKind::LogicalOrLayer, op::kLogicalOr, MakeDefault<params::kLogicalOr>},
    {LayerKind::DequantizeLayer, op::kDequantize, MakeDefault<params::kDequantize>},
    {LayerKind::GatherLayer, op::kGather,
     Make<params::kGather, CopyAxis<qir::GatherLayer, GatherParams>>},
    {LayerKind::GenerateProposalsLayer, op::kGenerateProposals,
     Make<params::kGenerateProposals, CopyGenerateProposals>},
    {LayerKind::HeatmapMaxKeyLayer, op::kHeatmapMaxKey, MakeDefault<params::kHeatmapMaxKey>},
    {LayerKind::L2NormLayer, op::kL2Norm},
    {LayerKind::LRNLayer, op::kLRN, Make<params::kLRN, CopyLRN>},
    {LayerKind::PadLayer, op::kPad, MakeDefault<params::kPad>},
    {LayerKind::AvgPool2DLayer, op::kAvgPool2D, Make<params::kPool2D, CopyPool>},
    {LayerKind::L2Pool2DLayer, op::kL2Pool2D, Make<params::kPool2D, CopyPool>},
    {LayerKind::MaxPool2DLayer, op::kMaxPool2D, Make<params::kPool2D, CopyPool>},
    {LayerKind::QLSTMLayer, op::kQLSTM},
    {LayerKind::QLSTMV2Layer, op::kQLSTMV2, Make<params::kQLSTMV2, CopyQLSTMV2>},
    {LayerKind::QuantizeLayer, op::kQuantize, MakeDefault<params::kQuantize>},
    {LayerKind::ReduceAnyLayer, op::kReduceAny, Make<params::kReduce, CopyReduce>},
    {LayerKind::ReduceMaxLayer, op::kReduceMax, Make<params::kReduce, CopyReduce>},
    {LayerKind::ReduceMinLayer, op::kReduceMin, Make<params::kReduce, CopyReduce>},
    {LayerKind::MeanLayer, op::kMean, Make<params::kReduce, CopyReduce>},
    {LayerKind::SumLayer, op::kSum, Make<params::kReduce, CopyReduce>},
    {LayerKind::RequantizeLayer, op::kNamed},
    {LayerKind::ReshapeLayer, op::kReshape, Make<params::kReshape, CopyReshape>},
    {LayerKind::CropAndResizeLayer, op::kCropAndResize, MakeCropAndResize<params::kCropAndResize>},
    {LayerKind::ResizeLayer, op::kResize, MakeResize<params::kResize>},
    {LayerKind::RoiAlignLayer, op::kRoiAlign, Make<params::kRoiAlign, CopyRoiAlign>},
    {LayerKind::AbsLayer, op::kAbs, MakeDefault<params::kAbs>},
    {LayerKind::CeilLayer, op::kCeil},
    {LayerKind::FloorLayer, op::kFloor},
    {LayerKind::ExpLayer, op::kExp, MakeDefault<params::kExp>},
    {LayerKind::LogLayer, op::kLog},
    {LayerKind::NegLayer, op::kNeg, MakeDefault<params::kNeg>},
    {LayerKind::RoundLayer, op::kRound},
    {LayerKind::RSqrtLayer, op::kRSqrt},
    {LayerKind::SqrtLayer, op::kSqrt},
    {LayerKind::SliceLayer, op::kSlice, MakeDefault<params::kSlice>},
    {LayerKind::StridedSliceLayer, op::kStridedSlice,
     MakeDefault<params::kStridedSlice, StridedSliceParams>},
    {LayerKind::CastLayer, op::kCast, MakeCast<params::kCast>},
    {LayerKind::SelectLayer, op::kSelect},
    {LayerKind::SpaceToBatchLayer, op::kSpaceToBatch, MakeDefault<params::kSpaceToBatch>},
    {LayerKind::SpaceToDepthLayer, op::kSpaceToDepth,
     Make<params::kSpaceToDepth, CopyBlock<qir::SpaceToDepthLayer>>},
    {LayerKind::SplitLayer, op::kSplit, Make<params::kSplit, CopySplit>},
    {LayerKind::TileLayer, op::kTile},
    {LayerKind::TransposeLayer, op::kTranspose, MakeDefault<params::kTranspose>},
    {LayerKind::TopKLayer, op::kTopK, MakeDefault<params::kTopK>},
    {LayerKind::FillLayer, op::kFill, MakeDefault<params::kFill>},
    {LayerKind::BackendCustomLayer, op::kNamed},
    {LayerKind::CommonCustomLayer, op::kNamed},
    {LayerKind::CVCommonLayer, op::kNamed},
    {LayerKind::UnknownLayer, op::kNamed},
};

// Returns the field for a fused activation in an operation's parameters. The operation applies this
// activation to its own results. Returns nullptr for operations that can't do that, such as
// transposed convolutions, or if `parameters` is nullptr.
FusedActivation* FindActivationField(KipuOpParams* parameters) {
  if (!parameters) return nullptr;
  switch (parameters->kind) {
    case params::kConv2D:
    case params::kDepthwiseConv2D:
      return &static_cast<ConvolutionParams*>(parameters)->activation;
    case params::kPool2D:
      return &static_cast<PoolParams*>(parameters)->activation;
    case params::kFullyConnected:
    case params::kAdd:
    case params::kMul:
    case params::kSub:
    case params::kDiv:
      return &static_cast<ActivationParams*>(parameters)->activation;
    case params::kConcat:
      return &static_cast<ConcatParams*>(parameters)->activation;
    default:
      return nullptr;
  }
}

// Sets the parameters of a layer's operation. `makeParams` creates them, and is nullptr if the
// operation has none. `fused` is the activation that the operation shall apply to its results.
// Returns false if parameters can't express what the layer does, or if the operation can't apply an
// activation.
bool SetParameters(const qir::Layer& layer, Params (*makeParams)(const qir::Layer&),
                   FusedActivation fused, KipuOpDesc& description) {
  Params parameters;
  if (makeParams) {
    parameters = makeParams(layer);
    if (!parameters) return false;
  }
  if (fused != FusedActivation::kNone) {
    // The field is nullptr if the operation can't apply an activation.
    FusedActivation* activationField = FindActivationField(parameters.get());
    if (!activationField) return false;
    *activationField = fused;
  }
  description.parameters = parameters;
  return true;
}

// Sets the name of an operation that has no type of its own. A custom operation also gets the data
// that the caller's model has for it.
void SetNameAndData(const qir::Layer& layer, KipuOpDesc& description) {
  if (layer.Is<qir::RequantizeLayer>()) description.name = "VYK_REQUANTIZE";
  if (layer.Is<qir::UnknownLayer>()) description.name = layer.GetKindName();
  if (const auto* custom = layer.As<qir::CustomBase>()) {
    description.name = custom->opName;
    if (custom->customData.empty()) return;
    description.customData = custom->customData.data();
    description.customDataSize = custom->customData.size();
  }
}

// Sets the type, name and parameters of a layer's description for the operation libraries. `fused`
// is the activation that the operation shall apply to its results. Returns false if the layer
// can't be described.
bool DescribeOperation(const qir::Layer& layer, FusedActivation fused, KipuOpDesc& description) {
  const auto row =
      std::find_if(std::begin(kConversions), std::end(kConversions),
                   [&](const Conversion& each) { return each.kind == layer.GetKind(); });
  if (row == std::end(kConversions)) return false;

  // A description lists the operands in the order of the layer's inputs. So it can't express a
  // layer that swaps its two operands, which matters for a subtraction, for example.
  const auto* twoOperands = layer.As<qir::TwoOperandLayer>();
  if (twoOperands && twoOperands->firstOperand != 0) return false;

  // A BackendCustomLayer names the kind of accelerator that it is made for. The KIPU only supports
  // such a layer if this name is "vpu".
  if (layer.Is<qir::BackendCustomLayer>() && layer.As<qir::CustomBase>()->targetName != "vpu") {
    return false;
  }

  description.type = row->type;
  SetNameAndData(layer, description);
  return SetParameters(layer, row->makeParams, fused, description);
}

// Describes a layer that OperationFusionPass has fused with the activation behind it.
bool DescribeComposite(const qir::CompositeLayer& composite, KipuOpDesc& description) {
  if (composite.layers.size() != 2 || !composite.layers.back().Is<qir::ActivationBase>()) {
    LogWarning("QirConverter::CompositeLayer not handled layer size:{}", composite.layers.size());
    return false;
  }
  const FusedActivation fused = GetFusedActivation(composite.layers.back());
  return fused != FusedActivation::kNone &&
         DescribeOperation(composite.layers.front(), fused, description);
}

// Returns the number by which the operation libraries know the type of a tensor. Returns
// std::nullopt and logs the reason if they don't support the type.
std::optional<DataType> GetTypeCode(qir::DataType type) {
  switch (BaseType(type)) {
    case qir::DataType::Invalid:
      return DataType::kInvalid;
    case qir::DataType::Boolean:
      return DataType::kBoolean;
    case qir::DataType::Int8:
      return DataType::kInt8;
    case qir::DataType::Int16:
      return DataType::kInt16;
    case qir::DataType::Int32:
      return DataType::kInt32;
    case qir::DataType::UInt8:
      return DataType::kUInt8;
    case qir::DataType::UInt16:
      return DataType::kUInt16;
    case qir::DataType::UInt32:
      return DataType::kUInt32;
    case qir::DataType::Float16:
      return DataType::kFloat16;
    case qir::DataType::Float32:
      return DataType::kFloat32;
    default:
      LogInfo("GetTensorType: Unknown data type: {}", static_cast<int>(BaseType(type)));
      return std::nullopt;
  }
}

// Appends the description of a tensor to `list`. An optional operand that is left out has an empty
// description. Returns false if the operation libraries can't use such a tensor.
bool DescribeTensor(const qir::Tensor* tensor, std::vector<KipuTensorDesc>& list) {
  KipuTensorDesc& description = list.emplace_back();
  if (!tensor || tensor->IsInvalid()) return true;  // this operand is left out
  const auto type = GetTypeCode(tensor->shape.type);
  if (!type) return false;
  description.dimensions = MakeShape(tensor->shape);
  description.type = *type;
  description.quantisation = MakeQuantInfo(tensor->shape);

  // An operation can use the data of a constant, so refuse a constant whose data is missing.
  if (const qir::Constant* constant = AsConstant(tensor)) {
    description.role = Role::kConstant;
    description.data = constant->data;
    description.size = constant->size;
    return constant->data || constant->size == 0;
  }
  if (tensor->IsInput()) {
    description.role = Role::kGraphInput;
    return true;
  }
  if (tensor->IsOpResult()) {
    description.role = Role::kOrdinary;
    return true;
  }
  return false;  // the libraries can't use other kinds, such as Tensor::Kind::Variable
}

// Adds an operand for `value`. Some attributes of layers are operands of the KIPU's operations.
void AddScalar(qir::Context& context, uint32_t value, KipuOpDesc& description) {
  DescribeTensor(context.CreateConstant<uint32_t>({qir::DataType::UInt32, {}}, value),
                 description.inputs);
}

// Returns where a slice ends along one axis: one stride behind its last element. For example, a
// slice that takes 3 elements from position 2 on, each 4 behind the one before, ends at 14.
int32_t GetSliceEnd(int32_t begin, uint32_t count, int32_t stride) {
  // Computes with unsigned numbers, since C++ doesn't allow signed ones to overflow. The bits of
  // the result are the same.
  return static_cast<int32_t>(static_cast<uint32_t>(begin) + count * static_cast<uint32_t>(stride));
}

// Adds the end of the slice to the operands of a StridedSliceLayer. The layer doesn't have it, but
// the KIPU's operation needs it. Returns false if the end can't be computed.
bool AddSliceEnd(qir::Context& context, const qir::Layer& layer, KipuOpDesc& description) {
  enum { kBegin = 1, kStride = 2 };
  const auto begins = qir::GetConstantValues<int32_t>(layer.GetInput(kBegin));
  const auto strides = qir::GetConstantValues<int32_t>(layer.GetInput(kStride));
  const qir::Dimensions& counts = layer.GetOutput()->shape;  // how many elements the slice takes

  // There must be a begin, a stride and a count for each axis. If begin or stride isn't constant,
  // its list is empty.
  const size_t rank = counts.size();
  if (begins.size() != rank || strides.size() != rank || counts.IsDynamic()) return false;

  std::vector<int32_t> ends;
  for (size_t axis = 0; axis < rank; ++axis) {
    ends.push_back(GetSliceEnd(begins[axis], counts[axis], strides[axis]));
  }
  const qir::Constant* constant =
      context.CreateConstant<int32_t>(layer.GetInput(kBegin)->shape, llvm::ArrayRef(ends));
  std::vector<KipuTensorDesc> end;
  if (!DescribeTensor(constant, end)) return false;

  // The layer's inputs are data, begin and stride. The operation expects data, begin, end, stride.
  description.inputs.insert(description.inputs.begin() + kStride, end.front());
  return true;
}

// Adds operands that the KIPU's operation needs, but that aren't inputs of the layer: the axis of
// some layers, and the end of a slice. Returns false if the end of a slice can't be computed.
bool AddExtraOperands(qir::Context& context, const qir::Layer& layer, KipuOpDesc& description) {
  if (const auto* search = layer.As<qir::ArgMinMaxBase>()) {
    AddScalar(context, search->axis, description);
  }
  if (const auto* split = layer.As<qir::SplitLayer>()) AddScalar(context, split->axis, description);
  if (layer.Is<qir::StridedSliceLayer>()) return AddSliceEnd(context, layer, description);
  return true;
}

// Leaves out the unused columns of images, which lie behind the data. The parameters of a custom
// layer can tell how many columns are data. Only tensors with the dimensions HW or HWC are images.
void RemoveUnusedColumns(const qir::CustomBase& layer, bool isInput,
                         std::vector<KipuTensorDesc>& tensors) {
  for (size_t i = 0; i < tensors.size(); ++i) {
    Shape& dimensions = tensors[i].dimensions;
    if (dimensions.size() != 2 && dimensions.size() != 3) continue;
    const uint32_t width = GetCustomIOWidth(layer, isInput, i);
    if (width != 0 && width < static_cast<uint32_t>(dimensions[1])) {
      dimensions[1] = static_cast<int32_t>(width);
    }
  }
}

// Writes the complete description of a layer for the operation libraries: the operation, its
// parameters and its operands. Returns false if the layer can't be described. New
// constants that the description refers to belong to `context`.
bool Describe(qir::Context& context, const qir::Layer& layer, KipuOpDesc& description) {
  // Some parameters depend on the first operand, so it must exist.
  if (layer.GetNumInputs() != 0 && !layer.GetInput(0)) return false;

  // A composite should be a layer that is fused with the activation behind it.
  const auto* composite = layer.As<qir::CompositeLayer>();
  const bool isDescribed = composite
                               ? DescribeComposite(*composite, description)
                               : DescribeOperation(layer, FusedActivation::kNone, description);
  if (!isDescribed) return false;

  for (const qir::InputLink& link : layer.GetInputs()) {
    if (!DescribeTensor(link.Get(), description.inputs)) return false;
  }
  for (const qir::OpResult& result : layer.GetOutputs()) {
    if (!DescribeTensor(&result, description.outputs)) return false;
  }

  // Images of a custom layer can have unused columns behind the data.
  if (const auto* custom = layer.As<qir::CustomBase>()) {
    RemoveUnusedColumns(*custom, /*isInput=*/true, description.inputs);
    RemoveUnusedColumns(*custom, /*isInput=*/false, description.outputs);
  }
  return AddExtraOperands(context, layer, description);
}

}  // namespace

bool ConvertLayer(qir::Context& context, const qir::Layer& layer, KipuOpDesc& description) {
  description = {};
  const bool isConverted = Describe(context, layer, description);
  if (!isConverted) description = {};
  description.layer = &layer;
  return isConverted;
}

// Returns the code of the activation that the layer computes, or kNone if there is no code for it.
FusedActivation GetFusedActivation(const qir::Layer& layer) {
  switch (layer.GetKind()) {
    case LayerKind::ReLULayer:
      return FusedActivation::kReLU;
    case LayerKind::ReLU1Layer:
      return FusedActivation::kReLU1;
    case LayerKind::ReLU6Layer:
      return FusedActivation::kReLU6;
    case LayerKind::TanhLayer:
      return FusedActivation::kTanh;
    default:
      return FusedActivation::kNone;
  }
}

bool HasActivationParameter(const KipuOpDesc& description) {
  return FindActivationField(const_cast<KipuOpParams*>(description.parameters.get()));
}

}  // namespace quiren::kipu
