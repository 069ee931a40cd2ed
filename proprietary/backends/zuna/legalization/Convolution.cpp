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

// The largest number of input channels that a command can process: kMax8BitChannels for 8-bit
// input, and kMaxChannels for all other. If a convolution is cut into parts, each has up to
// kMaxPartChannels.
constexpr uint32_t kMaxChannels = 4095, kMax8BitChannels = 8194, kMaxPartChannels = 4064;

// Adds a layer of the same kind, with the same stride, padding and dilation, and returns its
// result.
//
// If creating several of the operands adds layers, callers must store these operands in variables.
// C++ evaluates arguments in any order, so the order of the layers would depend on the compiler.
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

// Converts input and filter to 16-bit integers without zero points, if the network computes the
// filter. Zero points need a bias that makes up for them, and such a bias can only be computed from
// the weights at compile time. Returns false, and does nothing, if the layer doesn't need that.
template <typename T>
bool RemoveZeroPoints(Rewriter& rewriter, const T& layer) {
  Tensor *input = layer.GetInput(kInput), *filter = layer.GetInput(kFilter);

  // A layer with a float input and quantised weights (UseHybridQuant) stays as it is.
  const bool hasZeroPoints = IsAsymmetric(input->shape.type) || IsAsymmetric(filter->shape.type);
  if (!layer.HasDynamicWeight() || layer.UseHybridQuant() || !hasZeroPoints) return false;

  GraphBuilder builder = rewriter.Builder();
  const auto requantize = [&](Tensor* tensor) -> Tensor* {
    const Shape shape(DataType::Int16Symmetric, tensor->shape,
                      QuantInfo(tensor->shape.quant.GetScales(), {}));
    return Add<qir::RequantizeLayer>(builder, shape, tensor);
  };
  input = requantize(input);
  CreateLike(builder, layer, layer.GetOutput()->shape, input, requantize(filter),
             layer.GetInput(kBias));
  return true;
}

// Cuts the convolution into parts with fewer input channels, whose results are added up, if it
// doesn't fit the accelerator's buffers or has more channels than a command can process. Returns
// false if it stays whole.
bool FitInputChannels(Rewriter& rewriter, const qir::Conv2DLayer& layer) {
  const Shape &input = layer.GetInput(kInput)->shape, &result = layer.GetOutput()->shape;
  if (result.IsDynamic()) return false;

  // Find how many channels fit the buffers: all, or a multiple of `alignment` if possible.
  const uint32_t allChannels = input[Dimensions::C];
  const uint32_t alignment = layer.HasDynamicWeight() ? 32 : 16;
  uint32_t channels = FindInputChannels(rewriter, layer, alignment);
  if (channels < allChannels) channels = std::min(channels, kMaxPartChannels);

  // Even if all channels fit the buffers, a command can't process more than `limit`.
  const uint32_t limit = GetDataTypeSize(input.type) == 1 ? kMax8BitChannels : kMaxChannels;
  if (channels > limit) {
    LogWarning("The split IC size {} should be less than {}, legalized to {}", channels, limit,
               kMaxPartChannels);
    channels = kMaxPartChannels;
  }
  if (channels == 0 || channels >= allChannels) return false;

  if (result.IsQuantized()) {
    LogWarning("{} has IC split and quantized model will have catastrophic accuracy issue!",
               GetLayerLabel(layer));
  }
  SplitInputChannels(rewriter, layer, channels);
  return true;
}

// Returns how much padding a feature map needs at its end, along one axis, if windows of `stride`
// pixels lie side by side on it.
uint32_t GetPaddingAtEnd(uint32_t windows, uint32_t stride, uint32_t paddingBefore,
                         uint32_t extent) {
  const uint32_t endOfWindows = stride * windows;
  const uint32_t endOfInput = paddingBefore + extent;
  return endOfWindows > endOfInput ? endOfWindows - endOfInput : 0;
}

