#pragma once

#include <unordered_map>
#include <vector>

#include "proprietary/backends/neon/DriverLibrary.h"
#include "runtime/Device.h"
#include "runtime/HostDeviceMemoryManager.h"

namespace quiren::neon {
struct DecodedCommands;
}

namespace quiren::platforms::neon {

class NEONMemoryManager : public HostBufferMemoryManager {
 public:
  explicit NEONMemoryManager(const RuntimeSettings* settings)
      : HostBufferMemoryManager(settings, util::GetTypeName<NEONMemoryManager>()) {}
};

// Runs command buffers on the processor's vector unit, through the driver library. That prepares a
// model of each when the network is loaded, and then works in the buffers of the runtime.
class NEONDevice : public Device {
 public:
  NEONDevice(const RuntimeSettings* settings, const quiren::neon::NeonDriverLibrary& library);
  ~NEONDevice() override { library_.DriverDelete(driver_); }

  std::optional<std::string> CheckCompatibility(const dla::CompiledResult& result) override;
  bool PreprocessCompiledResult(dla::CompiledResult& result) override;
  // The driver is told of each buffer that the model works in.
  void MapDeviceMemory(dla::CompiledResult&) override {}
  bool Execute(dla::CompiledResult& result, const ExecutionOptions& options,
               SubgraphQoSInfo* qos) override;
  util::StaticString GetTypeName() const override { return util::GetTypeName<NEONDevice>(); }

 private:
  util::ScopedTimer TimeCopy(bool isInput) const override;
  struct NeonPreparedModel {
    uint32_t id;
    std::vector<uint64_t> inputs, outputs;  // tensor ids
  };

  // Whether everything that the records refer to lies in the buffers of the result.
  bool CheckOperands(const quiren::neon::DecodedCommands& commands,
                     const dla::CompiledResult& result) const;
  bool Bind(const NeonPreparedModel& model, const std::vector<uint64_t>& tensors,
            const dla::CompiledResult& result, std::string_view name);
  bool Run(const NeonPreparedModel& model, SubgraphQoSInfo* qos);
  bool RunWithOperationTimes(const NeonPreparedModel& model, const dla::CompiledResult& result,
                             SubgraphQoSInfo* qos);

  const quiren::neon::NeonDriverLibrary& library_;
  quiren::neon::NeonDriver* driver_;
  std::unordered_map<const dla::CompiledResult*, NeonPreparedModel> models_;
};

}  // namespace quiren::platforms::neon
