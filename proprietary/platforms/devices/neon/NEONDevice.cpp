#include "proprietary/platforms/devices/neon/NEONDevice.h"

#include <chrono>
#include <cstring>
#include <map>

#include "common/Log.h"
#include "common/Profiler.h"
#include "proprietary/backends/neon/CommandReader.h"
#include "proprietary/platforms/devices/neon/OperationTimes.h"
#include "qir/serialization/CompiledResult.h"
#include "qir/serialization/LoadedSections.h"
#include "runtime/QoSInfo.h"

namespace quiren::platforms::neon {
namespace {

using namespace quiren::neon;

util::ScopedTimer StartTimer(std::string_view function, std::string_view label) {
  return util::Profiler::StartTimer(
      {function, label, "NEON Device Status (LEVEL 2)", /*per_inference=*/true});
}

// Returns the tensor's size in bytes, or std::nullopt if its type is unknown, or if the size has
// more than 64 bits.
std::optional<uint64_t> GetByteSize(const NeonTensor& tensor) {
  // The size of one element in bytes, by NeonDataType.
  constexpr uint8_t kElementSizes[] = {4, 4, 4, 4, 4, 1, 1, 2, 2, 1, 2, 1, 2, 1, 1};
  const auto type = static_cast<uint32_t>(tensor.dataType);
  if (type >= std::size(kElementSizes)) return std::nullopt;
  uint64_t size = kElementSizes[type];
  for (uint32_t i = 0; i < tensor.rank; ++i) {
    if (__builtin_mul_overflow(size, tensor.dims[i], &size)) return std::nullopt;
  }
  return size;
}

// Tells whether an address lies in one of the result's buffers.
class MappedMemory {
 public:
  MappedMemory(const dla::MemoryMap& map, MemoryManager& manager) {
    for (const dla::BufferRecord& buffer : map.mBufferMap) {
      if (buffer.handle == dla::kNoHandle) continue;
      uint64_t& size = sizes_[reinterpret_cast<uintptr_t>(manager.GetHostPtr(buffer.handle))];
      size = std::max(size, buffer.targetSize);
    }
  }

  bool Contains(uint64_t address, uint64_t size) const {
    auto buffer = sizes_.upper_bound(address);
    if (buffer == sizes_.begin()) return false;
    --buffer;
    const uint64_t offset = address - buffer->first;
    return offset <= buffer->second && size <= buffer->second - offset;
  }

