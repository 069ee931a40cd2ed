#include "proprietary/backends/kipu/KIPUTarget.h"

#include <llvm/ADT/STLExtras.h>

#include <charconv>
#include <filesystem>

#include "common/Log.h"
#include "common/Split.h"
#include "common/TuningKeys.h"
#include "proprietary/backends/DirectCouple.h"
#include "proprietary/backends/kipu/QirConverter.h"
#include "proprietary/backends/kipu/passes/Passes.h"
#include "qir/serialization/BlockStreamWriter.h"
#include "qir/serialization/OpOriginMap.h"
#include "quiren/proprietary/kipu/Section.h"
#include "runtime/Device.h"

namespace quiren::kipu {
namespace {

void LogFailure(std::string_view reason) { LogError("[OpenCL Initialize] {}", reason); }

// Returns the platforms that the runtime offers, or an empty list on failure.
std::vector<ClPlatform*> GetPlatforms() {
  uint32_t count = 0;
  const Status status = clGetPlatformIDs(/*capacity=*/0, /*platforms=*/nullptr, &count);
  if (status != kSuccess || count == 0) return {};
  std::vector<ClPlatform*> platforms(count);
  if (clGetPlatformIDs(count, platforms.data(), /*count=*/nullptr) != kSuccess) return {};
  return platforms;
}

// Returns the platform that has the KIPU, or nullptr and logs the reason if none is found. Its name
// contains "VYK".
ClPlatform* FindPlatform() {
  const std::vector<ClPlatform*> platforms = GetPlatforms();
  if (platforms.empty()) {
    LogFailure("No platforms found. Check OpenCL installation!");
    return nullptr;
  }
  for (ClPlatform* platform : platforms) {
    const std::string name = GetText(clGetPlatformInfo, platform, kPlatformName).value_or("");
    if (name.find("VYK") != name.npos) return platform;
  }
  LogFailure("No VYK platforms found. Check OpenCL installation!");
  return nullptr;
}

// Gets all devices of a platform. Returns the runtime's error code on failure.
Status GetDevices(ClPlatform* platform, std::vector<ClDevice*>& devices) {
  uint32_t count = 0;
  const Status status =
      clGetDeviceIDs(platform, kAllDevices, /*capacity=*/0, /*devices=*/nullptr, &count);
  if (status != kSuccess || count == 0) return status;
  devices.resize(count);
  return clGetDeviceIDs(platform, kAllDevices, count, devices.data(), /*count=*/nullptr);
}

// Returns the KIPU, or nullptr and logs the reason if it can't be found. Its name contains "KIPU2"
// or "AXU".
ClDevice* FindKipu(ClPlatform* platform) {
  std::vector<ClDevice*> devices;
  const Status status = GetDevices(platform, devices);
  if (status == kDeviceNotFound) {
    LogFailure("No devices found. Check OpenCL installation!");
    return nullptr;
  }
  if (status != kSuccess) {
    LogFailure(fmt::format("cl::Platform.getDevices fail! error={}", status));
    return nullptr;
  }
  for (ClDevice* device : devices) {
    const std::string name = GetText(clGetDeviceInfo, device, kDeviceName).value_or("");
    if (name.find("KIPU2") != name.npos || name.find("AXU") != name.npos) return device;
  }
  LogFailure("No KIPU2 device found. Check OpenCL installation!");
  return nullptr;
}

// Returns `device`, a KIPU, together with the sizes and alignments of its memory on the chip.
// Returns std::nullopt and logs an error if the runtime doesn't know one of these numbers, or if an
// alignment is 0.
std::optional<DeviceLimits> GetLimits(ClDevice* device) {
  const auto getInfo = [&](DeviceInfo item) {
    return GetValue<uint32_t>(clGetDeviceInfo, device, item);
  };
  constexpr uint32_t kBitsPerByte = 8, kSmallL1Size = 256 << 10;
  const std::optional<uint32_t> l1Size = getInfo(kDeviceL1Size), l2Size = getInfo(kDeviceL2Size);
  const uint32_t l1Alignment = getInfo(kDeviceL1Alignment).value_or(0);
  const uint32_t l2Alignment = getInfo(kDeviceBaseAddressAlignment).value_or(0) / kBitsPerByte;
  if (!l1Size || !l2Size || l1Alignment == 0 || l2Alignment == 0) {
    LogFailure("The KIPU2 device doesn't tell what memory it has");
    return std::nullopt;
  }
  return DeviceLimits{.device = HoldDevice(device),
                      .l1Alignment = l1Alignment,
                      .l2Alignment = l2Alignment,
                      .l1Size = tuning::kKIPUL1Mem256KB.Get() ? kSmallL1Size : *l1Size,
                      .l2Size = *l2Size};
}

// Returns the index of the layer to which a kernel belongs. It is a part of the kernel's name,
// which has the form <operation>_L<index>_T<tile>. The operation can contain "_L", too, so the
// index is the first number that follows an "_L". Returns std::nullopt if the name has another
// form.
std::optional<uint32_t> ParseLayerIndex(std::string_view kernelName) {
  constexpr std::string_view kMark = "_L";
  const char* const end = kernelName.data() + kernelName.size();
  size_t mark = kernelName.find(kMark);
  while (mark != kernelName.npos) {
    const size_t behindMark = mark + kMark.size();
    uint32_t index;
    const auto [rest, error] = std::from_chars(kernelName.data() + behindMark, end, index);
    if (error == std::errc()) {
      const bool hasTile = rest != end && *rest == '_';
      return hasTile ? std::optional(index) : std::nullopt;
    }
    mark = kernelName.find(kMark, behindMark);
  }
  return std::nullopt;
}

// Returns the number at the beginning of a text, or std::nullopt if there is none.
std::optional<uint32_t> ParseNumber(std::string_view text) {
  uint32_t number = 0;
  const auto [rest, error] = std::from_chars(text.data(), text.data() + text.size(), number);
  return error == std::errc() ? std::optional(number) : std::nullopt;
}

// A kernel, that is, a program that the KIPU runs for a tile of a layer.
struct Kernel {
  uint32_t id;
  const qir::Layer* layer;
};
// Reads an item of the runtime's list of kernels. See kBatchKernels for its form. Returns
// std::nullopt if it has another form, or if the layer doesn't exist.
std::optional<Kernel> ParseKernel(const std::string& item, const NetworkInfo& network) {
  constexpr size_t kName = 1, kId = 3;  // positions of fields
  const std::vector<std::string> fields = util::Split(item, ":");
  if (fields.size() <= kId) return std::nullopt;
  const std::optional<uint32_t> id = ParseNumber(fields[kId]);
  const std::optional<uint32_t> layerIndex = ParseLayerIndex(fields[kName]);
  if (!id || !layerIndex) return std::nullopt;
  const qir::Layer* layer = network.GetLayer(*layerIndex);
  if (!layer) return std::nullopt;
  return Kernel{*id, layer};
}

// Returns which layer each kernel belongs to, so that measured times can be reported by layer. The
// kernels are those that were recorded in `config.batch`. Returns std::nullopt and logs an error if
// the runtime's list of kernels can't be read.
std::optional<platforms::OpOriginMap> GetOrigins(const KIPURuntimeConfig& config,
                                                 const NetworkInfo& network) {
  platforms::OpOriginMap origins;
  const std::string kernels =
      GetText(clGetBatchInfoVYK, config.batch.get(), kBatchKernels).value_or("");
  for (const std::string& item : util::Split(kernels, ";")) {
    const std::optional<Kernel> kernel = ParseKernel(item, network);
    if (!kernel) {
      LogError(
          "[KIPU PROFILER] KIPUTarget::AddDebugInfoSection - Fail to get Layer ID to Kernel ID "
          "map.");
      return std::nullopt;
    }
    origins.AddLayer(kernel->id, *kernel->layer);
  }
  return origins;
}

// Returns whether the settings allow the compiler to record a graph's commands a second time, once
// it knows how much L1 the runtime needs. For example, they don't if a developer's file determines
// the tiles.
bool AllowsSecondRecording() {
  std::error_code error;
  const bool hasTileFile = tuning::kKIPUNDFByConfig.Get() &&
                           std::filesystem::exists(tuning::kKIPUTileJobsPath.Get(), error);
  return tuning::kKIPUCycleMemOptimization.Get() && tuning::kKIPUAutoTiling.Get() && !hasTileFile;
}

// A finished pattern, in a code buffer that becomes a part of the compiled network.
struct Code {
  uint64_t handle = dla::kNoHandle;
  uint32_t size = 0;  // in bytes
};
// Copies the pattern of a finished batch, that is, the KIPU's commands, from the runtime to a new
// code buffer. Returns std::nullopt and logs the reason on failure.
std::optional<Code> FetchPattern(ClBatch* batch, platforms::kipu_dev::KIPUMemoryMgr& manager) {
  // Ask for the size of the pattern first, and then for the pattern itself.
  size_t size = 0;
  Status status = clGetBatchInfoVYK(batch, kBatchPattern, 0, nullptr, &size);
  if (status != kSuccess || size == 0) {
    LogError("[KIPU BE] PTN - Fail to get pattern. result:{}", status);
    return std::nullopt;
  }

  // Copy the pattern to a new code buffer.
  const uint64_t handle =
      manager.Allocate(size, dla::BufferType::kCode, dla::MemoryAffinity::kDram, nullptr);
  if (handle == dla::kNoHandle) {
    LogError("[KIPU BE] PTN - Fail to allocate code buffer.");
    return std::nullopt;
  }
  status = clGetBatchInfoVYK(batch, kBatchPattern, size, manager.GetHostPtr(handle), nullptr);
  if (status == kSuccess) return Code{handle, static_cast<uint32_t>(size)};
  LogError("[KIPU BE] PTN - Fail to get pattern. result:{}", status);
  manager.Release(handle);
  return std::nullopt;
}

// Makes the compiled result of a graph. `code` is the buffer with its pattern, the KIPU's compiled
// commands, and `map` tells where its memory objects lie.
std::unique_ptr<dla::CompiledResult> MakeCompiledResult(compiler::TargetId::Kind target,
                                                        const qir::Graph& graph, const Code& code,
                                                        dla::MemoryMap map) {
  // The memory map identifies each object by the id of a tensor. Create a tensor for the pattern,
  // to get an id for it.
  const uint64_t codeId =
      graph.GetContext().CreateTensor({qir::DataType::UInt8, {code.size}})->GetId();
  map.AddCodeObject(codeId, code.size, code.handle);
  return std::make_unique<dla::CompiledResult>(target, dla::BindingList(), std::move(map),
                                               dla::BuildIOOpndToTensorMap(graph), codeId);
}

// Returns the name of each buffer that holds an input or output of the network. The keys are the
// ids of the buffers. The pattern, the KIPU's compiled commands, refers to the buffers by these
// names.
std::map<uint32_t, std::string> GetBufferNames(const dla::MemoryMap& map,
                                               platforms::kipu_dev::KIPUMemoryMgr& manager) {
  std::map<uint32_t, std::string> names;
  for (const dla::BufferRecord& buffer : map.mBufferMap) {
    if (const auto name = manager.FindBufferName(buffer.handle)) {
      names.emplace(buffer.id, *name);
    } else {
      LogWarning("[KIPU BE] Fail to collect IO name, invalid handle:{}", buffer.handle);
    }
  }
  return names;
}

// Removes the handles of the buffers from the map. These buffers only exist during the compilation,
// and the network gets new ones when it is loaded.
void RemoveBufferHandles(dla::MemoryMap& map) {
  for (dla::BufferRecord& buffer : map.mBufferMap) {
    buffer.handle = dla::kNoHandle;
    buffer.mapped = false;
  }
}

}  // namespace

// The result of compiling a graph: the batch with the recorded commands, and the passes, which keep
// what they have found out about the graph.
struct KIPUTarget::Recording {
  const NetworkInfo& GetNetwork() const {
    return qir::FindCompletedPass<ParseQirNetworkPass>(passes)->network;
  }
  // Returns the map of the buffers for the graph's inputs and outputs.
  dla::MemoryMap& GetMemoryMap() {
    return qir::FindCompletedPass<RunMemoryPlanPass>(passes)->memoryMap;
  }

