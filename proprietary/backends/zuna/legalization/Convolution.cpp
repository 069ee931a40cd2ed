#include "proprietary/backends/zuna/legalization/Convolution.h"

#include <deque>

#include "common/Log.h"
#include "compiler/CompilerOptions.h"
#include "proprietary/backends/zuna/DilatedConvolution.h"
#include "proprietary/backends/zuna/legalization/Constants.h"
#include "proprietary/backends/zuna/legalization/InputChannels.h"
#include "qir/Dump.h"
#include "qir/LayerQueries.h"

namespace quiren::zuna {

using qir::Constant;
using qir::DataType;
using qir::Dimensions;
using qir::GraphBuilder;
using qir::QuantInfo;
using qir::Shape;
using qir::Tensor;

namespace {

// Operands of every convolution and fully connected layer.
enum Operand : uint32_t { kInput, kFilter, kBias };

// Adds a layer of the same kind as `layer`, with the same stride, padding and dilation, and returns
// its result.
//
// If a caller adds layers for several operands, such as slices, it must do so before this call, and
// not within the arguments. C++ evaluates arguments in any order, so the order of these layers
// would depend on the compiler.
template <typename T>
Tensor* CreateLike(GraphBuilder& builder, const T& layer, const Shape& result, Tensor* input,
                   Tensor* filter, Tensor* bias) {
  return Add<T>(builder, result, {input, filter, bias}, layer.stride, layer.padding,
                layer.dilationRate);
}

// Cuts a layer whose batch is too large for a command. Returns false, and does nothing, for other
// layers.
template <typename T>
bool SplitLargeBatch(Rewriter& rewriter, const T& layer) {
  return SplitBatch(rewriter, layer.GetInput(kInput), layer.GetOutput()->shape,
                    [&](GraphBuilder& builder, const Shape& result, Tensor* input) {
                      return CreateLike(builder, layer, result, input, layer.GetInput(kFilter),
                                        layer.GetInput(kBias));
                    });
}

// Adds a conversion to 16-bit integers without zero points.
Tensor* ConvertToSymmetric(GraphBuilder& builder, Tensor* tensor) {
  const Shape result(DataType::Int16Symmetric, tensor->shape,
                     QuantInfo(tensor->shape.quant.GetScales(), {}));
  return Add<qir::RequantizeLayer>(builder, result, tensor);
}

// If the filter isn't constant, converts the input and the filter to integers without zero points.
// In ZUNA 1.5 to 2.1, a table of biases makes up for the input's zero point, and this table can
// only be computed from a constant filter. Returns false, and does nothing, if the layer has no
// zero points or can keep them.
template <typename T>
bool RemoveZeroPoints(Rewriter& rewriter, const T& layer) {
  Tensor *input = layer.GetInput(kInput), *filter = layer.GetInput(kFilter);
  const bool hasZeroPoints = IsAsymmetric(input->shape.type) || IsAsymmetric(filter->shape.type);
  if (!layer.HasDynamicWeight() || !hasZeroPoints) return false;
  if (layer.UseHybridQuant()) return false;  // a float input and quantised weights

  GraphBuilder builder = rewriter.Builder();
  input = ConvertToSymmetric(builder, input);
  filter = ConvertToSymmetric(builder, filter);
  CreateLike(builder, layer, layer.GetOutput()->shape, input, filter, layer.GetInput(kBias));
  return true;
}

// Returns the largest number of input channels that the command of a convolution can process.
uint32_t GetMaxInputChannels(DataType type) { return GetDataTypeSize(type) == 1 ? 8194 : 4095; }

// Returns how many input channels a single command should read. If these aren't all channels, the
// convolution must be cut into parts. If this returns 64 of 160 channels, for example, the parts
// read 64, 64 and 32 channels. Returns 0 if not even one channel fits the accelerator's buffers.
uint32_t FindChannelsPerCommand(Rewriter& rewriter, const qir::Conv2DLayer& layer) {
  const Shape& input = layer.GetInput(kInput)->shape;
  const uint32_t allChannels = input[Dimensions::C];
  // If possible, all parts but the last have a multiple of 16 channels, or of 32 if the network
  // computes the filter.
  const uint32_t alignment = layer.HasDynamicWeight() ? 32 : 16;
  constexpr uint32_t kMaxPartChannels = 4064;  // a multiple of both, which every command can read

  // Cut the convolution if the accelerator's buffers have no room for all channels.
  const uint32_t channelsInBuffers = FindInputChannels(rewriter, layer, alignment);
  if (channelsInBuffers < allChannels) return std::min(channelsInBuffers, kMaxPartChannels);

  // Also cut the convolution if its input has more channels than a command can read.
  const uint32_t commandLimit = GetMaxInputChannels(input.type);
  if (allChannels <= commandLimit) return allChannels;
  LogWarning("The split IC size {} should be less than {}, legalized to {}", allChannels,
             commandLimit, kMaxPartChannels);
  return kMaxPartChannels;
}

// Cuts the convolution into parts with fewer input channels, whose results are added up, if a
// single command can't read all of them. Returns false if it stays whole.
bool FitInputChannels(Rewriter& rewriter, const qir::Conv2DLayer& layer) {
  const Shape& result = layer.GetOutput()->shape;
  if (result.IsDynamic()) return false;

  const uint32_t channels = FindChannelsPerCommand(rewriter, layer);
  const uint32_t allChannels = layer.GetInput(kInput)->shape[Dimensions::C];
  if (channels == 0 || channels >= allChannels) return false;

  if (result.IsQuantized()) {
    LogWarning("{} has IC split and quantized model will have catastrophic accuracy issue!",
               GetLayerLabel(layer));
  }
  SplitInputChannels(rewriter, layer, channels);
  return true;
}

// Returns how much padding a feature map needs at its end, along one axis, if `windows` windows of
// `windowExtent` pixels lie side by side on it.
uint32_t GetPaddingAtEnd(uint32_t windows, uint32_t windowExtent, uint32_t paddingBefore,
                         uint32_t extent) {
  const uint32_t endOfWindows = windowExtent * windows;
  const uint32_t endOfInput = paddingBefore + extent;
  return endOfWindows > endOfInput ? endOfWindows - endOfInput : 0;
}

// Returns how many rows and columns of zeros must be added to a filter, at the bottom and on the
// right, so that it is at least as large as the stride.
NNSize GetMissingWeights(const Shape& filter, const NNSize& stride) {
  const uint32_t height = filter[Dimensions::H], width = filter[Dimensions::W];
  return {.width = width < stride.width ? stride.width - width : 0,
          .height = height < stride.height ? stride.height - height : 0};
}

// Returns the padding that a convolution needs after its filter has got `missingWeights`, which are
// rows of zeros at the bottom and columns of zeros on the right. The larger windows end further
// down and to the right, so only the padding there changes.
NNPadding GetPaddingForLargerWindow(const qir::Conv2DLayer& layer, const NNSize& missingWeights) {
  const Shape &input = layer.GetInput(kInput)->shape, &result = layer.GetOutput()->shape;
  NNPadding padding = layer.padding;

  // A filter that has got new rows is now as high as the stride, so each window begins where the
  // one above it ends. With a stride of 4, for example, 3 windows read 12 rows. If the input has
  // only 10 rows, it needs 2 rows of padding. The same holds for columns.
  const NNSize& window = layer.stride;
  if (missingWeights.height != 0) {
    padding.bottom =
        GetPaddingAtEnd(result[Dimensions::H], window.height, padding.top, input[Dimensions::H]);
  }
  if (missingWeights.width != 0) {
    padding.right =
        GetPaddingAtEnd(result[Dimensions::W], window.width, padding.left, input[Dimensions::W]);
  }
  return padding;
}

// Returns the filter with `missingWeights` more rows and columns, which are zeros.
Constant* EnlargeFilter(qir::Context& context, const Constant& filter,
                        const NNSize& missingWeights) {
  Shape larger = filter.shape;
  larger[Dimensions::H] += missingWeights.height;
  larger[Dimensions::W] += missingWeights.width;
  const StridedView allWeights{.first = 0, .strides = GetStrides(filter.shape)};
  return CopyFilter(context, larger, filter, allWeights, missingWeights);
}

// Adds zeros to a filter that is smaller than its stride, since ZUNA 1.5 to 2.1 only support
// filters that are at least as large as their stride. Returns false, and does nothing, if the
// filter is large enough, dilated or not constant, or if the result has a dynamic extent.
bool PadFilterToStride(Rewriter& rewriter, const qir::Conv2DLayer& layer) {
  const Constant* filter = AsConstant(layer.GetInput(kFilter));
  const Shape& result = layer.GetOutput()->shape;
  if (!filter || layer.dilationRate != kOne || result.IsDynamic()) return false;
  const NNSize missingWeights = GetMissingWeights(filter->shape, layer.stride);
  const bool isLargeEnough = missingWeights == NNSize{};
  if (isLargeEnough) return false;

  Constant* largerFilter = EnlargeFilter(rewriter.context, *filter, missingWeights);
  const NNPadding padding = GetPaddingForLargerWindow(layer, missingWeights);
  rewriter.Builder().Create<qir::Conv2DLayer>(
      result, {layer.GetInput(kInput), largerFilter, layer.GetInput(kBias)}, layer.stride, padding,
      kOne);
  return true;
}

// Replaces a dilated convolution by plain ones if the option for that is given, and SplitDilated
// can do it.
template <typename T>
bool SplitDilatedIfAsked(Rewriter& rewriter, const T& layer) {
  return rewriter.options.softwareDilatedConv && SplitDilated(rewriter, layer);
}

// Cuts a depthwise convolution that doesn't fit the accelerator's buffers into parts with fewer
// channels, if possible. Returns false if it stays whole.
bool FitChannels(Rewriter& rewriter, const qir::DepthwiseConv2DLayer& layer) {
  if (layer.HasDynamicWeight() || GetDepthMultiplier(layer) != 1) return false;
  const uint32_t channels = FindInputChannels(rewriter, layer, 16);
  if (channels == 0 || channels == layer.GetOutput()->shape[Dimensions::C]) return false;
  SplitChannels(rewriter, layer, channels);
  return true;
}

constexpr uint32_t kMaxCopiedExtent = 65535;  // the largest extent that a load or store can copy

// Returns into how many equal parts a row of `inputs` elements must be cut, so that loads and
// stores can copy the parts. The length of a part is a multiple of 16, so that the parts lie in
// memory without gaps. Returns std::nullopt if that needs too many parts.
std::optional<uint32_t> CountCopiedParts(uint32_t inputs) {
  constexpr uint32_t kTooManyParts = 64, kElementsPerBlock = 16;
  uint32_t parts = inputs / kMaxCopiedExtent + 1;
  while (parts < kTooManyParts && inputs % (kElementsPerBlock * parts) != 0) ++parts;
  if (parts == kTooManyParts) return std::nullopt;
  return parts;
}

// Returns a batch of two equal images, each of which has all elements of `pixel`. This pixel has
// more channels than a load or store can copy, so its channels are cut into equal parts, and each
// part becomes a pixel. For 192,000 channels, for example, each image has 3 pixels with 64,000
// channels. Returns nullptr if the channels can't be cut into suitable parts.
Tensor* CopyPartsToBatchOfTwo(GraphBuilder& builder, Tensor* pixel) {
  const uint32_t channels = pixel->shape.GetNumElements();
  const std::optional<uint32_t> parts = CountCopiedParts(channels);
  if (!parts) return nullptr;

  const uint32_t length = channels / *parts;
  std::vector<StoredPart> copies;
  for (uint32_t i = 0; i < *parts; ++i) {
    Tensor* part =
        Load(builder, WithDims(pixel->shape, {1, 1, 1, length}), pixel, {.c = i * length});
    copies.push_back({part, {.n = 0, .w = i}});
    copies.push_back({part, {.n = 1, .w = i}});
  }
  return Store(builder, WithDims(pixel->shape, {2, 1, *parts, length}), copies);
}

// Returns a batch of two equal images, each of which holds all of `tensor`. If `tensor` is a batch
// itself, its images are put one below the other for that. `dims` are the extents of `tensor`
// (batch, height, width, channels).
Tensor* CopyWholeToBatchOfTwo(GraphBuilder& builder, Tensor* tensor, const Dimensions& dims) {
  const uint32_t height = dims[Dimensions::N] * dims[Dimensions::H], width = dims[Dimensions::W],
                 channels = dims[Dimensions::C];
  Tensor* image = Reshape(builder, tensor, {1, height, width, channels});
  return Store(builder, WithDims(image->shape, {2, height, width, channels}),
               {{image, {.n = 0}}, {image, {.n = 1}}});
}

// Returns a batch of two equal images, each of which has all elements of `input`. From this batch,
// ComputeRowTwice computes two equal rows of outputs. Returns nullptr if `input` has too many
// channels to be copied.
Tensor* CopyToBatchOfTwo(GraphBuilder& builder, Tensor* input) {
  const Dimensions dims = NormalizeTypeTo4D(input->shape);
  const uint32_t channels = dims[Dimensions::C];
  const bool canCopyAllChannels = channels <= kMaxCopiedExtent;
  if (canCopyAllChannels) return CopyWholeToBatchOfTwo(builder, input, dims);

  // The channels must be copied in parts. CopyPartsToBatchOfTwo can only do that for a single
  // pixel.
  const bool isSinglePixel = channels == dims.GetNumElements();
  return isSinglePixel ? CopyPartsToBatchOfTwo(builder, input) : nullptr;
}

// Returns whether the accelerator's buffers have room for each layer that the current rewrite has
// added. If not, removes these layers, so that the visited layer stays as it is.
bool KeepNewLayersIfTheyFit(Rewriter& rewriter) {
  qir::LayerList& newLayers = rewriter.expansion->layers;
  if (llvm::all_of(newLayers, rewriter.questions.fitsBuffers)) return true;
  newLayers.Clear();
  return false;
}

// Returns whether the weights of the layer take much less memory if its result has two rows instead
// of one. Each row has all outputs for one row of the input. ZUNA 1.5 to 2.1 fill up the weights to
// a multiple of 512 outputs for a single row, but to a multiple of 64 outputs for two rows.
bool SavesMemoryWithTwoRows(compiler::TargetId::Kind target,
                            const qir::FullyConnectedLayer& layer) {
  constexpr uint32_t kFewOutputs = 128, kManyBytesPerOutput = 16384;
  const Shape& weights = layer.GetInput(kFilter)->shape;
  const uint32_t outputs = weights[0];
  return target < compiler::TargetId::ZUNA_3_0 && !layer.HasDynamicWeight() &&
         outputs <= kFewOutputs && weights.GetByteSize() / outputs >= kManyBytesPerOutput;
}

// Lets a fully connected layer compute its single row of outputs twice, if that saves much memory:
// weights are stored with less padding for two rows than for one. Returns false, and adds no
// layers, if that saves too little or isn't possible.
bool ComputeRowTwice(Rewriter& rewriter, const qir::FullyConnectedLayer& layer) {
  if (!SavesMemoryWithTwoRows(rewriter.target, layer)) return false;
  GraphBuilder builder = rewriter.Builder();
  Tensor* inputTwice = CopyToBatchOfTwo(builder, layer.GetInput(kInput));
  if (!inputTwice) return false;

  // `inputTwice` has two equal images, and the new layer computes a row of outputs from each. Both
  // rows are equal, so `firstRow` is the result.
  const Shape& result = layer.GetOutput()->shape;
  const uint32_t outputs = layer.GetInput(kFilter)->shape[0];
  Tensor* rows =
      Add<qir::FullyConnectedLayer>(builder, WithDims(result, {1, 1, /*rows=*/2, outputs}),
                                    {inputTwice, layer.GetInput(kFilter), layer.GetInput(kBias)});
  Tensor* firstRow = Load(builder, WithDims(result, {1, 1, 1, outputs}), rows, {});
  Reshape(builder, firstRow, result);
  return KeepNewLayersIfTheyFit(rewriter);
}

// Loads the pixels that a phase of a dilated convolution reads. They lie `dilationRate` apart.
Tensor* LoadPhase(GraphBuilder& builder, const qir::Conv2DBase& layer,
                  const ConvolutionAxis::Phase& rows, const ConvolutionAxis::Phase& columns) {
  Tensor* image = layer.GetInput(kInput);
  Shape pixels = image->shape;
  pixels[Dimensions::H] = rows.pixels;
  pixels[Dimensions::W] = columns.pixels;
  return Load(builder, pixels, image, {.h = rows.firstPixel, .w = columns.firstPixel},
              MakeStrides(layer.dilationRate.height, layer.dilationRate.width));
}

// Adds a plain convolution that computes a phase of a dilated one. With dilation 2, for example,
// one phase has all outputs whose windows read even rows and even columns. `rows` and `columns`
// describe the plain convolution along both axes.
Tensor* ConvolvePhase(GraphBuilder& builder, const qir::Conv2DBase& layer,
                      const ConvolutionAxis::Phase& rows, const ConvolutionAxis::Phase& columns) {
  Tensor* input = LoadPhase(builder, layer, rows, columns);
  const std::vector<Tensor*> operands{input, layer.GetInput(kFilter), layer.GetInput(kBias)};
  Shape outputs = layer.GetOutput()->shape;
  outputs[Dimensions::H] = rows.outputs;
  outputs[Dimensions::W] = columns.outputs;
  const NNPadding padding{
      .top = rows.before, .right = columns.after, .bottom = rows.after, .left = columns.before};
  const NNSize stride = kOne, dilation = kOne;
  return layer.Is<qir::DepthwiseConv2DLayer>()
             ? Add<qir::DepthwiseConv2DLayer>(builder, outputs, operands, stride, padding, dilation)
             : Add<qir::Conv2DLayer>(builder, outputs, operands, stride, padding, dilation);
}

}  // namespace

// Replaces a dilated convolution by plain ones. With dilation 2, for example, a window reads
// either even or odd rows, and either even or odd columns. Windows that agree in both become one
// plain convolution, which is called a phase. Returns false, and does nothing, if that is
// impossible.
bool SplitDilated(Rewriter& rewriter, const qir::Conv2DBase& layer) {
  if (!IsSWDilatedConvSupported(layer, rewriter.target)) return false;
  const ConvolutionAxis height(layer, Dimensions::H), width(layer, Dimensions::W);
  const uint32_t rowPhases = height.GetPhaseCount(), columnPhases = width.GetPhaseCount();
  GraphBuilder builder = rewriter.Builder();
  std::vector<StoredPart> phases;
  for (uint32_t y = 0; y < rowPhases; ++y) {
    for (uint32_t x = 0; x < columnPhases; ++x) {
      Tensor* outputs = ConvolvePhase(builder, layer, height.GetPhase(y), width.GetPhase(x));
      phases.push_back({outputs, {.h = y, .w = x}});
    }
  }
  // Interleave the results.
  Store(builder, layer.GetOutput()->shape, phases, MakeStrides(rowPhases, columnPhases));
  return true;
}

// If the stride of a 1x1 convolution isn't 1, the convolution only reads some of the pixels.
// Replaces it by a load, which copies these pixels, and a convolution with stride 1, which reads
// the copy. Returns false, and does nothing, if IsStrided1x1Conv returns false.
bool SkipPixelsBeforehand(Rewriter& rewriter, const qir::Conv2DLayer& layer) {
  if (!IsStrided1x1Conv(layer)) return false;
  GraphBuilder builder = rewriter.Builder();
  const Shape& result = layer.GetOutput()->shape;
  Shape readPixels = layer.GetInput(kInput)->shape;
  readPixels[Dimensions::H] = result[Dimensions::H];
  readPixels[Dimensions::W] = result[Dimensions::W];
  Tensor* input = Load(builder, readPixels, layer.GetInput(kInput), {},
                       MakeStrides(layer.stride.height, layer.stride.width));
  builder.Create<qir::Conv2DLayer>(result, {input, layer.GetInput(kFilter), layer.GetInput(kBias)},
                                   kOne, NNPadding{}, kOne);
  return true;
}

// Returns the scale of the 16-bit integers in which the results of a convolution's parts are added
// up. `result` is the type of the total. The result of a part can be far larger than the total, as
// in 1000 - 990 = 10, so these integers need a wider range than `result`.
static float GetScaleOfPartSums(const Shape& result) {
  // 16-bit integers have 256 times as many values as an 8-bit `result`. So with a quarter of the
  // scale of `result`, their range is 256 / 4 = 64 times as wide as that of `result`.
  const bool is8Bit = GetDataTypeSize(result.type) == 1;
  if (is8Bit) return result.GetScale() * 0.25f;
  // A 16-bit `result` has as many values as the integers in which the parts are added up. With 16
  // times the scale of `result`, the range of these integers is 16 times as wide.
  return result.GetScale() * 16;
}

// Returns the type in which the results of a convolution's parts are added up. `result` is the type
// of the convolution's own result.
static Shape GetTypeOfPartSums(const Rewriter& rewriter, const Shape& result) {
  if (!result.IsQuantized()) return {result.type, result};
  // Returns the type in which the results of the parts are added up if their sum is converted to
  // the type `total` in the end.
  const auto getSumType = [&](const Shape& total) {
    return Shape(DataType::Int16Symmetric, result, GetScaleOfPartSums(total));
  };
  // SplitInputChannels can cut the original layer, `rewriter.root`, into parts, and later cut such
  // a part again. The result of a part already has the type for adding up, so keep this type.
  const Shape sumTypeOfRoot = getSumType(rewriter.root.GetOutput()->shape);
  const bool isPart = HasSameQuantization(result, sumTypeOfRoot);
  return isPart ? sumTypeOfRoot : getSumType(result);
}

// Adds up the tensors in pairs until one is left, and returns it.
static Tensor* AddUp(GraphBuilder& builder, std::deque<Tensor*> tensors, const Shape& sum) {
  while (tensors.size() > 1) {
    tensors.push_back(Add<qir::ElementWiseAddLayer>(builder, sum, {tensors[0], tensors[1]}));
    tensors.erase(tensors.begin(), tensors.begin() + 2);
  }
  return tensors[0];
}

// Adds a convolution like `layer` that only reads the input channels from `first` on, `maxCount` at
// most. Returns its result, which has the type `sum`.
static Tensor* ConvolveSomeChannels(Rewriter& rewriter, const qir::Conv2DLayer& layer,
                                    const Shape& sum, uint32_t first, uint32_t maxCount,
                                    Tensor* bias) {
  GraphBuilder builder = rewriter.Builder();
  Tensor* input = layer.GetInput(kInput);
  const uint32_t count = std::min(maxCount, input->shape[Dimensions::C] - first);
  Tensor* weights = rewriter.SliceFilter(layer.GetInput(kFilter), first, count);
  Tensor* inputPart = SliceChannels(builder, input, first, count);
  return CreateLike(builder, layer, sum, inputPart, weights, bias);
}

// Replaces a convolution that is too large for the accelerator by several, each of which reads up
// to `channels` of its input channels, and adds up their results.
void SplitInputChannels(Rewriter& rewriter, const qir::Conv2DLayer& layer, uint32_t channels) {
  Tensor *input = layer.GetInput(kInput), *filter = layer.GetInput(kFilter);
  const Shape& result = layer.GetOutput()->shape;
  const Shape sum = GetTypeOfPartSums(rewriter, result);
  const uint32_t allChannels = input->shape[Dimensions::C];
  GraphBuilder builder = rewriter.Builder();

  // Only the first part adds the bias of the layer. The others get one of zeros.
  std::deque<Tensor*> parts{
      ConvolveSomeChannels(rewriter, layer, sum, /*first=*/0, channels, layer.GetInput(kBias))};
  Tensor* zeros = MakeBiasTensor(builder.context, sum, input, filter, /*bias=*/nullptr);
  for (uint32_t first = channels; first < allChannels; first += channels) {
    parts.push_back(ConvolveSomeChannels(rewriter, layer, sum, first, channels, zeros));
  }

  // The last layer that is added here replaces `layer`, so its result must have the same type as
  // the result of `layer`.
  Tensor* total = AddUp(builder, std::move(parts), sum);
  const bool mustConvert = !HasSameQuantization(sum, result);
  if (mustConvert) builder.Create<qir::RequantizeLayer>(result, total);
}

// Returns the filter of a depthwise convolution with a single input channel as that of a plain one.
// The extents change from (1, height, width, outputs) to (outputs, height, width, 1).
static Constant* MakePlainFilter(qir::Context& context, const Constant& filter) {
  const uint32_t height = filter.shape[Dimensions::H], width = filter.shape[Dimensions::W],
                 outputs = filter.shape[Dimensions::C];
  const auto [all, row, column, output] = GetStrides(filter.shape);
  return CopyFilter(context, WithDims(filter.shape, {outputs, height, width, 1}), filter,
                    {.first = 0, .strides = {output, row, column, 0}});
}

// Replaces a depthwise convolution by a plain one, if it computes several outputs from a single
// input channel with a constant filter. Both compute the same then. Returns false, and does
// nothing, for other layers.
bool ReplaceByPlainConvolution(Rewriter& rewriter, const qir::DepthwiseConv2DLayer& layer) {
  const Constant* filter = AsConstant(layer.GetInput(kFilter));
  const bool hasSingleInput = layer.GetInput(kInput)->shape.Back() == 1;
  if (!filter || !hasSingleInput || GetDepthMultiplier(layer) == 1) return false;
  Constant* plainFilter = MakePlainFilter(rewriter.context, *filter);
  rewriter.Builder().Create<qir::Conv2DLayer>(
      layer.GetOutput()->shape, {layer.GetInput(kInput), plainFilter, layer.GetInput(kBias)},
      layer.stride, layer.padding, layer.dilationRate);
  return true;
}

// Returns `count` channels of an operand, beginning with channel `first`, with their scales.
static Tensor* SliceWithScales(GraphBuilder& builder, Tensor* tensor, uint32_t first,
                               uint32_t count) {
  Tensor* part = SliceChannels(builder, tensor, first, count);
  part->shape.quant = tensor->shape.ForChannels(first, count);
  return part;
}

// Returns the type of a tensor that has only `count` channels of `whole`, beginning with channel
// `first`.
static Shape GetTypeOfChannels(const Shape& whole, uint32_t first, uint32_t count) {
  Shape part(whole.type, whole, whole.ForChannels(first, count));
  part[Dimensions::C] = count;
  return part;
}

// Replaces a depthwise convolution that is too large for the accelerator by several, each of which
// computes up to `channels` channels, and concatenates their results. The layer must have as many
// outputs as input channels.
void SplitChannels(Rewriter& rewriter, const qir::DepthwiseConv2DLayer& layer, uint32_t channels) {
  const Shape& result = layer.GetOutput()->shape;
  const uint32_t allChannels = result[Dimensions::C];
  GraphBuilder builder = rewriter.Builder();
  std::vector<Tensor*> parts;
  for (uint32_t first = 0; first < allChannels; first += channels) {
    const uint32_t count = std::min(channels, allChannels - first);
    const Shape part = GetTypeOfChannels(result, first, count);
    Tensor* bias = SliceWithScales(builder, layer.GetInput(kBias), first, count);
    Tensor* weights = SliceWithScales(builder, layer.GetInput(kFilter), first, count);
    Tensor* input = SliceWithScales(builder, layer.GetInput(kInput), first, count);
    parts.push_back(CreateLike(builder, layer, part, input, weights, bias));
  }
  builder.Create<qir::ConcatLayer>(result, parts, /*axis=*/3u);
}

bool IsStrided1x1Conv(const qir::Conv2DBase& layer) {
  const Shape& filter = layer.GetInput(kFilter)->shape;
  return filter[Dimensions::H] == 1 && filter[Dimensions::W] == 1 && layer.dilationRate == kOne &&
         layer.stride != kOne && !layer.padding.IsNonZero();
}

// Tries one rewrite after another. The first that applies ends the visit: the layers that it adds
// are visited in turn, so the other rewrites are tried on them.
void RewriteConv2D(Rewriter& rewriter, const qir::Conv2DLayer& layer) {
  for (auto* rewrite : {SplitLargeBatch<qir::Conv2DLayer>, SplitDilatedIfAsked<qir::Conv2DLayer>,
                        SkipPixelsBeforehand, RemoveZeroPoints<qir::Conv2DLayer>, FitInputChannels,
                        PadFilterToStride}) {
    if (rewrite(rewriter, layer)) return;
  }
}

void RewriteDepthwiseConv2D(Rewriter& rewriter, const qir::DepthwiseConv2DLayer& layer) {
  for (auto* rewrite :
       {SplitLargeBatch<qir::DepthwiseConv2DLayer>, SplitDilatedIfAsked<qir::DepthwiseConv2DLayer>,
        ReplaceByPlainConvolution, RemoveZeroPoints<qir::DepthwiseConv2DLayer>, FitChannels}) {
    if (rewrite(rewriter, layer)) return;
  }
}

// Returns the part of a filter or a bias that belongs to one group of a convolution. The first axis
// of both goes over all outputs of the convolution. `outputs` is the number of outputs of a group.
static Constant* GetPartOfGroup(qir::Context& context, const Constant& whole, uint32_t group,
                                uint32_t outputs) {
  Shape part(whole.shape.type, whole.shape, whole.shape.ForChannels(group * outputs, outputs));
  part[0] = outputs;
  const auto* data = static_cast<const char*>(whole.data);
  return context.CreateConstant(part, data + size_t{group} * part.GetByteSize());
}

// Adds the convolution that computes one group of the output channels, and returns its result.
static Tensor* ConvolveGroup(GraphBuilder& builder, const qir::GroupConv2DLayer& layer,
                             uint32_t group) {
  const Constant &filter = *AsConstant(layer.GetInput(kFilter)),
                 &bias = *AsConstant(layer.GetInput(kBias));
  const Shape& result = layer.GetOutput()->shape;
  const uint32_t inputs = filter.shape[Dimensions::C];
  const uint32_t outputs = result[Dimensions::C] / layer.numGroups;
  const Shape part = GetTypeOfChannels(result, group * outputs, outputs);
  Tensor* input = SliceWithScales(builder, layer.GetInput(kInput), group * inputs, inputs);
  Constant* groupFilter = GetPartOfGroup(builder.context, filter, group, outputs);
  Constant* groupBias = GetPartOfGroup(builder.context, bias, group, outputs);
  return Add<qir::Conv2DLayer>(builder, part, {input, groupFilter, groupBias}, layer.stride,
                               layer.padding, layer.dilationRate);
}

// Replaces a convolution in groups, for which the accelerator has no command, by a convolution for
// each group, and concatenates their results. Does nothing if the filter or the bias isn't
// constant, unless the batch has to be cut.
void RewriteGroupConv2D(Rewriter& rewriter, const qir::GroupConv2DLayer& layer) {
  if (SplitLargeBatch(rewriter, layer)) return;
  if (!AsConstant(layer.GetInput(kFilter)) || !AsConstant(layer.GetInput(kBias))) return;
  GraphBuilder builder = rewriter.Builder();
  std::vector<Tensor*> groups;
  for (uint32_t group = 0; group < layer.numGroups; ++group) {
    groups.push_back(ConvolveGroup(builder, layer, group));
  }
  builder.Create<qir::ConcatLayer>(layer.GetOutput()->shape, groups, /*axis=*/3u);
}

// Replaces a fully connected layer by a 1x1 convolution. Each of the layer's `rows` becomes a
// pixel.
static void ConvolveRows(Rewriter& rewriter, const qir::FullyConnectedLayer& layer, uint32_t rows) {
  Tensor *input = layer.GetInput(kInput), *weights = layer.GetInput(kFilter);
  const Shape& result = layer.GetOutput()->shape;
  const uint32_t outputs = weights->shape[0], inputs = weights->shape[1];
  GraphBuilder builder = rewriter.Builder();
  // If the number of rows is dynamic, each row becomes an image of a batch, since commands support
  // no other dynamic extent than the batch.
  Dimensions dims = input->shape.IsDynamic() ? Dimensions{qir::kDynamic, 1, 1, inputs}
                                             : Dimensions{1, rows, 1, inputs};
  weights = Reshape(builder, weights, {outputs, 1, 1, inputs});
  input = Reshape(builder, input, dims);
  dims[Dimensions::C] = outputs;
  Tensor* convolved = Add<qir::Conv2DLayer>(builder, WithDims(result, dims),
                                            {input, weights, layer.GetInput(kBias)},
                                            /*stride=*/kOne, NNPadding{}, /*dilation=*/kOne);

  // The result of the last layer that is added here replaces that of `layer`, so it must have the
  // same extents.
  Reshape(builder, convolved, result);
}

// Replaces a fully connected layer by a convolution, unless the accelerator has a command for it.
// The layer computes each row of its result from a row of its input. A single row may be computed
// twice, see ComputeRowTwice.
void RewriteFullyConnected(Rewriter& rewriter, const qir::FullyConnectedLayer& layer) {
  const Shape& result = layer.GetOutput()->shape;
  const uint32_t rows = result.GetRank() < 2 ? 1 : result[result.GetRank() - 2];
  const bool isDynamic = layer.GetInput(kInput)->shape.IsDynamic();
  if (isDynamic) return ConvolveRows(rewriter, layer, rows);
  if (rows == 1 && ComputeRowTwice(rewriter, layer)) return;

  const bool hasCommand =
      !layer.HasDynamicWeight() && (rows == 1 || rows == 2 || rows == 4 || rows == 8);
  if (!hasCommand) ConvolveRows(rewriter, layer, rows);
}

}  // namespace quiren::zuna
