#include "proprietary/backends/zuna/v3/engines/ConvolutionFields.h"
#include "proprietary/backends/zuna/v3/engines/WeightSize.h"

// Brings input and filter of a convolution into the convolution buffer. The input comes from
// memory, from the shared buffer, or from both, and what the shuffler has kept of it from memory.

namespace mlir::zuna::V3_0 {

using namespace quiren::zuna3;

namespace {

class ConvolutionLoaderEncoder {
 public:
  ConvolutionLoaderEncoder(CbldCfgOp op, EngineCmdGroup& group)
      : op_(op), group_(group), cfg_(group.Add<CBLD_CFG>()) {}

  LogicalResult Encode() {
    const int64_t actMode = GetIntAttr(op_, notes::ActWorkMode);
    const int64_t filterMode = GetIntAttr(op_, notes::WgtWorkMode);
    Set(CBLD_CFG::cbld_dde_a_tr_dist, actMode == 0);
    Set(CBLD_CFG::cbld_dde_w_tr_dist, filterMode == 0);
    Set(CBLD_CFG::acti_buf_ctrl_mode, GetBufferMode(actMode));
    Set(CBLD_CFG::wt_buf_ctrl_mode, GetBufferMode(filterMode));
    Set(CBLD_CFG::cb_row_cnt, 8);

    LogicalResult result = success();
    for (Operation* user : detail::GetCfgConsumers(op_)) {
      if (failed(EncodeUser(user))) result = failure();
    }
    SetSources();
    return result;
  }

 private:
  void Set(CBLD_CFG::Field field, int64_t value) { cfg_.Set(field, value); }

  LogicalResult EncodeUser(Operation* user) {
    if (auto input = dyn_cast<CbldActOp>(user)) return AddInput(input);
    if (auto input = dyn_cast<CbldFuseOp>(user)) return SetSharedInput(input);
    if (auto filter = dyn_cast<CbldWtOp>(user)) return AddFilter(filter);
    if (auto columns = dyn_cast<CbldLhOp>(user)) {
      keptColumns_ = true;
      auto shuffler = columns.getInput().getDefiningOp<HsflROp>();
      AddStrip<CBLD_LH>(shuffler, CBLD_LH::size_w, columns.getSizeW(), shuffler.getSizeW());
    } else if (auto rows = dyn_cast<CbldThOp>(user)) {
      keptRows_ = true;
      auto shuffler = rows.getInput().getDefiningOp<HsflBOp>();
      AddStrip<CBLD_TH>(shuffler, CBLD_TH::size_h, rows.getSizeH(), shuffler.getSizeH());
    } else {
      return ReportNoEncoder(user);
    }
    return success();
  }

  // What doesn't depend on where the input comes from.
  LogicalResult SetInput(Operation* loader, ConvOp convolution, int16_t paddingValue) {
    quiren::NNSize steps = convolution.getDilationRate();
    if (!IsDilated(convolution)) {
      const quiren::NNSize pixels = GetPixelsAtOnce(GetProducerWeightMode(convolution));
      steps = GetConsumerStride(loader);
      steps = {steps.width * pixels.width, steps.height * pixels.height};
    }
    Set(CBLD_CFG::stride_x, steps.width);
    Set(CBLD_CFG::stride_y, steps.height);
    SetPadding(cfg_, convolution.getPadding());
    Set(CBLD_CFG::pad_value, paddingValue);
    Set(CBLD_CFG::tile_ic, GetIntAttr(convolution, notes::TileIC) + GetActAlignment(convolution));
    SetFromAttrs(cfg_, convolution,
                 {{CBLD_CFG::act0_start, notes::Act0Start},
                  {CBLD_CFG::act1_start, notes::Act1Start},
                  {CBLD_CFG::act_cb_shift, notes::ActCbShift}});
    return CheckSteps(convolution, loader, "width");
  }

  LogicalResult AddInput(CbldActOp loader) {
    readsMemory_ = true;
    ConvOp convolution = GetConvolution(loader);
    const bool isFullyConnected = convolution.getMode() == ConvMode::Fc;
    const BufferPitch pitch = GetInputPitch(loader);
    Set(CBLD_CFG::pitch_c, pitch.pitchW);
    Set(CBLD_CFG::wait_ste_cbld_act, GetIntAttr(loader, notes::ste_cbld_act.wait));
    auto& command = group_.Add<CBLD_ACT>();
    SetAddress(command, CBLD_ACT::baddr, pitch);
    command.Set(CBLD_ACT::baddr_3_0, GetBytesInUnit(pitch));
    command.Set(CBLD_ACT::pitch_w, pitch.pitchH);
    command.Set(CBLD_ACT::pitch_h, isFullyConnected ? pitch.pitchN : ToUnits(pitch, pitch.pitchN));
    command.Set(CBLD_ACT::tile_ic_1, GetIntAttr(convolution, notes::TileIC1));
    command.Set(CBLD_ACT::ring_start, ~0u).Set(CBLD_ACT::ring_end, ~0u);
    if (isFullyConnected) {
      Set(CBLD_CFG::fc_en, 1);
      Set(CBLD_CFG::fc_md, llvm::Log2_32(GetIntAttr(convolution, notes::FcBatch)));
    } else if (convolution.getMode() == ConvMode::Conv3D) {
      const uint16_t padding = GetDepthPadding(convolution);
      Set(CBLD_CFG::conv3d_en, 1);
      Set(CBLD_CFG::conv3d_di, GetInputDepth(convolution));
      Set(CBLD_CFG::conv3d_df, GetFilterDepth(convolution));
      Set(CBLD_CFG::conv3d_d_pad_f, padding & 0xFF);
      Set(CBLD_CFG::conv3d_d_pad_b, padding >> 8);
    }
    return SetInput(loader, convolution, loader.getPaddingValue());
  }

