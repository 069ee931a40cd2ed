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

// Allocates buffers in ordinary memory, where the CPU's vector unit works.
class NEONMemoryManager : public HostBufferMemoryManager {
 public:
  explicit NEONMemoryManager(const RuntimeSettings* settings)
      : HostBufferMemoryManager(settings, util::GetTypeName<NEONMemoryManager>()) {}
};

// Runs compiled results on NEON, the CPU's vector unit, by the NEON driver library. When a network
// is loaded, the library prepares a model of each result. In each inference, the model works
// directly in the buffers of inputs and outputs, which can be the caller's memory.
class NEONDevice : public Device {
 public:
  NEONDevice(const RuntimeSettings* settings, const quiren::neon::NeonDriverLibrary& library);
  ~NEONDevice() override { library_.DriverDelete(driver_); }

  std::optional<std::string> CheckCompatibility(const dla::CompiledResult& result) override;
  bool PreprocessCompiledResult(dla::CompiledResult& result) override;
  // Does nothing: Execute tells the library in which buffers the inputs and outputs are.
  void MapDeviceMemory(dla::CompiledResult&) override {}
  bool Execute(dla::CompiledResult& result, const ExecutionOptions& options,
               SubgraphQoSInfo* qos) override;
  util::StaticString GetTypeName() const override { return util::GetTypeName<NEONDevice>(); }

 private:
  util::ScopedTimer TimeCopy(bool isInput) const override;
  struct NeonPreparedModel {
    uint32_t id;                            // the model's number in the driver library
    std::vector<uint64_t> inputs, outputs;  // the ids of these tensors
  };

  // Makes the library prepare a model that runs the commands in `code`.
  std::optional<NeonPreparedModel> PrepareModel(std::span<uint8_t> code,
                                                const dla::CompiledResult& result);
  // Returns whether all tensors that the commands refer to lie in the result's buffers, except
  // temporary ones, which the library allocates. Commands from a damaged file could refer to other
  // memory.
  bool CheckOperands(const quiren::neon::DecodedCommands& commands,
                     const dla::CompiledResult& result) const;
  // Tells the library where the inputs or outputs with the ids `tensors` are. `name` is "input" or
  // "output", for the log.
  bool BindTensors(const NeonPreparedModel& model, const std::vector<uint64_t>& tensors,
                   const dla::CompiledResult& result, std::string_view name);
  bool Run(const NeonPreparedModel& model, SubgraphQoSInfo* qos);
  // Runs the model and tells the profiler how long each operation took.
  bool RunWithOperationTimes(const NeonPreparedModel& model, const dla::CompiledResult& result,
                             SubgraphQoSInfo* qos);

  const quiren::neon::NeonDriverLibrary& library_;
  quiren::neon::NeonDriver* driver_;
  std::unordered_map<const dla::CompiledResult*, NeonPreparedModel> models_;
};

}  // namespace quiren::platforms::neon
