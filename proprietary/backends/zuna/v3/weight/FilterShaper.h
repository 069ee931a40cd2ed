#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include "proprietary/backends/zuna/v3/dialect/Modes.h"
#include "qir/Parameters.h"
#include "qir/Shape.h"

// The convolution engine of ZUNA 3.0 consists of sixteen lanes, which each compute some of the
// outputs. A lane reads 16 bytes of the filter at a time, and all lanes together read 256 bytes,
// which are called a row. In memory, all weights for lane 0 come first, then those for lane 1, and
// so on. A shaper is an object that brings them into this order.

namespace quiren::zuna::V3_0 {

// What the layout of a filter depends on.
struct FilterForm {
  mlir::zuna::V3_0::ConvMode mode = mlir::zuna::V3_0::ConvMode::Conv;
  mlir::zuna::V3_0::ConvWeightMode weightMode = mlir::zuna::V3_0::ConvWeightMode::Wgt1OC;
  qir::DataType activation = qir::DataType::Invalid;
  NNSize stride = {1, 1};  // 1 for dilated convolutions; not used for transposed ones
  // How many filters one tensor holds. A transposed convolution has one for each phase: 4 if its
  // stride is 2 x 2, for example. A 3-D convolution has one for each position along the filter's
  // depth. Other convolutions have one.
  uint32_t slices = 1;
  // How many other channels lie before the convolution's input in memory, in the same 16 bytes as
  // the first input channel. The engine reads them, too, since it always reads 16 bytes at once.
  uint8_t leadingChannels = 0;

  bool operator==(const FilterForm&) const = default;
};

// The tiles of output channels that the convolution computes one after the other. A compressed
// filter is cut in the same way, so that the weights of each tile can be loaded by themselves.
struct FilterTiles {
  uint32_t tileC = 0;           // output channels of each later tile; the last can have fewer
  uint32_t firstTileC = 0;      // output channels of the first tile
  bool leavesOutZeros = false;  // otherwise, compression leaves out the most frequent value

  bool operator==(const FilterTiles&) const = default;
};

// A filter without one of its values, usually the most frequent one.
struct CompressedFilter {
  std::vector<uint8_t> bytes;
  uint16_t leftOut = 0;    // the value that was left out: a byte, or a half-precision number
  uint32_t tileRows = 0;   // rows of each tile; all tiles take as many as the largest one needs
  uint32_t totalRows = 0;  // rows of all tiles
};

class FilterShaperBase {
 public:
  virtual ~FilterShaperBase() = default;

  virtual uint32_t GetNumRows() const = 0;
  // Returns how many rows the weights for one group of output channels take. The lanes compute the
  // channels of a group together. For a depthwise filter, returns the number of all rows.
  virtual uint32_t GetRowsPerGroup() const = 0;
  uint64_t GetSizeInBytes() const { return uint64_t{GetNumRows()} * 256; }

  // Writes the filter in its new order to `destination`, which must have room for GetSizeInBytes()
  // bytes. `weights` are those of the whole filter, with the type that it has in the graph.
  virtual void Write(const void* weights, uint8_t* destination) const = 0;
  // Returns the filter without its most frequent value, or without zeros if `tiles.leavesOutZeros`
  // is set. Returns std::nullopt if the layout can't be compressed.
  virtual std::optional<CompressedFilter> Compress(const void* /*weights*/,
                                                   const FilterTiles& /*tiles*/) const {
    return std::nullopt;
  }
};

// Returns the shaper for a filter. Returns nullptr and logs an error if there is no layout for it.
std::unique_ptr<FilterShaperBase> CreateFilterShaper(const qir::Shape& filter,
                                                     const FilterForm& form);

}  // namespace quiren::zuna::V3_0
