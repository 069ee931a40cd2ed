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

// Beyond the edge lies the edge.
Between Locate(float place, int64_t extent) {
  const float inside = std::max(0.0f, std::min(static_cast<float>(extent - 1), place));
  const int64_t first = std::min(static_cast<int64_t>(inside), extent - 1);
  return {first, std::min(first + 1, extent - 1), inside - static_cast<float>(first)};
}

float Mix(float a, float b, float fraction) { return a + (b - a) * fraction; }

// Of the four pixels around a place.
template <class T>
float Mix(const Elements<T>& x, const Shape& shape, int64_t batch, const Between& v,
          const Between& h, int64_t channel) {
  const auto at = [&](int64_t row, int64_t column) {
    return x[((batch * shape[1] + row) * shape[2] + column) * shape[3] + channel];
  };
  return Mix(Mix(at(v.first, h.first), at(v.first, h.second), h.fraction),
             Mix(at(v.second, h.first), at(v.second, h.second), h.fraction), v.fraction);
}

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

void Pool(const Call& call) {
  const Attributes& attributes = call.attributes;
  const Shape& in = call.x().shape;
  const Shape& out = call.y().shape;
  // Adds the numbers of a window up, and makes the result from that and their count.
  const auto pool = [&](double start, auto add, auto finish) {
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
            ForEachGroup(out[3], [&](int64_t channel, auto sums) {
              sums.fill(start);
              int64_t count = 0;
              for (int64_t i = rows.begin; i < rows.end; ++i) {
                for (int64_t j = columns.begin; j < columns.end; ++j, ++count) {
                  const int64_t first = ((batch * in[1] + i) * in[2] + j) * in[3] + channel;
                  for (size_t c = 0; c < sums.size(); ++c) sums[c] = add(sums[c], x[first + c]);
                }
              }
              for (const double sum : sums) {
                // A window may lie in the padding altogether.
                const double value = count == 0 ? 0 : finish(sum, static_cast<double>(count));
                y.Set(element++,
                      std::clamp(static_cast<float>(value), attributes.low, attributes.high));
              }
            });
          }
        }
      }
    });
  };
  constexpr double kInfinity = std::numeric_limits<double>::infinity();
  const auto sum = [](double a, double b) { return a + b; };
  const auto squares = [](double a, double b) { return a + b * b; };
  const auto highest = [](double a, double b) { return std::max(a, b); };
  const auto lowest = [](double a, double b) { return std::min(a, b); };
  const auto same = [](double a, double) { return a; };
  const auto reciprocal = [](double number) { return number == 0 ? 65504 : 1 / number; };
  switch (call.op) {
    case Op::kMaxPool:
      return pool(-kInfinity, highest, same);
    case Op::kMinPool:
      return pool(kInfinity, lowest, same);
    case Op::kL2Pool:
      return pool(0, squares, [](double a, double count) { return std::sqrt(a / count); });
    case Op::kRecipSumPool:
      return pool(0, sum, [=](double a, double) { return reciprocal(a); });
    case Op::kRecipRootPool:
      return pool(0, sum, [=](double a, double count) { return reciprocal(std::sqrt(a / count)); });
    default:
      return pool(0, sum, [](double a, double count) { return a / count; });
  }
}

const char* CheckResize(const Call& call) {
  const Shape& x = call.x().shape;
  const Shape& y = call.y().shape;
  if (!IsReal(call.x().type) || call.x().type != call.y().type) return kWrongTypes;
  if (x.rank() != 4 || y.rank() != 4 || x[0] != y[0] || x[3] != y[3]) return kWrongShapes;
  const auto isPossible = [](float ratio) { return ratio >= 0 && std::isfinite(ratio); };
  return isPossible(call.attributes.sampling.widthRatio) &&
                 isPossible(call.attributes.sampling.heightRatio)
             ? nullptr
             : kWrongAttributes;
}

void Resize(const Call& call) {
  const Attributes& attributes = call.attributes;
  const bool nearest = call.op == Op::kResizeNearest;
  const Shape& in = call.x().shape;
  const Shape& out = call.y().shape;
  const auto getRatio = [&](float given, size_t i) {
    if (given != 0) return given;
    const int32_t corner = attributes.sampling.alignCorners && out[i] > 1;
    return static_cast<float>(in[i] - corner) / static_cast<float>(out[i] - corner);
  };
  const float heightRatio = getRatio(attributes.sampling.heightRatio, 1);
  const float widthRatio = getRatio(attributes.sampling.widthRatio, 2);
  const auto locate = [&](int64_t target, float ratio, int64_t extent) {
    const float half = attributes.sampling.halfPixelCenters ? 0.5f : 0;
    const float place = (static_cast<float>(target) + half) * ratio;
    // The nearest pixel is the one that the place lies in, or whose corner is closest.
    if (nearest) return Locate(attributes.sampling.alignCorners ? place + 0.5f : place, extent);
    return Locate(place - half, extent);
  };
  const bool copies = nearest && SameQuantisation(call.x(), call.y()) &&
                      std::isinf(attributes.low) && std::isinf(attributes.high);
  WithElements<float, Float16, uint8_t, int8_t>(call.x(), [&]<class T>(Elements<T> x) {
    const Elements<T> y(call.y());
    int64_t element = 0;
    for (int64_t batch = 0; batch < out[0]; ++batch) {
      for (int64_t row = 0; row < out[1]; ++row) {
        const Between v = locate(row, heightRatio, in[1]);
        for (int64_t column = 0; column < out[2]; ++column) {
          const Between h = locate(column, widthRatio, in[2]);
          const int64_t pixel = (batch * in[1] + v.first) * in[2] + h.first;
          if (copies) {
            std::copy_n(call.x().As<T>() + pixel * in[3], in[3], call.y().As<T>() + element);
            element += in[3];
            continue;
          }
          for (int64_t channel = 0; channel < in[3]; ++channel) {
            const float value =
                nearest ? x[pixel * in[3] + channel] : Mix(x, in, batch, v, h, channel);
            y.Set(element++, std::clamp(value, attributes.low, attributes.high));
          }
        }
      }
    }
  });
}

