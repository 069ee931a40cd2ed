#pragma once

#include <llvm/ADT/BitVector.h>

#include <array>
#include <cstdint>
#include <span>
#include <vector>

#include "proprietary/backends/zuna/v1/multicore/Dependencies.h"

namespace quiren::zuna::V1_X::multicore {

// What one core runs. Places are positions in its own code.
struct Core {
  uint32_t size() const { return static_cast<uint32_t>(commands.size()); }

  std::vector<uint32_t> commands;  // by place, positions in the stream
  // Groups that tell the other core when they are done, and groups that wait for it to tell. The
  // k-th signal of a core ends the k-th wait of the other one.
  llvm::BitVector signals, waits;
};

// Both cores keep the order of the stream, and signals go from earlier commands to later ones.
using Partition = std::array<Core, 2>;

// Cuts the stream in front of these commands. Without any, pieces end where it branches.
Partition Split(const CommandStream& stream, const Dependencies& dependencies,
                std::span<const uint32_t> splitPoints);

// Lets cores that run far apart meet in the middle of long stretches without signals. Tensors that
// share memory now do so in another order than in the stream, and need new places.
void InsertRendezvous(const CommandStream& stream, Partition& partition);

// How far each core has certainly come when a group of the other one starts.
class Progress {
 public:
  explicit Progress(const Partition& partition);

  // How many commands of the other core have ended before the group at this place starts. Never
  // less at a later place.
  uint32_t EndedBefore(uint32_t core, uint32_t place) const { return ended_[core][place]; }
  // Lets a group of the core end before a group of the other one starts.
  void Order(uint32_t core, uint32_t before, uint32_t after);

 private:
  std::array<std::vector<uint32_t>, 2> ended_;
};

}  // namespace quiren::zuna::V1_X::multicore
