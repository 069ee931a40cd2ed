#include "proprietary/backends/zuna/v3/engines/Encoders.h"

// The commands of the pooling engine, which pools and resizes.

namespace mlir::zuna::V3_0 {

using namespace quiren::zuna3;

namespace {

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

// Returns the scale of a resize in 2^-23. With a scale of 0, all pixels of the result come from the
// same place. The engine doesn't accept 0, and gets the smallest scale instead.
int64_t EncodeScale(FloatAttr scale) {
  const auto fixed = quiren::zuna::V3_0::EncodePoolRecip(scale.getValueAsDouble());
  return std::max<int64_t>(int64_t{fixed.high} << 32 | fixed.low, 1);
}

}  // namespace

LogicalResult PoolOp::encode(CmdStreamAssembler& assembler) {
  EngineCmdGroup group = assembler.NewGroup(Engine::POOL);
  auto& cfg = AddConfiguration(group, *this, getMode());
  cfg.Set(POOL_CFG::pool_zero_point, getOffset()).Set(POOL_CFG::pad_value, getOffset());
  if (getGlobalPooling()) {
    cfg.Set(POOL_CFG::global, 1);
  } else {
    cfg.Set(POOL_CFG::size_w, getFilterShape().width)
        .Set(POOL_CFG::size_h, getFilterShape().height);
    cfg.Set(POOL_CFG::stride_w, getStride().width).Set(POOL_CFG::stride_h, getStride().height);
    SetPadding(cfg, getPadding());
  }
  SetFromAttrs(cfg, *this,
               {{POOL_CFG::oblk_shape, notes::PoolOutBlock},
                {POOL_CFG::pool_recip_31_0, notes::PoolRecip_31_0},
                {POOL_CFG::pool_recip_35_32, notes::PoolRecip_35_32},
                {POOL_CFG::pool_fp16_subamt, notes::PoolFp16Subamt},
                {POOL_CFG::pool_fp16_lsh, notes::PoolFp16Lsh}});
  cfg.Set(POOL_CFG::xy_broadcasting_en, (*this)->hasAttr(notes::enableXYBroadcast));
  group.Emit();
  return success();
}

// The loader tells which pixels the engine reads (SBLD_BL). If the input comes from another engine,
// there is no loader, and POOL_FUSE_BL tells it.
LogicalResult ResizeOp::encode(CmdStreamAssembler& assembler) {
  EngineCmdGroup group = assembler.NewGroup(Engine::POOL);
  auto& cfg = AddConfiguration(group, *this, getMode());
  if (auto scaleX = (*this)->getAttrOfType<FloatAttr>(notes::scaleFactorX)) {
    cfg.Set(POOL_CFG::fuse_bl_en, 1);
    auto& places = group.Add<POOL_FUSE_BL>();
    places.Set(POOL_FUSE_BL::sfx_tile_31_0, EncodeScale(scaleX));
    places.Set(POOL_FUSE_BL::sfy_tile_31_0,
               EncodeScale((*this)->getAttrOfType<FloatAttr>(notes::scaleFactorY)));
    SetFromAttrs(places, *this,
                 {{POOL_FUSE_BL::output_layer_extend_w, notes::outputExtendW},
                  {POOL_FUSE_BL::output_layer_extend_h, notes::outputExtendH}});
  }
  group.Emit();
  return success();
}

}  // namespace mlir::zuna::V3_0
