#pragma once

#include <unordered_map>
#include <vector>

#include "compiler/directcouple/DirectCouple.h"
#include "compiler/directcouple/HSETable.h"

namespace quiren::compiler {

// Makes the execution groups of a direct-couple graph, which run at the same time, wait for each
// other, for instance where one reads what another computes. They also wait for the camera's image
// processor, which delivers the tiles of the input and takes those of the output.
//
// Where group B has to wait for group A, the pass inserts a WakeLayer into A and a WaitLayer into
// B, both with the id of the same hardware semaphore (HSE). In the end it gives all layers that
// take part the same annotation "packId", by which backends know that they belong together.
//
// SMP means that the cores work on neighbouring tile rows at the same time, each core in a group of
// its own. Before the cores begin their tiles, the first core waits for the image processor, and
// then wakes the other cores. When the other cores have finished their tiles, they wake the first
// core, which then wakes the image processor. If EDMA, the copy engine, takes the tiles out, each
// core wakes EDMA instead, and EDMA wakes the image processor.
class InsertHSESMPPass {
 public:
  explicit InsertHSESMPPass(DirectCouple& couple) : couple_(couple), context_(couple.context) {}

  bool Run();

 private:
  // A signal between two execution groups, such as the cores of ZUNA: the group that runs layer
  // `wake` sends it, and the group that runs layer `wait` waits for it.
  struct SyncPair {
    qir::Layer* wake;
    qir::Layer* wait;
    uint32_t id;  // of the hardware semaphore for the signal
  };
  // What a WakeLayer or a WaitLayer is for. Its annotation "dcTarget" has the number.
  enum class SyncKind : uint32_t { kBetweenTiles = 1, kInsideTile, kWithIsp, kColumnStart };

  bool InitializeHSE();
  bool FindPairsInsideTiles();
  bool FindPairsBetweenTiles();
  bool FindHeads();
  bool FindTails();
  bool MustWakeIsp(const qir::Layer& tail, bool isLastInColumn) const;
  bool LetOthersWaitForFirstCore(const std::vector<qir::Layer*>& heads);
  bool LetFirstCoreWaitForOthers(const std::vector<qir::Layer*>& tails);
  bool AddPair(std::vector<SyncPair>& pairs, qir::Layer* wake, qir::Layer* wait);
  bool InsertPairsInsideTiles();
  bool InsertPairsBetweenTiles();
  bool InsertPairsAtHeads();
  bool InsertPairsAtTails();
  bool InsertIspSync();
  bool ValidatePattern() const;
  void MarkPack();

  uint8_t GetGroup(const qir::Layer& layer) const { return couple_.hints.GetHintGroup(layer); }
  // Inserts a WakeLayer or a WaitLayer before `position`, in the group and tile of the layer
  // `like`. Returns nullptr if `like` has no tile.
  template <typename T>
  T* InsertSyncLayer(qir::LayerList::iterator position, uint32_t id, SyncKind kind,
                     const qir::Layer& like);

  DirectCouple& couple_;
  qir::Context& context_;
  HSETable table_;

  // The first of the layers that compute a tile is called the head of the tile, and the last one
  // the tail.
  std::vector<SyncPair> pairsInsideTiles_;
  std::vector<SyncPair> pairsAtHeads_;  // the first core lets others begin their tiles
  std::vector<SyncPair> pairsAtTails_;  // the first core waits until others have finished theirs
  std::vector<qir::Layer*> ispHeads_;   // before them, the image processor has to deliver tiles
  std::vector<qir::Layer*> ispTails_;   // after them, the image processor can take tiles

  // Before the first core begins a tile, WakeLayers wake the other cores. This map leads from the
  // head of the tile, its first layer, to the first of these WakeLayers. Heads without WakeLayers
  // have no entry.
  std::unordered_map<const qir::Layer*, qir::Layer*> headWakes_;
  // When the first core has finished a tile, WaitLayers let it wait for the other cores. This map
  // leads from the tail of the tile, its last layer, to the last of these WaitLayers. Tails without
  // WaitLayers have no entry.
  std::unordered_map<const qir::Layer*, qir::Layer*> tailWaits_;
};

}  // namespace quiren::compiler
