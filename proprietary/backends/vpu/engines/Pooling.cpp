#include "proprietary/backends/vpu/PoolStride.h"
#include "proprietary/backends/vpu/Tiles.h"
#include "proprietary/backends/vpu/engines/Engine.h"

// Averages and maxima of windows.

namespace quiren::vpu {
namespace {

// Two buffers of results in the smaller bank, and of what their windows cover in the larger one.
bool SetTile(const Dims3& tile, const LocalMemory& memory, PoolParams& params) {
  const auto getReach = [&](uint32_t extent, uint32_t window) {
    return (uint64_t{extent} - 1) * params.stride + window;
  };
  const uint64_t read =
      2 * AlignBuffer(tile.d * getReach(tile.h, params.kernelH) * getReach(tile.w, params.kernelW));
  const uint64_t written = 2 * AlignBuffer(CountElements(tile));
  params.tile = tile;
  params.memInpTile = static_cast<uint32_t>(read);
  params.memOutpTile = static_cast<uint32_t>(written);
  return read <= memory.GetLarger().size && written <= memory.GetSmaller().size;
}

bool PlanTiles(const LocalMemory& memory, PoolParams& params) {
  constexpr uint32_t kReserve = 128;
  const Dims3 output = params.output;
  const uint64_t width = params.kernelW, height = params.kernelH, stride = params.stride;
  const uint64_t available = SubtractReserve(memory.GetLarger().size, kReserve);
  const auto countWindows = [&](uint64_t extent, uint64_t window) {
    return extent < window ? 1 : (extent - window) / stride + 1;
  };
  const uint64_t row = (output.w - 1) * stride + width;
  const Dims3 tile = FindTile(output, countWindows(available / (2 * output.d * row), height),
                              countWindows(available / (2 * output.d * height), width),
                              available / (2 * width * height));
  if (SetTile(tile, memory, params)) return true;
  const uint64_t column = 2 * uint64_t{tile.d};
  return SetTile(FindTile(tile, SubtractReserve(memory.GetSmaller().size, kReserve),
                          column * tile.w, column, 2),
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
  FieldCheck fit;
  params.kernelW = fit(width);
  params.kernelH = fit(height);
  const uint32_t stride = GetPoolStride(layer);
  // One window, and it is the picture: whatever the stride is, it isn't used.
  if (isAverage && params.input.w == width && params.input.h == height && params.output.w == 1 &&
      params.output.h == 1 && stride > 2 && !padding.IsNonZero()) {
    params.stride = 1;
  } else {
    params.stride = fit(stride);
    params.offsetX = fit(int64_t{width / 2} - padding.left);
    params.offsetY = fit(int64_t{height / 2} - padding.top);
  }
  if (!fit.ok || params.stride == 0 || width == 0 || height == 0) {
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
