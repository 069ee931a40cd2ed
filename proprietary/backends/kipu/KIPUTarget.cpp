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

// Returns the runtime's platforms, or the devices of a platform. `ask` calls the runtime's function
// with the capacity of a list, the list, and a variable for the number of entries. `status` becomes
// what that function returned. The list is empty on failure.
template <class Handle, class Ask>
std::vector<Handle*> GetHandles(Status& status, Ask&& ask) {
  uint32_t count = 0;
  status = ask(0, nullptr, &count);
  std::vector<Handle*> handles(status == kSuccess ? count : 0);
  if (!handles.empty()) status = ask(count, handles.data(), nullptr);
  if (status != kSuccess) handles.clear();
  return handles;
}

bool Fail(std::string_view reason) {
  LogError("[OpenCL Initialize] {}", reason);
  return false;
}

// Returns the layer's index from a kernel's name, which is "<what>_L<index>_T<tile>".
std::optional<uint32_t> ParseLayerIndex(std::string_view kernel) {
  constexpr std::string_view kMark = "_L";
  for (size_t at = 0; (at = kernel.find(kMark, at)) != kernel.npos;) {
    at += kMark.size();
    uint32_t index;
    const char* const end = kernel.data() + kernel.size();
    const auto [rest, error] = std::from_chars(kernel.data() + at, end, index);
    if (error == std::errc()) {
      return rest != end && *rest == '_' ? std::optional(index) : std::nullopt;
    }
  }
  return std::nullopt;
}

// Finds out which layer each kernel of the batch belongs to, so that measured times can be reported
// by layer. Returns std::nullopt and logs an error if the runtime's list of kernels can't be read.
std::optional<platforms::OpOriginMap> GetOrigins(const KIPURuntimeConfig& config,
                                                 const NetworkInfo& network) {
  platforms::OpOriginMap origins;
  const std::string kernels =
      GetText(clGetBatchInfoVYK, config.batch.get(), kBatchKernels).value_or("");
  for (const std::string& item : util::Split(kernels, ";")) {
    constexpr size_t kName = 1, kId = 3;  // fields of an item; see kBatchKernels
    const std::vector<std::string> fields = util::Split(item, ":");
    const auto index = fields.size() > kId ? ParseLayerIndex(fields[kName]) : std::nullopt;
    const qir::Layer* layer = index ? network.GetLayer(*index) : nullptr;
    uint32_t id = 0;
    if (!layer ||
        std::from_chars(fields[kId].data(), fields[kId].data() + fields[kId].size(), id).ec !=
            std::errc()) {
      LogError(
          "[KIPU PROFILER] KIPUTarget::AddDebugInfoSection - Fail to get Layer ID to Kernel ID "
          "map.");
      return std::nullopt;
    }
    origins.AddLayer(id, *layer);
  }
  return origins;
}

// A finished pattern, in a code buffer that becomes a part of the compiled network.
struct Code {
  uint64_t handle = dla::kNoHandle;
  uint32_t size = 0;  // in bytes
};
// Copies the pattern of a finished batch. Returns std::nullopt and logs the reason on failure.
std::optional<Code> FetchPattern(ClBatch* batch, platforms::kipu_dev::KIPUMemoryMgr& manager) {
  size_t size = 0;
  Status status = clGetBatchInfoVYK(batch, kBatchPattern, 0, nullptr, &size);
  if (status != kSuccess || size == 0) {
    LogError("[KIPU BE] PTN - Fail to get pattern. result:{}", status);
    return std::nullopt;
  }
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

// Returns the names of the network's input and output buffers in the pattern, by the buffer's id.
// Then clears the buffers' handles in `map`: these buffers only exist during the compilation, and
// the network gets new ones when it is loaded.
std::map<uint32_t, std::string> TakeBufferNames(dla::MemoryMap& map,
                                                platforms::kipu_dev::KIPUMemoryMgr& manager) {
  std::map<uint32_t, std::string> names;
  for (dla::BufferRecord& buffer : map.mBufferMap) {
    if (const auto name = manager.FindBufferName(buffer.handle)) {
      names.emplace(buffer.id, *name);
    } else {
      LogWarning("[KIPU BE] Fail to collect IO name, invalid handle:{}", buffer.handle);
    }
    buffer.handle = dla::kNoHandle;
    buffer.mapped = false;
  }
  return names;
}

}  // namespace

