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

// The most input channels of a command, and those of a part where there are more.
constexpr uint32_t kMaxChannels = 4095, kMax8BitChannels = 8194, kMaxPartChannels = 4064;

// Another layer of this kind, with the same window. Operands that add layers are made before: among
// arguments, each compiler has an order of its own.
template <typename T>
Tensor* CreateLike(GraphBuilder& builder, const T& layer, const Shape& result, Tensor* input,
                   Tensor* filter, Tensor* bias) {
  return Add<T>(builder, result, {input, filter, bias}, layer.stride, layer.padding,
                layer.dilationRate);
}

template <typename T>
bool SplitPictures(Rewriter& rewriter, const T& layer) {
  return SplitBatch(rewriter, layer.GetInput(0), layer.GetOutput()->shape,
                    [&](GraphBuilder& builder, const Shape& result, Tensor* input) {
                      return CreateLike(builder, layer, result, input, layer.GetInput(1),
                                        layer.GetInput(2));
                    });
}

// Zero points are worked into the bias while compiling, for which the weights must be known. In 16
// bits there is room to take them off instead.
template <typename T>
bool RemoveZeroPoints(Rewriter& rewriter, const T& layer) {
  Tensor *input = layer.GetInput(0), *filter = layer.GetInput(1);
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
             layer.GetInput(2));
  return true;
}

bool FitInputChannels(Rewriter& rewriter, const qir::Conv2DLayer& layer) {
  const Shape &input = layer.GetInput(0)->shape, &result = layer.GetOutput()->shape;
  if (result.IsDynamic()) return false;
  uint32_t channels = FindInputChannels(rewriter, layer, layer.HasDynamicWeight() ? 32 : 16);
  if (channels < input[3]) channels = std::min(channels, kMaxPartChannels);
  const uint32_t limit = GetDataTypeSize(input.type) == 1 ? kMax8BitChannels : kMaxChannels;
  if (channels > limit) {
    LogWarning("The split IC size {} should be less than {}, legalized to {}", channels, limit,
               kMaxPartChannels);
    channels = kMaxPartChannels;
  }
  if (channels == 0 || channels >= input[3]) return false;
  if (result.IsQuantized()) {
    LogWarning("{} has IC split and quantized model will have catastrophic accuracy issue!",
               GetLayerLabel(layer));
  }
  SplitInputChannels(rewriter, layer, channels);
  return true;
}

// The accelerator's windows are at least as large as their stride: more taps, of weight 0.
bool PadFilterToStride(Rewriter& rewriter, const qir::Conv2DLayer& layer) {
  const Constant* filter = AsConstant(layer.GetInput(1));
  const Shape &input = layer.GetInput(0)->shape, &result = layer.GetOutput()->shape;
  const auto [width, height] = layer.stride;
  if (!filter || layer.dilationRate != kOne || result.IsDynamic() ||
      (filter->shape[1] >= height && filter->shape[2] >= width)) {
    return false;
  }
  Shape padded = filter->shape;
  NNPadding border, padding = layer.padding;
  // Behind the picture as much as the larger windows reach beyond it.
  const auto pad = [&](size_t axis, uint32_t stride, uint32_t before, uint32_t& taps,
                       uint32_t& after) {
    if (padded[axis] >= stride) return;
    taps = stride - padded[axis];
    padded[axis] = stride;
    const uint32_t reach = stride * result[axis], pixels = before + input[axis];
    after = reach > pixels ? reach - pixels : 0;
  };
  pad(1, height, padding.top, border.bottom, padding.bottom);
  pad(2, width, padding.left, border.right, padding.right);
  Constant* taps = CopyFilter(rewriter.context, padded, *filter, WalkAll(filter->shape), border);
  rewriter.Builder().Create<qir::Conv2DLayer>(result, {layer.GetInput(0), taps, layer.GetInput(2)},
                                              layer.stride, padding, kOne);
  return true;
}

template <typename T>
bool SplitDilatedIfAsked(Rewriter& rewriter, const T& layer) {
  return rewriter.options.softwareDilatedConv && SplitDilated(rewriter, layer);
}

