#include "proprietary/backends/zuna/v3/engines/DependencyAnalysis.h"

#include "proprietary/backends/zuna/v3/dialect/Queries.h"

namespace mlir::zuna::V3_0 {
namespace {

// The most signals that a channel can hold until another engine takes them.
constexpr uint32_t kMaxSignals = 15;
// A producer is pending until an operation has waited for it. If more producers than this are
// pending, the next operation that must wait for one of them waits for as many as possible, so that
// the channel can hold their signals.
constexpr size_t kMaxPending = kMaxSignals - 1;
// The most operations of a flow that can each give a signal on one channel of the shuffler.
constexpr size_t kMaxWakes = 12;

// Some channels tell an engine that a place has been read, so that it can be filled again. Returns
// how many places of a flow can have a signal of their own on such a channel. There is no limit for
// tables with values for channels, such as biases: they usually stay in their places until the flow
// ends, and then a single signal is enough for all.
size_t GetMaxReleases(const Channel& channel) {
  if (channel == annotations::conv_cfld || channel == annotations::ewe_cfld_const) return SIZE_MAX;
  return channel.name.starts_with("sbld_hsfl_") ? 7 : kMaxSignals;
}

// If `value` is a load view, such as a slice, returns the tensor that it shows. Otherwise, returns
// `value`.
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

// Returns how many of `producers`, counted from the first one, `consumer` can wait for. This
// includes the first `numAwaited`, for which other operations have already waited.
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

// For each value, the positions of the producers that write it or a part of it, in ascending order.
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

// Returns the element of `list` with this value, or the end of `list` if there is none.
template <typename Element>
Element* FindByValue(SmallVectorImpl<Element>& list, Value value) {
  return llvm::find_if(list, [&](const Element& element) { return element.value == value; });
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
  // `consumer` can wait for all producers, except for stores of its own flow: it loads the next
  // tiles before such a store has written the first one.
  const size_t maxToAwait =
      CountWaitable(producers.operations, producers.numAwaited, consumer, channel);

  // Find the last of these producers that writes one of the `values`. To wait for it means to wait
  // for all producers up to this one.
  size_t numToAwait = CountNeeded(producers.ofValue, values, /*limit=*/maxToAwait);
  const bool haveOthersWaited = numToAwait <= producers.numAwaited;
  if (haveOthersWaited) return;

  // No operation has waited for the pending producers yet. If their signals might not fit into the
  // channel, wait for as many producers as possible now.
  const bool mightOverflow = producers.CountPending() > kMaxPending;
  if (mightOverflow) numToAwait = maxToAwait;

  Operation* const lastToAwait = producers.operations[numToAwait - 1];
  AddEventPair(/*producer=*/lastToAwait, consumer, channel);
  producers.numAwaited = numToAwait;
}

//===-- Waiting with every tile of a flow --===//

// Remembers that `waker` writes `value`, so that a later call of CloseWakeChannel can let another
// operation wait for that.
void DependencyAnalysis::OpenWakeChannel(Operation* waker, Value value, const Channel& channel) {
  wakes_[channel].push_back({waker, /*waiter=*/nullptr, value});
}

// Lets `waiter` wait until `value` has been written. The operation that writes it is the `waker`
// that was passed to OpenWakeChannel with the same `value`.
void DependencyAnalysis::CloseWakeChannel(Operation* waiter, Value value, const Channel& channel) {
  SmallVector<Wake, 4>& wakes = wakes_[channel];
  Wake* const found = FindByValue(wakes, value);
  if (found == wakes.end()) return;
  found->waiter = waiter;
  // Drop earlier wakes that have no waiter yet. The signals of a channel are taken in the order in
  // which they are given. So if a later operation waited for such a wake, `waiter` would take its
  // signal instead of the one for `value`.
  wakes.erase(std::remove_if(wakes.begin(), found, [](const Wake& wake) { return !wake.waiter; }),
              found);
}

// Lets `waiter`, which writes `value` to a place on the chip or in memory, wait until another
// engine has read what the place still holds. A later call of CloseReleaseChannel tells which
// operation reads the place.
void DependencyAnalysis::OpenReleaseChannel(Operation* waiter, Value value,
                                            const Channel& channel) {
  ReleaseChannel& releases = releases_[channel];
  if (releases.hasSharedSignal) return;
  releases.places.push_back({/*writer=*/waiter, /*reader=*/nullptr, value});
  // If there are too many places to give each a signal of its own, they share one. Only the
  // operation that fills the first place waits for it, so the list only keeps this place.
  if (releases.places.size() > GetMaxReleases(channel)) {
    releases.hasSharedSignal = true;
    releases.places.truncate(1);
  }
}

// Drops places that need no signal of their own, after the place `latest` has been read. They are
// in the order in which they are filled. If place A is filled before place B, but read after it,
// the signal that A has been read is enough for both.
void DependencyAnalysis::DropNeedlessPlaces(SmallVectorImpl<Place>& places, Place* latest) {
  const auto hasBeenRead = [](const Place& place) { return place.reader != nullptr; };
  places.erase(std::remove_if(latest + 1, places.end(), hasBeenRead), places.end());
}

// Lets `waker`, which reads `value` from a place, give a signal when it has done so, unless a later
// signal is enough. The operation that fills the place waits for this signal. It is the `waiter`
// that was passed to OpenReleaseChannel with the same `value`.
void DependencyAnalysis::CloseReleaseChannel(Operation* waker, Value value,
                                             const Channel& channel) {
  ReleaseChannel& releases = releases_[channel];
  // If there are too many places, they share one signal, and the list only has the first place.
  // Each operation that reads any of the places then becomes the `reader` in the list, so that the
  // last of these operations gives the signal.
  Place* const place =
      releases.hasSharedSignal ? releases.places.begin() : FindByValue(releases.places, value);
  if (place == releases.places.end()) return;
  place->reader = waker;
  DropNeedlessPlaces(releases.places, /*latest=*/place);
}

void DependencyAnalysis::AddRelease(Operation* reader, Operation* writer, const Channel& channel) {
  AddEventPair(/*producer=*/reader, /*consumer=*/writer, channel);
  releasedBy_[{channel, writer}] = reader;
}

// Annotates the operations that fill the places with `numSignals`. Only the shuffler engine needs
// this number: its commands have fields for it.
void DependencyAnalysis::AnnotateCount(ArrayRef<Place> places, size_t numSignals,
                                       const Channel& channel) {
  constexpr size_t kMaxCount = 15;  // the annotation has 4 bits
  const uint64_t count = std::min(numSignals, kMaxCount);
  for (const Place& place : places) SetAnnotations(place.writer, {{channel.count, count}});
}

// A place can hold a table on the chip, for example. It mustn't be filled again before its contents
// have been read. So this lets the operation that fills a place wait for a signal from the one that
// reads it. `channel` carries these signals.
void DependencyAnalysis::MarkReleases(const Channel& channel, SmallVectorImpl<Place>& places,
                                      bool refillsForEachTile) {
  // Drop places that no operation reads: only a reader can give the signal to fill a place again.
  llvm::erase_if(places, [](const Place& place) { return place.reader == nullptr; });
  if (places.empty()) return;

  if (refillsForEachTile) {
    // Each element of `places` has its own signal.
    for (const Place& place : places) AddRelease(place.reader, place.writer, channel);
    AnnotateCount(places, /*numSignals=*/places.size(), channel);
  } else {
    // In each flow, the places are filled only once, for all tiles. What they hold until then is
    // from before the flow. So one signal is enough for all places: the last reader gives it, and
    // the first writer waits for it. The other writers come after this one.
    AddRelease(/*reader=*/places.back().reader, /*writer=*/places.front().writer, channel);
    AnnotateCount(places, /*numSignals=*/1, channel);
  }
}

// Writes the annotations by which loaders wait for what the shuffler keeps of earlier tiles.
void DependencyAnalysis::MarkWakes(const Channel& channel, SmallVectorImpl<Wake>& wakes) {
  llvm::erase_if(wakes, [](const Wake& wake) { return !wake.waiter; });
  if (wakes.size() > kMaxWakes) {
    // So many operations can't each give a signal. A single one is enough: the last operation that
    // wakes gives it to the first one that waits.
    AddEventPair(wakes.back().waker, wakes.front().waiter, channel);
  } else {
    for (const Wake& wake : wakes) AddEventPair(wake.waker, wake.waiter, channel);
  }
}

// Turns the pairs of operations that were collected in this flow into annotations.
void DependencyAnalysis::EndFlow(FlowIndicatorOp flow) {
  for (auto& [channel, releases] : releases_) {
    // Tables with values for channels, such as biases, usually stay on the chip for all tiles, and
    // their places are released after the last one.
    const bool stays = channel == annotations::conv_cfld || channel == annotations::ewe_cfld_const;
    MarkReleases(channel, releases.places, !stays || flow->hasAttr(annotations::UseConstReload));
  }
  for (auto& [channel, wakes] : wakes_) MarkWakes(channel, wakes);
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
