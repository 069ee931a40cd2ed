#include "compiler/directcouple/InsertHSESMPPass.h"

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

// The layer `reader` must wait until the layer `producer` has run. Both are given by their
// positions in the graph.
struct Dependency {
  uint32_t producer;
  uint32_t reader;
};

// Merges dependencies where a single wait is enough for several of them. For instance, layer 9
// needs layer 3, and layer 7 needs layer 5. Then it is enough that layer 7 waits for layer 5: layer
// 3 runs before layer 5, and layer 9 runs after layer 7. This is only right if all producers run in
// the order of the graph, one after the other, and all readers do so, too.
std::vector<Dependency> MergeDependencies(const std::vector<Dependency>& dependencies) {
  // By position in the graph: true for producers, false for readers.
  std::map<uint32_t, bool> layers;
  for (const auto& [producer, reader] : dependencies) {
    layers[producer] = true;
    layers[reader] = false;
  }

  // Go through the layers in the order of the graph. A reader waits for the last producer before
  // it. Then earlier producers have run, too, and later readers needn't wait for any of them again.
  std::vector<Dependency> merged;
  std::optional<uint32_t> lastProducer;  // only set while no reader waits for it
  for (const auto& [position, isProducer] : layers) {
    if (isProducer) {
      lastProducer = position;
    } else if (lastProducer) {
      merged.push_back({.producer = *lastProducer, .reader = position});
      lastProducer.reset();
    }
  }
  return merged;
}

// A tile, and one of the two directions in which its layers pass results between ZUNA and EDMA, the
// copy engine: from `producerTarget` to `readerTarget`.
struct TileAndDirection {
  uint32_t tile;  // the number in the annotation "BranchId"
  TargetId::Kind producerTarget;
  TargetId::Kind readerTarget;
  auto operator<=>(const TileAndDirection&) const = default;
};
using DependenciesByDirection = std::map<TileAndDirection, std::vector<Dependency>>;

// Returns whether the layers run on different targets. Logs a warning and returns false if
// `producer` has no target.
bool RunOnDifferentTargets(const DirectCouple& couple, const Layer& producer, const Layer& reader) {
  const TargetId::Kind target = couple.hints.GetHintTarget(producer);
  if (target == TargetId::UnknownTarget) {
    LogWarning("Define {} is set to UnknownTarget.", producer.GetKindName());
    return false;
  }
  return target != couple.hints.GetHintTarget(reader);
}

// Finds the layers that read a result of another target: those on ZUNA that read from EDMA, the
// copy engine, and the other way round. Sorts them by tile and by direction. Returns std::nullopt
// if such a layer belongs to no tile.
std::optional<DependenciesByDirection> FindDependencies(const DirectCouple& couple) {
  DependenciesByDirection dependencies;
  for (const Layer& reader : couple.GetInterval()) {
    if (IsBranchStartLayer(reader)) continue;  // begins a tile, reads a tensor from outside
    for (const qir::InputLink& input : reader.GetInputs()) {
      const Layer* producer = input.Get() ? input.Get()->GetProducer() : nullptr;
      if (!producer || !RunOnDifferentTargets(couple, *producer, reader)) continue;

      // All layers of a tile have the same "BranchId".
      const qir::AnnotationValue* tile = reader.annotations.Find("BranchId");
      if (!tile) {
        LogWarning("Encounter layer which lacks branchID");
        LogError("ExtractDefUseInfo failed");  // the log's name for FindDependencies
        return std::nullopt;
      }
      const TileAndDirection tileAndDirection = {
          .tile = static_cast<uint32_t>(tile->integer),
          .producerTarget = couple.hints.GetHintTarget(*producer),
          .readerTarget = couple.hints.GetHintTarget(reader),
      };
      dependencies[tileAndDirection].push_back(
          {.producer = GetLocation(*producer), .reader = GetLocation(reader)});
    }
  }
  return dependencies;
}

