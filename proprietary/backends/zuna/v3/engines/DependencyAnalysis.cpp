#include "proprietary/backends/zuna/v3/engines/DependencyAnalysis.h"

#include "proprietary/backends/zuna/v3/dialect/Queries.h"

namespace mlir::zuna::V3_0 {
namespace {

constexpr uint32_t kMaxSignals = 15;  // that a channel holds at once
// How many producers may be left for which no operation has waited. One less than signals, since a
// flow may also wait for a signal from before.
constexpr size_t kMaxPending = kMaxSignals - 1;
constexpr size_t kMaxWakes = 12;  // signals of the shuffler on one channel in a flow

// Returns how many releases a channel can have in a flow. The shuffler's command has less room to
// count them. Constants that stay on the chip take one release, however many there are.
size_t GetMaxReleases(const Channel& channel) {
  if (channel == notes::conv_cfld || channel == notes::ewe_cfld_const) return SIZE_MAX;
  return channel.name.starts_with("sbld_hsfl_") ? 7 : kMaxSignals;
}

// Returns the tensor in memory of which `value` shows a part.
Value GetStoredTensor(Value value) {
  while (auto view = value.getDefiningOp<TensorViewInterface>()) {
    if (!view.isViewOf(value) || view.getSource() == value) break;
    value = view.getSource();
  }
  return value;
}

// Lets `producer` give a signal, for which `consumer` waits.
void AddEventPair(Operation* producer, Operation* consumer, const Channel& channel) {
  SetNotes(producer, {{channel.wakeup, 1}});
  SetNotes(consumer, {{channel.wait, 1}});
}

}  // namespace

// --- From producer to consumer ---

DependencyAnalysis::Producers& DependencyAnalysis::GetProducers(const Channel& channel,
                                                                Operation* op) {
  return producers_[{channel, GetCoreId(op)}];
}

void DependencyAnalysis::AddPendingProducer(Operation* producer, Value result,
                                            const Channel& channel) {
  Producers& producers = GetProducers(channel, producer);
  const size_t position = producers.operations.size();
  producers.operations.push_back(producer);
  producers.ofValue[result].push_back(position);
  // If the result becomes a part of a larger tensor, this tensor has several producers. It is
  // complete when the last of them has finished.
  SmallVector<TensorViewInterface> views;
  if (IsTensor(result)) WalkToInterfaceOp(result, &views);
  for (TensorViewInterface view : views) producers.ofValue[view.getSource()].push_back(position);
}

void DependencyAnalysis::WaitForProducers(Operation* consumer, ValueRange values,
                                          const Channel& channel) {
  Producers& producers = GetProducers(channel, consumer);
  // A loader can't wait for a store of its own flow: it loads the flow's next tiles before that
  // store has written the first one. `end` is behind the last producer for which the consumer can
  // wait.
  const bool isFromStore = channel.name.starts_with("ste_");
  const auto canWaitFor = [&](size_t position) {
    return !isFromStore || producers.operations[position]->getBlock() != consumer->getBlock();
  };
  size_t end = producers.operations.size();
  while (end > producers.firstPending && !canWaitFor(end - 1)) --end;

  // Find the last producer of these values. The consumer only waits for this one, since producers
  // finish in their order. `needed` is the position behind it.
  size_t needed = 0;
  for (Value value : values) {
    const auto found = producers.ofValue.find(GetStoredTensor(value));
    if (found == producers.ofValue.end()) continue;
    const auto behind = llvm::lower_bound(found->second, end);
    if (behind != found->second.begin()) needed = std::max(needed, *std::prev(behind) + 1);
  }
  const bool hasWaited = needed <= producers.firstPending;
  if (hasWaited) return;

  // If the channel may soon have too many signals, wait for as many producers as possible.
  if (producers.operations.size() - producers.firstPending > kMaxPending) needed = end;
  AddEventPair(producers.operations[needed - 1], consumer, channel);
  producers.firstPending = needed;
}

// --- Within a flow ---

void DependencyAnalysis::OpenWakeChannel(Operation* waker, Value value, const Channel& channel) {
  wakes_[channel].push_back({waker, nullptr, value});
}

void DependencyAnalysis::CloseWakeChannel(Operation* waiter, Value value, const Channel& channel) {
  SmallVector<Pair, 4>& pairs = wakes_[channel];
  auto* const found = llvm::find_if(pairs, [&](const Pair& pair) { return pair.value == value; });
  if (found == pairs.end()) return;
  found->waiter = waiter;
  // Drop earlier signals for which no operation waits. Otherwise this waiter would get one of them.
  pairs.erase(std::remove_if(pairs.begin(), found, [](const Pair& pair) { return !pair.waiter; }),
              found);
}

void DependencyAnalysis::OpenReleaseChannel(Operation* waiter, Value value,
                                            const Channel& channel) {
  ReleaseChannel& releases = releases_[channel];
  if (releases.isFull) return;
  if (releases.pairs.size() >= GetMaxReleases(channel)) {
    // From now on, the first pair stands for all: CloseReleaseChannel only changes its waker.
    releases.isFull = true;
    releases.pairs.truncate(1);
  }
  releases.pairs.push_back({nullptr, waiter, value});
}

void DependencyAnalysis::CloseReleaseChannel(Operation* waker, Value value,
                                             const Channel& channel) {
  ReleaseChannel& releases = releases_[channel];
  auto* found = releases.pairs.begin();
  if (!releases.isFull) {
    found = llvm::find_if(releases.pairs, [&](const Pair& pair) { return pair.value == value; });
  }
  if (found == releases.pairs.end()) return;
  found->waker = waker;
  // A place that is filled after this one, but was read before it, needs no release of its own: the
  // engine that fills both has waited for this release by then.
  releases.pairs.erase(std::remove_if(found + 1, releases.pairs.end(),
                                      [](const Pair& pair) { return pair.waker != nullptr; }),
                       releases.pairs.end());
}

// With `reloads`, the places are filled again for each tile, and each has its own release.
// Otherwise they are filled once, and the last reader releases all of them.
void DependencyAnalysis::MarkReleases(const Channel& channel, SmallVectorImpl<Pair>& pairs,
                                      bool reloads) {
  llvm::erase_if(pairs, [](const Pair& pair) { return !pair.waker; });
  if (pairs.empty()) return;
  const auto add = [&](Operation* waker, Operation* waiter) {
    AddEventPair(waker, waiter, channel);
    releasedBy_[{channel, waiter}] = waker;
  };
  if (reloads) {
    for (const Pair& pair : pairs) add(pair.waker, pair.waiter);
  } else {
    add(pairs.back().waker, pairs.front().waiter);
  }
  const uint64_t count = reloads ? std::min<size_t>(pairs.size(), kMaxSignals) : 1;
  for (const Pair& pair : pairs) SetNotes(pair.waiter, {{channel.count, count}});
}

void DependencyAnalysis::MarkWakes(const Channel& channel, SmallVectorImpl<Pair>& pairs) {
  llvm::erase_if(pairs, [](const Pair& pair) { return !pair.waiter; });
  if (pairs.size() > kMaxWakes) {
    // These are too many signals for the channel. A single one is enough: the first operation that
    // waits gets it from the last one that wakes.
    AddEventPair(pairs.back().waker, pairs.front().waiter, channel);
  } else {
    for (const Pair& pair : pairs) AddEventPair(pair.waker, pair.waiter, channel);
  }
}

void DependencyAnalysis::EndFlow(FlowIndicatorOp flow) {
  for (auto& [channel, releases] : releases_) {
    // Constants usually stay on the chip for all tiles, and are released after the last tile.
    const bool stays = channel == notes::conv_cfld || channel == notes::ewe_cfld_const;
    MarkReleases(channel, releases.pairs, !stays || flow->hasAttr(notes::UseConstReload));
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
