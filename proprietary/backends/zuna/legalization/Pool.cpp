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
       MakeStrides(layer.stride.height, layer.stride.width));
  return true;
}
bool ReplaceByLoad(Rewriter& rewriter, const qir::Pool2DBase& layer) {
  return ReplaceByLoad(rewriter, layer, layer.GetOutput()->shape);
}

// A chain of pools with small windows can replace a pool with a large one. Each pool of the chain
// enlarges the window that they cover together. This struct says what the next pools must still
// add, along one axis.
struct RestOfWindow {
  // The window and the padding of one pool in the chain.
  struct SmallPool {
    uint32_t window, before, after;
  };
  // Returns the next pool. Its window covers all remaining pixels, or as many as the accelerator
  // allows. It takes as much of the padding as it can: less than the size of its window.
  SmallPool TakeNextPool() {
    const uint32_t covered = std::min(kMaxWindow - 1, pixels);
    const SmallPool pool{covered + 1, std::min(covered, before), std::min(covered, after)};
    pixels -= covered;
    before -= pool.before;
    after -= pool.after;
    extent += pool.before + pool.after - covered;
    return pool;
  }

  uint32_t extent;         // of the feature map, behind the pools so far
  uint32_t pixels;         // by which the window must still grow
  uint32_t before, after;  // padding on both sides
};

// Replaces a maximum or minimum over a large window, with a stride of 1, by a chain of pools with
// smaller windows, since the accelerator only moves windows of up to 8 x 8 pixels. The maximum of a
// large window is the maximum of the maxima in smaller windows.
template <typename T>
void SplitLargeWindow(Rewriter& rewriter, const T& layer) {
  Tensor* image = layer.GetInput(0);
  const Shape& result = layer.GetOutput()->shape;
  const NNSize& window = layer.filterShape;
  const NNPadding& padding = layer.padding;
  const bool isLarge = std::max(window.width, window.height) > kMaxWindow;
  if (!isLarge || layer.stride != kOne || image->shape[Dimensions::H] == qir::kDynamic ||
      image->shape[Dimensions::W] == qir::kDynamic) {
    return;
  }

  // A window that covers the whole image doesn't move, and may be larger.
  const bool coversImage =
      !padding.IsNonZero() && result[Dimensions::H] == 1 && result[Dimensions::W] == 1;
  if (coversImage) return;

  // Add pools until their windows together are as large as that of the layer. Beyond a first pixel,
  // they must cover `window.height - 1` rows and `window.width - 1` columns more. TakeNextPool
  // returns how many of these the next pool adds, and its padding.
  RestOfWindow rows{image->shape[Dimensions::H], window.height - 1, padding.top, padding.bottom};
  RestOfWindow columns{image->shape[Dimensions::W], window.width - 1, padding.left, padding.right};
  qir::GraphBuilder builder = rewriter.Builder();
  while (rows.pixels != 0 || columns.pixels != 0) {
    const auto row = rows.TakeNextPool(), column = columns.TakeNextPool();
    Shape pooled = result;
    const bool isLastPool = rows.pixels == 0 && columns.pixels == 0;
    if (!isLastPool) {
      pooled[Dimensions::H] = rows.extent;
      pooled[Dimensions::W] = columns.extent;
    }
    image = Add<T>(builder, pooled, image, NNSize{column.window, row.window}, kOne,
                   NNPadding{row.before, column.after, row.after, column.before});
  }
}

// The windows of 8 pixels into which AverageInSteps cuts one axis of a feature map. Each is
// averaged by itself. The last window can have fewer pixels, and then counts for less in the
// average of all.
struct AveragedWindows {
  explicit AveragedWindows(uint32_t extent)
      : window(std::min(extent, kMaxWindow)),
        count((extent - 1) / window + 1),
        padding(count * window - extent),
        weight(float(count * window) / extent),
        lastWeight(weight * (window - padding) / window) {}

  uint32_t window, count;    // the size of the windows, and how many there are
  uint32_t padding;          // of the last one
  float weight, lastWeight;  // by which each window's average is multiplied
};

// Returns a constant with the weight of each window's average. `rows` and `columns` say how the
// height and the width of the feature map are cut into windows.
qir::Constant* MakeWeights(qir::Context& context, qir::DataType type, const AveragedWindows& rows,
                           const AveragedWindows& columns) {
  std::vector<float> weights;
  for (uint32_t i = 0; i < rows.count; ++i) {
    const float rowWeight = i + 1 == rows.count ? rows.lastWeight : rows.weight;
    for (uint32_t j = 0; j < columns.count; ++j) {
      const float columnWeight = j + 1 == columns.count ? columns.lastWeight : columns.weight;
      weights.push_back(rowWeight * columnWeight);
    }
  }
  return WriteNumbers(context, {type, {1, rows.count, columns.count, 1}}, weights);
}

