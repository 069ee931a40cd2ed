#pragma once

#include <ranges>
#include <span>

#include "qir/serialization/CompiledResult.h"
#include "runtime/Device.h"
#include "runtime/DeviceFactory.h"
#include "runtime/HostDeviceMemoryManager.h"
#include "runtime/Runtime.h"

namespace quiren::test {

// A device for tests of the runtime, which runs the compiled results of a TestNetwork in host
// memory. Each output becomes the sum of all inputs and constants. All of them have four Int32
// elements. Tests derive from it to change what it does.
class TestDevice : public Device {
 public:
  using Device::Device;

  // Lets every later runtime create this device for targets of `kind`.
  template <typename DeviceType = TestDevice>
  static void Register(compiler::TargetId::Kind kind) {
    RegisterDeviceFactory(kind, [](Runtime& runtime) {
      return std::make_unique<DeviceType>(&runtime.GetSettings());
    });
  }

  std::optional<std::string> CheckCompatibility(const dla::CompiledResult&) override { return {}; }

  // Returns the operands at the addresses in the code: first the outputs, then inputs and
  // constants.
  auto GetOperands(const dla::CompiledResult& result) const {
    MemoryManager& manager = GetMemoryManager();
    const auto addresses = reinterpret_cast<const uint64_t*>(result.GetCodeHostAddress(
        [&manager](uint64_t handle) { return manager.GetHostPtr(handle); }, 0));
    return std::span(addresses, result.GetCodeBuffer(0).targetSize / sizeof(*addresses)) |
           std::views::transform(
               [](uint64_t address) { return reinterpret_cast<int32_t*>(address); });
  }

  bool Execute(dla::CompiledResult& result, const ExecutionOptions&, SubgraphQoSInfo*) override {
    const auto operands = GetOperands(result);
    const size_t outputs = result.mIOOpndToTensorMap.mOutputMap.size();
    constexpr size_t kElements = 4;
    for (size_t element = 0; element < kElements; ++element) {
      int32_t sum = 0;
      for (size_t i = outputs; i < operands.size(); ++i) sum += operands[i][element];
      for (size_t o = 0; o < outputs; ++o) operands[o][element] = sum;
    }
    return true;
  }

  util::StaticString GetTypeName() const override { return util::GetTypeName<TestDevice>(); }
};

}  // namespace quiren::test
