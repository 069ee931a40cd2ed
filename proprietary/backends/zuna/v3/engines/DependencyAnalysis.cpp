#include "proprietary/backends/zuna/v3/engines/DependencyAnalysis.h"

#include "proprietary/backends/zuna/v3/dialect/Queries.h"

namespace mlir::zuna::V3_0 {
namespace {

// The most signals that a channel can hold until another engine takes them.
constexpr uint32_t kMaxSignals = 15;
// A producer is pending until an operation has waited for it. If more producers than this are
// pending, they might have to give more signals than the channel can hold.
constexpr size_t kMaxPending = kMaxSignals - 1;
// The most signals that the shuffler can give on one channel in a flow.
constexpr size_t kMaxWakes = 12;

// Some channels tell an engine that a place has been read, so that it can be filled again. Returns
// how many places of a flow can have a signal of their own on such a channel. There is no limit for
// constants: they usually stay in their places until the flow ends, and then a single signal is
// enough for all.
size_t GetMaxReleases(const Channel& channel) {
  if (channel == annotations::conv_cfld || channel == annotations::ewe_cfld_const) return SIZE_MAX;
  return channel.name.starts_with("sbld_hsfl_") ? 7 : kMaxSignals;
}

// Returns the tensor in whose memory `value` lies. If `value` is a part of a larger tensor, this is
// the larger one.
Value GetStoredTensor(Value value) {
  while (auto view = value.getDefiningOp<TensorViewInterface>()) {
    if (!view.isViewOf(value) || view.getSource() == value) break;
    value = view.getSource();
  }
  return value;
}

// The tensor `value` can be a part of a larger tensor, which can be a part of a still larger one.
// Returns the views that say so, beginning with the view of `value`.
SmallVector<TensorViewInterface> GetEnclosingViews(Value value) {
  SmallVector<TensorViewInterface> views;
  if (IsTensor(value)) WalkToInterfaceOp(value, &views);
  return views;
}

// Returns the `producers` for which `consumer` can wait. Other operations have already waited for
// the first `numAwaited`.
ArrayRef<Operation*> GetWaitable(ArrayRef<Operation*> producers, size_t numAwaited,
                                 Operation* consumer, const Channel& channel) {
  const bool areStores = channel.name.starts_with("ste_");
  if (!areStores) return producers;
  // A loader can't wait for a store of its own flow, because it loads the flow's next tiles before
  // that store has written the first one.
  while (producers.size() > numAwaited && producers.back()->getBlock() == consumer->getBlock()) {
    producers = producers.drop_back();
  }
  return producers;
}

// For each tensor, the positions of the producers that write it, in ascending order.
using Writers = DenseMap<Value, SmallVector<size_t, 1>>;

// Returns how many of the first `limit` producers must have finished before `value` can be read.
size_t CountNeeded(const Writers& writers, Value value, size_t limit) {
  const auto found = writers.find(GetStoredTensor(value));
  if (found == writers.end()) return 0;
  size_t needed = 0;
  for (const size_t position : found->second) {
    if (position < limit) needed = position + 1;
  }
  return needed;
}

// Returns the `producers` up to the last one that writes one of the `values`.
ArrayRef<Operation*> GetNeeded(ArrayRef<Operation*> producers, const Writers& writers,
                               ValueRange values) {
  size_t needed = 0;
  for (Value value : values) {
    needed = std::max(needed, CountNeeded(writers, value, /*limit=*/producers.size()));
  }
  return producers.take_front(needed);
}

// Lets `producer` give a signal, for which `consumer` waits.
void AddEventPair(Operation* producer, Operation* consumer, const Channel& channel) {
  SetAnnotations(producer, {{channel.wakeup, 1}});
  SetAnnotations(consumer, {{channel.wait, 1}});
}

}  // namespace

//===-- Waiting for tensors and tables --===//

DependencyAnalysis::Producers& DependencyAnalysis::GetProducers(const Channel& channel,
                                                                Operation* op) {
  return producers_[{channel, GetCoreId(op)}];
}

// Remembers that `producer` writes `result`. Operations that read it can then wait for a signal on
// `channel`, which leads from the producer's engine to theirs.
void DependencyAnalysis::AddPendingProducer(Operation* producer, Value result,
                                            const Channel& channel) {
  Producers& producers = GetProducers(channel, producer);
  const size_t position = producers.operations.size();
  producers.operations.push_back(producer);
  producers.ofValue[result].push_back(position);
  // If the result is a part of a larger tensor, the producer also writes that one.
  for (TensorViewInterface view : GetEnclosingViews(result)) {
    producers.ofValue[view.getSource()].push_back(position);
  }
}

// Lets `consumer` wait until another engine has written `values`. The operations of that engine,
// the producers, finish in their order, so it is enough to wait for the last one that is needed.
void DependencyAnalysis::WaitForProducers(Operation* consumer, ValueRange values,
                                          const Channel& channel) {
  Producers& producers = GetProducers(channel, consumer);
  // A loader can't wait for stores of its own flow, since it runs ahead of them.
  const ArrayRef<Operation*> waitable =
      GetWaitable(producers.operations, producers.numAwaited, consumer, channel);
  const ArrayRef<Operation*> needed = GetNeeded(waitable, producers.ofValue, values);
  const bool hasEarlierConsumerWaited = needed.size() <= producers.numAwaited;
  if (hasEarlierConsumerWaited) return;

  // If many producers are pending, also wait for those that aren't needed yet. Otherwise they might
  // have to give more signals later than the channel can hold.
  const bool areManyPending = producers.CountPending() > kMaxPending;
  const ArrayRef<Operation*> awaited = areManyPending ? waitable : needed;
  AddEventPair(/*producer=*/awaited.back(), consumer, channel);
  producers.numAwaited = awaited.size();
}

//===-- Waiting with every tile of a flow --===//

DependencyAnalysis::Pair* DependencyAnalysis::FindPair(SmallVectorImpl<Pair>& pairs, Value value) {
  return llvm::find_if(pairs, [&](const Pair& pair) { return pair.value == value; });
}

// Lets `waker` give a signal when it has written `value`, if an operation calls CloseWakeChannel to
// wait for that.
void DependencyAnalysis::OpenWakeChannel(Operation* waker, Value value, const Channel& channel) {
  wakes_[channel].push_back({waker, nullptr, value});
}

// Lets `waiter` wait until `value` has been written, by the operation that has called
// OpenWakeChannel with it.
void DependencyAnalysis::CloseWakeChannel(Operation* waiter, Value value, const Channel& channel) {
  SmallVector<Pair, 4>& pairs = wakes_[channel];
  Pair* const found = FindPair(pairs, value);
  if (found == pairs.end()) return;
  found->waiter = waiter;
  // Drop earlier signals for which no operation waits. Otherwise `waiter` would take one of them.
  pairs.erase(std::remove_if(pairs.begin(), found, [](const Pair& pair) { return !pair.waiter; }),
              found);
}

// Lets `waiter`, which writes `value` to a place, wait until another engine has read what the place
// still holds. The operation that reads there calls CloseReleaseChannel.
void DependencyAnalysis::OpenReleaseChannel(Operation* waiter, Value value,
                                            const Channel& channel) {
  ReleaseChannel& releases = releases_[channel];
  if (releases.hasSharedSignal) return;
  releases.pairs.push_back({/*waker=*/nullptr, waiter, value});
  // If there are too many places to give each a signal of its own, only the first operation waits.
  if (releases.pairs.size() > GetMaxReleases(channel)) {
    releases.hasSharedSignal = true;
    releases.pairs.truncate(1);
  }
}

// Drops pairs that need no signal of their own, after the place of the pair `latest` has been read.
// The pairs are in the order in which places are filled. If place A is filled before place B, but
// read after it, the signal that A has been read is enough for both.
void DependencyAnalysis::DropNeedlessPairs(SmallVectorImpl<Pair>& pairs, Pair* latest) {
  const auto hasBeenRead = [](const Pair& pair) { return pair.waker != nullptr; };
  pairs.erase(std::remove_if(latest + 1, pairs.end(), hasBeenRead), pairs.end());
}

// Lets `waker`, which reads `value` from a place, give a signal when it has done so. The operation
// that fills the place waits for this signal. It has called OpenReleaseChannel with `value` before.
void DependencyAnalysis::CloseReleaseChannel(Operation* waker, Value value,
                                             const Channel& channel) {
  ReleaseChannel& releases = releases_[channel];
  // If all places share a signal, there is only one pair. Its waker is the last one that reads.
  Pair* const pair =
      releases.hasSharedSignal ? releases.pairs.begin() : FindPair(releases.pairs, value);
  if (pair == releases.pairs.end()) return;
  pair->waker = waker;
  DropNeedlessPairs(releases.pairs, /*latest=*/pair);
}

void DependencyAnalysis::AddRelease(Operation* waker, Operation* waiter, const Channel& channel) {
  AddEventPair(waker, waiter, channel);
  releasedBy_[{channel, waiter}] = waker;
}

// Annotates each waiter with `numSignals`, since the shuffler's command has fields for this number.
void DependencyAnalysis::AnnotateCount(ArrayRef<Pair> pairs, size_t numSignals,
                                       const Channel& channel) {
  constexpr size_t kMaxCount = 15;  // the annotation has 4 bits
  const uint64_t count = std::min(numSignals, kMaxCount);
  for (const Pair& pair : pairs) SetAnnotations(pair.waiter, {{channel.count, count}});
}

// Lets an operation that fills a place (`waiter`) wait until another one (`waker`) has read what
// the place still holds. A place is room for a table, or for a part of a tile that is kept.
void DependencyAnalysis::MarkReleases(const Channel& channel, SmallVectorImpl<Pair>& pairs,
                                      bool refillsForEachTile) {
  // Nobody can wait for places whose readers give no signal.
  llvm::erase_if(pairs, [](const Pair& pair) { return !pair.waker; });
  if (pairs.empty()) return;

  if (refillsForEachTile) {
    for (const Pair& pair : pairs) AddRelease(pair.waker, pair.waiter, channel);
  } else {
    // Places that are filled only once in a flow can share a signal: the last operation that reads
    // gives it to the first one that fills.
    AddRelease(pairs.back().waker, pairs.front().waiter, channel);
  }
  const size_t numSignals = refillsForEachTile ? pairs.size() : 1;
  AnnotateCount(pairs, numSignals, channel);
}

// Writes the annotations by which loaders wait for what the shuffler keeps of earlier tiles.
void DependencyAnalysis::MarkWakes(const Channel& channel, SmallVectorImpl<Pair>& pairs) {
  llvm::erase_if(pairs, [](const Pair& pair) { return !pair.waiter; });
  if (pairs.size() > kMaxWakes) {
    // The channel has no room for so many signals. A single one is enough: the last operation that
    // wakes gives it to the first one that waits.
    AddEventPair(pairs.back().waker, pairs.front().waiter, channel);
  } else {
    for (const Pair& pair : pairs) AddEventPair(pair.waker, pair.waiter, channel);
  }
}

// Turns the pairs of operations that were collected in this flow into annotations.
void DependencyAnalysis::EndFlow(FlowIndicatorOp flow) {
  for (auto& [channel, releases] : releases_) {
    // Constants usually stay on the chip for all tiles, and their places are released after the
    // last one.
    const bool stays = channel == annotations::conv_cfld || channel == annotations::ewe_cfld_const;
    MarkReleases(channel, releases.pairs, !stays || flow->hasAttr(annotations::UseConstReload));
  }
  for (auto& [channel, pairs] : wakes_) MarkWakes(channel, pairs);
  releases_.clear();
  wakes_.clear();
}

void DependencyAnalysis::DropRelease(Operation* waiter, const Channel& channel) {
  const auto found = releasedBy_.find({channel, waiter});
  if (found == releasedBy_.end()) return;
  waiter->removeAttr(channel.wait);
  found->second->removeAttr(channel.wakeup);
  releasedBy_.erase(found);
}

}  // namespace mlir::zuna::V3_0
