#include "proprietary/backends/zuna/legalization/TransposedConvolution.h"

#include "compiler/CompilerOptions.h"
#include "proprietary/backends/zuna/legalization/Constants.h"
#include "qir/LayerQueries.h"

namespace quiren::zuna {

using qir::Shape;
using qir::Tensor;

namespace {

// Outputs index, index + stride, ... along one axis, as a plain convolution.
struct Phase {
  Phase(uint32_t index, uint32_t input, uint32_t output, uint32_t kernel, uint32_t stride,
        uint32_t padding) {
    firstTap = (padding + stride - index) % stride;
    taps = (kernel - firstTap - 1) / stride + 1;
    outputs = (output - index - 1) / stride + 1;
    const int64_t begin = (int64_t{index} + firstTap - padding) / stride;
    const int64_t end = begin + outputs - 1 + taps;
    firstPixel = std::max<int64_t>(begin, 0);
    pixels = std::max<int64_t>(std::min<int64_t>(end, input) - firstPixel, 0);
    before = firstPixel - begin;
    after = std::max<int64_t>(end - input, 0);
  }

  uint32_t firstTap, taps;  // `stride` taps apart, of the filter turned around
  uint32_t outputs;
  uint32_t firstPixel, pixels;
  uint32_t before, after;  // padding
};

// Every window reaches the picture.
bool IsInsideWindow(const NNPadding& padding, const Shape& filter) {
  return std::max(padding.top, padding.bottom) < filter[1] &&
         std::max(padding.left, padding.right) < filter[2];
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
  const Shape& filter = layer.GetInput(1)->shape;
  return width == height && filter[1] == filter[2] && filter[1] > width &&
         IsInsideWindow(layer.padding, filter) && !layer.HasDynamicWeight() &&
         !layer.GetOutput()->shape.IsDynamic();
}

qir::LayerList DecomposeTransposeConv2DVariant(qir::Context& context,
                                               const qir::TransposeConv2DVariant& layer) {
  Tensor *image = layer.GetInput(0), *bias = layer.GetInput(2);
  const qir::Constant& filter = *AsConstant(layer.GetInput(1));
  const Shape& result = layer.GetOutput()->shape;
  const uint32_t kernel = filter.shape[1], stride = layer.deconvRate.width + 1;
  const ptrdiff_t pixel = filter.shape[3], row = kernel * pixel, picture = kernel * row;
  const ptrdiff_t last = picture - pixel, nextRow = -row * ptrdiff_t(stride),
                  nextPixel = -pixel * ptrdiff_t(stride);

  qir::LayerList layers;
  qir::GraphBuilder builder(context, layers, layer.origin);
  std::vector<StoredPart> parts;
  for (uint32_t i = 0; i < std::min(stride, result[1]); ++i) {
    const Phase y(i, image->shape[1], result[1], kernel, stride, layer.padding.top);
    for (uint32_t j = 0; j < std::min(stride, result[2]); ++j) {
      const Phase x(j, image->shape[2], result[2], kernel, stride, layer.padding.left);
      if (y.pixels == 0 || x.pixels == 0) return {};
      Shape input = image->shape, taps = filter.shape, output = result;
      input[1] = y.pixels;
      input[2] = x.pixels;
      taps[1] = y.taps;
      taps[2] = x.taps;
      output[1] = y.outputs;
      output[2] = x.outputs;
      const ptrdiff_t first = last - y.firstTap * row - x.firstTap * pixel;
      const ElementWalk turned{first, {picture, nextRow, nextPixel, 1}};
      Tensor* part = Load(builder, input, image, {0, y.firstPixel, x.firstPixel, 0});
      const auto* convolution = builder.Create<qir::Conv2DLayer>(
          output, {part, CopyFilter(context, taps, filter, turned), bias}, kOne,
          NNPadding{y.before, x.after, y.after, x.before}, kOne);
      parts.push_back({convolution->GetOutput(), {0, i, j, 0}});
    }
  }
  Store(builder, result, parts, Steps(stride, stride));
  return layers;
}

void RewriteTransposeConv2D(Rewriter& rewriter, const qir::TransposeConv2DLayer& layer) {
  if (!IsInsideWindow(layer.padding, layer.GetInput(1)->shape)) {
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
