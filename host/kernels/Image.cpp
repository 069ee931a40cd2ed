// Operations on images that have no filter.

#include "host/kernels/Call.h"
#include "host/kernels/Elements.h"

namespace quiren::kernels {
namespace {

// The part of a window that lies inside the image.
struct Span {
  int64_t begin, end;
};

Span Clip(int64_t begin, int64_t length, int64_t extent) {
  return {std::max<int64_t>(begin, 0), std::min(begin + length, extent)};
}

// Two neighbours and how far the point between them is from the first.
struct Between {
  int64_t first, second;
  float fraction;
};

Between Locate(int64_t target, float ratio, int64_t extent) {
  const float source = static_cast<float>(target) * ratio;
  const int64_t first = std::min(static_cast<int64_t>(source), extent - 1);
  return {first, std::min(first + 1, extent - 1), source - static_cast<float>(first)};
}

float Mix(float a, float b, float fraction) { return a + (b - a) * fraction; }

float Ratio(int32_t in, int32_t out) { return static_cast<float>(in) / static_cast<float>(out); }

}  // namespace

const char* CheckPool(const Call& call) {
  const Shape& x = call.x().shape;
  const Shape& y = call.y().shape;
  const auto& [top, bottom, left, right] = call.attributes.padding;
  const Size& stride = call.attributes.stride;
  const Size& window = call.attributes.window;
  if (!IsReal(call.x().type) || call.x().type != call.y().type) return kWrongTypes;
  if (x.rank() != 4 || y.rank() != 4 || x[0] != y[0] || x[3] != y[3]) return kWrongShapes;
  if (std::min({top, bottom, left, right}) < 0 ||
      std::min({stride.width, stride.height, window.width, window.height}) < 1) {
    return kWrongAttributes;
  }
  return nullptr;
}

namespace {

// What a pool makes of a window, number by number.
class Window {
 public:
  explicit Window(Op op) : op_(op) {}
  void Add(float value) {
    sum_ += op_ == Op::kL2Pool ? double{value} * value : value;
    highest_ = std::max(highest_, value);
    lowest_ = std::min(lowest_, value);
    ++count_;
  }
  float GetResult() const {
    if (count_ == 0) return 0;  // all of it lies in the padding
    const double mean = sum_ / static_cast<double>(count_);
    switch (op_) {
      case Op::kMaxPool:
        return highest_;
      case Op::kMinPool:
        return lowest_;
      case Op::kL2Pool:
        return static_cast<float>(std::sqrt(mean));
      case Op::kRecipSumPool:
        return Reciprocal(sum_);
      case Op::kRecipRootPool:
        return Reciprocal(std::sqrt(mean));
      default:
        return static_cast<float>(mean);
    }
  }

 private:
  static float Reciprocal(double number) {
    return number == 0 ? 65504 : static_cast<float>(1 / number);
  }

