// Convolutions, and kFullyConnected, which is computed as one.

#include "host/kernels/Call.h"
#include "host/kernels/Elements.h"

namespace quiren::kernels {
namespace {

// Tells where the elements of a filter lie, so that Convolve can use the filters of all
// convolutions, whose dimensions have different orders.
struct FilterLayout {
  // The distances between neighbouring output channels, rows and columns of the filter, in
  // elements. Neighbouring input channels lie side by side.
  int64_t outputStride, rowStride, columnStride;
  int64_t height, width;
  int64_t inputsPerOutput;      // input channels that one output channel reads
  int64_t outputsPerGroup = 1;  // output channels that read the same input channels
};

// Returns the layout of the filter that a convolution reads.
FilterLayout GetFilterLayout(const Call& call) {
  const Shape& filter = call.inputs[kFilter]->shape;
  const int64_t outputChannels = call.result().shape[kChannel];
  if (call.op == Op::kDepthwiseConv2D) {
    // The filter's dimensions are [1, height, width, output channel].
    return {.outputStride = 1,
            .rowStride = filter[kWidth] * outputChannels,
            .columnStride = outputChannels,
            .height = filter[kHeight],
            .width = filter[kWidth],
            .inputsPerOutput = 1,
            .outputsPerGroup = outputChannels / call.input().shape[kChannel]};
  }
  // The filter's dimensions are [output channel, height, width, input channel / groups].
  return {.outputStride = filter.Count(1, 4),
          .rowStride = filter.Count(2, 4),
          .columnStride = filter[kChannel],
          .height = filter[kHeight],
          .width = filter[kWidth],
          .inputsPerOutput = filter[kChannel],
          .outputsPerGroup = outputChannels / call.attributes.groups};
}

// The height or the width of an image, and how a filter moves along it.
struct Axis {
  int64_t extent, stride, dilation, paddingBefore;
  bool isTransposed;

  // To compute row `output` of the result, each row of the filter is multiplied with a row of the
  // input. Returns which row of the input belongs to row `filterPosition` of the filter. Returns -1
  // if that row lies outside the input or, in a transposed convolution, in a gap between its rows.
  // Columns work in the same way.
  int64_t FindInput(int64_t output, int64_t filterPosition) const {
    int64_t input = output * stride - paddingBefore + filterPosition * dilation;
    if (isTransposed) {
      // A transposed convolution spreads the input: its pixels lie a stride apart in the result.
      input = output + paddingBefore - filterPosition * dilation;
      if (input < 0 || input % stride != 0) return -1;
      input /= stride;
    }
    return input >= 0 && input < extent ? input : -1;
  }
};

// Computes a convolution, one element of the result after the other. T is the type of the input and
// the result, and F that of the filter.
template <class T, class F>
void Convolve(const Call& call) {
  constexpr bool kQuantised = std::is_integral_v<T>;
  using Bias = std::conditional_t<kQuantised, int32_t, T>;
  using Sum = std::conditional_t<kQuantised, uint32_t, float>;  // unsigned, since it may overflow
  const Attributes& attributes = call.attributes;
  const Shape& in = call.input().shape;
  const Shape& out = call.result().shape;
  const Tensor& weights = *call.inputs[kFilter];
  const Elements<T> x(call.input()), y(call.result());
  const Elements<F> filter(weights);
  const FilterLayout layout = GetFilterLayout(call);
  const bool isTransposed = call.op == Op::kTransposeConv2D;
  const Axis vertical{in[kHeight], attributes.stride.height, attributes.dilation.height,
                      attributes.padding.top, isTransposed};
  const Axis horizontal{in[kWidth], attributes.stride.width, attributes.dilation.width,
                        attributes.padding.left, isTransposed};
  const float outputScale = kQuantised ? call.result().scale : 1;

  // Returns the sum for one element of the result: the bias plus the products of weights and
  // pixels. If these are quantised, the sum is in units of the input's scale times the filter's.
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
            value *= call.input().scale * scale / outputScale;
          }
          y.SetUnscaled(element++, std::clamp(value, attributes.low / outputScale,
                                              attributes.high / outputScale));
        }
      }
    }
  }
}

