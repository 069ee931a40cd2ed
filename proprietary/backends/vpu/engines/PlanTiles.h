#pragma once

#include <concepts>
#include <string>

#include "proprietary/backends/vpu/Tiles.h"

// Finds tiles for records whose extents and other attributes are filled in already. These functions
// write the fields that describe the tiles and the memory that a tile takes. They return false when
// no tile fits the DSP's local memory. `bank` is the size of the smaller bank, in bytes.

namespace quiren::vpu {

// Buffers in local memory take multiples of 64 bytes. What this adds to the size of one buffer is
// less than kMaxPadding: planners that cut a tensor keep so much memory free for each buffer.
inline constexpr uint32_t kMaxPadding = 64;
// Returns the size of the largest buffer that fits in `available` bytes.
template <std::integral T>
constexpr T AlignDown(T available) {
  return available / 64 * 64;
}

// For BatchToSpaceLayer and SpaceToBatchLayer.
bool PlanTiles(BatchNSpaceParams& params, uint32_t bank);
// For DepthToSpaceLayer and SpaceToDepthLayer.
bool PlanTiles(DepthNSpaceParams& params, uint32_t bank);
// If one tile is enough, its operands lie in the larger bank and its result in the smaller one. If
// there are several tiles, operands and result share the smaller bank.
bool PlanTiles(ElementwiseParams& params, const LocalMemory& memory);
// Reads the sizes of the banks and of a table from the record, and also chooses the bank.
bool PlanTiles(DequantizeParams& params);
bool PlanTiles(RequantParams& params, const LocalMemory& memory);
bool PlanTiles(TypeConvertParams& params, const LocalMemory& memory);
bool PlanTiles(BoxTransformParams& params, const LocalMemory& memory);
bool PlanTiles(HeatmapParams& params, const LocalMemory& memory);
// If the record has no number of results (`outNumRois` is 0), writes how many there is room for.
bool PlanTiles(BoxNmsParams& params, const LocalMemory& memory);
bool PlanTiles(FirstRoiAlignParams& params, const LocalMemory& memory);
// For bilinear resizing. Chooses the highest tile with all channels. If none fits, it tries 64
// channels, then a single one. The record for resizing images with interleaved channels begins with
// this one.
bool PlanTiles(FirstResizeParams& params, uint32_t bank);
// Returns whether a tile with `outputRows` rows of the result and with `channels` channels fits,
// and if so, writes it into the record. `inputW` and `inputH` are the extents of the operand
// together with the pixels that are read beyond its edge.
bool EvaluateBilinearTile(FirstResizeParams& params, uint32_t bank, uint32_t outputRows,
                          uint32_t inputW, uint32_t inputH, uint32_t channels);
// For RoiAlignLayer. Chooses as many channels as fit and, if there is room, memory for the
// positions of all samples.
bool PlanTiles(RoiAlignParams& params, const LocalMemory& memory);

// For softmax: returns whether the DSP needs a second buffer, to read the next tile while it
// computes one.
bool NeedsDoubleBuffer(const SoftmaxParams& params);
// For softmax: writes into `total` how much memory a tile of `size` bytes needs. This is twice the
// size with double buffering, and 1024 bytes for a table. Returns a message if it exceeds the
// budget, else an empty string.
std::string CheckMemoryBudget(bool isDoubleBuffered, uint64_t size, uint32_t budget,
                              uint32_t& total);
// For softmax: returns how many images of a batch the DSP can compute as if they were one large
// image. This needs fewer tiles. The images lie side by side along an axis where each has `extent`
// elements. `ratio` is the part of the bank that the tile of one image takes.
uint32_t FoldBatch(uint32_t extent, uint32_t batch, uint64_t tileBytes, uint32_t bank,
                   double ratio);

}  // namespace quiren::vpu