// Enlarges a window that is smaller than its stride by weights of 0, which don't change the result.
// The accelerator only takes windows that are at least as large as their stride. Returns false, and
// does nothing, if the layer doesn't need that, or if it can't be done.
bool PadFilterToStride(Rewriter& rewriter, const qir::Conv2DLayer& layer) {
  const Constant* filter = AsConstant(layer.GetInput(kFilter));
  const Shape &input = layer.GetInput(kInput)->shape, &result = layer.GetOutput()->shape;
  const auto [width, height] = layer.stride;
  if (!filter || layer.dilationRate != kOne || result.IsDynamic()) return false;
  const bool isLargeEnough =
      filter->shape[Dimensions::H] >= height && filter->shape[Dimensions::W] >= width;
  if (isLargeEnough) return false;

  // Add rows of zeros at the bottom of the filter, and columns on its right.
  const auto countMissing = [](uint32_t window, uint32_t stride) {
    return window < stride ? stride - window : 0;
  };
  NNPadding zeros;
  zeros.bottom = countMissing(filter->shape[Dimensions::H], height);
  zeros.right = countMissing(filter->shape[Dimensions::W], width);
  Shape newFilterShape = filter->shape;
  newFilterShape[Dimensions::H] += zeros.bottom;
  newFilterShape[Dimensions::W] += zeros.right;

  // Enlarged windows lie side by side, and can reach further beyond the input than before. Pad the
  // input as far as they reach. There is one window for each row and column of the result.
  NNPadding padding = layer.padding;
  if (zeros.bottom != 0) {
    padding.bottom =
        GetPaddingAtEnd(result[Dimensions::H], height, padding.top, input[Dimensions::H]);
  }
  if (zeros.right != 0) {
    padding.right =
        GetPaddingAtEnd(result[Dimensions::W], width, padding.left, input[Dimensions::W]);
  }

  Constant* newFilter =
      CopyFilter(rewriter.context, newFilterShape, *filter, WalkAll(filter->shape), zeros);
  rewriter.Builder().Create<qir::Conv2DLayer>(
      result, {layer.GetInput(kInput), newFilter, layer.GetInput(kBias)}, layer.stride, padding,
      kOne);
  return true;
}

// Replaces a dilated convolution by plain ones if the option for that is given.
template <typename T>
bool SplitDilatedIfAsked(Rewriter& rewriter, const T& layer) {
  return rewriter.options.softwareDilatedConv && SplitDilated(rewriter, layer);
}

// Cuts a depthwise convolution into parts with fewer channels, if it doesn't fit the accelerator's
// buffers. Returns false if it stays whole.
bool FitChannels(Rewriter& rewriter, const qir::DepthwiseConv2DLayer& layer) {
  if (layer.HasDynamicWeight() || GetDepthMultiplier(layer) != 1) return false;
  const uint32_t channels = FindInputChannels(rewriter, layer, 16);
  if (channels == 0 || channels == layer.GetOutput()->shape[Dimensions::C]) return false;
  SplitChannels(rewriter, layer, channels);
  return true;
}

// Returns a tensor that holds the input of a fully connected layer twice, as a batch of 2. The
// accelerator needs less memory for the weights of some layers if they compute two rows instead of
// one. Returns nullptr if loads and stores can't make such a tensor.
Tensor* CopyToTwoRows(GraphBuilder& builder, Tensor* input) {
  constexpr uint32_t kMaxExtent = 65535;  // that a load or store can copy
  constexpr uint32_t kMaxParts = 64;
  const Dimensions dims = NormalizeTypeTo4D(input->shape);
  const uint32_t inputs = dims.GetNumElements(), channels = dims.Back();
  if (channels <= kMaxExtent) {
    // Store the input as the first image of a batch, and again as the second one.
    const uint32_t height = dims[Dimensions::N] * dims[Dimensions::H], width = dims[Dimensions::W];
    input = Reshape(builder, input, {1, height, width, channels});
    return Store(builder, WithDims(input->shape, {2, height, width, channels}),
                 {{input, {.n = 0}}, {input, {.n = 1}}});
  }

  // A load or store can't move so many channels at once. Cut the row into equal parts, each of a
  // multiple of 16 channels, since the accelerator moves whole blocks of these.
  uint32_t parts = inputs / kMaxExtent + 1;
  while (parts < kMaxParts && inputs % (16 * parts) != 0) ++parts;
  if (parts == kMaxParts || channels != inputs) return nullptr;
  const uint32_t length = inputs / parts;
  std::vector<StoredPart> copies;
  for (uint32_t i = 0; i < parts; ++i) {
    Tensor* part =
        Load(builder, WithDims(input->shape, {1, 1, 1, length}), input, {.c = i * length});
    copies.push_back({part, {.n = 0, .w = i}});
    copies.push_back({part, {.n = 1, .w = i}});
  }
  return Store(builder, WithDims(input->shape, {2, 1, parts, length}), copies);
}

