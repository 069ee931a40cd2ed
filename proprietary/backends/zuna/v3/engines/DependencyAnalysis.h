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
  // Lets `consumer` wait until the producers of `values` have written them. Ignores producers on
  // other cores, and stores of the consumer's own flow. `consumer` doesn't wait if an earlier
  // operation has already waited for the same producers on `channel`.
  void WaitForProducers(Operation* consumer, ValueRange values, const Channel& channel);

  // The functions below add signals between two operations of the same flow. Each pair of
  // operations needs two calls with the same `value`: first `Open…` for the operation that comes
  // first in the flow, and then `Close…` for the other operation.

  // The shuffler engine writes the edges of tiles to memory, and a loader reads them for later
  // tiles. These two functions let the loader, `waiter`, wait until the shuffler, `waker`, has
  // written the edge `value`.
  void OpenWakeChannel(Operation* waker, Value value, const Channel& channel);
  void CloseWakeChannel(Operation* waiter, Value value, const Channel& channel);
  // An engine may only overwrite data, such as a table on the chip or the edge of a tile in memory,
  // when another engine has read it. These two functions let `waiter`, which writes new data, wait
  // for a signal from `waker`, which reads the old data.
  void OpenReleaseChannel(Operation* waiter, Value value, const Channel& channel);
  void CloseReleaseChannel(Operation* waker, Value value, const Channel& channel);

  // Annotates which operations of this flow give signals, and which ones wait for signals. The
  // functions `Open…` and `Close…` have collected these operations.
  void EndFlow(FlowIndicatorOp flow);
  // Removes the signal on `channel` for which `waiter` waits before it overwrites old data. That
  // is, removes the annotation `channel.wait` of `waiter`, and the annotation `channel.wakeup` of
  // the operation that gives the signal.
  void DropRelease(Operation* waiter, const Channel& channel);

 private:
  // The operations that can give signals on a channel, in their order.
  struct Producers {
    std::vector<Operation*> operations;
    // For each value, the indexes of the `operations` that write it.
    DenseMap<Value, SmallVector<size_t, 1>> ofValue;
    // Consumers have already waited for the first `numAwaited` elements of `operations`. The other
    // elements are pending.
    size_t numAwaited = 0;
    // Returns the number of operations for which no consumer has waited yet.
    size_t CountPending() const { return operations.size() - numAwaited; }
  };
  // Two operations of a flow: `waiter` waits until `waker` has written `value`.
  struct Wake {
    Operation* waker = nullptr;
    Operation* waiter = nullptr;  // null until CloseWakeChannel is called for `value`
    Value value;
  };
  // A place on the chip or in memory. `writer` fills it with `value`, and `reader` reads `value`.
  struct Place {
    Operation* writer = nullptr;
    Operation* reader = nullptr;  // null until CloseReleaseChannel sets it
    Value value;
  };
  struct ReleaseChannel {
    SmallVector<Place, 4> places;  // in the order in which they are filled
    // Normally, each place has its own signal, which tells that the place has been read. If there
    // are too many places for that, `hasSharedSignal` is true, and there is a single signal for all
    // of them. The last operation that reads one of the places gives this signal, and the operation
    // that fills the first place waits for it.
    bool hasSharedSignal = false;
  };

  // `latest` is the place that has just been read. Drops the places behind `latest` in the list
  // that have already been read. They need no signal of their own: the signal for `latest` comes
  // later, and says that they have been read, too.
  static void DropNeedlessPlaces(SmallVectorImpl<Place>& places, Place* latest);
  // Returns the operations that can give signals on `channel` and run on the same core as `op`.
  Producers& GetProducers(const Channel& channel, Operation* op);
  // Lets `reader` give a signal when it has read its data, such as a table on the chip. Lets
  // `writer` wait for this signal before it overwrites old data.
  void AddRelease(Operation* reader, Operation* writer, const Channel& channel);
  static void AnnotateCount(ArrayRef<Place> places, size_t numSignals, const Channel& channel);
  void MarkReleases(const Channel& channel, SmallVectorImpl<Place>& places,
                    bool refillsForEachTile);
  void MarkWakes(const Channel& channel, SmallVectorImpl<Wake>& wakes);

  std::map<std::pair<Channel, uint8_t>, Producers> producers_;  // by channel and core
  // For each channel, pairs of operations in the current flow. In each pair, one operation waits
  // for the other one.
  std::map<Channel, SmallVector<Wake, 4>> wakes_;
  std::map<Channel, ReleaseChannel> releases_;
  // For each operation that waits before it overwrites old data, the operation that gives the
  // signal. The key consists of the signal's channel and the waiting operation.
  std::map<std::pair<Channel, Operation*>, Operation*> releasedBy_;
};

}  // namespace mlir::zuna::V3_0
