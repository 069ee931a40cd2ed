#include "proprietary/backends/img/IMGTarget.h"

#include <cstring>
#include <utility>

#include "common/Log.h"
#include "compiler/allocator/BufferMapping.h"
#include "proprietary/backends/img/IMGDnn.h"
#include "proprietary/backends/img/IMGSupportChecker.h"
#include "quiren/proprietary/img/Blob.h"
#include "runtime/BufferAllocation.h"
#include "runtime/Device.h"

namespace quiren::img {
namespace {

constexpr uint32_t kAddressSizeCode = 3;  // eight bytes

// Outputs come first.
std::vector<const qir::Tensor*> GetIoTensors(const IMGDnn& network) {
  std::vector<const qir::Tensor*> tensors = network.GetOutputs();
  tensors.insert(tensors.end(), network.GetInputs().begin(), network.GetInputs().end());
  return tensors;
}

void WriteBlob(const IMGDnn& network, uint8_t* code) {
  const auto tensors = GetIoTensors(network);
  const BlobHeader header{.recordsEnd = static_cast<uint32_t>(GetRecordsEnd(tensors.size())),
                          .inputCount = static_cast<uint32_t>(network.GetInputs().size()),
                          .outputCount = static_cast<uint32_t>(network.GetOutputs().size())};
  std::memcpy(code, &header, sizeof(header));
  for (size_t i = 0; i < tensors.size(); ++i) {
    const IoRecord record{.size = tensors[i]->shape.GetByteSize()};
    std::memcpy(code + GetRecordsEnd(i), &record, sizeof(record));
  }
  const auto binary = network.GetBinary();
  const uint32_t size = binary.size();
  std::memcpy(code + header.recordsEnd, &size, sizeof(size));
  std::memcpy(code + header.recordsEnd + sizeof(size), binary.data(), size);
}

}  // namespace

std::vector<bool> IMGTarget::GetSupportedOperations(const qir::Graph& graph) const {
  IMGSupportChecker checker(options, graph, /*keepReasons=*/false);
  checker.VisitGraph();
  return checker.GetVerdicts();
}

std::vector<std::string> IMGTarget::GetUnsupportedReasons(const qir::Graph& graph) const {
  IMGSupportChecker checker(options, graph, /*keepReasons=*/true);
  checker.VisitGraph();
  return checker.GetMessages();
}

qir::PassPipeline IMGTarget::BuildQirPipeline() const {
  return {.name = "IMG QIR Passes", .passes = {}};
}

compiler::Task IMGTarget::Compile(qir::Graph& graph, Device& device, std::ostream&,
                                  const compiler::ExecutionPlan&) {
  if (!RunQirPipeline(graph).ok) return nullptr;
  LogInfo("IMGTarget::GenCompiledResult<129>relaxFp32ToFp16:{}", int{options.relaxFp32});
  IMGDnn network(options.relaxFp32);
  if (!network.Build(graph)) return nullptr;
  for (size_t i = 0; i < network.GetInputs().size(); ++i) {
    LogInfo("IMGTarget::GetQirInputTensors<66>input[{}]:{}", i, network.GetInputs()[i]->GetId());
  }
  for (size_t i = 0; i < network.GetOutputs().size(); ++i) {
    LogInfo("IMGTarget::GetQirOutputTensors<88>output[{}]{}", i, network.GetOutputs()[i]->GetId());
  }

  const auto tensors = GetIoTensors(network);
  const auto size = GetBlobSize(tensors.size(), network.GetBinary().size());
  MemoryManager& manager = *device.GetDeviceMemoryManager();
  const uint64_t handle =
      size ? manager.Allocate(*size, dla::BufferType::kCode, dla::MemoryAffinity::kDram, nullptr)
           : dla::kNoHandle;
  if (handle == dla::kNoHandle) {
    LogError("IMGTarget::GenCompiledResult<169>Fail to allocate command buffer!");
    return nullptr;
  }
  WriteBlob(network, manager.GetHostPtr(handle));

  dla::ObjectDeclTable objects;
  dla::BindingList bindings;
  for (size_t i = 0; i < tensors.size(); ++i) {
    objects.Add(*tensors[i], tensors[i]->shape.GetByteSize());
    bindings.Add(GetAddressOffset(i), tensors[i]->GetId(), kAddressSizeCode);
  }
  compiler::AllocationResult allocation;
  compiler::AddPerObjectBuffers(
      objects, [](uint64_t) { return true; }, allocation);
  auto map = dla::MemoryMap::Build(allocation.objects, std::move(allocation.buffers));
  if (!AllocateAndFillStaticBuffers(objects, map, manager)) {
    LogError("IMGTarget::GenCompiledResult<198>");
    return nullptr;
  }
  const qir::Tensor* code = graph.GetContext().CreateTensor({qir::DataType::UInt8, {*size}});
  map.AddCodeObject(code->GetId(), *size, handle);
  return std::make_unique<dla::CompiledResult>(GetKind(), std::move(bindings), std::move(map),
                                               dla::BuildIOOpndToTensorMap(graph), code->GetId());
}

}  // namespace quiren::img