// Computes the single row of a fully connected layer twice, if that saves much memory. ZUNA 1.5 to
// 2.1 store the weights for a single row as if there were 512 outputs, but those for two rows as if
// there were 64. That saves megabytes for a layer with few outputs, but many weights for each.
// Returns false, and does nothing, for other layers.
bool ComputeRowTwice(Rewriter& rewriter, const qir::FullyConnectedLayer& layer) {
  constexpr uint32_t kFewOutputs = 128, kManyBytes = 16384;  // of weights for each output
  const Shape &weights = layer.GetInput(kFilter)->shape, &result = layer.GetOutput()->shape;
  const uint32_t outputs = weights[0];
  if (rewriter.target >= compiler::TargetId::ZUNA_3_0 || layer.HasDynamicWeight() ||
      outputs > kFewOutputs || weights.GetByteSize() / outputs < kManyBytes) {
    return false;
  }

  // Copy the input, compute both rows, and take the first one as the result.
  GraphBuilder builder = rewriter.Builder();
  Tensor* rows = CopyToTwoRows(builder, layer.GetInput(kInput));
  if (!rows) return false;
  rows = Add<qir::FullyConnectedLayer>(builder, WithDims(result, {1, 1, 2, outputs}),
                                       {rows, layer.GetInput(kFilter), layer.GetInput(kBias)});
  Tensor* firstRow = Load(builder, WithDims(result, {1, 1, 1, outputs}), rows, {});
  Reshape(builder, firstRow, result);

  // Two rows need more room in the convolution buffer. Without it, the layer stays as it is.
  qir::LayerList& layers = rewriter.expansion->layers;
  if (llvm::all_of(layers, rewriter.questions.fitsBuffers)) return true;
  layers.Clear();
  return false;
}

// Adds a plain convolution that computes a part of the outputs of a dilated one, and returns them.
// This part is called a phase. All its windows lie a multiple of the dilation apart, so they only
// read every `dilationRate`-th row and column. `rows` and `columns` say which pixels these are, and
// how many outputs there are along both axes.
Tensor* ConvolvePhase(GraphBuilder& builder, const qir::Conv2DBase& layer,
                      const ConvolutionAxis::Phase& rows, const ConvolutionAxis::Phase& columns) {
  // Load the pixels that the phase reads. They lie `dilationRate` apart.
  Tensor* image = layer.GetInput(kInput);
  Shape pixels = image->shape;
  pixels[Dimensions::H] = rows.pixels;
  pixels[Dimensions::W] = columns.pixels;
  Tensor* input = Load(builder, pixels, image, {.h = rows.firstPixel, .w = columns.firstPixel},
                       MakeStrides(layer.dilationRate.height, layer.dilationRate.width));

  // Convolve them.
  Shape outputs = layer.GetOutput()->shape;
  outputs[Dimensions::H] = rows.outputs;
  outputs[Dimensions::W] = columns.outputs;
  // The padding at the top, on the right, at the bottom and on the left.
  const NNPadding padding{rows.before, columns.after, rows.after, columns.before};
  const std::vector<Tensor*> operands{input, layer.GetInput(kFilter), layer.GetInput(kBias)};
  return layer.Is<qir::DepthwiseConv2DLayer>()
             ? Add<qir::DepthwiseConv2DLayer>(builder, outputs, operands, kOne, padding, kOne)
             : Add<qir::Conv2DLayer>(builder, outputs, operands, kOne, padding, kOne);
}

}  // namespace

// Replaces a dilated convolution by plain ones. With dilation 2 and without padding, for example,
// all windows that begin at an even row and an even column only read pixels in even rows and
// columns. A plain convolution of these pixels gives the outputs of all such windows, which are
// called a phase. Returns false, and does nothing, if that is impossible.
bool SplitDilated(Rewriter& rewriter, const qir::Conv2DBase& layer) {
  if (!IsSWDilatedConvSupported(layer, rewriter.target)) return false;
  const ConvolutionAxis height(layer, Dimensions::H), width(layer, Dimensions::W);
  const uint32_t rowPhases = height.GetPhaseCount(), columnPhases = width.GetPhaseCount();
  GraphBuilder builder = rewriter.Builder();
  std::vector<StoredPart> phases;
  for (uint32_t i = 0; i < rowPhases; ++i) {
    for (uint32_t j = 0; j < columnPhases; ++j) {
      Tensor* outputs = ConvolvePhase(builder, layer, height.GetPhase(i), width.GetPhase(j));
      phases.push_back({outputs, {.h = i, .w = j}});
    }
  }

  // Interleave the phases: each has every `rowPhases`-th row and every `columnPhases`-th column of
  // the result.
  Store(builder, layer.GetOutput()->shape, phases, MakeStrides(rowPhases, columnPhases));
  return true;
}

