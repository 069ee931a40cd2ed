#pragma once

#include <deque>
#include <optional>
#include <span>
#include <unordered_map>
#include <vector>

#include "proprietary/backends/neon/CommandFormat.h"

namespace quiren::neon {

// A command buffer in the form in which the driver library takes it. The records refer to each
// other: it is moved, not copied.
struct DecodedCommands {
  DecodedCommands() = default;
  DecodedCommands(DecodedCommands&&) = default;
  DecodedCommands& operator=(DecodedCommands&&) = default;

  std::vector<NeonOperation> operations;
  std::vector<NeonTensorDesc> tensors;
  // Ids of graph inputs and outputs, once for each record that names them.
  std::vector<uint64_t> inputs;
  std::vector<uint64_t> outputs;
  bool relaxFp32 = false;

  std::deque<std::vector<uint64_t>> operandIds;  // of each operation: inputs, then outputs
  std::deque<std::vector<float>> scales;
};

// The bytes may be anything. Nothing, and an ERROR line for each thing that is wrong, when they are
// no command buffer.
std::optional<DecodedCommands> DecodeCommands(std::span<const uint8_t> buffer);

}  // namespace quiren::neon
