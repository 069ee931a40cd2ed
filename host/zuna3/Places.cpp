#include "host/zuna3/Places.h"

#include "host/zuna3/PackedFilter.h"
#include "host/zuna3/Stages.h"

namespace quiren::host::zuna3 {
namespace {

constexpr int64_t DivideUp(int64_t a, int64_t b) { return (a + b - 1) / b; }

// Returns the length of the longest tile of an axis. `kept` is how many rows or columns of the tile
// before are added to each tile but the first one.
int64_t GetLongestTile(const TiledAxis& axis, int64_t kept = 0) {
  int64_t longest = 0;
  for (const Range& tile : axis.tiles) {
    const int64_t added = &tile == &axis.tiles.front() ? 0 : kept;
    longest = std::max(longest, tile.end - tile.begin + added);
  }
  return longest;
}

// --- The convolution buffer ---

// The convolution buffer holds tiles of the inputs and filters of all convolutions in a batch. It
// has 2048 rows of 256 bytes.
constexpr int64_t kConvolutionRows = 2048;

// Some rows of the convolution buffer.
struct Rows {
  const Packet* loader;  // the packet for CBLD that fills them
  AnyField field;        // its field that holds the first row
  int64_t count;
  bool holdFilter;  // or an input

  int64_t GetFirst() const { return loader->Get(field); }
  int64_t GetEnd() const { return GetFirst() + count; }
};

// Checks that CBLD and CONV agree about places and sizes.
void CheckLoaderAgrees(const Packet& packet) {
  constexpr std::pair<AnyField, AnyField> kSameFields[] = {
      {CBLD_CFG::act0_start, CONV_CFG::dde_cb_act0_start},
      {CBLD_CFG::act1_start, CONV_CFG::dde_cb_act1_start},
      {CBLD_WT::wt0_start, CONV_CFG::dde_cb_wt0_start},
      {CBLD_WT::wt1_start, CONV_CFG::dde_cb_wt1_start}};
  for (const auto& [loaded, used] : kSameFields) {
    if (packet.Get(loaded) != packet.Get(used)) {
      Refuse(packet, used, fmt::format("{} has {:#x}", InfoOf(loaded).name, packet.Get(loaded)));
    }
  }
}

// Returns how many rows a tile of the convolution's input takes.
int64_t CountInputRows(const Packet& packet, const TiledTensor& input) {
  const int64_t elementSize = input.type.GetSize();
  // The channels lie in groups of 4 bytes, or of 16 bytes for fully connected layers.
  const int64_t tileChannels = packet.Get(CBLD_CFG::tile_ic);
  if (packet.Get(CBLD_CFG::fc_en)) {
    const int64_t batches = 1 << packet.Get(CBLD_CFG::fc_md);
    return DivideUp(DivideUp(tileChannels * elementSize, 16) * batches, 16);
  }
  const int64_t groups = DivideUp(tileChannels * elementSize, 4);

  // A row has a group of channels for 8 x 8 pixels, of which each is a stride apart from the next.
  const auto getStride = [&](auto field) {
    if (packet.Get(CONV_CFG::dde_dilated_en)) return int64_t{1};
    return packet.Get(field) == 0 ? int64_t{16} : packet.Get(field);
  };
  const int64_t strideX = getStride(CBLD_CFG::stride_x), strideY = getStride(CBLD_CFG::stride_y);
  const int64_t columns = GetLongestTile(input.columns, packet.Get(CBLD_LH::size_w));
  const int64_t rows = GetLongestTile(input.rows, packet.Get(CBLD_TH::size_h));
  const int64_t blocks = DivideUp(columns, 8 * strideX) * DivideUp(rows, 8 * strideY);

  // 3D convolutions hold a layer more than their filter has, so that the next one can be loaded.
  const int64_t images = packet.Get(CBLD_CFG::conv3d_en) ? packet.Get(CBLD_CFG::conv3d_df) + 1
                         : packet.Get(CBLD_CFG::fuse_concat_en) ? 2
                                                                : 1;
  return zuna::LimitSize(double{1} * blocks * strideX * strideY * groups * images);
}

// Returns how many rows a tile of the convolution's filter takes.
int64_t CountFilterRows(const Packet& packet, const TiledTensor& result) {
  // It isn't known how the chip lays out filters that the network has computed. Those of fully
  // connected layers never lie there as a whole. Each of them takes at least one row.
  constexpr int64_t kPackedFilter = 1;
  if (packet.Get(CBLD_CFG::wt_src) != kPackedFilter || packet.Get(CBLD_CFG::fc_en)) return 1;
  // A compressed filter consists of tiles. Other filters have as many rows as in memory.
  if (packet.Get(CBLD_CFG::wt_compress)) return packet.Get(CBLD_WT::wt_psize);

  // The weights of a group of outputs lie side by side. A tile has those of some groups.
  constexpr int64_t kOutputsOfGroup[] = {16, 32, 64, 16};  // by dde_conv_weight_mode
  const int64_t mode = packet.Get(CONV_CFG::dde_conv_weight_mode);
  const bool hasFourPixels = mode == 0 && packet.Get(CONV_CFG::dde_blk_0_cfg) == kFourPixelBlock;
  const int64_t outputsOfGroup = hasFourPixels ? 4 : kOutputsOfGroup[mode];
  const int64_t groups = DivideUp(result.channels.extent, outputsOfGroup);
  const int64_t groupsOfTile = DivideUp(GetLongestTile(result.channels), outputsOfGroup);
  if (groups == 0) return 1;
  return DivideUp(packet.Get(CBLD_WT::wt_bank_pitch) * groupsOfTile, groups);
}

// CBLD can load the next tile while CONV still uses the one before. Checks that both have places of
// their own.
void CheckTakeTurns(const Packet& loader, AnyField loadsAhead, AnyField first, AnyField second,
                    bool hasSeveralTiles) {
  if (hasSeveralTiles && loader.Get(loadsAhead) != 0 && loader.Get(first) == loader.Get(second)) {
    Refuse(loader, second, "the next part comes where this one is in use");
  }
}

// Checks that all convolutions of a batch have the rows that they need in the convolution buffer.
void CheckConvolutionBuffer(std::span<const Step> batch) {
  std::vector<Rows> used;
  const auto place = [&](const Rows& rows) {
    if (rows.GetEnd() > kConvolutionRows) {
      Refuse(*rows.loader, rows.field, fmt::format("{} rows don't fit there", rows.count));
    }
    for (const Rows& other : used) {
      if (rows.GetEnd() <= other.GetFirst() || other.GetEnd() <= rows.GetFirst()) continue;
      // The inputs of several convolutions can take turns in the same places. Filters stay.
      const bool takeTurns = rows.GetFirst() == other.GetFirst() &&
                             rows.holdFilter == other.holdFilter &&
                             (!rows.holdFilter || rows.loader == other.loader);
      if (takeTurns) continue;
      Refuse(*rows.loader, rows.field,
             fmt::format("{} rows overwrite those from {} on", rows.count, other.GetFirst()));
    }
    used.push_back(rows);
  };

  const auto convolutions = std::ranges::count_if(
      batch, [](const Step& step) { return step.packet->engine == Engine::CONV; });
  for (const Step& step : batch) {
    if (step.packet->engine != Engine::CONV) continue;
    const Packet packet = Join(*step.packet, *step.loader);
    CheckLoaderAgrees(packet);
    GetAddendsPerSlice(packet);  // refuses the packet if the addends of two slices overlap
    const TiledTensor& input = *step.input;
    const bool is3D = packet.Get(CBLD_CFG::conv3d_en) != 0;
    const bool hasSeveralTiles = input.rows.tiles.size() * input.columns.tiles.size() > 1;
    if (!is3D && convolutions == 1) {
      CheckTakeTurns(*step.loader, CBLD_CFG::cbld_dde_a_tr_dist, CBLD_CFG::act0_start,
                     CBLD_CFG::act1_start, hasSeveralTiles);
    }
    CheckTakeTurns(*step.loader, CBLD_CFG::cbld_dde_w_tr_dist, CBLD_WT::wt0_start,
                   CBLD_WT::wt1_start, step.result->channels.tiles.size() > 1);

    const int64_t inputRows = CountInputRows(packet, input);
    place({step.loader, CBLD_CFG::act0_start, inputRows, /*holdFilter=*/false});
    // 3D convolutions have one place for all layers.
    if (!is3D) place({step.loader, CBLD_CFG::act1_start, inputRows, /*holdFilter=*/false});
    const int64_t filterRows = CountFilterRows(packet, *step.result);
    place({step.loader, CBLD_WT::wt0_start, filterRows, /*holdFilter=*/true});
    place({step.loader, CBLD_WT::wt1_start, filterRows, /*holdFilter=*/true});
  }
}

// --- Tables ---

// The kinds of tables, and where CFLD can put them. Convolutions have a memory of their own. All
// numbers count units of 16 entries.
struct TableKind {
  CommandId command;
  AnyField places[2];
  bool isForConvolutions;
  int64_t end;  // of the part of the memory that this kind can use
};
constexpr TableKind kTableKinds[] = {
    {CommandId::CFLD_CONV, {CFLD_CONV::sram_startptr_0, CFLD_CONV::sram_startptr_1}, true, 128},
    {CommandId::CFLD_BN, {CFLD_BN::sram_startptr_0, CFLD_BN::sram_startptr_1}, false, 64},
    {CommandId::CFLD_PRELU,
     {CFLD_PRELU::sram_startptr_0, CFLD_PRELU::sram_startptr_1},
     false,
     128}};

// A table on the chip.
struct Table {
  const TableKind& kind;
  int64_t begin, end;
  bool takesTurns;  // whether it shares two places with other tables
};

// Returns whether a packet for CFLD loads tables again for each tile, alternately to two places.
bool TakesTurns(const Packet& packet) { return packet.Get(CFLD_CFG::buf_ctrl_mode) == 0; }

// Returns how many units a table takes that the first of `steps` loads for one of the others.
int64_t CountUnits(std::span<const Step> steps, const TableKind& kind) {
  const Packet& packet = *steps.front().packet;
  const bool hasOneEntry = kind.command == CommandId::CFLD_BN && packet.Get(CFLD_CFG::bn_1ch_en);
  if (hasOneEntry) return 1;
  int64_t channels = packet.Get(CFLD_CFG::oc);
  if (TakesTurns(packet)) {
    const Engine engine = kind.isForConvolutions ? Engine::CONV : Engine::EWE;
    const auto user = std::ranges::find_if(
        steps, [&](const Step& step) { return step.packet->engine == engine; });
    if (user != steps.end()) {
      channels = std::min(channels, GetLongestTile(user->result->channels));
    }
  }
  return DivideUp(channels, 16);
}

// Checks that the tables of a batch don't overwrite each other.
void CheckTables(std::span<const Step> batch) {
  std::vector<Table> tables;
  for (size_t i = 0; i < batch.size(); ++i) {
    const Packet& packet = *batch[i].packet;
    for (const TableKind& kind : kTableKinds) {
      if (!packet.Find(kind.command)) continue;
      const bool takesTurns = TakesTurns(packet);
      const auto& [first, second] = kind.places;
      if (takesTurns == (packet.Get(first) == packet.Get(second))) {
        Refuse(packet, second, fmt::format("the other place is {:#x}", packet.Get(first)));
      }

      for (const AnyField place : std::span(kind.places, takesTurns ? 2 : 1)) {
        const int64_t begin = packet.Get(place), end = begin + CountUnits(batch.subspan(i), kind);
        if (end > kind.end) Refuse(packet, place, fmt::format("the table ends at {:#x}", end));
        for (const Table& other : tables) {
          if (other.kind.isForConvolutions != kind.isForConvolutions) continue;
          if (end <= other.begin || other.end <= begin || (takesTurns && other.takesTurns))
            continue;
          Refuse(packet, place, fmt::format("another table begins at {:#x}", other.begin));
        }
        tables.push_back({kind, begin, end, takesTurns});
      }
    }
  }
}

// Checks that the lookup tables of a batch don't overwrite each other. There are two places for
// them.
void CheckLookupTables(std::span<const Step> batch, const Packet& flow) {
  const Packet* before = nullptr;
  size_t count = 0;
  for (const Step& step : batch) {
    const Packet& packet = *step.packet;
    if (!packet.Find(CommandId::CFLD_ACT_LUT)) continue;
    if (before && packet.Get(CFLD_ACT_LUT::lut_sel_0) == before->Get(CFLD_ACT_LUT::lut_sel_0)) {
      Refuse(packet, CFLD_ACT_LUT::lut_sel_0, "the table before is there");
    }
    before = &packet;
    ++count;
  }
  if (count > 2 && !flow.Get(CFG_FLOW::dlf_lut_reload)) {
    Refuse(flow, CFG_FLOW::dlf_lut_reload, fmt::format("{} lookup tables take turns", count));
  }
}

}  // namespace

void CheckPlaces(std::span<const Step> batch) {
  const auto flow =
      std::ranges::find(batch, Engine::CFG, [](const Step& step) { return step.packet->engine; });
  if (flow == batch.end()) return;
  CheckConvolutionBuffer(batch);
  CheckTables(batch);
  CheckLookupTables(batch, *flow->packet);
}

}  // namespace quiren::host::zuna3
