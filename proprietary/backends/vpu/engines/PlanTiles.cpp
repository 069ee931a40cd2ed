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

}  // namespace

namespace {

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

}  // namespace

// Plans the tiles of a SpaceToBatchLayer, which moves the pixels of each block to different images
// of the batch, or of a BatchToSpaceLayer, which moves them back. The batch is never cut.
bool PlanTiles(BatchNSpaceParams& params, uint32_t bankSize) {
  const Dims4 input = params.input;
  const uint32_t blockW = params.blockSizeW, blockH = params.blockSizeH;
  const uint32_t pixelsOfBlock = blockW * blockH;
  const bool isSpaceToBatch = params.opType == 0;

  // Only a SpaceToBatchLayer adds rows and columns around the images.
  Dims4 tile = input;
  if (isSpaceToBatch) {
    tile.w += params.input_pad_low[0] + params.input_pad_high[0];
    tile.h += params.input_pad_low[1] + params.input_pad_high[1];
  }

  // Uses a single tile if that fits.
  uint64_t size = AlignBuffer(CountElements(input));
  if (size > bankSize) {
    const uint64_t available = SubtractOrZero(bankSize, kReserveOfTwo);
    if (isSpaceToBatch) {
      tile = CutBlocks(tile, blockW, blockH, available);
    } else {
      // The operand of a BatchToSpaceLayer has no blocks, so it can be cut between any two pixels.
      const uint64_t elementBytes = input.n, columnBytes = elementBytes * input.d;
      const uint64_t rowBytes = columnBytes * input.w;
      const Dims3 tileOfImage =
          FitTile({input.d, input.w, input.h}, available, rowBytes, columnBytes, elementBytes);
      tile = {tileOfImage.d, tileOfImage.w, tileOfImage.h, input.n};
    }
    size = AlignBuffer(CountElements(tile));
    if (size > bankSize) return false;
  }

  params.memTileSize = size;
  params.inTile = tile;
  params.outTile = isSpaceToBatch
                       ? Dims4{tile.d, tile.w / blockW, tile.h / blockH, pixelsOfBlock * tile.n}
                       : Dims4{tile.d, blockW * tile.w, blockH * tile.h, tile.n / pixelsOfBlock};
  return true;
}

// Plans the tiles of a SpaceToDepthLayer, which makes the pixels of each block channels of one
// pixel, or of a DepthToSpaceLayer, which does the opposite. The channels are never cut.
bool PlanTiles(DepthNSpaceParams& params, uint32_t bankSize) {
  const uint32_t block = params.blockSize;
  const bool isSpaceToDepth = params.opType == 0;
  Dims3 tile = params.input;
  uint64_t size = AlignBuffer(CountElements(tile));

  // A single image that fits is one tile. Otherwise, cuts the rows as far as needed. If a tile then
  // has only one row, or one row of blocks, cuts the columns, too.
  if (params.batch != 1 || size > bankSize) {
    const uint64_t available = SubtractOrZero(bankSize, kReserveOfTwo);
    const uint64_t d = tile.d, w = tile.w;

    // The operand of a SpaceToDepthLayer must be cut between two blocks, that of a
    // DepthToSpaceLayer can be cut between any two pixels.
    if (isSpaceToDepth) {
      const uint64_t blockBytes = block * d * block, rowOfBlocksBytes = block * w * d;
      tile.h = GetExtentOfBlocks(block, available / rowOfBlocksBytes, tile.h);
      if (tile.h == block) tile.w = GetExtentOfBlocks(block, available / blockBytes, tile.w);
    } else {
      tile.h = std::min<uint64_t>(available / (w * d), tile.h);
      if (tile.h < 2) {
        tile.h = 1;
        tile.w = std::max<uint64_t>(1, std::min<uint64_t>(available / d, tile.w));
      }
    }
    size = AlignBuffer(CountElements(tile));
    if (size > bankSize) return false;
  }

  params.memTileSize = size;
  params.inTile = tile;
  params.outTile = isSpaceToDepth ? Dims3{block * block * tile.d, tile.w / block, tile.h / block}
                                  : Dims3{tile.d / (block * block), block * tile.w, block * tile.h};
  return true;
}

