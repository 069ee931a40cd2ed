#include "proprietary/backends/zuna/v3/engines/ConvolutionFields.h"
#include "proprietary/backends/zuna/v3/engines/WeightSize.h"

// The commands of CBLD, the engine that loads the input and the filter of a convolution into the
// convolution buffer. The input comes from memory, from the share buffer (where another engine has
// written it), or from both. If it comes from the share buffer, each tile may also need the edges
// of earlier tiles. They come from memory, where the shuffler engine has kept them.

namespace mlir::zuna::V3_0 {

using namespace quiren::zuna3;

namespace {

class ConvolutionLoaderEncoder {
 public:
  ConvolutionLoaderEncoder(CbldCfgOp op, EngineCmdGroup& group)
      : op_(op), group_(group), cfg_(group.Add<CBLD_CFG>()) {}

  // Encodes the configuration of the loader, and all operations that use it. Fails if one of them
  // can't be encoded.
  LogicalResult Encode() {
    // Tell how the tiles of the input, and those of the filter, share the convolution buffer.
    const int64_t actMode = GetIntAttr(op_, annotations::ActWorkMode);
    const int64_t filterMode = GetIntAttr(op_, annotations::WgtWorkMode);
    Set(CBLD_CFG::cbld_dde_a_tr_dist, actMode == 0);
    Set(CBLD_CFG::cbld_dde_w_tr_dist, filterMode == 0);
    Set(CBLD_CFG::acti_buf_ctrl_mode, GetBufferMode(actMode));
    Set(CBLD_CFG::wt_buf_ctrl_mode, GetBufferMode(filterMode));
    Set(CBLD_CFG::cb_row_cnt, 8);  // always the same, and only for scheduling

    // Go on after an error, to report further ones, too.
    LogicalResult result = success();
    for (Operation* user : detail::GetCfgConsumers(op_)) {
      if (failed(EncodeUser(user))) result = failure();
    }
    SetSources();
    return result;
  }

 private:
  void Set(CBLD_CFG::Field field, int64_t value) { cfg_.Set(field, value); }

