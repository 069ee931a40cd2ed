/*
 * Copies a program's bytes into a newly allocated DRAM code buffer and links buffer, map entry and
 * bindings through one tensor id.
 */
#include "proprietary/backends/zuna/CommandBuffer.h"

#include <cstring>

#include "common/Log.h"

namespace quiren::zuna {

std::optional<dla::CodeInfo> AddCode(std::span<const uint8_t> program, dla::BindingList bindings,
                                     qir::Context& context, MemoryManager& manager,
                                     dla::MemoryMap& map) {
  const auto size = static_cast<uint32_t>(program.size());
  const uint64_t handle =
      manager.Allocate(size, dla::BufferType::kCode, dla::MemoryAffinity::kDram, nullptr);
  // Neither `context` nor `map` has changed yet, so a failure leaves no entry without a buffer.
  if (handle == dla::kNoHandle) {
    LogError("Fail to allocate command buffer");
    return std::nullopt;
  }
  std::memcpy(manager.GetHostPtr(handle), program.data(), size);
  // The returned CodeInfo names the code by this id, under which the map holds its handle.
  const uint64_t id = context.CreateTensor({qir::DataType::UInt8, {size}})->GetId();
  map.AddCodeObject(id, size, handle);
  return dla::CodeInfo{id, std::move(bindings)};
}

}  // namespace quiren::zuna
