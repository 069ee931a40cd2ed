// Pools, resizing, kRoiAlign and kInstanceNorm. Convolution.cpp has the operations with a filter.

#include "host/kernels/Call.h"
#include "host/kernels/Elements.h"

namespace quiren::kernels {
namespace {

// Rows or columns of an image.
struct Span {
  int64_t begin, end;

  int64_t Count() const { return end - begin; }
};

// Returns the rows or columns of a pool's window that lie inside the image. The window begins at
// `begin`, which is negative in the padding before the image. `extent` is the height or width of
// the image.
Span ClipWindow(int64_t begin, int64_t length, int64_t extent) {
  const int64_t end = begin + length;
  return {std::clamp<int64_t>(begin, 0, extent), std::clamp<int64_t>(end, 0, extent)};
}

// A position between two neighbouring rows or columns of an image. `fraction` is 0 at the first of
// them and 1 at the second. At the end of the image, both are the last row or column.
struct Position {
  int64_t first, second;
  float fraction;
};

// Returns the rows or columns that a coordinate lies between. The first one has its centre at 0,
// and the others follow at 1, 2 and so on. A coordinate beyond the first or last centre is moved
// to that centre.
Position Locate(float coordinate, int64_t extent) {
  const float inside = std::max(0.0f, std::min(static_cast<float>(extent - 1), coordinate));
  const int64_t first = std::min(static_cast<int64_t>(inside), extent - 1);
  return {first, std::min(first + 1, extent - 1), inside - static_cast<float>(first)};
}

float Interpolate(float a, float b, float fraction) { return a + (b - a) * fraction; }

// Returns the index of an element in a batch of images.
int64_t GetElementIndex(const Shape& shape, int64_t batch, int64_t row, int64_t column,
                        int64_t channel) {
  return ((batch * shape[kHeight] + row) * shape[kWidth] + column) * shape[kChannel] + channel;
}

// Returns the value of a channel at a position between four pixels: their mean, in which a pixel
// counts the more the nearer it is.
template <class T>
float InterpolatePixels(const Elements<T>& x, const Shape& shape, int64_t batch,
                        const Position& row, const Position& column, int64_t channel) {
  const auto getPixel = [&](int64_t i, int64_t j) {
    return x[GetElementIndex(shape, batch, i, j, channel)];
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

// The window of a pool: the pixels of image `batch` from which it computes one pixel of its result.
struct Window {
  int64_t batch;
  Span rows, columns;

  int64_t CountPixels() const { return rows.Count() * columns.Count(); }
};

// Combines all pixels in a window, for example by adding them up. Each channel has its own total:
// totals[c] is that of channel `firstChannel` + c, and becomes combine(total, value) for the value
// of each pixel.
template <class T, class Totals, class Combine>
void CombinePixels(const Elements<T>& x, const Shape& shape, const Window& window,
                   int64_t firstChannel, Totals& totals, Combine combine) {
  const auto& [batch, rows, columns] = window;
  for (int64_t row = rows.begin; row < rows.end; ++row) {
    for (int64_t column = columns.begin; column < columns.end; ++column) {
      const int64_t first = GetElementIndex(shape, batch, row, column, firstChannel);
      for (size_t c = 0; c < totals.size(); ++c) totals[c] = combine(totals[c], x[first + c]);
    }
  }
}

// Returns which rows of the image a pool needs for row `i` of its result. Or returns the columns
// for column `i`, if `dimension` is kWidth instead of kHeight.
Span GetWindow(const Call& call, size_t dimension, int64_t i) {
  const Attributes& attributes = call.attributes;
  const bool isHeight = dimension == kHeight;
  const int64_t padding = isHeight ? attributes.padding.top : attributes.padding.left;
  const int64_t stride = isHeight ? attributes.stride.height : attributes.stride.width;
  const int64_t length = isHeight ? attributes.window.height : attributes.window.width;
  return ClipWindow(i * stride - padding, length, call.input().shape[dimension]);
}

// Calls f(window) for each pixel of a pool's result, in their order.
template <class F>
void ForEachWindow(const Call& call, F&& f) {
  const Shape result = call.result().shape;
  for (int64_t batch = 0; batch < result[kBatch]; ++batch) {
    for (int64_t i = 0; i < result[kHeight]; ++i) {
      const Span rows = GetWindow(call, kHeight, i);
      for (int64_t j = 0; j < result[kWidth]; ++j) {
        f(Window{batch, rows, GetWindow(call, kWidth, j)});
      }
    }
  }
}

// Tells how a kind of pool combines the pixels in a window into a single number. For a mean,
// `start` is 0, combine(total, pixel) adds a pixel to the total, and finish(total, pixels) divides
// the total by the number of pixels.
template <class Combine, class Finish>
struct PoolKind {
  double start;
  Combine combine;
  Finish finish;
};

// The least and the greatest number that a pool may write. Others are clamped to them.
struct Bounds {
  float low, high;
};

// Computes one pixel of a pool's result, for each channel by itself. `image` is the shape of x, and
// `kind` is a PoolKind. Writes the pixel to y, from index `element` on.
template <class Kind, class T>
void PoolWindow(const Shape& image, const Bounds& bounds, Kind kind, const Window& window,
                Elements<T> x, Elements<T> y, int64_t element) {
  const int64_t pixels = window.CountPixels();
  // Compute several neighbouring channels at once. ForEachGroup chooses how many, and `totals` has
  // an element for each of them.
  ForEachGroup(image[kChannel], [&](int64_t firstChannel, auto totals) {
    totals.fill(kind.start);
    CombinePixels(x, image, window, firstChannel, totals, kind.combine);
    for (const double total : totals) {
      // A window outside the image has no pixels. Its value is 0 before it is clamped.
      const double value = pixels == 0 ? 0 : kind.finish(total, static_cast<double>(pixels));
      y.Set(element++, std::clamp(static_cast<float>(value), bounds.low, bounds.high));
    }
  });
}

// Computes a pool: combines the pixels in each window into one pixel of the result. `kind` is a
// PoolKind, which tells how.
template <class Kind>
void PoolWindows(const Call& call, Kind kind) {
  // Copy the shape and the bounds, which is faster: otherwise, the code that the C++ compiler makes
  // would read them from `call` again for each window.
  const Shape image = call.input().shape;
  const Bounds bounds{call.attributes.low, call.attributes.high};
  WithElements<float, Float16, uint8_t, int8_t>(call.input(), [&]<class T>(Elements<T> x) {
    const Elements<T> y(call.result());
    int64_t element = 0;  // where the next pixel of the result begins
    ForEachWindow(call, [&](const Window& window) {
      PoolWindow(image, bounds, kind, window, x, y, element);
      element += image[kChannel];
    });
  });
}

}  // namespace

// Computes all kinds of pools: each result comes from the pixels that lie in a window of the image.
void Pool(const Call& call) {
  constexpr double kInfinity = std::numeric_limits<double>::infinity();
  constexpr double kMaxHalfPrecision = 65504;
  const auto invert = [](double number) { return number == 0 ? kMaxHalfPrecision : 1 / number; };

  // Ways to combine the pixels of a window. Each returns the new total after one more pixel.
  const auto add = [](double sum, double pixel) { return sum + pixel; };
  const auto addSquare = [](double sum, double pixel) { return sum + pixel * pixel; };
  const auto takeGreater = [](double greatest, double pixel) { return std::max(greatest, pixel); };
  const auto takeLess = [](double least, double pixel) { return std::min(least, pixel); };

  // Ways to get the result from the total of a window and the number of its pixels.
  const auto keepTotal = [](double total, double) { return total; };
  const auto getMean = [](double sum, double count) { return sum / count; };
  const auto getRootOfMean = [](double sum, double count) { return std::sqrt(sum / count); };
  const auto invertTotal = [=](double total, double) { return invert(total); };
  const auto invertRootOfMean = [=](double sum, double count) {
    return invert(getRootOfMean(sum, count));
  };

  switch (call.op) {
    case Op::kMaxPool:
      return PoolWindows(call, PoolKind{/*start=*/-kInfinity, takeGreater, keepTotal});
    case Op::kMinPool:
      return PoolWindows(call, PoolKind{/*start=*/kInfinity, takeLess, keepTotal});
    case Op::kL2Pool:
      return PoolWindows(call, PoolKind{/*start=*/0, addSquare, getRootOfMean});
    case Op::kRecipSumPool:
      return PoolWindows(call, PoolKind{/*start=*/0, add, invertTotal});
    case Op::kRecipRootPool:
      return PoolWindows(call, PoolKind{/*start=*/0, add, invertRootOfMean});
    default:
      return PoolWindows(call, PoolKind{/*start=*/0, add, getMean});
  }
}

// Returns why an image can't be resized this way, or nullptr if it can.
const char* CheckResize(const Call& call) {
  const Shape& x = call.input().shape;
  const Shape& y = call.result().shape;
  if (!IsReal(call.input().type) || call.input().type != call.result().type) return kWrongTypes;
  if (x.rank() != 4 || y.rank() != 4 || x[kBatch] != y[kBatch] || x[kChannel] != y[kChannel])
    return kWrongShapes;

  // A ratio may be 0. This means that the caller gives no ratio, and Resize computes it from the
  // extents of both images.
  const auto isPossible = [](float ratio) { return ratio >= 0 && std::isfinite(ratio); };
  const Sampling& sampling = call.attributes.sampling;
  const bool fits = isPossible(sampling.widthRatio) && isPossible(sampling.heightRatio);
  return fits ? nullptr : kWrongAttributes;
}

namespace {

// Along a dimension, `results` pixels of a resized image cover `inputs` pixels of the input.
struct ResizeRatio {
  double inputs, results;
};

// Returns the ratio along a dimension. The attributes can say how many pixels of the input one
// pixel of the result covers, by a number in `given` that isn't 0. Otherwise the ratio follows from
// the extents of both images.
ResizeRatio GetResizeRatio(const Call& call, float given, size_t dimension) {
  if (given != 0) return {given, 1};
  const int32_t in = call.input().shape[dimension], out = call.result().shape[dimension];
  // Normally, the ratio is in / out. With aligned corners, it is (in - 1) / (out - 1): the distance
  // from the centre of the first pixel to that of the last one in the input, divided by the same
  // distance in the result. If `out` is 1, the ratio is always in / out.
  const int32_t fewer = call.attributes.sampling.alignCorners && out > 1;
  return {static_cast<double>(in - fewer), static_cast<double>(out - fewer)};
}

// Returns the position in the input that corresponds to row `target` of the resized image. The
// input has `extent` rows. For columns, all parameters count columns instead.
Position LocateInInput(const Call& call, int64_t target, const ResizeRatio& ratio, int64_t extent) {
  const Sampling& sampling = call.attributes.sampling;
  const float half = sampling.halfPixelCenters ? 0.5f : 0;
  // Multiply before dividing, so that whole numbers are exact: from 26 to 44 rows, row 22 lies
  // at 13. A number just below would lead to row 12.
  const auto coordinate =
      static_cast<float>((static_cast<double>(target) + half) * ratio.inputs / ratio.results);
  if (call.op == Op::kResizeNearest) {
    // kResizeNearest takes the row Position::first, which is the coordinate rounded down. With
    // aligned corners, the coordinate must be rounded to the nearest row instead. So add a half
    // first: 2.7 becomes 3.2, which is rounded down to row 3.
    return Locate(sampling.alignCorners ? coordinate + 0.5f : coordinate, extent);
  }
  return Locate(coordinate - half, extent);
}

// Calls f(batch, row, column) for each pixel of a resized image, in their order. `batch` is the
// index of the image, and `row` and `column` tell where the pixel lies in the input.
template <class F>
void ForEachResizedPixel(const Call& call, F&& f) {
  const Sampling& sampling = call.attributes.sampling;
  const Shape& in = call.input().shape;
  const Shape& out = call.result().shape;
  const ResizeRatio heightRatio = GetResizeRatio(call, sampling.heightRatio, kHeight);
  const ResizeRatio widthRatio = GetResizeRatio(call, sampling.widthRatio, kWidth);
  for (int64_t batch = 0; batch < out[kBatch]; ++batch) {
    for (int64_t i = 0; i < out[kHeight]; ++i) {
      const Position row = LocateInInput(call, i, heightRatio, in[kHeight]);
      for (int64_t j = 0; j < out[kWidth]; ++j) {
        const Position column = LocateInInput(call, j, widthRatio, in[kWidth]);
        f(batch, row, column);
      }
    }
  }
}

// Computes kResizeNearest by copying pixels as they are stored. T is the type of their elements.
template <class T>
void CopyNearestPixels(const Call& call) {
  const Shape& in = call.input().shape;
  const T* from = call.input().As<T>();
  T* to = call.result().As<T>();
  ForEachResizedPixel(call, [&](int64_t batch, const Position& row, const Position& column) {
    const T* pixel = from + GetElementIndex(in, batch, row.first, column.first, /*channel=*/0);
    to = std::copy_n(pixel, in[kChannel], to);
  });
}

// Computes kResizeBilinear or kResizeNearest, and clamps and converts each number of the result.
// `x` reads the elements of the input.
template <class T>
void ResizeNumbers(const Call& call, Elements<T> x) {
  const Shape& in = call.input().shape;
  const float low = call.attributes.low, high = call.attributes.high;
  const bool isNearest = call.op == Op::kResizeNearest;
  const int64_t channels = in[kChannel];
  const Elements<T> y(call.result());
  int64_t element = 0;  // of the result, which is written in order
  ForEachResizedPixel(call, [&](int64_t batch, const Position& row, const Position& column) {
    // A position lies between two rows or columns. kResizeNearest takes the first one.
    const int64_t nearest = GetElementIndex(in, batch, row.first, column.first, /*channel=*/0);
    for (int64_t channel = 0; channel < channels; ++channel) {
      const float value =
          isNearest ? x[nearest + channel] : InterpolatePixels(x, in, batch, row, column, channel);
      y.Set(element++, std::clamp(value, low, high));
    }
  });
}

}  // namespace

// Computes kResizeBilinear and kResizeNearest: finds for each pixel of the result where it lies in
// the input, and takes the value there.
void Resize(const Call& call) {
  // kResizeNearest can copy pixels as they are stored if no number changes on the way.
  const bool isClamped = !std::isinf(call.attributes.low) || !std::isinf(call.attributes.high);
  const bool canCopyPixels =
      call.op == Op::kResizeNearest && !isClamped && SameQuantisation(call.input(), call.result());

  // WithElements finds the type T of the elements.
  WithElements<float, Float16, uint8_t, int8_t>(call.input(), [&]<class T>(Elements<T> x) {
    if (canCopyPixels) {
      CopyNearestPixels<T>(call);
    } else {
      ResizeNumbers(call, x);
    }
  });
}

namespace {

// The highest number of samples that kRoiAlign takes along the width or height of a cell.
// EstimateIterations multiplies both numbers of samples by the number of results, and this limit
// keeps the product within 64 bits.
constexpr int32_t kMaxSamples = (1 << 15) - 1;

// Returns whether an operation can ask kRoiAlign for `samples` samples along the width or height of
// a cell. It can also ask for 0: then kRoiAlign chooses the number by the size of the cell.
bool IsPossibleSampleCount(int32_t samples) { return samples >= 0 && samples <= kMaxSamples; }

}  // namespace

// Returns why kRoiAlign can't be computed on these operands, or nullptr if it can. It cuts boxes
// out of images, and makes an image of each.
const char* CheckRoiAlign(const Call& call) {
  const Tensor &images = call.input(), &result = call.result();
  const Tensor &boxes = *call.inputs[1], &imageIndexes = *call.inputs[2];
  if (!IsReal(images.type) || images.type != result.type) return kWrongTypes;
  if (boxes.type != Type::kFloat32 || imageIndexes.type != Type::kInt32) return kWrongTypes;

  if (images.shape.rank() != 4 || result.shape.rank() != 4) return kWrongShapes;
  if (images.shape[kChannel] != result.shape[kChannel]) return kWrongShapes;

  // Each box has four coordinates, and the index of the image that it is cut out of.
  const int64_t boxCount = result.shape[kBatch];
  if (boxes.Count() != boxCount * kCoordinates) return kWrongShapes;
  if (imageIndexes.Count() != boxCount) return kWrongShapes;

  const Sampling& sampling = call.attributes.sampling;
  const auto isPossibleRatio = [](float ratio) { return ratio > 0 && std::isnormal(ratio); };
  if (!isPossibleRatio(sampling.widthRatio)) return kWrongAttributes;
  if (!isPossibleRatio(sampling.heightRatio)) return kWrongAttributes;

  // For kRoiAlign, `window` is the number of samples in the width and height of a cell.
  const Size& samples = call.attributes.window;
  if (!IsPossibleSampleCount(samples.width)) return kWrongAttributes;
  if (!IsPossibleSampleCount(samples.height)) return kWrongAttributes;
  return nullptr;
}

Size MaxSamplesInCell(const Attributes& attributes, const Shape& image, const Shape& result) {
  // `given` is the number of samples in the attributes. If it is 0, RoiAlign takes about one sample
  // for each pixel of a cell's width or height. The limit is then the width or height of a cell in
  // a box that covers the whole image, rounded up to whole pixels. For example, if the image has
  // 100 rows and a box is cut into 10 rows of cells, the limit along the height is 10 samples.
  const auto getSamples = [&](int32_t given, size_t dimension) {
    if (given > 0) return given;
    return std::min(kMaxSamples, (image[dimension] - 1) / result[dimension] + 1);
  };
  return {getSamples(attributes.window.width, kWidth),
          getSamples(attributes.window.height, kHeight)};
}

namespace {

// The rows or columns of cells that kRoiAlign cuts a box into.
struct Cells {
  // The box reaches from coordinate `first` to `last`. A pixel of the image is `ratio` units of
  // these coordinates long. A box shorter than a pixel is made one pixel long. The box is cut into
  // `count` cells of equal length. If `isFixed`, each cell has `maxSamples` samples along its
  // length. Otherwise, it has one for each pixel of its length, rounded up, but at most
  // `maxSamples`. For example, a cell of 2.5 pixels has 3 samples.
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

  float begin, size;  // where the box begins, and how long a cell is, in pixels
  int32_t samples;    // along each cell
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

// Returns the dimensions of the images that kInstanceNorm normalises. `shape` can lack the first
// ones of the four, such as the batch. They count as 1.
static Shape GetImageShape(const Shape& shape) {
  Shape images;
  for (size_t i = shape.rank(); i <= kChannel; ++i) images.Append(1);
  for (int32_t extent : shape) images.Append(extent);
  return images;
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
    return tensor.Count() == 1 || tensor.Count() == GetImageShape(x)[kChannel];
  };
  const bool areShapesRight =
      x.rank() <= 4 && x == call.result().shape && fits(gamma) && fits(beta);
  return areShapesRight ? nullptr : kWrongShapes;
}

namespace {

// Returns the means and the variances of `count` neighbouring channels of an image. In the first
// pixel of the image, the first of these channels is x[first]. In the second pixel, it is
// x[first + channels], and so on.
template <size_t count, class T>
std::pair<std::array<double, count>, std::array<double, count>> GetMeansAndVariances(
    const Elements<T>& x, int64_t first, int64_t pixels, int64_t channels) {
  const auto divisor = static_cast<double>(pixels);
  std::array<double, count> means = {};
  for (int64_t pixel = 0; pixel < pixels; ++pixel) {
    for (size_t c = 0; c < count; ++c) means[c] += x[first + pixel * channels + c];
  }
  for (double& mean : means) mean /= divisor;

  // The variance is the mean of the squared distances from the mean.
  std::array<double, count> variances = {};
  for (int64_t pixel = 0; pixel < pixels; ++pixel) {
    for (size_t c = 0; c < count; ++c) {
      const double distance = x[first + pixel * channels + c] - means[c];
      variances[c] += distance * distance;
    }
  }
  for (double& variance : variances) variance /= divisor;
  return {means, variances};
}

// Returns the gammas or betas of `count` neighbouring channels. `tensor` has one for each channel
// of the image, or a single one that all channels share.
template <size_t count, class T>
std::array<double, count> GetForChannels(const Tensor& tensor, int64_t firstChannel) {
  const Elements<T> elements(tensor);
  const bool isShared = tensor.Count() == 1;
  std::array<double, count> numbers = {};
  for (size_t c = 0; c < count; ++c) {
    numbers[c] = elements[isShared ? 0 : firstChannel + static_cast<int64_t>(c)];
  }
  return numbers;
}

// Computes kInstanceNorm for `count` neighbouring channels of one image, from `firstChannel` on.
// Since the compiler knows `count`, it can compute these channels at once with vector instructions.
template <size_t count, class T>
void NormaliseChannels(const Call& call, const Elements<T>& x, int64_t image,
                       int64_t firstChannel) {
  const Shape shape = GetImageShape(call.input().shape);
  const int64_t pixels = shape.Count(kHeight, kChannel);  // in an image
  const int64_t channels = shape[kChannel];               // elements from one pixel to the next
  // The index in `x` of channel `firstChannel` in the first pixel of the image.
  const int64_t first = GetElementIndex(shape, image, /*row=*/0, /*column=*/0, firstChannel);

  const auto [means, variances] = GetMeansAndVariances<count>(x, first, pixels, channels);
  const auto gammas = GetForChannels<count, T>(*call.inputs[1], firstChannel);
  const auto betas = GetForChannels<count, T>(*call.inputs[2], firstChannel);
  std::array<double, count> factors = {};
  for (size_t c = 0; c < count; ++c) {
    factors[c] = gammas[c] / std::sqrt(variances[c] + call.attributes.epsilon);
  }

  const Elements<T> y(call.result());
  for (int64_t pixel = 0; pixel < pixels; ++pixel) {
    const int64_t element = first + pixel * channels;
    // Compute all results before any is written, so that the compiler can use vector instructions.
    std::array<double, count> results = {};
    for (size_t c = 0; c < count; ++c) {
      results[c] = (x[element + c] - means[c]) * factors[c] + betas[c];
    }
    for (size_t c = 0; c < count; ++c) y.Set(element + c, static_cast<float>(results[c]));
  }
}

}  // namespace

// Computes kInstanceNorm: shifts and scales each channel of each image so that its pixels have a
// mean of 0 and a variance of 1. Then multiplies them by the channel's gamma and adds its beta.
void InstanceNorm(const Call& call) {
  const Shape shape = GetImageShape(call.input().shape);
  WithElements<float, Float16>(call.input(), [&](auto x) {
    for (int64_t image = 0; image < shape[kBatch]; ++image) {
      // Compute several neighbouring channels at once, which is faster. ForEachGroup chooses how
      // many: as many as `group` has elements.
      ForEachGroup(shape[kChannel], [&](int64_t firstChannel, auto group) {
        constexpr size_t kCount = group.size();
        NormaliseChannels<kCount>(call, x, image, firstChannel);
      });
    }
  });
}

}  // namespace quiren::kernels
