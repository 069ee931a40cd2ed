#include <bit>
#include <cmath>

#include "proprietary/backends/zuna/ElementSize.h"
#include "proprietary/backends/zuna/v3/LayerChecks.h"
#include "proprietary/backends/zuna/v3/conversion/Lowerings.h"

// Converts pools, which compute one pixel from all pixels in a window.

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
// in units of 2^-36, as an integer of 36 bits. For 8-bit data, its lowest 8 bits are 0, unless
// there is a single pixel.
uint64_t ComputePoolRecip(uint64_t pixels, uint32_t elementSize) {
  constexpr uint32_t kBits = 36;
  constexpr uint64_t kMax = (uint64_t{1} << kBits) - 1;
  const uint32_t unusedBits = elementSize == 1 ? 8 : 0;
  const double factor = std::ldexp(1.0, kBits - unusedBits) / static_cast<double>(pixels);
  return std::min(static_cast<uint64_t>(std::round(factor)) << unusedBits, kMax);
}

// Tells the engine by how many bits to shift `factor` to the left, so that it has 37 bits.
void AddShiftOfFactor(EngineParams& params, uint64_t factor) {
  constexpr uint32_t kShiftedBits = 37;
  const uint32_t shift = kShiftedBits - std::bit_width(factor);
  params.Add(annotations::PoolFp16Subamt, shift).Add(annotations::PoolFp16Lsh, shift);
}

// Tells the engine by what to multiply the sum of all pixels in the window to get their mean.
void AddFactorForMean(LoweringContext& context, PoolOp pool, NNSize window, qir::DataType type) {
  const uint64_t pixels = uint64_t{window.width} * window.height;
  const uint64_t factor = ComputePoolRecip(pixels, GetElementByteSize(type));
  EngineParams params(context);
  params.Add(annotations::PoolRecip_31_0, static_cast<uint32_t>(factor));
  params.Add(annotations::PoolRecip_35_32, factor >> 32);
  if (IsFloat(type)) AddShiftOfFactor(params, factor);
  AddAttributes(pool, params.get());
}

// Creates the operation in which the pooling engine computes `pool` from the loaded input.
PoolOp CreatePool(LoweringContext& context, const Pool& pool, SbldAct1Op input) {
  const qir::Shape& from = GetValueShape(context.operands[0]);
  const uint8_t paddingValue = IsAsymmetric(from.type) ? from.GetZeroPoint() : 0;
  auto result =
      context.Create<PoolOp>(context.GetNode(NodeKind::SharedBuffer), input, pool.mode, pool.stride,
                             pool.padding, pool.window, paddingValue, pool.isGlobal);
  // Give each global pool the factor 1 / (number of pixels), whatever `pool.mode` is. To compute a
  // mean, the engine multiplies the sum of all pixels by this factor.
  if (pool.isGlobal) {
    AddFactorForMean(context, result, pool.window, context.GetResultType().getShape().type);
  }
  return result;
}

// Replaces the layer by operations that load its input, compute this pool, and store the result.
LogicalResult LowerToPool(LoweringContext& context, const Pool& pool, bool prefersWholeLines) {
  context.StartLayerBlock();  // the operations from here to context.Store run together
  auto input = context.Load(context.operands[0]);
  // Let each pixel of the input fill whole lines of memory, unless another layout is required.
  if (prefersWholeLines) SuggestBufferCMode(input, kDefaultCMode);
  const Value pooled = CreatePool(context, pool, input);
  return context.Replace(context.Store(context.GetResultType(), pooled)->getResults());
}

// Returns whether the pool has a single window, which is the whole image.
bool HasWholeImageAsWindow(const Dimensions& from, const Dimensions& to, NNSize window,
                           const NNPadding& padding) {
  return window == NNSize{from[kColumns], from[kRows]} && to[kRows] == 1 && to[kColumns] == 1 &&
         !padding.IsNonZero();
}

