#include "common/Arithmetic.h"
#include "common/Log.h"
#include "proprietary/backends/zuna/ElementSize.h"
#include "proprietary/backends/zuna/v3/engines/ConvolutionFields.h"
#include "proprietary/backends/zuna/v3/engines/Encoders.h"
#include "proprietary/backends/zuna/weights/ConvolutionTables.h"

// The command of the convolution engine, CONV_CFG. Its `dde_` fields tell how the engine reads the
// input and the filter, its `conv_` fields how it sums up the products, and its `rqu_` fields how
// it converts the sums to the result.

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
    SetFunction();
    SetInput();
    SetFilter();
    SetBufferModes();
    SetPlaces();
    SetTables();
    SetSums();
    SetZeroPoints();
    SetRescaling();
    SetResult();
    return success();
  }

 private:
  void Set(CONV_CFG::Field field, int64_t value) { cfg_.Set(field, value); }
  int64_t Get(const IntegerAnnotation& annotation) const { return GetIntAttr(op_, annotation); }

  // Tells the engine which kind of convolution to compute.
  void SetFunction() {
    const ConvMode mode = op_.getMode();
    const uint32_t multiplier = Get(annotations::DwMultiplier);
    ConvolutionFunction function = ConvolutionFunction::kPlain;
    if (mode == ConvMode::Fc) {
      function = ConvolutionFunction::kFullyConnected;
      Set(CONV_CFG::dde_fc_mode, llvm::Log2_32(Get(annotations::FcBatch)));
    } else if (mode == ConvMode::Dw && multiplier <= 1) {
      function = ConvolutionFunction::kDepthwise;
    } else if (mode == ConvMode::Dw) {
      function = ConvolutionFunction::kDepthMultiplied;
      Set(CONV_CFG::dde_dw1ton_size, llvm::Log2_32(multiplier) - 1);  // 0 stands for 2
    }
    cfg_.Set(CONV_CFG::dde_func, function);
    Set(CONV_CFG::dde_deconv_en, mode == ConvMode::TnpsConv);
  }

  // Tells the engine the type of the input, and the stride or the dilation.
  void SetInput() {
    const NNSize steps = GetSteps(op_);  // the dilation if there is one, or else the stride
    Set(CONV_CFG::dde_dilated_en, IsDilated(op_));
    Set(CONV_CFG::dde_stride_w, steps.width);
    Set(CONV_CFG::dde_stride_h, steps.height);
    Set(CONV_CFG::dde_it_mode, GetInputMode(input_.type, filter_.type));
    Set(CONV_CFG::dde_dynamic_quant_enable, isHybrid_);
  }

  // Describes the filter to the engine: its extents and its layout, and whether it is compressed.
  void SetFilter() {
    using quiren::qir::Dimensions;
    const ConvWeightMode mode = filterLoader_.getWeightMode();
    Set(CONV_CFG::dde_wt_w, filter_[Dimensions::W]);
    Set(CONV_CFG::dde_wt_h, filter_[Dimensions::H]);
    Set(CONV_CFG::dde_wt_k, output_[Dimensions::C]);
    Set(CONV_CFG::dde_conv_weight_mode, GetWeightModeCode(mode));
    Set(CONV_CFG::dde_ob_c_2XACC, UsesTwoAccumulators(mode));
    Set(CONV_CFG::dde_dynamic_wt_en, isComputed_);

    // A compressed filter leaves out a certain value, so the engine must know this value.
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

  // Returns whether the engine can skip zeros of the input if the filter has this layout.
  static bool CanSkipZerosWith(ConvWeightMode mode) {
    switch (mode) {
      case ConvWeightMode::Wgt4OC:
      case ConvWeightMode::WgtDynamicConv:
      case ConvWeightMode::WgtDynamicDW:
      case ConvWeightMode::WgtFCBatch1248:
      case ConvWeightMode::WgtFCActZeroSkip:
        return false;
      default:
        return true;
    }
  }

  // Returns whether the filter is small enough for the engine to skip zeros of the input. The limit
  // depends on the stride, e.g. 5 columns for a stride of 1 if the engine computes one pixel at a
  // time. If it computes several neighbouring pixels at once, `window` covers all their windows.
  bool HasSmallWindow() {
    using quiren::qir::Dimensions;
    const NNSize pixels = GetPixelsAtOnce(filterLoader_.getWeightMode()), &stride = op_.getStride();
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

  // Returns whether the engine can skip zeros of the input instead of multiplying them. `isSparse`
  // tells whether the filter is compressed, that is, leaves out a certain value. If this value
  // isn't 0, the engine can't skip zeros of the input.
  bool CanSkipZeros(bool isSparse) {
    const bool lacksOtherValue = isSparse && SparseValue(filterLoader_) != 0;
    const bool hasZeroPoint = quiren::zuna::IsAsym8Bit(input_.type);  // another number stands for 0
    if (!CanSkipZerosWith(filterLoader_.getWeightMode())) return false;
    return !lacksOtherValue && !hasZeroPoint && HasSmallWindow();
  }

  // Tells how the tiles of the input, and those of the filter, share the convolution buffer, the
  // memory on the chip from which the engine reads both. Also tells whether to load them early.
  void SetBufferModes() {
    constexpr uint32_t kLayersOf3D = 2;
    const uint32_t inputMode = GetBufferMode(Get(annotations::ActWorkMode));
    Set(CONV_CFG::dde_acti_buf_ctrl_mode,
        op_.getMode() == ConvMode::Conv3D ? kLayersOf3D : inputMode);
    Set(CONV_CFG::dde_wt_buf_ctrl_mode, GetBufferMode(Get(annotations::WgtWorkMode)));

    const bool isRing = op_->hasAttr(annotations::DlfCbRing);
    const bool canLoadInputEarly = op_.getMode() != ConvMode::Fc || isRing;
    Set(CONV_CFG::dde_early_start_enable_a, canLoadInputEarly && !isHybrid_);
    Set(CONV_CFG::dde_early_start_enable_w, filterLoader_->hasAttr(annotations::WgtEarlyStart));
  }

  // Tells where the input and the filter lie in the convolution buffer. Also tells the shape of the
  // blocks into which data is divided in the share buffer.
  void SetPlaces() {
    // The engine reads whole lines of 16 bytes, with the channels that lie before the input.
    const uint32_t leadingChannels = GetActAlignment(op_);
    Set(CONV_CFG::dde_front_invalid_c_size, leadingChannels);
    Set(CONV_CFG::dde_tile_ic, leadingChannels + Get(annotations::TileIC));

    const bool isRing = op_->hasAttr(annotations::DlfCbRing);
    Set(CONV_CFG::dde_cb_act1_start,
        Get(isRing ? annotations::ActCbShift : annotations::Act1Start));
    SetFromAttrs(cfg_, op_,
                 {{CONV_CFG::dde_blk_walker_mode, annotations::BlkWalkerMode},
                  {CONV_CFG::dde_cb_act0_start, annotations::Act0Start},
                  {CONV_CFG::dde_cb_wt0_start, annotations::Wt0Start},
                  {CONV_CFG::dde_cb_wt1_start, annotations::Wt1Start},
                  {CONV_CFG::dde_wt_cb_shift, annotations::WtCbShift},
                  {CONV_CFG::dde_tile_ic_1, annotations::TileIC1}});
    for (size_t i = 0; i < std::size(annotations::kBlocks); ++i) {
      Set(static_cast<CONV_CFG::Field>(CONV_CFG::dde_blk_0_cfg + i), Get(annotations::kBlocks[i]));
    }
  }

  // Tells the engine where it finds its tables on the chip, which normally have a value for each
  // output, and sets the signals between it and CFLD, the loader of these tables.
  void SetTables() {
    auto tables =
        op_.getTables() ? op_.getTables().getDefiningOp<CfldConvTablesOp>() : CfldConvTablesOp();
    if (!tables) return;  // not every convolution needs tables

    // With PingPongMode, each tile loads its own part of a table, into one of two places in turn.
    Set(CONV_CFG::conv_bias_en, bool(tables.getAdd()));
    Set(CONV_CFG::conv_buf_ctrl_mode, !tables.getCfgOp()->hasAttr(annotations::PingPongMode));
    SetFromAttrs(cfg_, tables,
                 {{CONV_CFG::conv_const_sram_startptr_0, annotations::SramPtr0},
                  {CONV_CFG::conv_const_sram_startptr_1, annotations::SramPtr1}});
    SetFromAttrs(cfg_, op_,
                 {{CONV_CFG::dde_wait_cfld_conv, annotations::cfld_conv.wait},
                  {CONV_CFG::rqu_wakeup_conv_cfld, annotations::conv_cfld.wakeup}});
    SetRowsOfAddends(tables.getAdd());
  }

  // A transposed convolution has a filter for each phase (see PhaseFilters.h). If its input has a
  // zero point, the constant table `addends` has a row for each of these filters. Sets the distance
  // between the rows.
  void SetRowsOfAddends(Value addends) {
    const bool isConstant = addends && addends.getDefiningOp<ConvAddConstOp>();
    const bool hasRows =
        op_.getMode() == ConvMode::TnpsConv && quiren::zuna::IsAsym8Bit(input_.type);
    if (!isConstant || !hasRows) return;
    const uint64_t outputs = qir::GetValueShape(addends).GetNumElements();
    // Each row is filled up to whole units of 16 addends. The distance counts these units, as the
    // place of the first row does (conv_const_sram_startptr_0).
    constexpr uint32_t kAddendsOfUnit = 16;
    Set(CONV_CFG::conv_const_sram_shift, quiren::DivideCeil(outputs, kAddendsOfUnit));
  }

  // Tells the engine how to sum up the products of inputs and weights.
  void SetSums() {
    Set(CONV_CFG::conv_gcu_tc_en, quiren::qir::IsSignedInteger(input_.type) || isHybrid_);
    Set(CONV_CFG::conv_acc_sat_en, 1);
    // Sums of 16-bit products can need up to 40 bits. Then they are shifted to fit into 32 bits.
    if (const int64_t shift = Get(annotations::Acc40BitShiftLength)) {
      Set(CONV_CFG::conv_acc40b_en, 1);
      Set(CONV_CFG::conv_acc40b_shift, shift - 1);
    }
  }

  // Tells the engine the zero points of the filter and of the input, unless tables account for
  // them.
  void SetZeroPoints() {
    if (filter_.IsPerChannelQuantized()) {
      Set(CONV_CFG::conv_rqu_const_channelwise_en, 1);  // there is a table of zero points
    } else if (filter_.IsQuantized()) {
      Set(CONV_CFG::conv_quant_mul_const, filter_.GetZeroPoint());
    }
    // If the filter is a constant, the table of addends makes up for the input's zero point.
    // Otherwise, the engine must know this zero point.
    if (isComputed_ && quiren::zuna::IsAsym8Bit(input_.type)) {
      Set(CONV_CFG::conv_dynamic_wt_asymq8_en, 1);
      Set(CONV_CFG::conv_quant_mulwt_const, input_.GetZeroPoint());
    }
  }

  // Tells the engine by which factor to convert its sums to the scale of the result. The factor has
  // a multiplier, a shift to the right and, where floats are involved, an exponent.
  void SetRescaling() {
    using quiren::qir::IsFloat;
    if (IsFloat(input_.type) && IsFloat(output_.type) && !isHybrid_) return;
    const auto factor = quiren::zuna::GetSumsFactor(quiren::compiler::TargetId::ZUNA_3_0,
                                                    {input_, filter_, output_}, /*channel=*/0);
    Set(CONV_CFG::rqu_use_scale, 1);
    Set(CONV_CFG::rqu_fp_exp_bias, factor.exponent);
    Set(CONV_CFG::rqu_add_const, factor.zeroPoint);
    if (filter_.IsPerChannelQuantized()) return;  // tables have the multipliers and shifts
    // The sums may already have been shifted to fit into 32 bits (see SetSums).
    Set(CONV_CFG::rqu_mul_const, factor.multiplier);
    Set(CONV_CFG::rqu_shift_const, factor.shift - Get(annotations::Acc40BitShiftLength));
  }

  // Tells the engine the type of its result, and where to write it.
  void SetResult() {
    Set(CONV_CFG::rqu_data_out_type, GetTypeCode(output_.type));
    Set(CONV_CFG::rqu_out_tc_en, HasSign(output_.type));
    if (filterLoader_.getWeightMode() == ConvWeightMode::WgtOC8) {
      const uint32_t elementSize = quiren::zuna::GetElementByteSize(output_.type);
      Set(CONV_CFG::rqu_c_pitch_in_sb_blk,
          quiren::DivideCeil(Get(annotations::TileOC), 16) * elementSize);
    }
    if (auto mover = dyn_cast_or_null<ConvToSbOp>(GetFirstUser(op_))) SetResultBanks(mover);
  }

  // Sets the fields that tell which banks of the share buffer are written. `mover` is the operation
  // that brings the result of the convolution to the share buffer, or directly to the element-wise
  // engine.
  void SetResultBanks(ConvToSbOp mover) {
    Operation* writer = mover;
    if (mover->hasAttr(annotations::IsDirectLink)) {
      // The element-wise engine takes the result of the convolution directly, without the share
      // buffer. So let `writer` be the operation that writes the element-wise engine's own result.
      Set(CONV_CFG::rqu_direct2ewe, 1);
      while (!isa<EweToSbOp>(writer)) writer = GetFirstUser(writer);
    }
    Set(CONV_CFG::rqu_wsbuf_mode, 1);
    SetFromAttrs(cfg_, writer,
                 {{CONV_CFG::rqu_wsbuf_startaddr, annotations::WSBufStartAddr},
                  {CONV_CFG::rqu_wsbuf_endaddr, annotations::WSBufEndAddr},
                  {CONV_CFG::rqu_wsbuf_consumer, annotations::WSBufConsumers}});
  }

  ConvOp op_;
  CommandBuilder<CONV_CFG>& cfg_;
  CbldWtOp filterLoader_;
  const quiren::qir::Shape &input_, &filter_, &output_;
  const bool isComputed_;  // the filter isn't a constant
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
