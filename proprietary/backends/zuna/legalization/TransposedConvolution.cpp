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

// A phase is a part of the outputs of a transposed convolution along one axis: output `index`, and
// every `stride`-th one behind it. A plain convolution with a part of the weights can compute a
// phase.
//
// With a stride of 2, for example, there is a zero between neighbouring pixels of the input. For
// the outputs 0, 2, 4 and so on, the same weights fall on pixels, and all others on zeros. For the
// outputs 1, 3, 5 and so on, it is the other way round.
struct Phase {
  Phase(uint32_t index, uint32_t input, uint32_t output, uint32_t kernel, uint32_t stride,
        uint32_t padding) {
    // A transposed convolution inserts zeros between the pixels of its input. Find the first tap,
    // that is, the first position in the window, that can fall on a pixel instead of a zero. With a
    // padding of 1 and a stride of 2, for example, the pixels lie at the positions 1, 3, 5 and so
    // on. The window of output 0 begins at position 0, so its first tap on a pixel is tap 1. The
    // window of output 1 begins at position 1, so its first tap on a pixel is tap 0.
    const uint32_t firstTap = (padding + stride - index) % stride;
    taps = (kernel - firstTap - 1) / stride + 1;
    // A transposed convolution turns its filter by 180 degrees: tap 0 uses the last weight.
    firstWeight = kernel - 1 - firstTap;
    outputs = (output - index - 1) / stride + 1;

    // The windows cover the pixels from `begin` to `end` - 1. Pixels before 0 or from `input` on
    // are padding.
    const int64_t begin = (int64_t{index} + firstTap - padding) / stride;
    const int64_t end = begin + outputs - 1 + taps;
    firstPixel = std::max<int64_t>(begin, 0);
    pixels = std::max<int64_t>(std::min<int64_t>(end, input) - firstPixel, 0);
    paddingBefore = firstPixel - begin;
    paddingAfter = std::max<int64_t>(end - input, 0);
  }

  uint32_t taps;         // how many weights it uses
  uint32_t firstWeight;  // the others lie before this one, `stride` weights apart
  uint32_t outputs;
  uint32_t firstPixel, pixels;  // of the input that it reads
  uint32_t paddingBefore, paddingAfter;
};

// Returns the distance between two pixels of the input once there are zeros between them. It is the
// same along both axes, since CanDecomposeTransposeConv2DVariant requires that.
uint32_t GetStride(const qir::TransposeConv2DVariant& layer) {
  const uint32_t zerosBetweenPixels = layer.deconvRate.width;
  return zerosBetweenPixels + 1;
}

// Returns the shape with another height and width.
Shape WithSize(Shape shape, uint32_t height, uint32_t width) {
  shape[Dimensions::H] = height;
  shape[Dimensions::W] = width;
  return shape;
}

// Returns the weights that a phase, a part of a transposed convolution, uses: along both axes,
// every `stride`-th one, from `firstWeight` back to the start. They are reversed, since a
// transposed convolution turns its filter by 180 degrees.
qir::Constant* MakePhaseFilter(qir::Context& context, const qir::TransposeConv2DVariant& layer,
                               const Phase& rows, const Phase& columns) {
  const qir::Constant& filter = *AsConstant(layer.GetInput(kFilter));
  const ptrdiff_t firstRow = rows.firstWeight, firstColumn = columns.firstWeight;
  const ptrdiff_t stride = GetStride(layer);
  // How far two neighbours along each axis lie apart in the filter's data.
  const auto [output, row, column, channel] = GetStrides(filter.shape);
  return CopyFilter(context, WithSize(filter.shape, rows.taps, columns.taps), filter,
                    {.first = firstRow * row + firstColumn * column,
                     .strides = {output, -stride * row, -stride * column, channel}});
}

// Adds a plain convolution that computes a phase, a part of the result of a transposed one. With a
// stride of 2, for example, that is every second row and column.
Tensor* ConvolvePhase(qir::GraphBuilder& builder, const qir::TransposeConv2DVariant& layer,
                      const Phase& rows, const Phase& columns) {
  // Cut out the pixels that this part depends on.
  Tensor* image = layer.GetInput(kInput);
  Tensor* pixels = Load(builder, WithSize(image->shape, rows.pixels, columns.pixels), image,
                        {.h = rows.firstPixel, .w = columns.firstPixel});

  // With a stride of 2, for example, each part only needs every second row and column of the
  // filter.
  qir::Constant* filter = MakePhaseFilter(builder.context, layer, rows, columns);
  const NNPadding padding{.top = rows.paddingBefore,
                          .right = columns.paddingAfter,
                          .bottom = rows.paddingAfter,
                          .left = columns.paddingBefore};
  const Shape outputs = WithSize(layer.GetOutput()->shape, rows.outputs, columns.outputs);
  return Add<qir::Conv2DLayer>(builder, outputs, {pixels, filter, layer.GetInput(kBias)},
                               /*stride=*/kOne, padding, /*dilation=*/kOne);
}

// Returns the phases of the layer along one axis. Phase i computes the outputs i, i + stride, and
// so on. `padding` is the padding in front.
std::vector<Phase> GetPhases(const qir::TransposeConv2DVariant& layer, Dimensions::Index axis,
                             uint32_t padding) {
  const uint32_t input = layer.GetInput(kInput)->shape[axis];
  const uint32_t output = layer.GetOutput()->shape[axis];
  const uint32_t kernel = layer.GetInput(kFilter)->shape[axis];
  const uint32_t stride = GetStride(layer);
  std::vector<Phase> phases;
  for (uint32_t i = 0; i < std::min(stride, output); ++i) {
    phases.emplace_back(i, input, output, kernel, stride, padding);
  }
  return phases;
}

// Returns whether the padding on each side is smaller than the window.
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

// Returns layers that compute the same as a transposed convolution: plain convolutions, loads of
// their inputs, and a store that interleaves their results. With a stride of 2, for example, each
// convolution computes every second row and column. Returns no layers if one of the convolutions
// would read no pixel.
qir::LayerList DecomposeTransposeConv2DVariant(qir::Context& context,
                                               const qir::TransposeConv2DVariant& layer) {
  // The result is computed in parts, each by a plain convolution. One part has the rows y, y +
  // stride and so on, and of these the columns x, x + stride and so on. `rowPhases[y]` says which
  // rows of the input and of the filter its convolution needs, and `columnPhases[x]` which columns.
  const uint32_t stride = GetStride(layer);
  const std::vector<Phase> rowPhases = GetPhases(layer, Dimensions::H, layer.padding.top);
  const std::vector<Phase> columnPhases = GetPhases(layer, Dimensions::W, layer.padding.left);

  qir::LayerList layers;
  qir::GraphBuilder builder(context, layers, layer.origin);
  std::vector<StoredPart> parts;
  for (uint32_t y = 0; y < rowPhases.size(); ++y) {
    for (uint32_t x = 0; x < columnPhases.size(); ++x) {
      const bool readsNoPixel = rowPhases[y].pixels == 0 || columnPhases[x].pixels == 0;
      if (readsNoPixel) return {};
      Tensor* outputs = ConvolvePhase(builder, layer, rowPhases[y], columnPhases[x]);
      parts.push_back({outputs, /*offset=*/{.h = y, .w = x}});
    }
  }
  Store(builder, layer.GetOutput()->shape, parts, MakeStrides(stride, stride));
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
