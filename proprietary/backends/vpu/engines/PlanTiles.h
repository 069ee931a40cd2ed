#pragma once

#include <string>

#include "proprietary/backends/vpu/Tiles.h"

// Tiles for records whose extents and other attributes are filled in. They write the fields about
// tiles and the memory that these take; false, or nothing, when no tile fits.

namespace quiren::vpu {

bool PlanTiles(BatchNSpaceParams& params, uint32_t bank);
bool PlanTiles(DepthNSpaceParams& params, uint32_t bank);
// One tile has its operands in the larger bank and its result in the smaller one; several share the
// smaller one.
bool PlanTiles(ElementwiseParams& params, const LocalMemory& memory);
// Besides `dramSize` and `lutDqSize`, which are filled in already, the record says which bank.
bool PlanTiles(DequantizeParams& params);
bool PlanTiles(RequantParams& params, const LocalMemory& memory);
bool PlanTiles(TypeConvertParams& params, const LocalMemory& memory);
bool PlanTiles(BoxTransformParams& params, const LocalMemory& memory);
bool PlanTiles(HeatmapParams& params, const LocalMemory& memory);
// Also finds room for results, when their number is 0.
bool PlanTiles(BoxNmsParams& params, const LocalMemory& memory);
bool PlanTiles(FirstRoiAlignParams& params, const LocalMemory& memory);
// The highest tile with all channels, with 64 of them or with a single one. The record for pictures
// with interleaved channels begins with this one.
bool PlanTiles(FirstResizeParams& params, uint32_t bank);
// One step of that search: whether a tile with so many rows of the result fits. Rows of the operand
// may be longer and more than `params` says, by those beyond its edge.
bool EvaluateBilinearTile(FirstResizeParams& params, uint32_t bank, uint32_t outputRows,
                          uint32_t inputW, uint32_t inputH, uint32_t channels);
// As many channels as fit beside the regions and, if possible, the places of their samples.
bool PlanTiles(RoiAlignParams& params, const LocalMemory& memory);

// For softmax. Whether the next tile is read while one is computed.
bool NeedsDoubleBuffer(const SoftmaxParams& params);
// Twice the size with double buffering, and a table of 1024 bytes. Answers a text when that is more
// than the budget.
std::string CheckMemoryBudget(bool isDoubleBuffered, uint64_t size, uint32_t budget,
                              uint32_t& total);
// How many pictures can lie side by side in an extent, so that tiles get larger: `ratio` of the
// bank is what one takes.
uint32_t FoldBatch(uint32_t extent, uint32_t batch, uint64_t tileBytes, uint32_t bank,
                   double ratio);

}  // namespace quiren::vpu
