#include "proprietary/backends/vpu/engines/PlanTiles.h"

#include <fmt/format.h>

#include <cmath>
#include <limits>

#include "common/Arithmetic.h"
#include "common/Log.h"

namespace quiren::vpu {
namespace {

// What is kept free of a bank that holds two buffers.
constexpr uint32_t kReserve = 2 * kMaxPadding;

constexpr uint32_t kSoftmaxTableSize = 1024;  // bytes

// Returns the part of an operand that belongs to a tile of the result. An extent of 1 stays 1: the
// operand is repeated along this axis.
Dims3 GetOperandTile(const Dims3& operand, const Dims3& tile) {
  return {std::min({operand.d, tile.d}), std::min({operand.w, tile.w}),
          std::min({operand.h, tile.h})};
}

// Returns the extent of `count` blocks: at least one block, and otherwise not more than `extent`.
uint32_t GetExtentOfBlocks(uint32_t block, uint64_t count, uint32_t extent) {
  return static_cast<uint32_t>(
      std::max<uint64_t>(block, std::min<uint64_t>(block * count, extent)));
}

}  // namespace

bool PlanTiles(BatchNSpaceParams& params, uint32_t bank) {
  const Dims4 input = params.input;
  const uint32_t blockW = params.blockSizeW, blockH = params.blockSizeH;
  const bool isSpaceToBatch = params.opType == 0;
  const uint32_t paddedW =
      input.w + (isSpaceToBatch ? params.input_pad_low[0] + params.input_pad_high[0] : 0);
  const uint32_t paddedH =
      input.h + (isSpaceToBatch ? params.input_pad_low[1] + params.input_pad_high[1] : 0);

  uint64_t size = AlignBuffer(CountElements(input));
  Dims4 tile = {input.d, paddedW, paddedH, input.n};
  if (size > bank) {
    const uint64_t available = SubtractReserve(bank, kReserve);
    const uint64_t n = input.n, d = input.d;
    // Cuts rows first. If only one block is left of them, it cuts columns, and then channels.
    if (isSpaceToBatch) {
      tile.h = GetExtentOfBlocks(blockH, available / (n * d * paddedW * blockH), paddedH);
      if (tile.h == blockH) {
        tile.w = GetExtentOfBlocks(blockW, available / (n * d * blockH * blockW), paddedW);
        if (tile.w == blockW) {
          tile.d = std::max<uint64_t>(1, std::min(available / (n * blockH * blockW), d));
        }
      }
    } else {
      const Dims3 found =
          FindTile({input.d, input.w, input.h}, available, n * input.w * d, n * d, n);
      tile = {found.d, found.w, found.h, input.n};
    }
    size = AlignBuffer(CountElements(tile));
    if (size > bank) return false;
  }
  params.memTileSize = size;
  params.inTile = tile;
  const uint32_t blocks = blockW * blockH;
  params.outTile = isSpaceToBatch
                       ? Dims4{tile.d, tile.w / blockW, tile.h / blockH, blocks * tile.n}
                       : Dims4{tile.d, blockW * tile.w, blockH * tile.h, tile.n / blocks};
  return true;
}

bool PlanTiles(DepthNSpaceParams& params, uint32_t bank) {
  const uint32_t block = params.blockSize;
  const bool isSpaceToDepth = params.opType == 0;
  Dims3 tile = params.input;
  uint64_t size = AlignBuffer(CountElements(tile));
  if (params.batch != 1 || size > bank) {
    const uint64_t available = SubtractReserve(bank, kReserve);
    const uint64_t d = tile.d, w = tile.w;
    // Cuts rows first, and columns if only one block or one row is left.
    if (isSpaceToDepth) {
      tile.h = GetExtentOfBlocks(block, available / (block * w * d), tile.h);
      if (tile.h == block) {
        tile.w = GetExtentOfBlocks(block, available / (block * d * block), tile.w);
      }
    } else {
      tile.h = std::min<uint64_t>(available / (w * d), tile.h);
      if (tile.h < 2) {
        tile.h = 1;
        tile.w = std::max<uint64_t>(1, std::min<uint64_t>(available / d, tile.w));
      }
    }
    size = AlignBuffer(CountElements(tile));
    if (size > bank) return false;
  }
  params.memTileSize = size;
  params.inTile = tile;
  params.outTile = isSpaceToDepth ? Dims3{block * block * tile.d, tile.w / block, tile.h / block}
                                  : Dims3{tile.d / (block * block), block * tile.w, block * tile.h};
  return true;
}

bool PlanTiles(ElementwiseParams& params, const LocalMemory& memory) {
  const Dims3 a = params.inputA, b = params.inputB, output = params.output;
  const uint64_t elementSize = params.elemSize;
  // The DSP keeps the result of a maximum (operation 4) or a minimum (5) twice.
  const uint64_t results = (params.type & 0xFE) == 4 ? 2 : 1;
  const uint32_t bank = memory.GetSmaller().size;
  const auto getSize = [&](const Dims3& tile) {
    return AlignBuffer(CountElements(tile) * elementSize);
  };

  // Tries the whole result as one tile.
  const uint64_t resultSize = results * getSize(output);
  const uint64_t operandSize =
      getSize(GetOperandTile(a, output)) + getSize(GetOperandTile(b, output));
  if (resultSize <= bank && operandSize <= memory.GetLarger().size && params.batchA == 1 &&
      params.batchB == 1 && params.batch == 1) {
    params.outpTile = output;
    params.memTileSize = operandSize + resultSize;
    return true;
  }

  // Otherwise, cuts it. A column and a row have so many elements in both operands and the result.
  const uint64_t column = uint64_t{a.d} + b.d + results * output.d;
  const uint64_t row = uint64_t{a.d} * a.w + uint64_t{b.d} * b.w + results * output.d * output.w;
  const Dims3 tile = FindTile(output, SubtractReserve(bank, 3 * kMaxPadding), row * elementSize,
                              column * elementSize, (2 + results) * elementSize);
  const uint64_t size =
      getSize(GetOperandTile(a, tile)) + getSize(GetOperandTile(b, tile)) + results * getSize(tile);
  params.outpTile = tile;
  params.memTileSize = size;
  return size <= bank;
}

bool PlanTiles(DequantizeParams& params) {
  const uint32_t banks[2] = {params.dramSize[0], params.dramSize[1]};
  // A tile has to fit the smaller bank, and also the larger one beside a table.
  params.bankIdx = banks[0] >= banks[1];
  const uint64_t besideTable =
      SubtractReserve(banks[1 - params.bankIdx], AlignBuffer(params.lutDqSize));
  uint64_t tile = AlignDown(std::min<uint64_t>(banks[params.bankIdx], besideTable));
  const uint64_t total = CountElements(Dims4(params.input)) * params.outEleSize;
  if (tile == 0 || total > std::numeric_limits<uint32_t>::max()) return false;
  params.doubleBuf = total >= tile;
  tile = std::min(tile, total);
  params.TotOutSize = total;
  params.TileSize = tile;
  params.InTileSize = tile / 2;
  params.TotTiles = DivideCeil(total, tile);
  return true;
}

bool PlanTiles(RequantParams& params, const LocalMemory& memory) {
  const auto& bank = memory.GetSmaller();
  const auto tiles = PlanInPlaceTiles(Dims3(params.input), params.batch, bank.size);
  if (!tiles) return false;
  params.tile = tiles->tile;
  params.memTileSize = tiles->memTileSize;
  params.bankInd = bank.index;
  return true;
}

bool PlanTiles(TypeConvertParams& params, const LocalMemory& memory) {
  const auto& bank = memory.GetSmaller();
  const uint64_t count = CountElements(Dims3(params.input));
  const uint64_t available = SubtractReserve(bank.size / 32 * 32, kReserve);
  const uint64_t tile = std::min(count, available / 2);
  if (tile == 0 || count > std::numeric_limits<uint32_t>::max()) return false;
  params.inEleSize = params.outEleSize = 1;
  params.bankInd = bank.index;
  params.doubleBuffer = 1;
  params.tileShape = tile;
  params.tileNumber = DivideCeil(count, tile);
  return true;
}

bool PlanTiles(BoxTransformParams& params, const LocalMemory& memory) {
  constexpr uint64_t kBoxSize = 8;       // four coordinates of 16 bits
  constexpr uint64_t kWorkspace = 1024;  // bytes besides the indexes
  const uint64_t boxes = params.tot_num_rois, results = boxes * params.num_classes;
  const uint64_t deltaSize = 4 * params.elemSize;  // how far each coordinate moves
  const uint64_t operandSize = AlignBuffer(results * deltaSize) + AlignBuffer(kBoxSize * boxes);
  const uint64_t indexSize = AlignBuffer(4 * boxes + kWorkspace);
  const uint64_t resultSize = AlignBuffer(kBoxSize * results);
  const uint64_t size = params.elemSize == 2 ? std::max(operandSize, indexSize + resultSize)
                                             : std::max(operandSize + indexSize, resultSize);
  params.memTileSize = size;
  params.bankInd = memory.GetLarger().index;
  return size <= memory.GetSmaller().size;
}

bool PlanTiles(BoxNmsParams& params, const LocalMemory& memory) {
  constexpr uint64_t kIndexSize = 4, kCandidateSize = 8;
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

  // A result has a score, a box and two indexes.
  if (params.outNumRois == 0) {
    const uint64_t resultSize = scoreSize + boxSize + 2 * kIndexSize;
    params.outNumRois =
        std::min(SubtractReserve(available, operandBytes + 4 * kMaxPadding) / resultSize, scores);
  }
  const uint64_t results = params.outNumRois;
  const uint64_t resultIndexBytes = AlignBuffer(results * kIndexSize);
  const uint64_t resultScoreBytes = AlignBuffer(results * scoreSize);
  const uint64_t resultBoxBytes = AlignBuffer(results * boxSize);
  if (operandBytes + 2 * resultIndexBytes + resultScoreBytes + resultBoxBytes > available) {
    LogError("BoxNmsLimit: The total size is too large to fit in local memory.");
    return false;
  }
  const auto banks =
      AssignBanks({scoreBytes, boxBytes, candidateBytes, indexBytes, indexBytes, resultIndexBytes,
                   resultScoreBytes, resultBoxBytes, resultIndexBytes},
                  capacity);
  if (banks) params.banksInfo = *banks;
  return banks.has_value();
}

// The operand has one map for each box (n) and key point (d). The result has two coordinates (d)
// for each key point (w) and box (h).
bool PlanTiles(HeatmapParams& params, const LocalMemory& memory) {
  constexpr uint64_t kBoxSize = 8, kCoordinateSize = 2;
  const Dims4 in = params.input, out = params.output;
  const uint64_t elementSize = params.elemSize, mapSize = uint64_t{in.h} * in.w * elementSize;
  const uint64_t operandBank = memory.GetLarger().size, resultBank = memory.GetSmaller().size;
  const auto fits = [&](uint64_t operandSize, uint64_t resultSize) {
    params.memTileSize = operandSize + resultSize;
    return operandSize <= operandBank && resultSize <= resultBank;
  };

  // Tries all maps in one tile.
  const uint64_t points = uint64_t{out.h} * out.w;
  if (fits(AlignBuffer(mapSize * in.d * in.n), AlignBuffer(points * elementSize) +
                                                   AlignBuffer(kBoxSize * in.n) +
                                                   AlignBuffer(kCoordinateSize * points * out.d))) {
    params.inTile = in;
    params.outTile = {out.d, out.w, out.h, 1};
    return true;
  }

  // Otherwise, a tile has as many boxes as fit, or one box with some of its key points.
  const uint64_t available = SubtractReserve(operandBank, kMaxPadding);
  uint32_t boxes = std::min<uint64_t>(available / (mapSize * in.d), in.n), pointsOfBox = in.d;
  if (boxes < 2) {
    boxes = 1;
    pointsOfBox = std::clamp<uint64_t>(available / mapSize, 1, in.d);
  }
  const uint64_t maps = uint64_t{boxes} * pointsOfBox;
  params.inTile = {pointsOfBox, in.w, in.h, boxes};
  params.outTile = {out.d, pointsOfBox, boxes, 1};
  return fits(AlignBuffer(maps * mapSize), AlignBuffer(kCoordinateSize * maps * out.d) +
                                               AlignBuffer(maps * elementSize) +
                                               AlignBuffer(kBoxSize * boxes));
}

bool EvaluateBilinearTile(FirstResizeParams& params, uint32_t bank, uint32_t outputRows,
                          uint32_t inputW, uint32_t inputH, uint32_t channels) {
  double scale = double(params.inputH) / params.outputH;
  // Aligned corners make the steps between samples a little longer when an image gets smaller.
  if (params.alignCorners != 0 && params.outputH > 1) {
    scale = std::max(scale, (params.inputH - 1.0) / (params.outputH - 1.0));
  }
  // Each row of the result lies between two rows of the operand.
  const auto rows = static_cast<uint64_t>(std::ceil(scale * (outputRows - 1))) + 2;
  const uint64_t input = uint64_t{channels} * inputW * (std::min<uint64_t>(rows, inputH) + 1);
  const uint64_t output = uint64_t{channels} * outputRows * params.outputW;
  const uint64_t total = AlignBuffer(input) + AlignBuffer(output);
  if (total > bank) return false;
  params.outputTileHeight = outputRows;
  params.workChannels = channels;
  params.inputBufferOffset0 = params.inputBufferOffset1 = 0;
  params.inputBufferSize = input;
  params.outputBufferOffset0 = params.outputBufferOffset1 = AlignBuffer(input);
  params.outputBufferSize = output;
  params.totalAllocatedSizeInBank0 = params.totalAllocatedSizeInBank1 = total;
  return true;
}

bool PlanTiles(FirstResizeParams& params, uint32_t bank) {
  constexpr uint32_t kMaxChannels = 64;  // of a tile without all channels
  const uint32_t w = params.inputW, h = params.inputH, channels = params.inputC;
  const auto findRows = [&](uint32_t inputW, uint32_t inputH, uint32_t count) {
    // So many rows of the result would fill the bank alone.
    const uint64_t maxRows = bank / std::max<uint64_t>(uint64_t{count} * params.outputW, 1);
    for (uint32_t rows = std::min<uint64_t>(params.outputH, maxRows); rows >= 1; --rows) {
      if (EvaluateBilinearTile(params, bank, rows, inputW, inputH, count)) return true;
    }
    return false;
  };
  if (channels >= 2 &&
      (findRows(w, h, channels) || findRows(w, h, std::min(channels, kMaxChannels)))) {
    return true;
  }
  // A single channel is read with two more columns and one more row.
  return findRows(w + 2, h + 1, 1);
}

// A tile has the whole width and height of the image, and as many channels as fit beside the
// buffers that belong to the boxes.
bool PlanTiles(FirstRoiAlignParams& params, const LocalMemory& memory) {
  constexpr uint64_t kBoxSize = 8, kIndexSize = 4, kSampleSize = 16;
  const Dims3 in = params.input;
  const Dims4 out = params.output;
  const uint64_t elementSize = params.elemSize, boxes = out.n;
  const bool is8Bit = elementSize == 1;

  // The buffers that don't depend on the number of channels. 8-bit data needs the boxes twice.
  const auto countSamples = [](int32_t ratio) { return uint64_t(ratio > 0 ? ratio : 4); };
  const uint64_t boxBytes = AlignBuffer(boxes * kBoxSize);
  const uint64_t indexBytes = AlignBuffer(boxes * kIndexSize);
  const uint64_t sampleBytes =
      AlignBuffer(countSamples(params.sampling_ratioX) * out.w *
                  countSamples(params.sampling_ratioY) * out.h * kSampleSize);
  const uint64_t secondBoxBytes = is8Bit ? boxBytes : 0;
  const uint64_t fixedBytes = boxBytes + indexBytes + sampleBytes + secondBoxBytes;

  const uint64_t larger = memory.GetLarger().size, smaller = memory.GetSmaller().size;
  const uint64_t inputOfChannel = uint64_t{in.w} * in.h * elementSize;
  const uint64_t outputOfChannel = uint64_t{out.w} * out.h * elementSize * boxes;
  const uint64_t maxChannels = std::min(
      SubtractReserve(larger, fixedBytes + (is8Bit ? 5 : 4) * kMaxPadding) / inputOfChannel,
      SubtractReserve(smaller, kMaxPadding) / outputOfChannel);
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

bool PlanTiles(RoiAlignParams& params, const LocalMemory& memory) {
  constexpr uint64_t kBoxSize = 8, kIndexSize = 4, kPositionSize = 8;
  const Dims3 input = params.input;
  const Dims4 output = params.output;
  const auto countSamples = [](int32_t ratio) -> uint64_t { return ratio < 1 ? 32 : ratio; };
  const uint64_t positions = output.w * countSamples(params.sampling_ratioX) +
                             output.h * countSamples(params.sampling_ratioY);
  const auto fits = [&](uint32_t channels, bool keepsPositions) {
    const uint64_t pixelSize = uint64_t{channels} * params.elemSize;
    const auto banks =
        AssignBanksSplitFirst({AlignBuffer(kIndexSize * output.n), AlignBuffer(kBoxSize * output.n),
                               AlignBuffer(pixelSize * input.w * input.h),
                               AlignBuffer(pixelSize * output.w * output.h * output.n),
                               AlignBuffer(keepsPositions ? kPositionSize * positions : 2)},
                              memory.GetCapacity());
    if (!banks) return false;
    params.inTile = Dims3{channels, input.w, input.h};
    params.outTile = Dims4{channels, output.w, output.h, output.n};
    params.isTempallocated = keepsPositions;
    params.banksInfo = *banks;
    return true;
  };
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

uint32_t FoldBatch(uint32_t extent, uint32_t batch, uint64_t tileBytes, uint32_t bank,
                   double ratio) {
  constexpr uint32_t kMaxExtent = 65535;
  const auto maxCount = static_cast<uint32_t>(std::min<double>(1 / ratio, batch));
  for (uint32_t count = maxCount; count >= 2; --count) {
    if (batch % count == 0 && uint64_t{extent} * count <= kMaxExtent &&
        2 * AlignBuffer(tileBytes * count) + kSoftmaxTableSize < bank) {
      return count;
    }
  }
  return 1;
}

}  // namespace quiren::vpu
