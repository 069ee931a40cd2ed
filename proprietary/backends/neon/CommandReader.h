#pragma once

#include <deque>
#include <optional>
#include <span>
#include <unordered_map>
#include <vector>

#include "proprietary/backends/neon/CommandFormat.h"

namespace quiren::neon {

// A command buffer in the form that NeonPrepareModel takes. It can be moved, but not copied, since
// `operations` and `tensors` point into `operandIds` and `scales`.
struct DecodedCommands {
  DecodedCommands() = default;
  DecodedCommands(DecodedCommands&&) = default;
  DecodedCommands& operator=(DecodedCommands&&) = default;

  std::vector<NeonOperation> operations;
  std::vector<NeonTensorDesc> tensors;
  // The ids of the graph's inputs and outputs. An id occurs as often as operations read the input
  // or write the output.
  std::vector<uint64_t> inputs;
  std::vector<uint64_t> outputs;
  bool relaxFp32 = false;

  // For each operation, the ids of its inputs, then of its outputs.
  std::deque<std::vector<uint64_t>> operandIds;
  // The scales of each tensor of type TENSOR_QUANT8_SYMM_PER_CHANNEL.
  std::deque<std::vector<float>> scales;
};

// Decodes a command buffer. It may come from a damaged file: returns std::nullopt and logs errors
// if, for example, the buffer ends too early or its records contradict each other. Not all fields
// are checked: addresses and extents, for example, can still be wrong.
std::optional<DecodedCommands> DecodeCommands(std::span<const uint8_t> buffer);

}  // namespace quiren::neon
