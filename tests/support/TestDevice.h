#pragma once

#include <cstring>
#include <functional>

#include "qir/serialization/CompiledResult.h"
#include "runtime/Device.h"
#include "runtime/DeviceFactory.h"
#include "runtime/HostDeviceMemoryManager.h"
#include "runtime/Runtime.h"

namespace quiren::test {

// Runs the results of a TestNetwork in host memory: each output becomes the sum of all inputs and
// constants, of four Int32 elements each. A test changes what it wants otherwise.
class TestDevice : public Device {
 public:
  using Device::Device;

  // From now on runtimes make this device for the kind.
  template <typename DeviceType = TestDevice>
  static void Register(compiler::TargetId::Kind kind) {
    RegisterDeviceFactory(kind, [](Runtime& runtime) {
      return std::make_unique<DeviceType>(&runtime.GetSettings());
    });
  }

  std::optional<std::string> CheckCompatibility(const dla::CompiledResult&) override { return {}; }

  bool Execute(dla::CompiledResult& result, const ExecutionOptions&, SubgraphQoSInfo*) override {
    const auto manager = GetDeviceMemoryManager();
    const auto code =
        result.GetCodeHostAddress([&](uint64_t handle) { return manager->GetHostPtr(handle); }, 0);
    const auto operands = reinterpret_cast<int32_t**>(code);
    const size_t outputs = result.mIOOpndToTensorMap.mOutputMap.size();
    const size_t end = result.GetCodeBuffer(0).targetSize / sizeof(*operands);
    for (size_t element = 0; element < 4; ++element) {
      int32_t sum = 0;
      for (size_t i = outputs; i < end; ++i) sum += operands[i][element];
      for (size_t o = 0; o < outputs; ++o) operands[o][element] = sum;
    }
    return true;
  }

  bool PreprocessInput(const DeviceBufferRef& buffer, const void* source, uint64_t length,
                       const qir::BasicShape&) override {
    return CopyToDevice(buffer, source, length);
  }
  bool PostprocessOutput(void* destination, uint64_t length, const DeviceBufferRef& buffer,
                         const qir::BasicShape&) override {
    return CopyFromDevice(destination, length, buffer);
  }

  util::StaticString GetTypeName() const override { return util::GetTypeName<TestDevice>(); }

 protected:
  // Where the code says that they are, outputs first.
  int32_t* const* GetOperands(const dla::CompiledResult& result) const {
    MemoryManager& manager = *GetDeviceMemoryManager();
    return reinterpret_cast<int32_t* const*>(result.GetCodeHostAddress(
        [&manager](uint64_t handle) { return manager.GetHostPtr(handle); }, 0));
  }
};

}  // namespace quiren::test
