#pragma once

#include <llvm/ADT/ArrayRef.h>
#include <llvm/ADT/SmallVector.h>

#include <algorithm>

#include "quiren/proprietary/kipu/Operation.h"

namespace quiren::kipu {

// A view of a Shape or of TileExtents, for functions that only read them.
using Extents = llvm::ArrayRef<int32_t>;

// Like Shape, but without a heap allocation for up to four dimensions: a network has thousands of
// tiles.
struct TileExtents : llvm::SmallVector<int32_t, 4> {
  using SmallVector::SmallVector;
  TileExtents(Extents extents) : SmallVector(extents.begin(), extents.end()) {}
  TileExtents(const Shape& shape) : TileExtents(Extents(shape)) {}
  operator Shape() const { return Shape(begin(), end()); }

  bool operator==(const TileExtents& other) const { return std::ranges::equal(*this, other); }
  bool operator==(const Shape& other) const { return std::ranges::equal(*this, other); }
};

// TilePart and TileBorders hold the same as TileRegion and Borders, the types that the operation
// libraries use, but need no heap allocation for up to four dimensions.
struct TilePart {
  TileExtents shape, offset;
};
struct TileBorders : llvm::SmallVector<Borders::value_type, 4> {
  using SmallVector::SmallVector;
  TileBorders(const Borders& borders) : SmallVector(borders.begin(), borders.end()) {}
  operator Borders() const { return Borders(begin(), end()); }
};

}  // namespace quiren::kipu
