#include "proprietary/backends/zuna/legalization/Pool.h"

#include "compiler/CompilerOptions.h"
#include "proprietary/backends/zuna/Requantization.h"
#include "proprietary/backends/zuna/legalization/HalfPrecision.h"
#include "qir/Numbers.h"

namespace quiren::zuna {

using qir::Dimensions;
using qir::Shape;
using qir::Tensor;

namespace {

constexpr uint32_t kMaxWindow = 8;  // the largest height and width that the pooling engine takes

// Replaces a pool with a window of one pixel by a load of the pixels that it would copy. The load's
// result has the element type `type`. Returns false for other windows.
bool ReplaceByLoad(Rewriter& rewriter, const qir::Pool2DBase& layer, const Shape& type) {
  if (layer.filterShape != kOne || layer.padding.IsNonZero()) return false;
  qir::GraphBuilder builder = rewriter.Builder();
  Load(builder, WithDims(type, layer.GetOutput()->shape), layer.GetInput(0), {},
       Steps(layer.stride.height, layer.stride.width));
  return true;
}
bool ReplaceByLoad(Rewriter& rewriter, const qir::Pool2DBase& layer) {
  return ReplaceByLoad(rewriter, layer, layer.GetOutput()->shape);
}

// Cuts a large window into a chain of smaller ones, along one axis. Each step covers some of its
// pixels, and this struct holds what is left for the next steps.
struct RestOfWindow {
  // The window and the padding of one pool in the chain.
  struct Step {
    uint32_t window, before, after;
  };
  // Returns the next step. It has the largest window that the engine takes, and as much padding as
  // such a window can have: less than its own size.
  Step TakeStep() {
    const uint32_t covered = std::min(kMaxWindow - 1, pixels);
    const Step step{covered + 1, std::min(covered, before), std::min(covered, after)};
    pixels -= covered;
    before -= step.before;
    after -= step.after;
    extent += step.before + step.after - covered;
    return step;
  }

  uint32_t extent;         // of the feature map, after the steps so far
  uint32_t pixels;         // of the window, without its first one
  uint32_t before, after;  // padding on both sides
};

// Replaces a max or min pool with a large window by several with smaller ones: the maximum of a
// large window is the maximum of the maxima in smaller windows.
template <typename T>
void SplitLargeWindow(Rewriter& rewriter, const T& layer) {
  Tensor* image = layer.GetInput(0);
  const Shape& result = layer.GetOutput()->shape;
  const NNSize& window = layer.filterShape;
  const NNPadding& padding = layer.padding;
  const bool isGlobal =
      !padding.IsNonZero() && result[Dimensions::H] == 1 && result[Dimensions::W] == 1;
  if (std::max(window.width, window.height) <= kMaxWindow || layer.stride != kOne || isGlobal ||
      image->shape[Dimensions::H] == qir::kDynamic ||
      image->shape[Dimensions::W] == qir::kDynamic) {
    return;
  }

  RestOfWindow rows{image->shape[Dimensions::H], window.height - 1, padding.top, padding.bottom};
  RestOfWindow columns{image->shape[Dimensions::W], window.width - 1, padding.left, padding.right};
  qir::GraphBuilder builder = rewriter.Builder();
  while (rows.pixels != 0 || columns.pixels != 0) {
    const auto row = rows.TakeStep(), column = columns.TakeStep();
    Shape smaller = result;
    if (rows.pixels != 0 || columns.pixels != 0) {
      smaller[Dimensions::H] = rows.extent;
      smaller[Dimensions::W] = columns.extent;
    }
    image = Add<T>(builder, smaller, image, NNSize{column.window, row.window}, kOne,
                   NNPadding{row.before, column.after, row.after, column.before});
  }
}

// Cuts one axis of a feature map into windows of 8 pixels, which are averaged one by one. The last
// window can have fewer pixels, and then counts for less in the average of all.
struct AverageStep {
  explicit AverageStep(uint32_t extent)
      : window(std::min(extent, kMaxWindow)),
        count((extent - 1) / window + 1),
        padding(count * window - extent),
        weight(float(count * window) / extent),
        lastWeight(weight * (window - padding) / window) {}

