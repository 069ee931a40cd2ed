#include "proprietary/backends/zuna/v3/engines/DependencyAnalysis.h"

#include "proprietary/backends/zuna/v3/dialect/Queries.h"

namespace mlir::zuna::V3_0 {
namespace {

// The most signals that a channel can hold until another engine takes them.
constexpr uint32_t kMaxSignals = 15;
// At most so many producers on a channel may be left for which no operation has waited yet, since
// each of them may still have to give a signal.
constexpr size_t kMaxPending = kMaxSignals - 1;
// The most signals that the shuffler can give on one channel in a flow.
constexpr size_t kMaxWakes = 12;

// Some channels tell an engine that a place has been read, so that it can be filled again. Returns
// for how many places of a flow such a channel can have a signal each. There is no limit for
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

// Remembers that `producer` can give a signal to another engine when it has written `result`.
// Whether it does is decided when an operation wants to wait for it. `channel` says from which
// engine to which other one the signal goes.
void DependencyAnalysis::AddPendingProducer(Operation* producer, Value result,
                                            const Channel& channel) {
  Producers& producers = GetProducers(channel, producer);
  const size_t position = producers.operations.size();
  producers.operations.push_back(producer);
  producers.ofValue[result].push_back(position);

  // If the result becomes a part of a larger tensor, the producer also writes that one. A reader of
  // the larger tensor must wait for all producers of its parts.
  SmallVector<TensorViewInterface> views;
  if (IsTensor(result)) WalkToInterfaceOp(result, &views);
  for (TensorViewInterface view : views) producers.ofValue[view.getSource()].push_back(position);
}

// Lets `consumer`, which reads `values`, wait until they have been written by another engine.
// `channel` says which engine gives the signal, and which one waits. The operations that write are
// called producers. They finish in their order, so it is enough to wait for the last one.
void DependencyAnalysis::WaitForProducers(Operation* consumer, ValueRange values,
                                          const Channel& channel) {
  // The producers that can give signals on this channel. An earlier consumer has already waited for
  // those before `firstPending`.
  Producers& producers = GetProducers(channel, consumer);

  // Find the end of those producers for which the consumer can wait. A loader can't wait for a
  // store of its own flow, because it loads the flow's next tiles before that store has written the
  // first one.
  const bool isFromStore = channel.name.starts_with("ste_");
  const auto canWaitFor = [&](size_t position) {
    return !isFromStore || producers.operations[position]->getBlock() != consumer->getBlock();
  };
  size_t waitableEnd = producers.operations.size();
  while (waitableEnd > producers.firstPending && !canWaitFor(waitableEnd - 1)) --waitableEnd;

  // Find the last one of them that writes one of the values. `neededEnd` is the position behind it,
  // or 0 if there is none.
  size_t neededEnd = 0;
  for (Value value : values) {
    const auto found = producers.ofValue.find(GetStoredTensor(value));
    if (found == producers.ofValue.end()) continue;
    const SmallVector<size_t, 1>& positions = found->second;  // in ascending order
    const auto behind = llvm::lower_bound(positions, waitableEnd);
    const bool hasProducer = behind != positions.begin();
    if (hasProducer) neededEnd = std::max(neededEnd, *std::prev(behind) + 1);
  }
  const bool hasAlreadyWaited = neededEnd <= producers.firstPending;
  if (hasAlreadyWaited) return;

  // If the producers that are left may give too many signals for the channel, wait for all of them
  // that the consumer can wait for.
  const size_t pending = producers.operations.size() - producers.firstPending;
  if (pending > kMaxPending) neededEnd = waitableEnd;
  AddEventPair(producers.operations[neededEnd - 1], consumer, channel);
  producers.firstPending = neededEnd;
}

//===-- Waiting with every tile of a flow --===//

void DependencyAnalysis::OpenWakeChannel(Operation* waker, Value value, const Channel& channel) {
  wakes_[channel].push_back({waker, nullptr, value});
}

// Lets `waiter` wait for the operation that has opened the channel with the same value.
void DependencyAnalysis::CloseWakeChannel(Operation* waiter, Value value, const Channel& channel) {
  SmallVector<Pair, 4>& pairs = wakes_[channel];
  auto* const found = llvm::find_if(pairs, [&](const Pair& pair) { return pair.value == value; });
  if (found == pairs.end()) return;
  found->waiter = waiter;
  // Drop earlier signals for which no operation waits. A channel keeps signals in their order, so
  // `waiter` would take one of them.
  pairs.erase(std::remove_if(pairs.begin(), found, [](const Pair& pair) { return !pair.waiter; }),
              found);
}

// A place on the chip, such as that of a table, can only be filled again when the engine that reads
// it has finished. Lets `waiter`, which puts `value` there, wait for that. The operation that reads
// the place calls CloseReleaseChannel later.
void DependencyAnalysis::OpenReleaseChannel(Operation* waiter, Value value,
                                            const Channel& channel) {
  ReleaseChannel& releases = releases_[channel];
  if (releases.isFull) return;
  const bool hasRoom = releases.pairs.size() < GetMaxReleases(channel);
  if (!hasRoom) {
    // There are too many places for a signal each. A single signal must do for all: the last
    // operation that reads a place gives it, and the first one that fills a place waits for it. So
    // only the first pair stays, with its waiter. Further calls add no pairs, and
    // CloseReleaseChannel replaces the waker of this one each time.
    releases.isFull = true;
    releases.pairs.truncate(1);
    return;
  }
  releases.pairs.push_back({nullptr, waiter, value});
}

// A place on the chip, such as that of a table, can only be filled again when the engine that reads
// it has finished. Lets `waker`, which reads `value` there, give a signal then. The operation that
// fills the place has called OpenReleaseChannel, and waits for this signal.
void DependencyAnalysis::CloseReleaseChannel(Operation* waker, Value value,
                                             const Channel& channel) {
  ReleaseChannel& releases = releases_[channel];
  auto* found = releases.pairs.begin();
  if (!releases.isFull) {
    found = llvm::find_if(releases.pairs, [&](const Pair& pair) { return pair.value == value; });
  }
  if (found == releases.pairs.end()) return;
  found->waker = waker;

  // Some places are filled after this one, but have been read before it. They need no signal of
  // their own: when the engine fills them, it has already waited for the signal of this place.
  const auto wasReadBefore = [](const Pair& pair) { return pair.waker != nullptr; };
  releases.pairs.erase(std::remove_if(found + 1, releases.pairs.end(), wasReadBefore),
                       releases.pairs.end());
}

// Places on the chip, such as those of tables, can only be filled again when they have been read.
// Annotates the operations that read them with the signals that they give then, and those that fill
// them with the signals for which they wait. With `reloads`, the places are filled again for each
// tile, and each has a signal of its own. Otherwise they are filled once, and one signal is enough
// for all of them.
void DependencyAnalysis::MarkReleases(const Channel& channel, SmallVectorImpl<Pair>& pairs,
                                      bool reloads) {
  llvm::erase_if(pairs, [](const Pair& pair) { return !pair.waker; });
  if (pairs.empty()) return;
  const auto addRelease = [&](Operation* waker, Operation* waiter) {
    AddEventPair(waker, waiter, channel);
    releasedBy_[{channel, waiter}] = waker;
  };
  if (reloads) {
    for (const Pair& pair : pairs) addRelease(pair.waker, pair.waiter);
  } else {
    // The last operation that reads a place lets the first one go on that fills one.
    addRelease(pairs.back().waker, pairs.front().waiter);
  }
  const uint64_t count = reloads ? std::min<size_t>(pairs.size(), kMaxSignals) : 1;
  for (const Pair& pair : pairs) SetAnnotations(pair.waiter, {{channel.count, count}});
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