bool FitChannels(Rewriter& rewriter, const qir::DepthwiseConv2DLayer& layer) {
  if (layer.HasDynamicWeight() || GetDepthMultiplier(layer) != 1) return false;
  const uint32_t channels = FindInputChannels(rewriter, layer, 16);
  if (channels == 0 || channels == layer.GetOutput()->shape[3]) return false;
  SplitChannels(rewriter, layer, channels);
  return true;
}

// The input of a fully connected layer twice, as two rows. Null where copies can't make them.
Tensor* CopyToTwoRows(GraphBuilder& builder, Tensor* input) {
  constexpr uint32_t kMaxExtent = 65535, kMaxParts = 64;
  const Dimensions picture = NormalizeTypeTo4D(input->shape);
  const uint32_t inputs = picture.GetNumElements(), channels = picture.Back();
  if (channels <= kMaxExtent) {
    const Dimensions row = {1, picture[0] * picture[1], picture[2], channels};
    input = Reshape(builder, input, row);
    return Store(builder, WithDims(input->shape, {2, row[1], row[2], channels}),
                 {{input, {}}, {input, {1}}});
  }
  // Copies have fewer channels than what they read. They move whole blocks of 16.
  uint32_t parts = inputs / kMaxExtent + 1;
  while (parts < kMaxParts && inputs % (16 * parts) != 0) ++parts;
  if (parts == kMaxParts || channels != inputs) return nullptr;
  const uint32_t length = inputs / parts;
  std::vector<StoredPart> copies;
  for (uint32_t i = 0; i < parts; ++i) {
    Tensor* part =
        Load(builder, WithDims(input->shape, {1, 1, 1, length}), input, {0, 0, 0, i * length});
    copies.push_back({part, {0, 0, i}});
    copies.push_back({part, {1, 0, i}});
  }
  return Store(builder, WithDims(input->shape, {2, 1, parts, length}), copies);
}

// Before ZUNA 3.0 the accelerator keeps as many weights for a single row as if there were 512
// outputs, but for two rows only as for 64. Where that makes megabytes out of a few weights, the
// row is computed twice.
bool ConnectTwice(Rewriter& rewriter, const qir::FullyConnectedLayer& layer) {
  constexpr uint32_t kFewOutputs = 128, kManyBytes = 16384;
  const Shape &weights = layer.GetInput(1)->shape, &result = layer.GetOutput()->shape;
  const uint32_t outputs = weights[0];
  if (rewriter.target >= compiler::TargetId::ZUNA_3_0 || layer.HasDynamicWeight() ||
      outputs > kFewOutputs || weights.GetByteSize() / outputs < kManyBytes) {
    return false;
  }
  GraphBuilder builder = rewriter.Builder();
  Tensor* rows = CopyToTwoRows(builder, layer.GetInput(0));
  if (!rows) return false;
  rows = Add<qir::FullyConnectedLayer>(builder, WithDims(result, {1, 1, 2, outputs}),
                                       {rows, layer.GetInput(1), layer.GetInput(2)});
  Reshape(builder, Load(builder, WithDims(result, {1, 1, 1, outputs}), rows, {}), result);
  // The convolution buffer must have room for both rows.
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
      Shape input = layer.GetInput(0)->shape, result = layer.GetOutput()->shape;
      input[1] = row.pixels;
      input[2] = column.pixels;
      result[1] = row.outputs;
      result[2] = column.outputs;
      Tensor* part =
          Load(builder, input, layer.GetInput(0), {0, row.firstPixel, column.firstPixel, 0},
               Steps(rows.dilation, columns.dilation));
      const NNPadding padding{row.before, column.after, row.after, column.before};
      const std::vector<Tensor*> operands{part, layer.GetInput(1), layer.GetInput(2)};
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
  Shape taken = layer.GetInput(0)->shape;
  taken[1] = result[1];
  taken[2] = result[2];
  Tensor* input =
      Load(builder, taken, layer.GetInput(0), {}, Steps(layer.stride.height, layer.stride.width));
  builder.Create<qir::Conv2DLayer>(result, {input, layer.GetInput(1), layer.GetInput(2)}, kOne,
                                   NNPadding{}, kOne);
  return true;
}