  uint32_t window, count;    // the size of the windows, and how many there are
  uint32_t padding;          // of the last one
  float weight, lastWeight;  // by which each window's average is multiplied
};

// Replaces an average over a large feature map by several steps, if the option "cascaded-pooling"
// is given. In half precision, a sum over many pixels would lose digits. Averages of small windows,
// averaged in turn, don't. Each is weighted by its number of pixels.
void AverageInSteps(Rewriter& rewriter, const qir::AvgPool2DLayer& layer) {
  const auto given = rewriter.options.parsed.Get<uint32_t>("cascaded-pooling");
  const Shape& result = layer.GetOutput()->shape;
  Tensor* image = layer.GetInput(0);
  if (!given || !IsFloat(result.type) || result[Dimensions::H] != 1 || result[Dimensions::W] != 1 ||
      layer.filterShape != NNSize{image->shape[Dimensions::W], image->shape[Dimensions::H]}) {
    return;
  }
  const uint32_t maxExtent = std::max(*given, kMaxWindow);  // that a single pool may average
  if (std::max(image->shape[Dimensions::H], image->shape[Dimensions::W]) <= maxExtent) return;

  qir::GraphBuilder builder = rewriter.Builder();
  const auto pool = [&](const Shape& to, const NNSize& window, const NNPadding& padding) {
    return Add<qir::AvgPool2DLayer>(builder, to, image, window, window, padding);
  };
  while (std::max(image->shape[Dimensions::H], image->shape[Dimensions::W]) > maxExtent) {
    const AverageStep y(image->shape[Dimensions::H]), x(image->shape[Dimensions::W]);
    Shape smaller = result;
    smaller[Dimensions::H] = y.count;
    smaller[Dimensions::W] = x.count;
    image = pool(smaller, {x.window, y.window}, {.right = x.padding, .bottom = y.padding});

    std::vector<float> weights;
    for (uint32_t i = 0; i < y.count; ++i) {
      for (uint32_t j = 0; j < x.count; ++j) {
        weights.push_back((i + 1 == y.count ? y.lastWeight : y.weight) *
                          (j + 1 == x.count ? x.lastWeight : x.weight));
      }
    }
    Tensor* factors =
        WriteNumbers(builder.context, {result.type, {1, y.count, x.count, 1}}, weights);
    image = Add<qir::ElementWiseMulLayer>(builder, smaller, {image, factors});
  }
  if (image->shape[Dimensions::H] != 1 || image->shape[Dimensions::W] != 1) {
    pool(result, {image->shape[Dimensions::W], image->shape[Dimensions::H]}, {});
  }
}

// Replaces an average pool by a depthwise convolution with equal weights. The result of a pool has
// the scale of its input. A convolution can write any scale.
void AverageByConvolution(Rewriter& rewriter, const qir::AvgPool2DLayer& layer) {
  const NNSize& window = layer.filterShape;
  Tensor* input = layer.GetInput(0);
  qir::GraphBuilder builder = rewriter.Builder();
  // Each weight is stored as 1, with a scale of 1 / number of pixels.
  const Shape weightType(input->shape.type,
                         {1, window.height, window.width, input->shape[Dimensions::C]},
                         1.0f / (window.height * window.width));
  Tensor* weights = builder.context.CreateFilledConstant(weightType, 1);
  const Shape& result = layer.GetOutput()->shape;
  Tensor* bias = qir::MakeBiasTensor(builder.context, result, input, weights, nullptr);

  // Before ZUNA 3.0, the stride of such a convolution can't be more than 4, nor more than its
  // window. An average of the whole feature map doesn't need a stride. A stride of 8 becomes 4, and
  // every second result is left out afterwards.
  NNSize stride = layer.stride;
  if (rewriter.target < compiler::TargetId::ZUNA_3_0) {
    if (window == NNSize{input->shape[Dimensions::W], input->shape[Dimensions::H]}) stride = kOne;
    for (uint32_t* step : {&stride.width, &stride.height}) {
      if (*step == 8) *step = 4;
    }
  }
  Shape convolved = result;
  convolved[Dimensions::H] = (input->shape[Dimensions::H] - window.height) / stride.height + 1;
  convolved[Dimensions::W] = (input->shape[Dimensions::W] - window.width) / stride.width + 1;
  Tensor* means = Add<qir::DepthwiseConv2DLayer>(builder, convolved, {input, weights, bias}, stride,
                                                 NNPadding{}, kOne);
  if (convolved == result) return;
  Load(builder, result, means, {},
       Steps(layer.stride.height / stride.height, layer.stride.width / stride.width));
}

// Cuts a pool whose batch is too large for a command. Returns false if it isn't.
template <typename T>
bool SplitLargeBatch(Rewriter& rewriter, const T& layer) {
  return SplitBatch(rewriter, layer.GetInput(0), layer.GetOutput()->shape,
                    [&](qir::GraphBuilder& builder, const Shape& result, Tensor* input) {
                      return Add<T>(builder, result, input, layer.filterShape, layer.stride,
                                    layer.padding);
                    });
}

// Computes the pool in 16-bit integers with a finer scale, which hold averages more precisely, and
// have as much room for positive as for negative numbers. Half precision would have fewer digits,
// and the engine can't square such numbers, as L2 pools need.
void PoolIn16Bits(Rewriter& rewriter, const qir::Layer& layer) {
  constexpr int kStepsPerInputStep = 128;
  const float step = layer.GetInput(0)->shape.GetScale() / kStepsPerInputStep;
  const Shape& result = layer.GetOutput()->shape;
  qir::GraphBuilder builder = rewriter.Builder();
  qir::LayerPtr<> copy = builder.context.Clone(layer);
  copy->SetInput(0, ToInt16(builder, layer.GetInput(0), step));
  copy->GetOutput()->shape = Shape(qir::DataType::Int16Symmetric, result, step);
  builder.Create<qir::RequantizeLayer>(result, builder.Insert(std::move(copy))->GetOutput());
}

// Replaces a 3-D pool by two 2-D pools of kind T. The first pools each slice of the volume over
// height and width. The second pools over the depth.
template <typename T>
void PoolVolume(Rewriter& rewriter, const qir::Pool3DBase& layer) {
  // The first pool would round its averages to the scale of the input.
  if (AveragesBeyondInput(layer)) return PoolIn16Bits(rewriter, layer);
  const Shape &volume = layer.GetInput(0)->shape, &result = layer.GetOutput()->shape;
  const auto& [depth, height, width] = layer.filterShape;
  const NNSize3D& stride = layer.stride;
  const NNPadding3D& padding = layer.padding;
  // The extents of a volume are (batch, depth, height, width, channels).
  const uint32_t batch = volume[0], channels = volume[4];
  const uint32_t slices = batch == qir::kDynamic ? batch : batch * volume[1];
  const uint32_t pixels = result[2] * result[3];  // of each slice, after the first pool

  qir::GraphBuilder builder = rewriter.Builder();
  Tensor* tensor = Reshape(builder, layer.GetInput(0), {slices, volume[2], volume[3], channels});
  tensor = Add<T>(builder, WithDims(volume, {slices, result[2], result[3], channels}), tensor,
                  NNSize{width, height}, NNSize{stride.width, stride.height},
                  NNPadding{padding.top, padding.right, padding.bottom, padding.left});

  // The depth becomes the height, and all pixels of a slice become the width.
  tensor = Reshape(builder, tensor, {batch, volume[1], pixels, channels});
  tensor = Add<T>(builder, WithDims(result, {batch, result[1], pixels, channels}), tensor,
                  NNSize{1, depth}, NNSize{1, stride.depth},
                  NNPadding{padding.front, 0, padding.back, 0});
  Reshape(builder, tensor, result);
}

}  // namespace

void RewriteAvgPool2D(Rewriter& rewriter, const qir::AvgPool2DLayer& layer) {
  if (SplitLargeBatch(rewriter, layer) || ReplaceByLoad(rewriter, layer)) return;
  if (!AveragesBeyondInput(layer)) return AverageInSteps(rewriter, layer);
  if (HasSmallWindow(layer)) return AverageByConvolution(rewriter, layer);
  ComputeInHalves(rewriter, layer);
}
void RewriteMaxPool2D(Rewriter& rewriter, const qir::MaxPool2DLayer& layer) {
  if (SplitLargeBatch(rewriter, layer) || ReplaceByLoad(rewriter, layer)) return;
  SplitLargeWindow(rewriter, layer);
}
void RewriteMinPool2D(Rewriter& rewriter, const qir::MinPool2DLayer& layer) {
  if (SplitLargeBatch(rewriter, layer) || ReplaceByLoad(rewriter, layer)) return;
  SplitLargeWindow(rewriter, layer);
}

// A window of one pixel gives the root of a square, which is the absolute value.
void RewriteL2Pool2D(Rewriter& rewriter, const qir::L2Pool2DLayer& layer) {
  if (SplitLargeBatch(rewriter, layer)) return;
  const Shape &input = layer.GetInput(0)->shape, &result = layer.GetOutput()->shape;
  const bool hasSigns = !IsUnsignedInteger(input.type) || input.GetZeroPoint() != 0;
  if (!ReplaceByLoad(rewriter, layer, hasSigns ? input : result)) {
    if (AveragesBeyondInput(layer)) PoolIn16Bits(rewriter, layer);
  } else if (hasSigns) {
    rewriter.Builder().Create<qir::AbsLayer>(result, rewriter.expansion->layers.back().GetOutput());
  }
}

void RewriteAvgPool3D(Rewriter& rewriter, const qir::AvgPool3DLayer& layer) {
  PoolVolume<qir::AvgPool2DLayer>(rewriter, layer);
}
void RewriteL2Pool3D(Rewriter& rewriter, const qir::L2Pool3DLayer& layer) {
  PoolVolume<qir::L2Pool2DLayer>(rewriter, layer);
}
void RewriteMaxPool3D(Rewriter& rewriter, const qir::MaxPool3DLayer& layer) {
  PoolVolume<qir::MaxPool2DLayer>(rewriter, layer);
}
void RewriteMinPool3D(Rewriter& rewriter, const qir::MinPool3DLayer& layer) {
  PoolVolume<qir::MinPool2DLayer>(rewriter, layer);
}

}  // namespace quiren::zuna
