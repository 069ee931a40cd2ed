#include "proprietary/backends/vpu/engines/PlanTiles.h"

#include <fmt/format.h>

#include <cmath>
#include <limits>

#include "common/Arithmetic.h"
#include "common/Log.h"

namespace quiren::vpu {
namespace {

// How many bytes of a bank are kept free if it holds two buffers, because each is rounded up to a
// multiple of 64 bytes.
constexpr uint32_t kReserveOfTwo = 2 * kAlignmentReserve;

constexpr uint32_t kSoftmaxTableSize = 1024;  // bytes

// Returns the part of an operand that an element-wise layer needs for a tile of the result. Where
// the operand has an extent of 1, the layer repeats it along this axis, so the extent stays 1.
Dims3 GetOperandTile(const Dims3& operand, const Dims3& tile) {
  return {std::min({operand.d, tile.d}), std::min({operand.w, tile.w}),
          std::min({operand.h, tile.h})};
}

// Returns how many elements a tile has along an axis if it consists of `count` blocks of
// `blockSize` elements. A tile has at least one block, but otherwise not more than the whole
// `extent`.
uint32_t GetExtentOfBlocks(uint32_t blockSize, uint64_t count, uint32_t extent) {
  return static_cast<uint32_t>(
      std::max<uint64_t>(blockSize, std::min<uint64_t>(blockSize * count, extent)));
}

// Cuts the operand of a SpaceToBatchLayer, whose extents with padding are `padded`, into tiles of
// whole blocks that fit into `available` bytes. Cuts the rows first. If a tile then has only one
// row of blocks, cuts the columns, too. If it has only one block, cuts the channels as well.
Dims4 CutBlocks(const Dims4& padded, uint32_t blockW, uint32_t blockH, uint64_t available) {
  // How much memory one channel of a block, a block, and a row of blocks take in all images.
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
// moves the pixels of each block to different images of the batch.
bool PlanSpaceToBatchTiles(BatchNSpaceParams& params, uint32_t bankSize) {
  const Dims4 input = params.input;
  const uint32_t blockW = params.blockSizeW, blockH = params.blockSizeH;
  Dims4 padded = input;
  padded.w += params.input_pad_low[0] + params.input_pad_high[0];
  padded.h += params.input_pad_low[1] + params.input_pad_high[1];

  // Uses a single tile if the whole operand fits. This counts only the operand itself, without the
  // rows and columns that the layer adds.
  Dims4 tile = padded;
  uint64_t size = AlignBuffer(CountElements(input));
  if (size > bankSize) {
    tile = CutBlocks(padded, blockW, blockH, SubtractOrZero(bankSize, kReserveOfTwo));
    size = AlignBuffer(CountElements(tile));
    if (size > bankSize) return false;
  }
  params.memTileSize = size;
  params.inTile = tile;
  params.outTile = {tile.d, tile.w / blockW, tile.h / blockH, blockW * blockH * tile.n};
  return true;
}

// Plans the tiles of a BatchToSpaceLayer. It makes a block of pixels from the pixels that several
// images of the batch have at the same place.
bool PlanBatchToSpaceTiles(BatchNSpaceParams& params, uint32_t bankSize) {
  const Dims4 input = params.input;
  const uint32_t blockW = params.blockSizeW, blockH = params.blockSizeH;

  // Uses a single tile if the whole operand fits. Otherwise cuts the images. That is possible
  // between any two pixels, because the operand has no blocks.
  Dims4 tile = input;
  uint64_t size = AlignBuffer(CountElements(tile));
  if (size > bankSize) {
    const uint64_t available = SubtractOrZero(bankSize, kReserveOfTwo);
    // A tile has the same part of all images, so each of its elements takes a byte in every image.
    const uint64_t elementBytes = input.n;
    const uint64_t columnBytes = elementBytes * input.d;
    const uint64_t rowBytes = columnBytes * input.w;
    const Dims3 tileOfImage =
        FitTile({input.d, input.w, input.h}, available, rowBytes, columnBytes, elementBytes);
    tile = {tileOfImage.d, tileOfImage.w, tileOfImage.h, input.n};
    size = AlignBuffer(CountElements(tile));
    if (size > bankSize) return false;
  }
  params.memTileSize = size;
  params.inTile = tile;
  params.outTile = {tile.d, blockW * tile.w, blockH * tile.h, tile.n / (blockW * blockH)};
  return true;
}

}  // namespace

// Plans the tiles of a SpaceToBatchLayer, which moves the pixels of each block to different images
// of the batch, or of a BatchToSpaceLayer, which moves them back. The batch is never cut.
bool PlanTiles(BatchNSpaceParams& params, uint32_t bankSize) {
  constexpr uint32_t kSpaceToBatch = 0;
  const bool isSpaceToBatch = params.opType == kSpaceToBatch;
  return isSpaceToBatch ? PlanSpaceToBatchTiles(params, bankSize)
                        : PlanBatchToSpaceTiles(params, bankSize);
}

namespace {

// Cuts the operand of a SpaceToDepthLayer into tiles that fit into `available` bytes. A tile
// consists of whole blocks with `block` rows and columns. Cuts the rows first, and the columns only
// if a tile then has a single row of blocks.
Dims3 CutBetweenBlocks(const Dims3& whole, uint32_t block, uint64_t available) {
  const uint64_t blockBytes = uint64_t{block} * block * whole.d;
  const uint64_t rowOfBlocksBytes = uint64_t{block} * whole.w * whole.d;
  Dims3 tile = whole;
  tile.h = GetExtentOfBlocks(block, available / rowOfBlocksBytes, whole.h);
  if (tile.h == block) tile.w = GetExtentOfBlocks(block, available / blockBytes, whole.w);
  return tile;
}

// Cuts the operand of a DepthToSpaceLayer into tiles that fit into `available` bytes. It has no
// blocks, so it can be cut between any two pixels. Cuts the rows first, and the columns only if a
// tile then has a single row.
Dims3 CutBetweenPixels(const Dims3& whole, uint64_t available) {
  const uint64_t pixelBytes = whole.d, rowBytes = pixelBytes * whole.w;
  Dims3 tile = whole;
  tile.h = std::min<uint64_t>(available / rowBytes, whole.h);
  if (tile.h >= 2) return tile;
  tile.h = 1;
  tile.w = std::clamp<uint64_t>(available / pixelBytes, 1, whole.w);
  return tile;
}

}  // namespace

// Plans the tiles of a SpaceToDepthLayer, which makes the pixels of each block channels of one
// pixel, or of a DepthToSpaceLayer, which does the opposite. The channels are never cut.
bool PlanTiles(DepthNSpaceParams& params, uint32_t bankSize) {
  constexpr uint32_t kSpaceToDepth = 0;
  const bool isSpaceToDepth = params.opType == kSpaceToDepth;
  const uint32_t block = params.blockSize;
  const Dims3 image = params.input;

  // A single image is one tile if it fits, even if it fills the bank. In all other cases, tiles are
  // planned with a reserve for the alignment of two buffers.
  Dims3 tile = image;
  const bool isSingleTile = params.batch == 1 && AlignBuffer(CountElements(image)) <= bankSize;
  if (!isSingleTile) {
    const uint64_t available = SubtractOrZero(bankSize, kReserveOfTwo);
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

// Returns how many times the DSP needs memory for the result of an element-wise layer: twice for a
// maximum or a minimum, else once.
uint64_t CountCopiesOfResult(const ElementwiseParams& params) {
  constexpr uint8_t kMaximum = 4, kMinimum = 5;  // the DSP's numbers for these operations
  return params.type == kMaximum || params.type == kMinimum ? 2 : 1;
}

// Cuts the result of an element-wise layer into tiles that fit into `available` bytes, together
// with the elements of both operands from which they are computed.
Dims3 CutResult(const ElementwiseParams& params, uint64_t available) {
  const Dims3 a = params.inputA, b = params.inputB, output = params.output;
  const uint64_t copies = CountCopiesOfResult(params);

  // How many elements one pixel of the result needs in all three tensors, and how many one row
  // needs. An operand that is repeated along an axis has only one element there.
  const uint64_t elementsForPixel = uint64_t{a.d} + b.d + copies * output.d;
  const uint64_t elementsForRow =
      uint64_t{a.d} * a.w + uint64_t{b.d} * b.w + copies * output.d * output.w;
  const uint64_t elementsForChannel = 2 + copies;  // one from each operand, and the result

  const uint64_t elementSize = params.elemSize;
  return FitTile(output, available, elementSize * elementsForRow, elementSize * elementsForPixel,
                 elementSize * elementsForChannel);
}

}  // namespace

// Plans the tiles of a layer that computes element by element from two operands, such as an
// addition. A single tile has its operands in the larger bank and its result in the smaller one. If
// there are several tiles, operands and result share the smaller bank.
bool PlanTiles(ElementwiseParams& params, const LocalMemory& memory) {
  const uint32_t smallerBank = memory.GetSmallerBank().size;
  const uint32_t largerBank = memory.GetLargerBank().size;

  // These functions return how much memory a tile of the result needs, and how much the parts of
  // both operands that belong to it.
  const auto getSize = [&](const Dims3& tile) {
    return AlignBuffer(CountElements(tile) * params.elemSize);
  };
  const auto getResultSize = [&](const Dims3& tile) {
    return CountCopiesOfResult(params) * getSize(tile);
  };
  const auto getOperandsSize = [&](const Dims3& tile) {
    return getSize(GetOperandTile(params.inputA, tile)) +
           getSize(GetOperandTile(params.inputB, tile));
  };

  // Tries the whole result as one tile.
  const Dims3 output = params.output;
  const bool isSingleImage = params.batchA == 1 && params.batchB == 1 && params.batch == 1;
  if (isSingleImage && getResultSize(output) <= smallerBank &&
      getOperandsSize(output) <= largerBank) {
    params.outpTile = output;
    params.memTileSize = getOperandsSize(output) + getResultSize(output);
    return true;
  }

  // Otherwise, cuts the result. There are three buffers: for both operands and for the result.
  const Dims3 tile = CutResult(params, SubtractOrZero(smallerBank, 3 * kAlignmentReserve));
  const uint64_t size = getOperandsSize(tile) + getResultSize(tile);
  params.outpTile = tile;
  params.memTileSize = size;
  return size <= smallerBank;
}

// Plans the tiles of a DequantizeLayer, which converts 8-bit numbers to half precision by a table.
// The record counts tiles in bytes of the result.
bool PlanTiles(DequantizeParams& params) {
  // Despite its name, `dramSize` has the sizes of both banks of the local memory. If they are
  // equal, bank 1 counts as the smaller one.
  const uint32_t bankSizes[2] = {params.dramSize[0], params.dramSize[1]};
  const uint8_t smallerBank = bankSizes[0] >= bankSizes[1] ? 1 : 0;
  const uint8_t largerBank = 1 - smallerBank;
  params.bankIdx = smallerBank;

  // A tile has to fit into the smaller bank, and also into the larger one beside the table.
  const uint64_t besideTable = SubtractOrZero(bankSizes[largerBank], AlignBuffer(params.lutDqSize));
  const uint64_t maxTileSize = AlignDown(std::min<uint64_t>(bankSizes[smallerBank], besideTable));
  const uint64_t resultSize = CountElements(Dims4(params.input)) * params.outEleSize;
  if (maxTileSize == 0 || resultSize > std::numeric_limits<uint32_t>::max()) return false;

  // The DSP uses double buffering as soon as the result has the size of the largest tile. The
  // second buffer doesn't make the tiles smaller.
  const uint64_t tileSize = std::min(maxTileSize, resultSize);
  params.doubleBuf = resultSize >= maxTileSize;
  params.TotOutSize = resultSize;
  params.TileSize = tileSize;
  params.InTileSize = tileSize / 2;  // an 8-bit number has half the size of its result
  params.TotTiles = DivideCeil(resultSize, tileSize);
  return true;
}

// Plans the tiles of a RequantizeLayer, which converts elements to another scale and zero point.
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
// regard to rows and columns. A tile takes at most half of the smaller bank, so that the DSP can
// load the next tile while it converts one.
bool PlanTiles(TypeConvertParams& params, const LocalMemory& memory) {
  const auto& bank = memory.GetSmallerBank();
  const uint64_t elements = CountElements(Dims3(params.input));
  constexpr uint32_t kStep = 32;  // rounds the size of the bank down to a multiple of this
  const uint64_t available = SubtractOrZero(bank.size / kStep * kStep, kReserveOfTwo);
  const uint64_t elementsOfTile = std::min(elements, available / 2);
  if (elementsOfTile == 0 || elements > std::numeric_limits<uint32_t>::max()) return false;

  params.inEleSize = params.outEleSize = 1;
  params.bankInd = bank.index;
  params.doubleBuffer = 1;
  params.tileShape = elementsOfTile;
  params.tileNumber = DivideCeil(elements, elementsOfTile);
  return true;
}

// Computes how much memory the DSP needs to move boxes around objects by predicted distances, the
// deltas. It needs all boxes at once: there are no tiles.
bool PlanTiles(BoxTransformParams& params, const LocalMemory& memory) {
  constexpr uint64_t kBoxSize = 8;       // four coordinates of 16 bits
  constexpr uint64_t kWorkspace = 1024;  // bytes besides the indexes
  const uint64_t boxes = params.tot_num_rois, results = boxes * params.num_classes;
  const uint64_t deltaSize = 4 * params.elemSize;  // how far each coordinate moves
  const uint64_t operandSize = AlignBuffer(results * deltaSize) + AlignBuffer(kBoxSize * boxes);
  const uint64_t indexSize = AlignBuffer(4 * boxes + kWorkspace);
  const uint64_t resultSize = AlignBuffer(kBoxSize * results);

  // The operands and the results are in two groups of buffers. The indexes belong to the results in
  // half precision, and to the operands otherwise.
  const bool isFloat16 = params.elemSize == 2;
  const uint64_t operandGroup = isFloat16 ? operandSize : operandSize + indexSize;
  const uint64_t resultGroup = isFloat16 ? resultSize + indexSize : resultSize;

  // The record has the size of the larger group. Although it names the larger bank, this size has
  // to fit into either bank.
  params.memTileSize = std::max(operandGroup, resultGroup);
  params.bankInd = memory.GetLargerBank().index;
  return std::max(operandGroup, resultGroup) <= memory.GetSmallerBank().size;
}

namespace {

// The size of an index in the buffers of a BoxNmsLimitLayer, in bytes.
constexpr uint64_t kBoxIndexSize = 4;

// Returns how many results of a BoxNmsLimitLayer fit into `available` bytes. Each result has a
// score, a box and two indexes, which lie in four buffers.
uint64_t CountFittingResults(uint64_t available, uint64_t scoreSize, uint64_t boxSize) {
  const uint64_t resultSize = scoreSize + boxSize + 2 * kBoxIndexSize;
  return SubtractOrZero(available, 4 * kAlignmentReserve) / resultSize;
}

}  // namespace

// Places the buffers with which the DSP selects the best ones of overlapping boxes (non-maximum
// suppression). It needs all boxes at once: there are no tiles. If the record doesn't say how many
// results there are (`outNumRois` is 0), as many as there is room for are assumed.
bool PlanTiles(BoxNmsParams& params, const LocalMemory& memory) {
  const BanksInfo capacity = memory.GetCapacity();
  const uint64_t available = uint64_t{capacity.bank0total} + capacity.bank1total;
  constexpr uint64_t kCandidateSize = 8;        // bytes
  const uint64_t scoreSize = params.elemSize;   // of one score
  const uint64_t boxSize = 2 * params.roiDims;  // of one box: 16 bits for each coordinate
  const uint64_t regions = params.totNumRois;   // each has a score and a box for each class
  const uint64_t boxes = regions * params.numClasses;

  // The buffers for the boxes to select from. There are two buffers with indexes.
  const uint64_t scoreBuffer = AlignBuffer(boxes * scoreSize);
  const uint64_t boxBuffer = AlignBuffer(boxes * boxSize);
  const uint64_t candidateBuffer = AlignBuffer(boxes * kCandidateSize);
  const uint64_t indexBuffer = AlignBuffer(regions * kBoxIndexSize);
  const uint64_t operandBuffers = scoreBuffer + boxBuffer + candidateBuffer + 2 * indexBuffer;

  if (params.outNumRois == 0) {
    const uint64_t free = SubtractOrZero(available, operandBuffers);
    params.outNumRois = std::min(CountFittingResults(free, scoreSize, boxSize), boxes);
  }

  // The buffers for the results. There are two buffers with indexes here, too.
  const uint64_t results = params.outNumRois;
  const uint64_t resultIndexBuffer = AlignBuffer(results * kBoxIndexSize);
  const uint64_t resultScoreBuffer = AlignBuffer(results * scoreSize);
  const uint64_t resultBoxBuffer = AlignBuffer(results * boxSize);
  const uint64_t resultBuffers = 2 * resultIndexBuffer + resultScoreBuffer + resultBoxBuffer;
  if (operandBuffers + resultBuffers > available) {
    LogError("BoxNmsLimit: The total size is too large to fit in local memory.");
    return false;
  }

  // The DSP expects its buffers in this order.
  const auto banks =
      AssignBanks({scoreBuffer, boxBuffer, candidateBuffer, indexBuffer, indexBuffer,
                   resultIndexBuffer, resultScoreBuffer, resultBoxBuffer, resultIndexBuffer},
                  capacity);
  if (banks) params.banksInfo = *banks;
  return banks.has_value();
}

namespace {

// Returns how much memory the DSP needs for the results of a tile of heat maps: for the score and
// the coordinates of each point, and for the boxes that the maps belong to.
uint64_t GetHeatmapResultSize(const HeatmapParams& params, uint64_t boxes, uint64_t points) {
  constexpr uint64_t kBoxSize = 8, kCoordinateSize = 2;  // bytes
  const uint64_t coordinatesOfPoint = Dims4(params.output).d;
  return AlignBuffer(points * params.elemSize) + AlignBuffer(kBoxSize * boxes) +
         AlignBuffer(kCoordinateSize * points * coordinatesOfPoint);
}

}  // namespace

// Plans the tiles of a layer that finds the highest point of each heat map. There is a map for each
// key point of each box, for example for both eyes of each person in an image. The operand lies in
// the larger bank, and the results in the smaller one.
bool PlanTiles(HeatmapParams& params, const LocalMemory& memory) {
  const Dims4 maps = params.input;     // n: boxes, d: key points of a box, w and h: size of a map
  const Dims4 points = params.output;  // h: boxes, w: key points of a box, d: coordinates
  const uint32_t allBoxes = maps.n, allPointsOfBox = maps.d;
  const uint64_t mapSize = uint64_t{maps.h} * maps.w * params.elemSize;
  const uint64_t mapsBank = memory.GetLargerBank().size;
  const uint64_t resultsBank = memory.GetSmallerBank().size;

  // Uses a single tile if all maps fit.
  const uint64_t allMapsSize = AlignBuffer(mapSize * allPointsOfBox * allBoxes);
  const uint64_t allResultsSize =
      GetHeatmapResultSize(params, allBoxes, uint64_t{points.h} * points.w);
  if (allMapsSize <= mapsBank && allResultsSize <= resultsBank) {
    params.inTile = maps;
    params.outTile = {points.d, points.w, points.h, 1};
    params.memTileSize = allMapsSize + allResultsSize;
    return true;
  }

  // Otherwise, a tile has as many boxes as fit or, if fewer than two fit, one box with some of its
  // key points.
  const uint64_t available = SubtractOrZero(mapsBank, kAlignmentReserve);
  uint32_t boxes = std::min<uint64_t>(available / (mapSize * allPointsOfBox), allBoxes);
  uint32_t pointsOfBox = allPointsOfBox;
  if (boxes < 2) {
    boxes = 1;
    pointsOfBox = std::clamp<uint64_t>(available / mapSize, 1, allPointsOfBox);
  }
  const uint64_t mapsOfTile = uint64_t{boxes} * pointsOfBox;
  const uint64_t mapsSize = AlignBuffer(mapSize * mapsOfTile);
  const uint64_t resultsSize = GetHeatmapResultSize(params, boxes, /*points=*/mapsOfTile);
  params.inTile = {pointsOfBox, maps.w, maps.h, boxes};
  params.outTile = {points.d, pointsOfBox, boxes, 1};
  params.memTileSize = mapsSize + resultsSize;
  return mapsSize <= mapsBank && resultsSize <= resultsBank;
}

namespace {

// Returns for how many rows of the operand the DSP needs memory when it computes `outputRows` rows
// of a resized image at once. The whole operand has `operandRows` rows.
uint64_t CountBufferedRows(const FirstResizeParams& params, uint32_t outputRows,
                           uint32_t operandRows) {
  // How many rows of the operand there are for each row of the result. With aligned corners, the
  // steps between the samples are a little longer when an image gets smaller.
  double scale = double(params.inputH) / params.outputH;
  if (params.alignCorners != 0 && params.outputH > 1) {
    scale = std::max(scale, (params.inputH - 1.0) / (params.outputH - 1.0));
  }

  // Each row of the result lies between two rows of the operand. For example, 3 rows of the result
  // lie at 0, 1.5 and 3 if the scale is 1.5. They need the rows 0 to 4 of the operand.
  const auto lastPosition = static_cast<uint64_t>(std::ceil(scale * (outputRows - 1)));
  const uint64_t neededRows = std::min<uint64_t>(lastPosition + 2, operandRows);

  return neededRows + 1;  // there must be room for one more row
}

}  // namespace

// Checks whether the DSP can compute `outputRows` rows of a resized image at once: these rows must
// fit into its memory bank, together with the rows of the operand between which they lie. If they
// do, writes them into the record as a tile.
//
// `bufferW` and `bufferH` are the extents that the DSP needs room for. They can be larger than the
// operand, because the DSP sometimes reads beyond its edge.
bool EvaluateBilinearTile(FirstResizeParams& params, uint32_t bankSize, uint32_t outputRows,
                          uint32_t bufferW, uint32_t bufferH, uint32_t channels) {
  const uint64_t inputRows = CountBufferedRows(params, outputRows, /*operandRows=*/bufferH);
  const uint64_t inputSize = uint64_t{channels} * bufferW * inputRows;
  const uint64_t outputSize = uint64_t{channels} * outputRows * params.outputW;
  const uint64_t total = AlignBuffer(inputSize) + AlignBuffer(outputSize);
  if (total > bankSize) return false;

  params.outputTileHeight = outputRows;
  params.workChannels = channels;
  params.inputBufferOffset0 = params.inputBufferOffset1 = 0;
  params.inputBufferSize = inputSize;
  params.outputBufferOffset0 = params.outputBufferOffset1 = AlignBuffer(inputSize);
  params.outputBufferSize = outputSize;
  params.totalAllocatedSizeInBank0 = params.totalAllocatedSizeInBank1 = total;
  return true;
}

namespace {

// Finds the tile with the most rows that fits, and writes it into the record. Returns false if not
// even one row fits. EvaluateBilinearTile() explains the arguments.
bool FindBilinearTile(FirstResizeParams& params, uint32_t bankSize, uint32_t bufferW,
                      uint32_t bufferH, uint32_t channels) {
  // With more rows, the result alone would be larger than the bank.
  const uint64_t rowBytes = std::max<uint64_t>(uint64_t{channels} * params.outputW, 1);
  const uint64_t maxRows = bankSize / rowBytes;
  for (uint32_t rows = std::min<uint64_t>(params.outputH, maxRows); rows >= 1; --rows) {
    if (EvaluateBilinearTile(params, bankSize, rows, bufferW, bufferH, channels)) return true;
  }
  return false;
}

}  // namespace

// Plans the tiles of a bilinear resizing. A tile has whole rows, and as many of them as fit. Tries
// tiles with all channels first, then with up to 64, and then with a single one.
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

    // A sampling ratio of 0 stands for 4.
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

}  // namespace

// Plans the tiles of a layer that cuts boxes out of an image and resizes them. A tile has the whole
// width and height of the image, and as many channels as fit beside the buffers for the boxes.
bool PlanTiles(FirstRoiAlignParams& params, const LocalMemory& memory) {
  const Dims3 in = params.input;
  const Dims4 out = params.output;
  const uint64_t imageBytesOfChannel = uint64_t{in.w} * in.h * params.elemSize;
  const uint64_t resultBytesOfChannel = uint64_t{out.w} * out.h * params.elemSize * out.n;
  const FixedCropBuffers fixed(params);

  // The larger bank limits how many channels of the image fit beside the fixed buffers, and the
  // smaller one how many channels of the result.
  const uint64_t largerBank = memory.GetLargerBank().size;
  const uint64_t smallerBank = memory.GetSmallerBank().size;
  const uint64_t reserve = (fixed.count + 1) * kAlignmentReserve;  // also for the image's buffer
  const uint64_t maxImageChannels =
      SubtractOrZero(largerBank, fixed.GetTotal() + reserve) / imageBytesOfChannel;
  const uint64_t maxResultChannels =
      SubtractOrZero(smallerBank, kAlignmentReserve) / resultBytesOfChannel;
  const auto channels = static_cast<uint32_t>(
      std::clamp<uint64_t>(std::min(maxImageChannels, maxResultChannels), 1, in.d));

  // The tile has one channel even if there is no room for it. So check whether the image fits into
  // the larger bank, together with the fixed buffers.
  const uint64_t imageBytes = AlignBuffer(channels * imageBytesOfChannel);
  if (imageBytes + fixed.GetTotal() > largerBank) return false;

  // Find a place for all buffers, also for that of the result. Each has to lie in one bank, and the
  // DSP expects them in this order.
  const uint64_t resultBytes = AlignBuffer(channels * resultBytesOfChannel);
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

// Returns how many positions of samples a RoiAlignLayer has along both axes of a box. A sampling
// ratio below 1 stands for 32.
uint64_t CountSamplePositions(const RoiAlignParams& params) {
  const auto countSamples = [](int32_t ratio) -> uint64_t { return ratio < 1 ? 32 : ratio; };
  const Dims4 output = params.output;
  return output.w * countSamples(params.sampling_ratioX) +
         output.h * countSamples(params.sampling_ratioY);
}

// Writes tiles with `channels` channels into the record of a RoiAlignLayer if all buffers fit.
// Returns whether they do. `keepsPositions` asks for a buffer in which the DSP keeps the positions
// of all samples.
bool TryRoiAlignTile(RoiAlignParams& params, const LocalMemory& memory, uint32_t channels,
                     bool keepsPositions) {
  constexpr uint64_t kBoxSize = 8, kIndexSize = 4, kPositionSize = 8;  // bytes
  constexpr uint64_t kUnusedBufferSize = 2;  // if the DSP keeps no positions
  const Dims3 input = params.input;
  const Dims4 output = params.output;
  const uint64_t pixelSize = uint64_t{channels} * params.elemSize;

  const uint64_t indexBytes = AlignBuffer(kIndexSize * output.n);
  const uint64_t boxBytes = AlignBuffer(kBoxSize * output.n);
  const uint64_t inputBytes = AlignBuffer(pixelSize * input.w * input.h);
  const uint64_t outputBytes = AlignBuffer(pixelSize * output.w * output.h * output.n);
  const uint64_t positionBytes = AlignBuffer(
      keepsPositions ? kPositionSize * CountSamplePositions(params) : kUnusedBufferSize);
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

// Returns the largest number of images that the DSP can compute as one image. It must divide the
// batch, and the joined image must be neither too long nor too large for two buffers in the bank.
//
// `shareOfBank` is the part of the bank that a single image takes with its buffers and the table of
// the softmax. It limits the number, too: with 0.25, at most four images are joined.
uint32_t CountJoinedImages(uint32_t extent, uint32_t batch, uint64_t tileBytes, uint32_t bankSize,
                           double shareOfBank) {
  constexpr uint32_t kMaxExtent = 65535;
  const auto maxCount = static_cast<uint32_t>(std::min<double>(1 / shareOfBank, batch));
  for (uint32_t count = maxCount; count >= 2; --count) {
    const bool dividesBatch = batch % count == 0;
    const bool isShort = uint64_t{extent} * count <= kMaxExtent;
    const bool fits = 2 * AlignBuffer(tileBytes * count) + kSoftmaxTableSize < bankSize;
    if (dividesBatch && isShort && fits) return count;
  }
  return 1;
}

}  // namespace quiren::vpu