  LogicalResult SetSharedInput(CbldFuseOp loader) {
    readsSharedBuffer_ = true;
    ConvOp convolution = GetConvolution(loader);
    if (convolution.getMode() == ConvMode::Fc || convolution.getMode() == ConvMode::Conv3D) {
      return ReportNoEncoder(loader);
    }
    SetReadBanks(cfg_, loader);
    if (loader->hasAttr(notes::FuseConcatEn)) {
      Set(CBLD_CFG::fuse_concat_en, 1);
      auto both = dyn_cast_or_null<FusedCbActOp>(GetFirstUser(loader));
      isSecondPart_ = both && both.getSecond() == loader.getResult();
    }
    return SetInput(loader, convolution, loader.getPaddingValue());
  }

  LogicalResult AddFilter(CbldWtOp loader) {
    using quiren::qir::Dimensions;
    ConvOp convolution = GetConvolution(loader);
    const quiren::qir::Shape& filter = qir::GetValueShape(loader.getInput());
    const quiren::qir::Shape& input = convolution.getActShape().getShape();
    const bool isComputed = IsWeightNonConstant(loader);
    const bool isHybrid = quiren::zuna::V3_0::IsHybridFloatConv(input.type, filter.type);
    Set(CBLD_CFG::wt_src, !isComputed ? 1 : convolution.getMode() == ConvMode::Conv ? 2 : 3);
    Set(CBLD_CFG::wt_compress, HasSparseWeight(loader));
    Set(CBLD_CFG::wait_ste_cbld_wt, GetIntAttr(loader, notes::ste_cbld_wt.wait));
    Set(CBLD_CFG::wt_early_start_en, loader->hasAttr(notes::WgtEarlyStart));
    Set(CBLD_CFG::find_max_en, isHybrid);
    Set(CBLD_CFG::act_early_start_en, !isHybrid && (convolution.getMode() != ConvMode::Fc ||
                                                    convolution->hasAttr(notes::DlfCbRing)));

    auto& command = group_.Add<CBLD_WT>();
    BufferPitch pitch;
    GetPitch(loader.getInput(), pitch);
    SetAddress(command, CBLD_WT::wt_baddr, pitch);
    const WeightSize size = GetWeightSize(loader);
    if (size.bankPitch == 0 && !isComputed) return loader->emitError("no layout holds this filter");
    command.Set(CBLD_WT::wt_bank_pitch, size.bankPitch);
    command.Set(CBLD_WT::wt_psize, size.atOnce);
    command.Set(CBLD_WT::conv_weight_mode, GetWeightModeCode(loader.getWeightMode()));
    command.Set(CBLD_WT::it_mode, GetInputMode(input.type, filter.type));
    command.Set(CBLD_WT::wt_c, filter[Dimensions::C]);
    command.Set(CBLD_WT::wt_oc, filter[0] / GetFilterForm(loader).slices);
    command.Set(CBLD_WT::wt_f_size, filter[Dimensions::H] * filter[Dimensions::W]);
    SetFromAttrs(command, convolution,
                 {{CBLD_WT::wt0_start, notes::Wt0Start}, {CBLD_WT::wt1_start, notes::Wt1Start}});
    return success();
  }

  // Of the rows or columns that the shuffler has kept, the last `size`.
  template <typename Command, typename Shuffler>
  void AddStrip(Shuffler shuffler, typename Command::Field field, uint16_t size, uint16_t kept) {
    const BufferPitch pitch = GetHistoryPitch(shuffler);
    const int64_t step = isa<HsflROp>(shuffler) ? pitch.pitchW : pitch.pitchH;
    auto& command = group_.Add<Command>();
    SetAddress(command, Command::baddr, pitch, step * (kept - size));
    command.Set(field, size).Set(Command::pitch_w, pitch.pitchH);
    command.Set(Command::fifo_size, shuffler.getFifoSize());
    SetFromAttrs(command, shuffler, {{Command::init_offset, notes::FifoInitOffset}});
    if (!historyPitch_) historyPitch_ = pitch.pitchW;
  }

  void SetSources() {
    const bool isFromMemory = readsMemory_ && !readsSharedBuffer_;
    Set(CBLD_CFG::af_src, readsMemory_ && readsSharedBuffer_ ? isSecondPart_ : !isFromMemory);
    Set(CBLD_CFG::ae_src, isFromMemory ? 1 : 2 * keptColumns_ + keptRows_);
    if (isFromMemory) return;
    Set(CBLD_CFG::wait_hsfl_cbld,
        HasAnyMark(op_, {notes::hsfl_r_cbld.wait, notes::hsfl_b_cbld.wait}));
    if (historyPitch_ && !readsMemory_) Set(CBLD_CFG::pitch_c, *historyPitch_);
  }

  CbldCfgOp op_;
  EngineCmdGroup& group_;
  CommandBuilder<CBLD_CFG>& cfg_;
  bool readsMemory_ = false, readsSharedBuffer_ = false;
  bool isSecondPart_ = false;  // what comes from the shared buffer, of a concatenation
  bool keptRows_ = false, keptColumns_ = false;
  std::optional<int64_t> historyPitch_;
};

}  // namespace

LogicalResult CbldCfgOp::encode(CmdStreamAssembler& assembler) {
  EngineCmdGroup group = assembler.NewGroup(Engine::CBLD);
  const LogicalResult result = ConvolutionLoaderEncoder(*this, group).Encode();
  group.Emit();
  return result;
}

}  // namespace mlir::zuna::V3_0
