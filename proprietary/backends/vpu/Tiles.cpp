#include "proprietary/backends/vpu/Tiles.h"

namespace quiren::vpu {

Dims3 FindTile(const Dims3& whole, uint64_t available, uint64_t row, uint64_t column,
               uint64_t element) {
  const auto fit = [&](uint32_t extent, uint64_t bytes) {
    return static_cast<uint32_t>(std::min<uint64_t>(extent, available / bytes));
  };
  if (const uint32_t h = fit(whole.h, row); h >= 2) return {whole.d, whole.w, h};
  if (const uint32_t w = fit(whole.w, column); w >= 2) return {whole.d, w, 1};
  return {std::max(1u, fit(whole.d, element)), 1, 1};
}

std::optional<InPlaceTiles> PlanInPlaceTiles(const Dims3& whole, uint32_t batch, uint32_t bank,
                                             uint32_t tables, bool triesWhole) {
  const uint64_t size = AlignBuffer(CountElements(whole)) * (batch > 1 ? 2 : 1) + tables;
  if (triesWhole && size <= bank) return InPlaceTiles{whole, static_cast<uint32_t>(size)};
  const uint64_t available = SubtractReserve(bank, 128 + tables);
  const uint64_t column = 2 * uint64_t{whole.d};
  const Dims3 tile = FindTile(whole, available, column * whole.w, column, 2);
  const uint64_t tiled = 2 * AlignBuffer(CountElements(tile)) + tables;
  if (tiled > bank) return std::nullopt;
  return InPlaceTiles{tile, static_cast<uint32_t>(tiled)};
}

}  // namespace quiren::vpu
