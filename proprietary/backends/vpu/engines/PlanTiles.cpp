#include "proprietary/backends/vpu/engines/PlanTiles.h"

#include <fmt/format.h>
#include <llvm/ADT/SmallVector.h>

#include <cmath>
#include <limits>
#include <numeric>

#include "common/Arithmetic.h"
#include "common/Log.h"

namespace quiren::vpu {
namespace {

// Returns how many bytes of a bank the tiles of a cut tensor may take. 128 bytes stay free, which
// is enough to round up the sizes of two buffers to multiples of 64 bytes.
uint64_t GetRoomForTiles(uint32_t bankSize) {
  return SubtractOrZero(bankSize, 2 * kAlignmentReserve);
}

constexpr uint32_t kSoftmaxTableSize = 1024;  // bytes

// Returns the part of an operand that an element-wise layer needs for a tile of the result. Where
// the operand has an extent of 1, the layer repeats it along this axis, so the extent stays 1.
Dims3 GetOperandTile(const Dims3& operand, const Dims3& tile) {
  return {std::min({operand.d, tile.d}), std::min({operand.w, tile.w}),
          std::min({operand.h, tile.h})};
}

// Returns how many elements a tile has along an axis if there is room for `count` blocks of
// `blockSize` elements: `count` * `blockSize`, but at most `extent`, the length of the whole axis.
// A tile has at least one block, even if `count` is 0.
uint32_t GetExtentOfBlocks(uint32_t blockSize, uint64_t count, uint32_t extent) {
  return static_cast<uint32_t>(
      std::max<uint64_t>(blockSize, std::min<uint64_t>(blockSize * count, extent)));
}

// Cuts the operand of a SpaceToBatchLayer, whose extents with padding are `padded`, into tiles of
// whole blocks that fit into `available` bytes if possible. Cuts the rows first. If a tile then has
// only one row of blocks, cuts the columns, too. If it has only one block, cuts the channels as
// well.
Dims4 CutBlocks(const Dims4& padded, uint32_t blockW, uint32_t blockH, uint64_t available) {
  // The sizes of one channel of a block, of a whole block, and of a row of blocks, in bytes. Each
  // tile has all images of the batch, so each size is for `padded.n` images.
  const uint64_t channelOfBlockBytes = uint64_t{padded.n} * blockH * blockW;
  const uint64_t blockBytes = channelOfBlockBytes * padded.d;
  const uint64_t rowOfBlocksBytes = uint64_t{padded.n} * padded.d * padded.w * blockH;

  Dims4 tile = padded;
  tile.h = GetExtentOfBlocks(blockH, available / rowOfBlocksBytes, padded.h);
  if (tile.h != blockH) return tile;
  tile.w = GetExtentOfBlocks(blockW, available / blockBytes, padded.w);
  if (tile.w != blockW) return tile;
  tile.d = std::clamp<uint64_t>(available / channelOfBlockBytes, 1, padded.d);
  return tile;
}

// Plans the tiles of a SpaceToBatchLayer. It adds rows and columns around the images, and then
// moves the pixels of each block to different images of the batch. Returns false if no tile fits.
bool PlanSpaceToBatchTiles(BatchNSpaceParams& params, uint32_t bankSize) {
  const Dims4 input = params.input;
  const uint32_t blockW = params.blockSizeW, blockH = params.blockSizeH;
  Dims4 padded = input;
  padded.w += params.input_pad_low[0] + params.input_pad_high[0];
  padded.h += params.input_pad_low[1] + params.input_pad_high[1];

  // Use a single tile if the input fits into the bank with its padding. `memTileSize` then only
  // counts the input without its padding, although the extents of the tile include the padding.
  Dims4 tile = padded;
  uint64_t size = AlignBuffer(CountElements(input));
  if (AlignBuffer(CountElements(padded)) > bankSize) {
    // Otherwise, cut the padded input into tiles. Their size includes the padding.
    tile = CutBlocks(padded, blockW, blockH, /*available=*/GetRoomForTiles(bankSize));
    size = AlignBuffer(CountElements(tile));
    if (size > bankSize) return false;
  }
  params.memTileSize = size;
  params.inTile = tile;
  params.outTile = {tile.d, tile.w / blockW, tile.h / blockH, blockW * blockH * tile.n};
  return true;
}

// Plans the tiles of a BatchToSpaceLayer. It makes each block of pixels in the result from the
// pixels that several images of the batch have at the same place. Returns false if no tile fits.
bool PlanBatchToSpaceTiles(BatchNSpaceParams& params, uint32_t bankSize) {
  // Use a single tile if the whole batch fits.
  Dims4 tile = params.input;
  if (AlignBuffer(CountElements(tile)) > bankSize) {
    // If the batch is too large, each tile has the same part of all images. A BatchToSpaceLayer
    // makes each block of its result from pixels of several images, so the batch can't be cut.
    constexpr uint32_t kBatchAxis = 1 << 3;
    tile = CutTile(tile, /*keptAxes=*/kBatchAxis, GetRoomForTiles(bankSize));
  }
  const uint64_t size = AlignBuffer(CountElements(tile));
  if (size > bankSize) return false;

  const uint32_t blockW = params.blockSizeW, blockH = params.blockSizeH;
  params.memTileSize = size;
  params.inTile = tile;
  params.outTile = {tile.d, blockW * tile.w, blockH * tile.h, tile.n / (blockW * blockH)};
  return true;
}

}  // namespace

// Plans the tiles of a SpaceToBatchLayer, which moves the pixels of each block to different images
// of the batch, or of a BatchToSpaceLayer, which moves them back. The batch is never cut. Returns
// false if no tile fits.
bool PlanTiles(BatchNSpaceParams& params, uint32_t bankSize) {
  constexpr uint32_t kSpaceToBatch = 0;
  const bool isSpaceToBatch = params.opType == kSpaceToBatch;
  return isSpaceToBatch ? PlanSpaceToBatchTiles(params, bankSize)
                        : PlanBatchToSpaceTiles(params, bankSize);
}

namespace {

// Cuts the operand of a SpaceToDepthLayer into tiles that fit into `available` bytes if possible. A
// tile consists of whole blocks with `block` rows and columns. Cuts the rows first, and the columns
// only if a tile then has a single row of blocks.
Dims3 CutBetweenBlocks(const Dims3& whole, uint32_t block, uint64_t available) {
  const uint64_t blockBytes = uint64_t{block} * block * whole.d;
  const uint64_t rowOfBlocksBytes = uint64_t{block} * whole.w * whole.d;
  Dims3 tile = whole;
  tile.h = GetExtentOfBlocks(block, available / rowOfBlocksBytes, whole.h);
  if (tile.h == block) tile.w = GetExtentOfBlocks(block, available / blockBytes, whole.w);
  return tile;
}

// Cuts the operand of a DepthToSpaceLayer into tiles that fit into `available` bytes if possible.
// It has no blocks, so it can be cut between any two pixels. Cuts the rows first, and the columns
// only if a tile then has a single row.
Dims3 CutBetweenPixels(const Dims3& whole, uint64_t available) {
  const uint64_t pixelBytes = whole.d, rowBytes = pixelBytes * whole.w;
  return LimitTile(whole, available / rowBytes, available / pixelBytes, /*maxChannels=*/whole.d);
}

}  // namespace

// Plans the tiles of a SpaceToDepthLayer, which turns each block of pixels into one pixel with more
// channels, or of a DepthToSpaceLayer, which does the opposite. Returns false if no tile fits.
bool PlanTiles(DepthNSpaceParams& params, uint32_t bankSize) {
  constexpr uint32_t kSpaceToDepth = 0;
  const bool isSpaceToDepth = params.opType == kSpaceToDepth;
  const uint32_t block = params.blockSize;
  const Dims3 image = params.input;

  // A single image is one tile if it fits into the bank. Larger images, and those of a batch,
  // become tiles that leave a little of the bank free.
  Dims3 tile = image;
  const bool isSingleTile = params.batch == 1 && AlignBuffer(CountElements(image)) <= bankSize;
  if (!isSingleTile) {
    const uint64_t available = GetRoomForTiles(bankSize);
    tile = isSpaceToDepth ? CutBetweenBlocks(image, block, available)
                          : CutBetweenPixels(image, available);
  }
  const uint64_t size = AlignBuffer(CountElements(tile));
  if (size > bankSize) return false;

  params.memTileSize = size;
  params.inTile = tile;
  params.outTile = isSpaceToDepth ? Dims3{block * block * tile.d, tile.w / block, tile.h / block}
                                  : Dims3{tile.d / (block * block), block * tile.w, block * tile.h};
  return true;
}

namespace {

// Returns how many buffers the DSP needs for the result of an element-wise layer: two for a maximum
// or a minimum, else one.
uint64_t CountResultBuffers(const ElementwiseParams& params) {
  constexpr uint8_t kMaximum = 4, kMinimum = 5;  // the DSP's numbers for these operations
  return params.type == kMaximum || params.type == kMinimum ? 2 : 1;
}

// Returns a tile of an element-wise layer's result that fits into `available` bytes if possible,
// together with those parts of both operands from which it is computed.
Dims3 CutResult(const ElementwiseParams& params, uint64_t available) {
  const Dims3 a = params.inputA, b = params.inputB, result = params.output;
  const uint64_t elementSize = params.elemSize;

  // A maximum or a minimum needs two buffers for its result, any other layer needs one.
  const uint64_t resultBuffers = CountResultBuffers(params);

  // How many bytes a row, a pixel and an element of the result take at most. Each size includes the
  // elements of both operands from which this part of the result is computed.
  const uint64_t rowBytes = elementSize * (uint64_t{a.d} * a.w + uint64_t{b.d} * b.w +
                                           resultBuffers * result.d * result.w);
  const uint64_t columnBytes = elementSize * (uint64_t{a.d} + b.d + resultBuffers * result.d);
  const uint64_t elementBytes = elementSize * (/*a=*/1 + /*b=*/1 + resultBuffers);
  return FitTile(result, available, rowBytes, columnBytes, elementBytes);
}

// The memory that an element-wise layer needs for a tile of its result, in bytes.
struct ElementwiseSizes {
  uint64_t operands;  // for the parts of both operands from which the tile is computed
  uint64_t result;
};

// Returns the memory that an element-wise layer needs for a tile of its result.
ElementwiseSizes GetSizes(const ElementwiseParams& params, const Dims3& tile) {
  const auto getBufferSize = [&](const Dims3& part) {
    return AlignBuffer(CountElements(part) * params.elemSize);
  };
  return {.operands = getBufferSize(GetOperandTile(params.inputA, tile)) +
                      getBufferSize(GetOperandTile(params.inputB, tile)),
          .result = CountResultBuffers(params) * getBufferSize(tile)};
}

}  // namespace

// Plans the tiles of an element-wise layer, such as an ElementWiseAddLayer or a SquareLayer.
// Returns false if no tile is found.
bool PlanTiles(ElementwiseParams& params, const LocalMemory& memory) {
  const uint32_t smallerBank = memory.GetSmallerBank().size;
  const uint32_t largerBank = memory.GetLargerBank().size;

  // Uses a single tile if there is only one image, its operands fit into the larger bank, and its
  // result fits into the smaller one.
  const Dims3 output = params.output;
  const ElementwiseSizes whole = GetSizes(params, output);
  const bool isSingleImage = params.batchA == 1 && params.batchB == 1 && params.batch == 1;
  if (isSingleImage && whole.operands <= largerBank && whole.result <= smallerBank) {
    params.outpTile = output;
    params.memTileSize = whole.operands + whole.result;
    return true;
  }

  // Otherwise, the operands and the result of each tile share the smaller bank. Some memory is kept
  // free, because the sizes of the buffers, normally three, are rounded up.
  const uint64_t available = SubtractOrZero(smallerBank, 3 * kAlignmentReserve);
  const Dims3 tile = CutResult(params, available);
  const ElementwiseSizes sizes = GetSizes(params, tile);
  params.outpTile = tile;
  params.memTileSize = sizes.operands + sizes.result;
  return sizes.operands + sizes.result <= smallerBank;
}

// Plans the tiles of a DequantizeLayer, which converts 8-bit numbers to half precision by a table.
// Tiles are measured in bytes of the result. Returns false if no tile fits, or if the result is too
// large for the record.
bool PlanTiles(DequantizeParams& params) {
  // Despite its name, `dramSize` has the sizes of both banks of the local memory. If they are
  // equal, bank 1 counts as the smaller one.
  const uint32_t bankSizes[2] = {params.dramSize[0], params.dramSize[1]};
  const uint8_t smallerBank = bankSizes[0] >= bankSizes[1] ? 1 : 0;
  const uint8_t largerBank = 1 - smallerBank;
  params.bankIdx = smallerBank;

  // A tile must fit into each of the two banks. In the larger one, it must fit beside the table.
  const uint64_t besideTable = SubtractOrZero(bankSizes[largerBank], AlignBuffer(params.lutDqSize));
  const uint64_t maxTileSize = AlignDown(std::min<uint64_t>(bankSizes[smallerBank], besideTable));
  const uint64_t resultSize = CountElements(Dims4(params.input)) * params.outEleSize;
  if (maxTileSize == 0 || resultSize > std::numeric_limits<uint32_t>::max()) return false;

  // A result that is smaller than the largest tile is a single tile without double buffering.
  const bool isSmall = resultSize < maxTileSize;
  const uint64_t tileSize = isSmall ? resultSize : maxTileSize;
  params.doubleBuf = !isSmall;
  params.TotOutSize = resultSize;
  params.TileSize = tileSize;
  params.InTileSize = tileSize / 2;  // an 8-bit number has half the size of its result
  params.TotTiles = DivideCeil(resultSize, tileSize);
  return true;
}

// Plans the tiles of a RequantizeLayer that converts UInt8 elements to another scale or zero point.
// The DSP writes each tile of the result over the tile that it read. Returns false if no tile fits.
bool PlanTiles(RequantParams& params, const LocalMemory& memory) {
  const auto& bank = memory.GetSmallerBank();
  const auto tiles = PlanInPlaceTiles(Dims3(params.input), CountBuffers(params.batch), bank.size);
  if (!tiles) return false;
  params.tile = tiles->tile;
  params.memTileSize = tiles->memTileSize;
  params.bankInd = bank.index;
  return true;
}

// Plans the tiles of a conversion between UInt8 and Int8. They are counted in elements, without
// regard to rows and columns. Returns false if no tile fits, or if there are too many elements for
// the record.
bool PlanTiles(TypeConvertParams& params, const LocalMemory& memory) {
  const auto& bank = memory.GetSmallerBank();
  const uint64_t elements = CountElements(Dims3(params.input));

  // The bank has two buffers, so that the DSP can load the next tile while it converts one. Some
  // memory is kept free, because their sizes are rounded up. An element takes one byte.
  const uint32_t usableSize = bank.size / 32 * 32;  // a multiple of 32 bytes
  const uint64_t bufferSize = GetMaxSizeOfTwoBuffers(usableSize);
  const uint64_t elementsOfTile = std::min(elements, bufferSize);
  if (elementsOfTile == 0 || elements > std::numeric_limits<uint32_t>::max()) return false;

  params.inEleSize = params.outEleSize = 1;
  params.bankInd = bank.index;
  params.doubleBuffer = 1;
  params.tileShape = elementsOfTile;
  params.tileNumber = DivideCeil(elements, elementsOfTile);
  return true;
}

// Plans the only tile of a BboxTransformLayer, which moves and resizes boxes by predicted numbers,
// the deltas. The tile has all boxes. Returns false if it doesn't fit into the DSP's memory.
bool PlanTiles(BoxTransformParams& params, const LocalMemory& memory) {
  constexpr uint64_t kBoxSize = 8;       // four coordinates of 16 bits
  constexpr uint64_t kWorkspace = 1024;  // bytes besides the indexes
  const uint64_t boxes = params.tot_num_rois;
  const uint64_t results = boxes * params.num_classes;  // each box is moved once for each class
  const uint64_t deltaSize = 4 * params.elemSize;       // four deltas for each result

  const uint64_t operandsSize = AlignBuffer(results * deltaSize) + AlignBuffer(kBoxSize * boxes);
  const uint64_t resultsSize = AlignBuffer(kBoxSize * results);
  const uint64_t indexesSize = AlignBuffer(4 * boxes + kWorkspace);

  // There are two groups of buffers: one for the operands, and one for the results. If the elements
  // have half precision, the indexes belong to the group of the results. If they have 8 bits, the
  // indexes belong to the group of the operands.
  const bool isFloat16 = params.elemSize == 2;
  const uint64_t largerGroup = isFloat16 ? std::max(operandsSize, resultsSize + indexesSize)
                                         : std::max(operandsSize + indexesSize, resultsSize);

  // Each of the two memory banks must be large enough for the larger group of buffers. So compare
  // this group with the smaller bank, although `bankInd` names the larger bank.
  params.memTileSize = largerGroup;
  params.bankInd = memory.GetLargerBank().index;
  return largerGroup <= memory.GetSmallerBank().size;
}

namespace {

// The sizes in bytes of buffers with which the DSP selects the best ones of overlapping boxes, for
// a BoxNmsLimitLayer. Each region of an image has a score and a box for each class of objects.
using BufferSizes = llvm::SmallVector<uint64_t, 9>;

constexpr uint64_t kBoxIndexSize = 4;  // bytes

// Returns the size of a box in bytes: each coordinate has 16 bits.
uint64_t GetBoxSize(const BoxNmsParams& params) { return 2 * params.roiDims; }

// Returns the sizes of the buffers for all boxes, from which the DSP selects the best ones. The
// sizes are in the order in which the DSP expects the buffers.
BufferSizes GetSizesOfBoxBuffers(const BoxNmsParams& params) {
  constexpr uint64_t kCandidateSize = 8;  // bytes
  const uint64_t regions = params.totNumRois, boxes = regions * params.numClasses;
  return {
      AlignBuffer(boxes * params.elemSize),     // scores
      AlignBuffer(boxes * GetBoxSize(params)),  // boxes
      AlignBuffer(boxes * kCandidateSize),      // candidates
      AlignBuffer(regions * kBoxIndexSize),     // an index for each region
      AlignBuffer(regions * kBoxIndexSize),     // a second index for each region
  };
}

// Returns the sizes of the buffers for the selected boxes. The DSP expects them after the other
// buffers.
BufferSizes GetSizesOfResultBuffers(const BoxNmsParams& params) {
  const uint64_t results = params.outNumRois;
  return {
      AlignBuffer(results * kBoxIndexSize),       // an index for each result
      AlignBuffer(results * params.elemSize),     // scores
      AlignBuffer(results * GetBoxSize(params)),  // boxes
      AlignBuffer(results * kBoxIndexSize),       // a second index for each result
  };
}

// Returns how many selected boxes fit into `available` bytes. Some memory is kept free, because the
// sizes of their four buffers are rounded up.
uint64_t CountFittingResults(const BoxNmsParams& params, uint64_t available) {
  const uint64_t resultSize = params.elemSize + GetBoxSize(params) + 2 * kBoxIndexSize;
  return SubtractOrZero(available, 4 * kAlignmentReserve) / resultSize;
}

uint64_t GetSum(llvm::ArrayRef<uint64_t> sizes) {
  return std::accumulate(sizes.begin(), sizes.end(), uint64_t{0});
}

}  // namespace

// Places the buffers with which the DSP selects the best ones of overlapping boxes (non-maximum
// suppression). All boxes are in a single tile. Returns false if it doesn't fit into the DSP's
// memory.
bool PlanTiles(BoxNmsParams& params, const LocalMemory& memory) {
  const BanksInfo capacity = memory.GetCapacity();
  const uint64_t available = uint64_t{capacity.bank0total} + capacity.bank1total;
  BufferSizes buffers = GetSizesOfBoxBuffers(params);

  // If the record doesn't say how many boxes to select, assume all boxes, or as many as there is
  // room for.
  if (params.outNumRois == 0) {
    const uint64_t allBoxes = uint64_t{params.totNumRois} * params.numClasses;
    const uint64_t free = SubtractOrZero(available, GetSum(buffers));
    params.outNumRois = std::min(CountFittingResults(params, free), allBoxes);
  }

  // Check whether both banks together are large enough for all buffers. If they are, find a place
  // for each buffer.
  buffers.append(GetSizesOfResultBuffers(params));
  if (GetSum(buffers) > available) {
    LogError("BoxNmsLimit: The total size is too large to fit in local memory.");
    return false;
  }
  const auto banks = AssignBanks(buffers, capacity);
  if (banks) params.banksInfo = *banks;
  return banks.has_value();
}

namespace {

// A tile of a HeatmapMaxKeyLayer: some heat maps, and the highest point of each. There is a map for
// each key point of each box.
struct HeatmapTile {
  Dims4 maps;    // n: boxes, d: key points of a box, w and h: extents of a map
  Dims4 points;  // h: boxes, w: key points of a box, d: coordinates of a point
};

// The memory that the DSP needs for a HeatmapTile, in bytes.
struct HeatmapSizes {
  bool DoFit(const LocalMemory& memory) const {
    return maps <= memory.GetLargerBank().size && results <= memory.GetSmallerBank().size;
  }

