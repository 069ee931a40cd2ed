#include "proprietary/backends/vpu/PoolStride.h"
#include "proprietary/backends/vpu/engines/Engine.h"
#include "proprietary/backends/vpu/engines/PlanTiles.h"

// Layers that compute the average or the maximum of each window.

namespace quiren::vpu {
namespace {

// Writes a tile of the result into the record. Returns whether it fits: the smaller bank holds two
// buffers of the result, the larger one two buffers of what the windows cover.
bool SetTile(const Dims3& tile, const LocalMemory& memory, PoolParams& params) {
  const auto getCovered = [&](uint32_t extent, uint32_t window) {
    return (uint64_t{extent} - 1) * params.stride + window;
  };
  const uint64_t operandSize = 2 * AlignBuffer(tile.d * getCovered(tile.h, params.kernelH) *
                                               getCovered(tile.w, params.kernelW));
  const uint64_t resultSize = 2 * AlignBuffer(CountElements(tile));
  params.tile = tile;
  params.memInpTile = static_cast<uint32_t>(operandSize);
  params.memOutpTile = static_cast<uint32_t>(resultSize);
  return operandSize <= memory.GetLarger().size && resultSize <= memory.GetSmaller().size;
}

bool PlanTiles(const LocalMemory& memory, PoolParams& params) {
  constexpr uint32_t kReserve = 2 * kMaxPadding;
  const Dims3 output = params.output;
  const uint64_t width = params.kernelW, height = params.kernelH, stride = params.stride;

  // The largest tile for which the operand fits.
  const uint64_t available = SubtractReserve(memory.GetLarger().size, kReserve);
  const auto countWindows = [&](uint64_t extent, uint64_t window) {
    return extent < window ? 1 : (extent - window) / stride + 1;
  };
  const uint64_t coveredWidth = (output.w - 1) * stride + width;
  const Dims3 tile = FindTile(
      output, countWindows(available / (2 * output.d * coveredWidth), height),
      countWindows(available / (2 * output.d * height), width), available / (2 * width * height));
  if (SetTile(tile, memory, params)) return true;

  // A smaller one for which the result fits, too.
  const uint64_t column = 2 * uint64_t{tile.d};
  return SetTile(FindTile(tile, SubtractReserve(memory.GetSmaller().size, kReserve),
                          column * tile.w, column, /*element=*/2),
                 memory, params);
}

}  // namespace

Failure PlanPool(const Job& job, CommandRecord& record) {
  const auto& layer = static_cast<const qir::Pool2DBase&>(job.layer);
  const qir::Shape input = job.GetInput();
  const qir::Shape output = job.GetOutput();
  const auto [width, height] = layer.filterShape;
  const NNPadding& padding = layer.padding;
  const bool isAverage = layer.Is<qir::AvgPool2DLayer>();

  PoolParams params;
  params.input = GetDims3(input);
  params.output = GetDims3(output);
  params.batch = input[0];
  params.type = isAverage;
  FieldCheck toField;
  params.kernelW = toField(width);
  params.kernelH = toField(height);
  const uint32_t stride = GetPoolStride(layer);
  // A window that covers the whole image never moves, so that its stride doesn't matter.
  if (isAverage && params.input.w == width && params.input.h == height && params.output.w == 1 &&
      params.output.h == 1 && stride > 2 && !padding.IsNonZero()) {
    params.stride = 1;
  } else {
    params.stride = toField(stride);
    params.offsetX = toField(int64_t{width / 2} - padding.left);
    params.offsetY = toField(int64_t{height / 2} - padding.top);
  }
  if (!toField.ok || params.stride == 0 || width == 0 || height == 0) {
    return "Pooling: window, stride or padding is too large";
  }

  params.zeroPtInput = input.GetZeroPoint();
  params.zeroPtOutput = output.GetZeroPoint();
  params.qFlag = !HasSameQuantization(input, output);
  params.leftShift = kRescaleShift;
  const auto factor = QuantizeRescaling(input.GetScale(), output.GetScale());
  if (!factor) return " kernelSetup : pooling failed re-quantization setup";
  params.multiplierOut = factor->multiplier;
  params.shiftOut = factor->shift;
  params.activation = job.activation != Activation::kNone;
  const ActivationRange range =
      ComputeActivationRange(output.GetScale(), job.activation, output.GetZeroPoint());
  params.reluMin = range.min;
  params.reluMax = range.max;

  params.largeInd = job.memory.GetLarger().index;
  if (!PlanTiles(job.memory, params)) return "Pooling: TileSetup fails.";
  SetOperation(record, OpType::POOL2D, params);
  return {};
}

}  // namespace quiren::vpu
