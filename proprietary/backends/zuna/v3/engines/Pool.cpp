#include "proprietary/backends/zuna/v3/engines/Encoders.h"

// The commands of the pooling engine, which pools and resizes.

namespace mlir::zuna::V3_0 {

using namespace quiren::zuna3;

namespace {

// Returns the code of this mode for the field `func` of the command POOL_CFG.
PoolFunction GetFunction(PoolMode mode) {
  switch (mode) {
    case PoolMode::Nop:
      return PoolFunction::kNone;
    case PoolMode::Avg:
      return PoolFunction::kAverage;
    case PoolMode::L2:
      return PoolFunction::kRootMeanSquare;
    case PoolMode::Max:
      return PoolFunction::kLargest;
    case PoolMode::Min:
      return PoolFunction::kSmallest;
    case PoolMode::Bilinear:
      return PoolFunction::kBilinear;
    case PoolMode::Nearest:
      return PoolFunction::kNearest;
    case PoolMode::NearestFloor:
      return PoolFunction::kNearestBefore;
    case PoolMode::Recip2DSum:
      return PoolFunction::kReciprocalSum;
    case PoolMode::RecipSqrtOf2DMean:
      return PoolFunction::kReciprocalRootMean;
  }
  return PoolFunction::kNone;
}

// Adds the command POOL_CFG, with the fields that pools and resizes have in common.
CommandBuilder<POOL_CFG>& AddConfiguration(EngineCmdGroup& group, Operation* op, PoolMode mode) {
  auto& cfg = group.Add<POOL_CFG>().Set(POOL_CFG::func, GetFunction(mode));
  SetReadBanks(cfg, op);
  SetWrittenBanks(cfg, op);
  return cfg;
}

// Returns the scale of a resize as the command holds it: in units of 2^-23. A scale of 0 becomes
// the smallest one above it.
int64_t EncodeScale(FloatAttr scale) {
  const auto fixed = quiren::zuna::V3_0::EncodePoolRecip(scale.getValueAsDouble());
  return std::max<int64_t>(int64_t{fixed.high} << 32 | fixed.low, 1);
}

// Sets the factor by which a global pool multiplies the sum of all pixels to get their mean. The
// factor takes up to four fields, and `pool` has an annotation with the value of each. Only global
// pools have these annotations.
void SetFactorForMean(CommandBuilder<POOL_CFG>& cfg, PoolOp pool) {
  SetFromAttrs(cfg, pool,
               {{POOL_CFG::pool_recip_31_0, annotations::PoolRecip_31_0},
                {POOL_CFG::pool_recip_35_32, annotations::PoolRecip_35_32},
                {POOL_CFG::pool_fp16_subamt, annotations::PoolFp16Subamt},
                {POOL_CFG::pool_fp16_lsh, annotations::PoolFp16Lsh}});
}

// Sets the window of a pool. That of a global pool covers the whole image.
void SetWindow(CommandBuilder<POOL_CFG>& cfg, PoolOp pool) {
  if (pool.getGlobalPooling()) {
    cfg.Set(POOL_CFG::global, 1);
    return;
  }
  const quiren::NNSize window = pool.getFilterShape(), stride = pool.getStride();
  cfg.Set(POOL_CFG::size_w, window.width).Set(POOL_CFG::size_h, window.height);
  cfg.Set(POOL_CFG::stride_w, stride.width).Set(POOL_CFG::stride_h, stride.height);
  SetPadding(cfg, pool.getPadding());
}

// Sets how a pool passes on its result to other engines.
void SetResultFormat(CommandBuilder<POOL_CFG>& cfg, PoolOp pool) {
  // The result lies in blocks on the chip. Their shape has been chosen with the tiles.
  SetFromAttrs(cfg, pool, {{POOL_CFG::oblk_shape, annotations::PoolOutBlock}});
  // If the result has a single pixel, it can be broadcast to all pixels of an image.
  cfg.Set(POOL_CFG::xy_broadcasting_en, pool->hasAttr(annotations::enableXYBroadcast));
}

// Adds the command by which the engine finds the input's pixels for each pixel of a resized image.
void AddScale(EngineCmdGroup& group, ResizeOp resize) {
  auto& command = group.Add<POOL_FUSE_BL>();
  // With a scale of 0.5, for example, the engine moves on by half a pixel of the input for each
  // pixel of the result. `sfx_tile_31_0` and `sfy_tile_31_0` are the scales for columns
  // and rows.
  const auto scaleX = resize->getAttrOfType<FloatAttr>(annotations::scaleFactorX);
  const auto scaleY = resize->getAttrOfType<FloatAttr>(annotations::scaleFactorY);
  command.Set(POOL_FUSE_BL::sfx_tile_31_0, EncodeScale(scaleX));
  command.Set(POOL_FUSE_BL::sfy_tile_31_0, EncodeScale(scaleY));

  // Set how many columns of the result are computed from the input's last column alone: 2 columns,
  // for example, if the scale is 0.5. Also set how many rows are computed from the last row alone.
  SetFromAttrs(command, resize,
               {{POOL_FUSE_BL::output_layer_extend_w, annotations::outputExtendW},
                {POOL_FUSE_BL::output_layer_extend_h, annotations::outputExtendH}});
}

}  // namespace

// Encodes a pool, which computes one number from all pixels in a window, such as their mean.
LogicalResult PoolOp::encode(CmdStreamAssembler& assembler) {
  EngineCmdGroup group = assembler.NewGroup(Engine::POOL);
  auto& cfg = AddConfiguration(group, *this, getMode());
  const auto zeroPoint = getOffset();
  cfg.Set(POOL_CFG::pool_zero_point, zeroPoint).Set(POOL_CFG::pad_value, zeroPoint);
  SetWindow(cfg, *this);
  SetFactorForMean(cfg, *this);
  SetResultFormat(cfg, *this);
  group.Emit();
  return success();
}

// Encodes a resize. If its input comes from memory, the loader's command tells which pixels to
// read. If another engine has computed the input on the chip, the resize must find them itself.
LogicalResult ResizeOp::encode(CmdStreamAssembler& assembler) {
  EngineCmdGroup group = assembler.NewGroup(Engine::POOL);
  auto& cfg = AddConfiguration(group, *this, getMode());
  const bool findsPixelsItself = (*this)->hasAttr(annotations::scaleFactorX);
  if (findsPixelsItself) {
    cfg.Set(POOL_CFG::fuse_bl_en, 1);
    AddScale(group, *this);
  }
  group.Emit();
  return success();
}

}  // namespace mlir::zuna::V3_0
