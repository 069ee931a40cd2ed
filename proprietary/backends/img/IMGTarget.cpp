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

// Returns the outputs of the network, and then its inputs. The compiled network has a record for
// each of them, in this order.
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

// Adds the network's inputs and outputs to `objects`, the list of what needs memory. Also adds to
// `bindings` where in the blob their addresses go: each has a record there. The records of the
// outputs come first.
void DeclareIoTensors(const IMGDnn& network, dla::ObjectDeclTable& objects,
                      dla::BindingList& bindings) {
  const auto declare = [&](const qir::Tensor& tensor, size_t record) {
    objects.Add(tensor, tensor.shape.GetByteSize());
    bindings.Add(GetAddressOffset(record), tensor.GetId(), dla::Binding::k64Bits);
  };
  const std::vector<const qir::Tensor*>& inputs = network.GetInputs();
  const std::vector<const qir::Tensor*>& outputs = network.GetOutputs();
  for (size_t i = 0; i < inputs.size(); ++i) declare(*inputs[i], /*record=*/outputs.size() + i);
  for (size_t i = 0; i < outputs.size(); ++i) declare(*outputs[i], /*record=*/i);
}

// Logs the ids of the network's inputs and outputs. Like other messages of this backend, these name
// a function and a line, such as <66>, that don't match this code. They must stay as they are.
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

// Compiles a graph with the GPU vendor's library. The result is a blob, which has the library's
// binary and a record for each input and output.
compiler::Task IMGTarget::Compile(qir::Graph& graph, Device& device) {
  if (!RunQirPipeline(graph).ok) return nullptr;

  // The log texts below name a function `GenCompiledResult` and its lines, such as <129>. This code
  // has no such function, but the texts of messages must stay the same.
  LogInfo("IMGTarget::GenCompiledResult<129>relaxFp32ToFp16:{}", int{options.relaxFp32});
  IMGDnn network(options.relaxFp32);
  if (!network.Build(graph)) return nullptr;
  LogIoTensors(network);

  // Write the blob to the device's memory.
  MemoryManager& manager = device.GetMemoryManager();
  const size_t ioCount = network.GetInputs().size() + network.GetOutputs().size();
  std::optional<Program> blob =
      AllocateProgram(manager, GetBlobSize(ioCount, network.GetBinary().size()),
                      "IMGTarget::GenCompiledResult<169>Fail to allocate command buffer!");
  if (!blob) return nullptr;
  WriteBlob(network, manager.GetHostPtr(blob->handle));

  // List the inputs and outputs, which need memory, and where in the blob their addresses go.
  dla::ObjectDeclTable objects;
  DeclareIoTensors(network, objects, blob->bindings);
  auto result = MakeResult(graph, manager, objects, std::move(*blob));
  if (!result) LogError("IMGTarget::GenCompiledResult<198>");
  return result;
}

}  // namespace quiren::img