// Plans the tiles of a layer that computes element by element from two operands, such as an
// addition. A single tile has its operands in the larger bank and its result in the smaller one. If
// there are several tiles, operands and result share the smaller bank.
bool PlanTiles(ElementwiseParams& params, const LocalMemory& memory) {
  const Dims3 a = params.inputA, b = params.inputB, output = params.output;
  const uint64_t elementSize = params.elemSize;

  // The DSP needs room for the result of a maximum or a minimum twice. Their numbers are 4 and 5,
  // which differ only in the lowest bit.
  const uint64_t copiesOfResult = (params.type & 0xFE) == 4 ? 2 : 1;
  const uint32_t smallerBank = memory.GetSmallerBank().size;
  const auto getSize = [&](const Dims3& tile) {
    return AlignBuffer(CountElements(tile) * elementSize);
  };

  // Tries the whole result as one tile.
  const uint64_t resultSize = copiesOfResult * getSize(output);
  const uint64_t operandSize =
      getSize(GetOperandTile(a, output)) + getSize(GetOperandTile(b, output));
  if (resultSize <= smallerBank && operandSize <= memory.GetLargerBank().size &&
      params.batchA == 1 && params.batchB == 1 && params.batch == 1) {
    params.outpTile = output;
    params.memTileSize = operandSize + resultSize;
    return true;
  }

  // Otherwise, cuts the result. The memory for a row or a column of it includes that for the
  // corresponding elements of both operands.
  const uint64_t columnElements = uint64_t{a.d} + b.d + copiesOfResult * output.d;
  const uint64_t rowElements =
      uint64_t{a.d} * a.w + uint64_t{b.d} * b.w + copiesOfResult * output.d * output.w;
  const Dims3 tile = FitTile(output, SubtractOrZero(smallerBank, 3 * kAlignmentReserve),
                             rowElements * elementSize, columnElements * elementSize,
                             /*elementBytes=*/(2 + copiesOfResult) * elementSize);
  const uint64_t size = getSize(GetOperandTile(a, tile)) + getSize(GetOperandTile(b, tile)) +
                        copiesOfResult * getSize(tile);
  params.outpTile = tile;
  params.memTileSize = size;
  return size <= smallerBank;
}

// Plans the tiles of a DequantizeLayer, which converts 8-bit numbers to half precision by a table.
// The record counts tiles in bytes of the result.
bool PlanTiles(DequantizeParams& params) {
  const uint32_t bankSizes[2] = {params.dramSize[0], params.dramSize[1]};
  params.bankIdx = bankSizes[0] >= bankSizes[1];  // the smaller bank

  // A tile has to fit into the smaller bank, and also into the larger one beside the table.
  const uint64_t besideTable =
      SubtractOrZero(bankSizes[1 - params.bankIdx], AlignBuffer(params.lutDqSize));
  const uint64_t maxTileSize =
      AlignDown(std::min<uint64_t>(bankSizes[params.bankIdx], besideTable));
  const uint64_t resultSize = CountElements(Dims4(params.input)) * params.outEleSize;
  if (maxTileSize == 0 || resultSize > std::numeric_limits<uint32_t>::max()) return false;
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
  const auto tiles = PlanInPlaceTiles(Dims3(params.input), params.batch, bank.size);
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

  // In half precision, the indexes need memory beside the results, else beside the operands.
  const uint64_t size = params.elemSize == 2 ? std::max(operandSize, indexSize + resultSize)
                                             : std::max(operandSize + indexSize, resultSize);
  params.memTileSize = size;
  params.bankInd = memory.GetLargerBank().index;
  return size <= memory.GetSmallerBank().size;
}

