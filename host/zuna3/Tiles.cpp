#include "host/zuna3/Tiles.h"

#include <map>
#include <utility>

#include "host/zuna3/KeptTiles.h"

namespace quiren::host::zuna3 {
namespace {

// Returns an axis that isn't cut.
TiledAxis MakeSingleTile(uint32_t extent) { return {extent, {{0, extent}}}; }

// Follows the packets of a batch, in their order. Its functions are similar to those of Core, but
// handle tiles instead of numbers.
class Follower {
 public:
  Step Follow(const Packet& packet);

 private:
  // A tensor in the share buffer.
  struct BufferedTensor {
    TiledTensorPtr tensor;
    // Set instead of `tensor` if SBLD loads the second tensor of an element-wise operation. Only
    // the operation tells its extents.
    const Packet* loader = nullptr;
  };
  // A tensor of which HSFL_M keeps a part.
  struct KeptTensor {
    TiledTensorPtr tensor;
    const Packet* shuffler = nullptr;  // the packet for HSFL
  };

  // Each of these functions follows the packets of one engine, and completes the step.
  void Load(const Packet& packet, Step& step);            // SBLD
  void Convolve(const Packet& packet, Step& step);        // CONV
  void ApplyFunctions(const Packet& packet, Step& step);  // EWE
  void Pool(const Packet& packet, Step& step);            // POOL
  void Transpose(const Packet& packet, Step& step);       // TNPS
  void KeepOnChip(const Packet& packet, Step& step);      // HSFL
  void Store(const Packet& packet, Step& step);           // STE

  // Returns the tiles into which CFG_FLOW cuts the channels of a tensor. Refuses them unless each
  // one begins at a multiple of `unit`.
  TiledAxis CutChannels(uint32_t channels, uint32_t unit) const;
  // Returns the input of a convolution. `packet` has the commands for CONV and CBLD. `buffered` is
  // the part of the input that is in the share buffer, or nullptr.
  TiledTensor GetConvolutionInput(const Packet& packet, const TiledTensorPtr& buffered) const;
  // Returns the result of a convolution, but without its channels. `packet` has the commands for
  // CONV and CBLD.
  TiledTensor ConvolveTiles(const Packet& packet, const TiledTensor& input) const;
  // Returns the second tensor of an element-wise operation, whose first one is `first`.
  TiledTensorPtr GetSecondTensor(const Packet& packet, const BufferedTensor& buffered,
                                 const TiledTensor& first) const;

  // Read or write a tensor in the share buffer. It is identified by the first and the last bank
  // that it takes, whose numbers are in the packet's fields `first` and `last`.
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

