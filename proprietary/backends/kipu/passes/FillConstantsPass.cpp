/*
 * Gives each constant input without a memory object a static DRAM buffer, maps it and copies the
 * data in. Large totals are copied on a separate thread, so Run() can return before the data is
 * there. Finish() waits for that thread and unmaps the buffers, and the destructor releases them.
 */
#include <cstring>
#include <system_error>

#include "proprietary/backends/kipu/passes/Passes.h"

namespace quiren::kipu {

using dla::BufferType;
using dla::MemoryAffinity;

bool FillConstantsPass::Run(qir::Graph&) {
  MemCtrl& memory = *qir::FindCompletedPass<CreateMemCtrlPass>(completedPasses)->memory;
  const NetworkInfo& network = memory.GetNetwork();
  uint64_t bytes = 0;
  for (uint32_t layer = 0; layer < network.GetLayerCount(); ++layer) {
    for (const Id id : network.GetLayerInputs(layer)) {
      if (!network.IsConstant(id) || memory.HasMemoryObject(id)) continue;
      const qir::Constant& tensor = *AsConstant(network.GetTensor(id));
      const uint64_t size = tensor.shape.GetByteSize64().value_or(~uint64_t{0});
      const uint64_t handle =
          manager.Allocate(config, size, BufferType::kStatic, MemoryAffinity::kDram);
      if (handle == dla::kNoHandle) return false;
      // Stored before mapping, so that the destructor releases the handle even if MapCLBuffer()
      // fails.
      Constant& constant = constants.emplace_back();
      constant.id = id;
      constant.handle = handle;
      const MemoryObject object = manager.GetMemoryObject(handle);
      memory.SetMemoryObject(id, object);
      constant.buffer = object.buffer;
      constant.mapped = MapCLBuffer(config, object.buffer, object.size);
      if (!constant.mapped) return false;
      constant.bytes = {static_cast<const uint8_t*>(tensor.data), tensor.size};
      bytes += size;
    }
  }
  // Reads `constants` through `this`, possibly on the thread, so the list must not change until
  // Finish() has joined it.
  const auto copy = [this] {
    for (const Constant& constant : constants) {
      std::memcpy(constant.mapped, constant.bytes.data(), constant.bytes.size());
    }
  };
  // 8 MiB in total, over all constants: 8,388,608 bytes start a thread, one byte less is copied
  // here.
  constexpr uint64_t kWorthAThread = 8 << 20;
  if (bytes >= kWorthAThread) {
    try {
      copying_ = std::thread(copy);
      return true;
    } catch (const std::system_error&) {  // then it takes longer
    }
  }
  copy();
  return true;
}

bool FillConstantsPass::Finish() {
  if (copying_.joinable()) copying_.join();
  bool isSound = true;
  for (Constant& constant : constants) {
    // The exchange leaves null behind, so a second call, such as the destructor's, unmaps nothing
    // twice.
    void* mapped = std::exchange(constant.mapped, nullptr);
    isSound &= !mapped || UnMapCLBuffer(config, constant.buffer, mapped);
  }
  return isSound;
}

FillConstantsPass::~FillConstantsPass() {
  Finish();
  for (const Constant& constant : constants) manager.Release(constant.handle);
}

}  // namespace quiren::kipu
