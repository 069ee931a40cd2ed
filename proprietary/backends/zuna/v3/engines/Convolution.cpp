#include "common/Arithmetic.h"
#include "common/Log.h"
#include "proprietary/backends/zuna/ElementSize.h"
#include "proprietary/backends/zuna/v3/engines/ConvolutionFields.h"
#include "proprietary/backends/zuna/v3/engines/Encoders.h"
#include "proprietary/backends/zuna/weights/ConvolutionTables.h"

// The command of the convolution engine, CONV_CFG. Its `dde_` fields tell how the engine reads the
// input and the filter, `conv_` fields how it sums up the products, and `rqu_` fields how it turns
// the sums into the result.

namespace mlir::zuna::V3_0 {

using namespace quiren::zuna3;
using quiren::NNSize;

namespace {

class ConvolutionEncoder {
 public:
  ConvolutionEncoder(ConvOp op, CommandBuilder<CONV_CFG>& cfg)
      : op_(op),
        cfg_(cfg),
        filterLoader_(op.getWeight().getDefiningOp<CbldWtOp>()),
        input_(op.getActShape().getShape()),
        filter_(qir::GetValueShape(filterLoader_.getInput())),
        output_(op.getResultType().getShape()),
        isComputed_(IsWeightNonConstant(filterLoader_)),
        isHybrid_(quiren::zuna::V3_0::IsHybridFloatConv(input_.type, filter_.type)) {}

  LogicalResult Encode() {
    if (failed(CheckSteps(op_, op_, "weight"))) return failure();
    SetKind();
    SetFilter();
    SetBuffers();
    SetTables();
    SetSums();
    SetRescaling();
    SetResult();
    return success();
  }

 private:
  void Set(CONV_CFG::Field field, int64_t value) { cfg_.Set(field, value); }
  int64_t Get(const IntegerNote& note) const { return GetIntAttr(op_, note); }

  // Which kind of convolution it is, with its stride.
  void SetKind() {
    const ConvMode mode = op_.getMode();
    const uint32_t multiplier = Get(notes::DwMultiplier);
    ConvolutionFunction function = ConvolutionFunction::kPlain;
    if (mode == ConvMode::Fc) {
      function = ConvolutionFunction::kFullyConnected;
      Set(CONV_CFG::dde_fc_mode, llvm::Log2_32(Get(notes::FcBatch)));
    } else if (mode == ConvMode::Dw && multiplier <= 1) {
      function = ConvolutionFunction::kDepthwise;
    } else if (mode == ConvMode::Dw) {
      function = ConvolutionFunction::kDepthMultiplied;
      Set(CONV_CFG::dde_dw1ton_size, llvm::Log2_32(multiplier) - 1);  // 0 stands for 2
    }
    cfg_.Set(CONV_CFG::dde_func, function);
    Set(CONV_CFG::dde_deconv_en, mode == ConvMode::TnpsConv);

    const NNSize steps = GetSteps(op_);
    Set(CONV_CFG::dde_dilated_en, IsDilated(op_));
    Set(CONV_CFG::dde_stride_w, steps.width);
    Set(CONV_CFG::dde_stride_h, steps.height);
    Set(CONV_CFG::dde_it_mode, GetInputMode(input_.type, filter_.type));
    Set(CONV_CFG::dde_dynamic_quant_enable, isHybrid_);
  }

  void SetFilter() {
    using quiren::qir::Dimensions;
    const ConvWeightMode mode = filterLoader_.getWeightMode();
    Set(CONV_CFG::dde_wt_w, filter_[Dimensions::W]);
    Set(CONV_CFG::dde_wt_h, filter_[Dimensions::H]);
    Set(CONV_CFG::dde_wt_k, output_[Dimensions::C]);
    Set(CONV_CFG::dde_conv_weight_mode, GetWeightModeCode(mode));
    Set(CONV_CFG::dde_ob_c_2XACC, UsesTwoAccumulators(mode));
    Set(CONV_CFG::dde_dynamic_wt_en, isComputed_);
    const bool isSparse = HasSparseWeight(filterLoader_);
    if (isSparse) {
      Set(CONV_CFG::dde_wt_compress, 1);
      Set(CONV_CFG::dde_sparse_value, SparseValue(filterLoader_));
    }
    Set(CONV_CFG::dde_zero_skip_en, CanSkipZeros(isSparse));
  }

  static bool IsDepthwise(ConvWeightMode mode) {
    return mode == ConvWeightMode::WgtDW || mode == ConvWeightMode::WgtDynamicDW;
  }
  // Returns whether each lane of the engine sums up two results at once.
  bool UsesTwoAccumulators(ConvWeightMode mode) const {
    if (IsDepthwise(mode)) return quiren::zuna::IsAsym8Bit(input_.type);
    return mode == ConvWeightMode::Wgt2OC || mode == ConvWeightMode::WgtOC8 ||
           mode == ConvWeightMode::WgtFCActZeroSkip;
  }

