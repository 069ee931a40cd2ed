#pragma once

#include <map>
#include <vector>

#include "proprietary/backends/zuna/v3/dialect/Annotations.h"
#include "proprietary/backends/zuna/v3/dialect/Ops.h"

namespace mlir::zuna::V3_0 {

// Decides which engines of a core wait for each other.
//
// The engines of a core work at the same time. Each of them executes its own commands in their
// order, and gives signals to the others. A channel carries the signals from one engine to another:
// the channel `ste_sbld`, for example, leads from the store engine to the loader of the share
// buffer. A command that waits takes the next signal of the channel, whichever command gave it. So
// there must be as many commands that wait as commands that give a signal, in the same order. A
// channel holds up to 15 signals.
//
// The operations of a core are analysed flow by flow, the `zuna.flow_indicator` of each flow last.
// The results are the channels' annotations on the operations, which encoders read.
class DependencyAnalysis {
 public:
  // With the next two functions, an operation waits until another one has written what it reads.

  // Lets later operations wait until `producer` has written `result`, a tensor or a table.
  void AddPendingProducer(Operation* producer, Value result, const Channel& channel);
  // Lets `consumer` wait for all of these values that its core writes, unless an operation before
  // it has already waited for them on `channel`. A loader doesn't wait for stores of its own flow.
  void WaitForProducers(Operation* consumer, ValueRange values, const Channel& channel);

  // With the functions below, engines wait for each other within a flow, mostly with every tile.
  // The two operations at the ends of a channel call one function each, with the same `value`. The
  // one that comes first in the flow calls `Open…`, the other one `Close…`.

  // Lets `waiter`, which loads what the shuffler engine has kept of earlier tiles, wait until
  // `waker` has written it.
  void OpenWakeChannel(Operation* waker, Value value, const Channel& channel);
  void CloseWakeChannel(Operation* waiter, Value value, const Channel& channel);
  // Lets `waiter`, which fills a place, wait until `waker` has read what the place still holds, and
  // so has released it. Such places hold tables on the chip, or what the shuffler keeps in memory.
  void OpenReleaseChannel(Operation* waiter, Value value, const Channel& channel);
  void CloseReleaseChannel(Operation* waker, Value value, const Channel& channel);

  // Writes the annotations for all channels that were opened and closed in this flow. The encoders
  // make signals of them.
  void EndFlow(FlowIndicatorOp flow);
  // Removes the annotation by which `waiter` waits for the release of a place, and the one by which
  // another operation gives the signal for it.
  void DropRelease(Operation* waiter, const Channel& channel);

 private:
  // The operations that can give signals on a channel, in their order.
  struct Producers {
    std::vector<Operation*> operations;
    // For each value, the indexes of the `operations` that write it.
    DenseMap<Value, SmallVector<size_t, 1>> ofValue;
    size_t numAwaited = 0;  // for so many of the first `operations`, a consumer has already waited
    // Returns for how many operations no consumer has waited yet.
    size_t CountPending() const { return operations.size() - numAwaited; }
  };
  // Two operations of a flow: `waiter` waits until `waker` has written `value`.
  struct Wake {
    Operation* waker = nullptr;
    Operation* waiter = nullptr;  // null until CloseWakeChannel is called for `value`
    Value value;
  };
  // A place that `writer` fills with `value`, and from which `reader` reads it.
  struct Place {
    Operation* writer = nullptr;
    Operation* reader = nullptr;  // null until CloseReleaseChannel sets it
    Value value;
  };
  struct ReleaseChannel {
    SmallVector<Place, 4> places;  // in the order in which they are filled
    // Whether there are too many places to give each a signal of its own. Then a single signal says
    // that the old contents of all places have been read. The last operation that reads a place
    // gives it, and the first one that fills a place waits for it.
    bool hasSharedSignal = false;
  };

  // The place `latest` has just been read. Drops the places that follow it in the list and were
  // read earlier: the signal for `latest` is enough for them, too.
  static void DropNeedlessPlaces(SmallVectorImpl<Place>& places, Place* latest);
  // Returns the producers on this channel, on the core of `op`.
  Producers& GetProducers(const Channel& channel, Operation* op);
  // Lets `writer` wait until `reader` has released a place.
  void AddRelease(Operation* reader, Operation* writer, const Channel& channel);
  static void AnnotateCount(ArrayRef<Place> places, size_t numSignals, const Channel& channel);
  void MarkReleases(const Channel& channel, SmallVectorImpl<Place>& places,
                    bool refillsForEachTile);
  void MarkWakes(const Channel& channel, SmallVectorImpl<Wake>& wakes);

  std::map<std::pair<Channel, uint8_t>, Producers> producers_;  // by channel and core
  // For each channel, the pairs of operations in the current flow of which one waits for the other.
  std::map<Channel, SmallVector<Wake, 4>> wakes_;
  std::map<Channel, ReleaseChannel> releases_;
  // For each channel, and each operation that waits for a signal before it fills a place, the
  // operation that gives this signal.
  std::map<std::pair<Channel, Operation*>, Operation*> releasedBy_;
};

}  // namespace mlir::zuna::V3_0
