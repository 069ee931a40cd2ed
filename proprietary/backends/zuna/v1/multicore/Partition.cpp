#include "proprietary/backends/zuna/v1/multicore/Partition.h"

#include <llvm/ADT/STLExtras.h>

namespace quiren::zuna::V1_X::multicore {
namespace {

// Distributes the commands that were compiled for one core to two cores.
class CommandScheduler {
 public:
  CommandScheduler(const CommandStream& stream, const Dependencies& dependencies,
                   std::span<const uint32_t> splitPoints)
      : stream_(stream), dependencies_(dependencies), splitPoints_(stream.size()) {
    for (const uint32_t point : splitPoints) splitPoints_.set(point);
  }

  // Divides the commands between the two cores. A group is one command, or two that run together. A
  // piece is one or several groups in a row that the same core runs, see IsSamePiece. Each new
  // piece goes to the other core.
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

  // Returns whether two groups that follow one another belong to the same piece, so that the same
  // core runs both. A group is given by its first command.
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

  // If the command reads results of the other core, lets it wait for the last command there that
  // computes such a result. For that, the other core sends a signal when this last command has
  // ended.
  void AddCrossCoreWait(uint32_t command, uint32_t core) {
    Core& other = partition_[1 - core];
    for (const uint32_t producer : llvm::reverse(dependencies_.producers[command])) {
      const bool runsBefore = producer < command;
      if (!runsBefore || places_[producer].core == core) continue;

      // No new signal is needed if this core has already waited for `producer`, or for a later
      // command of the other core.
      const uint32_t place = places_[producer].place;
      const bool hasWaited = other.signals.find_last() >= static_cast<int>(place);
      if (!hasWaited) {
        other.signals.set(place);
        partition_[core].waits.set(places_[command].place);
      }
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

// Finds out for each command how many commands of the other core have certainly ended when it
// starts. Only the signals between the cores make this certain.
Progress::Progress(const Partition& partition) {
  for (uint32_t core = 0; core < 2; ++core) {
    const Core& own = partition[core];

    // The first signal of the other core ends the first wait of this one, and so on.
    const llvm::BitVector& signals = partition[1 - core].signals;
    int nextSignal = signals.find_first();
    uint32_t endedCommands = 0;  // of the other core

    // When this core has waited for a signal, the command of the other core that sends it has
    // ended, and so have all commands before that one.
    for (uint32_t place = 0; place < own.size(); ++place) {
      if (own.waits.test(place) && nextSignal != -1) {
        endedCommands = nextSignal + 1;
        nextSignal = signals.find_next(nextSignal);
      }
      ended_[core].push_back(endedCommands);
    }
  }
}

// Updates the results of CountEndedBefore for a new signal between two commands. The command at
// place `before` of `core` sends the signal when it has ended. The command at place `after` of the
// other core waits for this signal before it starts. By then, the commands at places 0 to `before`
// of `core` have ended, which are `before` + 1 commands.
void Progress::AddSignal(uint32_t core, uint32_t before, uint32_t after) {
  std::vector<uint32_t>& ended = ended_[1 - core];
  for (; after < ended.size() && ended[after] <= before; ++after) ended[after] = before + 1;
}

}  // namespace quiren::zuna::V1_X::multicore