const char* CheckRoiAlign(const Call& call) {
  const Shape& x = call.x().shape;
  const Shape& y = call.y().shape;
  const Tensor &boxes = *call.inputs[1], &batches = *call.inputs[2];
  if (!IsReal(call.x().type) || call.x().type != call.y().type || boxes.type != Type::kFloat32 ||
      batches.type != Type::kInt32) {
    return kWrongTypes;
  }
  if (x.rank() != 4 || y.rank() != 4 || x[3] != y[3] || boxes.Count() != int64_t{y[0]} * 4 ||
      batches.Count() != y[0]) {
    return kWrongShapes;
  }
  const Attributes& attributes = call.attributes;
  const auto isPossible = [](float ratio) { return ratio > 0 && std::isnormal(ratio); };
  const auto isFew = [](int32_t samples) { return samples >= 0 && samples < 1 << 15; };
  return isPossible(attributes.sampling.widthRatio) &&
                 isPossible(attributes.sampling.heightRatio) && isFew(attributes.window.width) &&
                 isFew(attributes.window.height)
             ? nullptr
             : kWrongAttributes;
}

// In a cell of a box as large as the image.
Size MostSamples(const Attributes& attributes, const Shape& image, const Shape& result) {
  const auto get = [&](int32_t given, size_t i) {
    return given > 0 ? given : (image[i] - 1) / result[i] + 1;
  };
  return {get(attributes.window.width, 2), get(attributes.window.height, 1)};
}

namespace {

// The cells that one dimension of a box is cut into, each with as many samples.
struct Cells {
  Cells(float first, float last, float ratio, int32_t cells, int32_t most, bool isFixed)
      : begin(first / ratio),
        size(std::max(1.0f, (last - first) / ratio) / static_cast<float>(cells)),
        samples(isFixed ? most : static_cast<int32_t>(std::min<float>(most, std::ceil(size)))) {}

  Between Locate(int64_t cell, int64_t sample, int64_t extent) const {
    const float inCell = (static_cast<float>(sample) + 0.5f) / static_cast<float>(samples);
    return kernels::Locate(begin + (static_cast<float>(cell) + inCell) * size, extent);
  }

  float begin, size;
  int32_t samples;
};

}  // namespace

void RoiAlign(const Call& call) {
  const auto& [width, height] = call.attributes.window;
  const Shape& in = call.x().shape;
  const Shape& out = call.y().shape;
  const Size most = MostSamples(call.attributes, in, out);
  const float* box = call.inputs[1]->As<float>();
  std::vector<double> sums(in[3]);
  WithElements<float, Float16, uint8_t, int8_t>(call.x(), [&]<class T>(Elements<T> x) {
    const Elements<T> y(call.y());
    int64_t element = 0;
    for (int64_t i = 0; i < out[0]; ++i, box += 4) {
      const int64_t batch = std::clamp(call.inputs[2]->As<int32_t>()[i], 0, in[0] - 1);
      const Cells columns(box[0], box[2], call.attributes.sampling.widthRatio, out[2], most.width,
                          width);
      const Cells rows(box[1], box[3], call.attributes.sampling.heightRatio, out[1], most.height,
                       height);
      for (int64_t row = 0; row < out[1]; ++row) {
        for (int64_t column = 0; column < out[2]; ++column) {
          std::ranges::fill(sums, 0);
          for (int64_t j = 0; j < rows.samples; ++j) {
            const Between v = rows.Locate(row, j, in[1]);
            for (int64_t k = 0; k < columns.samples; ++k) {
              const Between h = columns.Locate(column, k, in[2]);
              for (int32_t c = 0; c < in[3]; ++c) sums[c] += Mix(x, in, batch, v, h, c);
            }
          }
          for (const double sum : sums) {
            y.Set(element++, static_cast<float>(sum / rows.samples / columns.samples));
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
      const int64_t begin = batch * pixels * channels, end = begin + pixels * channels;
      ForEachGroup(channels, [&](int64_t first, auto means) {
        const auto forEach = [&](auto f) {
          for (int64_t i = begin + first; i < end; i += channels) {
            for (size_t c = 0; c < means.size(); ++c) f(i + c, c);
          }
        };
        auto factors = means;
        forEach([&](int64_t i, size_t c) { means[c] += x[i]; });
        for (double& mean : means) mean /= static_cast<double>(pixels);
        forEach([&](int64_t i, size_t c) {
          const double distance = x[i] - means[c];
          factors[c] += distance * distance;
        });
        for (size_t c = 0; c < means.size(); ++c) {
          const double variance = factors[c] / static_cast<double>(pixels);
          factors[c] =
              gammas[(first + c) * gammaStep] / std::sqrt(variance + call.attributes.epsilon);
        }
        forEach([&](int64_t i, size_t c) {
          const double value = (x[i] - means[c]) * factors[c] + betas[(first + c) * betaStep];
          y.Set(i, static_cast<float>(value));
        });
      });
    }
  });
}

}  // namespace quiren::kernels