void SplitInputChannels(Rewriter& rewriter, const qir::Conv2DLayer& layer, uint32_t channels) {
  Tensor *input = layer.GetInput(0), *filter = layer.GetInput(1), *bias = layer.GetInput(2);
  const Shape& result = layer.GetOutput()->shape;
  Shape sum(result.type, result);
  if (result.IsQuantized()) {
    // Parts can be far larger than their sum. What is a part already has the room.
    const bool isWhole = HasSameQuantization(result, rewriter.root.GetOutput()->shape);
    const float steps = GetDataTypeSize(result.type) == 1 ? 0.25f : 16;
    sum = {DataType::Int16Symmetric, result, result.GetScale() * (isWhole ? steps : 1)};
  }

  GraphBuilder builder = rewriter.Builder();
  std::deque<Tensor*> parts;
  const uint32_t all = input->shape[3];
  for (uint32_t first = 0; first < all; first += channels) {
    const uint32_t count = std::min(channels, all - first);
    Tensor* weights = SliceChannels(builder, filter, first, count);
    Tensor* picture = SliceChannels(builder, input, first, count);
    parts.push_back(CreateLike(builder, layer, sum, picture, weights, bias));
    if (first == 0) bias = MakeBiasTensor(builder.context, sum, input, filter, nullptr);
  }
  while (parts.size() > 1) {
    parts.push_back(Add<qir::ElementWiseAddLayer>(builder, sum, {parts[0], parts[1]}));
    parts.erase(parts.begin(), parts.begin() + 2);
  }
  if (!HasSameQuantization(sum, result)) builder.Create<qir::RequantizeLayer>(result, parts[0]);
}

bool MakePlain(Rewriter& rewriter, const qir::DepthwiseConv2DLayer& layer) {
  const Constant* filter = AsConstant(layer.GetInput(1));
  if (!filter || layer.GetInput(0)->shape.Back() != 1 || GetDepthMultiplier(layer) == 1) {
    return false;
  }
  const uint32_t height = filter->shape[1], width = filter->shape[2], channels = filter->shape[3];
  const ptrdiff_t pixel = channels, row = width * pixel;
  Constant* plain =
      CopyFilter(rewriter.context, WithDims(filter->shape, {channels, height, width, 1}), *filter,
                 {0, {1, row, pixel, 0}});
  rewriter.Builder().Create<qir::Conv2DLayer>(layer.GetOutput()->shape,
                                              {layer.GetInput(0), plain, layer.GetInput(2)},
                                              layer.stride, layer.padding, layer.dilationRate);
  return true;
}

void SplitChannels(Rewriter& rewriter, const qir::DepthwiseConv2DLayer& layer, uint32_t channels) {
  const Shape& result = layer.GetOutput()->shape;
  const uint32_t all = result[3];
  GraphBuilder builder = rewriter.Builder();
  std::vector<Tensor*> parts;
  for (uint32_t first = 0; first < all; first += channels) {
    const uint32_t count = std::min(channels, all - first);
    const auto cut = [&](Tensor* tensor) {
      Tensor* part = SliceChannels(builder, tensor, first, count);
      part->shape.quant = tensor->shape.ForChannels(first, count);
      return part;
    };
    Shape part(result.type, result, result.ForChannels(first, count));
    part[3] = count;
    Tensor* bias = cut(layer.GetInput(2));
    Tensor* weights = cut(layer.GetInput(1));
    Tensor* picture = cut(layer.GetInput(0));
    parts.push_back(CreateLike(builder, layer, part, picture, weights, bias));
  }
  builder.Create<qir::ConcatLayer>(result, parts, 3u);
}

bool IsStrided1x1Conv(const qir::Conv2DBase& layer) {
  const Shape& filter = layer.GetInput(1)->shape;
  return filter[1] == 1 && filter[2] == 1 && layer.dilationRate == kOne && layer.stride != kOne &&
         !layer.padding.IsNonZero();
}

