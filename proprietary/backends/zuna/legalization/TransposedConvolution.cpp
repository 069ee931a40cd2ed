#include "proprietary/backends/zuna/legalization/TransposedConvolution.h"

#include "compiler/CompilerOptions.h"
#include "proprietary/backends/zuna/legalization/Constants.h"
#include "qir/LayerQueries.h"

namespace quiren::zuna {

using qir::Dimensions;
using qir::Shape;
using qir::Tensor;

namespace {

// Operands of a transposed convolution.
enum Operand : uint32_t { kInput, kFilter, kBias };

// The plain convolution that computes the outputs index, index + stride, and so on, along one axis.
struct Phase {
  Phase(uint32_t index, uint32_t input, uint32_t output, uint32_t kernel, uint32_t stride,
        uint32_t padding) {
    firstTap = (padding + stride - index) % stride;
    taps = (kernel - firstTap - 1) / stride + 1;
    outputs = (output - index - 1) / stride + 1;
    // The windows cover the pixels from `begin` to `end`, some of which are padding.
    const int64_t begin = (int64_t{index} + firstTap - padding) / stride;
    const int64_t end = begin + outputs - 1 + taps;
    firstPixel = std::max<int64_t>(begin, 0);
    pixels = std::max<int64_t>(std::min<int64_t>(end, input) - firstPixel, 0);
    before = firstPixel - begin;
    after = std::max<int64_t>(end - input, 0);
  }

  uint32_t firstTap, taps;  // of the reversed filter, of which it uses every `stride`-th
  uint32_t outputs;
  uint32_t firstPixel, pixels;  // of the input that it reads
  uint32_t before, after;       // padding on both sides
};

// Returns whether every window contains pixels, and not only padding.
bool IsInsideWindow(const NNPadding& padding, const Shape& filter) {
  return std::max(padding.top, padding.bottom) < filter[Dimensions::H] &&
         std::max(padding.left, padding.right) < filter[Dimensions::W];
}

}  // namespace

qir::TransposeConv2DVariant* CreateTransposeConv2DVariant(qir::GraphBuilder& builder,
                                                          const qir::TransposeConv2DLayer& layer) {
  return builder.Create<qir::TransposeConv2DVariant>(
      layer.GetOutput()->shape, layer.GetInputTensors(), kOne, GetComplementPadding(layer),
      layer.dilationRate, NNSize{layer.stride.width - 1, layer.stride.height - 1});
}

bool CanDecomposeTransposeConv2DVariant(const qir::TransposeConv2DVariant& layer) {
  const auto& [width, height] = layer.deconvRate;
  const Shape& filter = layer.GetInput(kFilter)->shape;
  return width == height && filter[Dimensions::H] == filter[Dimensions::W] &&
         filter[Dimensions::H] > width && IsInsideWindow(layer.padding, filter) &&
         !layer.HasDynamicWeight() && !layer.GetOutput()->shape.IsDynamic();
}

qir::LayerList DecomposeTransposeConv2DVariant(qir::Context& context,
                                               const qir::TransposeConv2DVariant& layer) {
  Tensor *image = layer.GetInput(kInput), *bias = layer.GetInput(kBias);
  const qir::Constant& filter = *AsConstant(layer.GetInput(kFilter));
  const Shape& result = layer.GetOutput()->shape;
  const uint32_t kernel = filter.shape[Dimensions::H], stride = layer.deconvRate.width + 1;

  // Each phase reads the filter backwards, and skips `stride` - 1 taps (positions in its window)
  // each time.
  const ptrdiff_t tapSize = filter.shape[Dimensions::C], rowSize = kernel * tapSize,
                  windowSize = kernel * rowSize;
  const ptrdiff_t lastTap = windowSize - tapSize, nextRow = -rowSize * ptrdiff_t(stride),
                  nextTap = -tapSize * ptrdiff_t(stride);

  qir::LayerList layers;
  qir::GraphBuilder builder(context, layers, layer.origin);
  std::vector<StoredPart> parts;
  for (uint32_t i = 0; i < std::min(stride, result[Dimensions::H]); ++i) {
    const Phase y(i, image->shape[Dimensions::H], result[Dimensions::H], kernel, stride,
                  layer.padding.top);
    for (uint32_t j = 0; j < std::min(stride, result[Dimensions::W]); ++j) {
      const Phase x(j, image->shape[Dimensions::W], result[Dimensions::W], kernel, stride,
                    layer.padding.left);
      if (y.pixels == 0 || x.pixels == 0) return {};

      Shape input = image->shape, phaseFilter = filter.shape, phaseResult = result;
      input[Dimensions::H] = y.pixels;
      input[Dimensions::W] = x.pixels;
      phaseFilter[Dimensions::H] = y.taps;
      phaseFilter[Dimensions::W] = x.taps;
      phaseResult[Dimensions::H] = y.outputs;
      phaseResult[Dimensions::W] = x.outputs;

      const ptrdiff_t first = lastTap - y.firstTap * rowSize - x.firstTap * tapSize;
      const ElementWalk backwards{first, {windowSize, nextRow, nextTap, 1}};
      Tensor* part = Load(builder, input, image, {0, y.firstPixel, x.firstPixel, 0});
      const auto* convolution = builder.Create<qir::Conv2DLayer>(
          phaseResult, {part, CopyFilter(context, phaseFilter, filter, backwards), bias}, kOne,
          NNPadding{y.before, x.after, y.after, x.before}, kOne);
      parts.push_back({convolution->GetOutput(), {0, i, j, 0}});
    }
  }
  // Interleave the results of all phases.
  Store(builder, result, parts, Steps(stride, stride));
  return layers;
}

void RewriteTransposeConv2D(Rewriter& rewriter, const qir::TransposeConv2DLayer& layer) {
  if (!IsInsideWindow(layer.padding, layer.GetInput(kFilter)->shape)) {
    return rewriter.Fail("its padding is larger than its window");
  }
  qir::GraphBuilder builder = rewriter.Builder();
  CreateTransposeConv2DVariant(builder, layer);
}

void RewriteTransposeConv2DVariant(Rewriter& rewriter, const qir::TransposeConv2DVariant& layer) {
  if (!rewriter.options.softwareDeconv || !CanDecomposeTransposeConv2DVariant(layer)) return;
  qir::LayerList layers = DecomposeTransposeConv2DVariant(rewriter.context, layer);
  rewriter.expansion->layers.SpliceAll(rewriter.expansion->layers.end(), layers);
}

}  // namespace quiren::zuna
