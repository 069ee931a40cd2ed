#include "host/zuna3/EngineSignals.h"

#include "host/zuna3/Stages.h"

namespace quiren::host::zuna3 {
namespace {

// A signal that one engine gives another one. The field `given` of its packet says that it gives
// the signal, and the field `taken` of the other engine's packet says that this one waits for it.
struct Signal {
  AnyField given, taken;
};

// Signals that data is ready to be read: a table, the edge of a tile, or a part of a tensor that
// HSFL keeps.
constexpr Signal kConvolutionTable = {CFLD_CFG::wakeup_cfld_conv, CONV_CFG::dde_wait_cfld_conv};
constexpr Signal kElementWiseTable = {CFLD_CFG::wakeup_cfld_ewe_const,
                                      EWE_CFG::wait_cfld_ewe_const};
constexpr Signal kLookupTable = {CFLD_CFG::wakeup_cfld_ewe_lut, EWE_CFG::wait_cfld_ewe_lut};
constexpr Signal kConvolutionEdge = {HSFL_CFG::wakeup_hsfl_cbld, CBLD_CFG::wait_hsfl_cbld};
constexpr Signal kEdge = {HSFL_CFG::wakeup_hsfl_rb_sbld, SBLD_CFG::wait_hsfl_rb_sbld};
constexpr Signal kKeptPart = {HSFL_CFG::wakeup_hsfl_m_sbld, SBLD_CFG::wait_hsfl_m_sbld};

// Signals that tables, edges or kept parts have been read, so that others can take their place.
constexpr Signal kReleases[] = {{CONV_CFG::rqu_wakeup_conv_cfld, CFLD_CFG::wait_conv_cfld},
                                {EWE_CFG::wakeup_ewe_cfld_const, CFLD_CFG::wait_ewe_cfld_const},
                                {EWE_CFG::wakeup_ewe_cfld_lut, CFLD_CFG::wait_ewe_cfld_lut},
                                {SBLD_CFG::wakeup_sbld_hsfl_rb, HSFL_CFG::wait_sbld_hsfl_rb},
                                {SBLD_CFG::wakeup_sbld_hsfl_mid, HSFL_CFG::wait_sbld_hsfl_mid}};

// Returns the steps whose packets have the field set.
std::vector<const Step*> FindSteps(std::span<const Step> batch, AnyField field) {
  std::vector<const Step*> steps;
  for (const Step& step : batch) {
    if (step.packet->Get(field)) steps.push_back(&step);
  }
  return steps;
}

// The signals of one kind that the steps of a batch give and take. The first one that is given is
// also the first one that is taken, and so on.
class SignalPairs {
 public:
  // Throws CommandError unless as many signals are given as taken.
  SignalPairs(std::span<const Step> batch, const Signal& signal)
      : takenField_(signal.taken),
        givers_(FindSteps(batch, signal.given)),
        takers_(FindSteps(batch, signal.taken)) {
    if (givers_.size() > takers_.size()) {
      Refuse(*givers_.back()->packet, signal.given, "nobody waits for this signal");
    }
    if (givers_.size() < takers_.size()) {
      Refuse(*takers_.back()->packet, signal.taken, "nobody gives this signal");
    }
  }

  // Checks that `reader` begins after `source` is done. The signal can also come from a later step
  // of the engine that gives it, and an earlier step of the other engine can take it: each engine
  // executes its steps one after the other.
  void CheckWaits(const Step& reader, const Step& source) const {
    for (size_t i = 0; i < givers_.size(); ++i) {
      if (givers_[i] >= &source && takers_[i] <= &reader) return;
    }
    Refuse(*reader.packet, takenField_,
           fmt::format("it reads what packet {} makes ready", source.packet->position));
  }

