#pragma once

#include <cstddef>
#include <span>
#include <vector>

#include "host/kernels/Storage.h"

namespace quiren::img {

// A compiled network, as it is stored in a network binary.
struct StoredNetwork {
  // Write a network to bytes, and read it again. `Read` doesn't copy constants, but points to them
  // in `bytes`. So these must begin at an address that is a multiple of 4, and stay valid as long
  // as the network. Throws a Failure if the bytes are damaged.
  kernels::StoredBytes Write() const;
  static StoredNetwork Read(std::span<const std::byte> bytes);

  kernels::Graph graph;
  std::vector<size_t> inputs, outputs;  // indices of the graph's values
};

}  // namespace quiren::img