// Checks the operands of an operation whose filter has `outputChannels`. Returns what is wrong with
// their types, with the bias or with the filter's scales, or nullptr if all of that is right.
const char* CheckFilter(const Call& call, int32_t outputChannels) {
  const Tensor& x = call.input();
  const Tensor& filter = *call.inputs[kFilter];
  const Tensor& bias = *call.inputs[kBias];

  // An 8-bit image needs an 8-bit filter and an Int32 bias. For floats, all types are the same.
  if (x.type != call.result().type) return kWrongTypes;
  if (IsEightBit(x.type)) {
    if (!IsEightBit(filter.type) || bias.type != Type::kInt32) return kWrongTypes;
  } else if (!IsFloat(x.type) || filter.type != x.type || bias.type != x.type) {
    return kWrongTypes;
  }

  if (bias.Count() != outputChannels) return "its bias has not one value for each output channel";
  if (!filter.scales.empty() && filter.scales.size() != static_cast<size_t>(outputChannels)) {
    return "its filter has not one scale for each output channel";
  }
  return nullptr;
}

// Returns whether the filter of a convolution has the extents that the channels of the image and of
// the result require.
bool DoesFilterFitChannels(const Call& call) {
  const Shape& filter = call.inputs[kFilter]->shape;
  const int32_t inputChannels = call.input().shape[kChannel];
  const int32_t outputChannels = call.result().shape[kChannel];
  const int32_t groups = call.attributes.groups;
  if (call.op == Op::kDepthwiseConv2D) {
    // The filter's dimensions are [1, height, width, output channel].
    return filter[0] == 1 && filter[kChannel] == outputChannels &&
           outputChannels % inputChannels == 0;
  }
  // The filter's dimensions are [output channel, height, width, input channel / groups].
  return filter[0] == outputChannels && int64_t{filter[kChannel]} * groups == inputChannels &&
         outputChannels % groups == 0;
}

}  // namespace

// Returns why a convolution can't be computed on these operands, or nullptr if it can. Any height
// and width of the result are accepted: the kernel reads pixels outside the image as 0.
const char* CheckConvolution(const Call& call) {
  const Shape& x = call.input().shape;
  const Shape& filter = call.inputs[kFilter]->shape;
  const Shape& y = call.result().shape;
  if (x.rank() != 4 || filter.rank() != 4 || y.rank() != 4) return kWrongShapes;
  if (x[kBatch] != y[kBatch]) return kWrongShapes;

  const auto& [top, bottom, left, right] = call.attributes.padding;
  const Size& stride = call.attributes.stride;
  const Size& dilation = call.attributes.dilation;
  if (std::min({top, bottom, left, right}) < 0) return kWrongAttributes;
  if (std::min({stride.width, stride.height, dilation.width, dilation.height}) < 1 ||
      call.attributes.groups < 1) {
    return kWrongAttributes;
  }

  if (!DoesFilterFitChannels(call)) {
    return "its filter has not the channels of its input and output";
  }
  return CheckFilter(call, /*outputChannels=*/y[kChannel]);
}

// Computes a convolution by the function for the types of its image and its filter.
void Convolution(const Call& call) {
  const bool isFilterSigned = call.inputs[kFilter]->type == Type::kInt8;
  switch (call.input().type) {
    case Type::kFloat32:
      return Convolve<float, float>(call);
    case Type::kFloat16:
      return Convolve<Float16, Float16>(call);
    case Type::kUInt8:
      return isFilterSigned ? Convolve<uint8_t, int8_t>(call) : Convolve<uint8_t, uint8_t>(call);
    case Type::kInt8:
      return isFilterSigned ? Convolve<int8_t, int8_t>(call) : Convolve<int8_t, uint8_t>(call);
    default:
      return;  // CheckConvolution refuses all other types
  }
}

const char* CheckFullyConnected(const Call& call) {
  const Shape& filter = call.inputs[kFilter]->shape;
  const Shape& y = call.result().shape;
  if (filter.rank() != 2 || y.rank() == 0 || y[y.rank() - 1] != filter[0]) return kWrongShapes;
  const int64_t rows = y.Count(0, y.rank() - 1);
  if (call.input().Count() != rows * filter[1]) return kWrongShapes;
  return CheckFilter(call, filter[0]);
}

// Computes kFullyConnected as a convolution. The input is read as rows that are as long as the
// filter's: each becomes an image of one pixel, and its numbers become the channels of this pixel.
void FullyConnected(const Call& call) {
  Tensor x = call.input(), filter = *call.inputs[kFilter], y = call.result();
  const int32_t outputChannels = filter.shape[0], inputChannels = filter.shape[1];
  const int32_t rows = static_cast<int32_t>(y.Count() / outputChannels);
  x.shape = {rows, 1, 1, inputChannels};
  filter.shape = {outputChannels, 1, 1, inputChannels};
  y.shape = {rows, 1, 1, outputChannels};
  const Tensor* const in[] = {&x, &filter, call.inputs[kBias]};
  const Tensor* const out[] = {&y};
  const Attributes bounds{.low = call.attributes.low, .high = call.attributes.high};
  Convolution({Op::kConv2D, bounds, in, out});
}

}  // namespace quiren::kernels
