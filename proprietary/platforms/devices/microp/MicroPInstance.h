#pragma once

#include <memory>

#include "quiren/proprietary/kolvex/Instance.h"

namespace quiren::platforms::kolvex::V1_0 {

using MicroPInstance = std::shared_ptr<quiren::kolvex::Instance>;

// Returns nullptr and logs an error if the kernel driver's library has no instance for the MicroP.
MicroPInstance OpenMicroPInstance();

// Memory for an image. The driver gets it back when the last copy of the pointer is gone.
using ImageMemory = std::shared_ptr<quiren::kolvex::InstanceBuffer>;
// Returns nullptr and logs an error if there is no memory.
ImageMemory AllocateImage(const MicroPInstance& instance, uint64_t size);

}  // namespace quiren::platforms::kolvex::V1_0
