#pragma once

#include <cstdint>
#include <optional>

#include "tests/api/ways/Network.h"

namespace quiren::test {

// A network, and the inputs to run it on.
struct Workload {
  Network network;
  Buffers inputs;
  // If this isn't 0, the model has a dynamic batch: the first dimension of each tensor that has
  // this extent there is dynamic, and only the execution sets its extent.
  uint32_t dynamicBatch = 0;

  // Returns the network as the model describes it, that is, with the dynamic batch.
  Network DescribeNetwork() const;
  // Returns the same network with another batch, and random inputs for it. The batch must be
  // dynamic.
  Workload WithBatch(uint32_t batch) const;
};

// Return another workload that has the same outputs, or std::nullopt if the network doesn't allow
// this rewrite.

std::optional<Workload> MakeBatchDynamic(const Workload& workload);

// Run the network as a branch of an IF. The condition is a truth value or an integer.
std::optional<Workload> MoveIntoBranch(const Workload& workload);
std::optional<Workload> MoveIntoBranchOfInteger(const Workload& workload);

// Runs the network as the body of a WHILE, which has a single round.
std::optional<Workload> MoveIntoLoop(const Workload& workload);

// Computes constants of 32-bit floats from constants in half precision, as far as half precision
// can hold their numbers.
std::optional<Workload> ComputeConstants(const Workload& workload);

// Turns constants, such as filters, into inputs of the network.
std::optional<Workload> TurnConstantsIntoInputs(const Workload& workload);

// Turns the last input of the network into a constant.
std::optional<Workload> TurnInputIntoConstant(const Workload& workload);

}  // namespace quiren::test
