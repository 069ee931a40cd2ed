// Checks that loads and stores wait for each other where they touch the same memory. The simulator
// executes one packet after the other. But on a device, all engines of all cores work at the same
// time, and only signals make one wait for another.
#pragma once

#include <deque>
#include <memory>

#include "host/zuna3/MemoryRegion.h"
#include "host/zuna3/Tiles.h"

namespace quiren::host::zuna3 {

// A point in the work of several cores, described by the stores that have certainly finished before
// it. Each core finishes its stores one after the other, so their number is enough for each core.
class Progress {
 public:
  // Returns whether a core has finished its store with this number before this point. The core's
  // first store has number 1.
  bool HasFinished(uint32_t core, uint32_t store) const {
    return core < stores_.size() && stores_[core] >= store;
  }
  // Adds a core's stores up to number `last`: they have finished before this point.
  void AddStores(uint32_t core, uint32_t last);
  // Adds all stores that have finished before an earlier point.
  void Add(const Progress& earlier);

 private:
  std::vector<uint32_t> stores_;  // how many each core has finished
};

// Checks the order of a core's loads and stores, also in relation to those of other cores.
class Order {
 public:
  // Cores with the same `signals` form a pack, that is, they work at the same time. `stream` has
  // the commands of this core.
  Order(const soc::Memory& memory, const soc::Signals* signals, std::span<const uint32_t> stream);

  // Returns whether all cores of the pack have executed the same commands before, without an error.
  // Their schedules needn't be checked again then. This saves time when a network runs many times.
  bool HasPassedBefore() const;

  // Checks the core's next batch. Throws CommandError if a load or a store doesn't wait for an
  // earlier one that uses the same memory, or if an engine waits for a signal that no store gives.
  void CheckBatch(std::span<const Step> batch);

  // Must be called after the last batch. Throws CommandError if a store has given a signal that no
  // engine has taken. An engine would take it too early when the core executes its next stream.
  void Finish();

 private:
  // The engines that load from memory, and what they load. CBLD loads the input and the filter of a
  // convolution independently.
  enum Loader { kTables, kTensors, kInputs, kFilters, kLoaders };
  struct SignalFields;
  static const SignalFields kSignals[kLoaders];
  struct Access;
  class Accesses;
  struct Pack;
  static std::shared_ptr<Pack> FindPack(const soc::Signals* signals);

  // Each of these functions checks the packets for one engine. `flow` is the batch's packet for
  // CFG.
  void TakeSignals(const Packet& packet);                                                   // CTRL
  void LoadTables(const Packet& packet);                                                    // CFLD
  void LoadTensors(const Packet& packet, const Packet& flow, std::span<const Step> batch);  // SBLD
  void LoadConvolution(const Step& step, const Packet& flow);  // CBLD, when CONV uses what it loads
  void KeepEdges(const Step& step, const Packet& flow);        // HSFL
  void Store(const Step& step);                                // STE

  // Updates startsOfLoaders_ when a loader begins with a packet. If the packet waits for a store,
  // takes the store's signal.
  void Begin(Loader loader, const Packet& packet);
  // Checks that no store can still write to the region while it is loaded, and that HSFL hasn't
  // overwritten it. `start` tells what is finished when the load begins.
  void CheckLoad(const zuna::Address& address, const MemoryRegion& region, const Progress& start);
  // Checks that nothing can still access the region when the core stores to it.
  void CheckStore(const zuna::Address& address, const MemoryRegion& region) const;
  // Returns a text for the log about an access that isn't certainly over.
  std::string Describe(const Access& other) const;

  const soc::Memory memory_;
  const std::shared_ptr<Pack> pack_;
  const uint32_t core_;  // its number in the pack

  uint32_t batch_ = 0;                      // number of the current batch
  std::vector<MemoryRegion> loadsOfBatch_;  // what the current batch has loaded so far
  uint32_t stores_ = 0;                     // how many stores there were

  Progress start_;                                  // when the core begins with the current packet
  std::array<Progress, kLoaders> startsOfLoaders_;  // when each loader began with its latest packet
  Progress endOfStore_;                             // when the latest store has finished
  // The signals that stores have given to each loader, and that the loader hasn't taken yet. Each
  // one is represented by the point at which it was given.
  std::array<std::deque<Progress>, kLoaders> signals_;
};

}  // namespace quiren::host::zuna3
