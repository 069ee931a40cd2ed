#pragma once

#include <llvm/ADT/BitVector.h>

#include <array>
#include <cstdint>
#include <span>
#include <vector>

#include "proprietary/backends/zuna/v1/multicore/Dependencies.h"

namespace quiren::zuna::V1_X::multicore {

// The commands that one core runs. A "place" is the position of a command in the code of its core,
// while the position in the stream counts the commands of both cores.
struct Core {
  uint32_t size() const { return static_cast<uint32_t>(commands.size()); }

  std::vector<uint32_t> commands;  // the position in the stream, by place
  // A bit for each command of this core. `signals` marks the groups that send the other core a
  // signal when they have ended, and `waits` those that wait for a signal before they start. The
  // k-th signal of a core ends the k-th wait of the other one.
  llvm::BitVector signals, waits;
};

// Each core runs its commands in the order of the stream. Signals go from earlier commands of the
// stream to later ones, so that the cores can't wait for each other for ever. Only the signals of
// InsertRendezvous can go to earlier ones. There, each core sends its signal before it waits.
using Partition = std::array<Core, 2>;

// Returns whether a core has no commands.
inline bool HasIdleCore(const Partition& partition) {
  return partition[0].size() == 0 || partition[1].size() == 0;
}

// Cuts the stream into pieces, which the cores take in turn, and lets a core wait for results that
// it needs of the other one. Pieces begin at `splitPoints`. When there are none, each piece is a
// chain of commands, in which each command reads the result of the one before, and no other result.
Partition Split(const CommandStream& stream, const Dependencies& dependencies,
                std::span<const uint32_t> splitPoints);

// At a meeting, the cores wait for each other. If both cores run more than 100 commands without
// signals before the first meeting, between two, or behind the last one, this function adds another
// meeting in the middle. So the cores stay closer together, and tensors can share more memory. If
// the cores never meet, it adds nothing.
void InsertRendezvous(const CommandStream& stream, Partition& partition);

// Tells how many commands of each core have certainly ended when a group of the other core starts.
// Only the signals between the cores make this certain.
class Progress {
 public:
  explicit Progress(const Partition& partition);

  // Returns how many commands of the other core have certainly ended when the group at `place` of
  // `core` starts. Of the group that sent the last signal, only the first command is counted. The
  // number never falls from one place to the next.
  uint32_t CountEndedBefore(uint32_t core, uint32_t place) const { return ended_[core][place]; }
  // Takes into account a new signal: the group at place `before` of `core` now ends before the
  // group at place `after` of the other core starts.
  void AddSignal(uint32_t core, uint32_t before, uint32_t after);

 private:
  std::array<std::vector<uint32_t>, 2> ended_;
};

}  // namespace quiren::zuna::V1_X::multicore