// Returns the SliceLayer that begins each tile, in the order of the graph. If a tile begins with
// several SliceLayers, only the first one is returned. Returns std::nullopt if one of these
// SliceLayers doesn't have the annotation "TileIndex", which tells its tile.
std::optional<std::vector<Layer*>> FindFirstLayersOfTiles(const DirectCouple& couple) {
  std::vector<Layer*> firstLayers;
  std::set<std::array<int32_t, 4>> seenTiles;
  for (Layer& layer : couple.GetInterval()) {
    if (!IsBranchStartLayer(layer)) continue;
    const std::optional<TileIndex> tile = GetTileIndex(layer);
    if (!tile) return std::nullopt;
    // A tile can have several start layers, for instance if it reads several tensors from outside.
    const bool isFirstOfTile =
        seenTiles.insert({tile->batch, tile->row, tile->column, tile->channel}).second;
    if (isFirstOfTile) firstLayers.push_back(&layer);
  }
  return firstLayers;
}

// Returns whether the layer belongs to a tile at the top of the image.
bool IsInFirstRow(const Layer& layer) {
  const std::optional<TileIndex> tile = GetTileIndex(layer);
  return tile && tile->row == 0;
}

// Lists of layers whose tiles are computed at the same time. With two cores, these are the tiles in
// the rows 0 and 1 of a column of tiles, then those in the rows 2 and 3, and so on. The key is a
// tile's row divided by the number of cores, and its column.
using ConcurrentLayers = std::map<std::pair<int32_t, int32_t>, std::vector<Layer*>>;

// Puts layers whose tiles are computed at the same time into one list. Returns std::nullopt if a
// layer belongs to no tile.
std::optional<ConcurrentLayers> FindConcurrentLayers(const std::vector<Layer*>& layers,
                                                     uint32_t coreNum) {
  ConcurrentLayers concurrentLayers;
  for (Layer* layer : layers) {
    const std::optional<TileIndex> tile = GetTileIndex(*layer);
    if (!tile) return std::nullopt;
    const auto block = static_cast<int32_t>(tile->row / coreNum);
    concurrentLayers[{block, tile->column}].push_back(layer);
  }
  return concurrentLayers;
}

// Layers whose tiles are computed at the same time: the layer that the first core runs, and those
// that the other cores run. If all of them run on a single core, or in a single group of EDMA, no
// core has to wait for another one. Then `otherCores` is empty, and `firstCore` isn't used.
struct LayersOfCores {
  Layer* firstCore;
  std::vector<Layer*> otherCores;
};

// Sorts the layers by the core that runs each. Either each layer must run in an execution group of
// its own, or all in the same one. Otherwise returns std::nullopt and logs an error.
std::optional<LayersOfCores> SplitByCore(const DirectCouple& couple,
                                         const std::vector<Layer*>& layers) {
  // Each core of ZUNA is an execution group, and so is each direction of EDMA, the copy engine.
  std::map<uint8_t, Layer*> layersByGroup;
  for (Layer* layer : layers) layersByGroup[couple.hints.GetHintGroup(*layer)] = layer;

  // `layers` has a layer of each of the tiles that are computed at the same time. If a single group
  // runs all of these layers, no core has to wait for another one, and `otherCores` stays empty.
  // There can even be only one layer: if two cores share a column of three tiles, the first core
  // computes the third tile, and the other core has nothing to do then.
  const bool isSingleGroup = layersByGroup.size() == 1;
  if (isSingleGroup) return LayersOfCores{.firstCore = layers.front(), .otherCores = {}};

  const bool isGroupShared = layersByGroup.size() < layers.size();
  if (isGroupShared) {
    LogError("All the groups in a SMP group are expected to be different.");
    return std::nullopt;
  }

  // The first core is the group with the lowest number.
  LayersOfCores result = {.firstCore = layersByGroup.begin()->second, .otherCores = {}};
  for (const auto& [group, layer] : llvm::drop_begin(layersByGroup)) {
    result.otherCores.push_back(layer);
  }
  return result;
}

}  // namespace