// A graph that has been compiled to commands of a batch.
struct KIPUTarget::Recording {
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

bool KIPUTarget::FindDevice() {
  // Find the KIPU among the runtime's platforms and devices.
  Status status;
  const auto platforms = GetHandles<ClPlatform>(
      status, [](auto... arguments) { return clGetPlatformIDs(arguments...); });
  if (platforms.empty()) return Fail("No platforms found. Check OpenCL installation!");
  const auto platform = std::ranges::find_if(platforms, [](ClPlatform* each) {
    const std::string name = GetText(clGetPlatformInfo, each, kPlatformName).value_or("");
    return name.find("VYK") != name.npos;
  });
  if (platform == platforms.end()) {
    return Fail("No VYK platforms found. Check OpenCL installation!");
  }

  const auto devices = GetHandles<ClDevice>(status, [&](auto... arguments) {
    return clGetDeviceIDs(*platform, kAllDevices, arguments...);
  });
  if (status == kDeviceNotFound) return Fail("No devices found. Check OpenCL installation!");
  if (status != kSuccess) {
    return Fail(fmt::format("cl::Platform.getDevices fail! error={}", status));
  }
  const auto device = std::ranges::find_if(devices, [](ClDevice* each) {
    const std::string name = GetText(clGetDeviceInfo, each, kDeviceName).value_or("");
    return name.find("KIPU2") != name.npos || name.find("AXU") != name.npos;
  });
  if (device == devices.end()) return Fail("No KIPU2 device found. Check OpenCL installation!");

  // Ask how much memory it has on the chip.
  const auto getInfo = [&](uint32_t item) {
    return GetValue<uint32_t>(clGetDeviceInfo, *device, item);
  };
  const auto l1Size = getInfo(kDeviceL1Size), l1Alignment = getInfo(kDeviceL1Alignment),
             l2Size = getInfo(kDeviceL2Size),
             l2AlignmentBits = getInfo(kDeviceBaseAddressAlignment);
  constexpr uint32_t kBitsPerByte = 8, kSmallL1 = 256 << 10;
  if (!l1Size || !l2Size || l1Alignment.value_or(0) == 0 ||
      l2AlignmentBits.value_or(0) < kBitsPerByte) {
    return Fail("The KIPU2 device doesn't tell what memory it has");
  }
  limits_ = {HoldDevice(*device), *l1Alignment, *l2AlignmentBits / kBitsPerByte,
             tuning::kKIPUL1Mem256KB.Get() ? kSmallL1 : *l1Size, *l2Size};

  // Tell the runtime how large its own buffers may become.
  for (const auto& [kind, key] : {std::pair(kConstantPool, tuning::kKIPURtRingBufferCpool),
                                  std::pair(kArgumentTable, tuning::kKIPURtRingBufferArgtbl),
                                  std::pair(kPrivate, tuning::kKIPURtRingBufferPrivate)}) {
    clSetRingBufferSizeVYK(*device, kind, static_cast<uint32_t>(key.Get()));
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

std::unique_ptr<KIPUTarget::Recording> KIPUTarget::Record(qir::Graph& graph, KIPUMemoryMgr& manager,
                                                          uint32_t reservedL1) const {
  // With semaphores, other accelerators work on the same network. Only the first command waits for
  // them, and only the last command tells them to go on. So the commands must run in order.
  const bool hasSemaphores = llvm::any_of(
      graph, [](const qir::Layer& layer) { return layer.Is<qir::WaitLayer, qir::WakeLayer>(); });
  auto config = KIPURuntimeConfig::Create(limits_, reservedL1, hasSemaphores);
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

uint32_t KIPUTarget::GetReservedL1(const KIPURuntimeConfig& config) const {
  std::error_code error;
  const bool hasTileFile = tuning::kKIPUNDFByConfig.Get() &&
                           std::filesystem::exists(tuning::kKIPUTileJobsPath.Get(), error);
  if (!tuning::kKIPUCycleMemOptimization.Get() || !tuning::kKIPUAutoTiling.Get() || hasTileFile) {
    return 0;
  }
  const auto getInfo = [&](uint32_t item) {
    return static_cast<uint32_t>(
        GetValue<uint64_t>(clGetBatchInfoVYK, config.batch.get(), item).value_or(0));
  };
  // A second compilation only pays off if the runtime needs more than 1/16 of L1.
  constexpr uint32_t kNegligiblePart = 16;
  if (getInfo(kBatchReservedUse) <= config.l1Size / kNegligiblePart) return 0;
  return getInfo(kBatchReservedFirst) + getInfo(kBatchReservedSecond);
}

compiler::Task KIPUTarget::Compile(qir::Graph& graph, Device& device) {
  const uint32_t packId = GetPackId(graph).value_or(0);
  if (!RunQirPipeline(graph).ok) return nullptr;

  // How much of L1 the runtime needs is only known once commands are recorded. If it needs much,
  // record them again with this knowledge.
  auto& manager = static_cast<KIPUMemoryMgr&>(device.GetMemoryManager());
  std::unique_ptr<Recording> recording = Record(graph, manager, /*reservedL1=*/0);
  if (!recording) return nullptr;
  if (const uint32_t reserved = GetReservedL1(recording->config)) {
    if (auto second = Record(graph, manager, reserved)) recording = std::move(second);
  }
  const std::optional<Code> code = FetchPattern(recording->config.batch.get(), manager);
  if (!code) return nullptr;

  // Pack the pattern and the description of its buffers.
  dla::MemoryMap& map = qir::FindCompletedPass<RunMemoryPlanPass>(recording->passes)->memoryMap;
  const KIPUSection section = {
      GetText(clGetDeviceInfo, limits_.device.get(), kDevicePatternVersion).value_or(""),
      TakeBufferNames(map, manager)};
  const qir::Tensor* pattern =
      graph.GetContext().CreateTensor({qir::DataType::UInt8, {code->size}});
  map.AddCodeObject(pattern->GetId(), code->size, code->handle);
  auto result =
      std::make_unique<dla::CompiledResult>(GetKind(), dla::BindingList(), std::move(map),
                                            dla::BuildIOOpndToTensorMap(graph), pattern->GetId());
  result->mRawSections.emplace_back(KIPUSection::kTag, ToBytes(section));
  if (options.debugInfo) {
    const auto origins = GetOrigins(
        recording->config, qir::FindCompletedPass<ParseQirNetworkPass>(recording->passes)->network);
    if (origins) platforms::WriteOpOriginSection(*result, *origins);
  }
  WriteDirectCoupleSection(*result, options, packId);
  return result;
}

}  // namespace quiren::kipu
