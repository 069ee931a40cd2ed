#include <algorithm>
#include <cmath>

#include "tests/api/ways/RandomOperations.h"

namespace quiren::test {
namespace {

// ---- Windows that slide over an image

// The inputs and the size of the result of an operation that slides a window over an image.
struct Window {
  std::vector<uint32_t> padding;   // a QuirenPaddingScheme, or four numbers
  std::vector<uint32_t> stride;    // its width and height
  std::vector<uint32_t> dilation;  // its width and height, or empty
  uint32_t height, width;          // of the result
};

// Returns how many elements a window covers along a dimension.
uint32_t Cover(uint32_t size, uint32_t dilation) { return (size - 1) * dilation + 1; }

// Returns how many windows there are along a dimension with QUIREN_PADDING_SAME.
uint32_t CountPaddedWindows(uint32_t extent, uint32_t stride) {
  return (extent + stride - 1) / stride;
}
// Returns how many windows there are without any padding.
uint32_t CountWindows(uint32_t extent, uint32_t covered, uint32_t stride) {
  return (extent - covered) / stride + 1;
}

// Returns one of the usual `sizes` for a window, or sometimes a larger one if the network is large.
uint32_t DrawWindowSize(Draft& draft, std::initializer_list<uint32_t> sizes) {
  const uint32_t size = draft.Choose(sizes);
  return draft.isLarge && draft.IsOneIn(8) ? draft.DrawNumber(4, 11) : size;
}

// Draws strides, dilations and paddings for a window of `height` and `width`.
Window DrawWindow(Draft& draft, const Extents& dims, uint32_t height, uint32_t width,
                  bool canDilate) {
  // Width and height most often have the same stride and dilation.
  Window window;
  const uint32_t strideW = draft.IsOneIn(2) ? 1 : draft.DrawNumber(1, 3);
  const uint32_t strideH = draft.IsOneIn(4) ? draft.DrawNumber(1, 3) : strideW;
  window.stride = {draft.AddInt(strideW), draft.AddInt(strideH)};
  uint32_t dilationW = 1, dilationH = 1;
  if (canDilate && draft.IsOneIn(5)) {
    dilationW = draft.DrawNumber(1, 3);
    dilationH = draft.IsOneIn(2) ? draft.DrawNumber(1, 3) : dilationW;
    if (draft.isLarge && draft.IsOneIn(3)) dilationW = dilationH = draft.DrawNumber(4, 18);
    window.dilation = {draft.AddInt(dilationW), draft.AddInt(dilationH)};
  }

  const uint32_t coveredW = Cover(width, dilationW), coveredH = Cover(height, dilationH);
  const bool fits = coveredW <= dims[kWidth] && coveredH <= dims[kHeight];
  // Behind a PAD, networks don't pad the image again, so that the compiler can merge the two.
  const bool isPadded = draft.GetLastOperation() == QUIREN_PAD;
  if (!fits || (!isPadded && draft.IsOneIn(2))) {
    window.padding = {draft.AddInt(QUIREN_PADDING_SAME)};
    window.width = CountPaddedWindows(dims[kWidth], strideW);
    window.height = CountPaddedWindows(dims[kHeight], strideH);
    return window;
  }

  Extents padded = dims;
  if (isPadded || draft.IsOneIn(2)) {
    window.padding = {draft.AddInt(QUIREN_PADDING_VALID)};
  } else {
    // The paddings at the left, right, top and bottom. They are smaller than the window, so that
    // none of the windows lies outside of the image.
    for (const uint32_t axis : {kWidth, kWidth, kHeight, kHeight}) {
      const uint32_t size = axis == kWidth ? width : height;
      const uint32_t padding = draft.DrawNumber(0, std::min(size, draft.isLarge ? 6u : 3u) - 1);
      window.padding.push_back(draft.AddInt(padding));
      padded[axis] += padding;
    }
  }
  window.width = CountWindows(padded[kWidth], coveredW, strideW);
  window.height = CountWindows(padded[kHeight], coveredH, strideH);
  return window;
}

void AddPool(Draft& draft, uint32_t x) {
  const Extents dims = draft[x].dims;
  const uint32_t height = draft.DrawNumber(1, std::min(dims[kHeight], 4u));
  const uint32_t width = draft.DrawNumber(1, std::min(dims[kWidth], 4u));
  const Window window = DrawWindow(draft, dims, height, width, /*canDilate=*/false);
  const std::vector<uint32_t> size = {draft.AddInt(width), draft.AddInt(height)};
  // An L2 pool turns negative numbers into positive ones.
  Range range = draft[x].GetRange();
  range = {std::min(range.low, 0.0f), std::max(range.high, range.GetLargest())};
  const uint32_t fuseCode = draft.AddFuseCode(range);
  draft.Add(
      Join({{x},
            window.padding,
            window.stride,
            size,
            {fuseCode},
            DrawNchw(draft, /*isRequired=*/false)}),
      {draft.Computed(x, {dims[kBatch], window.height, window.width, dims[kChannels]}, range)});
}

// ---- Convolutions

// The inputs of an operation that adds up weighted numbers, and the range of its results.
struct Weights {
  uint32_t filter, bias;
  Range range;
};

// Adds a filter of 8-bit integers that has a scale for each of its channels, along dimension
// `axis`. The weights lie between -limit and limit.
uint32_t AddFilterWithChannelScales(Draft& draft, const Extents& dims, uint32_t axis, float limit) {
  DraftOperand filter = {
      {.type = QUIREN_TENSOR_QUANT8_SYMM_PER_CHANNEL, .dims = dims, .channelDim = axis}};
  constexpr int32_t kLargest = 127;
  for (uint32_t i = 0; i < dims[axis]; ++i) {
    filter.channelScales.push_back(limit / draft.DrawNumber(kLargest, 4 * kLargest));
  }
  for (size_t i = Draft::CountDrawnElements(filter); i > 0; --i) {
    filter.value.push_back(draft.DrawNumber(-kLargest, kLargest));
  }
  Draft::RepeatValue(filter);
  return draft.AddOperand(std::move(filter));
}

// The largest number of weights in a filter, also in a large network.
constexpr size_t kMaxWeights = 2'000'000;

// Returns the number of channels for a result. Each of them needs `weights` weights in the filter.
uint32_t DrawFilteredChannels(Draft& draft, size_t weights) {
  const size_t most = std::max<size_t>(kMaxWeights / weights, 1);
  return std::min<size_t>(draft.DrawChannels(), most);
}

// Adds a bias of numbers from -1 to 1.
uint32_t AddBias(Draft& draft, uint32_t x, uint32_t filterOperand, uint32_t channels) {
  if (draft[x].scale == 0) {
    return draft.AddConstant(Draft::Exact(draft[x].type, {channels}, {-1, 1}));
  }
  // The bias of a quantised operation has 32-bit integers. Their scale is that of `x` times that of
  // the filter. It isn't given if the filter has a scale for each channel.
  const DraftOperand& filter = draft[filterOperand];
  DraftOperand bias = {{.type = QUIREN_TENSOR_INT32, .dims = {channels}}};
  std::vector<float> integers;
  for (uint32_t i = 0; i < channels; ++i) {
    const float scale = filter.channelScales.empty() ? filter.scale : filter.channelScales[i];
    integers.push_back(draft.DrawNumber(-64, 64) / 64.0f / (draft[x].scale * scale));
  }
  bias.value = Encode(bias, integers);
  bias.scale = draft[x].scale * filter.scale;
  return draft.AddOperand(std::move(bias));
}

// Adds a filter and a bias for `x`. Dimension `axis` of the filter belongs to the channels of the
// result.
Weights AddWeights(Draft& draft, uint32_t x, const Extents& dims, uint32_t axis,
                   bool mustBeConstant = false) {
  // Choose weights with which the results rarely lie outside of -range to range.
  const float range = draft.Choose({1.0f, 2.0f, 4.0f});
  const int32_t type = draft[x].type;
  const float taps = static_cast<float>(CountElements({type, dims})) / dims[axis];
  const float largest = std::max(draft[x].GetLargest(), 1.0f / 8);
  const float limit = std::min(range / largest / std::sqrt(taps), 8.0f);

  Weights weights;
  const bool is8Bit = TypeSet(type) & k8Bit;
  if (is8Bit && draft.IsOneIn(5)) {
    weights.filter = AddFilterWithChannelScales(draft, dims, axis, limit);
  } else {
    const int32_t filterType = is8Bit && draft.IsOneIn(5) ? QUIREN_TENSOR_QUANT8_SYMM : type;
    const DraftOperand filter = Draft::Exact(filterType, dims, {-limit, limit});
    const bool isConstant = mustBeConstant || !draft.IsOneIn(12);
    weights.filter = isConstant ? draft.AddConstant(filter) : draft.AddInput(filter);
  }
  weights.bias = AddBias(draft, x, weights.filter, dims[axis]);
  weights.range = {-range - 1, range + 1};
  return weights;
}

void AddConvolution(Draft& draft, uint32_t x) {
  const Extents dims = draft[x].dims;
  const uint32_t height = DrawWindowSize(draft, {1, 1, 2, 3, 3, 5}),
                 width = draft.Choose({height, height, 3u});
  const uint32_t channels = DrawFilteredChannels(draft, height * width * dims[kChannels]);
  const Weights weights =
      AddWeights(draft, x, {channels, height, width, dims[kChannels]}, /*axis=*/0);
  const Window window = DrawWindow(draft, dims, height, width, /*canDilate=*/true);
  Range range = weights.range;
  const uint32_t fuseCode = draft.AddFuseCode(range);
  draft.Add(Join({{x, weights.filter, weights.bias},
                  window.padding,
                  window.stride,
                  {fuseCode},
                  DrawNchw(draft, /*isRequired=*/!window.dilation.empty()),
                  window.dilation}),
            {draft.Computed(x, {dims[kBatch], window.height, window.width, channels}, range)});
}

void AddDepthwiseConvolution(Draft& draft, uint32_t x) {
  const Extents dims = draft[x].dims;
  const uint32_t height = DrawWindowSize(draft, {1, 2, 3, 3, 5}),
                 width = draft.Choose({height, height, 3u});
  const uint32_t multiplier = draft.Choose({1, 1, 1, 2, 3});
  const uint32_t channels = multiplier * dims[kChannels];
  const Weights weights = AddWeights(draft, x, {1, height, width, channels}, kChannels);
  const Window window = DrawWindow(draft, dims, height, width, /*canDilate=*/true);
  Range range = weights.range;
  const uint32_t multiplierInput = draft.AddInt(multiplier), fuseCode = draft.AddFuseCode(range);
  draft.Add(Join({{x, weights.filter, weights.bias},
                  window.padding,
                  window.stride,
                  {multiplierInput, fuseCode},
                  DrawNchw(draft, /*isRequired=*/!window.dilation.empty()),
                  window.dilation}),
            {draft.Computed(x, {dims[kBatch], window.height, window.width, channels}, range)});
}

void AddGroupedConvolution(Draft& draft, uint32_t x) {
  const Extents dims = draft[x].dims;
  const uint32_t groups = draft.Choose({2, 3, 4, 8});
  if (dims[kChannels] % groups != 0) return;
  const uint32_t size = draft.Choose({1, 2, 3});
  const uint32_t channels = groups * draft.DrawNumber(1, draft.isLarge ? 100 : 6);
  const Extents filterDims = {channels, size, size, dims[kChannels] / groups};
  if (CountElements({draft[x].type, filterDims}) > kMaxWeights) return;
  const Weights weights = AddWeights(draft, x, filterDims, /*axis=*/0);
  const Window window = DrawWindow(draft, dims, size, size, /*canDilate=*/false);
  Range range = weights.range;
  const uint32_t groupsInput = draft.AddInt(groups), fuseCode = draft.AddFuseCode(range);
  draft.Add(Join({{x, weights.filter, weights.bias},
                  window.padding,
                  window.stride,
                  {groupsInput, fuseCode},
                  DrawNchw(draft, /*isRequired=*/true)}),
            {draft.Computed(x, {dims[kBatch], window.height, window.width, channels}, range)});
}

void AddFullyConnected(Draft& draft, uint32_t x) {
  const Extents dims = draft[x].dims;
  // The result has a row for each image of a batch, or sometimes for each element before the
  // channels.
  const size_t count = CountElements(draft[x]);
  const uint32_t rows = draft.IsOneIn(4) ? count / dims.back() : dims[0];
  const uint32_t channels = draft.DrawChannels();
  const size_t maxWeights = draft.isLarge ? kMaxWeights : 20'000;
  if (channels * count / rows > maxWeights) return;
  const Weights weights =
      AddWeights(draft, x, {channels, static_cast<uint32_t>(count / rows)}, /*axis=*/0);
  Range range = weights.range;
  const uint32_t fuseCode = draft.AddFuseCode(range);
  draft.Add({x, weights.filter, weights.bias, fuseCode},
            {draft.Computed(x, {rows, channels}, range)});
}

void AddTransposedConvolution(Draft& draft, uint32_t x) {
  const Extents dims = draft[x].dims;
  const uint32_t stride = draft.DrawNumber(1, draft.isLarge ? 4 : 3);
  const uint32_t size = draft.DrawNumber(stride, draft.isLarge ? 9 : 4);
  const uint32_t channels = DrawFilteredChannels(draft, size * size * dims[kChannels]);
  const Weights weights = AddWeights(draft, x, {channels, size, size, dims[kChannels]}, /*axis=*/0,
                                     /*mustBeConstant=*/true);
  std::vector<uint32_t> inputs = {x, weights.filter, weights.bias};
  // Several sizes of the result are possible, since a convolution with this stride rounds them.
  Extents result = {dims[kBatch], 0, 0, channels};
  const uint32_t rest = draft.DrawNumber(0, stride - 1);
  if (draft.IsOneIn(2)) {
    const bool isSame = draft.IsOneIn(2);
    for (const uint32_t axis : {kHeight, kWidth}) {
      result[axis] = isSame ? dims[axis] * stride - rest : (dims[axis] - 1) * stride + size + rest;
    }
    inputs.push_back(draft.AddInts({result.begin(), result.end()}));
    inputs.push_back(draft.AddInt(isSame ? QUIREN_PADDING_SAME : QUIREN_PADDING_VALID));
  } else {
    // The paddings at the left, right, top and bottom are cut off from the result.
    for (const uint32_t axis : {kWidth, kHeight}) {
      int32_t extent = (dims[axis] - 1) * stride + size;
      for (int side = 0; side < 2; ++side) {
        const int32_t padding = draft.DrawNumber(0, std::min<int32_t>(size - 1, 1));
        inputs.push_back(draft.AddInt(padding));
        extent -= padding;
      }
      if (extent < 1) return;
      result[axis] = extent + rest;
    }
  }
  for (int i = 0; i < 2; ++i) inputs.push_back(draft.AddInt(stride));
  Range range = weights.range;
  inputs.push_back(draft.AddFuseCode(range));
  inputs.push_back(draft.AddFlag(false));
  draft.Add(inputs, {draft.Computed(x, result, range)});
}

// ---- Operations on volumes

// The inputs and the dimensions of the result of an operation that slides a window over a volume.
struct Window3D {
  uint32_t scheme;                               // a QuirenPaddingScheme
  std::vector<uint32_t> size, stride, dilation;  // of the height, the depth and the width
  Extents filter;                                // depth, height and width of the window
  Extents result;
};

Window3D DrawWindow3D(Draft& draft, const Extents& dims, bool isConvolution) {
  enum { kDepth = 1, kVolumeHeight, kVolumeWidth };
  Window3D window;
  window.filter = {0, 0, 0};
  window.result = dims;
  const bool isSame = draft.IsOneIn(2);
  window.scheme = draft.AddInt(isSame ? QUIREN_PADDING_SAME : QUIREN_PADDING_VALID);
  for (const uint32_t axis : {kVolumeHeight, kDepth, kVolumeWidth}) {
    // No accelerator pads the depth for a convolution, or has a stride along it.
    const uint32_t maxSize = isConvolution && isSame && axis == kDepth ? 1 : 3;
    const uint32_t size = draft.DrawNumber(1, std::min(dims[axis], maxSize));
    const uint32_t maxStride = draft.isLarge ? 2 : std::min(size, 2u);
    const uint32_t stride = axis != kDepth ? draft.DrawNumber(1, maxStride) : 1;
    const bool isDilated = isConvolution && draft.IsOneIn(40) && Cover(size, 2) <= dims[axis];
    const uint32_t dilation = isDilated ? 2 : 1;
    window.size.push_back(draft.AddInt(size));
    window.stride.push_back(draft.AddInt(stride));
    window.dilation.push_back(draft.AddInt(dilation));
    window.filter[axis - kDepth] = size;
    window.result[axis] = isSame ? CountPaddedWindows(dims[axis], stride)
                                 : CountWindows(dims[axis], Cover(size, dilation), stride);
  }
  return window;
}

void AddConvolution3D(Draft& draft, uint32_t x) {
  const Extents dims = draft[x].dims;
  if (dims[kBatch] != 1) return;  // no accelerator takes several volumes
  const uint32_t channels = draft.DrawNumber(1, draft.isLarge ? 256 : 16);
  Window3D window = DrawWindow3D(draft, dims, /*isConvolution=*/true);
  const Extents filterDims = {channels, window.filter[0], window.filter[1], window.filter[2],
                              dims.back()};
  if (CountElements({draft[x].type, filterDims}) > kMaxWeights) return;
  const Weights weights = AddWeights(draft, x, filterDims, /*axis=*/0, /*mustBeConstant=*/true);
  window.result.back() = channels;
  Range range = weights.range;
  const uint32_t fuseCode = draft.AddFuseCode(range);
  draft.Add(Join({{x, weights.filter, weights.bias, window.scheme},
                  window.stride,
                  {fuseCode},
                  window.dilation}),
            {draft.Computed(x, window.result, range)});
}

void AddPool3D(Draft& draft, uint32_t x) {
  const Window3D window = DrawWindow3D(draft, draft[x].dims, /*isConvolution=*/false);
  Range range = draft[x].GetRange();
  const uint32_t fuseCode = draft.AddFuseCode(range);
  draft.Add(Join({{x, window.scheme}, window.stride, window.size, {fuseCode}}),
            {draft.Computed(x, window.result, range)});
}

// Adds a QUANTIZED_16BIT_LSTM. Its operands need certain scales, so it reads new inputs with the
// dimensions of `x`.
void AddLstm(Draft& draft, uint32_t x) {
  const uint32_t batch = draft[x].dims[0], inputSize = draft[x].dims[1];
  const uint32_t size = draft.DrawChannels();
  if (size_t{size} * std::max(size, inputSize) > kMaxWeights) return;
  const DraftOperand output = {{.type = QUIREN_TENSOR_QUANT8_ASYMM,
                                .dims = {batch, size},
                                .scale = 1.0f / 128,
                                .zeroPoint = 128}};
  const DraftOperand cellState = {
      {.type = QUIREN_TENSOR_QUANT16_SYMM, .dims = {batch, size}, .scale = 1.0f / 2048}};
  DraftOperand input = output;
  input.dims = {batch, inputSize};
  std::vector<uint32_t> inputs = {draft.AddInput(input)};

  // Add weights or biases for the four gates.
  const auto addForGates = [&](DraftOperand operand) {
    for (int gate = 0; gate < 4; ++gate) {
      std::vector<float> numbers(Draft::CountDrawnElements(operand));
      for (float& number : numbers) number = draft.DrawNumber(-64, 64) / 128.0f;
      operand.value = Encode(operand, numbers);
      Draft::RepeatValue(operand);
      inputs.push_back(draft.AddOperand(operand));
    }
  };
  constexpr float kWeightScale = 0.005f;
  for (const uint32_t columns : {inputSize, size}) {
    addForGates({{.type = QUIREN_TENSOR_QUANT8_ASYMM,
                  .dims = {size, columns},
                  .scale = kWeightScale,
                  .zeroPoint = 120}});
  }
  addForGates({{.type = QUIREN_TENSOR_INT32, .dims = {size}, .scale = kWeightScale * input.scale}});

  // The cell state and the output of the previous step.
  inputs.push_back(draft.AddInput(cellState));
  inputs.push_back(draft.AddInput(output));
  draft.Add(inputs, {cellState, output});
}

// The first operand of operations on volumes.
constexpr Needs kVolume = {.volumeTypes = kNumbers, .minRank = 5};

constexpr RandomOperation kOperations[] = {
    {QUIREN_CONV_2D, kImage, AddConvolution},
    {QUIREN_DEPTHWISE_CONV_2D, kImage, AddDepthwiseConvolution},
    {QUIREN_GROUPED_CONV_2D, kImage, AddGroupedConvolution},
    {QUIREN_TRANSPOSE_CONV_2D, kImage, AddTransposedConvolution},
    {Operation::kExtension, kVolume, AddConvolution3D, "VYKEXT_CONV_3D"},
    {QUIREN_FULLY_CONNECTED, kUpTo4Dims, AddFullyConnected},
    {QUIREN_QUANTIZED_16BIT_LSTM, {.types = kUInt8, .minRank = 2, .maxRank = 2}, AddLstm},

    {QUIREN_AVERAGE_POOL_2D, kImage, AddPool},
    {QUIREN_L2_POOL_2D, kImage, AddPool},
    {QUIREN_MAX_POOL_2D, kImage, AddPool},
    {Operation::kExtension, kVolume, AddPool3D, "VYKEXT_AVERAGE_POOL_3D"},
    {Operation::kExtension, kVolume, AddPool3D, "VYKEXT_MAX_POOL_3D"},
};

}  // namespace

std::span<const RandomOperation> GetRandomConvolutions() { return kOperations; }

}  // namespace quiren::test
