#pragma once

#include <map>
#include <vector>

#include "proprietary/backends/zuna/v3/dialect/Notes.h"
#include "proprietary/backends/zuna/v3/dialect/Ops.h"

namespace mlir::zuna::V3_0 {

// Decides which engines of a core wait for each other.
//
// The engines of a core work at the same time. Each executes its own commands in their order, and
// gives signals to the others. A channel carries signals from one engine to another: `ste_sbld`,
// for example, from the store engine to the loader of the share buffer. A command that waits takes
// the next signal of the channel, whichever command gave it. So there must be as many commands that
// wait as commands that give a signal, in the same order. A channel holds up to 15 signals.
//
// The operations of a core are analysed flow by flow, the `zuna.flow_indicator` of each flow last.
// The results are the channels' notes on the operations, which encoders read.
class DependencyAnalysis {
 public:
  // --- A reader waits until another operation has made a tensor or a table ---

  // Lets later operations wait until `producer` has made `result`.
  void AddPendingProducer(Operation* producer, Value result, const Channel& channel);
  // Lets `consumer` wait until all these values are there, unless an earlier wait ensures it.
  void WaitForProducers(Operation* consumer, ValueRange values, const Channel& channel);

  // --- Engines wait for each other with every tile of a flow ---
  //
  // The two operations at the ends of a channel call one function each, with the same `value`. The
  // operation that comes first in the flow opens the channel, the other one closes it.

  // The loader of what the shuffler has kept (`waiter`) waits until it is there.
  void OpenWakeChannel(Operation* waker, Value value, const Channel& channel);
  void CloseWakeChannel(Operation* waiter, Value value, const Channel& channel);
  // An operation that fills a place (`waiter`) waits until another operation has read what the
  // place holds, and so has released it. Places hold tables on the chip, or what the shuffler keeps
  // in memory.
  void OpenReleaseChannel(Operation* waiter, Value value, const Channel& channel);
  void CloseReleaseChannel(Operation* waker, Value value, const Channel& channel);

  // Writes the notes for all channels that were opened and closed in this flow.
  void EndFlow(FlowIndicatorOp flow);
  // Removes the notes by which `waiter` waits for a release, and by which it would get the signal.
  void DropRelease(Operation* waiter, const Channel& channel);

 private:
  // The operations that can give signals on a channel, in their order.
  struct Producers {
    std::vector<Operation*> operations;
    DenseMap<Value, SmallVector<size_t, 1>> ofValue;  // which of `operations` make a value
    size_t firstPending = 0;  // a consumer has already waited for the operations before this one
  };
  struct Pair {
    Operation* waker = nullptr;
    Operation* waiter = nullptr;
    Value value;
  };
  struct ReleaseChannel {
    SmallVector<Pair, 4> pairs;
    // There are more releases than the channel has room for. Then a single one stands for all: the
    // first operation that fills a place waits for the last one that reads.
    bool isFull = false;
  };

  // Returns the producers on this channel, on the core of `op`.
  Producers& GetProducers(const Channel& channel, Operation* op);
  void MarkReleases(const Channel& channel, SmallVectorImpl<Pair>& pairs, bool reloads);
  void MarkWakes(const Channel& channel, SmallVectorImpl<Pair>& pairs);

  std::map<std::pair<Channel, uint8_t>, Producers> producers_;  // by channel and core
  // Of the current flow.
  std::map<Channel, SmallVector<Pair, 4>> wakes_;
  std::map<Channel, ReleaseChannel> releases_;
  // The operation that releases a place, by channel and by the operation that waits for it.
  std::map<std::pair<Channel, Operation*>, Operation*> releasedBy_;
};

}  // namespace mlir::zuna::V3_0
