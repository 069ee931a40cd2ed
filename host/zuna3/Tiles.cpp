#include "host/zuna3/Tiles.h"

#include <map>
#include <utility>

#include "host/zuna3/KeptTiles.h"

namespace quiren::host::zuna3 {
namespace {

// Returns an axis with a single tile.
TiledAxis MakeSingleTile(uint32_t extent) { return {extent, {{0, extent}}}; }

// Infers the tiles of all tensors in a batch, packet by packet. Its functions are similar to those
// of Core, but compute the tiles of tensors instead of their values.
class TileInference {
 public:
  // Returns the tensors that the engine reads and writes when it executes the packet. To be called
  // for each packet of the batch, in their order.
  Step InferStep(const Packet& packet);

 private:
  // A tensor in the share buffer, the memory on the chip through which engines pass on their
  // results.
  struct BufferedTensor {
    TiledTensorPtr tensor;
    // Set instead of `tensor` for the second tensor of an element-wise operation if SBLD loads it.
    // This is the packet for SBLD. It doesn't tell the tensor's extents, so GetSecondTensor finds
    // them out when the operation comes.
    const Packet* loader = nullptr;
  };
  // A tensor of which HSFL keeps a part in each tile, for a later operation.
  struct KeptTensor {
    TiledTensorPtr tensor;
    const Packet* shuffler = nullptr;  // the packet for HSFL, whose command HSFL_M tells the part
  };

  // Each of these functions handles the packets for one engine. They fill in the tensors of `step`.
  void Load(const Packet& packet, Step& step);            // SBLD
  void Convolve(const Packet& packet, Step& step);        // CONV
  void ApplyFunctions(const Packet& packet, Step& step);  // EWE
  void Pool(const Packet& packet, Step& step);            // POOL
  void Transpose(const Packet& packet, Step& step);       // TNPS
  void KeepForLater(const Packet& packet, Step& step);    // HSFL
  void Store(const Packet& packet, Step& step);           // STE

  // Returns the tiles into which CFG_FLOW cuts the channels of a tensor. Refuses them unless each
  // one begins at a multiple of `unit` channels.
  TiledAxis CutChannels(uint32_t channels, uint32_t unit) const;
  // Returns the input of a convolution. `packet` has the commands for CONV and CBLD. `buffered` is
  // the tensor in the share buffer that is the input, or some channels of it, or nullptr if the
  // whole input comes from memory.
  TiledTensor GetConvolutionInput(const Packet& packet, const TiledTensorPtr& buffered) const;
  // Returns the result of a convolution, but leaves its `channels` empty. `packet` has the commands
  // for CONV and CBLD.
  TiledTensor ConvolveTiles(const Packet& packet, const TiledTensor& input) const;
  // Returns the second tensor of an element-wise operation. `packet` is for EWE, `buffered` is what
  // the share buffer has for the second tensor, and `first` is the operation's first tensor.
  TiledTensorPtr GetSecondTensor(const Packet& packet, const BufferedTensor& buffered,
                                 const TiledTensor& first) const;

  // Read or write a tensor in the share buffer. It is identified by the first and the last bank
  // that it takes, whose numbers are in the packet's fields `first` and `last`. FindInBuffer also
  // returns tensors that only have a `loader`, while ReadBuffer refuses them.
  template <class Field>
  const BufferedTensor& FindInBuffer(const Packet& packet, Field first, Field last) const;
  template <class Field>
  TiledTensorPtr ReadBuffer(const Packet& packet, Field first, Field last) const;
  template <class Field>
  TiledTensorPtr WriteBuffer(const Packet& packet, Field first, Field last, TiledTensor tensor);

  // Adds the tiles of a step to `tileCount_`. Throws CommandError if there are very many: a faulty
  // command can cut a tensor into thousands of tiles, and a batch with many such tensors would fill
  // the memory.
  void CountTiles(const Step& step);

  FlowAxis GetRows() const { return {*flow_, FlowAxis::kRows}; }
  FlowAxis GetColumns() const { return {*flow_, FlowAxis::kColumns}; }