// Places the buffers with which the DSP selects the best ones of overlapping boxes (non-maximum
// suppression). It needs all boxes at once: there are no tiles. If the record doesn't say how many
// results there are (`outNumRois` is 0), as many as there is room for are assumed.
bool PlanTiles(BoxNmsParams& params, const LocalMemory& memory) {
  constexpr uint64_t kIndexSize = 4, kCandidateSize = 8;  // bytes
  const uint64_t boxes = params.totNumRois, scores = boxes * params.numClasses;
  const uint64_t scoreSize = params.elemSize;
  const uint64_t boxSize = 2 * params.roiDims;  // 16 bits for each coordinate
  const uint64_t scoreBytes = AlignBuffer(scores * scoreSize);
  const uint64_t boxBytes = AlignBuffer(scores * boxSize);
  const uint64_t candidateBytes = AlignBuffer(scores * kCandidateSize);
  const uint64_t indexBytes = AlignBuffer(boxes * kIndexSize);
  const uint64_t operandBytes = scoreBytes + boxBytes + candidateBytes + 2 * indexBytes;

  const BanksInfo capacity = memory.GetCapacity();
  const uint64_t available = uint64_t{capacity.bank0total} + capacity.bank1total;

  // Each result has a score, a box and two indexes.
  if (params.outNumRois == 0) {
    const uint64_t resultSize = scoreSize + boxSize + 2 * kIndexSize;
    params.outNumRois = std::min(
        SubtractOrZero(available, operandBytes + 4 * kAlignmentReserve) / resultSize, scores);
  }
  const uint64_t results = params.outNumRois;
  const uint64_t resultIndexBytes = AlignBuffer(results * kIndexSize);
  const uint64_t resultScoreBytes = AlignBuffer(results * scoreSize);
  const uint64_t resultBoxBytes = AlignBuffer(results * boxSize);
  if (operandBytes + 2 * resultIndexBytes + resultScoreBytes + resultBoxBytes > available) {
    LogError("BoxNmsLimit: The total size is too large to fit in local memory.");
    return false;
  }

  // The DSP expects its buffers in this order.
  const auto banks =
      AssignBanks({scoreBytes, boxBytes, candidateBytes, indexBytes, indexBytes, resultIndexBytes,
                   resultScoreBytes, resultBoxBytes, resultIndexBytes},
                  capacity);
  if (banks) params.banksInfo = *banks;
  return banks.has_value();
}

// Plans the tiles of a layer that finds the highest point of each heat map. The operand has one map
// for each box (n) and key point (d). The result has two coordinates (d) for each key point (w) and
// box (h).
bool PlanTiles(HeatmapParams& params, const LocalMemory& memory) {
  constexpr uint64_t kBoxSize = 8, kCoordinateSize = 2;  // bytes
  const Dims4 in = params.input, out = params.output;
  const uint64_t elementSize = params.elemSize, mapSize = uint64_t{in.h} * in.w * elementSize;

  // Computes how much memory a tile needs that has so many heat maps for so many boxes, and that
  // finds so many points. Returns whether its operand and its result fit into their banks.
  const uint64_t operandBank = memory.GetLargerBank().size;
  const uint64_t resultBank = memory.GetSmallerBank().size;
  const auto fits = [&](uint64_t boxes, uint64_t maps, uint64_t points) {
    const uint64_t operandSize = AlignBuffer(mapSize * maps);
    const uint64_t scoresSize = AlignBuffer(points * elementSize);
    const uint64_t boxesSize = AlignBuffer(kBoxSize * boxes);
    const uint64_t coordinatesSize = AlignBuffer(kCoordinateSize * points * out.d);
    const uint64_t resultSize = scoresSize + boxesSize + coordinatesSize;
    params.memTileSize = operandSize + resultSize;
    return operandSize <= operandBank && resultSize <= resultBank;
  };

  // Tries all maps in one tile.
  if (fits(in.n, uint64_t{in.d} * in.n, uint64_t{out.h} * out.w)) {
    params.inTile = in;
    params.outTile = {out.d, out.w, out.h, 1};
    return true;
  }

  // Otherwise, a tile has as many boxes as fit, or one box with some of its key points.
  const uint64_t available = SubtractOrZero(operandBank, kAlignmentReserve);
  uint32_t boxes = std::min<uint64_t>(available / (mapSize * in.d), in.n), pointsOfBox = in.d;
  if (boxes < 2) {
    boxes = 1;
    pointsOfBox = std::clamp<uint64_t>(available / mapSize, 1, in.d);
  }
  params.inTile = {pointsOfBox, in.w, in.h, boxes};
  params.outTile = {out.d, pointsOfBox, boxes, 1};
  const uint64_t points = uint64_t{boxes} * pointsOfBox;
  return fits(boxes, /*maps=*/points, points);
}

