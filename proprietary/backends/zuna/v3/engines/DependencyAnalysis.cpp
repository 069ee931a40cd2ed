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
// tables other than lookup tables: they usually stay in their places until the flow ends, and then
// a single signal is enough for all.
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

// Returns for how many of the first `producers` the operation `consumer` can wait. Other operations
// have already waited for the first `numAwaited`.
size_t CountWaitable(ArrayRef<Operation*> producers, size_t numAwaited, Operation* consumer,
                     const Channel& channel) {
  const bool areStores = channel.name.starts_with("ste_");
  if (!areStores) return producers.size();
  // A loader can't wait for a store of its own flow, because it loads the flow's next tiles before
  // that store has written the first one.
  while (producers.size() > numAwaited && producers.back()->getBlock() == consumer->getBlock()) {
    producers = producers.drop_back();
  }
  return producers.size();
}

// For each tensor, the positions of the producers that write it, in ascending order.
using Writers = DenseMap<Value, SmallVector<size_t, 1>>;

// Returns how many of the first `limit` producers must have finished before `value` can be read.
size_t CountNeededForValue(const Writers& writers, Value value, size_t limit) {
  const auto found = writers.find(GetStoredTensor(value));
  if (found == writers.end()) return 0;
  size_t needed = 0;
  for (const size_t position : found->second) {
    if (position < limit) needed = position + 1;
  }
  return needed;
}

// Returns how many of the first `limit` producers must have finished before all `values` can be
// read.
size_t CountNeeded(const Writers& writers, ValueRange values, size_t limit) {
  size_t needed = 0;
  for (Value value : values) {
    needed = std::max(needed, CountNeededForValue(writers, value, limit));
  }
  return needed;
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

// Lets `consumer` wait until another engine has written `values`. That engine runs its operations,
// the producers, in order. So a signal from the fifth producer, for example, says that the first
// five have finished.
void DependencyAnalysis::WaitForProducers(Operation* consumer, ValueRange values,
                                          const Channel& channel) {
  Producers& producers = GetProducers(channel, consumer);
  // Each number counts producers from the first one on. `consumer` can wait for `numWaitable`, and
  // needs `numNeeded`. Earlier operations have already waited for `producers.numAwaited`.
  const size_t numWaitable =
      CountWaitable(producers.operations, producers.numAwaited, consumer, channel);
  const size_t numNeeded = CountNeeded(producers.ofValue, values, /*limit=*/numWaitable);
  const bool haveOthersWaited = numNeeded <= producers.numAwaited;
  if (haveOthersWaited) return;

  // Producers are pending if no operation has waited for them yet. Later operations may need a
  // signal from each. If these could be more signals than the channel can hold, wait for as many
  // producers as possible now.
  const bool mayOverflow = producers.CountPending() > kMaxPending;
  const size_t numAwaited = mayOverflow ? numWaitable : numNeeded;
  Operation* const lastAwaited = producers.operations[numAwaited - 1];
  AddEventPair(/*producer=*/lastAwaited, consumer, channel);
  producers.numAwaited = numAwaited;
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

// Lets `waiter` wait until `value` has been written. The operation that writes it is the `waker`
// that was passed to OpenWakeChannel with the same `value`.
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
  // If all places share one signal, there is only one pair. Each operation that reads a place
  // becomes its waker, so that the last one of them gives the signal.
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

// In each pair, `waiter` is the writer of a buffer, such as that of a table, and `waker` is its
// reader. Lets writers wait for signals from readers, so that they don't overwrite what is still
// needed.
void DependencyAnalysis::MarkReleases(const Channel& channel, SmallVectorImpl<Pair>& pairs,
                                      bool refillsForEachTile) {
  const auto hasNoWaker = [](const Pair& pair) { return pair.waker == nullptr; };
  llvm::erase_if(pairs, hasNoWaker);  // nothing would give the signal
  if (pairs.empty()) return;

  if (refillsForEachTile) {
    // Each writer waits for the reader in its own pair.
    for (const Pair& pair : pairs) AddRelease(pair.waker, pair.waiter, channel);
    AnnotateCount(pairs, /*numSignals=*/pairs.size(), channel);
  } else {
    // Here, each buffer is filled only once in a flow, so one signal is enough for all pairs. The
    // last reader gives it, when all buffers have been read. The first writer waits for it, and the
    // other writers come after this one.
    Operation* const lastReader = pairs.back().waker;
    Operation* const firstWriter = pairs.front().waiter;
    AddRelease(lastReader, firstWriter, channel);
    AnnotateCount(pairs, /*numSignals=*/1, channel);
  }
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
    // Tables other than lookup tables usually stay on the chip for all tiles, and their places are
    // released after the last one.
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
