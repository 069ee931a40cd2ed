#pragma once

#include <cstdint>
#include <vector>

#include "qir/Tensor.h"

// Packing brings the weights of a filter into the order in which the accelerator reads them. They
// are moved in units of 16 bits: normally the weight of one input channel, or the 8-bit weights of
// two. The layout says where the unit lies that belongs to an output channel, a row and column of
// the filter, and an input channel.

namespace quiren::zuna::V1_X {

enum class FilterLayout : uint8_t {
  kStripes,          // 16 output channels side by side; even and odd units are in separate blocks
  kFewOutputs,       // up to 8 output channels side by side
  kSeveralRows,      // fully connected, for a batch of 2, 4 or 8
  kOneRow,           // fully connected, for a batch of 1
  kDepthwise,        // depthwise, channels side by side
  kDepthMultiplied,  // depthwise, with several output channels for each input channel
};

struct FilterForm {
  FilterLayout layout = FilterLayout::kStripes;
  bool isReversed = false;  // whether rows and columns go from the last to the first
  // A command may read some input channels before the first one that it needs. The packed filter
  // may have to contain weights for these channels, too, which add nothing to the result. This is
  // the number of channels with such weights.
  uint8_t leadingChannels = 0;
  uint32_t depthMultiplier = 1;

  auto operator<=>(const FilterForm&) const = default;
};

struct FilterSizes {
  uint32_t blockBytes = 0;  // of each block of the filter; commands hold this size
  uint64_t totalBytes = 0;
};
// Returns the size of a packed filter. It is a multiple of 512 bytes if the filter
// `isCompressible`, and of 256 bytes otherwise. A fully connected filter has two extents, all
// others have four.
FilterSizes GetFilterSizes(const qir::Shape& filter, const FilterForm& form, bool isCompressible);

struct PackedFilter {
  bool IsCompressed() const { return !bitmap.empty(); }

  llvm::MutableArrayRef<uint8_t> data;
  // Compression leaves out the most frequent unit, `commonUnit`. In each piece of 512 bytes, the
  // other units move to the start. The bitmap has a bit for each unit before compression: 0 if
  // it was left out. It is empty when the filter isn't compressed.
  std::vector<uint8_t> bitmap;
  uint16_t commonUnit = 0;
};

// Logs an ERROR and returns false for element types that filters can't have, and for filters with
// too many outputs for the layout.
bool CanPackFilter(const qir::Shape& filter, const FilterForm& form);
// Writes the packed filter to `memory`, which must be zero, and as large as GetFilterSizes says for
// `mayCompress`.
PackedFilter PackFilter(const qir::Constant& filter, const FilterForm& form, bool mayCompress,
                        llvm::MutableArrayRef<uint8_t> memory);

}  // namespace quiren::zuna::V1_X
