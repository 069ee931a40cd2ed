#include "proprietary/backends/zuna/v3/engines/DependencyAnalysis.h"

#include "proprietary/backends/zuna/v3/dialect/Queries.h"

namespace mlir::zuna::V3_0 {
namespace {

// The most signals that a channel can hold until another engine takes them.
constexpr uint32_t kMaxSignals = 15;
// A producer is pending until an operation has waited for it. If more producers than `kMaxPending`
// are pending, their signals might not fit into the channel. Then a single signal stands for as
// many producers as possible (see WaitForProducers).
constexpr size_t kMaxPending = kMaxSignals - 1;
// The shuffler writes edges of tiles to memory, and gives a loader a signal for each edge. But if a
// flow has more than `kMaxWakes` edges for this loader, there is only one signal for all of them
// (see MarkWakes).
constexpr size_t kMaxWakes = 12;

// Before an engine overwrites data, such as a table on the chip, it waits for a signal that the old
// data has been read. Returns how many of these signals a flow can have on `channel`. Returns
// SIZE_MAX, that is, no limit, for `conv_cfld` and `ewe_cfld_const`. These two channels are for
// tables such as biases. MarkReleases normally uses a single signal for all tables of a channel.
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

// A view tells that a tensor lies in the memory of another tensor, e.g. because it is a slice. If
// `value` is a slice of tensor A, and A is a slice of tensor B, returns the view of `value` and
// then the view of A.
SmallVector<TensorViewInterface> GetEnclosingViews(Value value) {
  SmallVector<TensorViewInterface> views;
  if (IsTensor(value)) WalkToInterfaceOp(value, &views);
  return views;
}

// Returns the number of `producers` for which `consumer` can wait. These are all producers, except
// for stores of the consumer's own flow, which are at the end of the list. The result is at least
// `numAwaited`, the number of producers for which operations have already waited.
size_t CountWaitable(ArrayRef<Operation*> producers, size_t numAwaited, Operation* consumer,
                     const Channel& channel) {
  const bool areStores = channel.name.starts_with("ste_");
  if (!areStores) return producers.size();
  // A loader can't wait for a store of its own flow: the loader may have to load the second tile
  // before the store has written the first one.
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
// the producers, in order. So a single signal is enough: one from the fifth producer, for example,
// says that the first five have finished.
void DependencyAnalysis::WaitForProducers(Operation* consumer, ValueRange values,
                                          const Channel& channel) {
  Producers& producers = GetProducers(channel, consumer);
  // `consumer` can wait for the first `numPossible` producers: for all of them, except for stores
  // of its own flow. The first `numNeeded` of these must finish before `values` can be read.
  const size_t numPossible =
      CountWaitable(producers.operations, producers.numAwaited, consumer, channel);
  const size_t numNeeded = CountNeeded(producers.ofValue, values, /*limit=*/numPossible);
  // Return if no producer is needed, or if an earlier operation has already waited for them.
  if (numNeeded <= producers.numAwaited) return;

  // Producers are pending if no operation has waited for them yet. If there are too many, their
  // signals might not fit into the channel. Then wait for as many producers as possible, not only
  // for those that are needed. The signal of the last one is enough for that, since producers
  // finish in their order.
  const bool areTooManyPending = producers.CountPending() > kMaxPending;
  const size_t numToAwait = areTooManyPending ? numPossible : numNeeded;
  Operation* const lastToAwait = producers.operations[numToAwait - 1];
  AddEventPair(/*producer=*/lastToAwait, consumer, channel);
  producers.numAwaited = numToAwait;
}

//===-- Signals between two operations of a flow --===//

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
  // Wakers give their signals in the order of `wakes`, and each waiter takes the next signal. So
  // drop the wakes before `found` that have no waiter yet. Otherwise, `waiter` would take the
  // signal of one of these wakes.
  wakes.erase(std::remove_if(wakes.begin(), found, [](const Wake& wake) { return !wake.waiter; }),
              found);
}

// `waiter` writes `value`, such as a table on the chip. Lets `waiter` wait for a signal before it
// overwrites old data. A later call of CloseReleaseChannel with the same `value` tells which
// operation reads `value` and gives such a signal.
void DependencyAnalysis::OpenReleaseChannel(Operation* waiter, Value value,
                                            const Channel& channel) {
  ReleaseChannel& releases = releases_[channel];
  if (releases.hasSharedSignal) return;  // only the `waiter` of the first call waits then

  // Normally, each place has a signal of its own.
  if (releases.places.size() < GetMaxReleases(channel)) {
    releases.places.push_back({/*writer=*/waiter, /*reader=*/nullptr, value});
    return;
  }
  // There are too many places to give each its own signal. So a single signal will say that all
  // places have been read. Only the operation that fills the first place waits for this signal. The
  // operations that fill the other places run after it, and needn't wait. So only keep the first
  // place.
  releases.hasSharedSignal = true;
  releases.places.truncate(1);
}

// `latest` is the place that has just been read. Drops the places that are filled after `latest`,
// but were read before it, since they need no signal of their own. For example, an engine fills
// place 1 and then place 2, and another engine reads place 2 and then place 1. When place 1 has
// been read, both places can be filled again, so only place 1 needs a signal.
void DependencyAnalysis::DropNeedlessPlaces(SmallVectorImpl<Place>& places, Place* latest) {
  const auto hasBeenRead = [](const Place& place) { return place.reader != nullptr; };
  places.erase(std::remove_if(latest + 1, places.end(), hasBeenRead), places.end());
}

// Lets `waker` give a signal when it has read `value`, such as a table on the chip. An earlier call
// of OpenReleaseChannel with the same `value` has told which operation writes `value`. That
// operation waits for such a signal before it overwrites old data. Leaves out signals that aren't
// needed (see DropNeedlessPlaces).
void DependencyAnalysis::CloseReleaseChannel(Operation* waker, Value value,
                                             const Channel& channel) {
  ReleaseChannel& releases = releases_[channel];
  if (releases.hasSharedSignal) {
    // A single signal says that all places have been read, and the list has a single element for
    // it. The operation that reads last must give this signal. Operations are passed to this
    // function in their order, so each call replaces the `reader` of the previous call.
    releases.places.front().reader = waker;
    return;
  }

  Place* const place = FindByValue(releases.places, value);
  if (place == releases.places.end()) return;  // no operation waits for this signal
  place->reader = waker;
  DropNeedlessPlaces(releases.places, /*latest=*/place);
}

void DependencyAnalysis::AddRelease(Operation* reader, Operation* writer, const Channel& channel) {
  AddEventPair(/*producer=*/reader, /*consumer=*/writer, channel);
  releasedBy_[{channel, writer}] = reader;
}

// Operations that fill the `places` wait for signals that the old data has been read. Annotates
// each of these operations with `numSignals`, the number of such signals on `channel` in this flow,
// but at most with 15. Loaders of tables get this annotation, too, but only the encoder of the
// shuffler engine reads it.
void DependencyAnalysis::AnnotateCount(ArrayRef<Place> places, size_t numSignals,
                                       const Channel& channel) {
  constexpr size_t kMaxCount = 15;  // the annotation has 4 bits
  const uint64_t count = std::min(numSignals, kMaxCount);
  for (const Place& place : places) SetAnnotations(place.writer, {{channel.count, count}});
}

// Each of `places` is memory for a table, for example, which mustn't be overwritten before it has
// been read. Lets the operation that writes to a place (`writer`) wait for a signal from the one
// that reads it (`reader`). `channel` carries these signals.
void DependencyAnalysis::MarkReleases(const Channel& channel, SmallVectorImpl<Place>& places,
                                      bool refillsForEachTile) {
  // The signal for a place comes from its `reader`. Drop places without a `reader`, since no
  // operation would give their signal.
  llvm::erase_if(places, [](const Place& place) { return place.reader == nullptr; });
  if (places.empty()) return;

  if (refillsForEachTile) {
    // Each place has its own signal.
    for (const Place& place : places) AddRelease(place.reader, place.writer, channel);
    AnnotateCount(places, /*numSignals=*/places.size(), channel);
    return;
  }
  // The flow writes each table only once, for all tiles, so it only overwrites tables of earlier
  // flows. Each flow then needs only a single signal: its last reader tells a later flow that all
  // tables have been read. The first writer waits for such a signal from an earlier flow.
  Operation* const lastReader = places.back().reader;
  Operation* const firstWriter = places.front().writer;
  AddRelease(lastReader, firstWriter, channel);
  AnnotateCount(places, /*numSignals=*/1, channel);
}

// The shuffler writes the edges of tiles to memory, and loaders read them for later tiles. Writes
// the annotations that let each loader wait until the shuffler has written an edge.
void DependencyAnalysis::MarkWakes(const Channel& channel, SmallVectorImpl<Wake>& wakes) {
  llvm::erase_if(wakes, [](const Wake& wake) { return !wake.waiter; });
  if (wakes.size() > kMaxWakes) {
    // There are too many `wakes` for a signal each. So use a single signal: the last `waker` gives
    // it, and the first `waiter` waits for it.
    AddEventPair(wakes.back().waker, wakes.front().waiter, channel);
  } else {
    for (const Wake& wake : wakes) AddEventPair(wake.waker, wake.waiter, channel);
  }
}

// Annotates which operations of this flow give signals, and which ones wait for signals. The
// functions `Open…` and `Close…` have collected these operations.
void DependencyAnalysis::EndFlow(FlowIndicatorOp flow) {
  for (auto& [channel, releases] : releases_) {
    // These two channels are for tables such as biases. The tables stay on the chip for all tiles,
    // unless the flow has the annotation UseConstReload.
    const bool canStay =
        channel == annotations::conv_cfld || channel == annotations::ewe_cfld_const;
    MarkReleases(channel, releases.places, !canStay || flow->hasAttr(annotations::UseConstReload));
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
