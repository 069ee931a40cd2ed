// Computes the core of every convolution of a ZUNA: for each window of an image, the sum of the
// products of its pixels and the filter's weights.
#pragma once

#include "host/zuna/Tensor.h"

namespace quiren::host::zuna {

// The windows of a convolution along one axis, such as the height of an image. In the padded image,
// they lie `step` rows apart, and each has `taps` rows, which are `dilation` rows apart.
struct Axis {
  uint32_t before = 0, after = 0;  // padding at the image's edges
  uint32_t inserted = 0;           // rows or columns of padding between two of the image's
  uint32_t step = 1, dilation = 1;
  uint32_t taps = 1;  // extent of the filter

  // Returns the extent of the image with its padding.
  uint32_t GetPaddedExtent(uint32_t extent) const {
    return before + (extent - 1) * (inserted + 1) + 1 + after;
  }
  uint32_t CountWindows(uint32_t extent) const {
    if (extent == 0) return 0;
    const int64_t room = int64_t{GetPaddedExtent(extent)} - (taps - 1) * dilation - 1;
    return room < 0 ? 0 : room / step + 1;
  }
};

// The windows of a convolution.
struct Windows {
  Axis y, x;
  // In a 3D convolution, the images of a batch are the layers of a volume, and windows span several
  // layers. Otherwise each image is convolved by itself. Only `before`, `after` and `taps` may be
  // set here.
  Axis layer = {};
};

// Returns the sum of the products a[i] * b[i]. Like the accelerator's sums of 8-bit data, it wraps
// around at 32 bits.
inline int32_t MultiplyAndAdd(const int16_t* a, const int16_t* b, size_t count) {
  // The signed sum of a chunk can't overflow: each product is at most 255 * 255, and 2^15 of them
  // add up to less than 2^31.
  constexpr size_t kChunk = 1 << 15;
  uint32_t total = 0;
  for (size_t first = 0; first < count; first += kChunk) {
    int32_t sum = 0;
    for (size_t i = first; i < std::min(count, first + kChunk); ++i) sum += a[i] * b[i];
    total += static_cast<uint32_t>(sum);
  }
  return static_cast<int32_t>(total);
}

inline int64_t MultiplyAndAdd(const int32_t* a, const int32_t* b, size_t count) {
  int64_t sum = 0;
  for (size_t i = 0; i < count; ++i) sum += int64_t{a[i]} * b[i];
  return sum;
}

// A weight b[i] of 0 adds nothing, even if a[i] is infinite or a NaN.
inline float MultiplyAndAdd(const float* a, const float* b, size_t count) {
  constexpr size_t kLanes = 16;
  float sums[kLanes] = {};
  size_t i = 0;
  for (; i + kLanes <= count; i += kLanes) {
    for (size_t j = 0; j < kLanes; ++j) sums[j] += b[i + j] == 0 ? 0 : a[i + j] * b[i + j];
  }
  for (; i < count; ++i) sums[i % kLanes] += b[i] == 0 ? 0 : a[i] * b[i];
  float sum = 0;
  for (const float part : sums) sum += part;
  return sum;
}

// A filter. Its weights are in the order output, layer, row, column, input. Only the filter of a 3D
// convolution has several layers. In a depthwise filter, each output reads a single channel, and
// each channel has `outputsPerChannel` outputs.
template <class Element>
struct Filter {
  uint32_t outputs;
  bool isDepthwise = false;
  uint32_t outputsPerChannel = 1;
  std::vector<Element> weights;
};

// Convolves images with a filter. `Element` is the type of the numbers that are multiplied, and
// `Sum` that of the sums of their products.
template <class Element, class Sum>
class WindowSums {
 public:
  // `padding` is the value of the rows and columns around the image, and of those that are inserted
  // between its pixels.
  WindowSums(const Windows& windows, Filter<Element> filter, Element padding)
      : windows_(windows), filter_(std::move(filter)), padding_(padding), sums_(filter_.outputs) {
    if (filter_.isDepthwise) OrderByTap();
  }