 private:
  const AnyField takenField_;
  const std::vector<const Step*> givers_, takers_;
};

// --- Tables ---

bool UsesConvolutionTable(const Step& step) {
  return step.packet->Get(CONV_CFG::conv_bias_en) ||
         step.packet->Get(CONV_CFG::conv_rqu_const_channelwise_en);
}
bool UsesOperandTable(const Step& step) {
  const auto broadcast = static_cast<Broadcast>(step.packet->Get(EWE_CFG::broadcast_mode));
  return HasOperation(*step.packet) && broadcast == Broadcast::kTable;
}
bool UsesSlopes(const Step& step) { return step.packet->Get(EWE_CFG::prelu_const_channelwise_en); }
bool UsesLookupTable(const Step& step) {
  return step.packet->engine == Engine::EWE && LooksUp(*step.packet, step.input->type);
}

// Checks that CONV and EWE wait until CFLD has loaded the tables that they use.
void CheckTableSignals(std::span<const Step> batch) {
  const SignalPairs forConvolutions(batch, kConvolutionTable),
      forOperations(batch, kElementWiseTable), forLookups(batch, kLookupTable);
  const struct {
    CommandId table;
    bool (*isUsed)(const Step&);
    const SignalPairs& signals;
  } kTables[] = {{CommandId::CFLD_CONV, UsesConvolutionTable, forConvolutions},
                 {CommandId::CFLD_BN, UsesOperandTable, forOperations},
                 {CommandId::CFLD_PRELU, UsesSlopes, forOperations},
                 {CommandId::CFLD_ACT_LUT, UsesLookupTable, forLookups}};
  for (const auto& [table, isUsed, signals] : kTables) {
    const Step* loader = nullptr;  // the step that has loaded the latest table of this kind
    for (const Step& step : batch) {
      if (step.packet->Find(table)) loader = &step;
      if (loader && isUsed(step)) signals.CheckWaits(step, *loader);
    }
  }
}

// --- Edges and kept tensors ---

// On which side of a tile the next one lies that is computed. kNone if there is a single tile.
enum class NextTile { kNone, kRight, kBelow };

// Returns where the next tile lies for most tiles of a batch. `flow` is the batch's packet for CFG.
NextTile GetNextTile(const Packet& flow) {
  const bool hasColumns = flow.Get(CFG_FLOW::tile_w) != 0,
             hasRows = flow.Get(CFG_FLOW::tile_h) != 0;
  if (!hasColumns && !hasRows) return NextTile::kNone;
  if (!hasColumns) return NextTile::kBelow;
  if (!hasRows) return NextTile::kRight;
  return WalksAlongRows(flow) ? NextTile::kRight : NextTile::kBelow;
}

// HSFL keeps the edges of a tile, and CBLD or SBLD loads them for later tiles. Checks that these
// loaders wait for an edge that the very next tile needs.
void CheckEdgeSignals(std::span<const Step> batch, const Packet& flow) {
  // These constructors check that no signal is missing on either side.
  const SignalPairs forConvolutions(batch, kConvolutionEdge), forOthers(batch, kEdge);
  const NextTile nextTile = GetNextTile(flow);
  if (nextTile == NextTile::kNone) return;
  const struct {
    CommandId left, top;  // the commands that load the edges of the tile on the left, and above
    AnyField taken;
  } kLoaders[] = {{CommandId::CBLD_LH, CommandId::CBLD_TH, kConvolutionEdge.taken},
                  {CommandId::SBLD_LH, CommandId::SBLD_TH, kEdge.taken}};
  for (const Step& step : batch) {
    for (const auto& [left, top, taken] : kLoaders) {
      const CommandId edge = nextTile == NextTile::kRight ? left : top;
      if (step.packet->Find(edge) && !step.packet->Get(taken)) {
        Refuse(*step.packet, taken,
               fmt::format("{} loads an edge of the tile before", InfoOf(edge).name));
      }
    }
  }
}

// HSFL_M keeps a part of a tensor, which SBLD_MH loads. Checks that SBLD waits for it.
void CheckKeptPartSignals(std::span<const Step> batch) {
  const SignalPairs signals(batch, kKeptPart);
  for (const Step& reader : batch) {
    if (!reader.packet->Find(CommandId::SBLD_MH)) continue;
    const auto source = std::ranges::find_if(batch, [&](const Step& step) {
      return step.packet->Find(CommandId::HSFL_M) &&
             step.packet->Get(HSFL_M::start_addr1) == reader.packet->Get(SBLD_MH::start_addr1);
    });
    if (source != batch.end()) signals.CheckWaits(reader, *source);
  }
}

}  // namespace

void CheckEngineSignals(std::span<const Step> batch) {
  const auto flow =
      std::ranges::find(batch, Engine::CFG, [](const Step& step) { return step.packet->engine; });
  if (flow == batch.end()) return;
  CheckTableSignals(batch);
  CheckEdgeSignals(batch, *flow->packet);
  CheckKeptPartSignals(batch);
  // For the other signals, only check that none is missing on either side.
  for (const Signal& signal : kReleases) SignalPairs(batch, signal);
}

}  // namespace quiren::host::zuna3