// A 1x1 convolution with a stride only reads some of the pixels. Replaces it by a load that copies
// these, and a convolution with stride 1. Returns false, and does nothing, for other convolutions.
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

// Replaces a convolution that is too large for the accelerator by several, each of which reads up
// to `channels` of its input channels, and adds up their results.
void SplitInputChannels(Rewriter& rewriter, const qir::Conv2DLayer& layer, uint32_t channels) {
  Tensor *input = layer.GetInput(kInput), *filter = layer.GetInput(kFilter),
         *bias = layer.GetInput(kBias);
  const Shape& result = layer.GetOutput()->shape;

  // The type in which the results of the parts are added up.
  Shape sum(result.type, result);
  if (result.IsQuantized()) {
    // The results of the parts can be far larger than their sum, so they are added up in 16 bits
    // with more room. If this layer is itself a part of another one (`root`), its result has
    // that room already.
    const bool isPart = !HasSameQuantization(result, rewriter.root.GetOutput()->shape);
    // Even with a quarter of the scale, 16 bits have 64 times the range of 8 bits.
    const float scaleFactor = GetDataTypeSize(result.type) == 1 ? 0.25f : 16;
    sum = {DataType::Int16Symmetric, result, result.GetScale() * (isPart ? 1 : scaleFactor)};
  }

  GraphBuilder builder = rewriter.Builder();
  std::deque<Tensor*> parts;
  const uint32_t allChannels = input->shape[Dimensions::C];
  for (uint32_t first = 0; first < allChannels; first += channels) {
    const uint32_t count = std::min(channels, allChannels - first);
    Tensor* weights = SliceChannels(builder, filter, first, count);
    Tensor* inputPart = SliceChannels(builder, input, first, count);
    parts.push_back(CreateLike(builder, layer, sum, inputPart, weights, bias));
    // Only the first part adds the bias. The others get one of zeros.
    if (first == 0) bias = MakeBiasTensor(builder.context, sum, input, filter, nullptr);
  }

  // Add up the parts in pairs until one is left.
  while (parts.size() > 1) {
    parts.push_back(Add<qir::ElementWiseAddLayer>(builder, sum, {parts[0], parts[1]}));
    parts.erase(parts.begin(), parts.begin() + 2);
  }
  if (!HasSameQuantization(sum, result)) builder.Create<qir::RequantizeLayer>(result, parts[0]);
}

// Replaces a depthwise convolution by a plain one, if it computes several outputs from a single
// input channel. A depthwise convolution computes each output from one channel, and a plain one
// from all, which is the same here. Returns false, and does nothing, for other layers.
bool ReplaceByPlainConvolution(Rewriter& rewriter, const qir::DepthwiseConv2DLayer& layer) {
  const Constant* filter = AsConstant(layer.GetInput(kFilter));
  if (!filter || layer.GetInput(kInput)->shape.Back() != 1 || GetDepthMultiplier(layer) == 1) {
    return false;
  }

  // The filter of a depthwise convolution has the extents (1, height, width, outputs), that of a
  // plain one (outputs, height, width, inputs).
  const uint32_t height = filter->shape[Dimensions::H], width = filter->shape[Dimensions::W],
                 outputs = filter->shape[Dimensions::C];

  // Copy the weights in the new order. The steps say how far the next output, row and column are.
  const ptrdiff_t pixel = outputs, row = width * pixel;
  Constant* plainFilter =
      CopyFilter(rewriter.context, WithDims(filter->shape, {outputs, height, width, 1}), *filter,
                 {.first = 0, .steps = {1, row, pixel, 0}});
  rewriter.Builder().Create<qir::Conv2DLayer>(
      layer.GetOutput()->shape, {layer.GetInput(kInput), plainFilter, layer.GetInput(kBias)},
      layer.stride, layer.padding, layer.dilationRate);
  return true;
}

