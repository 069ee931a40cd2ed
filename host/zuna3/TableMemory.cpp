#include "host/zuna3/TableMemory.h"

namespace quiren::host::zuna3 {
namespace {

// The positions and sizes of tables count units of 16 entries.
constexpr int64_t kEntriesOfUnit = 16;

// A kind of tables. The chip has one memory for the tables of convolutions, and another one for
// those of EWE.
struct TableKind {
  CommandId command;  // loads such a table
  // The fields of `command` that say where the table begins. They differ for a double-buffered
  // table: CFLD writes it alternately to one position and to the other. Other tables have the same
  // position in both fields.
  AnyField begins[2];
  bool isForConvolutions;
  int64_t memoryEnd;  // the end of the part of the memory that this kind can use
};
constexpr TableKind kTableKinds[] = {
    {CommandId::CFLD_CONV,
     {CFLD_CONV::sram_startptr_0, CFLD_CONV::sram_startptr_1},
     /*isForConvolutions=*/true,
     /*memoryEnd=*/128},
    {CommandId::CFLD_BN,
     {CFLD_BN::sram_startptr_0, CFLD_BN::sram_startptr_1},
     /*isForConvolutions=*/false,
     /*memoryEnd=*/64},
    {CommandId::CFLD_PRELU,
     {CFLD_PRELU::sram_startptr_0, CFLD_PRELU::sram_startptr_1},
     /*isForConvolutions=*/false,
     /*memoryEnd=*/128},
};

// The part of a memory that holds a table.
struct TableRange {
  bool isForConvolutions;  // tells which memory it is in
  int64_t begin, end;
  bool isDoubleBuffered;

  // Returns whether one of the tables would overwrite the other one while it is still needed.
  bool ConflictsWith(const TableRange& other) const {
    if (isForConvolutions != other.isForConvolutions) return false;
    // Double-buffered tables are loaded again for each tile, so they can take turns.
    if (isDoubleBuffered && other.isDoubleBuffered) return false;
    return begin < other.end && other.begin < end;
  }
};

// Returns whether a packet for CFLD loads its tables tile by tile, alternately to two positions.
// Otherwise it loads whole tables, each to a single position.
bool IsDoubleBuffered(const Packet& packet) { return packet.Get(CFLD_CFG::buf_ctrl_mode) == 0; }

// Returns how many units a table takes. The packet of the first step loads it, and the other steps
// are those that follow in the batch.
int64_t CountUnits(std::span<const Step> steps, const TableKind& kind) {
  const Packet& packet = *steps.front().packet;
  const bool hasOneEntry = kind.command == CommandId::CFLD_BN && packet.Get(CFLD_CFG::bn_1ch_en);
  if (hasOneEntry) return 1;

  // A table has an entry for each channel. If it is loaded tile by tile, it only needs room for the
  // channels of a tile, which the next step that can use the table tells.
  int64_t channels = packet.Get(CFLD_CFG::oc);
  if (IsDoubleBuffered(packet)) {
    const Engine engine = kind.isForConvolutions ? Engine::CONV : Engine::EWE;
    const auto user = std::ranges::find_if(
        steps, [&](const Step& step) { return step.packet->engine == engine; });
    if (user != steps.end()) {
      channels = std::min(channels, GetLongestTile(user->result->channels));
    }
  }
  return (channels + kEntriesOfUnit - 1) / kEntriesOfUnit;
}

// Checks the tables that have an entry for each channel. Each must fit into its memory, at one
// position or, if it is double-buffered, at two.
void CheckChannelTables(std::span<const Step> batch) {
  std::vector<TableRange> tables;
  for (size_t i = 0; i < batch.size(); ++i) {
    const Packet& packet = *batch[i].packet;
    const bool isDoubleBuffered = IsDoubleBuffered(packet);
    for (const TableKind& kind : kTableKinds) {
      if (!packet.Find(kind.command)) continue;
      const auto& [firstBegin, secondBegin] = kind.begins;
      const bool hasOnePosition = packet.Get(firstBegin) == packet.Get(secondBegin);
      if (isDoubleBuffered == hasOnePosition) {
        Refuse(packet, secondBegin,
               fmt::format("the other place is {:#x}", packet.Get(firstBegin)));
      }

      // Compare each position with those of the tables before.
      for (const AnyField field : std::span(kind.begins, isDoubleBuffered ? 2 : 1)) {
        const int64_t begin = packet.Get(field);
        const TableRange table = {kind.isForConvolutions, begin,
                                  begin + CountUnits(batch.subspan(i), kind), isDoubleBuffered};
        if (table.end > kind.memoryEnd) {
          Refuse(packet, field, fmt::format("the table ends at {:#x}", table.end));
        }
        for (const TableRange& other : tables) {
          if (!table.ConflictsWith(other)) continue;
          Refuse(packet, field, fmt::format("another table begins at {:#x}", other.begin));
        }
        tables.push_back(table);
      }
    }
  }
}

// Checks the lookup tables of activations. The chip has room for two of them, and lut_sel_0 tells
// whether a table becomes the first or the second one.
void CheckLookupTables(std::span<const Step> batch, const Packet& flow) {
  const Packet* previous = nullptr;  // the packet that has loaded the previous lookup table
  size_t count = 0;
  for (const Step& step : batch) {
    const Packet& packet = *step.packet;
    if (!packet.Find(CommandId::CFLD_ACT_LUT)) continue;
    if (previous && packet.Get(CFLD_ACT_LUT::lut_sel_0) == previous->Get(CFLD_ACT_LUT::lut_sel_0)) {
      Refuse(packet, CFLD_ACT_LUT::lut_sel_0, "the table before is there");
    }
    previous = &packet;
    ++count;
  }

  // More than two tables replace each other, so each tile needs them to be loaded again.
  if (count > 2 && !flow.Get(CFG_FLOW::dlf_lut_reload)) {
    Refuse(flow, CFG_FLOW::dlf_lut_reload, fmt::format("{} lookup tables take turns", count));
  }
}

}  // namespace

void CheckTableMemory(std::span<const Step> batch) {
  const auto flow =
      std::ranges::find(batch, Engine::CFG, [](const Step& step) { return step.packet->engine; });
  if (flow == batch.end()) return;  // the batch only has packets for CTRL, and no tables
  CheckChannelTables(batch);
  CheckLookupTables(batch, *flow->packet);
}

}  // namespace quiren::host::zuna3
