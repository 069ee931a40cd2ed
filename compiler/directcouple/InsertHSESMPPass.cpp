#include "compiler/directcouple/InsertHSESMPPass.h"

#include <algorithm>
#include <array>
#include <set>

#include "common/Log.h"
#include "qir/Dump.h"

namespace quiren::compiler {

using qir::Layer;
using qir::WaitLayer;
using qir::WakeLayer;

namespace {

// The ids of the hardware semaphores that are reserved for the camera's image processor.
constexpr uint32_t kColumnStartId = 29;  // a column of tiles begins
constexpr uint32_t kWaitIspId = 30;      // the network waits for the image processor
constexpr uint32_t kWakeIspId = 31;      // the network wakes the image processor

// The positions in the graph of a producer and a reader: two layers on different targets, of which
// the second reads the result of the first.
using Span = std::pair<uint32_t, uint32_t>;

// Returns the spans for which the producer has to wake the reader. Several spans that overlap need
// only one signal. It is sent after the last of their producers, and the first of their readers
// waits for it: [3, 9) and [5, 7) become [5, 7).
std::vector<Span> JoinOverlaps(const std::vector<Span>& spans) {
  // The starts and ends of all spans, sorted by position. At the same position, an end comes before
  // a start.
  std::set<std::pair<uint32_t, bool>> edges;
  for (const auto& [from, to] : spans) edges.insert({{from, true}, {to, false}});

  // The reader at the end of a span needs a signal from the last producer before it. If there was
  // no producer since the last signal, that signal is enough. For [3, 9) and [5, 7), the reader at
  // 7 needs a signal from 5, and the reader at 9 needs no other one.
  std::vector<Span> joined;
  std::optional<uint32_t> lastStart;  // since the last signal
  for (const auto& [position, isStart] : edges) {
    if (isStart) {
      lastStart = position;
    } else if (lastStart) {
      joined.emplace_back(*std::exchange(lastStart, std::nullopt), position);
    }
  }
  return joined;
}

// A direction in which data crosses between ZUNA and EDMA in a branch, the layers of one tile.
struct Crossing {
  uint32_t branch;
  TargetId::Kind source;
  TargetId::Kind target;
  auto operator<=>(const Crossing&) const = default;
};

// Finds the layers on ZUNA that read a result of EDMA, the copy engine, and the other way round.
// `crossings` gets the positions of the producer and the reader, sorted by direction and by branch,
// that is, by the tile that they compute. Returns false if a reader belongs to no branch.
bool FindCrossings(const DirectCouple& couple, std::map<Crossing, std::vector<Span>>& crossings) {
  for (const Layer& user : couple.GetInterval()) {
    if (IsBranchStartLayer(user)) continue;  // reads a tensor from outside its branch
    const TargetId::Kind target = couple.hints.GetHintTarget(user);
    for (const qir::InputLink& input : user.GetInputs()) {
      const Layer* producer = input.Get() ? input.Get()->GetProducer() : nullptr;
      if (!producer) continue;

      const TargetId::Kind source = couple.hints.GetHintTarget(*producer);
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
  return true;
}

// Layers of tiles, grouped by the tiles that the cores compute at the same time: as many rows of
// one column as there are cores. The key is the position of such a block of rows, and the column.
using ConcurrentLayers = std::map<std::pair<int32_t, int32_t>, std::vector<Layer*>>;

// Returns std::nullopt if a layer belongs to no tile.
std::optional<ConcurrentLayers> GroupConcurrentLayers(const std::vector<Layer*>& layers,
                                                      uint32_t coreNum) {
  ConcurrentLayers groups;
  for (Layer* layer : layers) {
    const std::optional<TileIndex> tile = GetTileIndex(*layer);
    if (!tile) return std::nullopt;
    const auto block = static_cast<int32_t>(tile->row / coreNum);
    groups[{block, tile->column}].push_back(layer);
  }
  return groups;
}

}  // namespace

// Inserts layers by which execution groups, such as the cores of ZUNA, wait for each other and for
// the camera's image processor. In the log, the steps of this function have other names.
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

// Hands out the hardware semaphores (HSE), by which execution groups wait for each other. A group
// is a core of ZUNA, or one of the two directions in which EDMA copies tiles. Three semaphores are
// reserved for the image processor, and the others go to pairs of groups.
bool InsertHSESMPPass::InitializeHSE() {
  for (const uint32_t id : {kColumnStartId, kWaitIspId, kWakeIspId}) table_.Reserve(id);
  const auto zuna = couple_.groups.find(TargetId::ZUNA_3_0);
  const auto edma = couple_.groups.find(TargetId::EDMA_3_0);
  if (zuna == couple_.groups.end() || edma == couple_.groups.end()) {
    return Fail("There is no target available for ISP Direct couple.");
  }
  if (!table_.RegisterGroupPairs(zuna->second)) {
    return Fail("Allocate HSE between ZUNA groups failed");
  }
  return table_.AllocateBetween(edma->second, zuna->second) ||
         Fail("Allocate HSE between EDMA and ZUNA groups failed");
}

// Finds where data crosses from ZUNA to EDMA or back while a tile is computed. There, the layer
// that writes the data must wake the layer that reads it. A branch is made of the layers of one
// tile.
bool InsertHSESMPPass::FindPairsInsideBranches() {
  const std::vector<Layer*> layers = NumberLayers(couple_.graph);
  std::map<Crossing, std::vector<Span>> crossings;
  if (!FindCrossings(couple_, crossings)) return false;

  // Choose the pairs of layers that need a signal, and the semaphore for each. Where the ways from
  // producer to reader overlap, one signal is enough for several pairs.
  for (const auto& [crossing, spans] : crossings) {
    for (const auto& [from, to] : JoinOverlaps(spans)) {
      Layer *producer = layers[from], *user = layers[to];
      const auto id = table_.Lookup(GetGroup(*producer), GetGroup(*user));
      if (!id) return false;
      pairsInsideBranches_.push_back({producer, user, *id});
    }
  }
  return true;
}

bool InsertHSESMPPass::FindPairsBetweenBranches() { return FindHeads() && FindTails(); }

// Finds the heads, that is, the first layer of each tile. There, the first core waits until the
// image processor has delivered tiles, and then lets the other cores begin, too.
bool InsertHSESMPPass::FindHeads() {
  std::vector<Layer*> heads;
  std::set<std::array<int32_t, 4>> seenTiles;
  for (Layer& layer : couple_.GetInterval()) {
    if (!IsBranchStartLayer(layer)) continue;
    const std::optional<TileIndex> tile = GetTileIndex(layer);
    if (!tile) return false;
    const bool isFirstOfTile =
        seenTiles.insert({tile->batch, tile->row, tile->column, tile->channel}).second;
    if (!isFirstOfTile) continue;
    heads.push_back(&layer);
    const bool isOnFirstCore = tile->row % couple_.coreNum == 0;
    if (isOnFirstCore) ispHeads_.push_back(&layer);
  }

  // Note which heads of other cores the first core has to wake.
  return PairWithFirstCore(std::move(heads), /*firstCoreWakes=*/true);
}

// Finds the tails, that is, the last layer of each tile. There, the first core waits until the
// other cores have finished their tiles, too.
//
// `ispTails_` gets the tails after which the image processor can take tiles:
// - of the tails that ZUNA runs, those on its first core;
// - of the tails that EDMA, the copy engine, runs, the last one of each group of tiles that the
//   cores compute at the same time.
bool InsertHSESMPPass::FindTails() {
  std::vector<Layer*> tails;  // each tile has an output of its own
  for (const qir::OutputLayer* output : couple_.graph.outputs) {
    tails.push_back(output->GetInput(0)->GetProducer());
  }
  const uint8_t firstCore = couple_.groups.at(TargetId::ZUNA_3_0).front();
  for (size_t i = 0; i < tails.size(); ++i) {
    const Layer* next = i + 1 < tails.size() ? tails[i + 1] : nullptr;
    const bool isOnFirstCore = GetGroup(*tails[i]) == firstCore;
    if (isOnFirstCore || CompletesBlockOnEdma(*tails[i], next)) {
      ispTails_.push_back(tails[i]);
    }
  }

  // Note which tails of other cores have to wake the first core.
  return PairWithFirstCore(std::move(tails), /*firstCoreWakes=*/false);
}

// Returns whether `tail` runs on EDMA and finishes the last of the tile rows that the cores compute
// at the same time. `nextTail` belongs to the next tile, and is nullptr for the last one.
bool InsertHSESMPPass::CompletesBlockOnEdma(const Layer& tail, const Layer* nextTail) const {
  if (couple_.hints.GetHintTarget(tail) != TargetId::EDMA_3_0) return false;
  const std::optional<TileIndex> tile = GetTileIndex(tail);
  if (!tile) return false;
  if (!nextTail || tile->row % couple_.coreNum == couple_.coreNum - 1) return true;
  // At the end of a column, there can be fewer rows than cores. Then the next tile begins a column.
  const std::optional<TileIndex> nextTile = GetTileIndex(*nextTail);
  return nextTile && nextTile->row == 0;
}

// Pairs layers at which cores have to wait for each other. `layers` has the first layer of every
// tile, or the last one. Where several cores compute tiles at the same time, pairs the layer of the
// first core with that of each other core. If `firstCoreWakes` is true, the first core wakes the
// others, else they wake it.
bool InsertHSESMPPass::PairWithFirstCore(std::vector<Layer*> layers, bool firstCoreWakes) {
  // Sort the layers by execution group: a core of ZUNA, or a direction in which EDMA copies tiles.
  std::ranges::sort(layers, {}, [&](const Layer* layer) {
    return std::pair(GetGroup(*layer), GetLocation(*layer));
  });

  // Put the layers together whose tiles are computed at the same time. They stay sorted.
  const auto concurrentLayers = GroupConcurrentLayers(layers, couple_.coreNum);
  if (!concurrentLayers) return false;

  const auto sameGroup = [&](const Layer* a, const Layer* b) {
    return GetGroup(*a) == GetGroup(*b);
  };
  for (const auto& [position, members] : *concurrentLayers) {
    // If the first and the last one are in the same execution group, all are, and none has to wait
    // for another.
    if (sameGroup(members.front(), members.back())) continue;
    if (std::ranges::adjacent_find(members, sameGroup) != members.end()) {
      return Fail("All the groups in a SMP group are expected to be different.");
    }
    Layer* firstCoreLayer = members.front();  // the first core has the lowest group
    for (Layer* otherLayer : llvm::drop_begin(members)) {
      Layer* wake = firstCoreWakes ? firstCoreLayer : otherLayer;
      Layer* wait = firstCoreWakes ? otherLayer : firstCoreLayer;
      const auto id = table_.Lookup(GetGroup(*wake), GetGroup(*wait));
      if (!id) return false;
      (firstCoreWakes ? pairsAtHeads_ : pairsAtTails_).push_back({wake, wait, *id});
    }
  }
  return true;
}

// Inserts a WakeLayer or a WaitLayer before `position`, by which execution groups signal to each
// other. `id` is the hardware semaphore (HSE) for that: backends find it in the annotation "HSEID".
// `kind` tells what the signal is for. The new layer runs where the layer `like` runs, and belongs
// to the same tile. Returns nullptr if `like` has no tile.
template <typename T>
T* InsertHSESMPPass::InsertSyncLayer(qir::LayerList::iterator position, uint32_t id, SyncKind kind,
                                     const Layer& like) {
  if (!GetTileIndex(like)) {
    LogError("PropagateTileIndex for {} failed", qir::GetLayerKindName(T::kKind));
    return nullptr;
  }
  T* layer = couple_.graph.InsertBefore(position, context_.CreateLayer<T>({}, {}));
  SetAnnotation(context_, *layer, "HSEID", id);
  SetAnnotation(context_, *layer, "dcTarget", static_cast<uint32_t>(kind));
  SetAnnotation(context_, *layer, "TileIndex", like.annotations.Find("TileIndex"));
  couple_.hints.AddHint(*layer, {couple_.hints.GetHintTarget(like), GetGroup(like)});
  return layer;
}

bool InsertHSESMPPass::InsertPairsInsideBranches() {
  constexpr SyncKind kKind = SyncKind::kInsideBranch;
  for (const auto& [producer, user, id] : pairsInsideBranches_) {
    if (!InsertSyncLayer<WakeLayer>(++PositionOf(producer), id, kKind, *producer)) return false;
    if (!InsertSyncLayer<WaitLayer>(PositionOf(user), id, kKind, *user)) return false;
  }
  return true;
}

// Lets the cores wait for each other. Of the cores, only the first one waits for the image
// processor and wakes it. So it tells the others when to begin, and waits until they have finished.
bool InsertHSESMPPass::InsertPairsBetweenBranches() {
  constexpr SyncKind kKind = SyncKind::kBetweenBranches;

  // The first core wakes the others before it begins its own tile.
  for (const auto& [firstCoreHead, otherHead, id] : pairsAtHeads_) {
    WakeLayer* wake =
        InsertSyncLayer<WakeLayer>(PositionOf(firstCoreHead), id, kKind, *firstCoreHead);
    if (!wake) return false;
    if (!InsertSyncLayer<WaitLayer>(PositionOf(otherHead), id, kKind, *otherHead)) return false;
    headWakes_.emplace(firstCoreHead, wake);
  }

  // The other cores wake the first core, which waits for them after its own tile.
  for (const auto& [otherTail, firstCoreTail, id] : pairsAtTails_) {
    if (!InsertSyncLayer<WakeLayer>(++PositionOf(otherTail), id, kKind, *otherTail)) return false;
    WaitLayer* wait =
        InsertSyncLayer<WaitLayer>(++PositionOf(firstCoreTail), id, kKind, *firstCoreTail);
    if (!wait) return false;
    tailWaits_.emplace(firstCoreTail, wait);
  }
  return true;
}

// Lets the network wait until the image processor has delivered tiles, and wake the image processor
// when it can take tiles.
bool InsertHSESMPPass::InsertIspSync() {
  // How a column of tiles exchanges data with the image processor.
  struct Column {
    Layer* firstWait = nullptr;  // before the column's first row
    uint32_t waits = 0, wakes = 0;
  };
  std::map<int32_t, Column> columns;
  // Returns the layer that `map` has for `layer`, or `layer` itself if there is none.
  const auto findOrSelf = [](const auto& map, Layer* layer) {
    const auto found = map.find(layer);
    return found == map.end() ? layer : found->second;
  };

  // Wait for the image processor before each tile of the first core, and before other cores are
  // woken there.
  for (Layer* head : ispHeads_) {
    Layer* first = findOrSelf(headWakes_, head);
    Layer* wait =
        InsertSyncLayer<WaitLayer>(PositionOf(first), kWaitIspId, SyncKind::kWithIsp, *first);
    if (!wait) return false;
    const TileIndex tile = *GetTileIndex(*wait);
    Column& column = columns[tile.column];
    ++column.waits;
    if (tile.row == 0 && !column.firstWait) column.firstWait = wait;
  }

  // Insert a WaitLayer where each column begins. The first of these becomes the first layer that
  // takes part in direct couple.
  bool hasColumn = false;
  for (const auto& [index, column] : columns) {
    if (!column.firstWait) continue;
    Layer* start = InsertSyncLayer<WaitLayer>(PositionOf(column.firstWait), kColumnStartId,
                                              SyncKind::kColumnStart, *column.firstWait);
    if (!start) return false;
    if (!std::exchange(hasColumn, true)) couple_.begin = PositionOf(start);
  }
  if (!hasColumn) return Fail("The map recording head layers of ISP tile is empty.");

  // Wake the image processor after each tail in `ispTails_`, once the other cores have finished
  // their tiles, too.
  for (Layer* tail : ispTails_) {
    Layer* last = findOrSelf(tailWaits_, tail);
    Layer* wake =
        InsertSyncLayer<WakeLayer>(++PositionOf(last), kWakeIspId, SyncKind::kWithIsp, *last);
    if (!wake) return false;
    ++columns[GetTileIndex(*wake)->column].wakes;
  }

  // A column has to exchange data with the image processor an even number of times.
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

// Checks that every layer of the interval which waits or wakes has a valid semaphore, and that the
// network wakes the image processor as often as it waits for it.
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

// Marks the layers of the interval as belonging together. The backends read the annotation
// "packId".
void InsertHSESMPPass::MarkPack() {
  ++couple_.packCounter;
  for (Layer& layer : couple_.GetInterval()) {
    SetAnnotation(context_, layer, "packSource", 1);
    SetAnnotation(context_, layer, "packId", couple_.packCounter);
  }
}

}  // namespace quiren::compiler