// Returns whether the engine can move a window of this size by `stride` over an image.
bool CanMoveWindow(NNSize window, NNSize stride) {
  return !IsPoolWindowUnsupported(window, stride);
}

// Converts a pool into operations of the pooling engine. `mode` says what the engine computes of
// each window, such as the largest number.
template <typename Layer, PoolMode mode>
LogicalResult LowerPool(Layer layer, LoweringContext& context) {
  const Dimensions from = NormalizeTo4D(GetValueShape(context.operands[0]));
  const Dimensions& to = context.GetResultType().getShape();
  const NNSize window = layer.getFilterShape(), stride = layer.getStride();
  // The engine must not get padding that no window reaches.
  const NNPadding padding = TrimPadding(from, to, window, stride, layer.getPadding());

  // Normally, the engine moves the window over the image. If it can't, because the window is too
  // large or smaller than the stride, the pool must have a single window: the whole image.
  const bool movesWindow = CanMoveWindow(window, stride);
  if (!movesWindow && !HasWholeImageAsWindow(from, to, window, padding)) return mlir::failure();

  const Pool pool = {.mode = mode,
                     .window = window,
                     .stride = stride,
                     .padding = padding,
                     .isGlobal = !movesWindow};
  // Suggest a layout of the input in which each pixel fills whole lines of memory.
  return LowerToPool(context, pool, /*prefersWholeLines=*/true);
}

// Returns what a custom layer with this name computes of all pixels: 1 / sum or 1 / sqrt(mean).
// Returns std::nullopt if it is no pool.
std::optional<PoolMode> FindCustomMode(llvm::StringRef name) {
  for (const PoolMode mode : {PoolMode::Recip2DSum, PoolMode::RecipSqrtOf2DMean}) {
    if (name == llvm::StringRef(stringifyPoolMode(mode))) return mode;
  }
  return std::nullopt;
}

// Converts a custom layer, by which the compiler has replaced other layers, into a pool whose
// window is the whole image.
LogicalResult LowerCustomPool(mlir::qir::BackendCustomLayerOp layer, LoweringContext& context) {
  const auto mode = FindCustomMode(layer.getOpName());
  if (!mode || context.operands.size() != 1 || layer->getNumResults() != 1) return mlir::failure();

  const Dimensions from = NormalizeTo4D(GetValueShape(context.operands[0]));
  const NNSize window{from[kColumns], from[kRows]}, stride{1, 1};
  // The window is the whole image. If the engine can move a window of this size, compute a normal
  // pool. Otherwise, the window is too large for that, and the pool must be a global one.
  const bool isGlobal = !CanMoveWindow(window, stride);
  return LowerToPool(context, {*mode, window, stride, /*padding=*/{}, isGlobal},
                     /*prefersWholeLines=*/false);
}

}  // namespace

// Returns how many pixels all windows span together. Each window begins `stride` pixels behind the
// one before it.
static int64_t GetSpan(uint32_t windows, uint32_t windowExtent, uint32_t stride) {
  return (int64_t{windows} - 1) * stride + windowExtent;
}

// Returns the padding of a convolution or a pool as the engines need it. On the right and at the
// bottom, a layer can have more padding than its windows reach. This function removes the rest.
NNPadding TrimPadding(const Dimensions& from, const Dimensions& to, NNSize window, NNSize stride,
                      const NNPadding& padding) {
  if (padding.right == 0 && padding.bottom == 0) return padding;
  const int64_t width = GetSpan(to[kColumns], window.width, stride.width);
  const int64_t height = GetSpan(to[kRows], window.height, stride.height);
  // The windows span the padding in front, the image, and the padding behind it.
  NNPadding trimmed = padding;
  trimmed.right = std::max<int64_t>(width - padding.left - from[kColumns], 0);
  trimmed.bottom = std::max<int64_t>(height - padding.top - from[kRows], 0);
  return trimmed;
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
