// Operations on images that have no filter.

#include "host/kernels/Call.h"
#include "host/kernels/Elements.h"

namespace quiren::kernels {
namespace {

// Rows or columns of an image.
struct Span {
  int64_t begin, end;
};

// Returns the part of a window that lies inside the image.
Span ClipWindow(int64_t begin, int64_t length, int64_t extent) {
  return {std::max<int64_t>(begin, 0), std::min(begin + length, extent)};
}

// A position between two neighbouring rows or columns. `fraction` is 0 at the first of them and 1
// at the second.
struct Position {
  int64_t first, second;
  float fraction;
};

// Returns the position of a coordinate that counts rows or columns: 0 is the centre of the first
// one. A coordinate outside the image is moved to its edge.
Position Locate(float coordinate, int64_t extent) {
  const float inside = std::max(0.0f, std::min(static_cast<float>(extent - 1), coordinate));
  const int64_t first = std::min(static_cast<int64_t>(inside), extent - 1);
  return {first, std::min(first + 1, extent - 1), inside - static_cast<float>(first)};
}

float Interpolate(float a, float b, float fraction) { return a + (b - a) * fraction; }

// Returns the value of a channel at a position between four pixels.
template <class T>
float InterpolatePixels(const Elements<T>& x, const Shape& shape, int64_t batch,
                        const Position& row, const Position& column, int64_t channel) {
  const auto getPixel = [&](int64_t i, int64_t j) {
    return x[((batch * shape[kHeight] + i) * shape[kWidth] + j) * shape[kChannel] + channel];
  };
  const auto interpolateRow = [&](int64_t i) {
    return Interpolate(getPixel(i, column.first), getPixel(i, column.second), column.fraction);
  };
  return Interpolate(interpolateRow(row.first), interpolateRow(row.second), row.fraction);
}

}  // namespace

const char* CheckPool(const Call& call) {
  const Shape& x = call.x().shape;
  const Shape& y = call.y().shape;
  const auto& [top, bottom, left, right] = call.attributes.padding;
  const Size& stride = call.attributes.stride;
  const Size& window = call.attributes.window;
  if (!IsReal(call.x().type) || call.x().type != call.y().type) return kWrongTypes;
  if (x.rank() != 4 || y.rank() != 4 || x[kBatch] != y[kBatch] || x[kChannel] != y[kChannel])
    return kWrongShapes;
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
  // Computes each result from a window: `sum` is `start` at first, becomes add(sum, pixel) for each
  // pixel of the window, and finish(sum, number of pixels) at the end.
  const auto pool = [&](double start, auto add, auto finish) {
    WithElements<float, Float16, uint8_t, int8_t>(call.x(), [&]<class T>(Elements<T> x) {
      const Elements<T> y(call.y());
      int64_t element = 0;
      for (int64_t batch = 0; batch < out[kBatch]; ++batch) {
        for (int64_t row = 0; row < out[kHeight]; ++row) {
          const Span rows = ClipWindow(row * attributes.stride.height - attributes.padding.top,
                                       attributes.window.height, in[kHeight]);
          for (int64_t column = 0; column < out[kWidth]; ++column) {
            const Span columns =
                ClipWindow(column * attributes.stride.width - attributes.padding.left,
                           attributes.window.width, in[kWidth]);
            ForEachGroup(out[kChannel], [&](int64_t channel, auto sums) {
              sums.fill(start);
              int64_t count = 0;
              for (int64_t i = rows.begin; i < rows.end; ++i) {
                for (int64_t j = columns.begin; j < columns.end; ++j, ++count) {
                  const int64_t first =
                      ((batch * in[kHeight] + i) * in[kWidth] + j) * in[kChannel] + channel;
                  for (size_t c = 0; c < sums.size(); ++c) sums[c] = add(sums[c], x[first + c]);
                }
              }
              for (const double sum : sums) {
                // A window that lies in the padding has no pixels.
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
  constexpr double kLargestHalf = 65504;
  const auto add = [](double sum, double pixel) { return sum + pixel; };
  const auto addSquare = [](double sum, double pixel) { return sum + pixel * pixel; };
  const auto takeGreater = [](double greatest, double pixel) { return std::max(greatest, pixel); };
  const auto takeLess = [](double least, double pixel) { return std::min(least, pixel); };
  const auto keep = [](double result, double) { return result; };
  const auto invert = [](double number) { return number == 0 ? kLargestHalf : 1 / number; };
  switch (call.op) {
    case Op::kMaxPool:
      return pool(-kInfinity, takeGreater, keep);
    case Op::kMinPool:
      return pool(kInfinity, takeLess, keep);
    case Op::kL2Pool:
      return pool(0, addSquare, [](double sum, double count) { return std::sqrt(sum / count); });
    case Op::kRecipSumPool:
      return pool(0, add, [=](double sum, double) { return invert(sum); });
    case Op::kRecipRootPool:
      return pool(0, add, [=](double sum, double count) { return invert(std::sqrt(sum / count)); });
    default:
      return pool(0, add, [](double sum, double count) { return sum / count; });
  }
}

const char* CheckResize(const Call& call) {
  const Shape& x = call.x().shape;
  const Shape& y = call.y().shape;
  if (!IsReal(call.x().type) || call.x().type != call.y().type) return kWrongTypes;
  if (x.rank() != 4 || y.rank() != 4 || x[kBatch] != y[kBatch] || x[kChannel] != y[kChannel])
    return kWrongShapes;
  const auto isPossible = [](float ratio) { return ratio >= 0 && std::isfinite(ratio); };
  return isPossible(call.attributes.sampling.widthRatio) &&
                 isPossible(call.attributes.sampling.heightRatio)
             ? nullptr
             : kWrongAttributes;
}

void Resize(const Call& call) {
  const Attributes& attributes = call.attributes;
  const bool isNearest = call.op == Op::kResizeNearest;
  const Shape& in = call.x().shape;
  const Shape& out = call.y().shape;

  // Returns how many pixels of the input one pixel of the result covers along a dimension.
  const auto getRatio = [&](float given, size_t dimension) {
    if (given != 0) return given;
    // From the first centre to the last there is one pixel less than from edge to edge.
    const int32_t fewer = attributes.sampling.alignCorners && out[dimension] > 1;
    return static_cast<float>(in[dimension] - fewer) / static_cast<float>(out[dimension] - fewer);
  };
  const float heightRatio = getRatio(attributes.sampling.heightRatio, kHeight);
  const float widthRatio = getRatio(attributes.sampling.widthRatio, kWidth);

  // Returns where in the input a row or column of the result lies.
  const auto locate = [&](int64_t target, float ratio, int64_t extent) {
    const float half = attributes.sampling.halfPixelCenters ? 0.5f : 0;
    const float coordinate = (static_cast<float>(target) + half) * ratio;
    // kResizeNearest uses Position::first, which is rounded down. With aligned corners it takes the
    // pixel whose centre is closest, otherwise the one that the coordinate lies in.
    if (isNearest) {
      return Locate(attributes.sampling.alignCorners ? coordinate + 0.5f : coordinate, extent);
    }
    return Locate(coordinate - half, extent);
  };

  // Whether pixels can be copied as they are stored.
  const bool copies = isNearest && SameQuantisation(call.x(), call.y()) &&
                      std::isinf(attributes.low) && std::isinf(attributes.high);
  WithElements<float, Float16, uint8_t, int8_t>(call.x(), [&]<class T>(Elements<T> x) {
    const Elements<T> y(call.y());
    int64_t element = 0;
    for (int64_t batch = 0; batch < out[kBatch]; ++batch) {
      for (int64_t row = 0; row < out[kHeight]; ++row) {
        const Position inputRow = locate(row, heightRatio, in[kHeight]);
        for (int64_t column = 0; column < out[kWidth]; ++column) {
          const Position inputColumn = locate(column, widthRatio, in[kWidth]);
          const int64_t pixel =
              (batch * in[kHeight] + inputRow.first) * in[kWidth] + inputColumn.first;
          if (copies) {
            std::copy_n(call.x().As<T>() + pixel * in[kChannel], in[kChannel],
                        call.y().As<T>() + element);
            element += in[kChannel];
            continue;
          }
          for (int64_t channel = 0; channel < in[kChannel]; ++channel) {
            const float value =
                isNearest ? x[pixel * in[kChannel] + channel]
                          : InterpolatePixels(x, in, batch, inputRow, inputColumn, channel);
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
  if (x.rank() != 4 || y.rank() != 4 || x[kChannel] != y[kChannel] ||
      boxes.Count() != int64_t{y[kBatch]} * 4 || batches.Count() != y[kBatch]) {
    return kWrongShapes;
  }
  const Attributes& attributes = call.attributes;
  const auto isPossible = [](float ratio) { return ratio > 0 && std::isnormal(ratio); };
  // Work multiplies both numbers by the number of results. Below this limit, 64 bits are enough.
  constexpr int32_t kTooManySamples = 1 << 15;
  const auto areFew = [](int32_t samples) { return samples >= 0 && samples < kTooManySamples; };
  return isPossible(attributes.sampling.widthRatio) &&
                 isPossible(attributes.sampling.heightRatio) && areFew(attributes.window.width) &&
                 areFew(attributes.window.height)
             ? nullptr
             : kWrongAttributes;
}

Size MaxSamplesInCell(const Attributes& attributes, const Shape& image, const Shape& result) {
  // If their number isn't given, there is one for each pixel of the cell, but not more than for a
  // box that is as large as the image.
  const auto getSamples = [&](int32_t given, size_t dimension) {
    return given > 0 ? given : (image[dimension] - 1) / result[dimension] + 1;
  };
  return {getSamples(attributes.window.width, kWidth),
          getSamples(attributes.window.height, kHeight)};
}

namespace {

// The rows or columns of cells that kRoiAlign cuts a box into.
struct Cells {
  // The box reaches from coordinate `first` to `last`, of which `ratio` make up a pixel. Each cell
  // has `maxSamples` samples, or if that isn't fixed, one for each pixel up to that number.
  Cells(float first, float last, float ratio, int32_t count, int32_t maxSamples, bool isFixed)
      : begin(first / ratio),
        size(std::max(1.0f, (last - first) / ratio) / static_cast<float>(count)),
        samples(isFixed ? maxSamples
                        : static_cast<int32_t>(std::min<float>(maxSamples, std::ceil(size)))) {}

  // Returns where in the image a sample lies. Samples are spread evenly over their cell.
  Position Locate(int64_t cell, int64_t sample, int64_t extent) const {
    const float inCell = (static_cast<float>(sample) + 0.5f) / static_cast<float>(samples);
    return kernels::Locate(begin + (static_cast<float>(cell) + inCell) * size, extent);
  }

  float begin, size;  // of the box and of a cell, in pixels
  int32_t samples;    // in each cell
};

}  // namespace

void RoiAlign(const Call& call) {
  const Size& window = call.attributes.window;
  const Shape& in = call.x().shape;
  const Shape& out = call.y().shape;
  const Size maxSamples = MaxSamplesInCell(call.attributes, in, out);
  const float* box = call.inputs[1]->As<float>();  // left, top, right, bottom
  std::vector<double> sums(in[kChannel]);
  WithElements<float, Float16, uint8_t, int8_t>(call.x(), [&]<class T>(Elements<T> x) {
    const Elements<T> y(call.y());
    int64_t element = 0;
    // The result has an image for each box.
    for (int64_t i = 0; i < out[kBatch]; ++i, box += 4) {
      const int64_t batch = std::clamp(call.inputs[2]->As<int32_t>()[i], 0, in[kBatch] - 1);
      const Cells columns(box[0], box[2], call.attributes.sampling.widthRatio, out[kWidth],
                          maxSamples.width, /*isFixed=*/window.width != 0);
      const Cells rows(box[1], box[3], call.attributes.sampling.heightRatio, out[kHeight],
                       maxSamples.height, /*isFixed=*/window.height != 0);
      for (int64_t row = 0; row < out[kHeight]; ++row) {
        for (int64_t column = 0; column < out[kWidth]; ++column) {
          std::ranges::fill(sums, 0);
          for (int64_t j = 0; j < rows.samples; ++j) {
            const Position inputRow = rows.Locate(row, j, in[kHeight]);
            for (int64_t k = 0; k < columns.samples; ++k) {
              const Position inputColumn = columns.Locate(column, k, in[kWidth]);
              for (int32_t c = 0; c < in[kChannel]; ++c) {
                sums[c] += InterpolatePixels(x, in, batch, inputRow, inputColumn, c);
              }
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
  // gamma and beta have one element for all channels, or one for each.
  const auto fits = [&](const Tensor& tensor) {
    return tensor.Count() == 1 || tensor.Count() == x[kChannel];
  };
  if (x.rank() != 4 || x != call.y().shape || !fits(*call.inputs[1]) || !fits(*call.inputs[2])) {
    return kWrongShapes;
  }
  return nullptr;
}

void InstanceNorm(const Call& call) {
  const Shape& shape = call.x().shape;
  const int64_t pixels = shape.Count(kHeight, kChannel), channels = shape[kChannel];
  WithElements<float, Float16>(call.x(), [&]<class T>(Elements<T> x) {
    const Elements<T> gammas(*call.inputs[1]), betas(*call.inputs[2]), y(call.y());
    // 0 if all channels use the same element.
    const int64_t gammaStep = call.inputs[1]->Count() > 1, betaStep = call.inputs[2]->Count() > 1;
    for (int64_t batch = 0; batch < shape[kBatch]; ++batch) {
      const int64_t begin = batch * pixels * channels, end = begin + pixels * channels;
      ForEachGroup(channels, [&](int64_t first, auto means) {
        // Calls f(index of the element, channel within the group) for each pixel.
        const auto forEach = [&](auto f) {
          for (int64_t i = begin + first; i < end; i += channels) {
            for (size_t c = 0; c < means.size(); ++c) f(i + c, c);
          }
        };

        auto factors = means;
        forEach([&](int64_t i, size_t c) { means[c] += x[i]; });
        for (double& mean : means) mean /= static_cast<double>(pixels);

        // `factors` first holds the sums of squares, then what each channel is multiplied by.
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
