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

// The plain convolution that computes a part of the outputs of a transposed one, along one axis:
// index, index + stride, and so on. A transposed convolution moves its window over an input with
// stride - 1 zeros between the pixels. For these outputs, the same weights (taps) of the window
// fall on pixels, and all others on zeros, which can be left out.
struct Phase {
  Phase(uint32_t index, uint32_t input, uint32_t output, uint32_t kernel, uint32_t stride,
        uint32_t padding) {
    // In the padded input, the pixels lie `stride` positions apart, and the first one at `padding`.
    // The window of output `index` begins at position `index`. Of its taps, only every `stride`-th
    // from `firstTap` on can fall on a pixel.
    firstTap = (padding + stride - index) % stride;
    taps = (kernel - firstTap - 1) / stride + 1;
    outputs = (output - index - 1) / stride + 1;

    // The windows cover the pixels from `begin` on, up to `end`. Pixels before 0 or from `input` on
    // are padding.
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

// Returns the filter of a plain convolution that computes a part of the outputs (a phase) of a
// transposed one. It has every `stride`-th weight of the layer's filter along both axes. A
// transposed convolution turns its filter by 180 degrees, so the weights are read backwards.
qir::Constant* MakePhaseFilter(qir::Context& context, const qir::TransposeConv2DVariant& layer,
                               const Phase& rows, const Phase& columns) {
  const qir::Constant& filter = *AsConstant(layer.GetInput(kFilter));
  Shape phaseFilter = filter.shape;
  phaseFilter[Dimensions::H] = rows.taps;
  phaseFilter[Dimensions::W] = columns.taps;

  // How many elements there are in a tap (a position in the window), a row and a window.
  const ptrdiff_t tapSize = filter.shape[Dimensions::C],
                  rowSize = filter.shape[Dimensions::W] * tapSize,
                  windowSize = filter.shape[Dimensions::H] * rowSize;
  const ptrdiff_t stride = layer.deconvRate.width + 1;

  // Begin with the phase's first tap, counted from the end of the filter, and go backwards.
  const ptrdiff_t lastTap = windowSize - tapSize;
  const ptrdiff_t firstTap = lastTap - rows.firstTap * rowSize - columns.firstTap * tapSize;
  return CopyFilter(
      context, phaseFilter, filter,
      {.first = firstTap, .steps = {windowSize, -stride * rowSize, -stride * tapSize, 1}});
}

// Adds the plain convolution that computes a part of the outputs of a transposed one, and returns
// them. This part is called a phase, and has all outputs for which the same weights meet pixels.
// `rows` and `columns` say which pixels it reads, and how many outputs it has along both axes.
Tensor* ConvolvePhase(qir::GraphBuilder& builder, const qir::TransposeConv2DVariant& layer,
                      const Phase& rows, const Phase& columns) {
  Tensor* image = layer.GetInput(kInput);
  Shape pixels = image->shape, outputs = layer.GetOutput()->shape;
  pixels[Dimensions::H] = rows.pixels;
  pixels[Dimensions::W] = columns.pixels;
  outputs[Dimensions::H] = rows.outputs;
  outputs[Dimensions::W] = columns.outputs;
  Tensor* input = Load(builder, pixels, image, {.h = rows.firstPixel, .w = columns.firstPixel});
  qir::Constant* filter = MakePhaseFilter(builder.context, layer, rows, columns);
  return Add<qir::Conv2DLayer>(builder, outputs, {input, filter, layer.GetInput(kBias)}, kOne,
                               NNPadding{rows.before, columns.after, rows.after, columns.before},
                               kOne);
}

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

// Returns plain convolutions, and layers that join their results, which compute the same as a
// transposed convolution. That one moves its window over an input with zeros between the pixels.
// The plain ones leave out the weights that fall on zeros. Each of them computes a phase: all
// outputs that use the same weights. Returns no layers if a phase reads no pixel.
qir::LayerList DecomposeTransposeConv2DVariant(qir::Context& context,
                                               const qir::TransposeConv2DVariant& layer) {
  const Shape &image = layer.GetInput(kInput)->shape, &filter = layer.GetInput(kFilter)->shape,
              &result = layer.GetOutput()->shape;
  const uint32_t kernel = filter[Dimensions::H], stride = layer.deconvRate.width + 1;
  qir::LayerList layers;
  qir::GraphBuilder builder(context, layers, layer.origin);
  std::vector<StoredPart> phases;

  // Each phase has every `stride`-th row and column of the result, from `firstRow` and
  // `firstColumn` on.
  const uint32_t rowPhases = std::min(stride, result[Dimensions::H]);
  const uint32_t columnPhases = std::min(stride, result[Dimensions::W]);
  for (uint32_t firstRow = 0; firstRow < rowPhases; ++firstRow) {
    const Phase rows(firstRow, image[Dimensions::H], result[Dimensions::H], kernel, stride,
                     layer.padding.top);
    for (uint32_t firstColumn = 0; firstColumn < columnPhases; ++firstColumn) {
      const Phase columns(firstColumn, image[Dimensions::W], result[Dimensions::W], kernel, stride,
                          layer.padding.left);
      if (rows.pixels == 0 || columns.pixels == 0) return {};
      Tensor* outputs = ConvolvePhase(builder, layer, rows, columns);
      phases.push_back({outputs, {.h = firstRow, .w = firstColumn}});
    }
  }

  // Interleave the phases.
  Store(builder, result, phases, MakeStrides(stride, stride));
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
