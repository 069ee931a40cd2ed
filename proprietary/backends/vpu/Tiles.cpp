#include "proprietary/backends/vpu/Tiles.h"

#include <utility>

namespace quiren::vpu {
namespace {

// AlignBuffer() makes each of two buffers up to 63 bytes larger.
constexpr uint32_t kAlignmentReserve = 2 * 64;

}  // namespace

Dims3 FindTile(const Dims3& whole, uint64_t available, uint64_t row, uint64_t column,
               uint64_t element) {
  return FindTile(whole, available / row, available / column, available / element);
}

Dims3 FindTile(const Dims3& whole, uint64_t rows, uint64_t columns, uint64_t elements) {
  const auto h = static_cast<uint32_t>(std::min<uint64_t>(whole.h, rows));
  if (h >= 2) return {whole.d, whole.w, h};
  const auto w = static_cast<uint32_t>(std::min<uint64_t>(whole.w, columns));
  if (w >= 2) return {whole.d, w, 1};
  return {static_cast<uint32_t>(std::clamp<uint64_t>(elements, 1, whole.d)), 1, 1};
}

Dims4 CutTile(const Dims4& whole, uint32_t keptAxes, uint64_t available, uint32_t resultSize) {
  uint32_t tile[] = {whole.d, whole.w, whole.h, whole.n};
  const auto isKept = [keptAxes](int axis) { return keptAxes >> axis & 1; };
  for (int axis = 3; axis >= 0; --axis) {
    if (isKept(axis)) continue;
    const uint32_t extent = std::exchange(tile[axis], 1);

    // The memory that the tile takes for each element of this axis.
    uint64_t elements = 1, results = resultSize;
    for (int i = 0; i < 4; ++i) {
      elements *= tile[i];
      if (!isKept(i)) results *= tile[i];
    }

    const uint64_t fitting = std::min<uint64_t>(extent, available / (elements + results));
    if (fitting < 2) continue;  // keep one, and cut the next axis
    tile[axis] = static_cast<uint32_t>(fitting);
    break;
  }
  return {tile[0], tile[1], tile[2], tile[3]};
}

std::optional<TilePlan> PlanInPlaceTiles(const Dims3& whole, uint32_t batch, uint32_t bank,
                                         uint32_t tables, bool triesWhole) {
  const uint64_t wholeSize = AlignBuffer(CountElements(whole)) * (batch > 1 ? 2 : 1) + tables;
  if (triesWhole && wholeSize <= bank) return TilePlan{whole, static_cast<uint32_t>(wholeSize)};

  // Each element takes a byte in both buffers.
  const uint64_t available = SubtractReserve(bank, kAlignmentReserve + tables);
  const uint64_t element = 2, column = element * whole.d;
  const Dims3 tile = FindTile(whole, available, column * whole.w, column, element);
  const uint64_t tiledSize = 2 * AlignBuffer(CountElements(tile)) + tables;
  if (tiledSize > bank) return std::nullopt;
  return TilePlan{tile, static_cast<uint32_t>(tiledSize)};
}

std::optional<TilePlan> PlanPairedTiles(const Dims3& whole, uint32_t batch, uint32_t elementSize,
                                        const LocalMemory& memory) {
  const uint32_t bank = memory.GetSmaller().size;
  const auto getSize = [=](const Dims3& tile) {
    return AlignBuffer(CountElements(tile) * elementSize);
  };
  if (batch == 1 && getSize(whole) <= bank) {
    return TilePlan{whole, static_cast<uint32_t>(getSize(whole))};
  }

  // The bank holds the operand's tile and that of the result.
  const uint64_t element = 2 * elementSize, column = element * whole.d;
  const uint64_t available = SubtractReserve(bank, kAlignmentReserve);
  const Dims3 tile = FindTile(whole, available, column * whole.w, column, element);
  if (2 * getSize(tile) > bank) return std::nullopt;
  return TilePlan{tile, static_cast<uint32_t>(2 * getSize(tile))};
}

}  // namespace quiren::vpu
