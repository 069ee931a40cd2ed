#pragma once

#include <unordered_map>
#include <vector>

#include "compiler/directcouple/DirectCouple.h"
#include "compiler/directcouple/HSETable.h"

namespace quiren::compiler {

// Makes the execution groups of a direct-couple graph wait for each other exactly where data
// crosses between them, and for the image processor at the tile rows that it delivers or takes:
// inserts pairs of a WakeLayer in one group and a WaitLayer in the other, which carry the id of a
// hardware semaphore. At last it marks all that takes part as one pack.
//
// SMP: the cores work on neighbouring tile rows at the same time, each in a group of its own. The
// first core speaks with the image processor for all of them.
class InsertHSESMPPass {
 public:
  explicit InsertHSESMPPass(DirectCouple& couple) : couple_(couple), context_(couple.context) {}

  bool Run();

 private:
  // One layer's group wakes the other's.
  struct SyncPair {
    qir::Layer* wake;
    qir::Layer* wait;
    uint32_t id;
  };
  enum class SyncKind : uint32_t { kBetweenBranches = 1, kInsideBranch, kWithIsp, kColumnStart };

  bool InitializeHSE();
  bool FindPairsInsideBranches();
  bool FindPairsBetweenBranches();
  bool FindHeads();
  bool FindTails();
  bool IsIspTail(const qir::Layer& layer, const qir::Layer* next) const;
  bool PairWithFirstCore(std::vector<qir::Layer*> layers, bool firstCoreWakes);
  bool InsertPairsInsideBranches();
  bool InsertPairsBetweenBranches();
  bool InsertIspSync();
  bool ValidatePattern() const;
  void MarkPack();

  uint8_t GetGroup(const qir::Layer& layer) const { return couple_.hints.GetHintGroup(layer); }
  // Null when `like`, whose group and tile the new layer shares, has no tile.
  template <typename T>
  T* Insert(qir::LayerList::iterator position, uint32_t id, SyncKind kind, const qir::Layer& like);

  DirectCouple& couple_;
  qir::Context& context_;
  HSETable table_;
  std::vector<SyncPair> insideBranches_;
  std::vector<SyncPair> atHeads_, atTails_;
  // What the image processor delivers a tile row to, and takes one from.
  std::vector<qir::Layer*> heads_, tails_;
  // The first layer by which a head wakes other cores, the last by which a tail waits for them.
  std::unordered_map<const qir::Layer*, qir::Layer*> headWakes_, tailWaits_;
};

}  // namespace quiren::compiler
