#pragma once

#include <bit>
#include <cstring>
#include <optional>

#include "runtime/MemoryManager.h"

namespace quiren::platforms::kolvex {

// Describes memory that a buffer should share with another owner, such as another accelerator's
// buffer, so that data needn't be copied between them. IonMemoryManager::HintFrontendBuffer takes
// it in place of an ordinary IoBufferDescriptor; `marker` tells the two apart.
struct KolvexTransit {
  static constexpr uint64_t kMarker = 0xED3AED3A;

  // Returns std::nullopt if the descriptor is an ordinary one.
  static std::optional<KolvexTransit> Read(const IoBufferDescriptor& descriptor) {
    const auto transit = std::bit_cast<KolvexTransit>(descriptor);
    return transit.marker == kMarker ? std::optional(transit) : std::nullopt;
  }
  IoBufferDescriptor ToDescriptor() const { return std::bit_cast<IoBufferDescriptor>(*this); }

  uint64_t marker = kMarker;
  uint32_t kind = 2;
  uint32_t size = 0;
  uint64_t deviceAddress = 0;
};
static_assert(sizeof(KolvexTransit) == sizeof(IoBufferDescriptor));

}  // namespace quiren::platforms::kolvex
