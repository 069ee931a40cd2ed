#pragma once

#include <memory>

#include "quiren/proprietary/kolvex/Instance.h"

namespace quiren::platforms::kolvex::V1_0 {

// A connection to the MicroP, the small processor that controls the accelerators. It is closed when
// the last copy of the pointer is destroyed.
using MicroPInstance = std::shared_ptr<quiren::kolvex::Instance>;

// Connects to the MicroP. Returns nullptr and logs an error if the kernel driver's library can't.
MicroPInstance OpenMicroPInstance();

// Memory for an image, which holds the work for one run of the MicroP. The driver gets the memory
// back when the last copy of the pointer is destroyed.
using ImageMemory = std::shared_ptr<quiren::kolvex::InstanceBuffer>;
// Allocates `size` bytes. Returns nullptr and logs errors if that fails.
ImageMemory AllocateImage(const MicroPInstance& instance, uint64_t size);

}  // namespace quiren::platforms::kolvex::V1_0
