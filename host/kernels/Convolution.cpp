#include "host/kernels/Call.h"
#include "host/kernels/Elements.h"

namespace quiren::kernels {
namespace {

// How far apart the filter's elements lie along each of its meanings.
struct FilterLayout {
  int64_t output, row, column;  // input channels are neighbours
  int64_t height, width;
  int64_t inputs;        // channels that one output channel reads
  int64_t perGroup = 1;  // output channels that read the same ones
};

FilterLayout LayoutOf(const Call& call) {
  const Shape& filter = call.inputs[1]->shape;
  const int64_t outputs = call.y().shape[3];
  if (call.op == Op::kDepthwiseConv2D) {
    return {1, filter[2] * outputs, outputs, filter[1], filter[2], 1, outputs / call.x().shape[3]};
  }
  return {filter.Count(1, 4),
          filter.Count(2, 4),
          filter[3],
          filter[1],
          filter[2],
          filter[3],
          outputs / call.attributes.groups};
}

// One axis of an image: which input position the filter's element k meets for output position o, or
// -1 for none.
struct Axis {
  int64_t extent, stride, dilation, before;
  bool transposed;

  int64_t Source(int64_t o, int64_t k) const {
    int64_t i = o * stride - before + k * dilation;
    if (transposed) {
      i = o + before - k * dilation;
      if (i < 0 || i % stride != 0) return -1;
      i /= stride;
    }
    return i >= 0 && i < extent ? i : -1;
  }
};

template <class T, class F>
void Convolve(const Call& call, Elements<T> x, Elements<F> filter, Elements<T> y) {
  constexpr bool kQuantised = std::is_integral_v<T>;
  using Bias = std::conditional_t<kQuantised, int32_t, T>;
  using Sum = std::conditional_t<kQuantised, uint32_t, float>;  // Unsigned: may wrap around.
  const Attributes& attributes = call.attributes;
  const Shape& in = call.x().shape;
  const Shape& out = call.y().shape;
  const Tensor& weights = *call.inputs[1];
  const FilterLayout layout = LayoutOf(call);
  const bool transposed = call.op == Op::kTransposeConv2D;
  const Axis vertical{in[1], attributes.stride.height, attributes.dilation.height,
                      attributes.padding.top, transposed};
  const Axis horizontal{in[2], attributes.stride.width, attributes.dilation.width,
                        attributes.padding.left, transposed};
  const float unit = kQuantised ? call.y().scale : 1;

  // The sum over everything that one element of the output sees.
  const auto sum = [&](int64_t batch, int64_t row, int64_t column, int64_t channel) {
    auto total = static_cast<Sum>(call.inputs[2]->As<Bias>()[channel]);
    const int64_t firstInput = channel / layout.perGroup * layout.inputs;
    for (int64_t i = 0; i < layout.height; ++i) {
      const int64_t sourceRow = vertical.Source(row, i);
      if (sourceRow < 0) continue;
      for (int64_t j = 0; j < layout.width; ++j) {
        const int64_t sourceColumn = horizontal.Source(column, j);
        if (sourceColumn < 0) continue;
        const int64_t pixel =
            ((batch * in[1] + sourceRow) * in[2] + sourceColumn) * in[3] + firstInput;
        const int64_t tap = channel * layout.output + i * layout.row + j * layout.column;
        for (int64_t k = 0; k < layout.inputs; ++k) {
          total += static_cast<Sum>(x.Raw(pixel + k) * filter.Raw(tap + k));
        }
      }
    }
    return static_cast<float>(static_cast<std::conditional_t<kQuantised, int32_t, float>>(total));
  };

  int64_t element = 0;
  for (int64_t batch = 0; batch < out[0]; ++batch) {
    for (int64_t row = 0; row < out[1]; ++row) {
      for (int64_t column = 0; column < out[2]; ++column) {
        for (int64_t channel = 0; channel < out[3]; ++channel) {
          float value = sum(batch, row, column, channel);
          if (kQuantised) {
            const float scale = weights.scales.empty() ? weights.scale : weights.scales[channel];
            value *= call.x().scale * scale / unit;
          }
          y.SetScaled(element++, std::clamp(value, attributes.low / unit, attributes.high / unit));
        }
      }
    }
  }
}

const char* CheckFilter(const Call& call, int32_t outputs) {
  const Tensor& x = call.x();
  const Tensor& filter = *call.inputs[1];
  const Tensor& bias = *call.inputs[2];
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
  const Shape& filter = call.inputs[1]->shape;
  const Shape& y = call.y().shape;
  const Padding& padding = call.attributes.padding;
  const Size& stride = call.attributes.stride;
  const Size& dilation = call.attributes.dilation;
  const int32_t groups = call.attributes.groups;
  if (x.rank() != 4 || filter.rank() != 4 || y.rank() != 4 || x[0] != y[0]) return kWrongShapes;
  if (std::min({padding.top, padding.bottom, padding.left, padding.right}) < 0 ||
      std::min({stride.width, stride.height, dilation.width, dilation.height, groups}) < 1) {
    return kWrongAttributes;
  }
  const bool fits =
      call.op == Op::kDepthwiseConv2D
          ? filter[0] == 1 && filter[3] == y[3] && y[3] % x[3] == 0
          : filter[0] == y[3] && int64_t{filter[3]} * groups == x[3] && y[3] % groups == 0;
  if (!fits) return "its filter has not the channels of its input and output";
  return CheckFilter(call, y[3]);
}

void Convolution(const Call& call) {
  WithElements<float, Float16, uint8_t, int8_t>(call.x(), [&]<class T>(Elements<T> x) {
    const Elements<T> y(call.y());
    if constexpr (std::is_integral_v<T>) {
      WithElements<uint8_t, int8_t>(*call.inputs[1],
                                    [&](auto filter) { Convolve(call, x, filter, y); });
    } else {
      Convolve(call, x, Elements<T>(*call.inputs[1]), y);
    }
  });
}

const char* CheckFullyConnected(const Call& call) {
  const Shape& filter = call.inputs[1]->shape;
  const Shape& y = call.y().shape;
  if (filter.rank() != 2 || y.rank() == 0 || y[y.rank() - 1] != filter[0]) return kWrongShapes;
  const int64_t rows = y.Count(0, y.rank() - 1);
  if (call.x().Count() != rows * filter[1]) return kWrongShapes;
  return CheckFilter(call, filter[0]);
}

// A convolution of images that are one pixel large.
void FullyConnected(const Call& call) {
  Tensor x = call.x(), filter = *call.inputs[1], y = call.y();
  const int32_t inputs = filter.shape[1], outputs = filter.shape[0];
  const int32_t rows = static_cast<int32_t>(y.Count() / outputs);
  x.shape = {rows, 1, 1, inputs};
  filter.shape = {outputs, 1, 1, inputs};
  y.shape = {rows, 1, 1, outputs};
  const Tensor* const in[] = {&x, &filter, call.inputs[2]};
  const Tensor* const out[] = {&y};
  const Attributes bounds{.low = call.attributes.low, .high = call.attributes.high};
  Convolution({Op::kConv2D, bounds, in, out});
}

}  // namespace quiren::kernels
