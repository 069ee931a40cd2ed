#pragma once

#include <cstdint>
#include <vector>

#include "qir/Tensor.h"

// How the accelerator wants its filters. They are made of units of 16 bits: one input channel, or
// two of 8 bits. A layout says where the unit of an output, a row, a column and an input lies.

namespace quiren::zuna::V1_X {

enum class FilterLayout : uint8_t {
  kStripes,          // 16 outputs side by side, even and odd units in halves of their own
  kFewOutputs,       // up to 8 outputs side by side
  kSeveralRows,      // fully connected, for 2, 4 or 8 rows of input
  kOneRow,           // fully connected, for a single one
  kDepthwise,        // channels side by side
  kDepthMultiplied,  // depthwise with several outputs a channel
};

struct FilterForm {
  FilterLayout layout = FilterLayout::kStripes;
  bool isReversed = false;      // rows and columns from the last to the first
  uint8_t leadingChannels = 0;  // of the input, before the filter's own first one
  uint32_t depthMultiplier = 1;

  auto operator<=>(const FilterForm&) const = default;
};

struct FilterSizes {
  uint32_t blockBytes = 0;  // what a command calls the block of a filter
  uint64_t totalBytes = 0;
};
// `isCompressible` sizes are in steps of 512 bytes, the others in steps of 256. A fully connected
// filter has two extents, all others four.
FilterSizes GetFilterSizes(const qir::Shape& filter, const FilterForm& form, bool isCompressible);

struct PackedFilter {
  bool IsCompressed() const { return !bitmap.empty(); }

  llvm::MutableArrayRef<uint8_t> data;
  // A bit for each unit of `data` as it was: those with a 0 are left out, the others of each 512
  // bytes moved together at their start. Empty when that wouldn't save anything.
  std::vector<uint8_t> bitmap;
  uint16_t commonUnit = 0;  // what was left out
};

// An ERROR line, and false, for element types that the accelerator has no filters of, and for
// filters that the layout can't hold.
bool CanPackFilter(const qir::Shape& filter, const FilterForm& form);
// `memory` holds zeros, as many as GetFilterSizes says for filters that may be compressed or not.
PackedFilter PackFilter(const qir::Constant& filter, const FilterForm& form, bool mayCompress,
                        llvm::MutableArrayRef<uint8_t> memory);

}  // namespace quiren::zuna::V1_X
