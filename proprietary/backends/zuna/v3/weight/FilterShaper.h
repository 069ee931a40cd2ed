#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include "proprietary/backends/zuna/v3/dialect/Modes.h"
#include "qir/Parameters.h"
#include "qir/Shape.h"

// Filters in the order of the accelerator's sixteen lanes, which read 16 bytes each at a time: a
// row.

namespace quiren::zuna::V3_0 {

// What decides about the layout of a filter.
struct FilterForm {
  mlir::zuna::V3_0::ConvMode mode = mlir::zuna::V3_0::ConvMode::Conv;
  mlir::zuna::V3_0::ConvWeightMode weightMode = mlir::zuna::V3_0::ConvWeightMode::Wgt1OC;
  qir::DataType activation = qir::DataType::Invalid;
  NNSize stride = {1, 1};  // 1 for dilated convolutions; transposed ones don't read it
  // The filter's outputs are so many filters, one for each phase of a transposed convolution, or
  // layers, of a 3-D one.
  uint32_t slices = 1;
  uint8_t leadingChannels = 0;  // of the input, before the filter's own first one

  bool operator==(const FilterForm&) const = default;
};

// Compression cuts a filter where the convolution will.
struct FilterTiles {
  uint32_t tileC = 0;       // outputs of each tile
  uint32_t firstTileC = 0;  // of the first one
  bool pruned = false;      // leave out zeros, whatever is most frequent
};

struct CompressedFilter {
  std::vector<uint8_t> bytes;
  uint16_t leftOut = 0;    // a byte, or the bits of a half
  uint32_t tileRows = 0;   // of the largest tile; all take as much
  uint32_t totalRows = 0;  // of all tiles
};

class FilterShaperBase {
 public:
  virtual ~FilterShaperBase() = default;

  virtual uint32_t GetNumRows() const = 0;
  // Of the outputs that the lanes compute at once.
  virtual uint32_t GetRowsPerGroup() const = 0;
  uint64_t GetSizeInBytes() const { return uint64_t{GetNumRows()} * 256; }

  // Writes all of these bytes. The weights are those of the whole filter, in its own type.
  virtual void Write(const void* weights, uint8_t* destination) const = 0;
  // Nothing for layouts that are never compressed.
  virtual std::optional<CompressedFilter> Compress(const void* /*weights*/,
                                                   const FilterTiles& /*tiles*/) const {
    return std::nullopt;
  }
};

// Null, and an ERROR line, for a filter that no layout holds.
std::unique_ptr<FilterShaperBase> CreateFilterShaper(const qir::Shape& filter,
                                                     const FilterForm& form);

}  // namespace quiren::zuna::V3_0
