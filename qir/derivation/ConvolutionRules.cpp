#include <array>

#include "qir/derivation/Rules.h"

// Operand 0 is the input, operand 1 the weights, filters first, operand 2 the bias.

namespace quiren::qir::derivation {
namespace {

// How a window moves along one axis.
struct Slide {
  const char* axis;
  int64_t window, stride, padding;
};

// Replaces the extents from the second on by the number of places that the window takes.
bool SlideWindow(const Layer& layer, Extents& extents, llvm::ArrayRef<Slide> slides) {
  for (size_t i = 0; i < slides.size(); ++i) {
    const Slide& slide = slides[i];
    int64_t& extent = extents[i + 1];
    if (extent == kDynamic) {
      return Fail("{}: input {}[{}] should not be dynamic.", layer.GetKindName(), slide.axis,
                  i + 1);
    }
    if (!Greater(layer, "stride", slide.stride, 0)) return false;
    extent = (extent - slide.window + slide.padding) / slide.stride + 1;
    if (!Greater(layer, fmt::format("output {}", slide.axis), extent, 0)) return false;
  }
  return true;
}

// The other way round: the extents that a window would have made these from.
bool UnslideWindow(const Layer& layer, Extents& extents, llvm::ArrayRef<Slide> slides) {
  for (size_t i = 0; i < slides.size(); ++i) {
    const Slide& slide = slides[i];
    int64_t& extent = extents[i + 1];
    extent = Multiply(extent - 1, slide.stride) - slide.padding + slide.window;
    if (!Greater(layer, slide.axis, extent, 0)) return false;
  }
  return true;
}

int64_t Dilate(uint32_t kernel, uint32_t rate) { return Multiply(rate, int64_t{kernel} - 1) + 1; }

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

bool ChannelsFit(const Conv2DBase& layer, uint32_t input, const Dimensions& weight) {
  if (layer.Is<DepthwiseConv2DLayer>()) {
    return Multiple(layer, "weight channel % input channel", weight[3], input);
  }
  if (layer.Is<GroupConv2DLayer>()) {
    return Multiple(layer, "input channel % weight channel", input, weight[3]) &&
           Multiple(layer, "weight output channel % numGroups", weight[0], input / weight[3]);
  }
  return Equal(layer, "input channel", input, weight[3], "weight channel");
}

}  // namespace

Results Derive(const Conv2DBase& layer, Inputs in) {
  const Dimensions &input = in[0], &weight = in[1], &bias = in[2];
  const auto* variant = layer.As<TransposeConv2DVariant>();
  const bool fits =
      HasRank(layer, input, 4) && HasRank(layer, weight, 4, "weight rank") &&
      HasRank(layer, bias, 1, "bias rank") && FixedAt(layer, "input shape", input, 1, 3) &&
      Fixed(layer, "weight shape", weight) && (variant || Fixed(layer, "bias shape", bias)) &&
      ChannelsFit(layer, input[3], weight);
  if (!fits) return std::nullopt;

  Extents out = Wide(input);
  out[3] = layer.Is<DepthwiseConv2DLayer>() ? weight[3] : weight[0];
  if (!Equal(layer, "output channel", out[3], bias[0], "bias dim")) return std::nullopt;
  if (variant) {
    // Zeros go between the elements first.
    out[1] = Multiply(out[1] - 1, int64_t{variant->deconvRate.height} + 1) + 1;
    out[2] = Multiply(out[2] - 1, int64_t{variant->deconvRate.width} + 1) + 1;
  }
  const NNSize window{.width = weight[2], .height = weight[1]};
  const auto slides = GetSlides(window, layer.stride, layer.padding, layer.dilationRate);
  const bool done = layer.Is<TransposeConv2DLayer>() ? UnslideWindow(layer, out, slides)
                                                     : SlideWindow(layer, out, slides);
  if (!done) return std::nullopt;
  return Answer({out});
}

Results Derive(const Conv3DLayer& layer, Inputs in) {
  const Dimensions &input = in[0], &weight = in[1], &bias = in[2];
  const bool fits = HasRank(layer, input, 5) && HasRank(layer, weight, 5, "weight rank") &&
                    HasRank(layer, bias, 1, "bias rank") &&
                    FixedAt(layer, "input shape", input, 1, 4) &&
                    Fixed(layer, "weight shape", weight) && Fixed(layer, "bias shape", bias) &&
                    Multiple(layer, "input channel % weight channel", input[4], weight[4]) &&
                    Equal(layer, "output channel", weight[0], bias[0], "bias dim");
  if (!fits) return std::nullopt;
  Extents out = Wide(input);
  out[4] = weight[0];
  const NNSize3D window{.depth = weight[1], .height = weight[2], .width = weight[3]};
  if (!SlideWindow(layer, out,
                   GetSlides(window, layer.stride, layer.padding, layer.dilationRate))) {
    return std::nullopt;
  }
  return Answer({out});
}

Results Derive(const Pool2DBase& layer, Inputs in) {
  Extents out = Wide(in[0]);
  if (!HasRank(layer, in[0], 4) ||
      !SlideWindow(layer, out, GetSlides(layer.filterShape, layer.stride, layer.padding))) {
    return std::nullopt;
  }
  return Answer({out});
}

Results Derive(const Pool3DBase& layer, Inputs in) {
  Extents out = Wide(in[0]);
  if (!HasRank(layer, in[0], 5) ||
      !SlideWindow(layer, out, GetSlides(layer.filterShape, layer.stride, layer.padding))) {
    return std::nullopt;
  }
  return Answer({out});
}

Results Derive(const FullyConnectedLayer& layer, Inputs in) {
  const Dimensions &input = in[0], &weight = in[1], &bias = in[2];
  const bool fits =
      Require(weight.GetRank() == 2 || weight.GetRank() == 4, "weight rank should be 2 or 4.") &&
      HasRank(layer, bias, 1, "bias rank") && Fixed(layer, "input shape", input) &&
      Fixed(layer, "weight shape", weight) && Fixed(layer, "bias shape", bias) &&
      Require(weight.GetRank() == 2 || weight[1] == 1, "weight dims[1] should be 1.") &&
      Require(weight.GetRank() == 2 || weight[2] == 1, "weight dims[2] should be 1.") &&
      Equal(layer, "output channel", weight[0], bias[0], "bias dim") &&
      Multiple(layer, "input size % weight in-channel", CountElements(input), weight.Back());
  if (!fits) return std::nullopt;
  return Answer({{CountElements(input) / weight.Back(), weight[0]}});
}

Results Derive(const BatchMatMulLayer& layer, Inputs in) {
  const Dimensions &a = in[0], &b = in[1];
  const uint32_t rank = a.GetRank();
  const bool fits = Require(rank >= 2, "input1 rank should be >=2.") &&
                    Require(b.GetRank() >= 2, "input2 rank should be >=2.") &&
                    Fixed(layer, "input1 shape", a) && Fixed(layer, "input2 shape", b) &&
                    Require(rank == b.GetRank(), "input1 rank should be equal to input2.") &&
                    Require(a.extents().drop_back(2) == b.extents().drop_back(2),
                            "input2 dim except last 2 dims should be equal input1.");
  if (!fits) return std::nullopt;
  const uint32_t row = rank - 2, column = rank - 1;
  if (!Equal(layer, layer.adj_x ? "input1 W" : "input1 C", a[layer.adj_x ? row : column],
             b[layer.adj_y ? column : row], layer.adj_y ? "input2 C" : "input2 W")) {
    return std::nullopt;
  }
  Extents out = Wide(a);
  out[row] = a[layer.adj_x ? column : row];
  out[column] = b[layer.adj_y ? row : column];
  return Answer({out});
}

}  // namespace quiren::qir::derivation
