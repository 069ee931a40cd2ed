#include "proprietary/backends/img/IMGTarget.h"

#include <cstring>
#include <utility>

#include "common/Log.h"
#include "compiler/CompilerOptions.h"
#include "proprietary/backends/img/IMGDnn.h"
#include "proprietary/backends/img/IMGSupportChecker.h"
#include "qir/serialization/ObjectDeclTable.h"
#include "quiren/proprietary/img/Blob.h"
#include "runtime/Device.h"

namespace quiren::img {
namespace {

// Returns the tensors of the blob's records in their order: outputs, then inputs.
std::vector<const qir::Tensor*> GetIoTensors(const IMGDnn& network) {
  std::vector<const qir::Tensor*> tensors = network.GetOutputs();
  tensors.insert(tensors.end(), network.GetInputs().begin(), network.GetInputs().end());
  return tensors;
}

// Writes the compiled network to the device's memory: a header, a record for each output and input,
// and the binary that the library has made. Blob.h describes this layout.
void WriteBlob(const IMGDnn& network, uint8_t* code) {
  uint8_t* next = code;  // where the next part goes
  const auto write = [&next](const void* data, size_t size) {
    std::memcpy(next, data, size);
    next += size;
  };

  const auto tensors = GetIoTensors(network);
  const BlobHeader header{.recordsEnd = static_cast<uint32_t>(GetRecordsEnd(tensors.size())),
                          .inputCount = static_cast<uint32_t>(network.GetInputs().size()),
                          .outputCount = static_cast<uint32_t>(network.GetOutputs().size())};
  write(&header, sizeof(header));
  // For now, a record only has a size. The runtime writes the tensor's address there before a run.
  for (const qir::Tensor* tensor : tensors) {
    const IoRecord record{.size = tensor->shape.GetByteSize()};
    write(&record, sizeof(record));
  }

  // The library's binary follows, with its size in front.
  const auto binary = network.GetBinary();
  const uint32_t binarySize = binary.size();
  write(&binarySize, sizeof(binarySize));
  write(binary.data(), binarySize);
}

// Logs the ids of the network's inputs and outputs. Some log texts of this backend contain the name
// of a function and a number, such as <66>. They are fixed texts, which needn't fit the code.
void LogIoTensors(const IMGDnn& network) {
  for (size_t i = 0; i < network.GetInputs().size(); ++i) {
    LogInfo("IMGTarget::GetQirInputTensors<66>input[{}]:{}", i, network.GetInputs()[i]->GetId());
  }
  for (size_t i = 0; i < network.GetOutputs().size(); ++i) {
    LogInfo("IMGTarget::GetQirOutputTensors<88>output[{}]{}", i, network.GetOutputs()[i]->GetId());
  }
}

}  // namespace

std::unique_ptr<SupportChecker> IMGTarget::MakeSupportChecker(const qir::Graph& graph) const {
  return std::make_unique<IMGSupportChecker>(options, graph);
}

// Compiles a graph with the GPU vendor's library, and stores the library's binary as the result.
compiler::Task IMGTarget::Compile(qir::Graph& graph, Device& device) {
  if (!RunQirPipeline(graph).ok) return nullptr;

  LogInfo("IMGTarget::GenCompiledResult<129>relaxFp32ToFp16:{}", int{options.relaxFp32});
  IMGDnn network(options.relaxFp32);
  if (!network.Build(graph)) return nullptr;
  LogIoTensors(network);

  // Store the library's binary in the device's memory, with a record for each input and output.
  const size_t ioCount = network.GetInputs().size() + network.GetOutputs().size();
  const auto size = GetBlobSize(ioCount, network.GetBinary().size());
  MemoryManager& manager = device.GetMemoryManager();
  const uint64_t handle =
      size ? manager.Allocate(*size, dla::BufferType::kCode, dla::MemoryAffinity::kDram, nullptr)
           : dla::kNoHandle;
  if (handle == dla::kNoHandle) {
    LogError("IMGTarget::GenCompiledResult<169>Fail to allocate command buffer!");
    return nullptr;
  }
  WriteBlob(network, manager.GetHostPtr(handle));

  // Declare the memory of inputs and outputs, and where in the blob their addresses go. Each has a
  // record there, in which its address is written: first come the outputs, then the inputs.
  dla::ObjectDeclTable objects;
  dla::BindingList bindings;
  const auto bind = [&](const std::vector<const qir::Tensor*>& tensors, size_t firstRecord) {
    for (size_t i = 0; i < tensors.size(); ++i) {
      objects.Add(*tensors[i], tensors[i]->shape.GetByteSize());
      bindings.Add(GetAddressOffset(firstRecord + i), tensors[i]->GetId(), dla::Binding::k64Bits);
    }
  };
  const size_t firstInputRecord = network.GetOutputs().size();
  bind(network.GetInputs(), firstInputRecord);
  bind(network.GetOutputs(), /*firstRecord=*/0);
  auto result = MakeResult(graph, manager, objects, {handle, *size, std::move(bindings)});
  if (!result) LogError("IMGTarget::GenCompiledResult<198>");
  return result;
}

}  // namespace quiren::img
