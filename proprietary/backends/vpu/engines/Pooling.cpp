#include "proprietary/backends/vpu/PoolStride.h"
#include "proprietary/backends/vpu/engines/Engine.h"
#include "proprietary/backends/vpu/engines/PlanTiles.h"

// Layers that compute the average or the maximum of each window.

namespace quiren::vpu {
namespace {

// Writes a tile of a pool's result into the record. Returns whether the tile fits into the DSP's
// memory: the smaller bank has two buffers for the result, and the larger one has two buffers for
// the part of the operand that the windows cover.
bool SetTile(const Dims3& tile, const LocalMemory& memory, PoolParams& params) {
  // Returns how many pixels of the operand `windows` windows cover in a row or a column.
  const auto getCovered = [&](uint32_t windows, uint32_t windowExtent) {
    return (uint64_t{windows} - 1) * params.stride + windowExtent;
  };
  const uint64_t coveredRows = getCovered(tile.h, params.kernelH);
  const uint64_t coveredColumns = getCovered(tile.w, params.kernelW);
  const uint64_t operandSize = 2 * AlignBuffer(tile.d * coveredRows * coveredColumns);
  const uint64_t resultSize = 2 * AlignBuffer(CountElements(tile));
  params.tile = tile;
  params.memInpTile = static_cast<uint32_t>(operandSize);
  params.memOutpTile = static_cast<uint32_t>(resultSize);
  return operandSize <= memory.GetLargerBank().size && resultSize <= memory.GetSmallerBank().size;
}

constexpr uint32_t kBuffers = 2;  // in each bank, for double buffering
constexpr uint32_t kReserve = kBuffers * kAlignmentReserve;

// Returns the largest tile of a pool's result for which the larger bank of `bankSize` bytes can
// hold the operand: the pixels that the windows of the tile cover.
Dims3 FitOperand(uint32_t bankSize, const PoolParams& params) {
  const Dims3 output = params.output;
  const uint64_t windowWidth = params.kernelW, windowHeight = params.kernelH;
  const uint64_t stride = params.stride;
  const uint64_t available = SubtractOrZero(bankSize, kReserve);

  // Returns how many windows lie side by side in `extent` pixels, but at least 1.
  const auto countWindows = [&](uint64_t extent, uint64_t windowExtent) {
    return extent < windowExtent ? 1 : (extent - windowExtent) / stride + 1;
  };

  // A tile with all columns: how many rows of the operand fit, and how many rows of windows these
  // hold. Each element takes a byte in both buffers.
  const uint64_t coveredWidth = (output.w - 1) * stride + windowWidth;
  const uint64_t maxOperandRows = available / (kBuffers * output.d * coveredWidth);
  const uint64_t maxRows = countWindows(maxOperandRows, windowHeight);

  // A tile with a single row of windows: how many columns of the operand and how many windows fit.
  const uint64_t maxOperandColumns = available / (kBuffers * output.d * windowHeight);
  const uint64_t maxColumns = countWindows(maxOperandColumns, windowWidth);

  // A tile with a single window: how many of its channels fit.
  const uint64_t maxChannels = available / (kBuffers * windowWidth * windowHeight);

  // The tile gets whole rows if at least two of them fit. Otherwise, it gets a part of one row if
  // that has at least two windows, or else some channels of a single window.
  return LimitTile(output, maxRows, maxColumns, maxChannels);
}

// Cuts the result of a pool into tiles that the DSP can compute in its memory, and writes their
// extents into the record. Returns false if no tile fits.
bool PlanTiles(const LocalMemory& memory, PoolParams& params) {
  const Dims3 tile = FitOperand(memory.GetLargerBank().size, params);
  if (SetTile(tile, memory, params)) return true;

  // The operand of this tile was cut to fit into the larger bank, but the result can still be too
  // large for the smaller one. So cut it further. Each element of the result takes a byte in both
  // buffers.
  const uint64_t available = SubtractOrZero(memory.GetSmallerBank().size, kReserve);
  const uint64_t elementBytes = kBuffers, columnBytes = elementBytes * tile.d;
  const uint64_t rowBytes = columnBytes * tile.w;
  const Dims3 smallerTile = FitTile(tile, available, rowBytes, columnBytes, elementBytes);
  return SetTile(smallerTile, memory, params);
}

// Writes the extents, the stride and the position of a pool's windows into the record. Returns
// false if one of these numbers can't be stored, or if an extent or the stride is 0.
bool SetWindows(const qir::Pool2DBase& layer, PoolParams& params) {
  const auto [width, height] = layer.filterShape;
  const NNPadding& padding = layer.padding;
  const uint32_t stride = GetPoolStride(layer);
  CheckedNarrowing narrow;
  params.kernelW = narrow(width);
  params.kernelH = narrow(height);

  // For the average of a whole image without padding, a stride above 2 becomes 1: the window never
  // moves, so its stride doesn't matter.
  const bool coversImage = params.input.w == width && params.input.h == height &&
                           params.output.w == 1 && params.output.h == 1;
  if (layer.Is<qir::AvgPool2DLayer>() && coversImage && stride > 2 && !padding.IsNonZero()) {
    params.stride = 1;
  } else {
    // In all other cases, the offsets tell where the middle of the first window lies.
    params.stride = narrow(stride);
    params.offsetX = narrow(int64_t{width / 2} - padding.left);
    params.offsetY = narrow(int64_t{height / 2} - padding.top);
  }
  return narrow.allFit && params.stride != 0 && width != 0 && height != 0;
}

// Writes into the record how the DSP converts the result to another scale, and to which range it
// limits the result. Returns false if the factor for the conversion can't be stored.
bool SetConversion(const Job& job, PoolParams& params) {
  const qir::Shape input = job.GetInput(), output = job.GetOutput();
  const auto factor = QuantizeRescaling(input.GetScale(), output.GetScale());
  if (!factor) return false;
  params.zeroPtInput = input.GetZeroPoint();
  params.zeroPtOutput = output.GetZeroPoint();
  params.qFlag = !HasSameQuantization(input, output);
  params.leftShift = kRescaleShift;
  params.multiplierOut = factor->multiplier;
  params.shiftOut = factor->shift;

  const ActivationRange range =
      ComputeActivationRange(output.GetScale(), job.activation, output.GetZeroPoint());
  params.activation = job.activation != Activation::kNone;
  params.reluMin = range.min;
  params.reluMax = range.max;
  return true;
}

}  // namespace

// Writes the command for a layer that computes the average or the maximum of each window into
// `record`. Returns a message if an attribute or a factor can't be stored, or if no tile fits into
// the DSP's memory.
Failure PlanPool(const Job& job, CommandRecord& record) {
  const auto& layer = static_cast<const qir::Pool2DBase&>(job.layer);
  const qir::Shape input = job.GetInput();

  PoolParams params;
  params.input = GetDims3(input);
  params.output = GetDims3(job.GetOutput());
  params.batch = input[0];
  params.type = layer.Is<qir::AvgPool2DLayer>();
  params.largeInd = job.memory.GetLargerBank().index;
  if (!SetWindows(layer, params)) return "Pooling: window, stride or padding is too large";
  if (!SetConversion(job, params)) return " kernelSetup : pooling failed re-quantization setup";
  if (!PlanTiles(job.memory, params)) return "Pooling: TileSetup fails.";
  SetOperation(record, OpType::POOL2D, params);
  return {};
}

}  // namespace quiren::vpu
