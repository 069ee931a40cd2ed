// Convolutions, and kFullyConnected, which is computed as one.

#include "host/kernels/Call.h"
#include "host/kernels/Elements.h"

namespace quiren::kernels {
namespace {

// Where the elements of a filter lie, whatever the order of its dimensions.
struct FilterLayout {
  // The distances between neighbouring output channels, rows and columns. Input channels lie side
  // by side.
  int64_t outputStride, rowStride, columnStride;
  int64_t height, width;
  int64_t inputsPerOutput;      // input channels that one output channel reads
  int64_t outputsPerGroup = 1;  // output channels that read the same input channels
};

FilterLayout GetFilterLayout(const Call& call) {
  const Shape& filter = call.inputs[kFilter]->shape;
  const int64_t outputs = call.y().shape[kChannel];
  if (call.op == Op::kDepthwiseConv2D) {
    // [1, height, width, output channel]
    return {.outputStride = 1,
            .rowStride = filter[kWidth] * outputs,
            .columnStride = outputs,
            .height = filter[kHeight],
            .width = filter[kWidth],
            .inputsPerOutput = 1,
            .outputsPerGroup = outputs / call.x().shape[kChannel]};
  }
  // [output channel, height, width, input channel / groups]
  return {.outputStride = filter.Count(1, 4),
          .rowStride = filter.Count(2, 4),
          .columnStride = filter[kChannel],
          .height = filter[kHeight],
          .width = filter[kWidth],
          .inputsPerOutput = filter[kChannel],
          .outputsPerGroup = outputs / call.attributes.groups};
}

// The height or the width of an image, and how a filter moves along it.
struct Axis {
  int64_t extent, stride, dilation, paddingBefore;
  bool isTransposed;

