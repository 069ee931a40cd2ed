#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "common/Profiler.h"
#include "common/TypeName.h"
#include "runtime/ExecutionOptions.h"
#include "runtime/MemoryManager.h"
#include "runtime/RuntimeSettings.h"

namespace quiren::dla {
struct CompiledResult;
}
namespace quiren::platforms {
struct LoadedSections;
}
namespace quiren::qir {
class Dimensions;
}

namespace quiren {

struct IOBinding;
struct SectionRecord;
struct SubgraphQoSInfo;
class TransitRecord;

// An object of a compiled result, in its buffer on the device.
struct DeviceBufferRef {
  static constexpr uint64_t kDynamicSize = 0xFFFFFFFF;

  MemoryManager* memoryManager;
  dla::CompiledResult* compiledResult;
  uint64_t handle;
  uint64_t objId;
  uint64_t size;  // of the buffer; kDynamicSize for an object whose shape the graph leaves open
};

DeviceBufferRef MakeBufferRef(MemoryManager& manager, dla::CompiledResult& result, uint64_t objId);

// Runs the compiled results of one target kind. The runtime reaches an accelerator only through
// these operations; a bool says whether one succeeded. A runtime has one device a kind, and hands
// it one result at a time, but prepares the inputs of the next result on another thread meanwhile.
class Device {
 public:
  // With a HostDeviceMemoryManager of its own.
  explicit Device(const RuntimeSettings* settings);
  Device(const RuntimeSettings* settings, std::unique_ptr<MemoryManager> memoryManager);
  // On an engine that the runtime keeps for several devices.
  Device(const RuntimeSettings* settings, MemoryManager& engine);
  virtual ~Device();
  Device(const Device&) = delete;
  Device& operator=(const Device&) = delete;

  // Asked right after construction. A network for a device that isn't can't be compiled or loaded.
  virtual bool IsValid() const { return true; }

  // Where the buffers of its compiled results come from.
  virtual MemoryManager& GetMemoryManager() const { return *memoryManager_; }

  // Once for each result, when all its buffers and constants are in place.
  virtual bool PreprocessCompiledResult(dla::CompiledResult& /*result*/) { return true; }

  // Writes the addresses of buffers that moved into the result's code. Before every inference.
  virtual void MapDeviceMemory(dla::CompiledResult& result);

  // What keeps the device from running the result, if anything does.
  virtual std::optional<std::string> CheckCompatibility(const dla::CompiledResult& result) = 0;

  virtual bool Execute(dla::CompiledResult& result, const ExecutionOptions& options,
                       SubgraphQoSInfo* qos) = 0;

  // Plain copies, never past the buffer: the compiler has put conversions into the network.
  virtual bool CopyToDevice(const DeviceBufferRef& buffer, const void* source, uint64_t length);
  virtual bool CopyFromDevice(void* destination, uint64_t length, const DeviceBufferRef& buffer);
  // The same, timed.
  bool PreprocessInput(const DeviceBufferRef& buffer, const void* source, uint64_t length) {
    const auto timer = TimeCopy(/*isInput=*/true);
    return CopyToDevice(buffer, source, length);
  }
  bool PostprocessOutput(void* destination, uint64_t length, const DeviceBufferRef& buffer) {
    const auto timer = TimeCopy(/*isInput=*/false);
    return CopyFromDevice(destination, length, buffer);
  }

  // Brings in what earlier results left for this one: their shapes before FitDynamicShape, or
  // (`after`) their data once the caller's inputs are prepared.
  virtual bool FillConstantData(dla::CompiledResult& result, const TransitRecord& transit,
                                bool after);

  // The whole network is in place. False when it can't run after all.
  virtual bool FinishLoading() { return true; }

  virtual util::StaticString GetTypeName() const = 0;

  // Adapts the result to the dimensions that its inputs now have. Buffer records tell the size of
  // buffers that had to grow.
  virtual bool FitDynamicShape(dla::CompiledResult& /*result*/) { return false; }

  // A device that supports it answers Execute before the work is done, when the options have a
  // fence record. It is then given the outputs that it has to fetch at the end.
  virtual bool SupportsFencedExecution() const { return false; }
  virtual void ExecuteFenced(std::vector<IOBinding> outputs);

  // The target kinds of the result's sub-commands, where it has any.
  virtual std::optional<std::vector<uint8_t>> GetSubCommandKinds(
      const dla::CompiledResult& /*result*/) const {
    return std::nullopt;
  }

  // The dimensions of an object in the current inference.
  virtual bool SetObjectRuntimeDims(dla::CompiledResult& result, uint64_t objId,
                                    const qir::Dimensions& dims);
  virtual const qir::Dimensions& GetObjectRuntimeDims(const dla::CompiledResult& result,
                                                      uint64_t objId) const;

  // Null when the sections can't be read.
  virtual std::unique_ptr<platforms::LoadedSections> DeserializeTargetData(
      std::span<const SectionRecord> sections);

  // What an accelerator's counters say about the last run of the result, under a name for that run.
  virtual void GeneratePerformanceReport(dla::CompiledResult& result, std::string_view name);

 protected:
  // For the profiler's report on the device, where it has one.
  virtual util::ScopedTimer TimeCopy(bool /*isInput*/) const { return {}; }
  const RuntimeSettings& GetSettings() const { return *settings_; }
  // A code object of the result, in its buffer; empty before that has memory.
  std::span<uint8_t> GetCode(const dla::CompiledResult& result, size_t i = 0) const;
  // Shows the accelerator what the host wrote into the result's inputs, or the host what is in its
  // outputs now. False when that fails.
  bool SyncBuffers(const dla::CompiledResult& result, dla::BufferType type) const;

 private:
  const RuntimeSettings* settings_;
  std::unique_ptr<MemoryManager> ownedMemoryManager_;
  MemoryManager* memoryManager_;
};

}  // namespace quiren