  uint64_t maps, results;
};

// Returns the memory for a tile. `elementSize` is the size of an element of a map, and of a score.
HeatmapSizes GetSizes(const HeatmapTile& tile, uint64_t elementSize) {
  constexpr uint64_t kBoxSize = 8, kCoordinateSize = 2;  // bytes
  const uint64_t pointCount = uint64_t{tile.points.h} * tile.points.w;
  const uint64_t scoresSize = AlignBuffer(pointCount * elementSize);
  const uint64_t boxesSize = AlignBuffer(kBoxSize * tile.maps.n);
  const uint64_t coordinatesSize = AlignBuffer(kCoordinateSize * pointCount * tile.points.d);
  return {.maps = AlignBuffer(CountElements(tile.maps) * elementSize),
          .results = scoresSize + boxesSize + coordinatesSize};
}

// Returns the largest tile whose maps have at most `maxElements` elements. It has as many boxes as
// possible. If that is only one, it has as many of the box's key points as possible, but at least
// one. No map is cut.
HeatmapTile CutHeatmaps(const HeatmapTile& whole, uint64_t maxElements) {
  const uint64_t maxMaps = maxElements / (uint64_t{whole.maps.w} * whole.maps.h);
  const uint64_t boxes = std::min<uint64_t>(maxMaps / whole.maps.d, whole.maps.n);
  HeatmapTile tile = whole;
  if (boxes >= 2) {
    tile.maps.n = boxes;
  } else {
    tile.maps.n = 1;
    tile.maps.d = std::clamp<uint64_t>(maxMaps, 1, whole.maps.d);
  }
  tile.points.h = tile.maps.n;
  tile.points.w = tile.maps.d;
  return tile;
}

}  // namespace

// Plans the tiles of a layer that finds the highest point of each heat map. There is a map for each
// key point of each box, for example for both eyes of each person in an image. Returns false if no
// tile is found.
bool PlanTiles(HeatmapParams& params, const LocalMemory& memory) {
  // Use a single tile if all maps and their results fit.
  HeatmapTile tile = {.maps = params.input, .points = params.output};
  tile.points.n = 1;
  HeatmapSizes sizes = GetSizes(tile, params.elemSize);

  // Otherwise, use the largest tile whose maps fit into the larger bank.
  if (!sizes.DoFit(memory)) {
    const uint64_t available = SubtractOrZero(memory.GetLargerBank().size, kAlignmentReserve);
    tile = CutHeatmaps(tile, /*maxElements=*/available / params.elemSize);
    sizes = GetSizes(tile, params.elemSize);
  }

  params.inTile = tile.maps;
  params.outTile = tile.points;
  params.memTileSize = sizes.maps + sizes.results;
  return sizes.DoFit(memory);
}

namespace {

// Returns the distance between two neighbouring rows of a resized image, measured in rows of the
// operand. For example, if 6 rows become 3 without aligned corners, returns 2. If an image is
// enlarged with aligned corners, the returned distance is a little too large. This can make a
// buffer larger than necessary, but never too small.
double GetRowDistance(const FirstResizeParams& params) {
  const double distance = double(params.inputH) / params.outputH;
  if (params.alignCorners == 0 || params.outputH <= 1) return distance;

  // With aligned corners, the first and the last rows of both images lie at the same places. For
  // example, if 5 rows become 3, the real distance is 4 / 2 rather than 5 / 3. If the image is
  // enlarged, the real distance is smaller than `distance`, but this function returns `distance`.
  const double alignedDistance = (params.inputH - 1.0) / (params.outputH - 1.0);
  return std::max(distance, alignedDistance);
}

// Returns for how many rows of the operand the DSP needs memory when it computes `outputRows` rows
// of a resized image at once. The whole operand has `operandRows` rows, including any that the DSP
// reads beyond its edge.
uint64_t CountBufferedRows(const FirstResizeParams& params, uint32_t outputRows,
                           uint32_t operandRows) {
  // Each row of the result needs two neighbouring rows of the operand. For example, a row at
  // position 1.5 needs the rows 1 and 2, and a row at 3 needs the rows 3 and 4. So 3 rows of the
  // result at 0, 1.5 and 3 need the rows 0 to 4 of the operand.
  const double lastPosition = std::ceil(GetRowDistance(params) * (outputRows - 1));
  const uint64_t neededRows =
      std::min<uint64_t>(static_cast<uint64_t>(lastPosition) + 2, operandRows);

  constexpr uint64_t kSpareRows = 1;  // the DSP's buffer has one row more than it needs
  return neededRows + kSpareRows;
}

}  // namespace

// Tries a tile with `outputRows` rows of a resized image. If this tile fits into the DSP's memory
// bank, together with the rows of the operand that it needs, writes it into the record. Otherwise,
// returns false.
//
// `operandW` and `operandH` are the extents of the operand, including the pixels, if any, that the
// DSP reads beyond its edge.
bool EvaluateBilinearTile(FirstResizeParams& params, uint32_t bankSize, uint32_t outputRows,
                          uint32_t operandW, uint32_t operandH, uint32_t channels) {
  const uint64_t inputRows = CountBufferedRows(params, outputRows, operandH);
  const uint64_t inputSize = uint64_t{channels} * operandW * inputRows;
  const uint64_t outputSize = uint64_t{channels} * params.outputW * outputRows;
  const uint64_t total = AlignBuffer(inputSize) + AlignBuffer(outputSize);
  if (total > bankSize) return false;

  params.outputTileHeight = outputRows;
  params.workChannels = channels;
  params.inputBufferSize = inputSize;
  params.outputBufferSize = outputSize;

  // The record has these fields for each bank, but both banks get the same layout: the buffer for
  // the operand comes first, and that for the result lies behind it.
  params.inputBufferOffset0 = params.inputBufferOffset1 = 0;
  params.outputBufferOffset0 = params.outputBufferOffset1 = AlignBuffer(inputSize);
  params.totalAllocatedSizeInBank0 = params.totalAllocatedSizeInBank1 = total;
  return true;
}

namespace {

// Finds the tile with the most rows that fits, and writes it into the record. Returns false if not
// even one row fits. EvaluateBilinearTile() explains the arguments.
bool FindBilinearTile(FirstResizeParams& params, uint32_t bankSize, uint32_t operandW,
                      uint32_t operandH, uint32_t channels) {
  // If a tile had more than `maxRows` rows, its result alone would be larger than the bank.
  const uint64_t rowBytes = std::max<uint64_t>(uint64_t{channels} * params.outputW, 1);
  const uint64_t maxRows = bankSize / rowBytes;
  for (uint32_t rows = std::min<uint64_t>(params.outputH, maxRows); rows >= 1; --rows) {
    if (EvaluateBilinearTile(params, bankSize, rows, operandW, operandH, channels)) return true;
  }
  return false;
}

}  // namespace

// Plans the tiles of RESZBILINR, a bilinear resizing, and of qcv_UVResize. A tile has whole rows,
// and as many of them as fit. Tries tiles with all channels first, then with up to 64, and then
// with a single one.
bool PlanTiles(FirstResizeParams& params, uint32_t bankSize) {
  constexpr uint32_t kMaxChannels = 64;  // of a tile without all channels
  const uint32_t w = params.inputW, h = params.inputH, channels = params.inputC;
  if (channels >= 2) {
    if (FindBilinearTile(params, bankSize, w, h, channels)) return true;
    if (FindBilinearTile(params, bankSize, w, h, std::min(channels, kMaxChannels))) return true;
  }

  // For a single channel, the DSP needs room for two more columns and one more row of the operand.
  return FindBilinearTile(params, bankSize, w + 2, h + 1, /*channels=*/1);
}

namespace {

// The sizes in bytes of those buffers of a CropAndResizeLayer that don't depend on the number of
// channels in a tile.
struct FixedCropBuffers {
  explicit FixedCropBuffers(const FirstRoiAlignParams& params) {
    constexpr uint64_t kBoxSize = 8, kIndexSize = 4, kSampleSize = 16;  // bytes
    const Dims4 output = params.output;
    const bool is8Bit = params.elemSize == 1;
    boxes = AlignBuffer(output.n * kBoxSize);
    indexes = AlignBuffer(output.n * kIndexSize);

    // A sampling ratio below 1 stands for 4.
    const auto countSamples = [](int32_t ratio) { return uint64_t(ratio > 0 ? ratio : 4); };
    samples = AlignBuffer(countSamples(params.sampling_ratioX) * output.w *
                          countSamples(params.sampling_ratioY) * output.h * kSampleSize);

    // For 8-bit data, the DSP needs room for the boxes twice.
    secondBoxes = is8Bit ? boxes : 0;
    count = is8Bit ? 4 : 3;
  }

