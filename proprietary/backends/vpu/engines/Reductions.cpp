#include <bitset>

#include "proprietary/backends/vpu/Tiles.h"
#include "proprietary/backends/vpu/engines/Engine.h"

// Layers that make one number of all that lies along some axes.

namespace quiren::vpu {

using namespace qir;

namespace {

// Axes are bits: 0 is channels, 3 pictures.

// With 1 for the axes that are reduced.
Dims4 Reduce(const Dims4& dims, uint32_t axes) {
  return {axes & 1 ? 1 : dims.d, axes & 2 ? 1 : dims.w, axes & 4 ? 1 : dims.h,
          axes & 8 ? 1 : dims.n};
}

uint32_t FindSingleElements(const Dims4& dims) {
  return (dims.d == 1) | (dims.w == 1) << 1 | (dims.h == 1) << 2 | (dims.n == 1) << 3;
}

uint32_t GetLargest(const Dims4& dims) {
  return std::max(std::max(dims.d, dims.w), std::max(dims.h, dims.n));
}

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
  params.outTile = Dims4{std::min(output.d, tile.d), std::min(output.w, tile.w),
                         std::min(output.h, tile.h), std::min(output.n, tile.n)};
  params.memTileSize = static_cast<uint32_t>(size);
  return size < bank;
}

}  // namespace

Failure PlanMean(const Job& job, CommandRecord& record) {
  const auto& layer = static_cast<const MeanLayer&>(job.layer);
  const Shape input = job.GetInput(), output = job.GetOutput();
  const auto axes = GetConstantValues<int32_t>(layer.GetInput(1));
  if (axes.empty()) return "Mean: Axis cannot be null.";
  const int64_t rank = layer.GetInput(0)->shape.GetRank();
  uint32_t marked = 0;
  for (const int64_t axis : axes) {
    const int64_t fromEnd = axis < 0 ? -axis : rank - axis;
    if (fromEnd < 1 || fromEnd > std::min<int64_t>(rank, 4)) return "Mean: Axis cannot be null.";
    marked |= 1 << (fromEnd - 1);
  }

  MeanParams params;
  params.input = GetDims4(input);
  params.output = Reduce(params.input, marked);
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
  params.config = marked & ~single;
  if (params.config == 0) params.config = single ? single & -single : 1;

  const auto& bank = job.memory.GetSmaller();
  params.bankInd = bank.index;
  if (!PlanTiles(bank.size, params)) return "Mean: TileSetup fails.";
  SetOperation(record, OpType::MEAN, params);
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
    params.inDataType = 0;
  } else if (BaseType(input.type) == DataType::Int8) {
    params.inDataType = 4;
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
