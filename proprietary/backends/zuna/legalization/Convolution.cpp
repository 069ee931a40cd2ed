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

// The largest number of input channels that a command can process, for 16-bit and for 8-bit input.
// If a convolution has more, it is cut into parts with up to kMaxPartChannels, a multiple of 32.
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

// Cuts a layer whose batch is too large for a command. Returns false if it isn't.
template <typename T>
bool SplitLargeBatch(Rewriter& rewriter, const T& layer) {
  return SplitBatch(rewriter, layer.GetInput(kInput), layer.GetOutput()->shape,
                    [&](GraphBuilder& builder, const Shape& result, Tensor* input) {
                      return CreateLike(builder, layer, result, input, layer.GetInput(kFilter),
                                        layer.GetInput(kBias));
                    });
}

// The zero points of 8-bit operands are accounted for in the bias, which is computed at compile
// time from the weights. If the network computes the weights, this converts input and filter to
// 16-bit integers, which have no zero points. Returns false if the layer doesn't need that.
template <typename T>
bool RemoveZeroPoints(Rewriter& rewriter, const T& layer) {
  Tensor *input = layer.GetInput(kInput), *filter = layer.GetInput(kFilter);
  if (!layer.HasDynamicWeight() || layer.UseHybridQuant() ||
      !(IsAsymmetric(input->shape.type) || IsAsymmetric(filter->shape.type))) {
    return false;
  }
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

// Cuts the convolution into parts with fewer input channels, if it doesn't fit the accelerator's
// buffers or has more channels than a command can process. Returns false if it can stay whole.
bool FitInputChannels(Rewriter& rewriter, const qir::Conv2DLayer& layer) {
  const Shape &input = layer.GetInput(kInput)->shape, &result = layer.GetOutput()->shape;
  if (result.IsDynamic()) return false;
  const uint32_t alignment = layer.HasDynamicWeight() ? 32 : 16;
  uint32_t channels = FindInputChannels(rewriter, layer, alignment);
  if (channels < input[Dimensions::C]) channels = std::min(channels, kMaxPartChannels);
  const uint32_t limit = GetDataTypeSize(input.type) == 1 ? kMax8BitChannels : kMaxChannels;
  if (channels > limit) {
    LogWarning("The split IC size {} should be less than {}, legalized to {}", channels, limit,
               kMaxPartChannels);
    channels = kMaxPartChannels;
  }
  if (channels == 0 || channels >= input[Dimensions::C]) return false;

  if (result.IsQuantized()) {
    LogWarning("{} has IC split and quantized model will have catastrophic accuracy issue!",
               GetLayerLabel(layer));
  }
  SplitInputChannels(rewriter, layer, channels);
  return true;
}

// The accelerator's windows must be at least as large as their stride. Enlarges a smaller window by
// weights of 0. Returns false if the layer doesn't need that, or if it can't be done.
bool PadFilterToStride(Rewriter& rewriter, const qir::Conv2DLayer& layer) {
  const Constant* filter = AsConstant(layer.GetInput(kFilter));
  const Shape &input = layer.GetInput(kInput)->shape, &result = layer.GetOutput()->shape;
  const auto [width, height] = layer.stride;
  if (!filter || layer.dilationRate != kOne || result.IsDynamic() ||
      (filter->shape[Dimensions::H] >= height && filter->shape[Dimensions::W] >= width)) {
    return false;
  }

  Shape newFilterShape = filter->shape;
  NNPadding zeros;  // the rows and columns of zeros at the bottom and the right of the filter
  NNPadding padding = layer.padding;
  // Enlarges the filter along one axis. Also sets the padding behind the input to what the larger
  // windows reach beyond it.
  const auto enlarge = [&](Dimensions::Index axis, uint32_t stride, uint32_t paddingBefore,
                           uint32_t& addedWeights, uint32_t& paddingAfter) {
    if (newFilterShape[axis] >= stride) return;
    addedWeights = stride - newFilterShape[axis];
    newFilterShape[axis] = stride;
    const uint32_t reach = stride * result[axis], pixels = paddingBefore + input[axis];
    paddingAfter = reach > pixels ? reach - pixels : 0;
  };
  enlarge(Dimensions::H, height, padding.top, zeros.bottom, padding.bottom);
  enlarge(Dimensions::W, width, padding.left, zeros.right, padding.right);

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
// buffers. Returns false if it can stay whole.
bool FitChannels(Rewriter& rewriter, const qir::DepthwiseConv2DLayer& layer) {
  if (layer.HasDynamicWeight() || GetDepthMultiplier(layer) != 1) return false;
  const uint32_t channels = FindInputChannels(rewriter, layer, 16);
  if (channels == 0 || channels == layer.GetOutput()->shape[Dimensions::C]) return false;
  SplitChannels(rewriter, layer, channels);
  return true;
}

// Returns a tensor that holds the input of a fully connected layer twice, as a batch of 2. Returns
// nullptr if loads and stores can't make it.
Tensor* CopyToTwoRows(GraphBuilder& builder, Tensor* input) {
  constexpr uint32_t kMaxExtent = 65535, kMaxParts = 64;
  const Dimensions dims = NormalizeTypeTo4D(input->shape);
  const uint32_t inputs = dims.GetNumElements(), channels = dims.Back();
  if (channels <= kMaxExtent) {
    const Dimensions row = {1, dims[Dimensions::N] * dims[Dimensions::H], dims[Dimensions::W],
                            channels};
    input = Reshape(builder, input, row);
    return Store(builder,
                 WithDims(input->shape, {2, row[Dimensions::H], row[Dimensions::W], channels}),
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

// ZUNA 1.5 to 2.1 store the weights of a fully connected layer with a single row as if there were
// 512 outputs. With two rows, they store them as if there were 64. So if a layer has few outputs,
// but many weights for each, this computes its row twice, which saves megabytes. Returns false if
// it doesn't.
bool ComputeRowTwice(Rewriter& rewriter, const qir::FullyConnectedLayer& layer) {
  constexpr uint32_t kFewOutputs = 128, kManyBytes = 16384;  // of weights for each output
  const Shape &weights = layer.GetInput(kFilter)->shape, &result = layer.GetOutput()->shape;
  const uint32_t outputs = weights[0];
  if (rewriter.target >= compiler::TargetId::ZUNA_3_0 || layer.HasDynamicWeight() ||
      outputs > kFewOutputs || weights.GetByteSize() / outputs < kManyBytes) {
    return false;
  }
  GraphBuilder builder = rewriter.Builder();
  Tensor* rows = CopyToTwoRows(builder, layer.GetInput(kInput));
  if (!rows) return false;
  rows = Add<qir::FullyConnectedLayer>(builder, WithDims(result, {1, 1, 2, outputs}),
                                       {rows, layer.GetInput(kFilter), layer.GetInput(kBias)});
  Reshape(builder, Load(builder, WithDims(result, {1, 1, 1, outputs}), rows, {}), result);

  // Two rows need more room in the convolution buffer. Without it, the layer stays as it is.
  qir::LayerList& layers = rewriter.expansion->layers;
  if (llvm::all_of(layers, rewriter.questions.fitsBuffers)) return true;
  layers.Clear();
  return false;
}

}  // namespace

bool SplitDilated(Rewriter& rewriter, const qir::Conv2DBase& layer) {
  if (!IsSWDilatedConvSupported(layer, rewriter.target)) return false;
  const ConvolutionAxis rows(layer, Dimensions::H), columns(layer, Dimensions::W);
  GraphBuilder builder = rewriter.Builder();
  std::vector<StoredPart> parts;
  for (uint32_t i = 0; i < rows.GetPhaseCount(); ++i) {
    for (uint32_t j = 0; j < columns.GetPhaseCount(); ++j) {
      const auto row = rows.GetPhase(i), column = columns.GetPhase(j);
      Shape input = layer.GetInput(kInput)->shape, result = layer.GetOutput()->shape;
      input[Dimensions::H] = row.pixels;
      input[Dimensions::W] = column.pixels;
      result[Dimensions::H] = row.outputs;
      result[Dimensions::W] = column.outputs;

      Tensor* part =
          Load(builder, input, layer.GetInput(kInput), {0, row.firstPixel, column.firstPixel, 0},
               Steps(rows.dilation, columns.dilation));
      const NNPadding padding{row.before, column.after, row.after, column.before};
      const std::vector<Tensor*> operands{part, layer.GetInput(kFilter), layer.GetInput(kBias)};
      part = layer.Is<qir::DepthwiseConv2DLayer>()
                 ? Add<qir::DepthwiseConv2DLayer>(builder, result, operands, kOne, padding, kOne)
                 : Add<qir::Conv2DLayer>(builder, result, operands, kOne, padding, kOne);
      parts.push_back({part, {0, i, j, 0}});
    }
  }
  Store(builder, layer.GetOutput()->shape, parts,
        Steps(rows.GetPhaseCount(), columns.GetPhaseCount()));
  return true;
}

bool SkipPixelsBeforehand(Rewriter& rewriter, const qir::Conv2DLayer& layer) {
  if (!IsStrided1x1Conv(layer)) return false;
  GraphBuilder builder = rewriter.Builder();
  const Shape& result = layer.GetOutput()->shape;
  Shape readPixels = layer.GetInput(kInput)->shape;
  readPixels[Dimensions::H] = result[Dimensions::H];
  readPixels[Dimensions::W] = result[Dimensions::W];
  Tensor* input = Load(builder, readPixels, layer.GetInput(kInput), {},
                       Steps(layer.stride.height, layer.stride.width));
  builder.Create<qir::Conv2DLayer>(result, {input, layer.GetInput(kFilter), layer.GetInput(kBias)},
                                   kOne, NNPadding{}, kOne);
  return true;
}

void SplitInputChannels(Rewriter& rewriter, const qir::Conv2DLayer& layer, uint32_t channels) {
  Tensor *input = layer.GetInput(kInput), *filter = layer.GetInput(kFilter),
         *bias = layer.GetInput(kBias);
  const Shape& result = layer.GetOutput()->shape;
  Shape sum(result.type, result);
  if (result.IsQuantized()) {
    // The results of the parts can be far larger than their sum, so they are added up in 16 bits
    // with more room. If this layer is itself a part of another one, its result has that room
    // already.
    const bool isPart = !HasSameQuantization(result, rewriter.root.GetOutput()->shape);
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

bool MakePlain(Rewriter& rewriter, const qir::DepthwiseConv2DLayer& layer) {
  const Constant* filter = AsConstant(layer.GetInput(kFilter));
  if (!filter || layer.GetInput(kInput)->shape.Back() != 1 || GetDepthMultiplier(layer) == 1) {
    return false;
  }

  // The filter of a depthwise convolution has the extents (1, height, width, outputs), that of a
  // plain one (outputs, height, width, inputs).
  const uint32_t height = filter->shape[Dimensions::H], width = filter->shape[Dimensions::W],
                 outputs = filter->shape[Dimensions::C];
  const ptrdiff_t pixel = outputs, row = width * pixel;
  Constant* plainFilter =
      CopyFilter(rewriter.context, WithDims(filter->shape, {outputs, height, width, 1}), *filter,
                 {.first = 0, .steps = {1, row, pixel, 0}});
  rewriter.Builder().Create<qir::Conv2DLayer>(
      layer.GetOutput()->shape, {layer.GetInput(kInput), plainFilter, layer.GetInput(kBias)},
      layer.stride, layer.padding, layer.dilationRate);
  return true;
}

void SplitChannels(Rewriter& rewriter, const qir::DepthwiseConv2DLayer& layer, uint32_t channels) {
  const Shape& result = layer.GetOutput()->shape;
  const uint32_t allChannels = result[Dimensions::C];
  GraphBuilder builder = rewriter.Builder();
  std::vector<Tensor*> parts;
  for (uint32_t first = 0; first < allChannels; first += channels) {
    const uint32_t count = std::min(channels, allChannels - first);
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

// Tries one step after another. The first that applies ends the visit: the layers that it adds are
// visited in turn, so the other steps are tried on them.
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
        MakePlain, RemoveZeroPoints<qir::DepthwiseConv2DLayer>, FitChannels}) {
    if (rewrite(rewriter, layer)) return;
  }
}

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
    // Returns the group's part of the filter or the bias. The first axis of both are the outputs.
    const auto getGroup = [&](const Constant* whole) {
      Shape part(whole->shape.type, whole->shape,
                 whole->shape.ForChannels(group * outputs, outputs));
      part[0] = outputs;
      const auto* data = static_cast<const char*>(whole->data);
      return builder.context.CreateConstant(part, data + size_t{group} * part.GetByteSize());
    };
    Shape part(result.type, result, result.ForChannels(group * outputs, outputs));
    part[Dimensions::C] = outputs;
    Tensor* input = SliceChannels(builder, layer.GetInput(kInput), group * inputs, inputs);
    input->shape.quant = layer.GetInput(kInput)->shape.ForChannels(group * inputs, inputs);
    parts.push_back(Add<qir::Conv2DLayer>(builder, part, {input, getGroup(filter), getGroup(bias)},
                                          layer.stride, layer.padding, layer.dilationRate));
  }
  builder.Create<qir::ConcatLayer>(result, parts, /*axis=*/3u);
}

void RewriteFullyConnected(Rewriter& rewriter, const qir::FullyConnectedLayer& layer) {
  Tensor *input = layer.GetInput(kInput), *weights = layer.GetInput(kFilter);
  const Shape& result = layer.GetOutput()->shape;
  const uint32_t outputs = weights->shape[0], inputs = weights->shape[1];
  const bool isDynamic = input->shape.IsDynamic();
  const uint32_t rows = result.GetRank() < 2 ? 1 : result[result.GetRank() - 2];
  if (!isDynamic && rows == 1 && ComputeRowTwice(rewriter, layer)) return;
  // These numbers of rows have a command.
  if (!isDynamic && !layer.HasDynamicWeight() &&
      (rows == 1 || rows == 2 || rows == 4 || rows == 8)) {
    return;
  }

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