  KIPURuntimeConfig config;
  qir::PassList passes;  // they refer to `config`, so they must be destroyed first
};

std::unique_ptr<KIPUTarget> KIPUTarget::Create(compiler::TargetId::Kind kind,
                                               const CompilerOptions& options) {
  std::unique_ptr<KIPUTarget> target(new KIPUTarget(kind, options));
  // If a library can't be loaded, the KIPU just supports fewer layers.
  target->operations_.Load("libkipuop_vyk_nn.vyk.so");
  target->operations_.Load("libkipuop_vyk_cv.vyk.so");
  return target->FindDevice() ? std::move(target) : nullptr;
}

// Finds the KIPU, fills `limits_`, and sets the sizes of the runtime's own buffers. Returns false
// and logs the reason on failure.
bool KIPUTarget::FindDevice() {
  ClPlatform* platform = FindPlatform();
  ClDevice* device = platform ? FindKipu(platform) : nullptr;
  if (!device) return false;
  std::optional<DeviceLimits> limits = GetLimits(device);
  if (!limits) return false;
  limits_ = std::move(*limits);

  // Set the sizes of the runtime's own ring buffers.
  for (const auto& [kind, key] : {std::pair(kConstantPool, tuning::kKIPURtRingBufferCpool),
                                  std::pair(kArgumentTable, tuning::kKIPURtRingBufferArgtbl),
                                  std::pair(kPrivate, tuning::kKIPURtRingBufferPrivate)}) {
    clSetRingBufferSizeVYK(device, kind, static_cast<uint32_t>(key.Get()));
  }
  return true;
}

std::unique_ptr<SupportChecker> KIPUTarget::MakeSupportChecker(const qir::Graph& graph) const {
  return std::make_unique<QirConverter>(options, graph, operations_);
}

qir::PassPipeline KIPUTarget::BuildQirPipeline() const {
  qir::PassPipeline pipeline{.name = "KIPUPassBuilder", .passes = {}};
  pipeline.Add<OperationFusionPass>(operations_);
  return pipeline;
}

// Runs all passes that turn the graph into commands for the KIPU. The last pass records these in a
// batch, an object of the KIPU's runtime. Returns nullptr and logs the reason on failure.
// `reservedL1` is how many bytes of L1 the runtime needs itself, or 0 if that isn't known yet.
std::unique_ptr<KIPUTarget::Recording> KIPUTarget::Record(qir::Graph& graph, KIPUMemoryMgr& manager,
                                                          uint32_t reservedL1) const {
  // With semaphores, other accelerators work on the same network. Only the first command waits for
  // them, and only the last command tells them to go on. So the commands must run in order.
  const bool hasSemaphores = llvm::any_of(
      graph, [](const qir::Layer& layer) { return layer.Is<qir::WaitLayer, qir::WakeLayer>(); });
  // Create the objects of the runtime, among them an empty batch.
  auto config = KIPURuntimeConfig::Create(limits_, reservedL1, /*keepsOrder=*/hasSemaphores);
  if (!config) return nullptr;
  auto recording = std::make_unique<Recording>(std::move(*config));

  qir::PassPipeline pipeline{.name = "KIPUOPPassBuilder", .passes = {}};
  pipeline.Add<ParseQirNetworkPass>();
  pipeline.Add<CreateMemCtrlPass>(recording->config);
  pipeline.Add<CreateKipuOpPass>(operations_);
  pipeline.Add<NetworkDeepFusionPass>();
  pipeline.Add<BuildTileJobPass>();
  pipeline.Add(std::make_unique<RunMemoryPlanPass>(options, recording->config, manager),
               "RunMemoryPlanPass ");  // the name has always had this blank in the log
  pipeline.Add<LowerQirToCommandInfoPass>(recording->config);
  qir::PassRunResult result = qir::PassManager::Run(pipeline, graph);
  recording->passes = std::move(result.completed);
  if (result.ok) return recording;
  LogWarning("[KIPUTarget] fail to run pass.");
  return nullptr;
}

// Returns how many bytes of L1 the runtime needs itself to run the recorded batch.
// RecordWithKnownL1() then records the graph's commands a second time, with this knowledge. Returns
// 0 if there should be no second recording: the runtime uses little of L1, or the settings forbid
// it.
uint32_t KIPUTarget::GetReservedL1(const KIPURuntimeConfig& config) const {
  if (!AllowsSecondRecording()) return 0;
  const auto getBytes = [&](BatchInfo item) {
    return static_cast<uint32_t>(
        GetValue<uint64_t>(clGetBatchInfoVYK, config.batch.get(), item).value_or(0));
  };

  // Return 0 if the runtime uses at most 1/16 of L1. The caller then keeps the commands that it has
  // recorded, and doesn't record them again.
  const uint32_t usedBytes = getBytes(kBatchReservedUse);
  if (usedBytes <= config.l1Size / 16) return 0;

  // The runtime reserves two parts of L1 for itself, and tells their sizes one by one.
  const uint32_t firstPart = getBytes(kBatchReservedFirst);
  const uint32_t secondPart = getBytes(kBatchReservedSecond);
  return firstPart + secondPart;
}

// Records the commands for the graph. Only then is it known how much the KIPU's runtime needs of
// L1, the memory in which the KIPU computes. If it needs much, and the settings allow it, records
// the commands again with this knowledge. Returns nullptr and logs the reason on failure.
std::unique_ptr<KIPUTarget::Recording> KIPUTarget::RecordWithKnownL1(qir::Graph& graph,
                                                                     KIPUMemoryMgr& manager) const {
  std::unique_ptr<Recording> first = Record(graph, manager, /*reservedL1=*/0);
  if (!first) return nullptr;
  const uint32_t reservedL1 = GetReservedL1(first->config);
  if (reservedL1 == 0) return first;
  std::unique_ptr<Recording> second = Record(graph, manager, reservedL1);
  if (second) return second;
  return first;  // it's no error if only the second recording fails
}

// Compiles a graph for the KIPU. Returns nullptr and logs the reason on failure.
compiler::Task KIPUTarget::Compile(qir::Graph& graph, Device& device) {
  // Layers that exchange tiles with the camera's image processor (direct couple) form a pack, which
  // has a number. The device needs that number, too.
  const uint32_t packId = GetPackId(graph).value_or(0);
  if (!RunQirPipeline(graph).ok) return nullptr;
  auto result = CompileToPattern(graph, static_cast<KIPUMemoryMgr&>(device.GetMemoryManager()));
  if (result) WriteDirectCoupleSection(*result, options, packId);
  return result;
}

// Turns a graph into a compiled result with a pattern, which has all commands for the KIPU. Returns
// nullptr and logs the reason on failure.
std::unique_ptr<dla::CompiledResult> KIPUTarget::CompileToPattern(qir::Graph& graph,
                                                                  KIPUMemoryMgr& manager) const {
  // Record the commands. The runtime turns them into a pattern, which is copied to a code buffer.
  const std::unique_ptr<Recording> recording = RecordWithKnownL1(graph, manager);
  if (!recording) return nullptr;
  const std::optional<Code> code = FetchPattern(recording->config.batch.get(), manager);
  if (!code) return nullptr;

  // The pattern refers to inputs and outputs by the names of their buffers. These buffers only
  // exist during the compilation, so take their names before removing their handles from the map.
  dla::MemoryMap& map = recording->GetMemoryMap();
  const auto version = GetText(clGetDeviceInfo, limits_.device.get(), kDevicePatternVersion);
  const KIPUSection section = {.patternVersion = version.value_or(""),
                               .bufferNames = GetBufferNames(map, manager)};
  RemoveBufferHandles(map);
  auto result = MakeCompiledResult(GetKind(), graph, *code, std::move(map));
  result->mRawSections.emplace_back(KIPUSection::kTag, ToBytes(section));

  // For developers, tell which layer each kernel of the pattern belongs to.
  if (options.debugInfo) {
    const auto origins = GetOrigins(recording->config, recording->GetNetwork());
    if (origins) platforms::WriteOpOriginSection(*result, *origins);
  }
  return result;
}

}  // namespace quiren::kipu
