#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "api/ModelBuilder.h"

// A caller can store a finished compilation, and run it later without describing the model again.
// The stored bytes are:
//
//   u32 version | u64 length, model | u64 length, settings | compiled network

namespace quiren {

// Returns the beginning of a stored compilation: the model and `settings`, which are stored
// CompilationSettings. The caller has to append the compiled network.
std::vector<uint8_t> BeginStoredNetwork(const ModelBuilder& model,
                                        std::span<const uint8_t> settings);

// Where a stored compilation has its settings and its compiled network: parts of the stored bytes.
struct StoredNetwork {
  std::span<const uint8_t> settings;
  std::span<const uint8_t> network;
};

// Finds the parts of stored bytes, and fills `model`, which has to be empty, with the stored model.
// That has only what executions need: no operations, large constants or subgraphs. Returns
// std::nullopt, and logs an error, if the bytes are obviously damaged or of another version.
std::optional<StoredNetwork> ReadStoredNetwork(std::span<const uint8_t> bytes, ModelBuilder& model);

}  // namespace quiren
