#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "host/kernels/Network.h"

namespace quiren::img {

// What a network binary holds.
struct StoredNetwork {
  // The constants are copied into the bytes, and stay there when they are read again, for which the
  // bytes must begin at a multiple of 4. Reading throws when they make no network.
  std::vector<uint8_t> Write() const;
  static StoredNetwork Read(std::span<const uint8_t> bytes);

  kernels::Graph graph;
  std::vector<size_t> inputs, outputs;  // values of the graph
};

}  // namespace quiren::img