 private:
  std::map<uint64_t, uint64_t> sizes_;  // of the buffers, by address
};

}  // namespace

NEONDevice::NEONDevice(const RuntimeSettings* settings, const NeonDriverLibrary& library)
    : Device(settings, std::make_unique<NEONMemoryManager>(settings)),
      library_(library),
      driver_(library.DriverCreate()) {}

// Returns the bit width that a version number of the NEON driver library contains. Even 64-bit
// libraries have the number 32 there.
static uint64_t GetBitWidth(uint64_t version) { return version >> 32 & 0xFF; }

// Returns a text for the log that says which version of the NEON driver library a result needs.
static std::string DescribeMismatch(uint64_t dlaVersion, uint64_t libraryVersion) {
  std::string message;
  const uint64_t width = GetBitWidth(dlaVersion), libraryWidth = GetBitWidth(libraryVersion);
  if (width != libraryWidth) {
    message = fmt::format(
        "Current NEON dla is {} bit version, Neon library is {} bit version, please use {} bit "
        "NEON library. ",
        width, libraryWidth, width);
  }
  return message + fmt::format(
                       "Current NEON dla version: {} is not compatible with Neon library version: "
                       "{}, please use NEON library version: {} to compatible with the current "
                       "dla.",
                       dlaVersion, libraryVersion, dlaVersion);
}

// Returns std::nullopt if the version of the NEON driver library suits the result, or the reason
// why the result can't run. The commands of a result begin with the version of the library that
// they were compiled for.
std::optional<std::string> NEONDevice::CheckCompatibility(const dla::CompiledResult& result) {
  // A network that was compiled just now can lack its commands in `mStaticData`. It needs no check,
  // since it was compiled for this library.
  const auto commands = result.mStaticData.find(result.GetCodeObjectId(0));
  if (commands == result.mStaticData.end()) return std::nullopt;

  uint64_t dlaVersion = 0;
  if (commands->second.size() < sizeof(dlaVersion)) {
    return "current NEON dla file size invalid, may be damaged";
  }
  std::memcpy(&dlaVersion, commands->second.data(), sizeof(dlaVersion));
  uint64_t libraryVersion = 0;
  if (library_.ValidateCompatibility(driver_, dlaVersion, &libraryVersion)) return std::nullopt;
  return DescribeMismatch(dlaVersion, libraryVersion);
}

// Makes the NEON driver library prepare a model that runs the commands in `code`. Returns
// std::nullopt and logs an error if that fails.
std::optional<NEONDevice::NeonPreparedModel> NEONDevice::PrepareModel(
    std::span<uint8_t> code, const dla::CompiledResult& result) {
  const auto timer = util::Profiler::StartTimer(
      {"NEON_PreprocessCompiledResult", "Prepare ArmnnModel", "Runtime Status (LEVEL 1)"});
  auto commands = DecodeCommands(code);
  if (!commands || !CheckOperands(*commands, result)) {
    LogError("NEON decode command buffer fail");
    return std::nullopt;
  }
  uint32_t id = 0;
  if (!library_.PrepareModel(driver_, commands->operations.size(), commands->operations.data(),
                             commands->tensors.size(), commands->tensors.data(),
                             commands->relaxFp32, &id)) {
    LogError("NEON prepare model fail");
    return std::nullopt;
  }
  return NeonPreparedModel{id, std::move(commands->inputs), std::move(commands->outputs)};
}

// Makes the NEON driver library prepare a model from the result's commands. Execute runs this model
// in each inference. Returns false if the model can't be prepared.
bool NEONDevice::PreprocessCompiledResult(dla::CompiledResult& result) {
  if (!driver_) {
    LogError("NEONDevice PreprocessCompiledResult fail because library cannot be loaded");
    return false;
  }
  // Write the addresses of constants into the commands. BindTensors later tells the library where
  // inputs and outputs are.
  MemoryManager& manager = GetMemoryManager();
  const std::span<uint8_t> code = GetCode(result);
  result.mMemoryMap.MapBuffers(
      result.mCodeInfoTable[0].mBindings, code.data(),
      [&manager](uint64_t handle) { return manager.GetDevBufferRef(handle); });

  std::optional<NeonPreparedModel> model = PrepareModel(code, result);
  if (!model) return false;
  models_[&result] = std::move(*model);
  return true;
}

// Returns whether all tensors that the commands read or write, except temporary ones, lie in
// buffers of the result. The commands can come from a damaged file, and could then refer to other
// memory.
bool NEONDevice::CheckOperands(const DecodedCommands& commands,
                               const dla::CompiledResult& result) const {
  const MappedMemory memory(result.mMemoryMap, GetMemoryManager());
  for (const NeonTensorDesc& tensor : commands.tensors) {
    // The driver library allocates temporary tensors itself.
    if (tensor.lifetime == NeonLifetime::TEMP) continue;
    const std::optional<uint64_t> size = GetByteSize(tensor);
    if (!size) return false;

    bool isInBuffer;
    if (tensor.lifetime == NeonLifetime::CONSTANT) {
      const uint64_t address = tensor.memoryId;  // for constants, this is their address
      isInBuffer = memory.Contains(address, *size);
    } else {
      // Before each run, BindTensors tells the driver library where the memory object with the
      // tensor's id lies. Check that this object exists and has enough room.
      const bool isWritten = tensor.lifetime != NeonLifetime::INPUT;
      isInBuffer = result.mMemoryMap.FindOperand(tensor.id, *size, isWritten) != nullptr;
    }
    if (!isInBuffer) return false;
  }
  return true;
}

// Runs a compiled result on the CPU, by the NEON driver library.
bool NEONDevice::Execute(dla::CompiledResult& result, const ExecutionOptions&,
                         SubgraphQoSInfo* qos) {
  const auto timer = StartTimer("NeonExecute", "Execute On Device");
  if (!driver_) {
    LogError("NEON device cannot execute because library cannot be loaded");
    return false;
  }
  const auto found = models_.find(&result);
  if (found == models_.end()) {
    LogError("CompiledResult is not prepared");
    return false;
  }
  const NeonPreparedModel& model = found->second;
  if (!BindTensors(model, model.inputs, result, "input")) return false;
  if (!BindTensors(model, model.outputs, result, "output")) return false;

  const bool isTimed =
      IsPerOpProfileEnabled() && result.mTargetData && result.mTargetData->mOpOrigins;
  return isTimed ? RunWithOperationTimes(model, result, qos) : Run(model, qos);
}

// Tells the driver library where the inputs or outputs of a model are in this inference. `tensors`
// has their ids, and `name` is "input" or "output", for the log.
bool NEONDevice::BindTensors(const NeonPreparedModel& model, const std::vector<uint64_t>& tensors,
                             const dla::CompiledResult& result, std::string_view name) {
  MemoryManager& manager = GetMemoryManager();
  for (uint64_t id : tensors) {
    const dla::MemoryObject& object = result.mMemoryMap.GetObject(id);
    const uint64_t handle = result.mMemoryMap.mBufferMap[object.bufferIdx].handle;
    if (handle == dla::kNoHandle ||
        !library_.SetModelIOBuffer(driver_, model.id, id,
                                   manager.GetHostPtr(handle) + object.offsetInBuffer,
                                   /*flags=*/0)) {
      LogError("Bind {} {} buffer fail", name, id);
      return false;
    }
  }
  return true;
}

// Runs a model that the driver library has prepared, and writes into `qos`, if it isn't nullptr,
// how many microseconds that took.
bool NEONDevice::Run(const NeonPreparedModel& model, SubgraphQoSInfo* qos) {
  using Clock = std::chrono::steady_clock;
  const auto start = Clock::now();
  if (!library_.ExecuteUidPrepareModel(driver_, model.id)) {
    LogError("NEON execute model fail");
    return false;
  }
  if (qos && !qos->subCommands.empty()) {
    const auto elapsed =
        std::chrono::duration_cast<std::chrono::microseconds>(Clock::now() - start);
    qos->subCommands[0].executionTime = elapsed.count();
  }
  return true;
}

// Tells the profiler how long each operation took. `id` tells compiled results apart.
static void ReportTimes(const std::vector<OperationTime>& operations, uintptr_t id) {
  const int32_t subgraph = util::Profiler::graph_index;
  uint32_t index = 0;
  for (const OperationTime& entry : operations) {
    const std::string function = fmt::format("CompiledResult-{} exe#{}", id, index++);
    const std::string label =
        entry.id == qir::LayerOrigin::kUnknown
            ? fmt::format("NEON - subgraph#{} location#N/A: Data Conversion/Relayout Opt", subgraph)
            : fmt::format("NEON - subgraph#{} location#{}: {}", subgraph, entry.id, entry.name);
    util::Profiler::RecordElapsed(
        entry.milliseconds,
        {function, label, "NEON Device Execution Time (LEVEL 3)", /*per_inference=*/true});
  }
}

// Runs a model, and tells the profiler how long each operation took.
bool NEONDevice::RunWithOperationTimes(const NeonPreparedModel& model,
                                       const dla::CompiledResult& result, SubgraphQoSInfo* qos) {
  const OpOriginMap& origins = *result.mTargetData->mOpOrigins;
  std::vector<double> milliseconds(origins.commands.size());  // by command
  library_.SetProfiler(driver_, model.id, milliseconds.data(), milliseconds.size());
  const bool hasSucceeded = Run(model, qos);
  // The library must not write to `milliseconds` in the next run, when the vector is gone.
  library_.SetProfiler(driver_, model.id, nullptr, 0);
  if (!hasSucceeded) return false;
  ReportTimes(CollectOperationTimes(origins, milliseconds), reinterpret_cast<uintptr_t>(&result));
  return true;
}

util::ScopedTimer NEONDevice::TimeCopy(bool isInput) const {
  return isInput ? StartTimer("PreprocessInput", "Input Preprocess")
                 : StartTimer("PostprocessInput", "Output Postprocess");
}

}  // namespace quiren::platforms::neon
