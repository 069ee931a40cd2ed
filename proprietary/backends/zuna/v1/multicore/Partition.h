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
  // signals[i] tells whether command `i` of this core sends the other core a signal when it has
  // ended. waits[i] tells whether command `i` waits for a signal of the other core before it
  // starts. If two commands run together, the bits of the first one stand for both. The first
  // signal of a core ends the first wait of the other core, and so on.
  llvm::BitVector signals, waits;
};

// Each core runs its commands in the order of the stream. A command only waits for signals from
// earlier commands of the stream, so the cores can't wait for each other for ever. The only
// exceptions are the signals that InsertRendezvous adds in pairs: each core first sends its signal,
// and then waits for that of the other core.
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
  // `core` starts. For example, if the group waits for a signal from place 4 of the other core, the
  // commands at places 0 to 4 have ended, so the result is 5. For a later place, the result is
  // never smaller.
  //
  // If the commands at places 4 and 5 run together, their signal comes from place 4. The result is
  // then also 5, although both have ended.
  uint32_t CountEndedBefore(uint32_t core, uint32_t place) const { return ended_[core][place]; }
  // Updates the results of CountEndedBefore for a new signal between two commands. The command at
  // place `before` of `core` sends the signal when it has ended. The command at place `after` of
  // the other core waits for this signal before it starts. By then, the commands at places 0 to
  // `before` of `core` have ended, which are `before` + 1 commands.
  void AddSignal(uint32_t core, uint32_t before, uint32_t after);

 private:
  std::array<std::vector<uint32_t>, 2> ended_;
};

}  // namespace quiren::zuna::V1_X::multicore
