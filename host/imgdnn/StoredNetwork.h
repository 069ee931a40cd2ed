#pragma once

#include <cstddef>
#include <span>
#include <vector>

#include "host/kernels/Storage.h"

namespace quiren::img {

// A compiled network, as it is stored in a network binary.
struct StoredNetwork {
  // Write a network to bytes, and read it again. `Read` throws a Failure if `bytes` can't be read
  // as a network, or don't begin at an address that is a multiple of 4. Whether the network can run
  // is left to kernels::Network::Create. `bytes` must stay valid as long as the network, because
  // `Read` doesn't copy the constants, but points to them.
  kernels::StoredBytes Write() const;
  static StoredNetwork Read(std::span<const std::byte> bytes);

  kernels::Graph graph;
  std::vector<size_t> inputs, outputs;  // indices of the graph's values
};

}  // namespace quiren::img
