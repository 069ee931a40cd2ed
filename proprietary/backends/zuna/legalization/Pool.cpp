#include "proprietary/backends/zuna/legalization/Pool.h"

#include "compiler/CompilerOptions.h"
#include "proprietary/backends/zuna/Requantization.h"
#include "proprietary/backends/zuna/legalization/HalfPrecision.h"
#include "qir/Numbers.h"

namespace quiren::zuna {

using qir::Shape;
using qir::Tensor;

namespace {

constexpr uint32_t kMaxWindow = 8;

// A window of one pixel takes what it stands on, in this type.
bool TakePixels(Rewriter& rewriter, const qir::Pool2DBase& layer, const Shape& type) {
  if (layer.filterShape != kOne || layer.padding.IsNonZero()) return false;
  qir::GraphBuilder builder = rewriter.Builder();
  Load(builder, WithDims(type, layer.GetOutput()->shape), layer.GetInput(0), {},
       Steps(layer.stride.height, layer.stride.width));
  return true;
}
bool TakePixels(Rewriter& rewriter, const qir::Pool2DBase& layer) {
  return TakePixels(rewriter, layer, layer.GetOutput()->shape);
}

// What is left of a window along one axis.
struct RestOfWindow {
  struct Step {
    uint32_t window, before, after;
  };
  // The largest window that the engine takes, with the padding that it can reach from the picture.
  Step Take() {
    const uint32_t more = std::min(kMaxWindow - 1, pixels);
    const Step step{more + 1, std::min(more, before), std::min(more, after)};
    pixels -= more;
    before -= step.before;
    after -= step.after;
    extent += step.before + step.after - more;
    return step;
  }

  uint32_t extent;         // of the picture so far
  uint32_t pixels;         // besides the first
  uint32_t before, after;  // padding
};

// The largest of large windows is that of the largest in smaller ones.
template <typename T>
void CascadeLargeWindow(Rewriter& rewriter, const T& layer) {
  Tensor* picture = layer.GetInput(0);
  const Shape& result = layer.GetOutput()->shape;
  const NNSize& window = layer.filterShape;
  const NNPadding& padding = layer.padding;
  const bool isGlobal = !padding.IsNonZero() && result[1] == 1 && result[2] == 1;
  if (std::max(window.width, window.height) <= kMaxWindow || layer.stride != kOne || isGlobal ||
      picture->shape[1] == qir::kDynamic || picture->shape[2] == qir::kDynamic) {
    return;
  }
  RestOfWindow rows{picture->shape[1], window.height - 1, padding.top, padding.bottom};
  RestOfWindow columns{picture->shape[2], window.width - 1, padding.left, padding.right};
  qir::GraphBuilder builder = rewriter.Builder();
  while (rows.pixels != 0 || columns.pixels != 0) {
    const auto row = rows.Take(), column = columns.Take();
    Shape smaller = result;
    if (rows.pixels != 0 || columns.pixels != 0) {
      smaller[1] = rows.extent;
      smaller[2] = columns.extent;
    }
    picture = Add<T>(builder, smaller, picture, NNSize{column.window, row.window}, kOne,
                     NNPadding{row.before, column.after, row.after, column.before});
  }
}

// One axis of an average in windows of eight, the last of which may hold fewer pixels.
struct AverageStep {
  explicit AverageStep(uint32_t extent)
      : window(std::min(extent, kMaxWindow)),
        count((extent - 1) / window + 1),
        padding(count * window - extent),
        weight(float(count * window) / extent),
        lastWeight(weight * (window - padding) / window) {}

