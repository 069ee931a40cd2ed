#pragma once

#include <span>
#include <vector>

#include "tests/api/ways/RandomDraft.h"

// The operations that random networks consist of. There is a file for each family of operations, as
// in api/mapping, and a row for each operation in a table at its end.

namespace quiren::test {

struct RandomOperation {
  int32_t type;  // a QuirenOperationCode, or Operation::kExtension
  Needs needs;   // of the tensor that it reads first, `x`
  // Adds the operation, and its other operands. Adds none if `x` doesn't suit it.
  void (*add)(Draft& draft, uint32_t x);
  const char* name = "";  // of an operation of the extension
};

std::span<const RandomOperation> GetRandomArithmetic();
std::span<const RandomOperation> GetRandomConvolutions();
std::span<const RandomOperation> GetRandomDetections();
std::span<const RandomOperation> GetRandomImages();
std::span<const RandomOperation> GetRandomShapes();

// ---- For all families

// The positions of an image's dimensions.
enum ImageAxis { kBatch, kHeight, kWidth, kChannels };

constexpr Needs kAnyNumbers = {};
constexpr Needs kUpTo4Dims = {.maxRank = 4};
constexpr Needs kImage = {.minRank = 4, .maxRank = 4};

// Returns one of the dimensions of `x`, counted from the first one.
inline uint32_t DrawAxis(Draft& draft, uint32_t x) {
  return draft.DrawNumber(0, draft[x].dims.size() - 1);
}

// Adds the number of a dimension of `x`, which sometimes counts from the end.
inline uint32_t AddAxis(Draft& draft, uint32_t x, int32_t axis) {
  const int32_t rank = draft[x].dims.size();
  return draft.AddInt(draft.IsOneIn(4) ? axis - rank : axis);
}

// Returns the input `nchw` of an operation, or none where it is left out. It must be there if
// others follow it.
inline std::vector<uint32_t> DrawNchw(Draft& draft, bool isRequired) {
  if (!isRequired && draft.IsOneIn(2)) return {};
  return {draft.AddFlag(false)};
}

}  // namespace quiren::test