  // Returns whether the engine can skip zeros of the input, which makes it faster.
  bool CanSkipZeros(bool isSparse) {
    // It can't with these layouts of the filter, with a compressed filter that leaves out another
    // value than 0, or with an input that has a zero point.
    const ConvWeightMode mode = filterLoader_.getWeightMode();
    if ((isSparse && SparseValue(filterLoader_) != 0) || quiren::zuna::IsAsym8Bit(input_.type) ||
        mode == ConvWeightMode::Wgt4OC || mode == ConvWeightMode::WgtDynamicConv ||
        mode == ConvWeightMode::WgtDynamicDW || mode == ConvWeightMode::WgtFCBatch1248 ||
        mode == ConvWeightMode::WgtFCActZeroSkip) {
      return false;
    }

    // The window must not be too large for its step. If the engine computes several pixels at once,
    // their windows count as one.
    using quiren::qir::Dimensions;
    const NNSize pixels = GetPixelsAtOnce(mode), &stride = op_.getStride();
    const NNSize steps = {stride.width * pixels.width, stride.height * pixels.height};
    const NNSize window = {filter_[Dimensions::W] + (pixels.width - 1) * stride.width,
                           filter_[Dimensions::H] + (pixels.height - 1) * stride.height};
    const auto fits = [](uint32_t extent, uint32_t step) {
      const uint32_t maxExtent = step <= 4 ? 5 * step : 31;
      return extent <= maxExtent;
    };
    if (fits(window.width, steps.width) && fits(window.height, steps.height)) return true;
    quiren::LogInfo(
        "Effective stride and effective filter cannot fit zero skipconstraints - effectiveStride : "
        "{}, effectiveFilter : {}",
        steps, window);
    return false;
  }

  // Where input and filter lie in the convolution buffer, and how their tiles share it.
  void SetBuffers() {
    constexpr uint32_t kLayersOf3D = 2;
    const int64_t actMode = Get(notes::ActWorkMode), filterMode = Get(notes::WgtWorkMode);
    Set(CONV_CFG::dde_acti_buf_ctrl_mode,
        op_.getMode() == ConvMode::Conv3D ? kLayersOf3D : GetBufferMode(actMode));
    Set(CONV_CFG::dde_wt_buf_ctrl_mode, GetBufferMode(filterMode));

    // The engine reads whole lines of 16 bytes, with the channels that lie before the input.
    const uint32_t leadingChannels = GetActAlignment(op_);
    const bool isRing = op_->hasAttr(notes::DlfCbRing);
    Set(CONV_CFG::dde_front_invalid_c_size, leadingChannels);
    Set(CONV_CFG::dde_tile_ic, leadingChannels + Get(notes::TileIC));
    Set(CONV_CFG::dde_cb_act1_start, Get(isRing ? notes::ActCbShift : notes::Act1Start));
    Set(CONV_CFG::dde_early_start_enable_a,
        (op_.getMode() != ConvMode::Fc || isRing) && !isHybrid_);
    Set(CONV_CFG::dde_early_start_enable_w, filterLoader_->hasAttr(notes::WgtEarlyStart));
    SetFromAttrs(cfg_, op_,
                 {{CONV_CFG::dde_blk_walker_mode, notes::BlkWalkerMode},
                  {CONV_CFG::dde_cb_act0_start, notes::Act0Start},
                  {CONV_CFG::dde_cb_wt0_start, notes::Wt0Start},
                  {CONV_CFG::dde_cb_wt1_start, notes::Wt1Start},
                  {CONV_CFG::dde_wt_cb_shift, notes::WtCbShift},
                  {CONV_CFG::dde_tile_ic_1, notes::TileIC1}});
    for (size_t i = 0; i < std::size(notes::kBlocks); ++i) {
      Set(static_cast<CONV_CFG::Field>(CONV_CFG::dde_blk_0_cfg + i), Get(notes::kBlocks[i]));
    }
  }

  // The tables that CFLD loads, with one value for each output.
  void SetTables() {
    auto tables =
        op_.getTables() ? op_.getTables().getDefiningOp<CfldConvTablesOp>() : CfldConvTablesOp();
    if (!tables) return;
    Set(CONV_CFG::conv_bias_en, bool(tables.getAdd()));
    Set(CONV_CFG::conv_buf_ctrl_mode, !tables.getCfgOp()->hasAttr(notes::PingPongMode));
    SetFromAttrs(cfg_, tables,
                 {{CONV_CFG::conv_const_sram_startptr_0, notes::SramPtr0},
                  {CONV_CFG::conv_const_sram_startptr_1, notes::SramPtr1}});
    SetFromAttrs(cfg_, op_,
                 {{CONV_CFG::dde_wait_cfld_conv, notes::cfld_conv.wait},
                  {CONV_CFG::rqu_wakeup_conv_cfld, notes::conv_cfld.wakeup}});
    // A transposed convolution has a row of addends for each of its filters, filled up to a
    // multiple of 16 outputs.
    if (tables.getAdd() && tables.getAdd().getDefiningOp<ConvAddConstOp>() &&
        op_.getMode() == ConvMode::TnpsConv && quiren::zuna::IsAsym8Bit(input_.type)) {
      const uint64_t outputs = qir::GetValueShape(tables.getAdd()).GetNumElements();
      constexpr uint32_t kOutputsOfUnit = 64;  // of the field
      Set(CONV_CFG::conv_const_sram_shift, quiren::AlignTo(outputs, 16) / kOutputsOfUnit);
    }
  }

