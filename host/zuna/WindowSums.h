// What every convolution is: sums of products over the windows of a picture.
#pragma once

#include "host/zuna/Tensor.h"

namespace quiren::host::zuna {

// One axis of the windows.
struct Axis {
  uint32_t before = 0, after = 0;  // the picture's padding
  uint32_t inserted = 0;           // between its rows or columns
  uint32_t step = 1, dilation = 1, taps = 1;

  uint32_t GetPaddedExtent(uint32_t extent) const {
    return before + (extent - 1) * (inserted + 1) + 1 + after;
  }
  uint32_t CountWindows(uint32_t extent) const {
    const int64_t room = int64_t{GetPaddedExtent(extent)} - (taps - 1) * dilation - 1;
    return room < 0 ? 0 : room / step + 1;
  }
};

struct Windows {
  Axis y, x;
  Axis layer = {};  // of a body whose layers are the pictures; else each of them stands alone
};

// The sum of a chunk can't overflow: 2^15 products of two numbers below 2^8.
inline int32_t MultiplyAndAdd(const int16_t* a, const int16_t* b, size_t count) {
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

// A weight of 0 adds nothing, whatever it meets.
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

// A filter's weights, by output, layer, row, column and input. A depthwise one has no inputs: each
// channel has a number of outputs of its own.
template <class Element>
struct Filter {
  uint32_t outputs;
  bool isDepthwise = false;
  uint32_t outputsPerChannel = 1;
  std::vector<Element> weights;
};

template <class Element, class Sum>
class WindowSums {
 public:
  WindowSums(const Windows& windows, Filter<Element> filter, Element padding)
      : windows_(windows), filter_(std::move(filter)), padding_(padding), sums_(filter_.outputs) {
    if (filter_.isDepthwise) OrderByTap();
  }

  // scale(sum, output) gives what is rounded.
  template <class Scale>
  Tensor operator()(const Tensor& input, Type type, float zeroPoint, const Scale& scale) {
    const Extents& from = input.extents;
    const uint32_t layers = windows_.layer.CountWindows(from.batches);
    const uint32_t rows = windows_.y.CountWindows(from.rows);
    const uint32_t columns = windows_.x.CountWindows(from.columns);
    Tensor result(type, {layers, rows, columns, filter_.outputs});
    const Rounding round(type, zeroPoint);
    std::vector<PaddedPicture> pictures(
        windows_.layer.taps, PaddedPicture(windows_, from, filter_.outputsPerChannel, padding_));
    std::vector<double> numbers(filter_.outputs);
    float* pixel = result.values.data();
    for (uint32_t layer = 0; layer < layers; ++layer) {
      for (uint32_t tap = 0; tap < pictures.size(); ++tap) {
        const uint32_t source = layer + tap - windows_.layer.before;  // wraps before the first
        if (source < from.batches) {
          pictures[tap].Fill(windows_, input, source);
        } else {
          std::ranges::fill(pictures[tap].values, padding_);
        }
      }
      for (uint32_t r = 0; r < rows; ++r) {
        for (uint32_t c = 0; c < columns; ++c) {
          Gather(pictures, r * windows_.y.step, c * windows_.x.step);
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
  // With all that is read around and between its pixels.
  struct PaddedPicture {
    uint32_t columns, channels;
    std::vector<Element> values;

    PaddedPicture(const Windows& windows, const Extents& extents, uint32_t outputsPerChannel,
                  Element padding)
        : columns(windows.x.GetPaddedExtent(extents.columns)),
          channels(extents.channels * outputsPerChannel),
          values(
              LimitSize(double{1} * windows.y.GetPaddedExtent(extents.rows) * columns * channels),
              padding) {}

    const Element* GetPixel(uint32_t row, uint32_t column) const {
      return &values[(uint64_t{row} * columns + column) * channels];
    }

    // The border stays as it is.
    void Fill(const Windows& windows, const Tensor& input, uint32_t batch) {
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

  // Depthwise filters come with all taps of an output side by side.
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

  void Gather(const std::vector<PaddedPicture>& pictures, uint32_t row, uint32_t column) {
    window_.clear();
    for (const PaddedPicture& picture : pictures) {
      for (uint32_t y = 0; y < windows_.y.taps; ++y) {
        for (uint32_t x = 0; x < windows_.x.taps; ++x) {
          const Element* pixel =
              picture.GetPixel(row + y * windows_.y.dilation, column + x * windows_.x.dilation);
          window_.insert(window_.end(), pixel, pixel + picture.channels);
        }
      }
    }
  }

  void SumWindow() {
    const Element* weights = filter_.weights.data();
    for (Sum& sum : sums_) {
      sum = MultiplyAndAdd(window_.data(), weights, window_.size());
      weights += window_.size();
    }
  }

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
  std::vector<Element> window_;
  std::vector<Sum> sums_;
};

}  // namespace quiren::host::zuna
