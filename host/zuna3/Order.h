// Checks that loads and stores wait for each other where they touch the same memory. The simulator
// executes one packet after the other. But on a device, all engines of all cores work at the same
// time, and only signals make one wait for another.
#pragma once

#include <deque>
#include <memory>

#include "host/zuna3/MemoryRegion.h"
#include "host/zuna3/Tiles.h"

namespace quiren::host::zuna3 {

// Tells for a point in the work of several cores which stores are certainly finished by then.
class Progress {
 public:
  // Returns whether a core has finished its store with this number. The first one has number 1.
  bool HasFinished(uint32_t core, uint32_t store) const {
    return core < stores_.size() && stores_[core] >= store;
  }
  // Adds a core's stores up to this number.
  void AddStores(uint32_t core, uint32_t last);
  // Adds all stores that are finished at another point, which comes before this one.
  void Add(const Progress& earlier);

 private:
  std::vector<uint32_t> stores_;  // how many each core has finished
};

// Follows the loads and stores of a core.
class Order {
 public:
  // Cores with the same `signals` form a pack, that is, they work at the same time. `stream` has
  // the commands of this core.
  Order(const soc::Memory& memory, const soc::Signals* signals, std::span<const uint32_t> stream);

  // Returns whether all cores of the pack have executed the same commands before, without an error.
  // Their schedules needn't be checked again then. This saves time when a network runs many times.
  bool HasPassedBefore() const;

  // Follows the next batch of the core. Throws CommandError if a load or a store doesn't wait for
  // another one, or if an engine waits for a signal that no store gives.
  void Follow(std::span<const Step> batch);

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

  // Each of these functions follows the packets of one engine. `flow` is the batch's packet for
  // CFG.
  void TakeSignals(const Packet& packet);                                                   // CTRL
  void LoadTables(const Packet& packet);                                                    // CFLD
  void LoadTensors(const Packet& packet, const Packet& flow, std::span<const Step> batch);  // SBLD
  void LoadConvolution(const Step& step, const Packet& flow);  // CBLD, when CONV uses what it loads
  void Store(const Step& step);                                // STE

  // Lets a loader begin with a packet. If the packet waits for a store, takes the store's signal.
  void Begin(Loader loader, const Packet& packet);
  // Checks that no store can still write to the region while it is loaded. `start` tells what is
  // finished when the load begins.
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

  // What is finished when the core begins with the current packet, when each loader has begun with
  // its latest packet, and when the latest store is finished.
  Progress start_;
  std::array<Progress, kLoaders> startsOfLoaders_;
  Progress endOfStore_;
  // The signals that stores have given to each loader, and that it hasn't taken yet. Each is what
  // was finished when it was given.
  std::array<std::deque<Progress>, kLoaders> signals_;
};

}  // namespace quiren::host::zuna3
