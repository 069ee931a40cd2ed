#pragma once

#include <unordered_map>
#include <vector>

#include "compiler/directcouple/DirectCouple.h"
#include "compiler/directcouple/HSETable.h"

namespace quiren::compiler {

// Makes the execution groups of a direct-couple graph wait for each other where data crosses from
// one to another, and for the image processor where it delivers or takes tiles. To that end it
// inserts a WakeLayer in one group and a WaitLayer in the other, both with the id of the same
// hardware semaphore (HSE). At last it marks all layers of the interval as one pack.
//
// SMP means that the cores work on neighbouring tile rows at the same time, each core in a group of
// its own. Only the first core, or EDMA, waits for the image processor and wakes it, on behalf of
// all cores. The other cores wait for the first core and wake it.
class InsertHSESMPPass {
 public:
  explicit InsertHSESMPPass(DirectCouple& couple) : couple_(couple), context_(couple.context) {}

  bool Run();

 private:
  // The group of layer `wake` wakes the group of layer `wait`.
  struct SyncPair {
    qir::Layer* wake;
    qir::Layer* wait;
    uint32_t id;  // of the semaphore
  };
  // What a WakeLayer or a WaitLayer is for. Its note "dcTarget" has the number.
  enum class SyncKind : uint32_t { kBetweenBranches = 1, kInsideBranch, kWithIsp, kColumnStart };

  bool InitializeHSE();
  bool FindPairsInsideBranches();
  bool FindPairsBetweenBranches();
  bool FindHeads();
  bool FindTails();
  bool CompletesBlockOnEdma(const qir::Layer& tail, const qir::Layer* nextTail) const;
  bool PairWithFirstCore(std::vector<qir::Layer*> layers, bool firstCoreWakes);
  bool InsertPairsInsideBranches();
  bool InsertPairsBetweenBranches();
  bool InsertIspSync();
  bool ValidatePattern() const;
  void MarkPack();

  uint8_t GetGroup(const qir::Layer& layer) const { return couple_.hints.GetHintGroup(layer); }
  // Inserts a WakeLayer or a WaitLayer before `position`, in the same group and tile as `like`.
  // Returns nullptr if `like` has no tile.
  template <typename T>
  T* InsertSyncLayer(qir::LayerList::iterator position, uint32_t id, SyncKind kind,
                     const qir::Layer& like);

  DirectCouple& couple_;
  qir::Context& context_;
  HSETable table_;

  // A head is the first layer of a tile's branch, a tail its last one.
  std::vector<SyncPair> pairsInsideBranches_;
  std::vector<SyncPair> pairsAtHeads_, pairsAtTails_;
  // The heads before which the image processor has to deliver tiles, and the tails after which it
  // can take tiles.
  std::vector<qir::Layer*> ispHeads_, ispTails_;
  // By head, the first WakeLayer by which it wakes other cores. By tail, the last WaitLayer by
  // which it waits for them.
  std::unordered_map<const qir::Layer*, qir::Layer*> headWakes_, tailWaits_;
};

}  // namespace quiren::compiler