  // Returns the position in the input that row or column `filterPosition` of the filter is
  // multiplied with to compute position `output` of the result, or -1 if it meets no pixel.
  int64_t FindInput(int64_t output, int64_t filterPosition) const {
    int64_t input = output * stride - paddingBefore + filterPosition * dilation;
    if (isTransposed) {
      // Neighbouring pixels of the input lie a stride apart in the result.
      input = output + paddingBefore - filterPosition * dilation;
      if (input < 0 || input % stride != 0) return -1;
      input /= stride;
    }
    return input >= 0 && input < extent ? input : -1;
  }
};

// Computes a convolution, one element of the result after the other.
template <class T, class F>
void Convolve(const Call& call, Elements<T> x, Elements<F> filter, Elements<T> y) {
  constexpr bool kQuantised = std::is_integral_v<T>;
  using Bias = std::conditional_t<kQuantised, int32_t, T>;
  using Sum = std::conditional_t<kQuantised, uint32_t, float>;  // unsigned, since it may overflow
  const Attributes& attributes = call.attributes;
  const Shape& in = call.x().shape;
  const Shape& out = call.y().shape;
  const Tensor& weights = *call.inputs[kFilter];
  const FilterLayout layout = GetFilterLayout(call);
  const bool isTransposed = call.op == Op::kTransposeConv2D;
  const Axis vertical{in[kHeight], attributes.stride.height, attributes.dilation.height,
                      attributes.padding.top, isTransposed};
  const Axis horizontal{in[kWidth], attributes.stride.width, attributes.dilation.width,
                        attributes.padding.left, isTransposed};
  const float outputScale = kQuantised ? call.y().scale : 1;

  // Returns one element of the result: the bias plus the products of all pixels that it depends on.
  // If they are quantised, the sum is in units of the input's scale times the filter's.
  const auto getSum = [&](int64_t batch, int64_t row, int64_t column, int64_t channel) {
    auto total = static_cast<Sum>(call.inputs[kBias]->As<Bias>()[channel]);
    const int64_t firstInput = channel / layout.outputsPerGroup * layout.inputsPerOutput;
    for (int64_t i = 0; i < layout.height; ++i) {
      const int64_t inputRow = vertical.FindInput(row, i);
      if (inputRow < 0) continue;
      for (int64_t j = 0; j < layout.width; ++j) {
        const int64_t inputColumn = horizontal.FindInput(column, j);
        if (inputColumn < 0) continue;
        const int64_t pixel =
            ((batch * in[kHeight] + inputRow) * in[kWidth] + inputColumn) * in[kChannel] +
            firstInput;
        const int64_t weight =
            channel * layout.outputStride + i * layout.rowStride + j * layout.columnStride;
        for (int64_t k = 0; k < layout.inputsPerOutput; ++k) {
          total += static_cast<Sum>(x.GetUnscaled(pixel + k) * filter.GetUnscaled(weight + k));
        }
      }
    }
    return static_cast<float>(static_cast<std::conditional_t<kQuantised, int32_t, float>>(total));
  };

  int64_t element = 0;
  for (int64_t batch = 0; batch < out[kBatch]; ++batch) {
    for (int64_t row = 0; row < out[kHeight]; ++row) {
      for (int64_t column = 0; column < out[kWidth]; ++column) {
        for (int64_t channel = 0; channel < out[kChannel]; ++channel) {
          float value = getSum(batch, row, column, channel);
          if (kQuantised) {
            const float scale = weights.scales.empty() ? weights.scale : weights.scales[channel];
            value *= call.x().scale * scale / outputScale;
          }
          y.SetUnscaled(element++, std::clamp(value, attributes.low / outputScale,
                                              attributes.high / outputScale));
        }
      }
    }
  }
}

// Returns what is wrong with the types, the bias and the scales of an operation with a filter that
// has so many output channels, or nullptr.
const char* CheckFilter(const Call& call, int32_t outputs) {
  const Tensor& x = call.x();
  const Tensor& filter = *call.inputs[kFilter];
  const Tensor& bias = *call.inputs[kBias];
  if (x.type != call.y().type) return kWrongTypes;
  if (IsEightBit(x.type)) {
    if (!IsEightBit(filter.type) || bias.type != Type::kInt32) return kWrongTypes;
  } else if (!IsFloat(x.type) || filter.type != x.type || bias.type != x.type) {
    return kWrongTypes;
  }
  if (bias.Count() != outputs) return "its bias has not one value for each output channel";
  if (!filter.scales.empty() && filter.scales.size() != static_cast<size_t>(outputs)) {
    return "its filter has not one scale for each output channel";
  }
  return nullptr;
}

}  // namespace

const char* CheckConvolution(const Call& call) {
  const Shape& x = call.x().shape;
  const Shape& filter = call.inputs[kFilter]->shape;
  const Shape& y = call.y().shape;
  const Padding& padding = call.attributes.padding;
  const Size& stride = call.attributes.stride;
  const Size& dilation = call.attributes.dilation;
  const int32_t groups = call.attributes.groups;
  if (x.rank() != 4 || filter.rank() != 4 || y.rank() != 4 || x[kBatch] != y[kBatch])
    return kWrongShapes;
  if (std::min({padding.top, padding.bottom, padding.left, padding.right}) < 0 ||
      std::min({stride.width, stride.height, dilation.width, dilation.height, groups}) < 1) {
    return kWrongAttributes;
  }
  const bool hasFittingChannels =
      call.op == Op::kDepthwiseConv2D
          ? filter[0] == 1 && filter[kChannel] == y[kChannel] && y[kChannel] % x[kChannel] == 0
          : filter[0] == y[kChannel] && int64_t{filter[kChannel]} * groups == x[kChannel] &&
                y[kChannel] % groups == 0;
  if (!hasFittingChannels) return "its filter has not the channels of its input and output";
  return CheckFilter(call, y[kChannel]);
}

void Convolution(const Call& call) {
  WithElements<float, Float16, uint8_t, int8_t>(call.x(), [&]<class T>(Elements<T> x) {
    const Elements<T> y(call.y());
    if constexpr (std::is_integral_v<T>) {
      WithElements<uint8_t, int8_t>(*call.inputs[kFilter],
                                    [&](auto filter) { Convolve(call, x, filter, y); });
    } else {
      Convolve(call, x, Elements<T>(*call.inputs[kFilter]), y);
    }
  });
}

const char* CheckFullyConnected(const Call& call) {
  const Shape& filter = call.inputs[kFilter]->shape;
  const Shape& y = call.y().shape;
  if (filter.rank() != 2 || y.rank() == 0 || y[y.rank() - 1] != filter[0]) return kWrongShapes;
  const int64_t rows = y.Count(0, y.rank() - 1);
  if (call.x().Count() != rows * filter[1]) return kWrongShapes;
  return CheckFilter(call, filter[0]);
}

// Computes the operation as a convolution of images that have one pixel.
void FullyConnected(const Call& call) {
  Tensor x = call.x(), filter = *call.inputs[kFilter], y = call.y();
  const int32_t inputs = filter.shape[1], outputs = filter.shape[0];
  const int32_t rows = static_cast<int32_t>(y.Count() / outputs);
  x.shape = {rows, 1, 1, inputs};
  filter.shape = {outputs, 1, 1, inputs};
  y.shape = {rows, 1, 1, outputs};
  const Tensor* const in[] = {&x, &filter, call.inputs[kBias]};
  const Tensor* const out[] = {&y};
  const Attributes bounds{.low = call.attributes.low, .high = call.attributes.high};
  Convolution({Op::kConv2D, bounds, in, out});
}

}  // namespace quiren::kernels