  // Returns the convolution of `input`. For each sum, calls scale(sum, output channel) and converts
  // the result to `type` with the zero point `zeroPoint`.
  template <class Scale>
  Tensor operator()(const Tensor& input, Type type, float zeroPoint, const Scale& scale) {
    const Extents& from = input.extents;
    const uint32_t layers = windows_.layer.CountWindows(from.batches);
    const uint32_t rows = windows_.y.CountWindows(from.rows);
    const uint32_t columns = windows_.x.CountWindows(from.columns);
    Tensor result(type, {layers, rows, columns, filter_.outputs});
    const Rounding round(type, zeroPoint);
    std::vector<PaddedImage> images(
        windows_.layer.taps, PaddedImage(windows_, from, filter_.outputsPerChannel, padding_));
    std::vector<double> numbers(filter_.outputs);
    float* pixel = result.values.data();
    for (uint32_t layer = 0; layer < layers; ++layer) {
      // Prepare the images of the input from which image number `layer` of the result is computed.
      // Only a 3D convolution can need several of them.
      for (uint32_t tap = 0; tap < images.size(); ++tap) {
        // A 3D convolution can have padding before the first image. In this padding, `source` wraps
        // around to a large number.
        const uint32_t source = layer + tap - windows_.layer.before;
        if (source < from.batches) {
          images[tap].CopyImage(windows_, input, source);
        } else {
          std::ranges::fill(images[tap].values, padding_);
        }
      }

      for (uint32_t r = 0; r < rows; ++r) {
        for (uint32_t c = 0; c < columns; ++c) {
          GatherWindow(images, r * windows_.y.step, c * windows_.x.step);
          filter_.isDepthwise ? SumChannels() : SumWindow();
          for (size_t i = 0; i < numbers.size(); ++i) numbers[i] = scale(sums_[i], i);
          round(numbers, pixel);
          pixel += numbers.size();
        }
      }
    }
    return result;
  }

 private:
  // An image with the padding around and between its pixels.
  struct PaddedImage {
    uint32_t columns;
    // The number of channels. For a depthwise filter with several outputs per channel, each channel
    // of the image is repeated for each of its outputs.
    uint32_t channels;
    std::vector<Element> values;

    PaddedImage(const Windows& windows, const Extents& extents, uint32_t outputsPerChannel,
                Element padding)
        : columns(windows.x.GetPaddedExtent(extents.columns)),
          channels(extents.channels * outputsPerChannel),
          values(
              LimitSize(double{1} * windows.y.GetPaddedExtent(extents.rows) * columns * channels),
              padding) {}

    const Element* GetPixel(uint32_t row, uint32_t column) const {
      return &values[(uint64_t{row} * columns + column) * channels];
    }

    // Copies an image of `input` in between the padding, which stays as it is.
    void CopyImage(const Windows& windows, const Tensor& input, uint32_t batch) {
      const Extents& from = input.extents;
      const uint32_t repeat = channels / from.channels;
      const float* source = input.GetPixel(uint64_t{batch} * from.rows * from.columns);
      for (uint32_t r = 0; r < from.rows; ++r) {
        for (uint32_t c = 0; c < from.columns; ++c) {
          const uint64_t row = windows.y.before + r * (windows.y.inserted + 1);
          Element* pixel =
              &values[(row * columns + windows.x.before + c * (windows.x.inserted + 1)) * channels];
          for (uint32_t i = 0; i < from.channels; ++i, ++source) {
            for (uint32_t j = 0; j < repeat; ++j) *pixel++ = *source;
          }
        }
      }
    }
  };

  // Reorders the weights of a depthwise filter: first the weights of all outputs for the first tap,
  // then those for the second tap, and so on. A tap is a position in the filter's window. The
  // numbers in `window_` have the same order, so SumChannels can go through weights and numbers in
  // one loop.
  void OrderByTap() {
    const size_t outputs = filter_.outputs, taps = filter_.weights.size() / outputs;
    std::vector<Element> ordered(filter_.weights.size());
    for (size_t o = 0; o < outputs; ++o) {
      for (size_t tap = 0; tap < taps; ++tap) {
        ordered[tap * outputs + o] = filter_.weights[o * taps + tap];
      }
    }
    filter_.weights = std::move(ordered);
  }

  // Copies the numbers of the window that begins at `row` and `column` to `window_`.
  void GatherWindow(const std::vector<PaddedImage>& images, uint32_t row, uint32_t column) {
    window_.clear();
    for (const PaddedImage& image : images) {
      for (uint32_t y = 0; y < windows_.y.taps; ++y) {
        for (uint32_t x = 0; x < windows_.x.taps; ++x) {
          const Element* pixel =
              image.GetPixel(row + y * windows_.y.dilation, column + x * windows_.x.dilation);
          window_.insert(window_.end(), pixel, pixel + image.channels);
        }
      }
    }
  }

  // Computes `sums_` for a filter whose outputs read all channels.
  void SumWindow() {
    const Element* weights = filter_.weights.data();
    for (Sum& sum : sums_) {
      sum = MultiplyAndAdd(window_.data(), weights, window_.size());
      weights += window_.size();
    }
  }

  // Computes `sums_` for a depthwise filter.
  void SumChannels() {
    std::ranges::fill(sums_, 0);
    for (size_t first = 0; first < window_.size(); first += sums_.size()) {
      const Element *numbers = &window_[first], *weights = &filter_.weights[first];
      for (size_t i = 0; i < sums_.size(); ++i) {
        sums_[i] += weights[i] == 0 ? 0 : Sum{numbers[i]} * weights[i];
      }
    }
  }

  Windows windows_;
  Filter<Element> filter_;
  Element padding_;
  std::vector<Element> window_;  // the current window's numbers
  std::vector<Sum> sums_;        // of the current window, by output
};

}  // namespace quiren::host::zuna