// Replaces the average of a large feature map by several pools, if the option "cascaded-pooling" is
// given: averages small windows, and then their averages in turn, until one pixel is left. In half
// precision, a single sum over so many pixels would lose digits.
void AverageInSteps(Rewriter& rewriter, const qir::AvgPool2DLayer& layer) {
  const auto given = rewriter.options.parsed.Get<uint32_t>("cascaded-pooling");
  const Shape& result = layer.GetOutput()->shape;
  Tensor* image = layer.GetInput(0);
  if (!given || !IsFloat(result.type)) return;

  // Only an average of the whole image is replaced, and only if the image is too large.
  const bool hasOnePixel = result[Dimensions::H] == 1 && result[Dimensions::W] == 1;
  const bool coversImage =
      layer.filterShape == NNSize{image->shape[Dimensions::W], image->shape[Dimensions::H]};
  if (!hasOnePixel || !coversImage) return;
  const uint32_t maxExtent = std::max(*given, kMaxWindow);  // that a single pool may average
  const auto isTooLarge = [&] {
    return std::max(image->shape[Dimensions::H], image->shape[Dimensions::W]) > maxExtent;
  };
  if (!isTooLarge()) return;

  qir::GraphBuilder builder = rewriter.Builder();
  const auto average = [&](const Shape& to, const NNSize& window, const NNPadding& padding) {
    return Add<qir::AvgPool2DLayer>(builder, to, image, window, window, padding);
  };
  // Average windows of up to 8 x 8 pixels, until a single pool can average their averages.
  while (isTooLarge()) {
    const AveragedWindows rows(image->shape[Dimensions::H]), columns(image->shape[Dimensions::W]);
    Shape smaller = result;
    smaller[Dimensions::H] = rows.count;
    smaller[Dimensions::W] = columns.count;
    image = average(smaller, {columns.window, rows.window},
                    {.right = columns.padding, .bottom = rows.padding});
    // The last windows can have fewer pixels than the others, so their averages count for less.
    Tensor* weights = MakeWeights(builder.context, result.type, rows, columns);
    image = Add<qir::ElementWiseMulLayer>(builder, smaller, {image, weights});
  }

  // Average what is left in a single pool.
  if (image->shape[Dimensions::H] != 1 || image->shape[Dimensions::W] != 1) {
    average(result, {image->shape[Dimensions::W], image->shape[Dimensions::H]}, {});
  }
}

// Replaces an average pool by a depthwise convolution with equal weights. The accelerator writes
// the result of a pool with the scale of its input, which can be too coarse. A convolution can
// write a finer scale.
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
  // a load leaves out every second result afterwards.
  NNSize stride = layer.stride;
  if (rewriter.target < compiler::TargetId::ZUNA_3_0) {
    if (window == NNSize{input->shape[Dimensions::W], input->shape[Dimensions::H]}) stride = kOne;
    for (uint32_t* step : {&stride.width, &stride.height}) {
      if (*step == 8) *step = 4;
    }
  }

  // With a smaller stride than that of the pool, the convolution can have more results.
  Shape convolved = result;
  convolved[Dimensions::H] = (input->shape[Dimensions::H] - window.height) / stride.height + 1;
  convolved[Dimensions::W] = (input->shape[Dimensions::W] - window.width) / stride.width + 1;
  Tensor* means = Add<qir::DepthwiseConv2DLayer>(builder, convolved, {input, weights, bias}, stride,
                                                 NNPadding{}, kOne);
  if (convolved == result) return;
  Load(builder, result, means, {},
       MakeStrides(layer.stride.height / stride.height, layer.stride.width / stride.width));
}

// Cuts a pool whose batch is too large for a command. Returns false, and does nothing, for other
// pools.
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

// Replaces a 3-D pool, which the accelerator lacks, by two 2-D pools of kind T. The first pools
// each slice of the volume over height and width. The second pools over the depth.
template <typename T>
void PoolVolume(Rewriter& rewriter, const qir::Pool3DBase& layer) {
  // The first of the two pools would round its averages to the scale of the input.
  if (AveragesBeyondInput(layer)) return PoolIn16Bits(rewriter, layer);
  const Shape &volume = layer.GetInput(0)->shape, &result = layer.GetOutput()->shape;
  const auto& [depth, height, width] = layer.filterShape;
  const NNSize3D& stride = layer.stride;
  const NNPadding3D& padding = layer.padding;

  // The extents of a volume are (batch, depth, height, width, channels).
  const uint32_t batch = volume[0], channels = volume[4];
  const uint32_t slices = batch == qir::kDynamic ? batch : batch * volume[1];
  const uint32_t pixels = result[2] * result[3];  // of each slice, after the first pool

  // The slices of all volumes become a batch of images.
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
  ComputeInHalfPrecision(rewriter, layer);
}
void RewriteMaxPool2D(Rewriter& rewriter, const qir::MaxPool2DLayer& layer) {
  if (SplitLargeBatch(rewriter, layer) || ReplaceByLoad(rewriter, layer)) return;
  SplitLargeWindow(rewriter, layer);
}
void RewriteMinPool2D(Rewriter& rewriter, const qir::MinPool2DLayer& layer) {
  if (SplitLargeBatch(rewriter, layer) || ReplaceByLoad(rewriter, layer)) return;
  SplitLargeWindow(rewriter, layer);
}

// Rewrites an L2 pool, which computes the root of the mean of squares. With a window of one pixel,
// that is the absolute value, so a load of the pixels and an AbsLayer replace the pool. If there
// are no negative numbers, the load is enough.
void RewriteL2Pool2D(Rewriter& rewriter, const qir::L2Pool2DLayer& layer) {
  if (SplitLargeBatch(rewriter, layer)) return;
  const Shape &input = layer.GetInput(0)->shape, &result = layer.GetOutput()->shape;

  // With signs, the load keeps the type of the input, and the AbsLayer writes that of the result.
  const bool hasSigns = !IsUnsignedInteger(input.type) || input.GetZeroPoint() != 0;
  if (!ReplaceByLoad(rewriter, layer, hasSigns ? input : result)) {
    // No load can replace the pool. If its input has 8 bits, and that type can't hold the results,
    // compute it in 16 bits.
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
