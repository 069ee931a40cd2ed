#include "proprietary/backends/zuna/legalization/Pool.h"

#include "common/Arithmetic.h"
#include "compiler/CompilerOptions.h"
#include "proprietary/backends/zuna/Requantization.h"
#include "proprietary/backends/zuna/legalization/HalfPrecision.h"
#include "qir/Numbers.h"

namespace quiren::zuna {

using qir::Dimensions;
using qir::Shape;
using qir::Tensor;

namespace {

// The largest height and width of a window, unless it covers the whole image.
constexpr uint32_t kMaxWindow = 8;

// Returns whether the pool computes each pixel of its result from a single pixel of the image. With
// a stride of 2, for example, the pool only reads every second row and column of the image.
bool HasSinglePixelWindow(const qir::Pool2DBase& layer) {
  return layer.filterShape == kOne && !layer.padding.IsNonZero();
}

// Adds a load that copies the pixels which a pool with a window of one pixel would read. Returns
// its result, which has the element type and the quantisation of `type`.
Tensor* LoadPooledPixels(Rewriter& rewriter, const qir::Pool2DBase& layer, const Shape& type) {
  qir::GraphBuilder builder = rewriter.Builder();
  return Load(builder, WithDims(type, layer.GetOutput()->shape), layer.GetInput(0), {},
              MakeStrides(layer.stride.height, layer.stride.width));
}

// Replaces a pool by a load if the pool's window is a single pixel, since such a pool only copies
// pixels. Returns false if the window is larger, or if there is padding.
bool ReplaceByLoad(Rewriter& rewriter, const qir::Pool2DBase& layer) {
  if (!HasSinglePixelWindow(layer)) return false;
  LoadPooledPixels(rewriter, layer, layer.GetOutput()->shape);
  return true;
}

// One axis (height or width) of a pool.
struct PoolAxis {
  // Returns the extent of the result if the stride is 1.
  uint32_t GetResultExtent() const { return before + input + after - (window - 1); }

  uint32_t input;          // extent of the feature map that it reads
  uint32_t window;         // in pixels
  uint32_t before, after;  // padding on both sides
};

// Returns a chain of `count` pools with small windows, which together compute the maxima or minima
// of a large one. A window of 3 pixels over the results of a window of 8, for example, covers 10.
// All of them have a stride of 1.
std::vector<PoolAxis> SplitWindow(const PoolAxis& large, uint32_t count) {
  std::vector<PoolAxis> pools;
  PoolAxis rest = large;
  for (uint32_t i = 0; i < count; ++i) {
    const uint32_t window = std::min(kMaxWindow, rest.window);
    // The padding of a pool must be smaller than its window. If `large` has more padding, the next
    // pools of the chain add the rest.
    const PoolAxis pool{.input = rest.input,
                        .window = window,
                        .before = std::min(window - 1, rest.before),
                        .after = std::min(window - 1, rest.after)};
    pools.push_back(pool);

    rest.input = pool.GetResultExtent();
    rest.window -= pool.window - 1;
    rest.before -= pool.before;
    rest.after -= pool.after;
  }
  return pools;
}

// A pool with a stride of 1.
struct SmallPool {
  template <typename T>
  Tensor* AddTo(qir::GraphBuilder& builder, const Shape& result, Tensor* image) const {
    const NNPadding padding{
        .top = rows.before, .right = columns.after, .bottom = rows.after, .left = columns.before};
    return Add<T>(builder, result, image, NNSize{columns.window, rows.window}, kOne, padding);
  }