  // How products are summed up. Sums of 16-bit products are shifted to fit into 32 bits.
  void SetSums() {
    Set(CONV_CFG::conv_gcu_tc_en, quiren::qir::IsSignedInteger(input_.type) || isHybrid_);
    Set(CONV_CFG::conv_acc_sat_en, 1);
    if (const int64_t shift = Get(notes::Acc40BitShiftLength)) {
      Set(CONV_CFG::conv_acc40b_en, 1);
      Set(CONV_CFG::conv_acc40b_shift, shift - 1);
    }
    if (filter_.IsPerChannelQuantized()) {
      Set(CONV_CFG::conv_rqu_const_channelwise_en, 1);
    } else if (filter_.IsQuantized()) {
      Set(CONV_CFG::conv_quant_mul_const, filter_.GetZeroPoint());
    }
    // The table of addends accounts for the input's zero point. This isn't possible if the network
    // computes the filter: then the engine has to do it.
    if (isComputed_ && quiren::zuna::IsAsym8Bit(input_.type)) {
      Set(CONV_CFG::conv_dynamic_wt_asymq8_en, 1);
      Set(CONV_CFG::conv_quant_mulwt_const, input_.GetZeroPoint());
    }
  }

  // The factor between the sums and the result. Floats need none, unless the filter is quantised.
  void SetRescaling() {
    using quiren::qir::IsFloat;
    if (IsFloat(input_.type) && IsFloat(output_.type) && !isHybrid_) return;
    const auto factor = quiren::zuna::GetSumsFactor(quiren::compiler::TargetId::ZUNA_3_0,
                                                    {input_, filter_, output_}, /*channel=*/0);
    Set(CONV_CFG::rqu_use_scale, 1);
    Set(CONV_CFG::rqu_fp_exp_bias, factor.exponent);
    Set(CONV_CFG::rqu_add_const, factor.zeroPoint);
    if (filter_.IsPerChannelQuantized()) return;  // tables have the multipliers and shifts
    Set(CONV_CFG::rqu_mul_const, factor.multiplier);
    Set(CONV_CFG::rqu_shift_const, factor.shift - Get(notes::Acc40BitShiftLength));
  }

  // The type of the result, and where the engine writes it.
  void SetResult() {
    Set(CONV_CFG::rqu_data_out_type, GetTypeCode(output_.type));
    Set(CONV_CFG::rqu_out_tc_en, HasSign(output_.type));
    if (filterLoader_.getWeightMode() == ConvWeightMode::WgtOC8) {
      const uint32_t elementSize = quiren::zuna::GetElementByteSize(output_.type);
      Set(CONV_CFG::rqu_c_pitch_in_sb_blk, (Get(notes::TileOC) + 15) / 16 * elementSize);
    }

    auto mover = dyn_cast_or_null<ConvToSbOp>(GetFirstUser(op_));
    if (!mover) return;
    Operation* writer = mover;
    if (mover->hasAttr(notes::IsDirectLink)) {
      // The element-wise engine takes the result at once, and writes its own to the share buffer.
      Set(CONV_CFG::rqu_direct2ewe, 1);
      while (!isa<EweToSbOp>(writer)) writer = GetFirstUser(writer);
    }
    Set(CONV_CFG::rqu_wsbuf_mode, 1);
    SetFromAttrs(cfg_, writer,
                 {{CONV_CFG::rqu_wsbuf_startaddr, notes::WSBufStartAddr},
                  {CONV_CFG::rqu_wsbuf_endaddr, notes::WSBufEndAddr},
                  {CONV_CFG::rqu_wsbuf_consumer, notes::WSBufConsumers}});
  }

  ConvOp op_;
  CommandBuilder<CONV_CFG>& cfg_;
  CbldWtOp filterLoader_;
  const quiren::qir::Shape &input_, &filter_, &output_;
  const bool isComputed_;  // the network computes the filter
  const bool isHybrid_;    // the input has half precision, and the filter 8 bits
};

}  // namespace

LogicalResult ConvOp::encode(CmdStreamAssembler& assembler) {
  EngineCmdGroup group = assembler.NewGroup(Engine::CONV);
  const LogicalResult result = ConvolutionEncoder(*this, group.Add<CONV_CFG>()).Encode();
  group.Emit();
  return result;
}

}  // namespace mlir::zuna::V3_0
