#include <array>

#include "qir/derivation/Rules.h"

// The extents of the results of convolutions, fully connected layers, products of matrices, and
// poolings.

namespace quiren::qir::derivation {
namespace {

constexpr uint32_t H = 1, W = 2, C = 3;  // axes of an image, and of a filter for images

// The weights of a convolution are filters, one for each output channel. This is the axis along
// which they follow each other. Only a DepthwiseConv2DLayer has its output channels on the last
// axis.
constexpr uint32_t kFilters = 0;

// The window of a convolution or a pooling, along one axis.
struct AxisWindow {
  const char* name;  // of the axis, for errors
  int64_t size;
  int64_t stride;   // from one position of the window to the next
  int64_t padding;  // on both sides together
};

// Returns the extent that `count` elements take if they are `rate` pixels apart.
int64_t Dilate(int64_t count, int64_t rate) { return Multiply(rate, count - 1) + 1; }

// Returns the window of a 2-D convolution or pooling along the height and the width.
std::array<AxisWindow, 2> GetWindow(NNSize size, NNSize stride, const NNPadding& padding,
                                    NNSize dilation = {1, 1}) {
  return {{{.name = "height",
            .size = Dilate(size.height, dilation.height),
            .stride = stride.height,
            .padding = int64_t{padding.top} + padding.bottom},
           {.name = "width",
            .size = Dilate(size.width, dilation.width),
            .stride = stride.width,
            .padding = int64_t{padding.right} + padding.left}}};
}
// Returns the window of a 3-D convolution or pooling along the depth, the height and the width.
std::array<AxisWindow, 3> GetWindow(const NNSize3D& size, const NNSize3D& stride,
                                    const NNPadding3D& padding,
                                    const NNSize3D& dilation = {1, 1, 1}) {
  return {{{.name = "depth",
            .size = Dilate(size.depth, dilation.depth),
            .stride = stride.depth,
            .padding = int64_t{padding.front} + padding.back},
           {.name = "height",
            .size = Dilate(size.height, dilation.height),
            .stride = stride.height,
            .padding = int64_t{padding.top} + padding.bottom},
           {.name = "width",
            .size = Dilate(size.width, dilation.width),
            .stride = stride.width,
            .padding = int64_t{padding.right} + padding.left}}};
}

// Returns how many positions a window has on an axis with `length` elements, padding included.
int64_t CountPositions(int64_t length, int64_t window, int64_t stride) {
  // A window that is too large by less than `stride` still counts as having one position, since C++
  // rounds towards 0. For example, (4 - 5) / 2 + 1 = 1.
  return (length - window) / stride + 1;
}

// Returns the extents of the result of a convolution or a pooling: those of the input, but with an
// element for each position of the window, and with `channels` channels. The axes of the window are
// those between the batch and the channels.
ResultExtents ConvolveExtents(const Layer& layer, const Extents& input,
                              llvm::ArrayRef<AxisWindow> window, int64_t channels) {
  Extents result = input;
  result.back() = channels;
  for (size_t i = 0; i < window.size(); ++i) {
    const auto& [name, size, stride, padding] = window[i];
    const size_t axis = i + 1;  // axis 0 is the batch
    if (input[axis] == kDynamic) {
      Fail("{}: input {}[{}] should not be dynamic.", layer.GetKindName(), name, axis);
      return std::nullopt;
    }
    if (!CheckGreater(layer, "stride", stride, 0)) return std::nullopt;
    result[axis] = CountPositions(input[axis] + padding, size, stride);
    if (!CheckGreater(layer, fmt::format("output {}", name), result[axis], 0)) return std::nullopt;
  }
  return MakeResults({result});
}

// Returns the extents of the result of a transposed convolution. There, the window moves over the
// result, and not over the input. The window has as many positions along an axis as the input has
// elements.
ResultExtents TransposeConvolveExtents(const Layer& layer, const Extents& input,
                                       llvm::ArrayRef<AxisWindow> window, int64_t channels) {
  Extents result = input;
  result.back() = channels;
  for (size_t i = 0; i < window.size(); ++i) {
    const auto& [name, size, stride, padding] = window[i];
    const size_t axis = i + 1;  // axis 0 is the batch
    const int64_t lastPosition = Multiply(input[axis] - 1, stride);
    result[axis] = lastPosition + size - padding;
    if (!CheckGreater(layer, name, result[axis], 0)) return std::nullopt;
  }
  return MakeResults({result});
}

// Returns the extents of the image that the filters move over. That is the input, but a
// TransposeConv2DVariant first inserts `deconvRate` zeros between its pixels.
Extents GetImageToConvolve(const Conv2DBase& layer, const Dimensions& input) {
  Extents image = ToExtents(input);
  if (const auto* variant = layer.As<TransposeConv2DVariant>()) {
    image[H] = Dilate(image[H], int64_t{variant->deconvRate.height} + 1);
    image[W] = Dilate(image[W], int64_t{variant->deconvRate.width} + 1);
  }
  return image;
}

uint32_t GetNumOutputChannels(const Conv2DBase& layer, const Dimensions& weight) {
  return layer.Is<DepthwiseConv2DLayer>() ? weight[C] : weight[kFilters];
}

// Checks that the input and the weights of a convolution have `rank` axes, and the bias has one.
bool CheckRanks(const Layer& layer, InputExtents inputs, uint32_t rank) {
  return CheckRank(layer, inputs[0], rank) &&
         CheckRank(layer, inputs[kWeights], rank, "weight rank") &&
         CheckRank(layer, inputs[kBias], 1, "bias rank");
}

// Checks that the extents of the input and the weights are known. Only the batch may be dynamic.
bool CheckInputAndWeightsAreKnown(const Layer& layer, const Dimensions& input,
                                  const Dimensions& weight) {
  const uint32_t lastAxis = input.GetRank() - 1;
  return CheckNotDynamicAt(layer, "input shape", input, /*first=*/1, lastAxis) &&
         CheckNotDynamic(layer, "weight shape", weight);
}

// Checks that the extent of the bias isn't dynamic. A TransposeConv2DVariant has no such check:
// there, CheckBiasSize refuses a dynamic extent, with another error.
bool CheckBiasIsKnown(const Conv2DBase& layer, const Dimensions& bias) {
  return layer.Is<TransposeConv2DVariant>() || CheckNotDynamic(layer, "bias shape", bias);
}

// Checks that the bias has a number for each output channel.
bool CheckBiasSize(const Layer& layer, uint32_t outputChannels, const Dimensions& bias) {
  return CheckEqual(layer, "output channel", outputChannels, bias[0], "bias dim");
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

// Checks that the input, the weights and the bias of a 2-D convolution fit together.
bool CheckOperands(const Conv2DBase& layer, InputExtents inputs) {
  const Dimensions &input = inputs[0], &weight = inputs[kWeights], &bias = inputs[kBias];
  return CheckRanks(layer, inputs, /*rank=*/4) &&
         CheckInputAndWeightsAreKnown(layer, input, weight) && CheckBiasIsKnown(layer, bias) &&
         CheckChannels(layer, input[C], weight) &&
         CheckBiasSize(layer, GetNumOutputChannels(layer, weight), bias);
}

// Checks that the input, the weights and the bias of a 3-D convolution fit together.
bool CheckOperands(const Conv3DLayer& layer, InputExtents inputs) {
  const Dimensions &input = inputs[0], &weight = inputs[kWeights], &bias = inputs[kBias];
  return CheckRanks(layer, inputs, /*rank=*/5) &&
         CheckInputAndWeightsAreKnown(layer, input, weight) &&
         CheckNotDynamic(layer, "bias shape", bias) &&
         CheckMultiple(layer, "input channel % weight channel", input.Back(), weight.Back()) &&
         CheckBiasSize(layer, weight[kFilters], bias);
}

// Checks that the weights are a matrix. They can have the four axes of a convolution's filters if
// the height and width are 1: <10 x 1 x 1 x 12> is the same as <10 x 12>.
bool CheckIsMatrix(const Dimensions& weight) {
  if (weight.GetRank() == 2) return true;
  return Require(weight[H] == 1, "weight dims[1] should be 1.") &&
         Require(weight[W] == 1, "weight dims[2] should be 1.");
}

// Checks that the input, the weights and the bias of a fully connected layer fit together.
bool CheckOperands(const FullyConnectedLayer& layer, InputExtents inputs) {
  const Dimensions &input = inputs[0], &weight = inputs[kWeights], &bias = inputs[kBias];
  return Require(weight.GetRank() == 2 || weight.GetRank() == 4, "weight rank should be 2 or 4.") &&
         CheckRank(layer, bias, 1, "bias rank") && CheckNotDynamic(layer, "input shape", input) &&
         CheckNotDynamic(layer, "weight shape", weight) &&
         CheckNotDynamic(layer, "bias shape", bias) && CheckIsMatrix(weight) &&
         CheckBiasSize(layer, weight[0], bias) &&
         CheckMultiple(layer, "input size % weight in-channel", CountElements(input),
                       weight.Back());
}

// Checks that all extents are known, and that both operands have the same ones except for the last
// two, which are those of their matrices.
bool CheckOperands(const BatchMatMulLayer& layer, const Dimensions& a, const Dimensions& b) {
  return Require(a.GetRank() >= 2, "input1 rank should be >=2.") &&
         Require(b.GetRank() >= 2, "input2 rank should be >=2.") &&
         CheckNotDynamic(layer, "input1 shape", a) && CheckNotDynamic(layer, "input2 shape", b) &&
         Require(a.GetRank() == b.GetRank(), "input1 rank should be equal to input2.") &&
         Require(a.extents().drop_back(2) == b.extents().drop_back(2),
                 "input2 dim except last 2 dims should be equal input1.");
}

struct MatrixSize {
  uint32_t rows, columns;
};

// Returns the size that the matrices in an operand of a BatchMatMulLayer have when they are
// multiplied. Their axes are the operand's last two. If `isTransposed` is true, the layer exchanges
// them first.
MatrixSize GetMatrixSize(const Dimensions& operand, bool isTransposed) {
  const uint32_t rank = operand.GetRank();
  const uint32_t rows = operand[rank - 2], columns = operand[rank - 1];
  return isTransposed ? MatrixSize{.rows = columns, .columns = rows}
                      : MatrixSize{.rows = rows, .columns = columns};
}

// Checks that each row of `a` is as long as a column of `b`, so that the matrices can be
// multiplied.
bool CheckCanMultiply(const BatchMatMulLayer& layer, MatrixSize a, MatrixSize b) {
  // The error names the axes of the operands, before they are transposed: W is the second last, and
  // C is the last one.
  const char* columnsOfA = layer.adj_x ? "input1 W" : "input1 C";
  const char* rowsOfB = layer.adj_y ? "input2 C" : "input2 W";
  return CheckEqual(layer, columnsOfA, a.columns, b.rows, rowsOfB);
}

}  // namespace

// Returns the extents of the result of a 2-D convolution. It has a channel for each filter, and a
// pixel for each position of the filters on the input. A TransposeConv2DLayer does the opposite:
// its filters move over the result.
ResultExtents DeriveExtents(const Conv2DBase& layer, InputExtents inputs) {
  if (!CheckOperands(layer, inputs)) return std::nullopt;
  const Dimensions &input = inputs[0], &weight = inputs[kWeights];
  const uint32_t channels = GetNumOutputChannels(layer, weight);
  const NNSize filter{.width = weight[W], .height = weight[H]};
  const auto window = GetWindow(filter, layer.stride, layer.padding, layer.dilationRate);

  if (layer.Is<TransposeConv2DLayer>()) {
    return TransposeConvolveExtents(layer, ToExtents(input), window, channels);
  }

  // The filters move over the input. Only a TransposeConv2DVariant first inserts zeros between the
  // pixels, so that the image is larger.
  const Extents image = GetImageToConvolve(layer, input);
  return ConvolveExtents(layer, image, window, channels);
}

// Returns the extents of the result of a 3-D convolution. It has a channel for each filter, and an
// element for each position of the filters on the input.
ResultExtents DeriveExtents(const Conv3DLayer& layer, InputExtents inputs) {
  if (!CheckOperands(layer, inputs)) return std::nullopt;
  constexpr uint32_t kDepth = 1, kHeight = 2, kWidth = 3;
  const Dimensions &input = inputs[0], &weight = inputs[kWeights];
  const NNSize3D filter{
      .depth = weight[kDepth], .height = weight[kHeight], .width = weight[kWidth]};
  const auto window = GetWindow(filter, layer.stride, layer.padding, layer.dilationRate);
  return ConvolveExtents(layer, ToExtents(input), window, /*channels=*/weight[kFilters]);
}

// Returns the extents of the result of a 2-D pooling. For each channel, it has a pixel for each
// position of the window on the input.
ResultExtents DeriveExtents(const Pool2DBase& layer, InputExtents inputs) {
  const Dimensions& input = inputs[0];
  if (!CheckRank(layer, input, 4)) return std::nullopt;
  const auto window = GetWindow(layer.filterShape, layer.stride, layer.padding);
  return ConvolveExtents(layer, ToExtents(input), window, /*channels=*/input.Back());
}

// Returns the extents of the result of a 3-D pooling. For each channel, it has an element for each
// position of the window on the input.
ResultExtents DeriveExtents(const Pool3DBase& layer, InputExtents inputs) {
  const Dimensions& input = inputs[0];
  if (!CheckRank(layer, input, 5)) return std::nullopt;
  const auto window = GetWindow(layer.filterShape, layer.stride, layer.padding);
  return ConvolveExtents(layer, ToExtents(input), window, /*channels=*/input.Back());
}

// Returns the extents of the result of a fully connected layer, which multiplies two matrices. The
// input can have any number of axes. Its elements are cut into pieces that are as long as a row
// of the weights. The result has a row for each piece, and a column for each row of the weights.
// For example, <2 x 3 x 4> and the weights <10 x 12> give <2 x 10>.
ResultExtents DeriveExtents(const FullyConnectedLayer& layer, InputExtents inputs) {
  if (!CheckOperands(layer, inputs)) return std::nullopt;
  const Dimensions &input = inputs[0], &weight = inputs[kWeights];
  const int64_t rows = CountElements(input) / weight.Back();
  return MakeResults({{rows, weight[0]}});
}

// Returns the extents of the result of a BatchMatMulLayer. The last two axes of each operand are
// those of a matrix. The matrices of `a` are multiplied by the corresponding ones of `b`.
ResultExtents DeriveExtents(const BatchMatMulLayer& layer, InputExtents inputs) {
  const Dimensions &a = inputs[0], &b = inputs[1];
  if (!CheckOperands(layer, a, b)) return std::nullopt;
  const MatrixSize sizeOfA = GetMatrixSize(a, /*isTransposed=*/layer.adj_x);
  const MatrixSize sizeOfB = GetMatrixSize(b, /*isTransposed=*/layer.adj_y);
  if (!CheckCanMultiply(layer, sizeOfA, sizeOfB)) return std::nullopt;

  Extents out = ToExtents(a);
  const uint32_t rank = a.GetRank();
  out[rank - 2] = sizeOfA.rows;
  out[rank - 1] = sizeOfB.columns;
  return MakeResults({out});
}

}  // namespace quiren::qir::derivation
