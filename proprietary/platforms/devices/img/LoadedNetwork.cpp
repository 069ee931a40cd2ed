#include "proprietary/platforms/devices/img/LoadedNetwork.h"

#include <cstring>

#include "common/Log.h"

namespace quiren::platforms::img {

using quiren::img::Blob;
using quiren::img::Error;
using quiren::img::Handle;
using quiren::img::IoRecord;

// Gets the library's handles of a network's inputs or outputs, by calling its function
// `getTensors`. Returns false if there aren't `expected` handles.
template <class Function>
static bool GetTensors(Function* getTensors, Handle network, size_t expected,
                       llvm::SmallVector<Handle, 4>& tensors) {
  tensors.resize(expected);
  uint32_t count = expected;
  return getTensors(network, count, tensors.data(), &count) == Error::kSuccess && count == expected;
}

bool LoadedNetwork::LoadObject(std::span<const uint8_t> binary) {
  Error error = Error::kSuccess;
  const Handle object = library_.imgdnnLoadNetworkObject(context_.device, context_.handle,
                                                         binary.size(), binary.data(), &error);
  if (error != Error::kSuccess) {
    LogError("IMG: the library can't load the network");
    return false;
  }
  object_ = ImgdnnHandle(object, library_.imgdnnNetworkObjectDestroy);
  return true;
}

// Logs the library's handle of a network, before and after it is loaded. This isn't an error, but
// the text, with the `number` in it, and its level are fixed.
static void LogHandle(int number, Handle network) {
  LogError("IMGDnn::createGraph<{}>m_graph({})", number, network);
}

// Loads a compiled network into the library of the GPU's vendor. Returns nullptr and logs an error
// if that fails.
std::unique_ptr<LoadedNetwork> LoadedNetwork::Load(const Blob& blob) {
  auto network = std::make_unique<LoadedNetwork>();
  if (!network->context_.handle) {
    LogError("IMG: there is no device to load a network onto");
    return nullptr;
  }
  LogHandle(441, network->object_);
  if (!network->LoadObject(blob.binary)) return nullptr;
  const Handle object = network->object_;
  LogHandle(452, object);

  const auto& library = network->library_;
  if (GetTensors(library.imgdnnNetworkObjectGetInputs, object, blob.inputs.size(),
                 network->inputs_) &&
      GetTensors(library.imgdnnNetworkObjectGetOutputs, object, blob.outputs.size(),
                 network->outputs_)) {
    return network;
  }
  LogError("IMG: the network has other inputs and outputs than its header says");
  return nullptr;
}

template <class Function>
std::optional<llvm::SmallVector<LoadedNetwork::ImgdnnHandle, 4>> LoadedNetwork::BindTensors(
    Function* addToBinding, Handle binding, std::span<const IoRecord> records,
    const llvm::SmallVector<Handle, 4>& tensors) const {
  llvm::SmallVector<ImgdnnHandle, 4> memories;
  for (size_t i = 0; i < records.size(); ++i) {
    memories.push_back(ImportMemory(records[i]));
    if (!memories.back()) return std::nullopt;
    if (addToBinding(binding, tensors[i], memories.back()) != Error::kSuccess) return std::nullopt;
  }
  return memories;
}

// Runs the network on the GPU, with the inputs and outputs whose addresses are in `blob`. The
// library learns from a binding where they are.
bool LoadedNetwork::Run(const Blob& blob) {
  Error error = Error::kSuccess;
  const ImgdnnHandle binding(library_.imgdnnCreateBinding(&error), library_.imgdnnBindingDestroy);
  if (error != Error::kSuccess) return false;
  const auto outputs =
      BindTensors(library_.imgdnnBindingAddOutput, binding, blob.outputs, outputs_);
  if (!outputs) return false;
  const auto inputs = BindTensors(library_.imgdnnBindingAddInput, binding, blob.inputs, inputs_);
  if (!inputs) return false;

  error = library_.imgdnnNetworkObjectExecute(object_, binding, /*blocking=*/1, /*eventCount=*/0,
                                              /*events=*/nullptr, /*event=*/nullptr);
  if (error != Error::kSuccess) return false;
  for (size_t i = 0; i < blob.outputs.size(); ++i) {
    if (!FetchOutput(blob.outputs[i], (*outputs)[i])) return false;
  }
  return true;
}

LoadedNetwork::ImgdnnHandle LoadedNetwork::ImportMemory(const IoRecord& record) const {
  Error error = Error::kSuccess;
  const Handle memory = library_.imgdnnImportMemory(
      context_.handle, reinterpret_cast<void*>(record.address), record.size, 0, &error);
  return error == Error::kSuccess ? ImgdnnHandle(memory, library_.imgdnnMemoryDestroy)
                                  : ImgdnnHandle();
}

// Makes an output that the GPU has written visible to the CPU. Locking returns the address where
// the CPU finds the output. That is the output's buffer, unless the library has worked in a copy.
bool LoadedNetwork::FetchOutput(const IoRecord& record, Handle memory) const {
  Error error = Error::kSuccess;
  const void* written = library_.imgdnnMemoryLock(memory, 0, &error);
  if (error != Error::kSuccess) return false;
  auto* buffer = reinterpret_cast<void*>(record.address);
  if (written != buffer) std::memcpy(buffer, written, record.size);
  return library_.imgdnnMemoryUnlock(memory) == Error::kSuccess;
}

}  // namespace quiren::platforms::img
