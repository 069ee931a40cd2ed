#pragma once

#include <concepts>
#include <string>

#include "proprietary/backends/vpu/Tiles.h"

// Functions that cut the work of a command into tiles. The caller of PlanTiles() passes the
// command's parameter record, which already has the extents and the other attributes. PlanTiles()
// adds the fields that describe the tiles and the memory that a tile takes. It returns false if
// this fails, normally because no tile fits the DSP's local memory. `bankSize` is the size of the
// smaller bank, in bytes.

namespace quiren::vpu {

// Returns the size of the largest buffer that fits in `available` bytes: buffers take multiples of
// 64 bytes.
template <std::integral T>
constexpr T AlignDown(T available) {
  return available / 64 * 64;
}

// Plans the tiles of a BatchToSpaceLayer or a SpaceToBatchLayer.
bool PlanTiles(BatchNSpaceParams& params, uint32_t bankSize);
// Plans the tiles of a DepthToSpaceLayer or a SpaceToDepthLayer.
bool PlanTiles(DepthNSpaceParams& params, uint32_t bankSize);
// Plans the tiles of an element-wise layer, such as an ElementWiseAddLayer or a SquareLayer. If one
// tile is enough, the operands lie in the larger bank and the result in the smaller one. If there
// are several tiles, operands and result share the smaller bank.
bool PlanTiles(ElementwiseParams& params, const LocalMemory& memory);
// Plans the tiles of a DequantizeLayer. The caller has already written the sizes of both banks into
// the record (`dramSize`), and the size of the table by which the DSP converts the elements
// (`lutDqSize`).
bool PlanTiles(DequantizeParams& params);
bool PlanTiles(RequantParams& params, const LocalMemory& memory);
bool PlanTiles(TypeConvertParams& params, const LocalMemory& memory);
bool PlanTiles(BoxTransformParams& params, const LocalMemory& memory);
bool PlanTiles(HeatmapParams& params, const LocalMemory& memory);
// Places the buffers of a BoxNmsLimitLayer, which selects the best ones of many boxes. `outNumRois`
// says for how many selected boxes to plan memory. If it is 0, this function changes it to the
// number of all boxes, or to as many as there is room for.
bool PlanTiles(BoxNmsParams& params, const LocalMemory& memory);
// Plans the tiles of a CropAndResizeLayer.
bool PlanTiles(FirstRoiAlignParams& params, const LocalMemory& memory);
// Plans the tiles of RESZBILINR, one of the DSP's operations for a bilinear resizing, or of
// qcv_UVResize, whose record begins with the same fields. Chooses the tile with the most rows that
// has all channels. If no such tile fits, tries up to 64 channels, and then a single one.
bool PlanTiles(FirstResizeParams& params, uint32_t bankSize);
// Returns whether a tile with `outputRows` rows of the result and with `channels` channels fits,
// and if so, writes it into the record. `operandW` and `operandH` are the extents of the operand
// together with the pixels, if any, that the DSP reads beyond its edge.
bool EvaluateBilinearTile(FirstResizeParams& params, uint32_t bankSize, uint32_t outputRows,
                          uint32_t operandW, uint32_t operandH, uint32_t channels);
// Plans the tiles of a RoiAlignLayer. Chooses as many channels as fit and, if there is room, memory
// for the positions of all samples.
bool PlanTiles(RoiAlignParams& params, const LocalMemory& memory);

// The remaining functions help to plan the tiles of a softmax.

// Returns whether the DSP needs a second buffer, to read the next tile while it computes one.
bool NeedsDoubleBuffer(const SoftmaxParams& params);
// Writes into `total` how many bytes of memory a tile of `size` bytes needs: room for one tile, or
// for two with double buffering, and always 1024 bytes more for a table. Returns a message if
// `total` isn't less than `budget`, else an empty string.
std::string CheckMemoryBudget(bool isDoubleBuffered, uint64_t size, uint32_t budget,
                              uint32_t& total);
// Returns how many images of a batch the DSP can compute as if they were one large image, which
// needs fewer tiles. The images are put side by side along an axis where each has `extent`
// elements. `shareOfBank` is the part of the bank that one image needs, with all its buffers and
// the table that the DSP needs for a softmax.
uint32_t CountJoinedImages(uint32_t extent, uint32_t batch, uint64_t tileBytes, uint32_t bankSize,
                           double shareOfBank);

}  // namespace quiren::vpu