// The first that applies ends the visit: what it makes is visited again.
void RewriteConv2D(Rewriter& rewriter, const qir::Conv2DLayer& layer) {
  for (auto* rewrite : {SplitPictures<qir::Conv2DLayer>, SplitDilatedIfAsked<qir::Conv2DLayer>,
                        SkipPixelsBeforehand, RemoveZeroPoints<qir::Conv2DLayer>, FitInputChannels,
                        PadFilterToStride}) {
    if (rewrite(rewriter, layer)) return;
  }
}

void RewriteDepthwiseConv2D(Rewriter& rewriter, const qir::DepthwiseConv2DLayer& layer) {
  for (auto* rewrite :
       {SplitPictures<qir::DepthwiseConv2DLayer>, SplitDilatedIfAsked<qir::DepthwiseConv2DLayer>,
        MakePlain, RemoveZeroPoints<qir::DepthwiseConv2DLayer>, FitChannels}) {
    if (rewrite(rewriter, layer)) return;
  }
}

void RewriteGroupConv2D(Rewriter& rewriter, const qir::GroupConv2DLayer& layer) {
  if (SplitPictures(rewriter, layer)) return;
  const Constant *filter = AsConstant(layer.GetInput(1)), *bias = AsConstant(layer.GetInput(2));
  if (!filter || !bias) return;

  const Shape& result = layer.GetOutput()->shape;
  const uint32_t groups = layer.numGroups, inputs = filter->shape[3], outputs = result[3] / groups;
  GraphBuilder builder = rewriter.Builder();
  std::vector<Tensor*> parts;
  for (uint32_t group = 0; group < groups; ++group) {
    const auto cut = [&](const Constant* whole) {
      Shape part(whole->shape.type, whole->shape,
                 whole->shape.ForChannels(group * outputs, outputs));
      part[0] = outputs;
      const auto* data = static_cast<const char*>(whole->data);
      return builder.context.CreateConstant(part, data + size_t{group} * part.GetByteSize());
    };
    Shape part(result.type, result, result.ForChannels(group * outputs, outputs));
    part[3] = outputs;
    Tensor* input = SliceChannels(builder, layer.GetInput(0), group * inputs, inputs);
    input->shape.quant = layer.GetInput(0)->shape.ForChannels(group * inputs, inputs);
    parts.push_back(Add<qir::Conv2DLayer>(builder, part, {input, cut(filter), cut(bias)},
                                          layer.stride, layer.padding, layer.dilationRate));
  }
  builder.Create<qir::ConcatLayer>(result, parts, 3u);
}

void RewriteFullyConnected(Rewriter& rewriter, const qir::FullyConnectedLayer& layer) {
  Tensor *input = layer.GetInput(0), *weights = layer.GetInput(1);
  const Shape& result = layer.GetOutput()->shape;
  const uint32_t outputs = weights->shape[0], inputs = weights->shape[1];
  const bool isOpen = input->shape.IsDynamic();
  const uint32_t rows = result.GetRank() < 2 ? 1 : result[result.GetRank() - 2];
  if (!isOpen && rows == 1 && ConnectTwice(rewriter, layer)) return;
  if (!isOpen && !layer.HasDynamicWeight() && (rows == 1 || rows == 2 || rows == 4 || rows == 8)) {
    return;
  }

  GraphBuilder builder = rewriter.Builder();
  Dimensions picture =
      isOpen ? Dimensions{qir::kDynamic, 1, 1, inputs} : Dimensions{1, rows, 1, inputs};
  weights = Reshape(builder, weights, {outputs, 1, 1, inputs});
  input = Reshape(builder, input, picture);
  picture[3] = outputs;
  Tensor* convolved =
      Add<qir::Conv2DLayer>(builder, WithDims(result, picture), {input, weights, layer.GetInput(2)},
                            kOne, NNPadding{}, kOne);
  Reshape(builder, convolved, result);
}

}  // namespace quiren::zuna
