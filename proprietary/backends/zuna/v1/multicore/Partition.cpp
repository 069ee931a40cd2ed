#include "proprietary/backends/zuna/v1/multicore/Partition.h"

#include <llvm/ADT/STLExtras.h>

namespace quiren::zuna::V1_X::multicore {
namespace {

class CommandScheduler {
 public:
  CommandScheduler(const CommandStream& stream, const Dependencies& dependencies,
                   std::span<const uint32_t> splitPoints)
      : stream_(stream), dependencies_(dependencies), splitPoints_(stream.size()) {
    for (const uint32_t point : splitPoints) splitPoints_.set(point);
  }

  Partition Split() {
    places_.resize(stream_.size());
    uint32_t core = 0;
    for (uint32_t i = 0, previous = 0; i < stream_.size(); i += stream_.GroupSize(i)) {
      if (i > 0 && !IsSamePiece(previous, i)) core = 1 - core;
      Assign(i, core);
      AddCrossCoreWait(i, core);
      previous = i;
    }
    return std::move(partition_);
  }

 private:
  struct Place {
    uint32_t core, place;
  };

  // Returns whether the core of the previous group also runs this one.
  bool IsSamePiece(uint32_t previous, uint32_t command) const {
    if (splitPoints_.any()) return !splitPoints_.test(command);
    return !dependencies_.IsBranchPoint(previous) && !dependencies_.IsBranchPoint(command) &&
           llvm::is_contained(dependencies_.consumers[previous], command);
  }

  // Appends a group to the code of a core.
  void Assign(uint32_t first, uint32_t core) {
    Core& assigned = partition_[core];
    for (uint32_t i = first; i < first + stream_.GroupSize(first); ++i) {
      places_[i] = {core, assigned.size()};
      assigned.commands.push_back(i);
      assigned.signals.push_back(false);
      assigned.waits.push_back(false);
    }
  }

  // Lets the command wait for the last command of the other core that it needs. That isn't
  // necessary when this core has waited for it before, or for a later one.
  void AddCrossCoreWait(uint32_t command, uint32_t core) {
    Core& other = partition_[1 - core];
    for (const uint32_t producer : llvm::reverse(dependencies_.producers[command])) {
      if (producer >= command || places_[producer].core == core) continue;
      const uint32_t place = places_[producer].place;
      if (other.signals.find_last() >= static_cast<int>(place)) return;
      other.signals.set(place);
      partition_[core].waits.set(places_[command].place);
      return;
    }
  }

  const CommandStream& stream_;
  const Dependencies& dependencies_;
  llvm::BitVector splitPoints_;
  Partition partition_;
  std::vector<Place> places_;  // by command
};

}  // namespace

Partition Split(const CommandStream& stream, const Dependencies& dependencies,
                std::span<const uint32_t> splitPoints) {
  return CommandScheduler(stream, dependencies, splitPoints).Split();
}

Progress::Progress(const Partition& partition) {
  for (uint32_t i = 0; i < 2; ++i) {
    const Core& core = partition[i];
    const llvm::BitVector& signals = partition[1 - i].signals;  // the k-th one ends the k-th wait
    int signal = signals.find_first();
    uint32_t ended = 0;
    for (uint32_t place = 0; place < core.size(); ++place) {
      if (core.waits.test(place) && signal != -1) {
        ended = signal + 1;
        signal = signals.find_next(signal);
      }
      ended_[i].push_back(ended);
    }
  }
}

void Progress::Order(uint32_t core, uint32_t before, uint32_t after) {
  std::vector<uint32_t>& ended = ended_[1 - core];
  for (; after < ended.size() && ended[after] <= before; ++after) ended[after] = before + 1;
}

}  // namespace quiren::zuna::V1_X::multicore