  uint32_t window, count, padding;
  float weight, lastWeight;  // of each window's average in that of all
};

// Sums of halves lose digits over large pictures. Averages of averages don't, when each counts for
// as many pixels as it has.
void CascadeAverage(Rewriter& rewriter, const qir::AvgPool2DLayer& layer) {
  const auto given = rewriter.options.parsed.Get<uint32_t>("cascaded-pooling");
  const Shape& result = layer.GetOutput()->shape;
  Tensor* picture = layer.GetInput(0);
  if (!given || !IsFloat(result.type) || result[1] != 1 || result[2] != 1 ||
      layer.filterShape != NNSize{picture->shape[2], picture->shape[1]}) {
    return;
  }
  const uint32_t largest = std::max(*given, kMaxWindow);  // of which one pool is enough
  if (std::max(picture->shape[1], picture->shape[2]) <= largest) return;

  qir::GraphBuilder builder = rewriter.Builder();
  const auto pool = [&](const Shape& to, const NNSize& window, const NNPadding& padding) {
    return Add<qir::AvgPool2DLayer>(builder, to, picture, window, window, padding);
  };
  while (std::max(picture->shape[1], picture->shape[2]) > largest) {
    const AverageStep y(picture->shape[1]), x(picture->shape[2]);
    Shape smaller = result;
    smaller[1] = y.count;
    smaller[2] = x.count;
    picture = pool(smaller, {x.window, y.window}, {.right = x.padding, .bottom = y.padding});

    std::vector<float> weights;
    for (uint32_t i = 0; i < y.count; ++i) {
      for (uint32_t j = 0; j < x.count; ++j) {
        weights.push_back((i + 1 == y.count ? y.lastWeight : y.weight) *
                          (j + 1 == x.count ? x.lastWeight : x.weight));
      }
    }
    Tensor* factors =
        WriteNumbers(builder.context, {result.type, {1, y.count, x.count, 1}}, weights);
    picture = Add<qir::ElementWiseMulLayer>(builder, smaller, {picture, factors});
  }
  if (picture->shape[1] != 1 || picture->shape[2] != 1) {
    pool(result, {picture->shape[2], picture->shape[1]}, {});
  }
}

// Sums can have any steps, the results of pools only those of their input.
void AverageByWeights(Rewriter& rewriter, const qir::AvgPool2DLayer& layer) {
  const NNSize& window = layer.filterShape;
  Tensor* input = layer.GetInput(0);
  qir::GraphBuilder builder = rewriter.Builder();
  const Shape ones(input->shape.type, {1, window.height, window.width, input->shape[3]},
                   1.0f / (window.height * window.width));
  Tensor* weights = builder.context.CreateFilledConstant(ones, 1);
  const Shape& result = layer.GetOutput()->shape;
  Tensor* bias = qir::MakeBiasTensor(builder.context, result, input, weights, nullptr);
  // Before ZUNA 3.0 these convolutions make steps of four at most, and none beyond their window.
  // The mean of a whole picture needs no steps. Those of eight are halved, and every second mean is
  // left out.
  NNSize stride = layer.stride;
  if (rewriter.target < compiler::TargetId::ZUNA_3_0) {
    if (window == NNSize{input->shape[2], input->shape[1]}) stride = kOne;
    for (uint32_t* step : {&stride.width, &stride.height}) {
      if (*step == 8) *step = 4;
    }
  }
  Shape all = result;
  all[1] = (input->shape[1] - window.height) / stride.height + 1;
  all[2] = (input->shape[2] - window.width) / stride.width + 1;
  Tensor* means = Add<qir::DepthwiseConv2DLayer>(builder, all, {input, weights, bias}, stride,
                                                 NNPadding{}, kOne);
  if (all == result) return;
  Load(builder, result, means, {},
       Steps(layer.stride.height / stride.height, layer.stride.width / stride.width));
}

template <typename T>
bool SplitPictures(Rewriter& rewriter, const T& layer) {
  return SplitBatch(rewriter, layer.GetInput(0), layer.GetOutput()->shape,
                    [&](qir::GraphBuilder& builder, const Shape& result, Tensor* input) {
                      return Add<T>(builder, result, input, layer.filterShape, layer.stride,
                                    layer.padding);
                    });
}

// The same layer on 16-bit numbers. They have room for finer steps, and for all numbers of both
// signs; halves have fewer digits, and the engine squares none.
void PoolInFinerSteps(Rewriter& rewriter, const qir::Layer& layer) {
  const float step = layer.GetInput(0)->shape.GetScale() / 128;
  const Shape& result = layer.GetOutput()->shape;
  qir::GraphBuilder builder = rewriter.Builder();
  qir::LayerPtr<> copy = builder.context.Clone(layer);
  copy->SetInput(0, ToInt16(builder, layer.GetInput(0), step));
  copy->GetOutput()->shape = Shape(qir::DataType::Int16Symmetric, result, step);
  builder.Create<qir::RequantizeLayer>(result, builder.Insert(std::move(copy))->GetOutput());
}

template <typename T>
void PoolVolume(Rewriter& rewriter, const qir::Pool3DBase& layer) {
  // What each picture gives would already be rounded to the steps of the input.
  if (AveragesBeyondInput(layer)) return PoolInFinerSteps(rewriter, layer);
  const Shape &volume = layer.GetInput(0)->shape, &result = layer.GetOutput()->shape;
  const auto& [depth, height, width] = layer.filterShape;
  const NNSize3D& stride = layer.stride;
  const NNPadding3D& padding = layer.padding;
  const uint32_t count = volume[0], channels = volume[4];
  const uint32_t pictures = count == qir::kDynamic ? count : count * volume[1];
  const uint32_t pixels = result[2] * result[3];

  qir::GraphBuilder builder = rewriter.Builder();
  Tensor* tensor = Reshape(builder, layer.GetInput(0), {pictures, volume[2], volume[3], channels});
  tensor = Add<T>(builder, WithDims(volume, {pictures, result[2], result[3], channels}), tensor,
                  NNSize{width, height}, NNSize{stride.width, stride.height},
                  NNPadding{padding.top, padding.right, padding.bottom, padding.left});
  tensor = Reshape(builder, tensor, {count, volume[1], pixels, channels});
  tensor = Add<T>(builder, WithDims(result, {count, result[1], pixels, channels}), tensor,
                  NNSize{1, depth}, NNSize{1, stride.depth},
                  NNPadding{padding.front, 0, padding.back, 0});
  Reshape(builder, tensor, result);
}

}  // namespace

void RewriteAvgPool2D(Rewriter& rewriter, const qir::AvgPool2DLayer& layer) {
  if (SplitPictures(rewriter, layer) || TakePixels(rewriter, layer)) return;
  if (!AveragesBeyondInput(layer)) return CascadeAverage(rewriter, layer);
  if (HasSmallWindow(layer)) return AverageByWeights(rewriter, layer);
  ComputeInHalves(rewriter, layer);
}
void RewriteMaxPool2D(Rewriter& rewriter, const qir::MaxPool2DLayer& layer) {
  if (SplitPictures(rewriter, layer) || TakePixels(rewriter, layer)) return;
  CascadeLargeWindow(rewriter, layer);
}
void RewriteMinPool2D(Rewriter& rewriter, const qir::MinPool2DLayer& layer) {
  if (SplitPictures(rewriter, layer) || TakePixels(rewriter, layer)) return;
  CascadeLargeWindow(rewriter, layer);
}

// The root of a square is the number without its sign.
void RewriteL2Pool2D(Rewriter& rewriter, const qir::L2Pool2DLayer& layer) {
  if (SplitPictures(rewriter, layer)) return;
  const Shape &input = layer.GetInput(0)->shape, &result = layer.GetOutput()->shape;
  const bool hasSigns = !IsUnsignedInteger(input.type) || input.GetZeroPoint() != 0;
  if (!TakePixels(rewriter, layer, hasSigns ? input : result)) {
    if (AveragesBeyondInput(layer)) PoolInFinerSteps(rewriter, layer);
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
