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

// Refers to an object, such as a tensor, of a compiled result, and to the buffer that holds it.
struct DeviceBufferRef {
  static constexpr uint64_t kDynamicSize = 0xFFFFFFFF;

  MemoryManager* memoryManager;
  dla::CompiledResult* compiledResult;
  uint64_t handle;  // of the buffer in `memoryManager`
  uint64_t objId;
  uint64_t size;  // of the buffer in bytes, or kDynamicSize if the object has a dynamic shape
};

DeviceBufferRef MakeBufferRef(MemoryManager& manager, dla::CompiledResult& result, uint64_t objId);

// Runs compiled results, the compiled parts of a network, on one kind of target, such as an
// accelerator or the CPU. To support another target, derive from this class and register the new
// class by RegisterDeviceFactory.
//
// A runtime has at most one device for each target kind. It calls a device's Execute for one result
// at a time. But while a device runs an If or While layer, it may be called again, on the same
// thread, for the graphs of this layer. Another thread may already prepare the inputs of the next
// result, for instance by CopyToDevice.
//
// Functions that return a bool return false when they fail, unless they say otherwise.
class Device {
 public:
  // Creates a device with a HostDeviceMemoryManager of its own.
  explicit Device(const RuntimeSettings* settings);
  Device(const RuntimeSettings* settings, std::unique_ptr<MemoryManager> memoryManager);
  // Creates a device that shares its memory manager with others. See Runtime::AddEngine.
  Device(const RuntimeSettings* settings, MemoryManager& engine);
  virtual ~Device();
  Device(const Device&) = delete;
  Device& operator=(const Device&) = delete;

  // Whether the device can be used. The runtime asks this once, right after construction. Networks
  // that need an invalid device can't be loaded.
  virtual bool IsValid() const { return true; }

  // Returns the manager that allocates the buffers of this device's results.
  virtual MemoryManager& GetMemoryManager() const { return *memoryManager_; }

  // Called once for each result when a network is loaded, after the result's constants and code
  // have been copied to their buffers. Not called for results that a GraphPass makes afterwards.
  virtual bool PreprocessCompiledResult(dla::CompiledResult& /*result*/) { return true; }

  // Called at the beginning of each run of the result's graph, before FitDynamicShape. Writes the
  // addresses of buffers that may have moved since the last run into the result's code.
  virtual void MapDeviceMemory(dla::CompiledResult& result);

  // Returns why the device can't run the result, or std::nullopt if it can.
  virtual std::optional<std::string> CheckCompatibility(const dla::CompiledResult& result) = 0;

  // Runs the result. `qos` tells the device how fast to run, and the device can write into `qos`
  // how long the run took. `qos` can be nullptr.
  virtual bool Execute(dla::CompiledResult& result, const ExecutionOptions& options,
                       SubgraphQoSInfo* qos) = 0;

  // Copy `length` bytes to or from the beginning of a buffer of the device, or the whole buffer if
  // it is smaller. These functions needn't convert the data: where the device needs another layout
  // than the caller, the compiler has inserted layers that convert it.
  virtual bool CopyToDevice(const DeviceBufferRef& buffer, const void* source, uint64_t length);
  virtual bool CopyFromDevice(void* destination, uint64_t length, const DeviceBufferRef& buffer);
  // Do the same as CopyToDevice and CopyFromDevice, and time the copy with TimeCopy.
  bool PreprocessInput(const DeviceBufferRef& buffer, const void* source, uint64_t length) {
    const auto timer = TimeCopy(/*isInput=*/true);
    return CopyToDevice(buffer, source, length);
  }
  bool PostprocessOutput(void* destination, uint64_t length, const DeviceBufferRef& buffer) {
    const auto timer = TimeCopy(/*isInput=*/false);
    return CopyFromDevice(destination, length, buffer);
  }

  // Fetches the tensors and other objects that earlier compiled results have written for `result`;
  // see Transit.h. In spite of the function's name, these aren't constants.
  //
  // The runtime calls this function before Execute, with `afterInputs` as true, to move the data of
  // these objects. The caller's inputs are on the device by then. If `result` has dynamic shapes,
  // the runtime also calls the function before FitDynamicShape, with `afterInputs` as false, to
  // pass on only the shapes.
  virtual bool FillConstantData(dla::CompiledResult& result, const TransitRecord& transit,
                                bool afterInputs);

  // Called when all compiled results of a network are loaded. Returns false if the network can't
  // run after all.
  virtual bool FinishLoading() { return true; }

  virtual util::StaticString GetTypeName() const = 0;

  // Adapts a result with dynamic shapes to the dimensions that its inputs have in this inference.
  // For buffers that have to grow, this also updates `targetSize` in the result's buffer records.
  virtual bool FitDynamicShape(dla::CompiledResult& /*result*/) { return false; }

  // Whether Execute can return before the work is done. It should do so when its options contain a
  // fence record. The runtime then passes the bindings of the network's outputs to ExecuteFenced,
  // and FenceRecord::wait copies the outputs to the caller's memory.
  virtual bool SupportsFencedExecution() const { return false; }
  // Called after Execute has started a run with a fence. Tells the device where to copy the outputs
  // of this run. In spite of its name, this function doesn't start a run.
  virtual void ExecuteFenced(std::vector<IOBinding> outputs);

  // Returns the target kinds of the result's sub-commands, or std::nullopt if it has none. A device
  // that runs several results as one has a sub-command for each of them.
  virtual std::optional<std::vector<uint8_t>> GetSubCommandKinds(
      const dla::CompiledResult& /*result*/) const {
    return std::nullopt;
  }

  // Set and return the dimensions of an object in the current inference.
  virtual bool SetObjectRuntimeDims(dla::CompiledResult& result, uint64_t objId,
                                    const qir::Dimensions& dims);
  virtual const qir::Dimensions& GetObjectRuntimeDims(const dla::CompiledResult& result,
                                                      uint64_t objId) const;

  // Reads the data that the device's backend has stored with a result. By default, leaves out
  // sections that can't be read. An override can return nullptr instead, and then the network can't
  // be loaded.
  virtual std::unique_ptr<platforms::LoadedSections> DeserializeTargetData(
      std::span<const SectionRecord> sections);

  // Logs what the accelerator's performance counters measured in the last run of the result. `name`
  // is the name of that run in the report. By default, logs only that there is no such report.
  virtual void GeneratePerformanceReport(dla::CompiledResult& result, std::string_view name);

 protected:
  // Starts a timer of the profiler for a copy to the device (`isInput`) or from it. By default,
  // copies aren't timed.
  virtual util::ScopedTimer TimeCopy(bool /*isInput*/) const { return {}; }
  const RuntimeSettings& GetSettings() const { return *settings_; }
  // Returns the buffer that holds the code object number `i` of the result, or an empty span if the
  // buffer has no memory yet.
  std::span<uint8_t> GetCode(const dla::CompiledResult& result, size_t i = 0) const;
  // With BufferType::kInput, makes what the host wrote into the result's inputs visible to the
  // accelerator. With kOutput, makes what the accelerator wrote into its outputs visible to the
  // host.
  bool SyncBuffers(const dla::CompiledResult& result, dla::BufferType type) const;

 private:
  const RuntimeSettings* settings_;
  std::unique_ptr<MemoryManager> ownedMemoryManager_;
  MemoryManager* memoryManager_;
};

}  // namespace quiren
