#include <bit>
#include <cmath>

#include "proprietary/backends/zuna/ElementSize.h"
#include "proprietary/backends/zuna/v3/LayerChecks.h"
#include "proprietary/backends/zuna/v3/conversion/Lowerings.h"

// Pools, which compute one number from all pixels in a window.

namespace quiren::zuna::V3_0 {
namespace {

using qir::Dimensions;

struct Pool {
  PoolMode mode;
  NNSize window, stride;
  NNPadding padding;
  bool isGlobal;  // the window is the whole image, and the engine doesn't move it
};

// Returns 1 / pixels in 2^-36, which the engine takes as a number of 36 bits. For 8-bit data, the
// lowest 8 of them must be 0.
uint64_t ComputePoolRecip(uint64_t pixels, uint32_t elementSize) {
  constexpr uint32_t kBits = 36;
  constexpr uint64_t kMax = (uint64_t{1} << kBits) - 1;
  const uint32_t unusedBits = elementSize == 1 ? 8 : 0;
  const double factor = std::ldexp(1.0, kBits - unusedBits) / static_cast<double>(pixels);
  return std::min(static_cast<uint64_t>(std::round(factor)) << unusedBits, kMax);
}

// Notes the reciprocal of the window's size, by which a global pool multiplies the sum of its
// pixels.
void AddRecip(LoweringContext& context, PoolOp pool, NNSize window, qir::DataType type) {
  const uint64_t recip =
      ComputePoolRecip(uint64_t{window.width} * window.height, GetElementByteSize(type));
  EngineParams params(context);
  params.Add(notes::PoolRecip_31_0, static_cast<uint32_t>(recip))
      .Add(notes::PoolRecip_35_32, recip >> 32);
  if (IsFloat(type)) {
    // For half precision, the engine needs the highest bit that is 1 at a certain place.
    const uint32_t shift = std::countl_zero(recip) - 27;
    params.Add(notes::PoolFp16Subamt, shift).Add(notes::PoolFp16Lsh, shift);
  }
  AddAttributes(pool, params.get());
}

// Replaces the layer by a flow that computes this pool. With `suggestsMode`, the input should have
// the default channel mode.
LogicalResult LowerToPool(LoweringContext& context, const Pool& pool, bool suggestsMode) {
  const Value input = context.operands[0];
  const qir::Shape& from = GetValueShape(input);
  const ShapeType result = context.GetResultType();
  const uint8_t zero = IsAsymmetric(from.type) ? from.GetZeroPoint() : 0;

  context.StartLayerBlock();
  auto load = context.Load(input);
  if (suggestsMode) SuggestBufferCMode(load, kDefaultCMode);
  auto engine = context.Create<PoolOp>(context.GetNode(NodeKind::SharedBuffer), load, pool.mode,
                                       pool.stride, pool.padding, pool.window, zero, pool.isGlobal);
  if (pool.isGlobal) AddRecip(context, engine, pool.window, result.getShape().type);
  return context.Replace(context.Store(result, engine)->getResults());
}

template <typename Layer, PoolMode mode>
LogicalResult LowerPool(Layer layer, LoweringContext& context) {
  const qir::Shape from = NormalizeTypeTo4D(GetValueShape(context.operands[0]));
  const qir::Shape& to = context.GetResultType().getShape();
  const NNSize window = layer.getFilterShape(), stride = layer.getStride();
  const NNPadding padding = TrimPadding(from, to, window, stride, layer.getPadding());

  // The engine can't move a large window. It can only compute such a pool if the window is the
  // image.
  const bool isGlobal = IsPoolWindowUnsupported(window, stride);
  const bool coversImage = window == NNSize{from[kColumns], from[kRows]} && to[kRows] == 1 &&
                           to[kColumns] == 1 && !padding.IsNonZero();
  if (isGlobal && !coversImage) return mlir::failure();
  return LowerToPool(context, {mode, window, stride, padding, isGlobal}, /*suggestsMode=*/true);
}

// Two kinds of pools that no network has, but that this compiler makes of other layers. Their
// window is the whole image.
LogicalResult LowerCustomPool(mlir::qir::BackendCustomLayerOp layer, LoweringContext& context) {
  const PoolMode modes[] = {PoolMode::Recip2DSum, PoolMode::RecipSqrtOf2DMean};
  const auto* mode = llvm::find_if(modes, [&](PoolMode candidate) {
    return layer.getOpName() == llvm::StringRef(stringifyPoolMode(candidate));
  });
  if (mode == std::end(modes) || context.operands.size() != 1 || layer->getNumResults() != 1) {
    return mlir::failure();
  }
  const Dimensions from = NormalizeTo4D(GetValueShape(context.operands[0]));
  const NNSize window{from[kColumns], from[kRows]}, stride{1, 1};
  return LowerToPool(
      context, {*mode, window, stride, /*padding=*/{}, IsPoolWindowUnsupported(window, stride)},
      /*suggestsMode=*/false);
}

}  // namespace

NNPadding TrimPadding(const Dimensions& from, const Dimensions& to, NNSize window, NNSize stride,
                      const NNPadding& padding) {
  if (padding.right == 0 && padding.bottom == 0) return padding;
  // Returns how far the last window reaches beyond the input. `before` is the padding on the left,
  // or at the top.
  const auto getReach = [](uint32_t input, uint32_t output, uint32_t windowExtent, uint32_t step,
                           uint32_t before) -> uint32_t {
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
