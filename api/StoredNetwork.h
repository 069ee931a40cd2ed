#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "api/ModelBuilder.h"

// A finished compilation as a caller keeps it, to run it later without the model:
//
//   u32 version | u64 length, model | u64 length, settings | compiled network

namespace quiren {

// Starts the bytes: all but the compiled network.
std::vector<uint8_t> BeginStoredNetwork(const ModelBuilder& model,
                                        std::span<const uint8_t> settings);

struct StoredNetwork {
  std::span<const uint8_t> settings;
  std::span<const uint8_t> network;
};
// Finds the parts again, and fills an empty model with what was stored of it: what an execution
// asks for, which is neither operations nor large constants nor subgraphs. Nothing, and lines in
// the log, for bytes that hold anything else.
std::optional<StoredNetwork> ReadStoredNetwork(std::span<const uint8_t> bytes, ModelBuilder& model);

}  // namespace quiren
