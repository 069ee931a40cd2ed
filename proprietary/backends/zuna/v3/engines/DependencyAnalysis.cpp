#include "proprietary/backends/zuna/v3/engines/DependencyAnalysis.h"

#include "proprietary/backends/zuna/v3/dialect/Queries.h"

namespace mlir::zuna::V3_0 {
namespace {

// With one more, a flow that waits for a signal from before could make them too many.
constexpr size_t kMostPending = 14;
constexpr size_t kMostWakes = 12;  // in a flow

// How many places on the chip there are to be filled ahead; without an entry, as many as signals.
size_t GetMostReleases(const Channel& channel) {
  if (channel == notes::conv_cfld || channel == notes::ewe_cfld_const) return SIZE_MAX;
  return channel.name.starts_with("sbld_hsfl_") ? 7 : 15;
}

// The tensor in memory of which the value shows a part.
Value GetStoredTensor(Value value) {
  while (auto view = value.getDefiningOp<TensorViewInterface>()) {
    if (!view.isViewOf(value) || view.getSource() == value) break;
    value = view.getSource();
  }
  return value;
}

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
  // A stored tensor can be a part of another one, which is complete with its last part.
  SmallVector<TensorViewInterface> views;
  if (IsTensor(result)) WalkToInterfaceOp(result, &views);
  for (TensorViewInterface view : views) producers.ofValue[view.getSource()].push_back(position);
}

void DependencyAnalysis::WaitForProducers(Operation* consumer, ValueRange values,
                                          const Channel& channel) {
  Producers& producers = GetProducers(channel, consumer);
  // Loaders run ahead of the stores of their own flow, so they can't wait for these.
  const bool isFromStore = channel.name.starts_with("ste_");
  const auto canWaitFor = [&](size_t position) {
    return !isFromStore || producers.operations[position]->getBlock() != consumer->getBlock();
  };
  size_t end = producers.operations.size();
  while (end > producers.firstPending && !canWaitFor(end - 1)) --end;

  size_t needed = 0;  // behind the last producer that is
  for (Value value : values) {
    const auto found = producers.ofValue.find(GetStoredTensor(value));
    if (found == producers.ofValue.end()) continue;
    const auto behind = llvm::lower_bound(found->second, end);
    if (behind != found->second.begin()) needed = std::max(needed, *std::prev(behind) + 1);
  }
  if (needed <= producers.firstPending) return;
  if (producers.operations.size() - producers.firstPending > kMostPending) needed = end;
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
  pairs.erase(std::remove_if(pairs.begin(), found, [](const Pair& pair) { return !pair.waiter; }),
              found);
}

void DependencyAnalysis::OpenReleaseChannel(Operation* waiter, Value value,
                                            const Channel& channel) {
  ReleaseChannel& releases = releases_[channel];
  if (releases.isFull) return;
  if (releases.pairs.size() >= GetMostReleases(channel)) {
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
  // Places that were read before this one was: whoever fills them has waited for it by then.
  releases.pairs.erase(std::remove_if(found + 1, releases.pairs.end(),
                                      [](const Pair& pair) { return pair.waker != nullptr; }),
                       releases.pairs.end());
}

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
  const uint64_t count = reloads ? std::min<size_t>(pairs.size(), 15) : 1;
  for (const Pair& pair : pairs) SetNotes(pair.waiter, {{channel.count, count}});
}

void DependencyAnalysis::MarkWakes(const Channel& channel, SmallVectorImpl<Pair>& pairs) {
  llvm::erase_if(pairs, [](const Pair& pair) { return !pair.waiter; });
  if (pairs.size() > kMostWakes) {
    AddEventPair(pairs.back().waker, pairs.front().waiter, channel);
  } else {
    for (const Pair& pair : pairs) AddEventPair(pair.waker, pair.waiter, channel);
  }
}

void DependencyAnalysis::EndFlow(FlowIndicatorOp flow) {
  for (auto& [channel, releases] : releases_) {
    // Constants that stay on the chip are released once, behind the last tile.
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
