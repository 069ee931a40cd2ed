#pragma once

#include <map>
#include <vector>

#include "proprietary/backends/zuna/v3/dialect/Notes.h"
#include "proprietary/backends/zuna/v3/dialect/Ops.h"

namespace mlir::zuna::V3_0 {

// Which engines of a core wait for each other.
//
// Engines work side by side, each through its own commands in their order, and hand each other
// signals. A channel is such a way for signals, "ste_sbld" from the store engine to the loader of
// the shared buffer. At its end a command waits for one signal, whichever comes: so waits must meet
// wakes in the order of both engines, and as many of them. Channels hold 15 signals.
//
// Operations are analysed in the order of a core's flows, the end of each flow last. What comes of
// it are the channel's notes, which encoders read.
class DependencyAnalysis {
 public:
  // --- From who makes a tensor or a table to who reads it ---

  // The producer can give a signal when it has made the result.
  void AddPendingProducer(Operation* producer, Value result, const Channel& channel);
  // Lets the consumer wait until all of these values are there, unless it knows already.
  void WaitForProducers(Operation* consumer, ValueRange values, const Channel& channel);

  // --- Within a flow, tile by tile ---

  // The shuffler wakes the loader that brings back what it has kept.
  void OpenWakeChannel(Operation* waker, Value value, const Channel& channel);
  void CloseWakeChannel(Operation* waiter, Value value, const Channel& channel);
  // Whoever fills a place on the chip first waits until it has been read.
  void OpenReleaseChannel(Operation* waiter, Value value, const Channel& channel);
  void CloseReleaseChannel(Operation* waker, Value value, const Channel& channel);
  // Marks what the flow's operations have agreed on.
  void EndFlow(FlowIndicatorOp flow);
  // Lets the operation no longer wait for a release, and takes back the signal that it was to get.
  void DropRelease(Operation* waiter, const Channel& channel);

 private:
  struct Producers {
    std::vector<Operation*> operations;
    DenseMap<Value, SmallVector<size_t, 1>> ofValue;  // positions in `operations`
    size_t firstPending = 0;  // nobody needs to wait for those before it again
  };
  struct Pair {
    Operation* waker = nullptr;
    Operation* waiter = nullptr;
    Value value;
  };
  struct ReleaseChannel {
    SmallVector<Pair, 4> pairs;
    bool isFull = false;
  };

  Producers& GetProducers(const Channel& channel, Operation* op);
  void MarkReleases(const Channel& channel, SmallVectorImpl<Pair>& pairs, bool reloads);
  void MarkWakes(const Channel& channel, SmallVectorImpl<Pair>& pairs);

  std::map<std::pair<Channel, uint8_t>, Producers> producers_;  // by channel and core
  std::map<Channel, SmallVector<Pair, 4>> wakes_;
  std::map<Channel, ReleaseChannel> releases_;
  std::map<std::pair<Channel, Operation*>, Operation*> releasedBy_;  // of those who wait
};

}  // namespace mlir::zuna::V3_0
