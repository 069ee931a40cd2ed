#include "proprietary/backends/img/IMGDnn.h"

#include <algorithm>
#include <utility>

#include "common/Log.h"
#include "qir/LayerQueries.h"

namespace quiren::img {
namespace {

using namespace qir;

// The inputs of convolutions and fully connected layers.
enum WeightedInput { kInput, kFilter, kBias };

// The library takes pairs as (height, width), and paddings as two pairs.
struct Pair {
  uint32_t values[2];
  Pair(uint32_t first, uint32_t second) : values{first, second} {}
  explicit Pair(const NNSize& size) : Pair(size.height, size.width) {}
};

struct Paddings {
  explicit Paddings(const NNPadding& padding)
      : before(padding.top, padding.left), behind(padding.bottom, padding.right) {}
  Pair before, behind;
};

// Returns the library's name for the type of a tensor, or std::nullopt if it doesn't know the type.
// It has special names for two kinds of 8-bit integers, and calls all others kEightBits.
std::optional<TensorType> GetTensorType(const Shape& shape) {
  switch (BaseType(shape.type)) {
    case DataType::Float32:
      return TensorType::kFloat32;
    case DataType::Float16:
      return TensorType::kFloat16;
    case DataType::Int16:
      return TensorType::kInt16;
    case DataType::Int32:
      return TensorType::kInt32;
    case DataType::UInt32:
      return TensorType::kUInt32;
    case DataType::UInt8:
      return IsAsymmetric(shape.type) ? TensorType::kUInt8Asymmetric : TensorType::kEightBits;
    case DataType::Int8:
      return IsSymmetric(shape.type) && !shape.IsPerChannelQuantized() ? TensorType::kInt8Symmetric
                                                                       : TensorType::kEightBits;
    default:
      return std::nullopt;
  }
}

// Logs a tensor's type, and the library's number for it. This isn't an error, but the message has
// always been logged as one.
void LogType(DataType type, TensorType libraryType) {
  LogError("IMGDnn::descriptor<285>type:{}, desc.type:{}", type,
           static_cast<uint32_t>(libraryType));
}

// Logs the sizes of a fully connected layer. This isn't an error, but the messages have always been
// logged as errors.
void LogFullyConnectedSizes(uint32_t inputSize, uint32_t batch) {
  LogError("IMGDnn::VisitFullyConnectedLayer<1300>input_size:{}", inputSize);
  LogError("IMGDnn::VisitFullyConnectedLayer<1369>batch_size:{}input_size:{}", batch, inputSize);
}

// Describes the type and the extents of a tensor to the library. Returns std::nullopt and logs an
// error if the library doesn't know the type, or if the tensor has too many dimensions.
std::optional<TensorDescriptor> Describe(const Shape& shape) {
  const std::optional<TensorType> type = GetTensorType(shape);
  if (!type || shape.GetRank() > TensorDescriptor::kMaxRank) {
    LogError("Unknown data type {} of rank {}", shape.type, shape.GetRank());
    return std::nullopt;
  }
  LogType(shape.type, *type);
  TensorDescriptor descriptor{.rank = shape.GetRank(), .type = *type};
  std::ranges::copy(shape, descriptor.extents);
  if (shape.IsQuantized()) {
    descriptor.scale = shape.GetScale();
    descriptor.zeroPoint = shape.GetZeroPoint();
  }
  return descriptor;
}

}  // namespace

IMGDnn::~IMGDnn() {
  if (binary_.data) library_.imgdnnNetworkBinaryDestroy(&binary_);
}

template <typename Entry, typename... Args>
Handle IMGDnn::AddToNetwork(Entry* entry, Args... args) {
  if (error_ != Error::kSuccess) return 0;
  return entry(network_, args..., &error_);
}

// Compiles a graph with the GPU vendor's library: adds operations to a network of the library for
// each layer, and then lets the library compile it. A handle stands for an object of the library,
// such as the network or one of its tensors.
bool IMGDnn::Build(const Graph& graph) {
  if (!context_.handle) {
    LogError("IMG: there is no device to compile for");
    return false;
  }
  const Handle network = library_.imgdnnCreateNetwork(&error_);
  network_ = ImgdnnHandle(network, library_.imgdnnNetworkDestroy);

  // The graph's inputs and the constants must be in the network before the operations that use
  // them.
  if (!AddInputsAndConstants(graph)) return false;
  for (const Layer& layer : graph) {
    if (!layer.Is<OutputLayer>() && !AddLayer(layer)) return false;
  }
  return Compile();
}

// Adds each graph input and each constant to the network if a layer reads it. Returns false and
// logs an error on failure.
bool IMGDnn::AddInputsAndConstants(const Graph& graph) {
  for (const Layer& layer : graph) {
    for (const Tensor* tensor : layer.GetInputTensors()) {
      const bool isInputOrConstant = tensor && (tensor->IsInput() || tensor->IsConstant());
      if (isInputOrConstant && !AddInputOrConstant(*tensor)) return false;
    }
  }
  return true;
}

// Adds the operations that compute a layer to the network. Returns false and logs an error on
// failure.
bool IMGDnn::AddLayer(const Layer& layer) {
  // The function that adds the operations depends on the kind of the layer.
  const Conversion* conversion = FindConversion(layer.GetKind());
  const Handle result = conversion ? (this->*conversion->add)(layer) : 0;
  if (!result || error_ != Error::kSuccess) {
    LogError("IMG: the library can't build a {}", layer.GetKindName());
    return false;
  }
  const OpResult& output = *layer.GetOutput();
  handles_[output.GetId()] = result;
  if (output.IsGraphOutput()) outputs_.push_back(&output);
  return true;
}

// Adds a constant or an input of the graph to the network, unless it is there already. Returns
// false and logs an error if the library can't take it.
bool IMGDnn::AddInputOrConstant(const Tensor& tensor) {
  if (handles_.contains(tensor.GetId())) return true;
  const std::optional<TensorDescriptor> descriptor = Describe(tensor.shape);
  if (!descriptor) return false;
  Handle& handle = handles_[tensor.GetId()];
  if (const Constant* constant = AsConstant(&tensor)) {
    handle = AddToNetwork(library_.imgdnnNetworkFixedInput, &*descriptor, constant->data);
  } else {
    handle = AddToNetwork(library_.imgdnnNetworkInput, &*descriptor);
    inputs_.push_back(&tensor);
  }
  if (handle) return true;
  LogError("IMG: the library can't take an operand of type {}", tensor.shape.type);
  return false;
}

bool IMGDnn::Compile() {
  std::vector<Handle> inputs, outputs;
  for (const Tensor* input : inputs_) inputs.push_back(GetHandle(*input));
  for (const Tensor* output : outputs_) outputs.push_back(GetHandle(*output));
  binary_ = library_.imgdnnCreateNetworkBinary(
      context_.device, context_.handle, network_, inputs.size(), inputs.data(), outputs.size(),
      outputs.data(), /*flags=*/0, /*options=*/"", &error_);
  if (error_ == Error::kSuccess) return true;
  LogError("IMG: the library can't compile the network");
  return false;
}

template <int32_t lower, int32_t upper>
Handle IMGDnn::AddReLU(const Layer& layer) {
  const bool hasUpper = upper > lower;
  return AddToNetwork(library_.imgdnnNetworkReLUOp, GetInput(layer, 0), /*hasLower=*/1,
                      float{lower}, hasUpper, hasUpper ? float{upper} : 0, /*slope=*/0);
}

template <UnaryOperation operation>
Handle IMGDnn::AddUnary(const Layer& layer) {
  return AddToNetwork(library_.imgdnnNetworkUnaryOp, GetInput(layer, 0), operation);
}

template <BinaryOperation operation>
Handle IMGDnn::AddBinary(const Layer& layer) {
  // A TwoOperandLayer can have its operands in reverse order, and tells which one is the first.
  const auto* binary = layer.As<TwoOperandLayer>();
  return AddToNetwork(library_.imgdnnNetworkBinaryOp,
                      GetHandle(binary ? *binary->GetFirstInput() : *layer.GetInput(0)),
                      GetHandle(binary ? *binary->GetSecondInput() : *layer.GetInput(1)),
                      operation);
}

template <PoolOperation operation>
Handle IMGDnn::AddPool(const Layer& layer) {
  const auto& pool = *layer.As<Pool2DBase>();
  const Pair window(pool.filterShape), strides(pool.stride);
  const Paddings paddings(pool.padding);
  return ToNhwc(AddToNetwork(library_.imgdnnNetworkPooling2dOp_v2, ToNchw(GetInput(layer, 0)),
                             window.values, strides.values, paddings.before.values,
                             paddings.behind.values, operation));
}

// Adds a convolution to the network, and returns the handle of its result. The library takes images
// and filters in the layout NCHW. With an option of the compiler, half-precision convolutions are
// computed in single precision: the input and the filter are cast before the convolution, and the
// result is cast back behind it.
Handle IMGDnn::AddConv2D(const Layer& layer) {
  const auto& convolution = *layer.As<Conv2DLayer>();
  const Pair strides(convolution.stride), dilations(convolution.dilationRate);
  const Paddings paddings(convolution.padding);
  // Both lines add operations to the network. They aren't arguments of the call below, since the
  // order in which arguments are evaluated, and so the network, would depend on the C++ compiler.
  const Handle filter = ToNchw(CastInputToComputeType(layer, kFilter));
  const Handle input = ToNchw(CastInputToComputeType(layer, kInput));
  const Handle image =
      AddToNetwork(library_.imgdnnNetworkConvolution2dOp_v2, input, filter, strides.values,
                   paddings.before.values, paddings.behind.values, dilations.values);
  // The convolution may have been computed in single precision, but the bias hasn't been cast. So
  // cast the result to the type of the output first, and then add the bias.
  return ToNhwc(AddImageBias(layer, CastToOutputType(layer, image)));
}

// Adds a depthwise convolution to the network, in which each channel has one or several filters of
// its own, and returns the handle of its result. Fails if the filter has an unexpected shape.
Handle IMGDnn::AddDepthwiseConv2D(const Layer& layer) {
  const auto& convolution = *layer.As<DepthwiseConv2DLayer>();
  const Pair strides(convolution.stride), dilations(convolution.dilationRate);
  const Paddings paddings(convolution.padding);
  // The filter is [1, height, width, channel * multiplier]. The library takes it as [multiplier,
  // channel, height, width].
  const Shape& shape = layer.GetInput(kFilter)->shape;
  const uint32_t multiplier = GetDepthMultiplier(convolution);  // filters for each channel
  using enum Dimensions::Index;
  if (shape.GetRank() != 4 || shape[N] != 1 || multiplier == 0 || shape[C] % multiplier != 0) {
    return 0;
  }
  Handle filter = Reshape(GetInput(layer, kFilter),
                          {shape.type, {shape[H], shape[W], shape[C] / multiplier, multiplier}});
  filter = Transpose(filter, {3, 2, 0, 1});

  const Handle image = AddToNetwork(
      library_.imgdnnNetworkDepthConvolution2dOp_v2, ToNchw(GetInput(layer, kInput)), filter,
      strides.values, paddings.before.values, paddings.behind.values, dilations.values);
  return ToNhwc(AddImageBias(layer, image));
}

Handle IMGDnn::AddImageBias(const Layer& layer, Handle image) {
  // The bias has a value for each channel. Repeat it for all pixels: [C], [C, W], [C, H, W] and
  // [N, C, H, W].
  const Dimensions& out = layer.GetOutput()->shape;
  Handle bias = GetInput(layer, kBias);
  bias = AddToNetwork(library_.imgdnnNetworkBroadcastOp, bias, /*axis=*/1, out[Dimensions::W]);
  bias = AddToNetwork(library_.imgdnnNetworkBroadcastOp, bias, /*axis=*/1, out[Dimensions::H]);
  bias = AddToNetwork(library_.imgdnnNetworkBroadcastOp, bias, /*axis=*/0, out[Dimensions::N]);
  return AddToNetwork(library_.imgdnnNetworkBinaryOp, image, bias, BinaryOperation::kAdd);
}

// Adds a fully connected layer to the network, as a product of two matrices and a sum, and returns
// the handle of its result.
Handle IMGDnn::AddFullyConnected(const Layer& layer) {
  const Shape& input = layer.GetInput(kInput)->shape;
  const Shape& weights = layer.GetInput(kFilter)->shape;
  const uint32_t inputSize = weights[1];
  const uint32_t batch = input.GetNumElements() / inputSize;
  LogFullyConnectedSizes(inputSize, batch);

  // Multiply the input, as a matrix, by the transposed weights. With an option of the compiler,
  // half-precision matrices are cast to single precision before that, and the product is cast back.
  const Handle castInput = CastInputToComputeType(layer, kInput);
  const Handle rows = Reshape(castInput, {GetComputeType(input.type), {batch, inputSize}});
  const Handle castWeights = CastInputToComputeType(layer, kFilter);
  const Handle transposedWeights = Transpose(castWeights, {1, 0});
  Handle product = AddToNetwork(library_.imgdnnNetworkBinaryOp, rows, transposedWeights,
                                BinaryOperation::kMatMul);
  product = CastToOutputType(layer, product);

  // Add the bias to each row of the product.
  const Handle bias =
      AddToNetwork(library_.imgdnnNetworkBroadcastOp, GetInput(layer, kBias), /*axis=*/0, batch);
  const Handle sum =
      AddToNetwork(library_.imgdnnNetworkBinaryOp, product, bias, BinaryOperation::kAdd);

  const Shape& output = layer.GetOutput()->shape;
  return output.GetRank() == 2 ? sum : Reshape(sum, output);
}

Handle IMGDnn::AddConcat(const Layer& layer) {
  std::vector<Handle> inputs;
  for (const Tensor* input : layer.GetInputTensors()) inputs.push_back(GetHandle(*input));
  return AddToNetwork(library_.imgdnnNetworkConcatOp, inputs.data(), layer.As<ConcatLayer>()->axis,
                      inputs.size());
}

Handle IMGDnn::AddMean(const Layer& layer) {
  const auto axes = CountAxesFromFirst(layer);
  const Handle result = AddToNetwork(library_.imgdnnNetworkReduceOp, GetInput(layer, 0),
                                     ReduceOperation::kMean, axes.data(), axes.size());
  // The library's result doesn't have the reduced dimensions. The layer's output may have them,
  // with an extent of 1, and has at least one dimension.
  return Reshape(result, layer.GetOutput()->shape);
}

Handle IMGDnn::AddResize(const Layer& layer) {
  const Dimensions& out = layer.GetOutput()->shape;
  const auto entry = layer.As<ResizeLayer>()->mode == ResizeMode::kBilinear
                         ? library_.imgdnnNetworkResizeBilinearOp
                         : library_.imgdnnNetworkResizeNearestNeighbourOp;
  const Handle input = ToNchw(GetInput(layer, 0));
  return ToNhwc(AddToNetwork(entry, input, out[Dimensions::H], out[Dimensions::W], /*flags=*/0));
}

Handle IMGDnn::AddDepthToSpace(const Layer& layer) {
  const int32_t blockSize = layer.As<DepthToSpaceLayer>()->blockSize;
  LogError("IMGDnn::VisitDepthToSpaceLayer<1775>({})Layer[{}]blockSize:{}", layer.GetSerial(),
           layer.origin ? layer.origin->operation : LayerOrigin::kUnknown, blockSize);
  return AddDepthSpace(layer, library_.imgdnnNetworkDepthToSpaceOp, blockSize);
}

Handle IMGDnn::AddSpaceToDepth(const Layer& layer) {
  const int32_t blockSize = layer.As<SpaceToDepthLayer>()->blockSize;
  LogError("IMGDnn::VisitSpaceToDepthLayer<1816>({})Layer[{}]blockSize:{}", layer.GetSerial(),
           layer.origin ? layer.origin->operation : LayerOrigin::kUnknown, blockSize);
  return AddDepthSpace(layer, library_.imgdnnNetworkSpaceToDepthOp, blockSize);
}

template <typename Entry>
Handle IMGDnn::AddDepthSpace(const Layer& layer, Entry* entry, int32_t blockSize) {
  const Handle input = GetInput(layer, 0);
  // Blocks of one pixel change nothing.
  return blockSize == 1 ? input : ToNhwc(AddToNetwork(entry, ToNchw(input), blockSize));
}

Handle IMGDnn::AddBatchToSpace(const Layer& layer) {
  return ToNhwc(AddToNetwork(library_.imgdnnNetworkBatchToSpaceNDOp, ToNchw(GetInput(layer, 0)),
                             /*blockSizes=*/GetInput(layer, 1)));
}

Handle IMGDnn::AddSpaceToBatch(const Layer& layer) {
  return ToNhwc(AddToNetwork(library_.imgdnnNetworkSpaceToBatchNDOp, ToNchw(GetInput(layer, 0)),
                             /*paddings=*/GetInput(layer, 2), /*blockSizes=*/GetInput(layer, 1)));
}

Handle IMGDnn::AddSoftMax(const Layer& layer) {
  const auto& softmax = *layer.As<SoftMaxLayer>();
  return AddToNetwork(library_.imgdnnNetworkSoftmaxOp, GetInput(layer, 0), softmax.beta,
                      softmax.axis);
}

Handle IMGDnn::AddReshape(const Layer& layer) {
  return Reshape(GetInput(layer, 0), layer.GetOutput()->shape);
}

Handle IMGDnn::AddDequantize(const Layer& layer) {
  return Cast(GetInput(layer, 0), layer.GetInput(0)->shape.type, layer.GetOutput()->shape.type);
}

Handle IMGDnn::AddTranspose(const Layer& layer) {
  return AddToNetwork(library_.imgdnnNetworkTransposeOp, GetInput(layer, 0),
                      GetConstantValues<int32_t>(layer.GetInput(1)).data());
}

// Adds an operation that puts a border of zeros around its input, and returns the handle of its
// result.
Handle IMGDnn::AddPad(const Layer& layer) {
  // For each dimension, the layer has the padding before and behind the data. The library wants two
  // lists.
  constexpr uint32_t kPaddings = 1;  // position of the operand
  const auto paddings = GetConstantValues<int32_t>(layer.GetInput(kPaddings));
  std::vector<int32_t> before, behind;
  for (size_t i = 0; i + 1 < paddings.size(); i += 2) {
    before.push_back(paddings[i]);
    behind.push_back(paddings[i + 1]);
  }
  return AddToNetwork(library_.imgdnnNetworkPadOp_v2, GetInput(layer, 0), before.data(),
                      behind.data(), /*mode=*/0, /*flags=*/0);
}

// Adds an operation that copies every nth element of its input, and returns the handle of its
// result. Fails if 32 bits can't hold the end of the slice.
Handle IMGDnn::AddStridedSlice(const Layer& layer) {
  constexpr uint32_t kBegin = 1, kStrides = 2;  // positions of the operands
  const auto begin = GetConstantValues<int32_t>(layer.GetInput(kBegin));
  const auto strides = GetConstantValues<int32_t>(layer.GetInput(kStrides));
  const Dimensions& out = layer.GetOutput()->shape;
  // The library also wants to know where the slice ends: a stride behind its last element. With
  // begin 1 and stride 2, for example, a slice of three elements has 1, 3 and 5, and ends at 7.
  std::vector<int32_t> end;
  for (size_t i = 0; i < out.size(); ++i) {
    const int64_t sliceEnd = begin[i] + int64_t{out[i]} * strides[i];
    if (!std::in_range<int32_t>(sliceEnd)) return 0;
    end.push_back(static_cast<int32_t>(sliceEnd));
  }
  return AddToNetwork(library_.imgdnnNetworkSubTensor, GetInput(layer, 0), begin.data(), end.data(),
                      strides.data());
}

// The values of Conversion::takesInt32.
constexpr bool kFloats = false, kAlsoInt32 = true;

const IMGDnn::Conversion IMGDnn::kConversions[] = {
    {LayerKind::ReLULayer, kFloats, &IMGDnn::AddReLU<0>},
    {LayerKind::ReLU1Layer, kFloats, &IMGDnn::AddReLU<-1, 1>},
    {LayerKind::ReLU6Layer, kFloats, &IMGDnn::AddReLU<0, 6>},
    {LayerKind::SigmoidLayer, kFloats, &IMGDnn::AddUnary<UnaryOperation::kSigmoid>},
    {LayerKind::TanhLayer, kFloats, &IMGDnn::AddUnary<UnaryOperation::kTanh>},
    {LayerKind::PReluLayer, kFloats, &IMGDnn::AddBinary<BinaryOperation::kPRelu>},
    {LayerKind::SoftMaxLayer, kFloats, &IMGDnn::AddSoftMax},
    {LayerKind::BatchToSpaceLayer, kFloats, &IMGDnn::AddBatchToSpace},
    {LayerKind::ConcatLayer, kAlsoInt32, &IMGDnn::AddConcat},
    {LayerKind::Conv2DLayer, kFloats, &IMGDnn::AddConv2D},
    {LayerKind::DepthwiseConv2DLayer, kFloats, &IMGDnn::AddDepthwiseConv2D},
    {LayerKind::FullyConnectedLayer, kFloats, &IMGDnn::AddFullyConnected},
    {LayerKind::DepthToSpaceLayer, kFloats, &IMGDnn::AddDepthToSpace},
    {LayerKind::ElementWiseAddLayer, kAlsoInt32, &IMGDnn::AddBinary<BinaryOperation::kAdd>},
    {LayerKind::ElementWiseDivLayer, kAlsoInt32, &IMGDnn::AddBinary<BinaryOperation::kDiv>},
    {LayerKind::ElementWiseMaxLayer, kAlsoInt32, &IMGDnn::AddBinary<BinaryOperation::kMax>},
    {LayerKind::ElementWiseMinLayer, kAlsoInt32, &IMGDnn::AddBinary<BinaryOperation::kMin>},
    {LayerKind::ElementWiseMulLayer, kAlsoInt32, &IMGDnn::AddBinary<BinaryOperation::kMul>},
    {LayerKind::ElementWiseSubLayer, kAlsoInt32, &IMGDnn::AddBinary<BinaryOperation::kSub>},
    {LayerKind::DequantizeLayer, kFloats, &IMGDnn::AddDequantize},
    {LayerKind::PadLayer, kAlsoInt32, &IMGDnn::AddPad},
    {LayerKind::AvgPool2DLayer, kFloats, &IMGDnn::AddPool<PoolOperation::kAverage>},
    {LayerKind::L2Pool2DLayer, kFloats, &IMGDnn::AddPool<PoolOperation::kL2>},
    {LayerKind::MaxPool2DLayer, kFloats, &IMGDnn::AddPool<PoolOperation::kMax>},
    {LayerKind::MeanLayer, kFloats, &IMGDnn::AddMean},
    {LayerKind::ReshapeLayer, kFloats, &IMGDnn::AddReshape},
    {LayerKind::ResizeLayer, kFloats, &IMGDnn::AddResize},
    {LayerKind::FloorLayer, kFloats, &IMGDnn::AddUnary<UnaryOperation::kFloor>},
    {LayerKind::StridedSliceLayer, kFloats, &IMGDnn::AddStridedSlice},
    {LayerKind::SpaceToBatchLayer, kFloats, &IMGDnn::AddSpaceToBatch},
    {LayerKind::SpaceToDepthLayer, kFloats, &IMGDnn::AddSpaceToDepth},
    {LayerKind::TransposeLayer, kFloats, &IMGDnn::AddTranspose},
};

const IMGDnn::Conversion* IMGDnn::FindConversion(LayerKind kind) {
  const Conversion* row = std::ranges::find(kConversions, kind, &Conversion::kind);
  return row != std::end(kConversions) ? row : nullptr;
}

Handle IMGDnn::GetHandle(const Tensor& tensor) const {
  const auto handle = handles_.find(tensor.GetId());
  return handle == handles_.end() ? 0 : handle->second;
}

Handle IMGDnn::Cast(Handle input, DataType from, DataType to) {
  if (from == to) return input;
  const std::optional<TensorType> type = GetTensorType(MakeDefaultTensorType(to));
  return type ? AddToNetwork(library_.imgdnnNetworkCastOp, input, *type, /*quantisation=*/nullptr)
              : 0;
}

DataType IMGDnn::GetComputeType(DataType type) const {
  return relaxFp32ToFp16_ && type == DataType::Float16 ? DataType::Float32 : type;
}

Handle IMGDnn::CastInputToComputeType(const Layer& layer, uint32_t i) {
  const DataType type = layer.GetInput(i)->shape.type;
  return Cast(GetInput(layer, i), type, GetComputeType(type));
}

Handle IMGDnn::CastToOutputType(const Layer& layer, Handle result) {
  return Cast(result, GetComputeType(layer.GetInput(0)->shape.type), layer.GetOutput()->shape.type);
}

Handle IMGDnn::Reshape(Handle input, const Shape& shape) {
  const std::optional<TensorDescriptor> descriptor = Describe(shape);
  return descriptor ? AddToNetwork(library_.imgdnnNetworkReshapeOp, input, &*descriptor) : 0;
}

Handle IMGDnn::Transpose(Handle input, std::initializer_list<int32_t> permutation) {
  return AddToNetwork(library_.imgdnnNetworkTransposeOp, input, permutation.begin());
}

}  // namespace quiren::img
