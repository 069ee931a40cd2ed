#include "proprietary/backends/vpu/engines/PlanTiles.h"

#include <fmt/format.h>

#include <cmath>
#include <limits>

#include "common/Arithmetic.h"
#include "common/Log.h"

namespace quiren::vpu {
namespace {

// Kept free of what several tiles take of a bank.
constexpr uint32_t kReserve = 128;

Dims3 Cut(const Dims3& extents, const Dims3& tile) {
  return {std::min({extents.d, tile.d}), std::min({extents.w, tile.w}),
          std::min({extents.h, tile.h})};
}

// As many steps of `block` as fit, one at least, but no more than the extent.
uint32_t FitBlocks(uint32_t block, uint64_t steps, uint32_t extent) {
  return static_cast<uint32_t>(
      std::max<uint64_t>(block, std::min<uint64_t>(block * steps, extent)));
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
    if (isSpaceToBatch) {
      tile.h = FitBlocks(blockH, available / (n * d * paddedW * blockH), paddedH);
      if (tile.h == blockH) {
        tile.w = FitBlocks(blockW, available / (n * d * blockH * blockW), paddedW);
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
    if (isSpaceToDepth) {
      tile.h = FitBlocks(block, available / (block * w * d), tile.h);
      if (tile.h == block) tile.w = FitBlocks(block, available / (block * d * block), tile.w);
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
  const uint64_t element = params.elemSize;
  // Maximum and minimum write their result twice.
  const uint64_t results = (params.type & 0xFE) == 4 ? 2 : 1;
  const uint32_t bank = memory.GetSmaller().size;
  const auto getSize = [&](const Dims3& tile) {
    return AlignBuffer(CountElements(tile) * element);
  };

  const uint64_t written = results * getSize(output);
  const uint64_t read = getSize(Cut(a, output)) + getSize(Cut(b, output));
  if (written <= bank && read <= memory.GetLarger().size && params.batchA == 1 &&
      params.batchB == 1 && params.batch == 1) {
    params.outpTile = output;
    params.memTileSize = read + written;
    return true;
  }
  const uint64_t column = uint64_t{a.d} + b.d + results * output.d;
  const uint64_t row = uint64_t{a.d} * a.w + uint64_t{b.d} * b.w + results * output.d * output.w;
  const Dims3 tile = FindTile(output, SubtractReserve(bank, kReserve + 64), row * element,
                              column * element, (2 + results) * element);
  const uint64_t size = getSize(Cut(a, tile)) + getSize(Cut(b, tile)) + results * getSize(tile);
  params.outpTile = tile;
  params.memTileSize = size;
  return size <= bank;
}

bool PlanTiles(DequantizeParams& params) {
  const uint32_t banks[2] = {params.dramSize[0], params.dramSize[1]};
  params.bankIdx = banks[0] >= banks[1];
  const uint64_t besideTable =
      SubtractReserve(banks[1 - params.bankIdx], AlignBuffer(params.lutDqSize));
  uint64_t tile = std::min<uint64_t>(banks[params.bankIdx], besideTable) / 64 * 64;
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

// A box is four numbers of 16 bits, and how far it moves is four elements.
bool PlanTiles(BoxTransformParams& params, const LocalMemory& memory) {
  const uint64_t boxes = params.tot_num_rois, moved = boxes * params.num_classes;
  const uint64_t read = AlignBuffer(4 * moved * params.elemSize) + AlignBuffer(8 * boxes);
  const uint64_t indexes = AlignBuffer(4 * boxes + 1024), written = AlignBuffer(8 * moved);
  const uint64_t size =
      params.elemSize == 2 ? std::max(read, indexes + written) : std::max(read + indexes, written);
  params.memTileSize = size;
  params.bankInd = memory.GetLarger().index;
  return size <= memory.GetSmaller().size;
}

bool PlanTiles(BoxNmsParams& params, const LocalMemory& memory) {
  const uint64_t boxes = params.totNumRois, scores = boxes * params.numClasses;
  const uint64_t element = params.elemSize, corners = 2 * params.roiDims;
  const uint64_t scoreBytes = AlignBuffer(scores * element),
                 boxBytes = AlignBuffer(scores * corners), candidates = AlignBuffer(scores * 8),
                 indexes = AlignBuffer(boxes * 4);
  const uint64_t fixed = scoreBytes + boxBytes + candidates + 2 * indexes;
  const BanksInfo capacity = memory.GetCapacity();
  const uint64_t available = uint64_t{capacity.bank0total} + capacity.bank1total;
  if (params.outNumRois == 0) {
    params.outNumRois =
        std::min(SubtractReserve(available, fixed + 256) / (element + corners + 8), scores);
  }
  const uint64_t results = params.outNumRois;
  const uint64_t outputs[] = {AlignBuffer(results * 4), AlignBuffer(results * element),
                              AlignBuffer(results * corners)};
  if (fixed + 2 * outputs[0] + outputs[1] + outputs[2] > available) {
    LogError("BoxNmsLimit: The total size is too large to fit in local memory.");
    return false;
  }
  const auto banks = AssignBanks({scoreBytes, boxBytes, candidates, indexes, indexes, outputs[0],
                                  outputs[1], outputs[2], outputs[0]},
                                 capacity);
  if (banks) params.banksInfo = *banks;
  return banks.has_value();
}

// All maps at once, else as many boxes as fit, else a single one with some of its points.
bool PlanTiles(HeatmapParams& params, const LocalMemory& memory) {
  const Dims4 in = params.input, out = params.output;
  const uint64_t element = params.elemSize, map = uint64_t{in.h} * in.w * element;
  const uint64_t inBank = memory.GetLarger().size, outBank = memory.GetSmaller().size;
  const auto fits = [&](uint64_t read, uint64_t written) {
    params.memTileSize = read + written;
    return read <= inBank && written <= outBank;
  };
  const uint64_t points = uint64_t{out.h} * out.w;
  if (fits(AlignBuffer(map * in.d * in.n), AlignBuffer(points * element) +
                                               AlignBuffer(8 * uint64_t{in.n}) +
                                               AlignBuffer(2 * points * out.d))) {
    params.inTile = in;
    params.outTile = {out.d, out.w, out.h, 1};
    return true;
  }
  const uint64_t available = SubtractReserve(inBank, 64);
  uint32_t boxes = std::min<uint64_t>(available / (map * in.d), in.n), depth = in.d;
  if (boxes < 2) {
    boxes = 1;
    depth = std::clamp<uint64_t>(available / map, 1, in.d);
  }
  const uint64_t found = uint64_t{boxes} * depth;
  params.inTile = {depth, in.w, in.h, boxes};
  params.outTile = {out.d, depth, boxes, 1};
  return fits(AlignBuffer(found * map), AlignBuffer(2 * found * out.d) +
                                            AlignBuffer(found * element) +
                                            AlignBuffer(8 * uint64_t{boxes}));
}

bool EvaluateBilinearTile(FirstResizeParams& params, uint32_t bank, uint32_t outputRows,
                          uint32_t inputW, uint32_t inputH, uint32_t channels) {
  double scale = double(params.inputH) / params.outputH;
  // With aligned corners, the steps of a picture that shrinks are a little larger.
  if (params.alignCorners != 0 && params.outputH > 1) {
    scale = std::max(scale, (params.inputH - 1.0) / (params.outputH - 1.0));
  }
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
  const uint32_t w = params.inputW, h = params.inputH, channels = params.inputC;
  const auto search = [&](uint32_t inputW, uint32_t inputH, uint32_t count) {
    // More rows of the result alone would fill the bank.
    const uint64_t most = bank / std::max<uint64_t>(uint64_t{count} * params.outputW, 1);
    for (uint32_t rows = std::min<uint64_t>(params.outputH, most); rows >= 1; --rows) {
      if (EvaluateBilinearTile(params, bank, rows, inputW, inputH, count)) return true;
    }
    return false;
  };
  return (channels >= 2 && (search(w, h, channels) || search(w, h, std::min(channels, 64u)))) ||
         search(w + 2, h + 1, 1);
}

// The whole width and height of the picture, and as many channels as fit beside what belongs to the
// boxes.
bool PlanTiles(FirstRoiAlignParams& params, const LocalMemory& memory) {
  const Dims3 in = params.input;
  const Dims4 out = params.output;
  const uint64_t element = params.elemSize, batch = out.n;
  const uint64_t map = uint64_t{in.w} * in.h * element,
                 cells = uint64_t{out.w} * out.h * element * batch;
  const auto countSamples = [](int32_t ratio) { return uint64_t(ratio > 0 ? ratio : 4); };
  const uint64_t boxes = AlignBuffer(batch * 8), indexes = AlignBuffer(batch * 4);
  const uint64_t samples = AlignBuffer(countSamples(params.sampling_ratioX) * out.w *
                                       countSamples(params.sampling_ratioY) * out.h * 16);
  const uint64_t corners = element == 1 ? boxes : 0;
  const uint64_t beside = boxes + indexes + samples + corners;
  const uint64_t larger = memory.GetLarger().size, smaller = memory.GetSmaller().size;

  const uint64_t fitting =
      std::min(SubtractReserve(larger, beside + (element == 1 ? 320 : 256)) / map,
               SubtractReserve(smaller, 64) / cells);
  const auto depth = static_cast<uint32_t>(std::clamp<uint64_t>(fitting, 1, in.d));
  const uint64_t read = AlignBuffer(depth * map), written = AlignBuffer(depth * cells);
  BanksInfo capacity = memory.GetCapacity();
  capacity.banksMode = kSplitBanks;
  const auto banks = AssignBanks({indexes, read, boxes, samples, corners, written}, capacity);
  if (std::max(read + beside, written) > larger || !banks) return false;
  params.inTile = {depth, in.w, in.h};
  params.outTile = {depth, out.w, out.h, out.n};
  params.banksInfo = *banks;
  return true;
}

bool PlanTiles(RoiAlignParams& params, const LocalMemory& memory) {
  const Dims3 input = params.input;
  const Dims4 output = params.output;
  const auto countSamples = [](int32_t ratio) -> uint64_t { return ratio < 1 ? 32 : ratio; };
  const uint64_t places = output.w * countSamples(params.sampling_ratioX) +
                          output.h * countSamples(params.sampling_ratioY);
  const auto fits = [&](uint32_t channels, bool keepsPlaces) {
    const uint64_t bytes = uint64_t{channels} * params.elemSize;
    const auto banks = AssignBanksSplitFirst(
        {AlignBuffer(4 * uint64_t{output.n}), AlignBuffer(8 * uint64_t{output.n}),
         AlignBuffer(bytes * input.w * input.h),
         AlignBuffer(bytes * output.w * output.h * output.n),
         AlignBuffer(keepsPlaces ? 8 * places : 2)},
        memory.GetCapacity());
    if (!banks) return false;
    params.inTile = Dims3{channels, input.w, input.h};
    params.outTile = Dims4{channels, output.w, output.h, output.n};
    params.isTempallocated = keepsPlaces;
    params.banksInfo = *banks;
    return true;
  };
  for (uint32_t channels = input.d; channels >= 1; --channels) {
    if (fits(channels, true) || fits(channels, false)) return true;
  }
  return false;
}

bool NeedsDoubleBuffer(const SoftmaxParams& params) {
  return params.batch >= 2 || Dims3(params.outTile) != Dims3(params.input);
}

std::string CheckMemoryBudget(bool isDoubleBuffered, uint64_t size, uint32_t budget,
                              uint32_t& total) {
  const uint64_t needed = AlignBuffer(size) * (isDoubleBuffered ? 2 : 1) + 1024;
  total = static_cast<uint32_t>(needed);
  if (needed < budget) return {};
  return fmt::format("{} = {}, exceeds memory budget = {}",
                     isDoubleBuffered ? "totalSizeWithDB" : "totalSizeWithoutDB", needed, budget);
}

uint32_t FoldBatch(uint32_t extent, uint32_t batch, uint64_t tileBytes, uint32_t bank,
                   double ratio) {
  const auto most = static_cast<uint32_t>(std::min<double>(1 / ratio, batch));
  for (uint32_t count = most; count >= 2; --count) {
    if (batch % count == 0 && uint64_t{extent} * count < 65536 &&
        2 * AlignBuffer(tileBytes * count) + 1024 < bank) {
      return count;
    }
  }
  return 1;
}

}  // namespace quiren::vpu
