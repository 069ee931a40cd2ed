#pragma once

#include <llvm/ADT/ArrayRef.h>
#include <llvm/ADT/SmallVector.h>

#include <algorithm>

#include "quiren/proprietary/kipu/Operation.h"

namespace quiren::kipu {

// For whoever reads a Shape, or what follows.
using Extents = llvm::ArrayRef<int32_t>;

// A Shape that takes no memory of its own, for the thousands of tiles of a network.
struct TileExtents : llvm::SmallVector<int32_t, 4> {
  using SmallVector::SmallVector;
  TileExtents(Extents extents) : SmallVector(extents.begin(), extents.end()) {}
  TileExtents(const Shape& shape) : TileExtents(Extents(shape)) {}
  operator Shape() const { return Shape(begin(), end()); }

  bool operator==(const TileExtents& other) const { return std::ranges::equal(*this, other); }
  bool operator==(const Shape& other) const { return std::ranges::equal(*this, other); }
};

// A TileRegion and Borders in the same way.
struct TilePart {
  TileExtents shape, offset;
};
struct TileBorders : llvm::SmallVector<Borders::value_type, 4> {
  using SmallVector::SmallVector;
  TileBorders(const Borders& borders) : SmallVector(borders.begin(), borders.end()) {}
  operator Borders() const { return Borders(begin(), end()); }
};

}  // namespace quiren::kipu
