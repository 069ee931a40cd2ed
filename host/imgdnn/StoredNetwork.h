#pragma once

#include <cstddef>
#include <span>
#include <vector>

#include "host/kernels/Storage.h"

namespace quiren::img {

// A compiled network, as it is stored in a network binary.
struct StoredNetwork {
  // Write a network to bytes, and read it again. `Read` copies no constants: the network uses them
  // where they lie in `bytes`, which must therefore begin at a multiple of 4 and live as long. It
  // throws a Failure if the bytes are damaged.
  kernels::StoredBytes Write() const;
  static StoredNetwork Read(std::span<const std::byte> bytes);

  kernels::Graph graph;
  std::vector<size_t> inputs, outputs;  // indices of the graph's values
};

}  // namespace quiren::img
