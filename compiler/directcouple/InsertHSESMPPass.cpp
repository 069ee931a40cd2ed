#include "compiler/directcouple/InsertHSESMPPass.h"

#include <algorithm>
#include <array>
#include <set>
#include <tuple>

#include "common/Log.h"
#include "qir/Dump.h"

namespace quiren::compiler {

using qir::Layer;
using qir::WaitLayer;
using qir::WakeLayer;

namespace {

// The image processor's side knows these by their numbers.
constexpr uint32_t kColumnStartId = 29;
constexpr uint32_t kWaitIspId = 30;
constexpr uint32_t kWakeIspId = 31;

// From the position of a layer to that of one which needs its result.
using Span = std::pair<uint32_t, uint32_t>;

// Spans that overlap can do with one signal, behind the last start before the next end.
std::vector<Span> JoinOverlaps(const std::vector<Span>& spans) {
  std::set<std::pair<uint32_t, bool>> edges;  // an end comes before a start at the same position
  for (const auto& [from, to] : spans) edges.insert({{from, true}, {to, false}});
  std::vector<Span> joined;
  std::optional<uint32_t> start;
  for (const auto& [position, isStart] : edges) {
    if (isStart) {
      start = position;
    } else if (start) {
      joined.emplace_back(*std::exchange(start, std::nullopt), position);
    }
  }
  return joined;
}

}  // namespace

bool InsertHSESMPPass::Run() {
  if (!InitializeHSE()) return Fail("InitializeHSE failed");
  if (!FindPairsInsideBranches()) return Fail("RecordIntraSyncPairLayers encounter errors");
  if (!FindPairsBetweenBranches()) return Fail("RecordInterSyncPairLayers encounter errors");
  if (!InsertPairsInsideBranches()) return Fail("InsertIntraSyncLayers failed");
  if (!InsertPairsBetweenBranches()) return Fail("InsertInterSyncLayers failed");
  if (!InsertIspSync()) return Fail("InsertExternalSyncLayers failed");
  if (!ValidatePattern()) return Fail("ValidateHSEPattern failed");
  MarkPack();
  return true;
}

bool InsertHSESMPPass::InitializeHSE() {
  for (const uint32_t id : {kColumnStartId, kWaitIspId, kWakeIspId}) table_.Reserve(id);
  const auto zuna = couple_.groups.find(TargetId::ZUNA_3_0);
  const auto edma = couple_.groups.find(TargetId::EDMA_3_0);
  if (zuna == couple_.groups.end() || edma == couple_.groups.end()) {
    return Fail("There is no target available for ISP Direct couple.");
  }
  if (!table_.RegisterGroupPairs(zuna->second))
    return Fail("Allocate HSE between ZUNA groups failed");
  return table_.AllocateBetween(edma->second, zuna->second) ||
         Fail("Allocate HSE between EDMA and ZUNA groups failed");
}

bool InsertHSESMPPass::FindPairsInsideBranches() {
  const std::vector<Layer*> layers = NumberLayers(couple_.graph);
  // By branch, and by the targets on both sides.
  std::map<std::tuple<uint32_t, TargetId::Kind, TargetId::Kind>, std::vector<Span>> crossings;
  for (const Layer& user : couple_.GetInterval()) {
    if (IsBranchStartLayer(user)) continue;
    const TargetId::Kind target = couple_.hints.GetHintTarget(user);
    for (const qir::InputLink& input : user.GetInputs()) {
      const Layer* producer = input.Get() ? input.Get()->GetProducer() : nullptr;
      if (!producer) continue;
      const TargetId::Kind source = couple_.hints.GetHintTarget(*producer);
      if (source == TargetId::UnknownTarget) {
        LogWarning("Define {} is set to UnknownTarget.", producer->GetKindName());
        continue;
      }
      if (source == target) continue;
      const qir::AnnotationValue* branch = user.annotations.Find("BranchId");
      if (!branch) {
        LogWarning("Encounter layer which lacks branchID");
        return Fail("ExtractDefUseInfo failed");
      }
      crossings[{static_cast<uint32_t>(branch->integer), source, target}].emplace_back(
          GetLocation(*producer), GetLocation(user));
    }
  }
  for (const auto& [key, spans] : crossings) {
    for (const auto& [from, to] : JoinOverlaps(spans)) {
      Layer *producer = layers[from], *user = layers[to];
      const auto id = table_.Lookup(GetGroup(*producer), GetGroup(*user));
      if (!id) return false;
      insideBranches_.push_back({producer, user, *id});
    }
  }
  return true;
}

bool InsertHSESMPPass::FindPairsBetweenBranches() { return FindHeads() && FindTails(); }

bool InsertHSESMPPass::FindHeads() {
  std::vector<Layer*> starts;
  std::set<std::array<int32_t, 4>> seen;
  for (Layer& layer : couple_.GetInterval()) {
    if (!IsBranchStartLayer(layer)) continue;
    const std::optional<TileIndex> tile = GetTileIndex(layer);
    if (!tile) return false;
    if (!seen.insert({tile->batch, tile->row, tile->column, tile->channel}).second) continue;
    starts.push_back(&layer);
    if (tile->row % couple_.coreNum == 0) heads_.push_back(&layer);
  }
  return PairWithFirstCore(std::move(starts), true);
}

bool InsertHSESMPPass::FindTails() {
  std::vector<Layer*> producers;
  for (const qir::OutputLayer* output : couple_.graph.outputs) {
    producers.push_back(output->GetInput(0)->GetProducer());
  }
  const uint8_t firstCore = couple_.groups.at(TargetId::ZUNA_3_0).front();
  for (size_t i = 0; i < producers.size(); ++i) {
    const Layer* next = i + 1 < producers.size() ? producers[i + 1] : nullptr;
    if (GetGroup(*producers[i]) == firstCore || IsIspTail(*producers[i], next)) {
      tails_.push_back(producers[i]);
    }
  }
  return PairWithFirstCore(std::move(producers), false);
}

// Whether EDMA has delivered all that the cores work on at the same time.
bool InsertHSESMPPass::IsIspTail(const Layer& layer, const Layer* next) const {
  if (couple_.hints.GetHintTarget(layer) != TargetId::EDMA_3_0) return false;
  const std::optional<TileIndex> tile = GetTileIndex(layer);
  if (!tile) return false;
  if (!next || tile->row % couple_.coreNum == couple_.coreNum - 1) return true;
  const std::optional<TileIndex> nextTile = GetTileIndex(*next);
  return nextTile && nextTile->row == 0;
}

// Of the layers whose tiles are worked on at the same time, ties the first core's to all others.
bool InsertHSESMPPass::PairWithFirstCore(std::vector<Layer*> layers, bool firstCoreWakes) {
  std::ranges::sort(layers, {}, [&](const Layer* layer) {
    return std::pair(GetGroup(*layer), GetLocation(*layer));
  });
  std::map<std::pair<int32_t, int32_t>, std::vector<Layer*>> sideBySide;
  for (Layer* layer : layers) {
    const std::optional<TileIndex> tile = GetTileIndex(*layer);
    if (!tile) return false;
    const auto block = static_cast<int32_t>(tile->row / couple_.coreNum);
    sideBySide[{block, tile->column}].push_back(layer);
  }
  for (const auto& [position, members] : sideBySide) {
    const auto sameGroup = [&](const Layer* a, const Layer* b) {
      return GetGroup(*a) == GetGroup(*b);
    };
    if (sameGroup(members.front(), members.back())) continue;
    if (std::ranges::adjacent_find(members, sameGroup) != members.end()) {
      return Fail("All the groups in a SMP group are expected to be different.");
    }
    for (size_t i = 1; i < members.size(); ++i) {
      Layer *wake = members[0], *wait = members[i];
      if (!firstCoreWakes) std::swap(wake, wait);
      const auto id = table_.Lookup(GetGroup(*wake), GetGroup(*wait));
      if (!id) return false;
      (firstCoreWakes ? atHeads_ : atTails_).push_back({wake, wait, *id});
    }
  }
  return true;
}

template <typename T>
T* InsertHSESMPPass::Insert(qir::LayerList::iterator position, uint32_t id, SyncKind kind,
                            const Layer& like) {
  if (!GetTileIndex(like)) {
    LogError("PropagateTileIndex for {} failed", qir::GetLayerKindName(T::kKind));
    return nullptr;
  }
  T* layer = couple_.graph.InsertBefore(position, context_.CreateLayer<T>({}, {}));
  SetNote(context_, *layer, "HSEID", id);
  SetNote(context_, *layer, "dcTarget", static_cast<uint32_t>(kind));
  SetNote(context_, *layer, "TileIndex", like.annotations.Find("TileIndex"));
  couple_.hints.AddHint(*layer, {couple_.hints.GetHintTarget(like), GetGroup(like)});
  return layer;
}

bool InsertHSESMPPass::InsertPairsInsideBranches() {
  constexpr SyncKind kKind = SyncKind::kInsideBranch;
  for (const auto& [producer, user, id] : insideBranches_) {
    if (!Insert<WakeLayer>(++PositionOf(producer), id, kKind, *producer)) return false;
    if (!Insert<WaitLayer>(PositionOf(user), id, kKind, *user)) return false;
  }
  return true;
}

bool InsertHSESMPPass::InsertPairsBetweenBranches() {
  constexpr SyncKind kKind = SyncKind::kBetweenBranches;
  for (const auto& [first, other, id] : atHeads_) {
    WakeLayer* wake = Insert<WakeLayer>(PositionOf(first), id, kKind, *first);
    if (!wake || !Insert<WaitLayer>(PositionOf(other), id, kKind, *other)) return false;
    headWakes_.emplace(first, wake);
  }
  for (const auto& [other, first, id] : atTails_) {
    if (!Insert<WakeLayer>(++PositionOf(other), id, kKind, *other)) return false;
    WaitLayer* wait = Insert<WaitLayer>(++PositionOf(first), id, kKind, *first);
    if (!wait) return false;
    tailWaits_.emplace(first, wait);
  }
  return true;
}

bool InsertHSESMPPass::InsertIspSync() {
  struct Column {
    Layer* firstWait = nullptr;  // for the first row
    uint32_t waits = 0, wakes = 0;
  };
  std::map<int32_t, Column> columns;
  const auto findOr = [](const auto& map, Layer* layer) {
    const auto found = map.find(layer);
    return found == map.end() ? layer : found->second;
  };
  for (Layer* head : heads_) {
    Layer* first = findOr(headWakes_, head);
    Layer* wait = Insert<WaitLayer>(PositionOf(first), kWaitIspId, SyncKind::kWithIsp, *first);
    if (!wait) return false;
    const TileIndex tile = *GetTileIndex(*wait);
    Column& column = columns[tile.column];
    ++column.waits;
    if (tile.row == 0 && !column.firstWait) column.firstWait = wait;
  }

  bool opened = false;
  for (const auto& [index, column] : columns) {
    if (!column.firstWait) continue;
    Layer* start = Insert<WaitLayer>(PositionOf(column.firstWait), kColumnStartId,
                                     SyncKind::kColumnStart, *column.firstWait);
    if (!start) return false;
    if (!std::exchange(opened, true)) couple_.begin = PositionOf(start);
  }
  if (!opened) return Fail("The map recording head layers of ISP tile is empty.");

  for (Layer* tail : tails_) {
    Layer* last = findOr(tailWaits_, tail);
    Layer* wake = Insert<WakeLayer>(++PositionOf(last), kWakeIspId, SyncKind::kWithIsp, *last);
    if (!wake) return false;
    ++columns[GetTileIndex(*wake)->column].wakes;
  }
  for (const auto& [index, column] : columns) {
    if (column.waits % 2 == 0) continue;
    return Fail("Column {} has odd number of WAIT_ISP = {}", index, column.waits);
  }
  for (const auto& [index, column] : columns) {
    if (column.wakes % 2 == 0) continue;
    return Fail("Column {} has odd number of WAKE_ISP = {}", index, column.wakes);
  }
  return true;
}

bool InsertHSESMPPass::ValidatePattern() const {
  std::array<uint32_t, HSETable::kSize> counts = {};
  bool valid = true;
  for (const Layer& layer : couple_.GetInterval()) {
    if (!layer.Is<WaitLayer, WakeLayer>()) continue;
    const qir::AnnotationValue* id = layer.annotations.Find("HSEID");
    if (id && table_.IsTaken(id->integer)) {
      ++counts[id->integer];
      continue;
    }
    std::ostringstream text;
    qir::PrintLayerAttributes(text, layer);
    LogError("Find invalid HSE Index in layer {}", text.str());
    valid = false;
  }
  if (counts[kWaitIspId] == counts[kWakeIspId]) return valid;
  return Fail("HSE[{}] count = {} while HSE[{}] count = {}", kWaitIspId, counts[kWaitIspId],
              kWakeIspId, counts[kWakeIspId]);
}

void InsertHSESMPPass::MarkPack() {
  ++couple_.packCounter;
  for (Layer& layer : couple_.GetInterval()) {
    SetNote(context_, layer, "packSource", 1);
    SetNote(context_, layer, "packId", couple_.packCounter);
  }
}

}  // namespace quiren::compiler
