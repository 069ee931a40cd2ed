#include "host/zuna3/Tiles.h"

#include <map>
#include <utility>

namespace quiren::host::zuna3 {
namespace {

// Returns an axis that isn't cut.
TiledAxis MakeSingleTile(uint32_t extent) { return {extent, {{0, extent}}}; }

// Returns the extent of the largest tile.
int64_t GetLargestTile(const TiledAxis& axis) {
  int64_t largest = 0;
  for (const Range& tile : axis.tiles) largest = std::max(largest, tile.end - tile.begin);
  return largest;
}

// Throws CommandError unless the two fields, of packets that work together, have the same value.
template <class Field, class OtherField>
void CheckAreSame(const Packet& packet, Field field, const Packet& other, OtherField otherField) {
  if (packet.Get(field) == other.Get(otherField)) return;
  Refuse(packet, field,
         fmt::format("{} {} is {:#x}", InfoOf(CommandOf(otherField)).name, InfoOf(otherField).name,
                     other.Get(otherField)));
}

// Follows the packets of a batch. The comments call the packet that is followed `packet`.
class Follower {
 public:
  Step Follow(const Packet& packet);

 private:
  // A tensor in the share buffer. If SBLD loads it as a second tensor, `tensor` is nullptr, because
  // only the operation that reads the tensor tells its extents.
  struct BufferedTensor {
    TiledTensorPtr tensor;
    const Packet* loader = nullptr;  // the packet for SBLD
  };
  // A tensor that HSFL_M keeps.
  struct KeptTensor {
    TiledTensorPtr tensor;
    const Packet* packet = nullptr;
  };

  // Each of these functions follows the packets of one engine, and completes the step.
  void Load(const Packet& packet, Step& step);            // SBLD
  void Convolve(const Packet& packet, Step& step);        // CONV
  void ApplyFunctions(const Packet& packet, Step& step);  // EWE
  void Pool(const Packet& packet, Step& step);            // POOL
  void Transpose(const Packet& packet, Step& step);       // TNPS
  void KeepOnChip(const Packet& packet, Step& step);      // HSFL
  void Store(const Packet& packet, Step& step);           // STE

  // Returns the tiles of the channels if the packet for CFG cuts them. Each tile begins at a
  // multiple of `unit`.
  TiledAxis CutChannels(uint32_t channels, uint32_t unit) const;
  // Returns the input of a convolution, with its tiles as CBLD loads them. `packet` also has the
  // commands of CBLD.
  TiledTensor GetConvolutionInput(const Packet& packet, Step& step) const;

  // Checks that the part of each tile that HSFL_M has kept is the same one as the tile of `reader`,
  // which SBLD_MH loads it for.
  void CheckKeptTensor(const Packet& loader, const TiledTensor& reader) const;
  // Checks that CBLD, whose packet is `loader`, loads the edges of tiles that `packet` keeps.
  void CheckKeptEdges(const Packet& packet, const Packet& loader, const TiledTensor& tensor) const;

  // Read or write a tensor in the share buffer, as in Core.
  template <class Field>
  const BufferedTensor& FindInBuffer(const Packet& packet, Field first, Field last) const;
  template <class Field>
  TiledTensorPtr ReadBuffer(const Packet& packet, Field first, Field last) const;
  template <class Field>
  TiledTensorPtr WriteBuffer(const Packet& packet, Field first, Field last, TiledTensor tensor);

  FlowAxis GetRows() const { return {*flow_, FlowAxis::kRows}; }
  FlowAxis GetColumns() const { return {*flow_, FlowAxis::kColumns}; }

