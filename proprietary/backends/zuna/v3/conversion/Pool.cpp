#include <bit>
#include <cmath>

#include "proprietary/backends/zuna/ElementSize.h"
#include "proprietary/backends/zuna/v3/LayerChecks.h"
#include "proprietary/backends/zuna/v3/conversion/Lowerings.h"

// Layers that make one number of a window.

namespace quiren::zuna::V3_0 {
namespace {

using qir::Dimensions;

struct Pool {
  PoolMode mode;
  NNSize window, stride;
  NNPadding padding;
  bool isGlobal;  // sees the whole picture at once
};

// 1 / elements, in 2^-36. The engine has 36 bits for it.
uint64_t ComputePoolRecip(uint64_t elements, uint32_t elementSize) {
  constexpr uint64_t kMost = (uint64_t{1} << 36) - 1;
  const uint32_t missing = elementSize == 1 ? 8 : 0;
  const double factor = std::ldexp(1.0, 36 - missing) / static_cast<double>(elements);
  return std::min(static_cast<uint64_t>(std::round(factor)) << missing, kMost);
}

void AddRecip(LoweringContext& context, PoolOp pool, NNSize window, qir::DataType type) {
  const uint64_t recip =
      ComputePoolRecip(uint64_t{window.width} * window.height, GetElementByteSize(type));
  EngineParams params(context);
  params.Add(notes::PoolRecip_31_0, static_cast<uint32_t>(recip))
      .Add(notes::PoolRecip_35_32, recip >> 32);
  if (IsFloat(type)) {
    const uint32_t shift = std::countl_zero(recip) - 27;
    params.Add(notes::PoolFp16Subamt, shift).Add(notes::PoolFp16Lsh, shift);
  }
  AddAttributes(pool, params.get());
}

LogicalResult Compute(LoweringContext& context, const Pool& pool, bool suggestsMode) {
  const Value input = context.operands[0];
  const qir::Shape& from = GetValueShape(input);
  const ShapeType result = context.GetResultType();
  const uint8_t zero = IsAsymmetric(from.type) ? from.GetZeroPoint() : 0;

  context.StartLayerBlock();
  auto load = context.Load(input);
  if (suggestsMode) SuggestBufferCMode(load, 16);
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
  const bool isGlobal = IsPoolWindowUnsupported(window, stride);
  const bool coversPicture =
      window == NNSize{from[2], from[1]} && to[1] == 1 && to[2] == 1 && !padding.IsNonZero();
  if (isGlobal && !coversPicture) return mlir::failure();
  return Compute(context, {mode, window, stride, padding, isGlobal}, true);
}

// Two kinds that only this compiler's own rewrites make. Their window is the picture.
LogicalResult LowerCustomPool(mlir::qir::BackendCustomLayerOp layer, LoweringContext& context) {
  const PoolMode modes[] = {PoolMode::Recip2DSum, PoolMode::RecipSqrtOf2DMean};
  const auto* mode = llvm::find_if(modes, [&](PoolMode candidate) {
    return layer.getOpName() == llvm::StringRef(stringifyPoolMode(candidate));
  });
  if (mode == std::end(modes) || context.operands.size() != 1 || layer->getNumResults() != 1) {
    return mlir::failure();
  }
  const Dimensions from = NormalizeTo4D(GetValueShape(context.operands[0]));
  const NNSize window{from[2], from[1]};
  return Compute(context, {*mode, window, {1, 1}, {}, IsPoolWindowUnsupported(window, {1, 1})},
                 false);
}

}  // namespace

NNPadding TrimPadding(const Dimensions& from, const Dimensions& to, NNSize window, NNSize stride,
                      const NNPadding& padding) {
  if (padding.right == 0 && padding.bottom == 0) return padding;
  const auto reach = [](uint32_t in, uint32_t out, uint32_t extent, uint32_t step,
                        uint32_t before) -> uint32_t {
    const int64_t last = int64_t{extent} + (int64_t{out} - 1) * step;
    return std::max<int64_t>(last - in - before, 0);
  };
  return {padding.top, reach(from[2], to[2], window.width, stride.width, padding.left),
          reach(from[1], to[1], window.height, stride.height, padding.top), padding.left};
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
