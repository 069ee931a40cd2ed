#include <array>

#include "qir/derivation/Rules.h"

// The extents of the results of convolutions and other layers with weights, of products of
// matrices, and of poolings.

namespace quiren::qir::derivation {
namespace {

constexpr uint32_t H = 1, W = 2, C = 3;  // axes of an image, and of a filter for images

// The weights of a convolution are filters, one for each output channel. This is the axis along
// which they follow each other. Only a DepthwiseConv2DLayer has its output channels on the last
// axis.
constexpr uint32_t kFilters = 0;

// How the window of a convolution or a pooling moves over its input, along one axis.
struct WindowMove {
  const char* axis;  // for messages
  int64_t window;    // the window's extent
  int64_t stride;
  int64_t padding;  // on both sides together
};

// `extents` are those of the input. Replaces them by those of the result, which has an element for
// each position of the window. There is a move for each axis between the batch and the channels.
// Returns false and logs an ERROR if an extent of the input is dynamic, or if a stride or an extent
// of the result isn't positive. A window that is too large for the padded input, but by less than a
// stride, still gives the extent 1.
bool ConvolveExtents(const Layer& layer, Extents& extents, llvm::ArrayRef<WindowMove> moves) {
  for (size_t i = 0; i < moves.size(); ++i) {
    const WindowMove& move = moves[i];
    int64_t& extent = extents[i + 1];  // the first axis is the batch
    if (extent == kDynamic) {
      return Fail("{}: input {}[{}] should not be dynamic.", layer.GetKindName(), move.axis, i + 1);
    }
    if (!CheckGreater(layer, "stride", move.stride, 0)) return false;
    extent = (extent - move.window + move.padding) / move.stride + 1;
    if (!CheckGreater(layer, fmt::format("output {}", move.axis), extent, 0)) return false;
  }
  return true;
}

// The opposite of ConvolveExtents, for transposed convolutions: replaces the extents of the input
// by those from which a convolution would make an image as large as the input.
bool TransposeConvolveExtents(const Layer& layer, Extents& extents,
                              llvm::ArrayRef<WindowMove> moves) {
  for (size_t i = 0; i < moves.size(); ++i) {
    const WindowMove& move = moves[i];
    int64_t& extent = extents[i + 1];
    extent = Multiply(extent - 1, move.stride) - move.padding + move.window;
    if (!CheckGreater(layer, move.axis, extent, 0)) return false;
  }
  return true;
}

// Returns the extent of a window whose elements are `rate` pixels apart.
int64_t Dilate(uint32_t window, uint32_t rate) { return Multiply(rate, int64_t{window} - 1) + 1; }

// Returns how a 2-D window moves along the height and the width.
std::array<WindowMove, 2> GetWindowMoves(NNSize window, NNSize stride, const NNPadding& padding,
                                         NNSize dilation = {1, 1}) {
  return {{{"height", Dilate(window.height, dilation.height), stride.height,
            int64_t{padding.top} + padding.bottom},
           {"width", Dilate(window.width, dilation.width), stride.width,
            int64_t{padding.right} + padding.left}}};
}
// Returns how a 3-D window moves along the depth, the height and the width.
std::array<WindowMove, 3> GetWindowMoves(const NNSize3D& window, const NNSize3D& stride,
                                         const NNPadding3D& padding,
                                         const NNSize3D& dilation = {1, 1, 1}) {
  return {{{"depth", Dilate(window.depth, dilation.depth), stride.depth,
            int64_t{padding.front} + padding.back},
           {"height", Dilate(window.height, dilation.height), stride.height,
            int64_t{padding.top} + padding.bottom},
           {"width", Dilate(window.width, dilation.width), stride.width,
            int64_t{padding.right} + padding.left}}};
}

// Checks that the weights fit an input with `inputChannels` channels.
bool CheckChannels(const Conv2DBase& layer, uint32_t inputChannels, const Dimensions& weight) {
  const uint32_t filters = weight[kFilters], weightChannels = weight[C];
  if (layer.Is<DepthwiseConv2DLayer>()) {
    return CheckMultiple(layer, "weight channel % input channel", weightChannels, inputChannels);
  }
  if (layer.Is<GroupConv2DLayer>()) {
    // The input's channels are divided into groups, each with as many channels as a filter has. So
    // `inputChannels / weightChannels` is the number of groups. All have equally many filters.
    return CheckMultiple(layer, "input channel % weight channel", inputChannels, weightChannels) &&
           CheckMultiple(layer, "weight output channel % numGroups", filters,
                         inputChannels / weightChannels);
  }
  return CheckEqual(layer, "input channel", inputChannels, weightChannels, "weight channel");
}

}  // namespace

// Returns the extents of the result of a 2-D convolution. It has a channel for each filter, and a
// pixel for each position of the filters on the input. For a TransposeConv2DLayer it is the other
// way round: the input has a pixel for each position of the filters on the result.
ResultExtents DeriveExtents(const Conv2DBase& layer, InputExtents inputs) {
  const Dimensions &input = inputs[0], &weight = inputs[kWeights], &bias = inputs[kBias];
  const auto* variant = layer.As<TransposeConv2DVariant>();

  // The bias of a TransposeConv2DVariant isn't checked for a dynamic extent here. Such an extent
  // differs from the number of output channels, so the comparison of both below refuses it.
  const bool fits = CheckRank(layer, input, 4) && CheckRank(layer, weight, 4, "weight rank") &&
                    CheckRank(layer, bias, 1, "bias rank") &&
                    CheckNotDynamicAt(layer, "input shape", input, /*first=*/H, /*last=*/C) &&
                    CheckNotDynamic(layer, "weight shape", weight) &&
                    (variant || CheckNotDynamic(layer, "bias shape", bias)) &&
                    CheckChannels(layer, input[C], weight);
  if (!fits) return std::nullopt;

  Extents out = ToExtents(input);
  out[C] = layer.Is<DepthwiseConv2DLayer>() ? weight[C] : weight[kFilters];
  if (!CheckEqual(layer, "output channel", out[C], bias[0], "bias dim")) return std::nullopt;
  if (variant) {
    // The window moves over a larger image, which has `deconvRate` zeros between the pixels.
    out[H] = Multiply(out[H] - 1, int64_t{variant->deconvRate.height} + 1) + 1;
    out[W] = Multiply(out[W] - 1, int64_t{variant->deconvRate.width} + 1) + 1;
  }

  // The height and the width of the result depend on the extents of a filter, the window, and on
  // how it moves.
  const NNSize window{.width = weight[W], .height = weight[H]};
  const auto moves = GetWindowMoves(window, layer.stride, layer.padding, layer.dilationRate);
  const bool isValid = layer.Is<TransposeConv2DLayer>()
                           ? TransposeConvolveExtents(layer, out, moves)
                           : ConvolveExtents(layer, out, moves);
  if (!isValid) return std::nullopt;
  return MakeResults({out});
}

// Returns the extents of the result of a 3-D convolution. It has an element for each position of
// the filters on the input, and a channel for each filter.
ResultExtents DeriveExtents(const Conv3DLayer& layer, InputExtents inputs) {
  constexpr uint32_t kDepth = 1, kHeight = 2, kWidth = 3, kChannels = 4;
  const Dimensions &input = inputs[0], &weight = inputs[kWeights], &bias = inputs[kBias];
  const bool fits =
      CheckRank(layer, input, 5) && CheckRank(layer, weight, 5, "weight rank") &&
      CheckRank(layer, bias, 1, "bias rank") &&
      CheckNotDynamicAt(layer, "input shape", input, /*first=*/kDepth, /*last=*/kChannels) &&
      CheckNotDynamic(layer, "weight shape", weight) &&
      CheckNotDynamic(layer, "bias shape", bias) &&
      CheckMultiple(layer, "input channel % weight channel", input[kChannels], weight[kChannels]) &&
      CheckEqual(layer, "output channel", weight[kFilters], bias[0], "bias dim");
  if (!fits) return std::nullopt;

  Extents out = ToExtents(input);
  out[kChannels] = weight[kFilters];
  const NNSize3D window{
      .depth = weight[kDepth], .height = weight[kHeight], .width = weight[kWidth]};
  const auto moves = GetWindowMoves(window, layer.stride, layer.padding, layer.dilationRate);
  if (!ConvolveExtents(layer, out, moves)) return std::nullopt;
  return MakeResults({out});
}

// The result of a pooling has an element for each position of the window on the input.
ResultExtents DeriveExtents(const Pool2DBase& layer, InputExtents inputs) {
  Extents out = ToExtents(inputs[0]);
  if (!CheckRank(layer, inputs[0], 4) ||
      !ConvolveExtents(layer, out,
                       GetWindowMoves(layer.filterShape, layer.stride, layer.padding))) {
    return std::nullopt;
  }
  return MakeResults({out});
}

// Returns the extents of the result of a 3-D pool. For each channel, it has an element for each
// position of the window.
ResultExtents DeriveExtents(const Pool3DBase& layer, InputExtents inputs) {
  Extents out = ToExtents(inputs[0]);
  if (!CheckRank(layer, inputs[0], 5) ||
      !ConvolveExtents(layer, out,
                       GetWindowMoves(layer.filterShape, layer.stride, layer.padding))) {
    return std::nullopt;
  }
  return MakeResults({out});
}

// Returns the extents of the result of a fully connected layer, which multiplies two matrices. The
// input can have any extents. Its elements are taken in order, as rows that are as long as a row of
// the weights. The result has a row for each of them, and a column for each row of the weights.
ResultExtents DeriveExtents(const FullyConnectedLayer& layer, InputExtents inputs) {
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
  const int64_t rows = CountElements(input) / weight.Back();
  return MakeResults({{rows, weight[0]}});
}

// Returns the extents of the result of a BatchMatMulLayer. The last two axes of each operand are
// those of a matrix. The matrices of `a` are multiplied by the corresponding ones of `b`.
ResultExtents DeriveExtents(const BatchMatMulLayer& layer, InputExtents inputs) {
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

  // `adj_x` and `adj_y` tell whether the matrices of `a` and `b` are transposed first.
  const uint32_t rows = rank - 2, columns = rank - 1;  // the axes of a matrix
  const uint32_t rowsOfA = a[layer.adj_x ? columns : rows];
  const uint32_t columnsOfA = a[layer.adj_x ? rows : columns];
  const uint32_t rowsOfB = b[layer.adj_y ? columns : rows];
  const uint32_t columnsOfB = b[layer.adj_y ? rows : columns];

  // Each row of `a` must be as long as a column of `b`. The error calls the last two axes W and C.
  const char* columnsOfAName = layer.adj_x ? "input1 W" : "input1 C";
  const char* rowsOfBName = layer.adj_y ? "input2 C" : "input2 W";
  if (!CheckEqual(layer, columnsOfAName, columnsOfA, rowsOfB, rowsOfBName)) return std::nullopt;
  Extents out = ToExtents(a);
  out[rows] = rowsOfA;
  out[columns] = columnsOfB;
  return MakeResults({out});
}

}  // namespace quiren::qir::derivation
