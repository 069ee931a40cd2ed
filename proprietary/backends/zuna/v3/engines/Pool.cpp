#include "proprietary/backends/zuna/v3/engines/Encoders.h"

// The commands of the pooling engine, which pools and resizes.

namespace mlir::zuna::V3_0 {

using namespace quiren::zuna3;

namespace {

// Returns the value that stands for this mode in the commands of the pooling engine, which pools
// images and also resizes them.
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

}  // namespace

// Turns a pool into the commands of the pooling engine, and adds them to the program that
// `assembler` builds. A global pool has one window, which covers the whole image.
LogicalResult PoolOp::encode(CmdStreamAssembler& assembler) {
  EngineCmdGroup group = assembler.NewGroup(Engine::POOL);
  auto& cfg = AddConfiguration(group, *this, getMode());
  // The padding consists of zeros, for which the zero point stands in quantized images.
  cfg.Set(POOL_CFG::pool_zero_point, getOffset()).Set(POOL_CFG::pad_value, getOffset());
  if (getGlobalPooling()) {
    cfg.Set(POOL_CFG::global, 1);
  } else {
    cfg.Set(POOL_CFG::size_w, getFilterShape().width)
        .Set(POOL_CFG::size_h, getFilterShape().height);
    cfg.Set(POOL_CFG::stride_w, getStride().width).Set(POOL_CFG::stride_h, getStride().height);
    SetPadding(cfg, getPadding());
  }

  // Set what earlier stages have left as annotations: the shape of the blocks in which the result
  // lies on the chip, and the reciprocal of the number of pixels, for means.
  SetFromAttrs(cfg, *this,
               {{POOL_CFG::oblk_shape, annotations::PoolOutBlock},
                {POOL_CFG::pool_recip_31_0, annotations::PoolRecip_31_0},
                {POOL_CFG::pool_recip_35_32, annotations::PoolRecip_35_32},
                {POOL_CFG::pool_fp16_subamt, annotations::PoolFp16Subamt},
                {POOL_CFG::pool_fp16_lsh, annotations::PoolFp16Lsh}});
  cfg.Set(POOL_CFG::xy_broadcasting_en, (*this)->hasAttr(annotations::enableXYBroadcast));
  group.Emit();
  return success();
}

// Turns a resize into the commands of the pooling engine, which computes it. Normally, the loader
// of the input gets a command of its own that tells which pixels to read (SBLD_BL). If the input
// comes from another engine instead, there is no such loader, and the pooling engine gets the
// command POOL_FUSE_BL for it.
LogicalResult ResizeOp::encode(CmdStreamAssembler& assembler) {
  EngineCmdGroup group = assembler.NewGroup(Engine::POOL);
  auto& cfg = AddConfiguration(group, *this, getMode());
  auto scaleX = (*this)->getAttrOfType<FloatAttr>(annotations::scaleFactorX);
  if (scaleX) {  // the input comes from another engine
    cfg.Set(POOL_CFG::fuse_bl_en, 1);
    auto& positions = group.Add<POOL_FUSE_BL>();
    positions.Set(POOL_FUSE_BL::sfx_tile_31_0, EncodeScale(scaleX));
    positions.Set(POOL_FUSE_BL::sfy_tile_31_0,
                  EncodeScale((*this)->getAttrOfType<FloatAttr>(annotations::scaleFactorY)));
    SetFromAttrs(positions, *this,
                 {{POOL_FUSE_BL::output_layer_extend_w, annotations::outputExtendW},
                  {POOL_FUSE_BL::output_layer_extend_h, annotations::outputExtendH}});
  }
  group.Emit();
  return success();
}

}  // namespace mlir::zuna::V3_0