  const Packet* flow_ = nullptr;    // the packet for CFG, which comes before those for engines
  const Packet* loader_ = nullptr;  // the latest packet for CBLD, until a packet for CONV uses it
  bool hasKeptEdges_ = false;       // whether HSFL keeps the edges of tiles that `loader_` loads
  std::map<std::pair<int64_t, int64_t>, BufferedTensor> buffer_;  // by first and last bank
  TiledTensorPtr directResult_;         // what CONV hands to EWE without the share buffer
  std::map<int64_t, KeptTensor> kept_;  // by HSFL_M::start_addr1
  size_t tileCount_ = 0;                // of all tensors so far, counted along each axis
};

Step Follower::Follow(const Packet& packet) {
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
      KeepOnChip(packet, step);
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

void Follower::CountTiles(const Step& step) {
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
const Follower::BufferedTensor& Follower::FindInBuffer(const Packet& packet, Field first,
                                                       Field last) const {
  const auto found = buffer_.find({packet.Get(first), packet.Get(last)});
  if (found == buffer_.end()) Refuse(packet, first, "nothing was written to these banks");
  return found->second;
}

template <class Field>
TiledTensorPtr Follower::ReadBuffer(const Packet& packet, Field first, Field last) const {
  const BufferedTensor& buffered = FindInBuffer(packet, first, last);
  if (!buffered.tensor) Refuse(packet, first, "nothing tells how large this tensor is");
  return buffered.tensor;
}

template <class Field>
TiledTensorPtr Follower::WriteBuffer(const Packet& packet, Field first, Field last,
                                     TiledTensor tensor) {
  const auto shared = std::make_shared<const TiledTensor>(std::move(tensor));
  buffer_[{packet.Get(first), packet.Get(last)}] = {.tensor = shared};
  return shared;
}

// --- Loading ---

TiledAxis Follower::CutChannels(uint32_t channels, uint32_t unit) const {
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

void Follower::Load(const Packet& packet, Step& step) {
  if (packet.Find(CommandId::SBLD_ACT1)) {
    TiledTensor tensor = {.type = GetType(*flow_, CFG_FLOW::data_type, CFG_FLOW::data_tc_en),
                          .batches = GetNumber(*flow_, CFG_FLOW::act_n)};
    // If the tensor is resized after loading, CFG_FLOW has the tiles of the result. The engine
    // finds out by itself which pixels of the tensor they need.
    if (packet.Find(CommandId::SBLD_BL)) {
      tensor.rows = MakeSingleTile(GetNumber(packet, SBLD_BL::input_act_h));
      tensor.columns = MakeSingleTile(GetNumber(packet, SBLD_BL::input_act_w));
    } else {
      tensor.rows = GetRows().CutFirstTensor();
      tensor.columns = GetColumns().CutFirstTensor();
    }
    // SBLD loads lines of 16 bytes.
    tensor.channels =
        CutChannels(GetNumber(*flow_, CFG_FLOW::act_c), kUnitBytes / tensor.type.GetSize());
    step.result = WriteBuffer(packet, SBLD_CFG::act1_wsbuf_startaddr, SBLD_CFG::act1_wsbuf_endaddr,
                              std::move(tensor));
  }

  if (packet.Find(CommandId::SBLD_ACT2) || packet.Find(CommandId::SBLD_MH)) {
    buffer_[{packet.Get(SBLD_CFG::act2_wsbuf_startaddr),
             packet.Get(SBLD_CFG::act2_wsbuf_endaddr)}] = {.tensor = nullptr, .loader = &packet};
  }
}

// --- Convolutions ---

TiledTensor Follower::GetConvolutionInput(const Packet& packet,
                                          const TiledTensorPtr& buffered) const {
  TiledTensor input;
  if (buffered) {
    input = *buffered;
  } else {
    // The first tile includes the padding, so both commands must agree about it.
    CheckAreSame(*flow_, CFG_FLOW::pad_top, packet, CBLD_CFG::pad_top);
    CheckAreSame(*flow_, CFG_FLOW::pad_bottom, packet, CBLD_CFG::pad_bottom);
    CheckAreSame(*flow_, CFG_FLOW::pad_left, packet, CBLD_CFG::pad_left);
    CheckAreSame(*flow_, CFG_FLOW::pad_right, packet, CBLD_CFG::pad_right);
    input.rows = GetRows().CutFirstTensor();
    input.columns = GetColumns().CutFirstTensor();
    // The layers of a 3D convolution are the batches of its input.
    const bool is3D = packet.Get(CBLD_CFG::conv3d_en) != 0;
    input.batches =
        is3D ? GetNumber(packet, CBLD_CFG::conv3d_di) : GetNumber(*flow_, CFG_FLOW::act_n);
  }
  input.type = GetInputType(packet);
  input.channels = MakeSingleTile(CountInputChannels(packet));
  return input;
}

TiledTensor Follower::ConvolveTiles(const Packet& packet, const TiledTensor& input) const {
  // A tile in the share buffer can lack rows and columns that the windows need. HSFL has kept them
  // from the tiles above and on the left, and CBLD loads them.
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
    // A transposed convolution computes a block of pixels from each window.
    result.rows = rows.Enlarge(result.rows, gridRows);
    result.columns = columns.Enlarge(result.columns, gridColumns);
  } else if (packet.Get(CONV_CFG::dde_dilated_en)) {
    // A dilated convolution computes separate grids of pixels (see Interleaving). Each tile begins
    // with a pixel of the first grid.
    rows.CheckBeginsAtMultiples(result.rows, gridRows);
    columns.CheckBeginsAtMultiples(result.columns, gridColumns);
  }
  return result;
}

void Follower::Convolve(const Packet& packet, Step& step) {
  if (!loader_) throw CommandError("CBLD_CFG is missing");
  step.loader = std::exchange(loader_, nullptr);
  const Packet joined = Join(packet, *step.loader);
  CheckLoader(joined);

  if (joined.Get(CBLD_CFG::fuse_concat_en) || joined.Get(CBLD_CFG::af_src)) {
    step.buffered = ReadBuffer(joined, CBLD_CFG::rsbuf_startaddr, CBLD_CFG::rsbuf_endaddr);
  }
  step.input = std::make_shared<const TiledTensor>(GetConvolutionInput(joined, step.buffered));
  TiledTensor result = ConvolveTiles(joined, *step.input);

  // CFG_FLOW can cut the outputs of a convolution that loads the batch's first tensor. A packed
  // filter has the weights of several neighbouring outputs side by side, and a tile has all of
  // them.
  const uint32_t outputs = GetNumber(packet, CONV_CFG::dde_wt_k);
  constexpr uint32_t kNeighbours[] = {16, 32, 64, 16};  // by dde_conv_weight_mode
  const uint32_t neighbours = kNeighbours[packet.Get(CONV_CFG::dde_conv_weight_mode)];
  result.channels = step.buffered ? MakeSingleTile(outputs) : CutChannels(outputs, neighbours);

  if (packet.Get(CONV_CFG::rqu_direct2ewe)) {
    step.result = directResult_ = std::make_shared<const TiledTensor>(std::move(result));
  } else {
    step.result = WriteBuffer(packet, CONV_CFG::rqu_wsbuf_startaddr, CONV_CFG::rqu_wsbuf_endaddr,
                              std::move(result));
  }
}

// --- The engines that read the share buffer ---

TiledTensorPtr Follower::GetSecondTensor(const Packet& packet, const BufferedTensor& buffered,
                                         const TiledTensor& first) const {
  const auto broadcast = static_cast<Broadcast>(packet.Get(EWE_CFG::broadcast_mode));
  if (buffered.tensor) {
    const bool hasSameTiles = buffered.tensor->rows.tiles == first.rows.tiles &&
                              buffered.tensor->columns.tiles == first.columns.tiles;
    if (broadcast == Broadcast::kNone && !hasSameTiles) {
      GetRows().Refuse("both tensors of an element-wise operation must have the same tiles");
    }
    return buffered.tensor;
  }

  // The command SBLD_MH loads what HSFL_M has kept.
  if (buffered.loader->Find(CommandId::SBLD_MH)) {
    const auto kept = kept_.find(buffered.loader->Get(SBLD_MH::start_addr1));
    if (kept == kept_.end()) {
      Refuse(*buffered.loader, SBLD_MH::start_addr1, "nothing was kept there");
    }
    CheckKeptParts(*kept->second.shuffler, *kept->second.tensor, first);
  }

  // SBLD loads the same tiles as those of the first tensor, except for what is broadcast.
  TiledTensor second = first;
  if (broadcast == Broadcast::kPixel) second.rows = second.columns = MakeSingleTile(1);
  if (broadcast == Broadcast::kChannel) second.channels = MakeSingleTile(1);
  return std::make_shared<const TiledTensor>(std::move(second));
}

void Follower::ApplyFunctions(const Packet& packet, Step& step) {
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

void Follower::Pool(const Packet& packet, Step& step) {
  step.input = ReadBuffer(packet, POOL_CFG::rsbuf_startaddr, POOL_CFG::rsbuf_endaddr);
  TiledTensor result = *step.input;
  const FlowAxis rows = GetRows(), columns = GetColumns();
  const auto get = [&](auto field) { return GetNumber(packet, field); };
  switch (static_cast<PoolFunction>(packet.Get(POOL_CFG::func))) {
    case PoolFunction::kBilinear:
    case PoolFunction::kNearest:
    case PoolFunction::kNearestBefore:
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
        // Each pixel counts once.
        rows.CheckAreWhole(result.rows, /*canOverlap=*/false);
        columns.CheckAreWhole(result.columns, /*canOverlap=*/false);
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

void Follower::Transpose(const Packet& packet, Step& step) {
  step.input = ReadBuffer(packet, TNPS_CFG::rsbuf_startaddr, TNPS_CFG::rsbuf_endaddr);
  TiledTensor result = *step.input;
  std::swap(result.columns, result.channels);
  result.interleaving = {};
  step.result =
      WriteBuffer(packet, TNPS_CFG::wsbuf_startaddr, TNPS_CFG::wsbuf_endaddr, std::move(result));
}

void Follower::Store(const Packet& packet, Step& step) {
  step.input = ReadBuffer(packet, STE_CFG::rsbuf_startaddr, STE_CFG::rsbuf_endaddr);
  // If further operations follow on a store, they can need some rows twice.
  const bool canOverlap = packet.Get(STE_CFG::flow_end) == 0;
  GetRows().CheckAreWhole(step.input->rows, canOverlap);
  GetColumns().CheckAreWhole(step.input->columns, canOverlap);
  GetColumns().CheckAreWhole(step.input->channels, canOverlap);  // TNPS can have exchanged them
}

void Follower::KeepOnChip(const Packet& packet, Step& step) {
  step.input = ReadBuffer(packet, HSFL_CFG::rsbuf_startaddr, HSFL_CFG::rsbuf_endaddr);
  if (packet.Find(CommandId::HSFL_M)) {
    kept_[packet.Get(HSFL_M::start_addr1)] = {.tensor = step.input, .shuffler = &packet};
  }

  // The packet for HSFL that keeps edges comes between those for CBLD and CONV, which read them.
  const bool keepsEdges = packet.Find(CommandId::HSFL_R) || packet.Find(CommandId::HSFL_B);
  if (keepsEdges && loader_) {
    CheckKeptEdges(*flow_, packet, *loader_, *step.input);
    hasKeptEdges_ = true;
  }
}

}  // namespace

std::vector<Step> FollowTiles(std::span<const Packet> batch) {
  Follower follower;
  std::vector<Step> steps;
  steps.reserve(batch.size());
  for (const Packet& packet : batch) steps.push_back(follower.Follow(packet));
  return steps;
}

}  // namespace quiren::host::zuna3
