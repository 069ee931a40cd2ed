#include "host/xrp/dsp/Filter.h"

#include <algorithm>
#include <cstring>

namespace quiren::host::xrp {
namespace {

constexpr uint64_t Align(uint64_t count, uint64_t unit) { return (count + unit - 1) / unit * unit; }

// Reads a filter from its first byte to its last. The filter has a weight for each output and each
// tap. A tap is a combination of row, column and input.
class Reader {
 public:
  Reader(const FilterShape& shape, std::span<const uint8_t> stored)
      : shape_(shape),
        stored_(stored),
        taps_(uint64_t{1} * shape.height * shape.width * shape.inputs) {
    filter_.weights.resize(shape.outputs * taps_);
    filter_.table.resize(uint64_t{1} * shape.tableRows * shape.outputs);
  }

  Filter Read() {
    const uint64_t groupSize = shape_.outputs / shape_.groups;
    for (uint64_t groupBegin = 0; groupBegin < shape_.outputs; groupBegin += groupSize) {
      for (uint64_t i = 0; i < groupSize; i += shape_.tile) {
        ReadTile(groupBegin + i, std::min<uint64_t>(shape_.tile, groupSize - i));
      }
    }
    return std::move(filter_);
  }

 private:
  // Returns the next `count` bytes, and goes on behind them.
  const uint8_t* Take(uint64_t count) {
    Require(count <= stored_.size() - std::min<uint64_t>(next_, stored_.size()),
            "the filter is too small", Code::kOutsideOfBuffer);
    next_ += count;
    return &stored_[next_ - count];
  }

  uint64_t GetTap(uint64_t row, uint64_t column, uint64_t input) const {
    return (row * shape_.width + column) * shape_.inputs + input;
  }
  // Reads the weights of `count` outputs, from number `first` on, for a single tap.
  void ReadTap(uint64_t first, uint64_t count, uint64_t tap) {
    const uint8_t* from = Take(count);
    const uint64_t step = shape_.isDepthwise ? 1 : taps_;
    uint8_t* to =
        &filter_.weights[shape_.isDepthwise ? tap * shape_.outputs + first : first * taps_ + tap];
    for (uint64_t i = 0; i < count; ++i) to[i * step] = from[i];
  }

  // Reads the weights of a tile, which consists of `count` outputs from number `first` on.
  void ReadTile(uint64_t first, uint64_t count) {
    switch (shape_.layout) {
      case FilterLayout::kPlain:
        for (uint64_t i = first; i < first + count; ++i) {
          std::copy_n(Take(taps_), taps_, &filter_.weights[i * taps_]);
        }
        break;
      case FilterLayout::kByInput:
        for (uint64_t i = first; i < first + count; ++i) {
          for (uint64_t input = 0; input < shape_.inputs; ++input) {
            for (uint64_t row = 0; row < shape_.height; ++row) {
              for (uint64_t column = 0; column < shape_.width; ++column) {
                ReadTap(i, 1, GetTap(row, column, input));
              }
            }
          }
        }
        break;
      case FilterLayout::kTiles:
      case FilterLayout::kDenseTiles:
        for (uint64_t tap = 0; tap < taps_; ++tap) {
          ReadTap(first, count, tap);
          if (shape_.layout == FilterLayout::kTiles) next_ += Align(count, 64) - count;
        }
        break;
      case FilterLayout::kTilesByInput:
        for (uint64_t input = 0; input < shape_.inputs; ++input) {
          for (uint64_t column = 0; column < shape_.width; ++column) {
            for (uint64_t row = 0; row < shape_.height; ++row) {
              ReadTap(first, count, GetTap(row, column, input));
              next_ += shape_.tile - count;
            }
          }
        }
        break;
      case FilterLayout::kTwoHalves:
        for (uint64_t i = 0; i < count; i += 64) {
          ReadTwoHalves(first + i, std::min<uint64_t>(64, count - i));
        }
        break;
      case FilterLayout::kReversed:
        ReadReversed(first, count);
        break;
    }
  }

  // Reads the weights of `count` outputs, at most 64, from a filter with FilterLayout::kTwoHalves.
  // `first` is the number of the first output. Each row of the filter is split between two halves.
  // For example, if a row has 8 taps, the first half has the taps 0, 1, 4 and 5, and the second
  // half has 2, 3, 6 and 7.
  void ReadTwoHalves(uint64_t first, uint64_t count) {
    // Rows are padded to a multiple of 4 taps, and all rows together to a multiple of 8.
    const uint64_t rowTaps = shape_.width * uint64_t{shape_.inputs};
    const uint64_t paddedRow = Align(rowTaps, 4), allTaps = Align(paddedRow * shape_.height, 8);
    for (const uint64_t half : {0, 1}) {
      for (uint64_t row = 0; row < shape_.height; ++row) {
        for (uint64_t tap = 0; tap < paddedRow; ++tap) {
          if (tap / 2 % 2 != half) continue;
          if (tap < rowTaps) {
            ReadTap(first, count, row * rowTaps + tap);
          } else {
            next_ += count;
          }
        }
      }
      next_ += (allTaps - paddedRow * shape_.height) / 2 * count;
    }
  }

  // Reads a tile with FilterLayout::kReversed: for each output, the pixels of the filter from the
  // last one to the first. Behind them follows the part of Filter::table for the tile's outputs.
  void ReadReversed(uint64_t first, uint64_t count) {
    for (uint64_t i = first; i < first + count; ++i) {
      for (uint64_t pixel = taps_ / shape_.inputs; pixel-- > 0;) {
        std::copy_n(Take(shape_.inputs), shape_.inputs,
                    &filter_.weights[i * taps_ + pixel * shape_.inputs]);
      }
    }
    next_ += Align(count * taps_, 4) - count * taps_;  // padding
    for (uint64_t row = 0; row < shape_.tableRows; ++row) {
      const size_t size = count * sizeof(int32_t);
      std::memcpy(&filter_.table[row * shape_.outputs + first], Take(size), size);
    }
  }

  const FilterShape& shape_;
  std::span<const uint8_t> stored_;
  uint64_t taps_;      // the number of taps
  uint64_t next_ = 0;  // the offset of the next byte to read
  Filter filter_;
};

}  // namespace

Filter ReadFilter(const FilterShape& shape, std::span<const uint8_t> stored) {
  Require(shape.groups > 0 && shape.outputs % shape.groups == 0, "its groups have no equal share");
  // All layouts have at least a byte for each weight. So after this check, products of these
  // numbers can't overflow.
  Require(Count(shape.outputs, shape.height, shape.width, shape.inputs) <= stored.size(),
          "the filter is too small", Code::kOutsideOfBuffer);
  return Reader(shape, stored).Read();
}

}  // namespace quiren::host::xrp