  const Packet* flow_ = nullptr;    // the packet for CFG, with the command CFG_FLOW
  const Packet* loader_ = nullptr;  // the latest packet for CBLD, until a packet for CONV uses it
  // Whether a packet for HSFL keeps the edges of tiles that `loader_` needs for the next tiles.
  bool hasKeptEdges_ = false;
  std::map<std::pair<int64_t, int64_t>, BufferedTensor> buffer_;  // by first and last bank
  TiledTensorPtr directResult_;  // what CONV hands to EWE without the share buffer
  // What HSFL keeps for later operations, by its address: HSFL_M::start_addr1.
  std::map<int64_t, KeptTensor> kept_;
  size_t tileCount_ = 0;  // of all tensors so far, counted along each axis
};

Step TileInference::InferStep(const Packet& packet) {
  Step step = {.packet = &packet};
  switch (packet.engine) {
    case Engine::CFG:
      flow_ = &packet;
      break;
    case Engine::CBLD:
      loader_ = &packet;
      hasKeptEdges_ = false;
      break;
    case Engine::SBLD:
      Load(packet, step);
      break;
    case Engine::CONV:
      Convolve(packet, step);
      break;
    case Engine::EWE:
      ApplyFunctions(packet, step);
      break;
    case Engine::POOL:
      Pool(packet, step);
      break;
    case Engine::TNPS:
      Transpose(packet, step);
      break;
    case Engine::HSFL:
      KeepForLater(packet, step);
      break;
    case Engine::STE:
      Store(packet, step);
      break;
    default:  // CFLD and CTRL handle no tiles
      break;
  }
  CountTiles(step);
  return step;
}

void TileInference::CountTiles(const Step& step) {
  constexpr size_t kMaxTiles = 1 << 22;
  for (const TiledTensorPtr& tensor : {step.input, step.second, step.result}) {
    if (!tensor) continue;
    for (const TiledAxis* axis : {&tensor->rows, &tensor->columns, &tensor->channels}) {
      tileCount_ += axis->tiles.size();
    }
  }
  if (tileCount_ > kMaxTiles) throw CommandError("the batch has too many tiles");
}

template <class Field>
const TileInference::BufferedTensor& TileInference::FindInBuffer(const Packet& packet, Field first,
                                                                 Field last) const {
  const auto found = buffer_.find({packet.Get(first), packet.Get(last)});
  if (found == buffer_.end()) Refuse(packet, first, "nothing was written to these banks");
  return found->second;
}

template <class Field>
TiledTensorPtr TileInference::ReadBuffer(const Packet& packet, Field first, Field last) const {
  const BufferedTensor& buffered = FindInBuffer(packet, first, last);
  if (!buffered.tensor) Refuse(packet, first, "nothing tells how large this tensor is");
  return buffered.tensor;
}

template <class Field>
TiledTensorPtr TileInference::WriteBuffer(const Packet& packet, Field first, Field last,
                                          TiledTensor tensor) {
  const auto shared = std::make_shared<const TiledTensor>(std::move(tensor));
  buffer_[{packet.Get(first), packet.Get(last)}] = {.tensor = shared};
  return shared;
}

// --- Loading ---

TiledAxis TileInference::CutChannels(uint32_t channels, uint32_t unit) const {
  const int64_t firstTile = flow_->Get(CFG_FLOW::first_tile_c);
  const int64_t nextTile = flow_->Get(CFG_FLOW::tile_c);
  TiledAxis axis = {channels, {{0, std::min<int64_t>(firstTile, channels)}}};
  while (axis.tiles.back().end < channels) {
    const int64_t begin = axis.tiles.back().end;
    if (firstTile == 0 || nextTile == 0) {
      Refuse(*flow_, CFG_FLOW::first_tile_c, fmt::format("there are {} channels", channels));
    }
    if (begin % unit != 0) {
      Refuse(*flow_, begin == firstTile ? CFG_FLOW::first_tile_c : CFG_FLOW::tile_c,
             fmt::format("a tile begins at channel {}, which is no multiple of {}", begin, unit));
    }
    axis.tiles.push_back({begin, std::min<int64_t>(begin + nextTile, channels)});
  }
  return axis;
}

void TileInference::Load(const Packet& packet, Step& step) {
  if (packet.Find(CommandId::SBLD_ACT1)) {
    TiledTensor tensor = {.type = GetType(*flow_, CFG_FLOW::data_type, CFG_FLOW::data_tc_en),
                          .batches = GetNumber(*flow_, CFG_FLOW::act_n)};
    // With SBLD_BL, the tensor is resized after loading, and CFG_FLOW has the tiles of the result.
    // No command tells which pixels of the loaded tensor each of them needs.
    if (packet.Find(CommandId::SBLD_BL)) {
      tensor.rows = MakeSingleTile(GetNumber(packet, SBLD_BL::input_act_h));
      tensor.columns = MakeSingleTile(GetNumber(packet, SBLD_BL::input_act_w));
    } else {
      tensor.rows = GetRows().CutFirstTensor();
      tensor.columns = GetColumns().CutFirstTensor();
    }
    // SBLD loads lines of 16 bytes, so each tile must begin with a new line.
    const uint32_t channelsOfLine = kUnitBytes / tensor.type.GetSize();
    tensor.channels = CutChannels(GetNumber(*flow_, CFG_FLOW::act_c), channelsOfLine);
    step.result = WriteBuffer(packet, SBLD_CFG::act1_wsbuf_startaddr, SBLD_CFG::act1_wsbuf_endaddr,
                              std::move(tensor));
  }

  // The second tensor of an element-wise operation comes from memory, or is what HSFL has kept.
  if (packet.Find(CommandId::SBLD_ACT2) || packet.Find(CommandId::SBLD_MH)) {
    buffer_[{packet.Get(SBLD_CFG::act2_wsbuf_startaddr),
             packet.Get(SBLD_CFG::act2_wsbuf_endaddr)}] = {.tensor = nullptr, .loader = &packet};
  }
}

// --- Convolutions ---

TiledTensor TileInference::GetConvolutionInput(const Packet& packet,
                                               const TiledTensorPtr& buffered) const {
  TiledTensor input;
  if (buffered) {
    input = *buffered;
  } else {
    // The tiles of CFG_FLOW include the padding, so it must have the same padding as CBLD_CFG.
    CheckAreSame(*flow_, CFG_FLOW::pad_top, packet, CBLD_CFG::pad_top);
    CheckAreSame(*flow_, CFG_FLOW::pad_bottom, packet, CBLD_CFG::pad_bottom);
    CheckAreSame(*flow_, CFG_FLOW::pad_left, packet, CBLD_CFG::pad_left);
    CheckAreSame(*flow_, CFG_FLOW::pad_right, packet, CBLD_CFG::pad_right);
    input.rows = GetRows().CutFirstTensor();
    input.columns = GetColumns().CutFirstTensor();
    // The input of a 3D convolution is a stack of images, which are the tensor's batches.
    const bool is3D = packet.Get(CBLD_CFG::conv3d_en) != 0;
    input.batches =
        is3D ? GetNumber(packet, CBLD_CFG::conv3d_di) : GetNumber(*flow_, CFG_FLOW::act_n);
  }
  input.type = GetInputType(packet);
  input.channels = MakeSingleTile(CountInputChannels(packet));
  return input;
}

TiledTensor TileInference::ConvolveTiles(const Packet& packet, const TiledTensor& input) const {
  // For a tile in the share buffer, windows can reach into the tiles above and on the left. HSFL
  // has kept the rows and columns at the edges of these tiles. The command CBLD_TH loads the rows,
  // and CBLD_LH the columns.
  const uint32_t keptRows = GetNumber(packet, CBLD_TH::size_h);
  const uint32_t keptColumns = GetNumber(packet, CBLD_LH::size_w);
  if (keptRows + keptColumns > 0 && !hasKeptEdges_) {
    Refuse(packet, CBLD_CFG::ae_src, "HSFL keeps no edges of tiles for this convolution");
  }
  const zuna::Windows windows = GetWindows(packet);
  const FlowAxis rows = GetRows(), columns = GetColumns();
  TiledTensor result = {
      .type = GetType(packet, CONV_CFG::rqu_data_out_type, CONV_CFG::rqu_out_tc_en),
      .batches = windows.layer.CountWindows(input.batches),
      .rows = rows.SlideWindows(input.rows, windows.y, keptRows),
      .columns = columns.SlideWindows(input.columns, windows.x, keptColumns),
      .interleaving = GetInterleaving(packet)};

  const auto [gridRows, gridColumns, _] = result.interleaving;
  if (packet.Get(CONV_CFG::dde_deconv_en)) {
    // A transposed convolution computes a block of gridRows x gridColumns pixels from each window.
    result.rows = rows.Enlarge(result.rows, gridRows);
    result.columns = columns.Enlarge(result.columns, gridColumns);
  } else if (packet.Get(CONV_CFG::dde_dilated_en)) {
    // A dilated convolution computes gridRows x gridColumns separate grids of pixels (see
    // Interleaving). Each tile must begin with a pixel of the first grid.
    rows.CheckBeginsAtMultiples(result.rows, gridRows);
    columns.CheckBeginsAtMultiples(result.columns, gridColumns);
  }
  return result;
}

void TileInference::Convolve(const Packet& packet, Step& step) {
  if (!loader_) throw CommandError("CBLD_CFG is missing");
  step.loader = std::exchange(loader_, nullptr);
  const Packet joined = Join(packet, *step.loader);
  CheckLoader(joined);

  if (joined.Get(CBLD_CFG::fuse_concat_en) || joined.Get(CBLD_CFG::af_src)) {
    step.buffered = ReadBuffer(joined, CBLD_CFG::rsbuf_startaddr, CBLD_CFG::rsbuf_endaddr);
  }
  step.input = std::make_shared<const TiledTensor>(GetConvolutionInput(joined, step.buffered));
  TiledTensor result = ConvolveTiles(joined, *step.input);

  // If the convolution loads the batch's first tensor, CFG_FLOW can cut its outputs, which are the
  // channels of the result. A packed filter has the weights for a group of outputs side by side, so
  // a tile can only begin with a new group.
  const uint32_t outputs = GetNumber(packet, CONV_CFG::dde_wt_k);
  constexpr uint32_t kOutputsOfGroup[] = {16, 32, 64, 16};  // by dde_conv_weight_mode
  const uint32_t outputsOfGroup = kOutputsOfGroup[packet.Get(CONV_CFG::dde_conv_weight_mode)];
  result.channels = step.buffered ? MakeSingleTile(outputs) : CutChannels(outputs, outputsOfGroup);

  if (packet.Get(CONV_CFG::rqu_direct2ewe)) {
    step.result = directResult_ = std::make_shared<const TiledTensor>(std::move(result));
  } else {
    step.result = WriteBuffer(packet, CONV_CFG::rqu_wsbuf_startaddr, CONV_CFG::rqu_wsbuf_endaddr,
                              std::move(result));
  }
}

// --- The engines that read the share buffer ---

TiledTensorPtr TileInference::GetSecondTensor(const Packet& packet, const BufferedTensor& buffered,
                                              const TiledTensor& first) const {
  const auto broadcast = static_cast<Broadcast>(packet.Get(EWE_CFG::broadcast_mode));

  // The tiles are already known, unless SBLD loads this tensor as a second one.
  if (buffered.tensor) {
    const bool hasSameTiles = buffered.tensor->rows.tiles == first.rows.tiles &&
                              buffered.tensor->columns.tiles == first.columns.tiles;
    if (broadcast == Broadcast::kNone && !hasSameTiles) {
      GetRows().Refuse("both tensors of an element-wise operation must have the same tiles");
    }
    return buffered.tensor;
  }

  // The command SBLD_MH loads what HSFL_M has kept at the same address.
  if (buffered.loader->Find(CommandId::SBLD_MH)) {
    const auto kept = kept_.find(buffered.loader->Get(SBLD_MH::start_addr1));
    if (kept == kept_.end()) {
      Refuse(*buffered.loader, SBLD_MH::start_addr1, "nothing was kept there");
    }
    CheckKeptParts(*kept->second.shuffler, *kept->second.tensor, first);
  }

  // SBLD loads a tensor with the extents and tiles of the first one, except for the dimensions
  // along which it is broadcast.
  TiledTensor second = first;
  if (broadcast == Broadcast::kPixel) second.rows = second.columns = MakeSingleTile(1);
  if (broadcast == Broadcast::kChannel) second.channels = MakeSingleTile(1);
  return std::make_shared<const TiledTensor>(std::move(second));
}

void TileInference::ApplyFunctions(const Packet& packet, Step& step) {
  step.input = packet.Get(EWE_CFG::rqu_acti_link)
                   ? std::exchange(directResult_, nullptr)
                   : ReadBuffer(packet, EWE_CFG::act1_rsbuf_startaddr, EWE_CFG::act1_rsbuf_endaddr);
  if (!step.input) Refuse(packet, EWE_CFG::rqu_acti_link, "no convolution hands its result on");

  if (HasOperation(packet) && HasSecondTensor(packet)) {
    const BufferedTensor& buffered =
        FindInBuffer(packet, EWE_CFG::act2_rsbuf_startaddr, EWE_CFG::act2_rsbuf_endaddr);
    step.loader = buffered.loader;
    step.second = GetSecondTensor(packet, buffered, *step.input);
  }

  TiledTensor result = *step.input;
  result.type = GetType(packet, EWE_CFG::data_out_type, EWE_CFG::out_tc_en);
  step.result =
      WriteBuffer(packet, EWE_CFG::wsbuf_startaddr, EWE_CFG::wsbuf_endaddr, std::move(result));
}

void TileInference::Pool(const Packet& packet, Step& step) {
  step.input = ReadBuffer(packet, POOL_CFG::rsbuf_startaddr, POOL_CFG::rsbuf_endaddr);
  TiledTensor result = *step.input;
  const FlowAxis rows = GetRows(), columns = GetColumns();
  const auto get = [&](auto field) { return GetNumber(packet, field); };
  switch (static_cast<PoolFunction>(packet.Get(POOL_CFG::func))) {
    case PoolFunction::kBilinear:
    case PoolFunction::kNearest:
    case PoolFunction::kNearestBefore:
      // A resize can be fused with the operation before it. Otherwise it comes first in the batch,
      // and CFG_FLOW has the tiles of its result.
      if (get(POOL_CFG::fuse_bl_en)) {
        result.rows = rows.Resize(result.rows, get(POOL_FUSE_BL::sfy_tile_31_0),
                                  get(POOL_FUSE_BL::output_layer_extend_h));
        result.columns = columns.Resize(result.columns, get(POOL_FUSE_BL::sfx_tile_31_0),
                                        get(POOL_FUSE_BL::output_layer_extend_w));
      } else {
        result.rows = rows.CutFirstTensor();
        result.columns = columns.CutFirstTensor();
      }
      break;
    default:
      if (get(POOL_CFG::global)) {
        // The result is computed from all tiles, which must have each pixel exactly once.
        rows.CheckCoverTensor(result.rows, /*canOverlap=*/false);
        columns.CheckCoverTensor(result.columns, /*canOverlap=*/false);
        result.rows = result.columns = MakeSingleTile(1);
      } else {
        result.rows = rows.SlideWindows(result.rows, {.before = get(POOL_CFG::pad_top),
                                                      .after = get(POOL_CFG::pad_bottom),
                                                      .step = get(POOL_CFG::stride_h),
                                                      .taps = get(POOL_CFG::size_h)});
        result.columns = columns.SlideWindows(result.columns, {.before = get(POOL_CFG::pad_left),
                                                               .after = get(POOL_CFG::pad_right),
                                                               .step = get(POOL_CFG::stride_w),
                                                               .taps = get(POOL_CFG::size_w)});
      }
  }
  step.result =
      WriteBuffer(packet, POOL_CFG::wsbuf_startaddr, POOL_CFG::wsbuf_endaddr, std::move(result));
}

void TileInference::Transpose(const Packet& packet, Step& step) {
  step.input = ReadBuffer(packet, TNPS_CFG::rsbuf_startaddr, TNPS_CFG::rsbuf_endaddr);
  TiledTensor result = *step.input;
  std::swap(result.columns, result.channels);
  result.interleaving = {};
  step.result =
      WriteBuffer(packet, TNPS_CFG::wsbuf_startaddr, TNPS_CFG::wsbuf_endaddr, std::move(result));
}

void TileInference::Store(const Packet& packet, Step& step) {
  step.input = ReadBuffer(packet, STE_CFG::rsbuf_startaddr, STE_CFG::rsbuf_endaddr);
  // If this isn't the batch's last store, further operations follow. They can need some rows of
  // this tensor in two tiles.
  const bool canOverlap = packet.Get(STE_CFG::flow_end) == 0;
  GetRows().CheckCoverTensor(step.input->rows, canOverlap);
  GetColumns().CheckCoverTensor(step.input->columns, canOverlap);
  // TNPS can have exchanged columns and channels, so the channels can also have tiles that don't
  // fit together.
  GetColumns().CheckCoverTensor(step.input->channels, canOverlap);
}

void TileInference::KeepForLater(const Packet& packet, Step& step) {
  step.input = ReadBuffer(packet, HSFL_CFG::rsbuf_startaddr, HSFL_CFG::rsbuf_endaddr);
  if (packet.Find(CommandId::HSFL_M)) {
    kept_[packet.Get(HSFL_M::start_addr1)] = {.tensor = step.input, .shuffler = &packet};
  }

  // HSFL_R and HSFL_B keep the edges of tiles for a convolution. Their packet comes between those
  // for CBLD and CONV, so `loader_` is the one that will load the edges.
  const bool keepsEdges = packet.Find(CommandId::HSFL_R) || packet.Find(CommandId::HSFL_B);
  if (keepsEdges && loader_) {
    CheckKeptEdges(*flow_, packet, *loader_, *step.input);
    hasKeptEdges_ = true;
  }
}

}  // namespace

std::vector<Step> InferTiles(std::span<const Packet> batch) {
  TileInference inference;
  std::vector<Step> steps;
  steps.reserve(batch.size());
  for (const Packet& packet : batch) steps.push_back(inference.InferStep(packet));
  return steps;
}

}  // namespace quiren::host::zuna3
