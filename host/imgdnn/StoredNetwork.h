#pragma once

#include <cstddef>
#include <span>
#include <vector>

#include "host/kernels/Storage.h"

namespace quiren::img {

// What a network binary holds.
struct StoredNetwork {
  // The constants are copied into the bytes, and stay there when they are read again, for which the
  // bytes must begin at a multiple of 4. Reading throws when they make no network.
  kernels::StoredBytes Write() const;
  static StoredNetwork Read(std::span<const std::byte> bytes);

  kernels::Graph graph;
  std::vector<size_t> inputs, outputs;  // values of the graph
};

}  // namespace quiren::img
