#include "proprietary/backends/zuna/v3/engines/ConvolutionFields.h"
#include "proprietary/backends/zuna/v3/engines/WeightSize.h"

// The commands of CBLD, which loads the input and the filter of a convolution into the convolution
// buffer. The input comes from memory, from the share buffer, or from both. If it comes from the
// share buffer, the edges of earlier tiles come from memory, where the shuffler has kept them.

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
    Set(CBLD_CFG::cb_row_cnt, 8);  // always the same, and only for scheduling

    LogicalResult result = success();
    for (Operation* user : detail::GetCfgConsumers(op_)) {
      if (failed(EncodeUser(user))) result = failure();
    }
    SetSources();
    return result;
  }

 private:
  void Set(CBLD_CFG::Field field, int64_t value) { cfg_.Set(field, value); }

  // Encodes an operation that uses the configuration. Each is one more command, except for a
  // `zuna.CBLD_FUSE`, which only sets fields of the configuration.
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

  // Sets the fields that don't depend on where the input comes from.
  LogicalResult SetInput(Operation* loader, ConvOp convolution, int16_t paddingValue) {
    // From one window to the next; if several pixels are computed at once, between groups of them.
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

  // Loads the input, or one part of a concatenated input, from memory.
  LogicalResult AddInput(CbldActOp loader) {
    readsMemory_ = true;
    ConvOp convolution = GetConvolution(loader);
    const bool isFullyConnected = convolution.getMode() == ConvMode::Fc;

    const BufferPitch pitch = GetInputPitch(loader);
    Set(CBLD_CFG::pitch_c, pitch.pitchW);
    Set(CBLD_CFG::wait_ste_cbld_act, GetIntAttr(loader, notes::ste_cbld_act.wait));
    auto& command = group_.Add<CBLD_ACT>();
    SetAddress(command, CBLD_ACT::baddr, pitch);
    command.Set(CBLD_ACT::baddr_3_0, GetBytesInLine(pitch));
    command.Set(CBLD_ACT::pitch_w, pitch.pitchH);
    command.Set(CBLD_ACT::pitch_h, isFullyConnected ? pitch.pitchN : ToLines(pitch, pitch.pitchN));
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

  // Takes the input, or one part of a concatenated input, from the share buffer.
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
    enum : uint32_t { kPacked = 1, kComputedPlain, kComputedOther };
    Set(CBLD_CFG::wt_src, !isComputed                               ? kPacked
                          : convolution.getMode() == ConvMode::Conv ? kComputedPlain
                                                                    : kComputedOther);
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
    const uint32_t outputs = filter[0];
    command.Set(CBLD_WT::wt_oc, outputs / GetFilterForm(loader).slices);
    command.Set(CBLD_WT::wt_f_size, filter[Dimensions::H] * filter[Dimensions::W]);
    SetFromAttrs(command, convolution,
                 {{CBLD_WT::wt0_start, notes::Wt0Start}, {CBLD_WT::wt1_start, notes::Wt1Start}});
    return success();
  }

  // Loads the edge of an earlier tile: the last `size` of the `kept` rows or columns that the
  // shuffler has kept. `sizeField` is the field that holds their number.
  template <typename Command, typename Shuffler>
  void AddStrip(Shuffler shuffler, typename Command::Field sizeField, uint16_t size,
                uint16_t kept) {
    const BufferPitch pitch = GetHistoryPitch(shuffler);
    const int64_t step = isa<HsflROp>(shuffler) ? pitch.pitchW : pitch.pitchH;
    auto& command = group_.Add<Command>();
    SetAddress(command, Command::baddr, pitch, step * (kept - size));
    command.Set(sizeField, size).Set(Command::pitch_w, pitch.pitchH);
    command.Set(Command::fifo_size, shuffler.getFifoSize());
    SetFromAttrs(command, shuffler, {{Command::init_offset, notes::FifoInitOffset}});
    if (!historyPitch_) historyPitch_ = pitch.pitchW;
  }

  // Tells where the input comes from, after all other operations have been encoded.
  void SetSources() {
    // af_src is 0 for memory, and 1 for the share buffer. If the input has a part from each, the
    // field tells where the second part comes from.
    const bool isFromMemory = readsMemory_ && !readsSharedBuffer_;
    Set(CBLD_CFG::af_src, readsMemory_ && readsSharedBuffer_ ? isSecondPart_ : !isFromMemory);
    // ae_src is 1 if the whole input comes from memory. Otherwise it tells which edges of earlier
    // tiles are loaded: 1 stands for rows, 2 for columns, 3 for both.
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
  bool isSecondPart_ = false;  // the share buffer has the second part of a concatenated input
  bool keptRows_ = false, keptColumns_ = false;  // the edges of earlier tiles that are loaded
  std::optional<int64_t> historyPitch_;          // between the columns of these edges
};

}  // namespace

LogicalResult CbldCfgOp::encode(CmdStreamAssembler& assembler) {
  EngineCmdGroup group = assembler.NewGroup(Engine::CBLD);
  const LogicalResult result = ConvolutionLoaderEncoder(*this, group).Encode();
  group.Emit();
  return result;
}

}  // namespace mlir::zuna::V3_0