  const Packet* flow_ = nullptr;    // the packet for CFG
  const Packet* loader_ = nullptr;  // the latest packet for CBLD, until a packet for CONV uses it
  bool keepsEdges_ = false;         // whether HSFL keeps the edges that `loader_` loads
  std::map<std::pair<int64_t, int64_t>, BufferedTensor> buffer_;  // by first and last bank
  TiledTensorPtr directResult_;         // what CONV hands to EWE without the share buffer
  std::map<int64_t, KeptTensor> kept_;  // by HSFL_M::start_addr1
};

Step Follower::Follow(const Packet& packet) {
  Step step = {.packet = &packet};
  switch (packet.engine) {
    case Engine::CFG:
      flow_ = &packet;
      break;
    case Engine::CBLD:
      loader_ = &packet;
      keepsEdges_ = false;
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
  return step;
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
    if (nextTile == 0) {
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

TiledTensor Follower::GetConvolutionInput(const Packet& packet, Step& step) const {
  TiledTensor input;
  if (packet.Get(CBLD_CFG::fuse_concat_en) || packet.Get(CBLD_CFG::af_src)) {
    step.buffered = ReadBuffer(packet, CBLD_CFG::rsbuf_startaddr, CBLD_CFG::rsbuf_endaddr);
    input = *step.buffered;
  } else {
    // CFG_FLOW and CBLD_CFG must agree about the padding: the first tile includes it.
    CheckAreSame(*flow_, CFG_FLOW::pad_top, packet, CBLD_CFG::pad_top);
    CheckAreSame(*flow_, CFG_FLOW::pad_bottom, packet, CBLD_CFG::pad_bottom);
    CheckAreSame(*flow_, CFG_FLOW::pad_left, packet, CBLD_CFG::pad_left);
    CheckAreSame(*flow_, CFG_FLOW::pad_right, packet, CBLD_CFG::pad_right);
    input.rows = GetRows().CutFirstTensor();
    input.columns = GetColumns().CutFirstTensor();
    // The layers of a 3D convolution are the batches of its input.
    input.batches = packet.Get(CBLD_CFG::conv3d_en) ? GetNumber(packet, CBLD_CFG::conv3d_di)
                                                    : GetNumber(*flow_, CFG_FLOW::act_n);
  }
  input.type = GetInputType(packet);
  input.channels = MakeSingleTile(CountInputChannels(packet));
  return input;
}

void Follower::Convolve(const Packet& packet, Step& step) {
  if (!loader_) throw CommandError("CBLD_CFG is missing");
  step.loader = std::exchange(loader_, nullptr);
  const Packet joined = Join(packet, *step.loader);
  CheckAreSame(joined, CBLD_CFG::tile_ic, joined, CONV_CFG::dde_tile_ic);

  TiledTensor tensor = GetConvolutionInput(joined, step);
  step.input = std::make_shared<const TiledTensor>(tensor);

  // The tiles in the share buffer can lack rows and columns that the windows need. HSFL keeps them
  // from the tiles above and on the left, and CBLD loads them.
  const uint32_t keptRows = GetNumber(joined, CBLD_TH::size_h);
  const uint32_t keptColumns = GetNumber(joined, CBLD_LH::size_w);
  if (keptRows + keptColumns > 0 && !keepsEdges_) {
    Refuse(joined, CBLD_CFG::ae_src, "nothing keeps the edges of tiles that are loaded");
  }
  const zuna::Windows windows = GetWindows(joined);
  const FlowAxis rows = GetRows(), columns = GetColumns();
  tensor.rows = rows.SlideWindows(tensor.rows, windows.y, keptRows);
  tensor.columns = columns.SlideWindows(tensor.columns, windows.x, keptColumns);

  const Interleaving interleaving = GetInterleaving(packet);
  if (packet.Get(CONV_CFG::dde_deconv_en)) {
    // Each window gives a block of pixels.
    tensor.rows = rows.Enlarge(tensor.rows, interleaving.rows);
    tensor.columns = columns.Enlarge(tensor.columns, interleaving.columns);
  } else if (packet.Get(CONV_CFG::dde_dilated_en)) {
    // A dilated convolution computes separate grids of pixels. Each tile begins with the first one.
    rows.CheckBeginsAtMultiples(tensor.rows, interleaving.rows);
    columns.CheckBeginsAtMultiples(tensor.columns, interleaving.columns);
  }

  // CFG_FLOW can cut the outputs of a convolution that comes first. Packed filters have the weights
  // of some neighbouring outputs side by side, so a tile has all of these.
  const uint32_t outputs = GetNumber(packet, CONV_CFG::dde_wt_k);
  constexpr uint32_t kNeighbours[] = {16, 32, 64, 16};  // by dde_conv_weight_mode
  tensor.channels =
      step.buffered ? MakeSingleTile(outputs)
                    : CutChannels(outputs, kNeighbours[packet.Get(CONV_CFG::dde_conv_weight_mode)]);
  tensor.type = GetType(packet, CONV_CFG::rqu_data_out_type, CONV_CFG::rqu_out_tc_en);
  tensor.interleaving = interleaving;

  if (packet.Get(CONV_CFG::rqu_direct2ewe)) {
    step.result = directResult_ = std::make_shared<const TiledTensor>(std::move(tensor));
  } else {
    step.result = WriteBuffer(packet, CONV_CFG::rqu_wsbuf_startaddr, CONV_CFG::rqu_wsbuf_endaddr,
                              std::move(tensor));
  }
}

// --- The engines that read the share buffer ---

void Follower::ApplyFunctions(const Packet& packet, Step& step) {
  step.input = packet.Get(EWE_CFG::rqu_acti_link)
                   ? std::exchange(directResult_, nullptr)
                   : ReadBuffer(packet, EWE_CFG::act1_rsbuf_startaddr, EWE_CFG::act1_rsbuf_endaddr);
  if (!step.input) Refuse(packet, EWE_CFG::rqu_acti_link, "no convolution hands its result on");

  if (HasOperation(packet) && HasSecondTensor(packet)) {
    const BufferedTensor& second =
        FindInBuffer(packet, EWE_CFG::act2_rsbuf_startaddr, EWE_CFG::act2_rsbuf_endaddr);
    step.loader = second.loader;
    step.second = second.tensor;
    if (second.loader) {
      // The second tensor is loaded in the tiles of the first one, except for what is broadcast.
      TiledTensor loaded = *step.input;
      const auto broadcast = static_cast<Broadcast>(packet.Get(EWE_CFG::broadcast_mode));
      if (broadcast == Broadcast::kPixel) loaded.rows = loaded.columns = MakeSingleTile(1);
      if (broadcast == Broadcast::kChannel) loaded.channels = MakeSingleTile(1);
      step.second = std::make_shared<const TiledTensor>(std::move(loaded));
      if (second.loader->Find(CommandId::SBLD_MH)) CheckKeptTensor(*second.loader, *step.input);
    }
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

// --- What is kept on the chip ---

void Follower::KeepOnChip(const Packet& packet, Step& step) {
  step.input = ReadBuffer(packet, HSFL_CFG::rsbuf_startaddr, HSFL_CFG::rsbuf_endaddr);
  if (packet.Find(CommandId::HSFL_M)) {
    kept_[packet.Get(HSFL_M::start_addr1)] = {.tensor = step.input, .packet = &packet};
  }
  const bool keepsEdges = packet.Find(CommandId::HSFL_R) || packet.Find(CommandId::HSFL_B);
  if (keepsEdges && loader_) {
    CheckKeptEdges(packet, *loader_, *step.input);
    keepsEdges_ = true;
  }
}

void Follower::CheckKeptTensor(const Packet& loader, const TiledTensor& reader) const {
  const auto found = kept_.find(loader.Get(SBLD_MH::start_addr1));
  if (found == kept_.end()) Refuse(loader, SBLD_MH::start_addr1, "nothing was kept there");
  const auto& [tensor, packet] = found->second;

  // `firstBegin` and `firstEnd` tell which part of the first tile is kept, `begin` and `end` which
  // one of all others. The parts together are the reader's tensor.
  const auto check = [&packet = *packet](const TiledAxis& kept, const TiledAxis& read,
                                         HSFL_M::Field firstBegin, HSFL_M::Field firstEnd,
                                         HSFL_M::Field begin, HSFL_M::Field end) {
    if (kept.tiles.size() != read.tiles.size()) {
      Refuse(
          packet, begin,
          fmt::format("{} tiles are kept, but {} are read", kept.tiles.size(), read.tiles.size()));
    }
    const int64_t skipped = packet.Get(firstBegin);
    for (size_t i = 0; i < kept.tiles.size(); ++i) {
      const HSFL_M::Field beginField = i == 0 ? firstBegin : begin;
      const HSFL_M::Field endField = i == 0 ? firstEnd : end;
      const int64_t origin = kept.tiles[i].begin - skipped;
      const Range& wanted = read.tiles[i];
      if (origin + packet.Get(beginField) != wanted.begin) {
        Refuse(packet, beginField, fmt::format("tile {} is read from {} on", i, wanted.begin));
      }
      if (origin + packet.Get(endField) < wanted.end) {
        Refuse(packet, endField, fmt::format("tile {} is read up to {}", i, wanted.end - 1));
      }
    }
  };
  check(tensor->rows, reader.rows, HSFL_M::first_tile_start_h, HSFL_M::first_tile_end_h,
        HSFL_M::start_h, HSFL_M::end_h);
  check(tensor->columns, reader.columns, HSFL_M::first_tile_start_w, HSFL_M::first_tile_end_w,
        HSFL_M::start_w, HSFL_M::end_w);
}

void Follower::CheckKeptEdges(const Packet& packet, const Packet& loader,
                              const TiledTensor& tensor) const {
  CheckAreSame(loader, CBLD_CFG::rsbuf_startaddr, packet, HSFL_CFG::rsbuf_startaddr);
  CheckAreSame(loader, CBLD_CFG::rsbuf_endaddr, packet, HSFL_CFG::rsbuf_endaddr);
  CheckAreSame(loader, CBLD_LH::baddr, packet, HSFL_R::start_addr);
  CheckAreSame(loader, CBLD_LH::size_w, packet, HSFL_R::size_w);
  CheckAreSame(loader, CBLD_LH::fifo_size, packet, HSFL_R::fifo_size);
  CheckAreSame(loader, CBLD_LH::pitch_w, packet, HSFL_R::pitch_w);
  CheckAreSame(loader, CBLD_TH::baddr, packet, HSFL_B::start_addr);
  CheckAreSame(loader, CBLD_TH::size_h, packet, HSFL_B::size_h);
  CheckAreSame(loader, CBLD_TH::fifo_size, packet, HSFL_B::fifo_size);
  CheckAreSame(loader, CBLD_TH::pitch_w, packet, HSFL_B::pitch_w);

  // The edges are kept in rings. If the next tile needs an edge, the ring must have room for this
  // edge and the next one. The other ring must have room for the edges of a whole row or column of
  // tiles: the tiles behind them come only afterwards.
  const int64_t keptColumns = packet.Get(HSFL_R::size_w), keptRows = packet.Get(HSFL_B::size_h);
  const int64_t walkerMode = flow_->Get(CFG_FLOW::tile_walker_mode);
  const bool walksAlongRows = walkerMode == 0 || walkerMode == 2;
  const int64_t neededColumns = walksAlongRows ? 2 * keptColumns : tensor.rows.extent + keptRows;
  const int64_t neededRows = walksAlongRows ? tensor.columns.extent + keptColumns : 2 * keptRows;
  if (keptColumns > 0 && packet.Get(HSFL_R::fifo_size) < neededColumns) {
    Refuse(packet, HSFL_R::fifo_size, fmt::format("the ring needs {}", neededColumns));
  }
  if (keptRows > 0 && packet.Get(HSFL_B::fifo_size) < neededRows) {
    Refuse(packet, HSFL_B::fifo_size, fmt::format("the ring needs {}", neededRows));
  }

  // The rows of the rings mustn't overlap.
  const int64_t widthOfColumns = walksAlongRows ? packet.Get(HSFL_R::fifo_size) : keptColumns;
  const int64_t widthOfRows =
      walksAlongRows ? packet.Get(HSFL_B::fifo_size) : GetLargestTile(tensor.columns) + keptColumns;
  const int64_t columnPitch = packet.Get(HSFL_CFG::pitch_c);
  if (keptColumns > 0 && packet.Get(HSFL_R::pitch_w) < widthOfColumns * columnPitch) {
    Refuse(packet, HSFL_R::pitch_w, fmt::format("a row has {} columns", widthOfColumns));
  }
  if (keptRows > 0 && packet.Get(HSFL_B::pitch_w) < widthOfRows * columnPitch) {
    Refuse(packet, HSFL_B::pitch_w, fmt::format("a row has {} columns", widthOfRows));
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
