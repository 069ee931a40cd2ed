#include <array>

#include "qir/derivation/Rules.h"

// Layers with weights, products of matrices, and poolings. The first axis of the weights is that of
// the filters, of which there is one for each output channel. But DepthwiseConv2DLayer has the
// output channels as the last axis.

namespace quiren::qir::derivation {
namespace {

// How the window of a convolution or a pooling moves along an axis.
struct Slide {
  const char* axis;  // for messages
  int64_t window;    // the window's extent
  int64_t stride;
  int64_t padding;  // on both sides together
};

// Replaces the extents of the input by those of the result, which has an element for each position
// of the window. `slides` are for the axes from the second on.
bool SlideWindow(const Layer& layer, Extents& extents, llvm::ArrayRef<Slide> slides) {
  for (size_t i = 0; i < slides.size(); ++i) {
    const Slide& slide = slides[i];
    int64_t& extent = extents[i + 1];
    if (extent == kDynamic) {
      return Fail("{}: input {}[{}] should not be dynamic.", layer.GetKindName(), slide.axis,
                  i + 1);
    }
    if (!CheckGreater(layer, "stride", slide.stride, 0)) return false;
    extent = (extent - slide.window + slide.padding) / slide.stride + 1;
    if (!CheckGreater(layer, fmt::format("output {}", slide.axis), extent, 0)) return false;
  }
  return true;
}

// Computes the extents of the result of a transposed convolution. It is as large as the input of a
// convolution whose result has the extents `extents`.
bool UnslideWindow(const Layer& layer, Extents& extents, llvm::ArrayRef<Slide> slides) {
  for (size_t i = 0; i < slides.size(); ++i) {
    const Slide& slide = slides[i];
    int64_t& extent = extents[i + 1];
    extent = Multiply(extent - 1, slide.stride) - slide.padding + slide.window;
    if (!CheckGreater(layer, slide.axis, extent, 0)) return false;
  }
  return true;
}

// Returns the extent of a window whose elements are `rate` pixels apart.
int64_t Dilate(uint32_t window, uint32_t rate) { return Multiply(rate, int64_t{window} - 1) + 1; }

std::array<Slide, 2> GetSlides(NNSize window, NNSize stride, const NNPadding& padding,
                               NNSize dilation = {1, 1}) {
  return {{{"height", Dilate(window.height, dilation.height), stride.height,
            int64_t{padding.top} + padding.bottom},
           {"width", Dilate(window.width, dilation.width), stride.width,
            int64_t{padding.right} + padding.left}}};
}
std::array<Slide, 3> GetSlides(const NNSize3D& window, const NNSize3D& stride,
                               const NNPadding3D& padding, const NNSize3D& dilation = {1, 1, 1}) {
  return {{{"depth", Dilate(window.depth, dilation.depth), stride.depth,
            int64_t{padding.front} + padding.back},
           {"height", Dilate(window.height, dilation.height), stride.height,
            int64_t{padding.top} + padding.bottom},
           {"width", Dilate(window.width, dilation.width), stride.width,
            int64_t{padding.right} + padding.left}}};
}

bool CheckChannels(const Conv2DBase& layer, uint32_t inputChannels, const Dimensions& weight) {
  const uint32_t filters = weight[0], weightChannels = weight[3];
  if (layer.Is<DepthwiseConv2DLayer>()) {
    return CheckMultiple(layer, "weight channel % input channel", weightChannels, inputChannels);
  }
  if (layer.Is<GroupConv2DLayer>()) {
    return CheckMultiple(layer, "input channel % weight channel", inputChannels, weightChannels) &&
           CheckMultiple(layer, "weight output channel % numGroups", filters,
                         inputChannels / weightChannels);
  }
  return CheckEqual(layer, "input channel", inputChannels, weightChannels, "weight channel");
}

}  // namespace

Results Derive(const Conv2DBase& layer, Inputs inputs) {
  const Dimensions &input = inputs[0], &weight = inputs[kWeights], &bias = inputs[kBias];
  const auto* variant = layer.As<TransposeConv2DVariant>();
  const bool fits = CheckRank(layer, input, 4) && CheckRank(layer, weight, 4, "weight rank") &&
                    CheckRank(layer, bias, 1, "bias rank") &&
                    CheckNotDynamicAt(layer, "input shape", input, 1, 3) &&
                    CheckNotDynamic(layer, "weight shape", weight) &&
                    (variant || CheckNotDynamic(layer, "bias shape", bias)) &&
                    CheckChannels(layer, input[3], weight);
  if (!fits) return std::nullopt;

  Extents out = ToExtents(input);
  out[3] = layer.Is<DepthwiseConv2DLayer>() ? weight[3] : weight[0];
  if (!CheckEqual(layer, "output channel", out[3], bias[0], "bias dim")) return std::nullopt;
  if (variant) {
    // The window moves over a larger picture, which has `deconvRate` zeros between the pixels.
    out[1] = Multiply(out[1] - 1, int64_t{variant->deconvRate.height} + 1) + 1;
    out[2] = Multiply(out[2] - 1, int64_t{variant->deconvRate.width} + 1) + 1;
  }
  const NNSize window{.width = weight[2], .height = weight[1]};
  const auto slides = GetSlides(window, layer.stride, layer.padding, layer.dilationRate);
  const bool done = layer.Is<TransposeConv2DLayer>() ? UnslideWindow(layer, out, slides)
                                                     : SlideWindow(layer, out, slides);
  if (!done) return std::nullopt;
  return MakeResults({out});
}

Results Derive(const Conv3DLayer& layer, Inputs inputs) {
  const Dimensions &input = inputs[0], &weight = inputs[kWeights], &bias = inputs[kBias];
  const bool fits = CheckRank(layer, input, 5) && CheckRank(layer, weight, 5, "weight rank") &&
                    CheckRank(layer, bias, 1, "bias rank") &&
                    CheckNotDynamicAt(layer, "input shape", input, 1, 4) &&
                    CheckNotDynamic(layer, "weight shape", weight) &&
                    CheckNotDynamic(layer, "bias shape", bias) &&
                    CheckMultiple(layer, "input channel % weight channel", input[4], weight[4]) &&
                    CheckEqual(layer, "output channel", weight[0], bias[0], "bias dim");
  if (!fits) return std::nullopt;
  Extents out = ToExtents(input);
  out[4] = weight[0];
  const NNSize3D window{.depth = weight[1], .height = weight[2], .width = weight[3]};
  if (!SlideWindow(layer, out,
                   GetSlides(window, layer.stride, layer.padding, layer.dilationRate))) {
    return std::nullopt;
  }
  return MakeResults({out});
}

Results Derive(const Pool2DBase& layer, Inputs inputs) {
  Extents out = ToExtents(inputs[0]);
  if (!CheckRank(layer, inputs[0], 4) ||
      !SlideWindow(layer, out, GetSlides(layer.filterShape, layer.stride, layer.padding))) {
    return std::nullopt;
  }
  return MakeResults({out});
}

Results Derive(const Pool3DBase& layer, Inputs inputs) {
  Extents out = ToExtents(inputs[0]);
  if (!CheckRank(layer, inputs[0], 5) ||
      !SlideWindow(layer, out, GetSlides(layer.filterShape, layer.stride, layer.padding))) {
    return std::nullopt;
  }
  return MakeResults({out});
}

Results Derive(const FullyConnectedLayer& layer, Inputs inputs) {
  const Dimensions &input = inputs[0], &weight = inputs[kWeights], &bias = inputs[kBias];
  const bool fits =
      Require(weight.GetRank() == 2 || weight.GetRank() == 4, "weight rank should be 2 or 4.") &&
      CheckRank(layer, bias, 1, "bias rank") && CheckNotDynamic(layer, "input shape", input) &&
      CheckNotDynamic(layer, "weight shape", weight) &&
      CheckNotDynamic(layer, "bias shape", bias) &&
      Require(weight.GetRank() == 2 || weight[1] == 1, "weight dims[1] should be 1.") &&
      Require(weight.GetRank() == 2 || weight[2] == 1, "weight dims[2] should be 1.") &&
      CheckEqual(layer, "output channel", weight[0], bias[0], "bias dim") &&
      CheckMultiple(layer, "input size % weight in-channel", CountElements(input), weight.Back());
  if (!fits) return std::nullopt;
  return MakeResults({{CountElements(input) / weight.Back(), weight[0]}});
}

Results Derive(const BatchMatMulLayer& layer, Inputs inputs) {
  const Dimensions &a = inputs[0], &b = inputs[1];
  const uint32_t rank = a.GetRank();
  const bool fits = Require(rank >= 2, "input1 rank should be >=2.") &&
                    Require(b.GetRank() >= 2, "input2 rank should be >=2.") &&
                    CheckNotDynamic(layer, "input1 shape", a) &&
                    CheckNotDynamic(layer, "input2 shape", b) &&
                    Require(rank == b.GetRank(), "input1 rank should be equal to input2.") &&
                    Require(a.extents().drop_back(2) == b.extents().drop_back(2),
                            "input2 dim except last 2 dims should be equal input1.");
  if (!fits) return std::nullopt;

  // `adj_x` and `adj_y` transpose the matrices of `a` and `b`.
  const uint32_t row = rank - 2, column = rank - 1;
  if (!CheckEqual(layer, layer.adj_x ? "input1 W" : "input1 C", a[layer.adj_x ? row : column],
                  b[layer.adj_y ? column : row], layer.adj_y ? "input2 C" : "input2 W")) {
    return std::nullopt;
  }
  Extents out = ToExtents(a);
  out[row] = a[layer.adj_x ? column : row];
  out[column] = b[layer.adj_y ? row : column];
  return MakeResults({out});
}

}  // namespace quiren::qir::derivation