// Inserts layers by which execution groups, such as the cores of ZUNA, wait for each other and for
// the camera's image processor. In the log, the steps of this function have other names.
bool InsertHSESMPPass::Run() {
  if (!InitializeHSE()) return Fail("InitializeHSE failed");
  if (!FindPairsInsideTiles()) return Fail("RecordIntraSyncPairLayers encounter errors");
  if (!FindPairsBetweenTiles()) return Fail("RecordInterSyncPairLayers encounter errors");
  if (!InsertPairsInsideTiles()) return Fail("InsertIntraSyncLayers failed");
  if (!InsertPairsBetweenTiles()) return Fail("InsertInterSyncLayers failed");
  if (!InsertIspSync()) return Fail("InsertExternalSyncLayers failed");
  if (!ValidatePattern()) return Fail("ValidateHSEPattern failed");
  MarkPack();
  return true;
}

// Initializes `table_`, which tells by which hardware semaphore (HSE) one execution group wakes
// another. A group is a core of ZUNA, or one of the two directions in which EDMA, the copy engine,
// copies tiles.
bool InsertHSESMPPass::InitializeHSE() {
  // Keep these semaphores for the image processor.
  for (const uint32_t id : {kColumnStartId, kWaitIspId, kWakeIspId}) table_.Reserve(id);

  const auto zuna = couple_.groups.find(TargetId::ZUNA_3_0);
  const auto edma = couple_.groups.find(TargetId::EDMA_3_0);
  if (zuna == couple_.groups.end() || edma == couple_.groups.end()) {
    return Fail("There is no target available for ISP Direct couple.");
  }
  const std::vector<uint8_t>& cores = zuna->second;
  const std::vector<uint8_t>& copyDirections = edma->second;

  // Choose semaphores by which the first core and each other core can wait for each other.
  if (!table_.RegisterGroupPairs(cores)) return Fail("Allocate HSE between ZUNA groups failed");

  // Choose semaphores by which EDMA and the cores can wait for each other. Each pair of a core and
  // a direction of EDMA gets two: the core wakes EDMA by one, and EDMA wakes the core by the other.
  if (!table_.AllocateBetween(copyDirections, cores)) {
    return Fail("Allocate HSE between EDMA and ZUNA groups failed");
  }
  return true;
}

// Notes in `pairs` that the execution group of the layer `wait` has to wait for a signal from the
// group of the layer `wake`. Returns false and logs an error if there is no semaphore for that.
bool InsertHSESMPPass::AddPair(std::vector<SyncPair>& pairs, Layer* wake, Layer* wait) {
  const std::optional<uint32_t> id = table_.Lookup(GetGroup(*wake), GetGroup(*wait));
  if (!id) return false;
  pairs.push_back({wake, wait, *id});
  return true;
}

// Finds out where ZUNA and EDMA, the copy engine, have to wait for each other while they compute a
// tile: where a layer on one of them reads a result of the other.
bool InsertHSESMPPass::FindPairsInsideTiles() {
  const std::vector<Layer*> layers = NumberLayers(couple_.graph);  // by position in the graph
  const std::optional<DependenciesByDirection> dependencies = FindDependencies(couple_);
  if (!dependencies) return false;

  // Look at one tile and one direction at a time: at what ZUNA reads from EDMA, or EDMA from ZUNA.
  for (const auto& [tileAndDirection, dependenciesOfTile] : *dependencies) {
    // A single wait can be enough for several dependencies.
    for (const Dependency& dependency : MergeDependencies(dependenciesOfTile)) {
      Layer* producer = layers[dependency.producer];
      Layer* reader = layers[dependency.reader];
      if (!AddPair(pairsInsideTiles_, /*wake=*/producer, /*wait=*/reader)) return false;
    }
  }
  return true;
}

bool InsertHSESMPPass::FindPairsBetweenTiles() { return FindHeads() && FindTails(); }

