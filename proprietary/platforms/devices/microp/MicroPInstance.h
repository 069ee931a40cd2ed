#pragma once

#include <memory>

#include "quiren/proprietary/kolvex/Instance.h"

namespace quiren::platforms::kolvex::V1_0 {

using MicroPInstance = std::shared_ptr<quiren::kolvex::Instance>;

// Null, and a line in the log, when the driver's library has none for us.
MicroPInstance OpenMicroPInstance();

// Memory for an image; goes back to the driver with its last owner. Null, and a line in the log,
// when there is none.
using ImageMemory = std::shared_ptr<quiren::kolvex::InstanceBuffer>;
ImageMemory AllocateImage(const MicroPInstance& instance, uint64_t size);

}  // namespace quiren::platforms::kolvex::V1_0
