#include <bitset>

#include "common/Arithmetic.h"
#include "proprietary/backends/vpu/ReducedAxes.h"
#include "proprietary/backends/vpu/Tiles.h"
#include "proprietary/backends/vpu/engines/Engine.h"

// Layers that make one number, or a few, of all that lies along some axes.

namespace quiren::vpu {

using namespace qir;

namespace {

// With 1 for the axes that are reduced.
Dims4 Reduce(const Dims4& dims, uint32_t axes) {
  return {axes & 1 ? 1 : dims.d, axes & 2 ? 1 : dims.w, axes & 4 ? 1 : dims.h,
          axes & 8 ? 1 : dims.n};
}

uint32_t FindSingleElements(const Dims4& dims) {
  return (dims.d == 1) | (dims.w == 1) << 1 | (dims.h == 1) << 2 | (dims.n == 1) << 3;
}

uint32_t GetLargest(const Dims4& dims) { return std::max({dims.d, dims.w, dims.h, dims.n}); }

bool PlanTiles(uint32_t bank, MeanParams& params) {
  const Dims4 input = params.input, output = params.output;
  const size_t count = std::bitset<4>(params.config).count();
  params.accSize = count == 3 ? GetLargest(output) : 1;
  const uint64_t sums = AlignBuffer(4 * uint64_t{params.accSize});
  // The mean is never larger than what it is made from.
  const uint64_t whole = sums + AlignBuffer(CountElements(input));
  params.inTile = input;
  params.outTile = output;
  params.memTileSize = static_cast<uint32_t>(whole);
  if (whole <= bank) return true;

  // Sums over three axes or all are kept while tiles pass. Others are made in one go.
  constexpr uint32_t kAllAxes = 15;
  const uint32_t kept = count >= 3 ? kAllAxes ^ params.config : params.config;
  const Dims4 tile = CutTile(input, kept, SubtractReserve(bank, sums + 192), count == 1);
  const uint64_t size = AlignBuffer(CountElements(tile)) + sums;
  params.inTile = tile;
  params.outTile = Dims4{std::min({output.d, tile.d}), std::min({output.w, tile.w}),
                         std::min({output.h, tile.h}), std::min({output.n, tile.n})};
  params.memTileSize = static_cast<uint32_t>(size);
  return size < bank;
}

}  // namespace

Failure PlanMean(const Job& job, CommandRecord& record) {
  const auto& layer = static_cast<const MeanLayer&>(job.layer);
  const Shape input = job.GetInput(), output = job.GetOutput();
  const auto marked = GetReducedAxes(layer);
  if (!marked) return "Mean: Axis cannot be null.";

  MeanParams params;
  params.input = GetDims4(input);
  params.output = Reduce(params.input, *marked);
  params.batch = input[0];
  params.keepDims = layer.keepDims;
  params.zeroPtInput = input.GetZeroPoint();
  params.zeroPtOutput = output.GetZeroPoint();
  params.left_shift = kRescaleShift;
  params.multiplierOut = 1;
  params.qFlag = !HasSameQuantization(input, output);
  if (params.qFlag) {
    const auto factor = QuantizeRescaling(input.GetScale(), output.GetScale());
    if (!factor) return " kernelSetup : Mean, failed re-quantization setup";
    params.multiplierOut = factor->multiplier;
    params.shiftOut = factor->shift;
  }

  // When the mean changes nothing, any axis of one element will do.
  const uint32_t single = FindSingleElements(params.input);
  params.config = *marked & ~single;
  if (params.config == 0) params.config = single ? single & -single : 1;

  const auto& bank = job.memory.GetSmaller();
  params.bankInd = bank.index;
  if (!PlanTiles(bank.size, params)) return "Mean: TileSetup fails.";
  SetOperation(record, OpType::MEAN, params);
  return {};
}

namespace {

// The DSP walks along one axis, with what others give to every step of it at hand.
bool PlanTiles(uint32_t bank, uint32_t axes, ReduceParams& params) {
  constexpr uint8_t kConfigs[] = {0, 1, 2, 3, 4, 5, 6, 7, 4, 5, 6, 7, 6, 7, 0, 0};
  constexpr uint32_t kAllButChannels = 14;
  if ((axes & kAllButChannels) == kAllButChannels) return false;
  params.config = kConfigs[axes];
  params.translationAxis = !(axes & 8) ? 3 : !(axes & 4) ? 2 : 1;

  const auto set = [&](const Dims4& tile) {
    const Dims4 result = Reduce(tile, axes);
    const uint64_t read = CountElements(tile), written = CountElements(result);
    params.tile = tile;
    params.outTile = result;
    params.tileSize = static_cast<uint32_t>(read);
    params.outTileSize = static_cast<uint32_t>(written);
    const uint64_t needed = AlignBuffer(read) + AlignBuffer(written);
    params.memSize = static_cast<uint32_t>(needed);
    return needed;
  };
  const Dims4 whole = params.input;
  set(whole);
  params.combinedTile = CountElements(whole) <= bank;
  if (params.combinedTile) return true;

  const uint32_t extents[] = {whole.d, whole.w, whole.h, whole.n};
  Dims4 step = whole;
  (params.translationAxis == 3 ? step.n : params.translationAxis == 2 ? step.h : step.w) = 1;
  const Dims4 found = CutTile(step, /*keptAxes=*/0, SubtractReserve(bank, 128) / 2);
  uint32_t tile[] = {found.d, found.w, found.h, found.n};
  if (set(found) < bank) {
    for (uint32_t i = 0; i < 4; ++i) {
      if (!(axes >> i & 1) || tile[i] == 1 || tile[i] == extents[i]) continue;
      tile[i] = std::min(extents[i], 2 * tile[i] - 1);
      break;
    }
  }
  return set({tile[0], tile[1], tile[2], tile[3]}) <= bank;
}

}  // namespace

Failure PlanReduce(const Job& job, CommandRecord& record) {
  const auto& layer = static_cast<const ReduceBase&>(job.layer);
  const auto marked = GetReducedAxes(layer);
  if (!marked) return "Reduce: Axis cannot be null.";
  const auto& bank = job.memory.GetSmaller();

  ReduceParams params;
  params.type = layer.Is<ReduceAnyLayer>() ? 3 : layer.Is<ReduceMaxLayer>() ? 2 : 1;
  params.input = GetDims4(job.GetInput());
  uint32_t axes = *marked & ~FindSingleElements(params.input);
  if (axes == 0) axes = *marked & -*marked;
  params.axis = AxisFlags{static_cast<uint8_t>(axes & 1), static_cast<uint8_t>(axes >> 1 & 1),
                          static_cast<uint8_t>(axes >> 2 & 1), static_cast<uint8_t>(axes >> 3)};
  params.output = Reduce(params.input, axes);
  params.bankInd = bank.index;
  if (!PlanTiles(bank.size, axes, params)) return "Reduce: TileSetup fails.";
  SetOperation(record, OpType::REDUCE, params);
  return {};
}

Failure PlanTopK(const Job& job, CommandRecord& record) {
  const auto count = GetConstantValues<int32_t>(job.layer.GetInput(1));
  if (count.empty()) return "K value must be a constant tensor.";
  const Shape input = job.GetInput();
  const auto &smaller = job.memory.GetSmaller(), &larger = job.memory.GetLarger();

  TopKParams params;
  FieldCheck fit;
  params.input = GetDims3(input);
  params.batch = input[0];
  params.numLargestVal = fit(count[0]);
  params.dramSize[0] = job.memory.GetBank(0).size;
  params.dramSize[1] = job.memory.GetBank(1).size;
  params.bankInd = smaller.index;

  // Operands have the larger bank. The smaller one takes the results, which are numbers and their
  // places, and room to sort a line.
  const uint64_t d = input[3], w = input[2], size = d * w * input[1];
  params.doubleBuf = size <= larger.size / 2;
  const uint32_t buffers = params.doubleBuf ? 2 : 1;
  const uint64_t lines = std::min(size, larger.size / buffers / d * d) / d;
  const uint64_t columns = std::clamp<uint64_t>(lines, 1, w);
  const auto getNeeded = [&](uint64_t rows) {
    const auto alignAbove = [](uint64_t bytes) { return bytes / 64 * 64 + 64; };
    const uint64_t results = columns * rows * count[0];
    return (alignAbove(results) + 2 * columns * rows + alignAbove(4 * results)) * buffers +
           alignAbove(2 * d) + alignAbove(d);
  };
  uint64_t rows = std::clamp<uint64_t>(lines / w, 1, input[1]);
  while (rows > 1 && getNeeded(rows) > smaller.size) --rows;
  if (!fit.ok || lines == 0 || getNeeded(rows) > smaller.size) {
    return "TopK TileSetup outTileSize is over smallBankSize. TopK: TileSetup fails.";
  }
  const uint64_t tileSize = columns * rows * d;
  params.tile = {input[3], static_cast<uint32_t>(columns), static_cast<uint32_t>(rows)};
  params.MaxInTileSize = static_cast<uint32_t>(tileSize);
  params.TotTiles = fit(DivideCeil(size, tileSize));
  SetOperation(record, OpType::TOPKV2, params, 0x102);
  return {};
}

Failure PlanArgMinMax(const Job& job, CommandRecord& record) {
  const auto& layer = static_cast<const ArgMinMaxBase&>(job.layer);
  const Shape input = job.GetInput();
  const uint32_t rank = layer.GetInput(0)->shape.GetRank();
  if (layer.axis >= rank || rank > 4) return "ArgMinMax: TileSetup fails.";

  ArgParams params;
  params.input = GetDims4(input);
  params.config = rank - 1 - layer.axis;
  params.axis = layer.axis;
  params.type = layer.Is<ArgMaxLayer>();
  if (BaseType(input.type) == DataType::UInt8) {
    params.inDataType = kDataUInt8;
  } else if (BaseType(input.type) == DataType::Int8) {
    params.inDataType = kDataInt8;
  } else {
    return "ArgMinMax: Unsupported data type.";
  }
  const uint32_t reduced = 1 << params.config;
  params.output = Reduce(params.input, reduced);

  constexpr uint32_t kIndexSize = 4;
  const auto& bank = job.memory.GetSmaller();
  params.bankInd = bank.index;
  const uint64_t whole = AlignBuffer(std::max(CountElements(Dims4(params.input)),
                                              kIndexSize * CountElements(Dims4(params.output))));
  if (whole <= bank.size) {
    params.tile = params.input;
    params.memTileSize = static_cast<uint32_t>(whole);
  } else {
    const Dims4 tile = CutTile(params.input, reduced, SubtractReserve(bank.size, 128), kIndexSize);
    const uint64_t size = AlignBuffer(CountElements(tile)) +
                          AlignBuffer(kIndexSize * CountElements(Reduce(tile, reduced)));
    if (size >= bank.size) return "ArgMinMax: TileSetup fails.";
    params.tile = tile;
    params.memTileSize = static_cast<uint32_t>(size);
  }
  SetOperation(record, OpType::ARGMINMAX4D, params);
  return {};
}

}  // namespace quiren::vpu