// Finds out where cores have to wait before they begin a tile. The first core waits for the image
// processor, which delivers the tiles. Each other core waits for the first core.
bool InsertHSESMPPass::FindHeads() {
  const std::optional<std::vector<Layer*>> heads = FindFirstLayersOfTiles(couple_);
  if (!heads) return false;

  // The cores take turns with the rows of tiles. For instance, the first of two cores computes the
  // rows 0, 2, 4 and so on.
  for (Layer* head : *heads) {
    const bool isTileOfFirstCore = GetTileIndex(*head)->row % couple_.coreNum == 0;
    if (isTileOfFirstCore) ispHeads_.push_back(head);
  }
  return LetOthersWaitForFirstCore(*heads);
}

// Finds out after which tiles the image processor must be woken, so that it takes the finished
// tiles. Also finds out after which tiles the first core must wait until the other cores have
// finished theirs.
bool InsertHSESMPPass::FindTails() {
  // Each tile has an output of its own. The tail of a tile is its last layer, which computes this
  // output.
  std::vector<Layer*> tails;
  for (const qir::OutputLayer* output : couple_.graph.outputs) {
    tails.push_back(output->GetInput(0)->GetProducer());
  }

  // The outputs come column by column, so the next tile lies below, or in the next column.
  for (size_t i = 0; i < tails.size(); ++i) {
    const bool isLastInColumn = i + 1 == tails.size() || IsInFirstRow(*tails[i + 1]);
    if (MustWakeIsp(*tails[i], isLastInColumn)) ispTails_.push_back(tails[i]);
  }
  return LetFirstCoreWaitForOthers(tails);
}

// Returns whether the image processor must be woken after `tail`, the last layer of a tile. The
// cores compute neighbouring tiles of a column at the same time, and the image processor is woken
// once for all of these. `isLastInColumn` tells whether the tile is the last one of its column.
bool InsertHSESMPPass::MustWakeIsp(const Layer& tail, bool isLastInColumn) const {
  // If ZUNA runs the last layers of the tiles, its first core wakes the image processor, and the
  // other cores don't.
  const uint8_t firstCore = couple_.groups.at(TargetId::ZUNA_3_0).front();
  if (GetGroup(tail) == firstCore) return true;
  if (couple_.hints.GetHintTarget(tail) != TargetId::EDMA_3_0) return false;

  // If EDMA, the copy engine, finishes the tiles, it wakes the image processor after each tile of
  // the last core, and at the end of each column of tiles. For instance, if three cores share a
  // column of four tiles, it does so after the third tile and after the fourth.
  const std::optional<TileIndex> tile = GetTileIndex(tail);
  if (!tile) return false;
  const uint32_t core = tile->row % couple_.coreNum;
  const bool isTileOfLastCore = core == couple_.coreNum - 1;
  return isTileOfLastCore || isLastInColumn;
}

// Lets the other cores wait for a signal from the first core before they begin their tiles. The
// first core sends the signal before it begins its own tile, so all cores can work at the same
// time. `heads` has the first layer of each tile.
bool InsertHSESMPPass::LetOthersWaitForFirstCore(const std::vector<Layer*>& heads) {
  const auto concurrentHeads = FindConcurrentLayers(heads, couple_.coreNum);
  if (!concurrentHeads) return false;
  for (const auto& [position, layers] : *concurrentHeads) {
    const std::optional<LayersOfCores> cores = SplitByCore(couple_, layers);
    if (!cores) return false;
    for (Layer* otherHead : cores->otherCores) {
      if (!AddPair(pairsAtHeads_, /*wake=*/cores->firstCore, /*wait=*/otherHead)) return false;
    }
  }
  return true;
}