  const Op op_;
  double sum_ = 0;
  float highest_ = -std::numeric_limits<float>::infinity();
  float lowest_ = std::numeric_limits<float>::infinity();
  int64_t count_ = 0;
};

}  // namespace

void Pool(const Call& call) {
  const Attributes& attributes = call.attributes;
  const Shape& in = call.x().shape;
  const Shape& out = call.y().shape;
  WithElements<float, Float16, uint8_t, int8_t>(call.x(), [&]<class T>(Elements<T> x) {
    const Elements<T> y(call.y());
    int64_t element = 0;
    for (int64_t batch = 0; batch < out[0]; ++batch) {
      for (int64_t row = 0; row < out[1]; ++row) {
        const Span rows = Clip(row * attributes.stride.height - attributes.padding.top,
                               attributes.window.height, in[1]);
        for (int64_t column = 0; column < out[2]; ++column) {
          const Span columns = Clip(column * attributes.stride.width - attributes.padding.left,
                                    attributes.window.width, in[2]);
          for (int64_t channel = 0; channel < out[3]; ++channel) {
            Window window(call.op);
            for (int64_t i = rows.begin; i < rows.end; ++i) {
              for (int64_t j = columns.begin; j < columns.end; ++j) {
                window.Add(x[((batch * in[1] + i) * in[2] + j) * in[3] + channel]);
              }
            }
            y.Set(element++, std::clamp(window.GetResult(), attributes.low, attributes.high));
          }
        }
      }
    }
  });
}

const char* CheckResize(const Call& call) {
  const Shape& x = call.x().shape;
  const Shape& y = call.y().shape;
  if (!IsReal(call.x().type) || call.x().type != call.y().type) return kWrongTypes;
  if (x.rank() != 4 || y.rank() != 4 || x[0] != y[0] || x[3] != y[3]) return kWrongShapes;
  return nullptr;
}

// Position o of the result lies at o * in / out of the input.
void Resize(const Call& call) {
  const bool nearest = call.op == Op::kResizeNearest;
  const Shape& in = call.x().shape;
  const Shape& out = call.y().shape;
  const int64_t channels = in[3];
  WithElements<float, Float16, uint8_t, int8_t>(call.x(), [&]<class T>(Elements<T> x) {
    const Elements<T> y(call.y());
    int64_t element = 0;
    for (int64_t batch = 0; batch < out[0]; ++batch) {
      for (int64_t row = 0; row < out[1]; ++row) {
        const Between v = Locate(row, Ratio(in[1], out[1]), in[1]);
        const int64_t upper = (batch * in[1] + v.first) * in[2];
        const int64_t lower = (batch * in[1] + v.second) * in[2];
        for (int64_t column = 0; column < out[2]; ++column) {
          const Between h = Locate(column, Ratio(in[2], out[2]), in[2]);
          for (int64_t channel = 0; channel < channels; ++channel) {
            const auto at = [&](int64_t line, int64_t pixel) {
              return x[(line + pixel) * channels + channel];
            };
            float value = at(upper, h.first);
            if (!nearest) {
              const float above = Mix(value, at(upper, h.second), h.fraction);
              const float below = Mix(at(lower, h.first), at(lower, h.second), h.fraction);
              value = Mix(above, below, v.fraction);
            }
            y.Set(element++, value);
          }
        }
      }
    }
  });
}

const char* CheckInstanceNorm(const Call& call) {
  const Shape& x = call.x().shape;
  for (const Tensor* tensor : {call.inputs[1], call.inputs[2], call.outputs[0]}) {
    if (!IsFloat(tensor->type) || tensor->type != call.x().type) return kWrongTypes;
  }
  // One gamma and one beta for all channels, or for each.
  const auto fits = [&](const Tensor& tensor) {
    return tensor.Count() == 1 || tensor.Count() == x[3];
  };
  if (x.rank() != 4 || x != call.y().shape || !fits(*call.inputs[1]) || !fits(*call.inputs[2])) {
    return kWrongShapes;
  }
  return nullptr;
}

void InstanceNorm(const Call& call) {
  const Shape& shape = call.x().shape;
  const int64_t pixels = shape.Count(1, 3), channels = shape[3];
  WithElements<float, Float16>(call.x(), [&]<class T>(Elements<T> x) {
    const Elements<T> gammas(*call.inputs[1]), betas(*call.inputs[2]), y(call.y());
    const int64_t gammaStep = call.inputs[1]->Count() > 1, betaStep = call.inputs[2]->Count() > 1;
    for (int64_t batch = 0; batch < shape[0]; ++batch) {
      for (int64_t channel = 0; channel < channels; ++channel) {
        const int64_t begin = batch * pixels * channels + channel;
        const int64_t end = begin + pixels * channels;
        const auto [mean, variance] = MeanAndVariance(x, begin, end, channels);
        const double factor =
            gammas[channel * gammaStep] / std::sqrt(variance + call.attributes.epsilon);
        const float beta = betas[channel * betaStep];
        for (int64_t i = begin; i < end; i += channels) {
          y.Set(i, static_cast<float>((x[i] - mean) * factor + beta));
        }
      }
    }
  });
}

}  // namespace quiren::kernels
