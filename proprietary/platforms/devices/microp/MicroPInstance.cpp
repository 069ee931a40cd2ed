#include "proprietary/platforms/devices/microp/MicroPInstance.h"

#include <limits>

#include "common/Log.h"
#include "common/UtilsLibrary.h"

namespace quiren::platforms::kolvex::V1_0 {

MicroPInstance OpenMicroPInstance() {
  using quiren::kolvex::Instance;
  const auto create = reinterpret_cast<decltype(&quiren::kolvex::createKolvexInstanceInternal)>(
      LoadKolvexSymbol("createKolvexInstanceInternal"));
  const auto destroy = reinterpret_cast<decltype(&quiren::kolvex::deleteKolvexInstanceInternal)>(
      LoadKolvexSymbol("deleteKolvexInstanceInternal"));
  Instance* instance = create && destroy ? create("microp_kolvex") : nullptr;
  if (instance) return MicroPInstance(instance, [destroy](Instance* created) { destroy(created); });
  LogError("The kernel driver has no MicroP");
  return nullptr;
}

// Allocates `size` bytes for an image: the commands for one run of the MicroP, the processor that
// controls the accelerators. Returns nullptr and logs errors if that fails.
ImageMemory AllocateImage(const MicroPInstance& instance, uint64_t size) {
  constexpr uint32_t kAlignment = 1024;
  quiren::kolvex::InstanceBuffer* buffer =
      size <= std::numeric_limits<uint32_t>::max()
          ? instance->Alloc(static_cast<uint32_t>(size), kAlignment)
          : nullptr;
  if (buffer) {
    return ImageMemory(buffer, [instance](auto* allocated) { instance->Free(allocated); });
  }
  // The first message says what the driver couldn't do, and the second one what the buffer was for.
  LogError("Kolvex failed to allocate buffer!");
  LogError("Fail to allocate command buffer!");
  return nullptr;
}

}  // namespace quiren::platforms::kolvex::V1_0