  PoolAxis rows, columns;
};
// Returns a chain of pools with small windows that computes the same as the layer, which must
// compute maxima or minima with a stride of 1.
std::vector<SmallPool> SplitWindows(const qir::Pool2DBase& layer) {
  const Dimensions& image = layer.GetInput(0)->shape;
  const NNSize& window = layer.filterShape;
  const NNPadding& padding = layer.padding;

  // A pool with a window of 8 pixels covers 8, a chain of two covers 15, and one of three covers
  // 22: each pool adds 7 to a single pixel.
  const uint32_t count = DivideCeil(std::max(window.height, window.width) - 1, kMaxWindow - 1);
  const std::vector<PoolAxis> rows =
      SplitWindow({image[Dimensions::H], window.height, padding.top, padding.bottom}, count);
  const std::vector<PoolAxis> columns =
      SplitWindow({image[Dimensions::W], window.width, padding.left, padding.right}, count);
  std::vector<SmallPool> pools;
  for (uint32_t i = 0; i < count; ++i) pools.push_back({rows[i], columns[i]});
  return pools;
}

// Returns whether the accelerator needs several pools to compute this maximum or minimum, and
// SplitLargeWindow can add them.
bool CanSplitLargeWindow(const qir::Pool2DBase& layer) {
  const Dimensions &image = layer.GetInput(0)->shape, &result = layer.GetOutput()->shape;
  const bool isLarge = std::max(layer.filterShape.width, layer.filterShape.height) > kMaxWindow;
  const bool isDynamic =
      image[Dimensions::H] == qir::kDynamic || image[Dimensions::W] == qir::kDynamic;
  if (!isLarge || isDynamic || layer.stride != kOne) return false;

  // A window that covers the whole image doesn't move, and may be larger than kMaxWindow.
  const bool coversImage =
      !layer.padding.IsNonZero() && result[Dimensions::H] == 1 && result[Dimensions::W] == 1;
  return !coversImage;
}

// Replaces a maximum or minimum over a large window by a chain of pools with smaller ones, if
// CanSplitLargeWindow allows it. The accelerator only moves windows of up to 8 x 8 pixels.
template <typename T>
void SplitLargeWindow(Rewriter& rewriter, const T& layer) {
  if (!CanSplitLargeWindow(layer)) return;
  const Shape& result = layer.GetOutput()->shape;
  const std::vector<SmallPool> pools = SplitWindows(layer);
  qir::GraphBuilder builder = rewriter.Builder();
  Tensor* image = layer.GetInput(0);
  for (size_t i = 0; i + 1 < pools.size(); ++i) {
    // Each pool computes what the next one reads.
    Shape pooled = result;
    pooled[Dimensions::H] = pools[i + 1].rows.input;
    pooled[Dimensions::W] = pools[i + 1].columns.input;
    image = pools[i].AddTo<T>(builder, pooled, image);
  }
  pools.back().AddTo<T>(builder, result, image);
}

// The windows of up to 8 pixels into which AverageWindows cuts one axis of a feature map. Each is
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

// Cuts the image into windows of up to 8 x 8 pixels, and returns their averages as a smaller image,
// which the caller averages in turn. The last windows can have fewer pixels, and must then count
// for less, so each average is multiplied by a weight. The result gets its element type, its batch
// and its channels from `type`.
Tensor* AverageWindows(qir::GraphBuilder& builder, Tensor* image, const Shape& type) {
  const AveragedWindows rows(image->shape[Dimensions::H]), columns(image->shape[Dimensions::W]);
  Shape smaller = type;
  smaller[Dimensions::H] = rows.count;
  smaller[Dimensions::W] = columns.count;
  const NNSize window{columns.window, rows.window};
  // Padding fills up the last windows, but doesn't count for their averages.
  Tensor* averages =
      Add<qir::AvgPool2DLayer>(builder, smaller, image, window, /*stride=*/window,
                               NNPadding{.right = columns.padding, .bottom = rows.padding});
  Tensor* weights = MakeWeights(builder.context, type.type, rows, columns);
  return Add<qir::ElementWiseMulLayer>(builder, smaller, {averages, weights});
}

// Returns whether the pool computes a single pixel, the average of the whole image.
bool AveragesWholeImage(const qir::AvgPool2DLayer& layer) {
  const Dimensions &image = layer.GetInput(0)->shape, &result = layer.GetOutput()->shape;
  const bool hasOnePixel = result[Dimensions::H] == 1 && result[Dimensions::W] == 1;
  const bool isWindowAsLarge =
      layer.filterShape == NNSize{image[Dimensions::W], image[Dimensions::H]};
  // With padding, a window as large as the image can lie partly outside the image.
  return hasOnePixel && isWindowAsLarge && !layer.padding.IsNonZero();
}

// Returns whether the height or the width of the image is above `maxExtent`.
bool IsLargerThan(const Dimensions& image, uint32_t maxExtent) {
  return std::max(image[Dimensions::H], image[Dimensions::W]) > maxExtent;
}

// Replaces the average of a whole image of floats by several pools if it is higher or wider than
// the option "cascaded-pooling" says. In half precision, a single sum over so many pixels would
// lose digits.
void AverageInSteps(Rewriter& rewriter, const qir::AvgPool2DLayer& layer) {
  const auto givenMaxExtent = rewriter.options.parsed.Get<uint32_t>("cascaded-pooling");
  const Shape& result = layer.GetOutput()->shape;
  if (!givenMaxExtent || !IsFloat(result.type) || !AveragesWholeImage(layer)) return;

  Tensor* image = layer.GetInput(0);
  // Extents up to kMaxWindow don't need several pools, whatever the option says.
  const uint32_t maxExtent = std::max(*givenMaxExtent, kMaxWindow);
  if (!IsLargerThan(image->shape, maxExtent)) return;

  // Shrink the image by averages of small windows.
  qir::GraphBuilder builder = rewriter.Builder();
  while (IsLargerThan(image->shape, maxExtent)) image = AverageWindows(builder, image, result);

  // The image is now small enough for a single pool, which averages all of its pixels.
  const NNSize rest{image->shape[Dimensions::W], image->shape[Dimensions::H]};
  Add<qir::AvgPool2DLayer>(builder, result, image, /*window=*/rest, /*stride=*/rest, NNPadding{});
}

// Returns the stride of the depthwise convolution by which AverageByConvolution replaces a pool:
// normally the stride of the pool itself. Along each axis, that is 1 to 4, or 8, since
// HasSmallWindow accepts no other pools.
NNSize ChooseConvolutionStride(compiler::TargetId::Kind target, const qir::AvgPool2DLayer& layer) {
  if (target >= compiler::TargetId::ZUNA_3_0) return layer.stride;

  // A window that covers the whole image doesn't move, so any stride will do.
  const Dimensions& image = layer.GetInput(0)->shape;
  if (layer.filterShape == NNSize{image[Dimensions::W], image[Dimensions::H]}) return kOne;

  // Before ZUNA 3.0, convolutions don't support a stride of 8. With a stride of 4, they compute up
  // to twice as many averages along an axis, and AverageByConvolution keeps every second one.
  const auto replace8 = [](uint32_t stride) { return stride == 8 ? 4 : stride; };
  return {.width = replace8(layer.stride.width), .height = replace8(layer.stride.height)};
}

// Adds a depthwise convolution that computes the averages of the pool. `stride` is the stride of
// the convolution, which can be smaller than that of the pool: 4 instead of 8 along an axis, for
// example. The result then has up to twice as many averages along this axis, and the caller must
// remove every second one.
Tensor* ConvolveAverages(qir::GraphBuilder& builder, const qir::AvgPool2DLayer& layer,
                         const NNSize& stride) {
  const auto& [width, height] = layer.filterShape;
  const Shape& result = layer.GetOutput()->shape;
  Tensor* image = layer.GetInput(0);
  const Dimensions filter{1, height, width, image->shape[Dimensions::C]};

  // Each weight is stored as 1, with a scale of 1 / number of pixels.
  const Shape weightType(image->shape.type, filter, 1.0f / (height * width));
  Tensor* weights = builder.context.CreateFilledConstant(weightType, 1);
  Tensor* bias = qir::MakeBiasTensor(builder.context, result, image, weights, nullptr);

  Shape averages = result;
  averages[Dimensions::H] = (image->shape[Dimensions::H] - height) / stride.height + 1;
  averages[Dimensions::W] = (image->shape[Dimensions::W] - width) / stride.width + 1;
  return Add<qir::DepthwiseConv2DLayer>(builder, averages, {image, weights, bias}, stride,
                                        NNPadding{}, kOne);
}

// Replaces an average pool by a depthwise convolution with equal weights. It can write a finer
// scale than that of the input, and a pool can't. HasSmallWindow must hold for the pool.
void AverageByConvolution(Rewriter& rewriter, const qir::AvgPool2DLayer& layer) {
  const Shape& result = layer.GetOutput()->shape;
  const NNSize stride = ChooseConvolutionStride(rewriter.target, layer);
  qir::GraphBuilder builder = rewriter.Builder();
  Tensor* averages = ConvolveAverages(builder, layer, stride);
  if (averages->shape.dims() == result.dims()) return;

  // Along an axis where the pool has a stride of 8, the convolution has a stride of 4. It has then
  // computed up to twice as many averages as the pool would, so load only every second one.
  Load(builder, result, averages, {},
       MakeStrides(layer.stride.height / stride.height, layer.stride.width / stride.width));
}

// Cuts a pool whose batch is too large for a command. Returns false, and does nothing, for other
// pools, and if an extent of the input is dynamic.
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
// and the engine can't square half-precision numbers, as an L2 pool must.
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

// The axes of a volume, which a 3-D pool reads.
enum VolumeAxis : uint32_t { kBatch, kDepth, kHeight, kWidth, kChannels };

// Adds a pool of kind T over height and width of each slice of the volume. The slices are treated
// as images of a batch.
template <typename T>
Tensor* PoolSlices(qir::GraphBuilder& builder, const qir::Pool3DBase& layer) {
  const Shape &volume = layer.GetInput(0)->shape, &result = layer.GetOutput()->shape;
  const NNSize3D &window = layer.filterShape, &stride = layer.stride;
  const NNPadding3D& padding = layer.padding;
  const uint32_t batch = volume[kBatch], channels = volume[kChannels];
  const uint32_t slices = batch == qir::kDynamic ? qir::kDynamic : batch * volume[kDepth];
  Tensor* images =
      Reshape(builder, layer.GetInput(0), {slices, volume[kHeight], volume[kWidth], channels});
  const Dimensions pooled{slices, result[kHeight], result[kWidth], channels};
  return Add<T>(builder, WithDims(volume, pooled), images, NNSize{window.width, window.height},
                NNSize{stride.width, stride.height},
                NNPadding{padding.top, padding.right, padding.bottom, padding.left});
}

// Adds a pool of kind T over the depth. For that, the depth becomes the height of an image, and all
// pixels of a slice become its width.
template <typename T>
Tensor* PoolDepth(qir::GraphBuilder& builder, const qir::Pool3DBase& layer, Tensor* slices) {
  const Shape &volume = layer.GetInput(0)->shape, &result = layer.GetOutput()->shape;
  const uint32_t batch = volume[kBatch], channels = volume[kChannels];
  const uint32_t pixels = result[kHeight] * result[kWidth];
  Tensor* image = Reshape(builder, slices, {batch, volume[kDepth], pixels, channels});
  const Dimensions pooled{batch, result[kDepth], pixels, channels};
  return Add<T>(builder, WithDims(result, pooled), image, NNSize{1, layer.filterShape.depth},
                NNSize{1, layer.stride.depth},
                NNPadding{.top = layer.padding.front, .bottom = layer.padding.back});
}

// Replaces a 3-D pool, which the accelerator lacks, by two 2-D pools of kind T.
template <typename T>
void PoolVolume(Rewriter& rewriter, const qir::Pool3DBase& layer) {
  // If the averages need a finer scale or a larger range than the 8-bit input has, add a 3-D pool
  // of 16-bit integers. The rewriter then replaces this new pool by two 2-D pools.
  if (AveragesBeyondInput(layer)) return PoolIn16Bits(rewriter, layer);
  qir::GraphBuilder builder = rewriter.Builder();
  Tensor* slices = PoolSlices<T>(builder, layer);
  Reshape(builder, PoolDepth<T>(builder, layer, slices), layer.GetOutput()->shape);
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

// Replaces an L2 pool whose window is a single pixel. Such a pool computes the root of each pixel's
// square, which is the pixel's absolute value. So a load copies the pixels and, if they can be
// negative, an AbsLayer follows.
static void LoadAbsolutePixels(Rewriter& rewriter, const qir::L2Pool2DLayer& layer) {
  const Shape &input = layer.GetInput(0)->shape, &result = layer.GetOutput()->shape;
  const bool canBeNegative = !IsUnsignedInteger(input.type) || input.GetZeroPoint() != 0;
  if (!canBeNegative) {
    LoadPooledPixels(rewriter, layer, result);
    return;
  }
  Tensor* pixels = LoadPooledPixels(rewriter, layer, input);
  rewriter.Builder().Create<qir::AbsLayer>(result, pixels);
}

// Rewrites a pool that computes the root of the mean of squares.
void RewriteL2Pool2D(Rewriter& rewriter, const qir::L2Pool2DLayer& layer) {
  if (SplitLargeBatch(rewriter, layer)) return;
  if (HasSinglePixelWindow(layer)) return LoadAbsolutePixels(rewriter, layer);
  // If the type of an 8-bit input can't hold the results, compute them in 16 bits.
  if (AveragesBeyondInput(layer)) PoolIn16Bits(rewriter, layer);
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
