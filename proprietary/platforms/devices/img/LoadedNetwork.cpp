#include "proprietary/platforms/devices/img/LoadedNetwork.h"

#include <cstring>

#include "common/Log.h"

namespace quiren::platforms::img {

using quiren::img::Blob;
using quiren::img::Error;
using quiren::img::IoRecord;

// Loads a compiled network into the library of the GPU's vendor. Returns nullptr and logs an error
// if that fails. The messages with "createGraph" aren't errors, but are logged as such.
std::unique_ptr<LoadedNetwork> LoadedNetwork::Load(const Blob& blob) {
  auto network = std::make_unique<LoadedNetwork>();
  const auto& library = network->library_;
  const auto& context = network->context_;
  if (!context.handle) {
    LogError("IMG: there is no device to load a network onto");
    return nullptr;
  }

  LogError("IMGDnn::createGraph<441>m_graph({})", Handle{network->object_});
  Error error = Error::kSuccess;
  const Handle object = library.imgdnnLoadNetworkObject(
      context.device, context.handle, blob.binary.size(), blob.binary.data(), &error);
  if (error != Error::kSuccess) {
    LogError("IMG: the library can't load the network");
    return nullptr;
  }
  network->object_ = ImgdnnHandle(object, library.imgdnnNetworkObjectDestroy);
  LogError("IMGDnn::createGraph<452>m_graph({})", object);

  // Gets the library's handles of the network's inputs or outputs, by calling `entryPoint`. Returns
  // false if there aren't `expected` handles.
  const auto getTensors = [&](auto* entryPoint, size_t expected,
                              llvm::SmallVector<Handle, 4>& tensors) {
    tensors.resize(expected);
    uint32_t count = expected;
    return entryPoint(object, count, tensors.data(), &count) == Error::kSuccess &&
           count == expected;
  };
  if (getTensors(library.imgdnnNetworkObjectGetInputs, blob.inputs.size(), network->inputs_) &&
      getTensors(library.imgdnnNetworkObjectGetOutputs, blob.outputs.size(), network->outputs_)) {
    return network;
  }
  LogError("IMG: the network has other inputs and outputs than its header says");
  return nullptr;
}

// Runs the network on the GPU. The library gets the memory of inputs and outputs by a binding, an
// object that tells where each of the network's tensors is. `blob` has their addresses and sizes.
bool LoadedNetwork::Run(const Blob& blob) {
  Error error = Error::kSuccess;
  const ImgdnnHandle binding(library_.imgdnnCreateBinding(&error), library_.imgdnnBindingDestroy);
  if (error != Error::kSuccess) return false;

  // Adds the memory of all inputs or outputs to the binding. `addToBinding` is the library's
  // function for that.
  llvm::SmallVector<ImgdnnHandle, 8> memories;
  const auto bindTensors = [&](auto* addToBinding, std::span<const IoRecord> records,
                               const auto& tensors) {
    for (size_t i = 0; i < records.size(); ++i) {
      memories.push_back(ImportMemory(records[i]));
      if (!memories.back() ||
          addToBinding(binding, tensors[i], memories.back()) != Error::kSuccess) {
        return false;
      }
    }
    return true;
  };
  // Outputs are bound first, so that memories[i] is the memory of output i.
  if (!bindTensors(library_.imgdnnBindingAddOutput, blob.outputs, outputs_) ||
      !bindTensors(library_.imgdnnBindingAddInput, blob.inputs, inputs_)) {
    return false;
  }

  if (library_.imgdnnNetworkObjectExecute(object_, binding, /*blocking=*/1, /*eventCount=*/0,
                                          /*events=*/nullptr,
                                          /*event=*/nullptr) != Error::kSuccess) {
    return false;
  }

  for (size_t i = 0; i < blob.outputs.size(); ++i) {
    if (!FetchOutput(blob.outputs[i], memories[i])) return false;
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