// The cores compute neighbouring tiles at the same time. Lets the first core wait after its tile
// until the other cores have finished their tiles. If EDMA, the copy engine, runs the last layers
// of the tiles, the first core doesn't wait: each core wakes EDMA instead. `tails` has the last
// layer of each tile.
bool InsertHSESMPPass::LetFirstCoreWaitForOthers(const std::vector<Layer*>& tails) {
  const auto concurrentTails = FindConcurrentLayers(tails, couple_.coreNum);
  if (!concurrentTails) return false;
  for (const auto& [position, layers] : *concurrentTails) {
    const std::optional<LayersOfCores> cores = SplitByCore(couple_, layers);
    if (!cores) return false;
    // `layers` has the last layers of tiles that are computed at the same time. If one group of
    // EDMA runs all of these layers, `otherCores` is empty, and the first core doesn't wait.
    for (Layer* otherTail : cores->otherCores) {
      if (!AddPair(pairsAtTails_, /*wake=*/otherTail, /*wait=*/cores->firstCore)) return false;
    }
  }
  return true;
}

// Inserts a WakeLayer or a WaitLayer before `position`, for a signal between execution groups or
// with the image processor. Annotates it with the hardware semaphore `id` as "HSEID", and with the
// purpose `kind` as "dcTarget". The new layer runs where the layer `like` runs, and belongs to the
// same tile. Returns nullptr if `like` has no tile.
template <typename T>
T* InsertHSESMPPass::InsertSyncLayer(qir::LayerList::iterator position, uint32_t id, SyncKind kind,
                                     const Layer& like) {
  if (!GetTileIndex(like)) {  // there is no tile that the new layer could get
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

bool InsertHSESMPPass::InsertPairsInsideTiles() {
  constexpr SyncKind kKind = SyncKind::kInsideTile;
  for (const auto& [producer, user, id] : pairsInsideTiles_) {
    if (!InsertSyncLayer<WakeLayer>(++PositionOf(producer), id, kKind, *producer)) return false;
    if (!InsertSyncLayer<WaitLayer>(PositionOf(user), id, kKind, *user)) return false;
  }
  return true;
}

bool InsertHSESMPPass::InsertPairsBetweenTiles() {
  return InsertPairsAtHeads() && InsertPairsAtTails();
}

// Inserts a WakeLayer and a WaitLayer for each pair in `pairsAtHeads_`. The WakeLayer comes before
// the head, the first layer, of the first core's tile. The WaitLayer comes before the head of
// another core's tile. So the other core only begins its tile when the first core has woken it.
bool InsertHSESMPPass::InsertPairsAtHeads() {
  constexpr SyncKind kKind = SyncKind::kBetweenTiles;
  for (const auto& [firstCoreHead, otherHead, id] : pairsAtHeads_) {
    WakeLayer* wake =
        InsertSyncLayer<WakeLayer>(PositionOf(firstCoreHead), id, kKind, *firstCoreHead);
    if (!wake) return false;
    if (!InsertSyncLayer<WaitLayer>(PositionOf(otherHead), id, kKind, *otherHead)) return false;

    // There is a WakeLayer for each other core before the first core's tile. `headWakes_` keeps the
    // first of these WakeLayers. InsertIspSync will insert a WaitLayer before this WakeLayer, so
    // that the first core waits for the image processor before it wakes other cores.
    const bool isFirstWake = !headWakes_.contains(firstCoreHead);
    if (isFirstWake) headWakes_[firstCoreHead] = wake;
  }
  return true;
}

// Inserts a WakeLayer and a WaitLayer for each pair in `pairsAtTails_`. The WakeLayer comes after
// the tail, the last layer, of another core's tile. The WaitLayer comes after the tail of the first
// core's tile. So the first core only goes on when both tiles are finished.
bool InsertHSESMPPass::InsertPairsAtTails() {
  constexpr SyncKind kKind = SyncKind::kBetweenTiles;
  for (const auto& [otherTail, firstCoreTail, id] : pairsAtTails_) {
    if (!InsertSyncLayer<WakeLayer>(++PositionOf(otherTail), id, kKind, *otherTail)) return false;
    WaitLayer* wait =
        InsertSyncLayer<WaitLayer>(++PositionOf(firstCoreTail), id, kKind, *firstCoreTail);
    if (!wait) return false;

    // `tailWaits_` keeps the last of the WaitLayers behind the tail. InsertIspSync will insert a
    // WakeLayer for the image processor behind this WaitLayer. The last WaitLayer is the one that
    // was inserted first: each new WaitLayer comes directly behind the tail, before the older ones.
    const bool wasInsertedFirst = !tailWaits_.contains(firstCoreTail);
    if (wasInsertedFirst) tailWaits_[firstCoreTail] = wait;
  }
  return true;
}

// Inserts the layers by which the network waits until the image processor has delivered tiles, and
// those by which it wakes the image processor when tiles of the result are finished.
bool InsertHSESMPPass::InsertIspSync() {
  // Counts how often the tiles of a column wait for the image processor, and how often they wake
  // the image processor.
  struct Column {
    Layer* firstWait = nullptr;  // the WaitLayer before the column's first tile
    uint32_t waits = 0, wakes = 0;
  };
  std::map<int32_t, Column> columns;
  // Returns the layer that `map` has for `layer`, or `layer` itself if there is none.
  const auto findOrSelf = [](const auto& map, Layer* layer) {
    const auto found = map.find(layer);
    return found == map.end() ? layer : found->second;
  };

  // Before each tile of the first core, insert a WaitLayer that waits for the image processor. If
  // the first core wakes other cores before the tile, the WaitLayer comes before these WakeLayers.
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

  // A column consists of the tiles that lie below each other in the image. Insert a WaitLayer
  // before the first tile of each column. The WaitLayer of the first column becomes
  // `couple_.begin`, the first layer that takes part in direct couple.
  bool hasColumn = false;
  for (const auto& [index, column] : columns) {
    if (!column.firstWait) continue;
    Layer* start = InsertSyncLayer<WaitLayer>(PositionOf(column.firstWait), kColumnStartId,
                                              SyncKind::kColumnStart, *column.firstWait);
    if (!start) return false;
    if (!std::exchange(hasColumn, true)) couple_.begin = PositionOf(start);
  }
  if (!hasColumn) return Fail("The map recording head layers of ISP tile is empty.");

  // Insert a WakeLayer for the image processor behind each layer in `ispTails_`, which are the last
  // layers of tiles. If there are WaitLayers behind the tail, by which the first core waits for
  // other cores, the WakeLayer comes behind these.
  for (Layer* tail : ispTails_) {
    Layer* last = findOrSelf(tailWaits_, tail);
    Layer* wake =
        InsertSyncLayer<WakeLayer>(++PositionOf(last), kWakeIspId, SyncKind::kWithIsp, *last);
    if (!wake) return false;
    ++columns[GetTileIndex(*wake)->column].wakes;
  }

  // In each column, the number of waits for the image processor must be even, and so must the
  // number of wakes.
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

// Checks the hardware semaphores (HSE) of the layers that wait for a semaphore or signal it. Each
// must be one that `table_` has handed out or reserved. The network must wake the image processor
// as often as it waits for it.
bool InsertHSESMPPass::ValidatePattern() const {
  std::array<uint32_t, HSETable::kSize> layersBySemaphore = {};  // how many layers use it
  bool areValid = true;
  for (const Layer& layer : couple_.GetInterval()) {
    if (!layer.Is<WaitLayer, WakeLayer>()) continue;
    const qir::AnnotationValue* semaphore = layer.annotations.Find("HSEID");
    if (semaphore && table_.IsTaken(semaphore->integer)) {
      ++layersBySemaphore[semaphore->integer];
    } else {
      std::ostringstream text;
      qir::PrintLayerAttributes(text, layer);
      LogError("Find invalid HSE Index in layer {}", text.str());
      areValid = false;
    }
  }

  const uint32_t waits = layersBySemaphore[kWaitIspId];
  const uint32_t wakes = layersBySemaphore[kWakeIspId];
  if (waits == wakes) return areValid;
  return Fail("HSE[{}] count = {} while HSE[{}] count = {}", kWaitIspId, waits, kWakeIspId, wakes);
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
