#include <bit>
#include <cmath>

#include "proprietary/backends/zuna/ElementSize.h"
#include "proprietary/backends/zuna/v3/LayerChecks.h"
#include "proprietary/backends/zuna/v3/conversion/Lowerings.h"

// Converts pools, which compute one number from all pixels in a window.

namespace quiren::zuna::V3_0 {
namespace {

using qir::Dimensions;

struct Pool {
  PoolMode mode;
  NNSize window, stride;
  NNPadding padding;
  bool isGlobal;  // the window is the whole image, and the engine doesn't move it
};

// Returns 1 / `pixels`, by which the engine multiplies a sum to get the mean. The engine needs it
// in units of 2^-36, as an integer of 36 bits. For 8-bit data, its lowest 8 bits must be 0.
uint64_t ComputePoolRecip(uint64_t pixels, uint32_t elementSize) {
  constexpr uint32_t kBits = 36;
  constexpr uint64_t kMax = (uint64_t{1} << kBits) - 1;
  const uint32_t unusedBits = elementSize == 1 ? 8 : 0;
  const double factor = std::ldexp(1.0, kBits - unusedBits) / static_cast<double>(pixels);
  return std::min(static_cast<uint64_t>(std::round(factor)) << unusedBits, kMax);
}

// Annotates a global pool, whose window covers the whole image, with the reciprocal of the number
// of pixels. If the pool needs the mean, the engine multiplies the sum of all pixels by it.
void AddRecip(LoweringContext& context, PoolOp pool, NNSize window, qir::DataType type) {
  const uint64_t recip =
      ComputePoolRecip(uint64_t{window.width} * window.height, GetElementByteSize(type));
  // The number has 36 bits, so the command has two fields for it.
  EngineParams params(context);
  params.Add(annotations::PoolRecip_31_0, static_cast<uint32_t>(recip))
      .Add(annotations::PoolRecip_35_32, recip >> 32);
  if (IsFloat(type)) {
    // For half precision, the engine also needs the number of bits by which the reciprocal must be
    // shifted to the left, so that its highest 1 becomes bit 36.
    constexpr uint32_t kHighestBit = 36;
    const uint32_t shift = kHighestBit + 1 - std::bit_width(recip);
    params.Add(annotations::PoolFp16Subamt, shift).Add(annotations::PoolFp16Lsh, shift);
  }
  AddAttributes(pool, params.get());
}

// Replaces the layer by a flow that computes this pool: operations that load the input, compute,
// and store the result. With `prefersWholeLines`, the pixels of the input should be filled up to
// whole lines of 16 bytes in memory.
LogicalResult LowerToPool(LoweringContext& context, const Pool& pool, bool prefersWholeLines) {
  const Value input = context.operands[0];
  const qir::Shape& from = GetValueShape(input);
  const ShapeType result = context.GetResultType();
  // The number that stands for 0 in the image. The engine fills the padding with it.
  const uint8_t zero = IsAsymmetric(from.type) ? from.GetZeroPoint() : 0;

  context.StartLayerBlock();  // begins the flow, which context.Store ends
  auto load = context.Load(input);
  if (prefersWholeLines) SuggestBufferCMode(load, kDefaultCMode);
  auto engine = context.Create<PoolOp>(context.GetNode(NodeKind::SharedBuffer), load, pool.mode,
                                       pool.stride, pool.padding, pool.window, zero, pool.isGlobal);
  if (pool.isGlobal) AddRecip(context, engine, pool.window, result.getShape().type);
  return context.Replace(context.Store(result, engine)->getResults());
}

// Converts a pooling layer into operations of the pooling engine. `mode` says what the engine
// computes of each window, such as the largest number.
template <typename Layer, PoolMode mode>
LogicalResult LowerPool(Layer layer, LoweringContext& context) {
  const qir::Shape from = NormalizeTypeTo4D(GetValueShape(context.operands[0]));
  const qir::Shape& to = context.GetResultType().getShape();
  const NNSize window = layer.getFilterShape(), stride = layer.getStride();
  const NNPadding padding = TrimPadding(from, to, window, stride, layer.getPadding());

  // The engine can't move a window over the image if it is too large, or smaller than the stride.
  // Then it can only compute the pool if the window covers the whole image and needn't move. This
  // is called a global pool.
  const bool canMoveWindow = !IsPoolWindowUnsupported(window, stride);
  const bool coversImage = window == NNSize{from[kColumns], from[kRows]} && to[kRows] == 1 &&
                           to[kColumns] == 1 && !padding.IsNonZero();
  if (!canMoveWindow && !coversImage) return mlir::failure();
  return LowerToPool(context, {mode, window, stride, padding, /*isGlobal=*/!canMoveWindow},
                     /*prefersWholeLines=*/true);
}

// Converts two special kinds of pools into operations of the pooling engine. They compute 1 / sum
// or 1 / sqrt(mean) of all pixels. No network has them, but this compiler replaces other layers by
// them. The name of the layer tells which one it is.
LogicalResult LowerCustomPool(mlir::qir::BackendCustomLayerOp layer, LoweringContext& context) {
  const PoolMode modes[] = {PoolMode::Recip2DSum, PoolMode::RecipSqrtOf2DMean};
  const auto* mode = llvm::find_if(modes, [&](PoolMode candidate) {
    return layer.getOpName() == llvm::StringRef(stringifyPoolMode(candidate));
  });
  if (mode == std::end(modes) || context.operands.size() != 1 || layer->getNumResults() != 1) {
    return mlir::failure();
  }

  // The window covers the whole image. If it is small enough, the engine computes it like any other
  // window. Otherwise it needs the mode for global pools.
  const Dimensions from = NormalizeTo4D(GetValueShape(context.operands[0]));
  const NNSize window{from[kColumns], from[kRows]}, stride{1, 1};
  const bool isGlobal = IsPoolWindowUnsupported(window, stride);
  return LowerToPool(context, {*mode, window, stride, /*padding=*/{}, isGlobal},
                     /*prefersWholeLines=*/false);
}

}  // namespace

// Returns the padding that the windows of a convolution or a pool really reach. On the right and at
// the bottom, a layer can have more padding than its last windows need, but the engines need it
// without this rest. `from` and `to` are the extents of the input and of the result.
NNPadding TrimPadding(const Dimensions& from, const Dimensions& to, NNSize window, NNSize stride,
                      const NNPadding& padding) {
  if (padding.right == 0 && padding.bottom == 0) return padding;
  // Returns how far the last window reaches beyond the input. `before` is the padding on the left,
  // or at the top.
  const auto getReach = [](uint32_t input, uint32_t output, uint32_t windowExtent, uint32_t step,
                           uint32_t before) -> uint32_t {
    // The end of the last window, counted from the beginning of the padding.
    const int64_t end = int64_t{windowExtent} + (int64_t{output} - 1) * step;
    return std::max<int64_t>(end - input - before, 0);
  };
  const uint32_t right =
      getReach(from[kColumns], to[kColumns], window.width, stride.width, padding.left);
  const uint32_t bottom =
      getReach(from[kRows], to[kRows], window.height, stride.height, padding.top);
  return {padding.top, right, bottom, padding.left};
}

void AddPoolLowerings(LoweringTable& table) {
  using namespace mlir::qir;
  table.Add<AvgPool2DLayerOp>(LowerPool<AvgPool2DLayerOp, PoolMode::Avg>);
  table.Add<L2Pool2DLayerOp>(LowerPool<L2Pool2DLayerOp, PoolMode::L2>);
  table.Add<MaxPool2DLayerOp>(LowerPool<MaxPool2DLayerOp, PoolMode::Max>);
  table.Add<MinPool2DLayerOp>(LowerPool<MinPool2DLayerOp, PoolMode::Min>);
  table.Add<BackendCustomLayerOp>(LowerCustomPool);
}

}  // namespace quiren::zuna::V3_0