  uint64_t GetTotal() const { return boxes + indexes + samples + secondBoxes; }

  uint64_t boxes, indexes, samples, secondBoxes;
  uint32_t count;  // of the buffers
};

// Returns how many channels of a CropAndResizeLayer fit into the DSP's memory at once. The image
// has to fit into the larger bank, together with the `fixed` buffers, and the result into the
// smaller one.
uint64_t CountFittingChannels(const LocalMemory& memory, const FixedCropBuffers& fixed,
                              uint64_t imageBytesOfChannel, uint64_t resultBytesOfChannel) {
  const uint64_t largerBank = memory.GetLargerBank().size;
  const uint64_t smallerBank = memory.GetSmallerBank().size;

  // Each buffer needs a reserve, because its size is rounded up.
  const uint64_t reserve = (fixed.count + /*image=*/1) * kAlignmentReserve;
  const uint64_t roomForImage = SubtractOrZero(largerBank, fixed.GetTotal() + reserve);
  const uint64_t roomForResult = SubtractOrZero(smallerBank, kAlignmentReserve);
  return std::min(roomForImage / imageBytesOfChannel, roomForResult / resultBytesOfChannel);
}

}  // namespace

// Plans the tiles of a CropAndResizeLayer, which cuts boxes out of an image and resizes them. A
// tile has the whole width and height of the image, and as many channels as fit. Returns false if
// this fails, normally because not even one channel fits.
bool PlanTiles(FirstRoiAlignParams& params, const LocalMemory& memory) {
  const Dims3 in = params.input;
  const Dims4 out = params.output;
  const uint64_t imageBytesOfChannel = uint64_t{in.w} * in.h * params.elemSize;
  const uint64_t resultBytesOfChannel = uint64_t{out.w} * out.h * params.elemSize * out.n;

  // Beside the image and the result, there are buffers whose sizes don't depend on the channels:
  // for the boxes, their indexes and the samples.
  const FixedCropBuffers fixed(params);
  const uint64_t fittingChannels =
      CountFittingChannels(memory, fixed, imageBytesOfChannel, resultBytesOfChannel);
  const uint32_t channels = std::clamp<uint64_t>(fittingChannels, 1, in.d);

  // CountFittingChannels() keeps some memory free. Even if it returns 0, a single channel can just
  // fit, so check the exact size.
  const uint64_t imageBytes = AlignBuffer(channels * imageBytesOfChannel);
  const uint64_t resultBytes = AlignBuffer(channels * resultBytesOfChannel);
  if (imageBytes + fixed.GetTotal() > memory.GetLargerBank().size) return false;

  // Find a place for the buffers, in the order in which the DSP expects them. None of them may lie
  // in both banks.
  BanksInfo capacity = memory.GetCapacity();
  capacity.banksMode = kSplitBanks;
  const auto banks = AssignBanks(
      {fixed.indexes, imageBytes, fixed.boxes, fixed.samples, fixed.secondBoxes, resultBytes},
      capacity);
  if (!banks) return false;
  params.inTile = {channels, in.w, in.h};
  params.outTile = {channels, out.w, out.h, out.n};
  params.banksInfo = *banks;
  return true;
}

namespace {

// Returns how many sample positions a RoiAlignLayer has along the width of a box, plus how many it
// has along the height. For example, if the result has 7 columns and 5 rows, and both sampling
// ratios are 2, returns 14 + 10. A sampling ratio below 1 counts as 32.
uint64_t CountSamplePositions(const RoiAlignParams& params) {
  const auto countSamples = [](int32_t ratio) -> uint64_t { return ratio < 1 ? 32 : ratio; };
  const Dims4 output = params.output;
  return output.w * countSamples(params.sampling_ratioX) +
         output.h * countSamples(params.sampling_ratioY);
}

// Writes tiles with `channels` channels into the record of a RoiAlignLayer if their buffers fit
// into the DSP's memory. Returns false if they don't. If `keepsPositions`, there must also be room
// for the positions of all samples.
bool TryRoiAlignTile(RoiAlignParams& params, const LocalMemory& memory, uint32_t channels,
                     bool keepsPositions) {
  constexpr uint64_t kBoxSize = 8, kIndexSize = 4, kPositionSize = 8;  // bytes
  constexpr uint64_t kUnusedBufferSize = 2;  // of the positions' buffer if the DSP keeps none
  const Dims3 input = params.input;
  const Dims4 output = params.output;
  const uint64_t pixelSize = uint64_t{channels} * params.elemSize;

  const uint64_t indexBytes = AlignBuffer(kIndexSize * output.n);
  const uint64_t boxBytes = AlignBuffer(kBoxSize * output.n);
  const uint64_t inputBytes = AlignBuffer(pixelSize * input.w * input.h);
  const uint64_t outputBytes = AlignBuffer(pixelSize * output.w * output.h * output.n);

  const uint64_t positionBytes = AlignBuffer(
      keepsPositions ? kPositionSize * CountSamplePositions(params) : kUnusedBufferSize);

  // First try to split the buffers between the banks, so that each lies completely in one bank. If
  // that fails and the banks are contiguous, place the buffers one behind the other. One of them
  // can then lie in both banks.
  const auto banks = AssignBanksSplitFirst(
      {indexBytes, boxBytes, inputBytes, outputBytes, positionBytes}, memory.GetCapacity());
  if (!banks) return false;
  params.inTile = Dims3{channels, input.w, input.h};
  params.outTile = Dims4{channels, output.w, output.h, output.n};
  params.isTempallocated = keepsPositions;
  params.banksInfo = *banks;
  return true;
}

}  // namespace

// Plans the tiles of a RoiAlignLayer, which interpolates a feature map of fixed size from each box
// of an image. A tile has the whole width and height of the image, and as many channels as fit. If
// there is room, the DSP keeps the positions of all samples.
bool PlanTiles(RoiAlignParams& params, const LocalMemory& memory) {
  for (uint32_t channels = Dims3(params.input).d; channels >= 1; --channels) {
    if (TryRoiAlignTile(params, memory, channels, /*keepsPositions=*/true)) return true;
    if (TryRoiAlignTile(params, memory, channels, /*keepsPositions=*/false)) return true;
  }
  return false;
}

bool NeedsDoubleBuffer(const SoftmaxParams& params) {
  return params.batch >= 2 || Dims3(params.outTile) != Dims3(params.input);
}

std::string CheckMemoryBudget(bool isDoubleBuffered, uint64_t size, uint32_t budget,
                              uint32_t& total) {
  const uint64_t needed = AlignBuffer(size) * (isDoubleBuffered ? 2 : 1) + kSoftmaxTableSize;
  total = static_cast<uint32_t>(needed);
  if (needed < budget) return {};
  return fmt::format("{} = {}, exceeds memory budget = {}",
                     isDoubleBuffered ? "totalSizeWithDB" : "totalSizeWithoutDB", needed, budget);
}

// Returns how many images of a batch the DSP computes as one joined image. This number must divide
// the batch: for example, 12 images can become 3 joined images of 4. Returns the largest such
// number within the limits below, or 1. `shareOfBank` is the part of the bank that a single image
// needs, with all of its buffers and a table.
uint32_t CountJoinedImages(uint32_t extent, uint32_t batch, uint64_t tileBytes, uint32_t bankSize,
                           double shareOfBank) {
  constexpr uint32_t kMaxExtent = 65535;

  // A first limit: if one image takes a quarter of the bank, at most 4 images are joined.
  const auto maxCount = static_cast<uint32_t>(std::min<double>(1 / shareOfBank, batch));
  for (uint32_t count = maxCount; count >= 2; --count) {
    const bool dividesBatch = batch % count == 0;
    const bool isShort = uint64_t{extent} * count <= kMaxExtent;
    const uint64_t neededSize = 2 * AlignBuffer(tileBytes * count) + kSoftmaxTableSize;
    if (dividesBatch && isShort && neededSize < bankSize) return count;
  }
  return 1;
}

}  // namespace quiren::vpu