// Replaces a depthwise convolution that is too large for the accelerator by several, each of which
// computes up to `channels` channels, and concatenates their results.
void SplitChannels(Rewriter& rewriter, const qir::DepthwiseConv2DLayer& layer, uint32_t channels) {
  const Shape& result = layer.GetOutput()->shape;
  const uint32_t allChannels = result[Dimensions::C];
  GraphBuilder builder = rewriter.Builder();
  std::vector<Tensor*> parts;
  for (uint32_t first = 0; first < allChannels; first += channels) {
    const uint32_t count = std::min(channels, allChannels - first);

    // Returns `count` channels of an operand, with the scales of these channels.
    const auto sliceWithScales = [&](Tensor* tensor) {
      Tensor* part = SliceChannels(builder, tensor, first, count);
      part->shape.quant = tensor->shape.ForChannels(first, count);
      return part;
    };
    Shape part(result.type, result, result.ForChannels(first, count));
    part[Dimensions::C] = count;
    Tensor* bias = sliceWithScales(layer.GetInput(kBias));
    Tensor* weights = sliceWithScales(layer.GetInput(kFilter));
    Tensor* input = sliceWithScales(layer.GetInput(kInput));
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
// of both has the outputs, `outputs` for each group.
static Constant* GetPartOfGroup(qir::Context& context, const Constant& whole, uint32_t group,
                                uint32_t outputs) {
  Shape part(whole.shape.type, whole.shape, whole.shape.ForChannels(group * outputs, outputs));
  part[0] = outputs;
  const auto* data = static_cast<const char*>(whole.data);
  return context.CreateConstant(part, data + size_t{group} * part.GetByteSize());
}

// Replaces a convolution in groups by a convolution for each group, and concatenates their results.
// Each group reads some of the input channels, and computes some of the output channels. The
// accelerator has no command for such a layer.
void RewriteGroupConv2D(Rewriter& rewriter, const qir::GroupConv2DLayer& layer) {
  if (SplitLargeBatch(rewriter, layer)) return;
  const Constant *filter = AsConstant(layer.GetInput(kFilter)),
                 *bias = AsConstant(layer.GetInput(kBias));
  if (!filter || !bias) return;

  const Shape& result = layer.GetOutput()->shape;
  const uint32_t groups = layer.numGroups;
  // The input and output channels of each group.
  const uint32_t inputs = filter->shape[Dimensions::C], outputs = result[Dimensions::C] / groups;
  GraphBuilder builder = rewriter.Builder();
  std::vector<Tensor*> parts;
  for (uint32_t group = 0; group < groups; ++group) {
    Shape part(result.type, result, result.ForChannels(group * outputs, outputs));
    part[Dimensions::C] = outputs;
    Tensor* input = SliceChannels(builder, layer.GetInput(kInput), group * inputs, inputs);
    input->shape.quant = layer.GetInput(kInput)->shape.ForChannels(group * inputs, inputs);
    Constant* groupFilter = GetPartOfGroup(builder.context, *filter, group, outputs);
    Constant* groupBias = GetPartOfGroup(builder.context, *bias, group, outputs);
    parts.push_back(Add<qir::Conv2DLayer>(builder, part, {input, groupFilter, groupBias},
                                          layer.stride, layer.padding, layer.dilationRate));
  }
  builder.Create<qir::ConcatLayer>(result, parts, /*axis=*/3u);
}

// Replaces a fully connected layer by a convolution, unless the accelerator has a command for it.
// The layer computes each row of its result from a row of its input. There are commands for 1, 2, 4
// and 8 rows, if the weights are constant.
void RewriteFullyConnected(Rewriter& rewriter, const qir::FullyConnectedLayer& layer) {
  Tensor *input = layer.GetInput(kInput), *weights = layer.GetInput(kFilter);
  const Shape& result = layer.GetOutput()->shape;
  const uint32_t outputs = weights->shape[0], inputs = weights->shape[1];
  const bool isDynamic = input->shape.IsDynamic();
  const uint32_t rows = result.GetRank() < 2 ? 1 : result[result.GetRank() - 2];

  // ComputeRowTwice saves memory for some layers with a single row.
  if (!isDynamic && rows == 1 && ComputeRowTwice(rewriter, layer)) return;

  const bool hasCommand =
      !isDynamic && !layer.HasDynamicWeight() && (rows == 1 || rows == 2 || rows == 4 || rows == 8);
  if (hasCommand) return;

  // A 1x1 convolution computes the same, with the rows as pixels.
  GraphBuilder builder = rewriter.Builder();
  Dimensions dims =
      isDynamic ? Dimensions{qir::kDynamic, 1, 1, inputs} : Dimensions{1, rows, 1, inputs};
  weights = Reshape(builder, weights, {outputs, 1, 1, inputs});
  input = Reshape(builder, input, dims);
  dims[Dimensions::C] = outputs;
  Tensor* convolved =
      Add<qir::Conv2DLayer>(builder, WithDims(result, dims),
                            {input, weights, layer.GetInput(kBias)}, kOne, NNPadding{}, kOne);
  Reshape(builder, convolved, result);
}

}  // namespace quiren::zuna
