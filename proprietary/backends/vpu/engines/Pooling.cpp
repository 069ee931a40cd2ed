#include "proprietary/backends/vpu/PoolStride.h"
#include "proprietary/backends/vpu/engines/Engine.h"
#include "proprietary/backends/vpu/engines/PlanTiles.h"

// Layers that compute the average or the maximum of each window.

namespace quiren::vpu {
namespace {

// The memory that the DSP needs for a tile of a pool's result, in bytes. For double buffering,
// there are two buffers for the tile, and two for the pixels of the operand that its windows cover.
struct PoolBuffers {
  bool DoFit(const LocalMemory& memory) const {
    return operand <= memory.GetLargerBank().size && result <= memory.GetSmallerBank().size;
  }

  uint64_t operand, result;
};

// Returns how many pixels of a row or a column `windows` neighbouring windows cover. For example,
// two windows of 3 pixels cover 5 pixels if the stride is 2.
uint64_t CountCoveredPixels(uint64_t windows, uint64_t windowExtent, uint64_t stride) {
  return (windows - 1) * stride + windowExtent;
}

// Returns how many windows fit into `pixels` pixels of a row or a column, but at least 1.
uint64_t CountWindows(uint64_t pixels, uint64_t windowExtent, uint64_t stride) {
  return pixels < windowExtent ? 1 : (pixels - windowExtent) / stride + 1;
}

// Returns the memory that the DSP needs for a tile of a pool's result.
PoolBuffers GetBuffers(const Dims3& tile, const PoolParams& params) {
  const uint64_t coveredRows = CountCoveredPixels(tile.h, params.kernelH, params.stride);
  const uint64_t coveredColumns = CountCoveredPixels(tile.w, params.kernelW, params.stride);
  return {.operand = 2 * AlignBuffer(tile.d * coveredRows * coveredColumns),
          .result = 2 * AlignBuffer(CountElements(tile))};
}

// Returns the extents of a tile of a pool's result. The tile's operand, that is, all pixels that
// its windows cover, must fit into a buffer of `bufferSize` bytes. Each element takes one byte. The
// tile has as many rows as possible, or else a part of one row. If not even a single element fits,
// returns a tile of one element.
Dims3 FitOperand(uint64_t bufferSize, const PoolParams& params) {
  const Dims3 output = params.output;
  const uint64_t windowW = params.kernelW, windowH = params.kernelH, stride = params.stride;

  // Find out how much fits into the buffer: how many rows of windows, how many windows of a single
  // row, and how many channels of a single window.
  const uint64_t operandRowBytes = output.d * CountCoveredPixels(output.w, windowW, stride);
  const uint64_t maxRows = CountWindows(bufferSize / operandRowBytes, windowH, stride);
  const uint64_t operandColumnBytes = output.d * windowH;
  const uint64_t maxColumns = CountWindows(bufferSize / operandColumnBytes, windowW, stride);
  const uint64_t maxChannels = bufferSize / (windowW * windowH);
  return LimitTile(output, maxRows, maxColumns, maxChannels);
}

// Returns as many rows of `tile` as fit into a buffer of `bufferSize` bytes, or else a part of a
// row.
Dims3 FitResult(uint64_t bufferSize, const Dims3& tile) {
  return FitTile(tile, bufferSize, /*rowBytes=*/uint64_t{tile.w} * tile.d, /*columnBytes=*/tile.d,
                 /*elementBytes=*/1);
}

// Cuts the result of a pool into tiles that the DSP can compute in its memory, and writes their
// extents into the record. Returns false if no tile fits.
bool PlanTiles(const LocalMemory& memory, PoolParams& params) {
  // The larger bank has two buffers for the operand, and the smaller one has two for the result.
  const uint64_t maxOperandSize = GetMaxSizeOfTwoBuffers(memory.GetLargerBank().size);
  const uint64_t maxResultSize = GetMaxSizeOfTwoBuffers(memory.GetSmallerBank().size);

  // Find the largest tile whose operand fits. If its result is too large, cut it further.
  Dims3 tile = FitOperand(maxOperandSize, params);
  if (!GetBuffers(tile, params).DoFit(memory)) tile = FitResult(maxResultSize, tile);

  const PoolBuffers buffers = GetBuffers(tile, params);
  params.tile = tile;
  params.memInpTile = static_cast<uint32_t>(buffers.operand);
  params.memOutpTile = static_cast<uint32_t>(buffers.result);
  return buffers.DoFit(memory);
}

// Returns whether the layer computes the average of a whole image: its only window is as large as
// the image, and there is no padding.
bool IsAverageOfImage(const qir::Pool2DBase& layer, const PoolParams& params) {
  const auto [width, height] = layer.filterShape;
  return layer.Is<qir::AvgPool2DLayer>() && params.input.w == width && params.input.h == height &&
         params.output.w == 1 && params.output.h == 1 && !layer.padding.IsNonZero();
}

// Writes the extents, the stride and the position of a pool's windows into the record. Returns
// false if one of these numbers can't be stored, or if an extent or the stride is 0. The record
// already has the extents of the operand and the result.
bool SetWindows(const qir::Pool2DBase& layer, PoolParams& params) {
  const auto [width, height] = layer.filterShape;
  CheckedNarrowing narrow;
  params.kernelW = narrow(width);
  params.kernelH = narrow(height);

  // If a layer computes the average of a whole image, its window never moves. So any stride will
  // do, even one that is too large for the record. The record then has 1 for strides above 2, and
  // offsets of 0.
  const uint32_t stride = GetPoolStride(layer);
  if (stride > 2 && IsAverageOfImage(layer, params)) {
    params.stride = 1;
    params.offsetX = params.offsetY = 0;
  } else {
    // The offsets tell where the middle of the first window lies.
    params.stride = narrow(stride);
    params.offsetX = narrow(int64_t{width / 2} - layer.padding.left);
    params.offsetY = narrow(int64_t{height / 2} - layer.padding.top);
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
