// Pools, resizing and other operations on images that have no filter.

#include "host/kernels/Call.h"
#include "host/kernels/Elements.h"

namespace quiren::kernels {
namespace {

// Rows or columns of an image.
struct Span {
  int64_t begin, end;
};

// Returns the rows or columns of a pool's window that lie inside the image. The window begins at
// `begin`, which is negative in the padding before the image. `extent` is the height or width of
// the image.
Span ClipWindow(int64_t begin, int64_t length, int64_t extent) {
  return {std::max<int64_t>(begin, 0), std::min(begin + length, extent)};
}

// A position between two neighbouring rows or columns of an image. `fraction` is 0 at the first of
// them and 1 at the second.
struct Position {
  int64_t first, second;
  float fraction;
};

// Returns the rows or columns that a coordinate lies between. The first one has its centre at 0,
// and the others follow at 1, 2 and so on. A coordinate outside the image is moved to its edge.
Position Locate(float coordinate, int64_t extent) {
  const float inside = std::max(0.0f, std::min(static_cast<float>(extent - 1), coordinate));
  const int64_t first = std::min(static_cast<int64_t>(inside), extent - 1);
  return {first, std::min(first + 1, extent - 1), inside - static_cast<float>(first)};
}

float Interpolate(float a, float b, float fraction) { return a + (b - a) * fraction; }

// Returns the value of a channel at a position between four pixels: their mean, in which a pixel
// counts the more the nearer it is.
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

// Returns why a pool can't be computed on these operands, or nullptr if it can. Any height and
// width of the result are accepted, since Pool clips windows that reach beyond the image.
const char* CheckPool(const Call& call) {
  const Shape& x = call.input().shape;
  const Shape& y = call.result().shape;
  const auto& [top, bottom, left, right] = call.attributes.padding;
  const Size& stride = call.attributes.stride;
  const Size& window = call.attributes.window;
  if (!IsReal(call.input().type) || call.input().type != call.result().type) return kWrongTypes;
  if (x.rank() != 4 || y.rank() != 4 || x[kBatch] != y[kBatch] || x[kChannel] != y[kChannel])
    return kWrongShapes;
  if (std::min({top, bottom, left, right}) < 0 ||
      std::min({stride.width, stride.height, window.width, window.height}) < 1) {
    return kWrongAttributes;
  }
  return nullptr;
}

namespace {

// Goes over the pixels in the given rows and columns of an image, and combines some neighbouring
// channels of them: totals[c] becomes combine(totals[c], number) for the number that each pixel has
// in channel `firstChannel` + c. Returns how many pixels there are.
template <class T, class Totals, class Combine>
int64_t CombinePixels(const Elements<T>& x, const Shape& shape, int64_t batch, Span rows,
                      Span columns, int64_t firstChannel, Totals& totals, Combine combine) {
  int64_t pixels = 0;
  for (int64_t row = rows.begin; row < rows.end; ++row) {
    for (int64_t column = columns.begin; column < columns.end; ++column, ++pixels) {
      const int64_t pixel = (batch * shape[kHeight] + row) * shape[kWidth] + column;
      const int64_t first = pixel * shape[kChannel] + firstChannel;
      for (size_t c = 0; c < totals.size(); ++c) totals[c] = combine(totals[c], x[first + c]);
    }
  }
  return pixels;
}

// Computes a pool: for each window of the image, makes one number of the pixels in it. A total is
// `start` at first, and becomes combine(total, pixel) for each pixel. The result is finish(total,
// number of pixels). All that is done for each channel by itself.
template <class Combine, class Finish>
void PoolWindows(const Call& call, double start, Combine combine, Finish finish) {
  const Padding& padding = call.attributes.padding;
  const Size &stride = call.attributes.stride, &window = call.attributes.window;
  const Shape& in = call.input().shape;
  const Shape& out = call.result().shape;
  WithElements<float, Float16, uint8_t, int8_t>(call.input(), [&]<class T>(Elements<T> x) {
    const Elements<T> y(call.result());
    int64_t element = 0;  // of the result, which is written in order
    for (int64_t batch = 0; batch < out[kBatch]; ++batch) {
      for (int64_t row = 0; row < out[kHeight]; ++row) {
        const Span rows = ClipWindow(row * stride.height - padding.top, window.height, in[kHeight]);
        for (int64_t column = 0; column < out[kWidth]; ++column) {
          const Span columns =
              ClipWindow(column * stride.width - padding.left, window.width, in[kWidth]);

          // Compute several neighbouring channels at once, from `channel` on.
          ForEachGroup(out[kChannel], [&](int64_t channel, auto totals) {
            totals.fill(start);
            const int64_t pixels =
                CombinePixels(x, in, batch, rows, columns, channel, totals, combine);
            for (const double total : totals) {
              // A window that lies in the padding has no pixels.
              const double value = pixels == 0 ? 0 : finish(total, static_cast<double>(pixels));
              y.Set(element++, std::clamp(static_cast<float>(value), call.attributes.low,
                                          call.attributes.high));
            }
          });
        }
      }
    }
  });
}

}  // namespace

// Computes all kinds of pools: each result comes from the pixels that lie in a window of the image.
void Pool(const Call& call) {
  constexpr double kInfinity = std::numeric_limits<double>::infinity();
  constexpr double kMaxHalfPrecision = 65504;
  const auto add = [](double sum, double pixel) { return sum + pixel; };
  const auto addSquare = [](double sum, double pixel) { return sum + pixel * pixel; };
  const auto takeGreater = [](double greatest, double pixel) { return std::max(greatest, pixel); };
  const auto takeLess = [](double least, double pixel) { return std::min(least, pixel); };
  const auto keep = [](double result, double) { return result; };
  const auto invert = [](double number) { return number == 0 ? kMaxHalfPrecision : 1 / number; };
  const auto getMean = [](double sum, double count) { return sum / count; };
  const auto getRootOfMean = [](double sum, double count) { return std::sqrt(sum / count); };
  switch (call.op) {
    case Op::kMaxPool:
      return PoolWindows(call, -kInfinity, takeGreater, keep);
    case Op::kMinPool:
      return PoolWindows(call, kInfinity, takeLess, keep);
    case Op::kL2Pool:
      return PoolWindows(call, 0, addSquare, getRootOfMean);
    case Op::kRecipSumPool:
      return PoolWindows(call, 0, add, [=](double sum, double) { return invert(sum); });
    case Op::kRecipRootPool:
      return PoolWindows(call, 0, add, [=](double sum, double count) {
        return invert(getRootOfMean(sum, count));
      });
    default:
      return PoolWindows(call, 0, add, getMean);
  }
}

// Returns why an image can't be resized this way, or nullptr if it can.
const char* CheckResize(const Call& call) {
  const Shape& x = call.input().shape;
  const Shape& y = call.result().shape;
  if (!IsReal(call.input().type) || call.input().type != call.result().type) return kWrongTypes;
  if (x.rank() != 4 || y.rank() != 4 || x[kBatch] != y[kBatch] || x[kChannel] != y[kChannel])
    return kWrongShapes;

  // A ratio of 0 is computed from the extents of both images.
  const auto isPossible = [](float ratio) { return ratio >= 0 && std::isfinite(ratio); };
  const Sampling& sampling = call.attributes.sampling;
  const bool fits = isPossible(sampling.widthRatio) && isPossible(sampling.heightRatio);
  return fits ? nullptr : kWrongAttributes;
}

namespace {

// Returns how many pixels of the input one pixel of a resized image covers along a dimension. The
// attributes can say so, by a number in `given` that isn't 0. Otherwise it follows from the extents
// of both images.
float GetResizeRatio(const Call& call, float given, size_t dimension) {
  if (given != 0) return given;
  const int32_t in = call.input().shape[dimension], out = call.result().shape[dimension];
  // With aligned corners, compare the distances between the first and the last centre, which are
  // one pixel less than the extents.
  const int32_t fewer = call.attributes.sampling.alignCorners && out > 1;
  return static_cast<float>(in - fewer) / static_cast<float>(out - fewer);
}

// Returns where in the input row (or column) `target` of a resized image lies. A row of the result
// covers `ratio` rows of the input, which has `extent` rows.
Position LocateInInput(const Call& call, int64_t target, float ratio, int64_t extent) {
  const Sampling& sampling = call.attributes.sampling;
  const float half = sampling.halfPixelCenters ? 0.5f : 0;
  const float coordinate = (static_cast<float>(target) + half) * ratio;
  if (call.op == Op::kResizeNearest) {
    // kResizeNearest takes the row Position::first, which is the coordinate rounded down. With
    // aligned corners, that must be the row whose centre is nearest, so a half is added.
    return Locate(sampling.alignCorners ? coordinate + 0.5f : coordinate, extent);
  }
  return Locate(coordinate - half, extent);
}

}  // namespace

// Computes kResizeBilinear and kResizeNearest: finds for each pixel of the result where it lies in
// the input, and takes the value there.
void Resize(const Call& call) {
  const Attributes& attributes = call.attributes;
  const bool isNearest = call.op == Op::kResizeNearest;
  const Shape& in = call.input().shape;
  const Shape& out = call.result().shape;
  const float heightRatio = GetResizeRatio(call, attributes.sampling.heightRatio, kHeight);
  const float widthRatio = GetResizeRatio(call, attributes.sampling.widthRatio, kWidth);

  // If no number changes on the way, pixels can be copied as they are stored.
  const bool copies = isNearest && SameQuantisation(call.input(), call.result()) &&
                      std::isinf(attributes.low) && std::isinf(attributes.high);
  WithElements<float, Float16, uint8_t, int8_t>(call.input(), [&]<class T>(Elements<T> x) {
    const Elements<T> y(call.result());
    int64_t element = 0;
    for (int64_t batch = 0; batch < out[kBatch]; ++batch) {
      for (int64_t row = 0; row < out[kHeight]; ++row) {
        const Position inputRow = LocateInInput(call, row, heightRatio, in[kHeight]);
        for (int64_t column = 0; column < out[kWidth]; ++column) {
          const Position inputColumn = LocateInInput(call, column, widthRatio, in[kWidth]);
          const int64_t pixel =
              (batch * in[kHeight] + inputRow.first) * in[kWidth] + inputColumn.first;
          if (copies) {
            std::copy_n(call.input().As<T>() + pixel * in[kChannel], in[kChannel],
                        call.result().As<T>() + element);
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

// Returns why kRoiAlign can't be computed on these operands, or nullptr if it can. There must be
// four coordinates and an image index for each box, which becomes an image of the result.
const char* CheckRoiAlign(const Call& call) {
  const Shape& x = call.input().shape;
  const Shape& y = call.result().shape;
  const Tensor &boxes = *call.inputs[1], &imageIndexes = *call.inputs[2];
  if (!IsReal(call.input().type) || call.input().type != call.result().type ||
      boxes.type != Type::kFloat32 || imageIndexes.type != Type::kInt32) {
    return kWrongTypes;
  }
  if (x.rank() != 4 || y.rank() != 4 || x[kChannel] != y[kChannel] ||
      boxes.Count() != int64_t{y[kBatch]} * kCoordinates || imageIndexes.Count() != y[kBatch]) {
    return kWrongShapes;
  }

  const Attributes& attributes = call.attributes;
  const auto isPossible = [](float ratio) { return ratio > 0 && std::isnormal(ratio); };
  // EstimateIterations multiplies the samples in a cell's width, those in its height and the number
  // of results. Below this limit, their product fits 64 bits.
  constexpr int32_t kTooManySamples = 1 << 15;
  const auto areFew = [](int32_t samples) { return samples >= 0 && samples < kTooManySamples; };
  const bool fits = isPossible(attributes.sampling.widthRatio) &&
                    isPossible(attributes.sampling.heightRatio) &&
                    areFew(attributes.window.width) && areFew(attributes.window.height);
  return fits ? nullptr : kWrongAttributes;
}

Size MaxSamplesInCell(const Attributes& attributes, const Shape& image, const Shape& result) {
  // If the attributes don't give the number of samples, a cell has one for each of its pixels, but
  // at most as many as if its box were as large as the image.
  const auto getSamples = [&](int32_t given, size_t dimension) {
    return given > 0 ? given : (image[dimension] - 1) / result[dimension] + 1;
  };
  return {getSamples(attributes.window.width, kWidth),
          getSamples(attributes.window.height, kHeight)};
}

namespace {

// The rows or columns of cells that kRoiAlign cuts a box into.
struct Cells {
  // The box reaches from coordinate `first` to `last`, and `ratio` units of these coordinates make
  // up a pixel. The box is cut into `count` cells. Each of them has `maxSamples` samples if
  // `isFixed`, and otherwise one for each of its pixels, up to that number.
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

// Computes kRoiAlign: cuts out the part of an image that lies in each box, and resizes it to the
// height and width of the result. Each pixel of the result is the mean of some samples in its cell
// of the box.
void RoiAlign(const Call& call) {
  const Size& window = call.attributes.window;
  const Shape& in = call.input().shape;
  const Shape& out = call.result().shape;
  const Size maxSamples = MaxSamplesInCell(call.attributes, in, out);
  const float* box = call.inputs[1]->As<float>();  // left, top, right, bottom
  std::vector<double> sums(in[kChannel]);
  WithElements<float, Float16, uint8_t, int8_t>(call.input(), [&]<class T>(Elements<T> x) {
    const Elements<T> y(call.result());
    int64_t element = 0;  // the next one of the result

    // Adds up the samples of one cell, for all channels.
    const auto sumCell = [&](int64_t batch, const Cells& rows, int64_t row, const Cells& columns,
                             int64_t column) {
      std::ranges::fill(sums, 0);
      for (int64_t i = 0; i < rows.samples; ++i) {
        const Position inputRow = rows.Locate(row, i, in[kHeight]);
        for (int64_t j = 0; j < columns.samples; ++j) {
          const Position inputColumn = columns.Locate(column, j, in[kWidth]);
          for (int32_t channel = 0; channel < in[kChannel]; ++channel) {
            sums[channel] += InterpolatePixels(x, in, batch, inputRow, inputColumn, channel);
          }
        }
      }
    };

    // The result has an image for each box.
    for (int64_t i = 0; i < out[kBatch]; ++i, box += kCoordinates) {
      // An index outside the batch stands for its first or last image.
      const int32_t imageIndex = call.inputs[2]->As<int32_t>()[i];
      const int64_t batch = std::clamp(imageIndex, 0, in[kBatch] - 1);
      const Cells columns(box[0], box[2], call.attributes.sampling.widthRatio, out[kWidth],
                          maxSamples.width, /*isFixed=*/window.width != 0);
      const Cells rows(box[1], box[3], call.attributes.sampling.heightRatio, out[kHeight],
                       maxSamples.height, /*isFixed=*/window.height != 0);

      for (int64_t row = 0; row < out[kHeight]; ++row) {
        for (int64_t column = 0; column < out[kWidth]; ++column) {
          sumCell(batch, rows, row, columns, column);
          for (const double sum : sums) {
            y.Set(element++, static_cast<float>(sum / rows.samples / columns.samples));
          }
        }
      }
    }
  });
}

// Returns why kInstanceNorm can't be computed on these operands, or nullptr if it can.
const char* CheckInstanceNorm(const Call& call) {
  const Shape& x = call.input().shape;
  const Tensor &gamma = *call.inputs[1], &beta = *call.inputs[2];
  for (const Tensor* tensor : {&gamma, &beta, call.outputs[0]}) {
    if (!IsFloat(tensor->type) || tensor->type != call.input().type) return kWrongTypes;
  }
  // gamma and beta have one element for all channels, or one for each.
  const auto fits = [&](const Tensor& tensor) {
    return tensor.Count() == 1 || tensor.Count() == x[kChannel];
  };
  const bool areShapesRight =
      x.rank() == 4 && x == call.result().shape && fits(gamma) && fits(beta);
  return areShapesRight ? nullptr : kWrongShapes;
}

namespace {

// Returns the means and the variances of several neighbouring channels of an image. Element `begin`
// of x is the first of these channels in the first pixel, and each further pixel lies `step`
// elements farther, up to `end`. `zeros` is an array with a 0 for each of the channels.
template <class T, class Numbers>
std::pair<Numbers, Numbers> GetMeansAndVariances(const Elements<T>& x, int64_t begin, int64_t end,
                                                 int64_t step, const Numbers& zeros) {
  const auto pixels = static_cast<double>((end - begin + step - 1) / step);
  Numbers means = zeros;
  for (int64_t pixel = begin; pixel < end; pixel += step) {
    for (size_t c = 0; c < means.size(); ++c) means[c] += x[pixel + c];
  }
  for (double& mean : means) mean /= pixels;

  // The variance is the mean of the squared distances from the mean.
  Numbers variances = zeros;
  for (int64_t pixel = begin; pixel < end; pixel += step) {
    for (size_t c = 0; c < means.size(); ++c) {
      const double distance = x[pixel + c] - means[c];
      variances[c] += distance * distance;
    }
  }
  for (double& variance : variances) variance /= pixels;
  return {means, variances};
}

}  // namespace

// Computes kInstanceNorm: shifts and scales each channel of each image so that its pixels have a
// mean of 0 and a variance of 1. Then multiplies them by the channel's gamma and adds its beta.
void InstanceNorm(const Call& call) {
  const Shape& shape = call.input().shape;
  const int64_t channels = shape[kChannel];
  const int64_t imageSize = shape.Count(kHeight, kChannel) * channels;  // in elements
  WithElements<float, Float16>(call.input(), [&]<class T>(Elements<T> x) {
    const Elements<T> gammas(*call.inputs[1]), betas(*call.inputs[2]), y(call.result());
    // All channels can share one gamma or beta. Then the step from channel to channel is 0.
    const int64_t gammaStep = call.inputs[1]->Count() > 1 ? 1 : 0;
    const int64_t betaStep = call.inputs[2]->Count() > 1 ? 1 : 0;

    for (int64_t image = 0; image < shape[kBatch]; ++image) {
      const int64_t end = (image + 1) * imageSize;
      // Compute several neighbouring channels at once, from channel `first` on. `zeros` is an array
      // with a 0 for each of them.
      ForEachGroup(channels, [&](int64_t first, const auto zeros) {
        const int64_t begin = image * imageSize + first;
        const auto [means, variances] = GetMeansAndVariances(x, begin, end, channels, zeros);
        auto factors = zeros;
        for (size_t c = 0; c < zeros.size(); ++c) {
          const double deviation = std::sqrt(variances[c] + call.attributes.epsilon);
          factors[c] = gammas[(first + c) * gammaStep] / deviation;
        }
        for (int64_t pixel = begin; pixel < end; pixel += channels) {
          for (size_t c = 0; c < zeros.size(); ++c) {
            const double scaled = (x[pixel + c] - means[c]) * factors[c];
            y.Set(pixel + c, static_cast<float>(scaled + betas[(first + c) * betaStep]));
          }
        }
      });
    }
  });
}

}  // namespace quiren::kernels