  // Encodes one of the operations that use this configuration: it loads the input, the filter, or
  // the edge of an earlier tile.
  LogicalResult EncodeUser(Operation* user) {
    if (auto input = dyn_cast<CbldActOp>(user)) return AddInput(input);
    if (auto input = dyn_cast<CbldFuseOp>(user)) return SetSharedInput(input);
    if (auto filter = dyn_cast<CbldWtOp>(user)) return AddFilter(filter);

    // The shuffler engine has kept the right columns (HsflROp) or the bottom rows (HsflBOp) of
    // earlier tiles, which this tile needs, too.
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

  // Returns the values for the fields `stride_x` and `stride_y`. For a dilated convolution, this
  // is the dilation. Otherwise, it is the stride, times the columns or rows that the engine
  // computes at once: e.g. 4 for a stride of 2 and two columns at once. The stride of a transposed
  // convolution counts as 1.
  static quiren::NNSize GetDistanceOfWindows(Operation* loader, ConvOp convolution) {
    if (IsDilated(convolution)) return convolution.getDilationRate();
    const quiren::NNSize pixels = GetPixelsAtOnce(GetProducerWeightMode(convolution));
    const quiren::NNSize stride = GetConsumerStride(loader);
    return {stride.width * pixels.width, stride.height * pixels.height};
  }

  // Sets the fields for a convolution's input that don't depend on where it comes from. Fails if
  // the engine doesn't support the stride or the dilation.
  LogicalResult SetInput(Operation* loader, ConvOp convolution, int16_t paddingValue) {
    const quiren::NNSize steps = GetDistanceOfWindows(loader, convolution);
    Set(CBLD_CFG::stride_x, steps.width);
    Set(CBLD_CFG::stride_y, steps.height);
    SetPadding(cfg_, convolution.getPadding());
    Set(CBLD_CFG::pad_value, paddingValue);

    // The loader reads whole lines of 16 bytes. If the input begins in the middle of a line, the
    // channels before it in this line are loaded, too, and count as channels of the tile.
    Set(CBLD_CFG::tile_ic,
        GetIntAttr(convolution, annotations::TileIC) + GetActAlignment(convolution));
    SetFromAttrs(cfg_, convolution,
                 {{CBLD_CFG::act0_start, annotations::Act0Start},
                  {CBLD_CFG::act1_start, annotations::Act1Start},
                  {CBLD_CFG::act_cb_shift, annotations::ActCbShift}});
    return CheckSteps(convolution, loader, "width");
  }

  // Adds the command that loads the input of a convolution, or one part of a concatenated input,
  // from memory.
  LogicalResult AddInput(CbldActOp loader) {
    readsMemory_ = true;
    ConvOp convolution = GetConvolution(loader);
    const bool isFullyConnected = convolution.getMode() == ConvMode::Fc;
    const BufferPitch pitch = GetInputPitch(loader);
    Set(CBLD_CFG::pitch_c, pitch.pitchW);
    Set(CBLD_CFG::wait_ste_cbld_act, GetIntAttr(loader, annotations::ste_cbld_act.wait));
    auto& command = group_.Add<CBLD_ACT>();
    SetAddress(command, CBLD_ACT::baddr, pitch);
    command.Set(CBLD_ACT::baddr_3_0, GetBytesInLine(pitch));
    command.Set(CBLD_ACT::pitch_w, pitch.pitchH);
    command.Set(CBLD_ACT::pitch_h, isFullyConnected ? pitch.pitchN : ToLines(pitch, pitch.pitchN));
    command.Set(CBLD_ACT::tile_ic_1, GetIntAttr(convolution, annotations::TileIC1));
    // The buffer is no ring, so these fields hold the highest address.
    command.Set(CBLD_ACT::ring_start, ~0u).Set(CBLD_ACT::ring_end, ~0u);

    if (isFullyConnected) {
      Set(CBLD_CFG::fc_en, 1);
      Set(CBLD_CFG::fc_md, llvm::Log2_32(GetIntAttr(convolution, annotations::FcBatch)));
    } else if (convolution.getMode() == ConvMode::Conv3D) {
      SetDepths(convolution);
    }
    return SetInput(loader, convolution, loader.getPaddingValue());
  }

  // Sets the depths of the input, of the filter and of the padding for a 3-D convolution.
  void SetDepths(ConvOp convolution) {
    const uint16_t padding = GetDepthPadding(convolution);
    Set(CBLD_CFG::conv3d_en, 1);
    Set(CBLD_CFG::conv3d_di, GetInputDepth(convolution));
    Set(CBLD_CFG::conv3d_df, GetFilterDepth(convolution));
    Set(CBLD_CFG::conv3d_d_pad_f, padding & 0xFF);
    Set(CBLD_CFG::conv3d_d_pad_b, padding >> 8);
  }

  // Lets the loader take the input of a convolution, or one part of a concatenated input, from the
  // share buffer. This isn't possible for fully connected layers and 3-D convolutions.
  LogicalResult SetSharedInput(CbldFuseOp loader) {
    readsSharedBuffer_ = true;
    ConvOp convolution = GetConvolution(loader);
    if (convolution.getMode() == ConvMode::Fc || convolution.getMode() == ConvMode::Conv3D) {
      return ReportNoEncoder(loader);
    }
    SetReadBanks(cfg_, loader);

    // If the input is a concatenation, the share buffer has one part of it, and memory has the
    // other one. Remember whether the part in the share buffer is the second one.
    if (loader->hasAttr(annotations::FuseConcatEn)) {
      Set(CBLD_CFG::fuse_concat_en, 1);
      auto both = dyn_cast_or_null<FusedCbActOp>(GetFirstUser(loader));
      isSecondPart_ = both && both.getSecond() == loader.getResult();
    }
    return SetInput(loader, convolution, loader.getPaddingValue());
  }

  // Sets the fields of the configuration that depend on the filter. `isComputed` tells whether it
  // isn't a constant, and `isHybrid` whether the input has half precision, and the filter 8 bits.
  void SetFilterFields(CbldWtOp loader, ConvOp convolution, bool isComputed, bool isHybrid) {
    const ConvMode mode = convolution.getMode();
    enum : uint32_t { kPacked = 1, kComputedPlain, kComputedOther };
    uint32_t source = kPacked;
    if (isComputed) source = mode == ConvMode::Conv ? kComputedPlain : kComputedOther;
    Set(CBLD_CFG::wt_src, source);
    Set(CBLD_CFG::wt_compress, HasSparseWeight(loader));
    Set(CBLD_CFG::wait_ste_cbld_wt, GetIntAttr(loader, annotations::ste_cbld_wt.wait));

    // Tell whether the filter and the input may be loaded early.
    const bool canLoadInputEarly =
        mode != ConvMode::Fc || convolution->hasAttr(annotations::DlfCbRing);
    Set(CBLD_CFG::wt_early_start_en, loader->hasAttr(annotations::WgtEarlyStart));
    Set(CBLD_CFG::find_max_en, isHybrid);
    Set(CBLD_CFG::act_early_start_en, !isHybrid && canLoadInputEarly);
  }

  // Adds the command that loads the filter of a convolution from memory. Fails if there is no
  // layout for this filter.
  LogicalResult AddFilter(CbldWtOp loader) {
    using quiren::qir::Dimensions;
    ConvOp convolution = GetConvolution(loader);
    const quiren::qir::Shape& filter = qir::GetValueShape(loader.getInput());
    const quiren::qir::Shape& input = convolution.getActShape().getShape();
    const bool isComputed = IsWeightNonConstant(loader);
    const bool isHybrid = quiren::zuna::V3_0::IsHybridFloatConv(input.type, filter.type);
    SetFilterFields(loader, convolution, isComputed, isHybrid);

    // Tell where the filter lies in memory, and how much of it is loaded at once.
    auto& command = group_.Add<CBLD_WT>();
    SetAddress(command, CBLD_WT::wt_baddr, loader.getInput());
    const WeightSize size = GetWeightSize(loader);
    if (size.linesPerPart == 0 && !isComputed)
      return loader->emitError("no layout holds this filter");
    command.Set(CBLD_WT::wt_bank_pitch, size.linesPerPart);
    command.Set(CBLD_WT::wt_psize, size.linesPerLoad);

    // Tell the layout and the extents of the filter, and its place in the convolution buffer.
    command.Set(CBLD_WT::conv_weight_mode, GetWeightModeCode(loader.getWeightMode()));
    command.Set(CBLD_WT::it_mode, GetInputMode(input.type, filter.type));
    command.Set(CBLD_WT::wt_c, filter[Dimensions::C]);
    const uint32_t outputs = filter[0];
    command.Set(CBLD_WT::wt_oc, outputs / GetFilterForm(loader).slices);
    command.Set(CBLD_WT::wt_f_size, filter[Dimensions::H] * filter[Dimensions::W]);
    SetFromAttrs(
        command, convolution,
        {{CBLD_WT::wt0_start, annotations::Wt0Start}, {CBLD_WT::wt1_start, annotations::Wt1Start}});
    return success();
  }

  // Adds the command that loads the edge of an earlier tile. The shuffler has written the last
  // `kept` rows or columns of that tile to memory. The command loads the last `size` of these,
  // e.g. 2 of 3 rows. `sizeField` is the command's field for `size`.
  template <typename Command, typename Shuffler>
  void AddStrip(Shuffler shuffler, typename Command::Field sizeField, uint16_t size,
                uint16_t kept) {
    const BufferPitch pitch = GetHistoryPitch(shuffler);
    const int64_t step = isa<HsflROp>(shuffler) ? pitch.pitchW : pitch.pitchH;
    auto& command = group_.Add<Command>();
    SetAddress(command, Command::baddr, pitch, step * (kept - size));
    command.Set(sizeField, size).Set(Command::pitch_w, pitch.pitchH);
    command.Set(Command::fifo_size, shuffler.getFifoSize());
    SetFromAttrs(command, shuffler, {{Command::init_offset, annotations::FifoInitOffset}});
    if (!historyPitch_) historyPitch_ = pitch.pitchW;
  }

  // Sets the fields that tell whether the input comes from memory, from the share buffer, or from
  // both. Call this after EncodeUser, which finds out where the input comes from.
  void SetSources() {
    // af_src is 0 if the whole input comes from memory, and 1 if all of it comes from the share
    // buffer. The input can also be a concatenation of two parts, of which only one comes from the
    // share buffer. Then af_src is 0 if this is the first part, and 1 if it is the second part.
    const bool isFromMemory = readsMemory_ && !readsSharedBuffer_;
    Set(CBLD_CFG::af_src, readsMemory_ && readsSharedBuffer_ ? isSecondPart_ : !isFromMemory);
    // If the whole input comes from memory, ae_src is always 1. Otherwise, it tells which edges of
    // earlier tiles are loaded: 0 for none, 1 for rows, 2 for columns, 3 for both.
    Set(CBLD_CFG::ae_src, isFromMemory ? 1 : 2 * keptColumns_ + keptRows_);
    if (isFromMemory) return;

    // The loader may have to wait until the shuffler engine has written the edges of earlier tiles
    // to memory.
    Set(CBLD_CFG::wait_hsfl_cbld,
        HasAnySignal(op_, {annotations::hsfl_r_cbld.wait, annotations::hsfl_b_cbld.wait}));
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