// Checks whether the DSP can compute `outputRows` rows of a resized image at once: these rows must
// fit into its memory bank, together with the rows of the operand between which they lie. If they
// do, writes them into the record as a tile.
bool EvaluateBilinearTile(FirstResizeParams& params, uint32_t bankSize, uint32_t outputRows,
                          uint32_t inputW, uint32_t inputH, uint32_t channels) {
  double scale = double(params.inputH) / params.outputH;

  // Aligned corners make the steps between samples a little longer when an image gets smaller.
  if (params.alignCorners != 0 && params.outputH > 1) {
    scale = std::max(scale, (params.inputH - 1.0) / (params.outputH - 1.0));
  }

  // Each row of the result lies between two rows of the operand. The buffer for the operand has
  // room for one more row.
  const auto inputRows = static_cast<uint64_t>(std::ceil(scale * (outputRows - 1))) + 2;
  const uint64_t inputSize =
      uint64_t{channels} * inputW * (std::min<uint64_t>(inputRows, inputH) + 1);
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

// Plans the tiles of a bilinear resizing. A tile has whole rows, and as many of them as fit. Tries
// tiles with all channels first, then with up to 64, and then with a single one.
bool PlanTiles(FirstResizeParams& params, uint32_t bankSize) {
  constexpr uint32_t kMaxChannels = 64;  // of a tile without all channels
  const uint32_t w = params.inputW, h = params.inputH, channels = params.inputC;
  const auto findRows = [&](uint32_t inputW, uint32_t inputH, uint32_t channelsOfTile) {
    // With so many rows, the result alone fills the bank.
    const uint64_t maxRows =
        bankSize / std::max<uint64_t>(uint64_t{channelsOfTile} * params.outputW, 1);
    for (uint32_t rows = std::min<uint64_t>(params.outputH, maxRows); rows >= 1; --rows) {
      if (EvaluateBilinearTile(params, bankSize, rows, inputW, inputH, channelsOfTile)) return true;
    }
    return false;
  };

  if (channels >= 2 &&
      (findRows(w, h, channels) || findRows(w, h, std::min(channels, kMaxChannels)))) {
    return true;
  }

  // For a single channel, the DSP needs room for two more columns and one more row of the operand.
  return findRows(w + 2, h + 1, 1);
}

// Plans the tiles of a layer that cuts boxes out of an image and resizes them. A tile has the whole
// width and height of the image, and as many channels as fit beside the buffers for the boxes.
bool PlanTiles(FirstRoiAlignParams& params, const LocalMemory& memory) {
  constexpr uint64_t kBoxSize = 8, kIndexSize = 4, kSampleSize = 16;  // bytes
  const Dims3 in = params.input;
  const Dims4 out = params.output;
  const uint64_t elementSize = params.elemSize, boxes = out.n;
  const bool is8Bit = elementSize == 1;

  // The buffers whose size doesn't depend on the number of channels. For 8-bit data, the DSP needs
  // room for the boxes twice. A sampling ratio of 0 stands for 4.
  const auto countSamples = [](int32_t ratio) { return uint64_t(ratio > 0 ? ratio : 4); };
  const uint64_t boxBytes = AlignBuffer(boxes * kBoxSize);
  const uint64_t indexBytes = AlignBuffer(boxes * kIndexSize);
  const uint64_t sampleBytes =
      AlignBuffer(countSamples(params.sampling_ratioX) * out.w *
                  countSamples(params.sampling_ratioY) * out.h * kSampleSize);
  const uint64_t secondBoxBytes = is8Bit ? boxBytes : 0;
  const uint64_t fixedBytes = boxBytes + indexBytes + sampleBytes + secondBoxBytes;

  // The larger bank limits how many channels of the image fit, and the smaller one how many
  // channels of the result.
  const uint64_t larger = memory.GetLargerBank().size, smaller = memory.GetSmallerBank().size;
  const uint64_t buffersInLarger = is8Bit ? 5 : 4;  // those above, and the one for the image
  const uint64_t inputOfChannel = uint64_t{in.w} * in.h * elementSize;
  const uint64_t outputOfChannel = uint64_t{out.w} * out.h * elementSize * boxes;
  const uint64_t maxChannels = std::min(
      SubtractOrZero(larger, fixedBytes + buffersInLarger * kAlignmentReserve) / inputOfChannel,
      SubtractOrZero(smaller, kAlignmentReserve) / outputOfChannel);
  const auto channels = static_cast<uint32_t>(std::clamp<uint64_t>(maxChannels, 1, in.d));
  const uint64_t inputBytes = AlignBuffer(channels * inputOfChannel);
  const uint64_t outputBytes = AlignBuffer(channels * outputOfChannel);

  BanksInfo capacity = memory.GetCapacity();
  capacity.banksMode = kSplitBanks;
  const auto banks = AssignBanks(
      {indexBytes, inputBytes, boxBytes, sampleBytes, secondBoxBytes, outputBytes}, capacity);
  if (std::max(inputBytes + fixedBytes, outputBytes) > larger || !banks) return false;
  params.inTile = {channels, in.w, in.h};
  params.outTile = {channels, out.w, out.h, out.n};
  params.banksInfo = *banks;
  return true;
}

// Plans the tiles of a RoiAlignLayer, which interpolates a feature map of fixed size from each box
// of an image. A tile has the whole width and height of the image, and as many channels as fit. If
// there is room, the DSP keeps the positions of all samples.
bool PlanTiles(RoiAlignParams& params, const LocalMemory& memory) {
  constexpr uint64_t kBoxSize = 8, kIndexSize = 4, kPositionSize = 8;  // bytes
  const Dims3 input = params.input;
  const Dims4 output = params.output;

  // A sampling ratio below 1 stands for 32.
  const auto countSamples = [](int32_t ratio) -> uint64_t { return ratio < 1 ? 32 : ratio; };
  const uint64_t positions = output.w * countSamples(params.sampling_ratioX) +
                             output.h * countSamples(params.sampling_ratioY);

  // Writes tiles with so many channels into the record if all buffers fit. Returns whether they do.
  const auto fits = [&](uint32_t channels, bool keepsPositions) {
    const uint64_t pixelSize = uint64_t{channels} * params.elemSize;
    const uint64_t indexBytes = AlignBuffer(kIndexSize * output.n);
    const uint64_t boxBytes = AlignBuffer(kBoxSize * output.n);
    const uint64_t inputBytes = AlignBuffer(pixelSize * input.w * input.h);
    const uint64_t outputBytes = AlignBuffer(pixelSize * output.w * output.h * output.n);
    const uint64_t positionBytes = AlignBuffer(keepsPositions ? kPositionSize * positions : 2);
    const auto banks = AssignBanksSplitFirst(
        {indexBytes, boxBytes, inputBytes, outputBytes, positionBytes}, memory.GetCapacity());
    if (!banks) return false;
    params.inTile = Dims3{channels, input.w, input.h};
    params.outTile = Dims4{channels, output.w, output.h, output.n};
    params.isTempallocated = keepsPositions;
    params.banksInfo = *banks;
    return true;
  };

  // Tries tiles with fewer and fewer channels: each number first with memory for the positions of
  // the samples, then without.
  for (uint32_t channels = input.d; channels >= 1; --channels) {
    if (fits(channels, /*keepsPositions=*/true) || fits(channels, /*keepsPositions=*/false)) {
      return true;
    }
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
uint32_t CountJoinedImages(uint32_t extent, uint32_t batch, uint64_t tileBytes, uint32_t bankSize,
                           double ratio) {
  constexpr uint32_t kMaxExtent = 65535;
  const auto maxCount = static_cast<uint32_t>(std::min<double>(1 / ratio, batch));
  for (uint32_t count = maxCount; count >= 2; --count) {
    const bool dividesBatch = batch % count == 0;
    const bool isShort = uint64_t{extent} * count <= kMaxExtent;
    const bool fits = 2 * AlignBuffer(tileBytes * count) + kSoftmaxTableSize < bankSize;
    if (dividesBatch && isShort && fits) return count;
  }
  return 1;
}

}  // namespace quiren::vpu
