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

// Loads a compiled network into `object_`. Returns false and logs an error if that fails.
bool LoadedNetwork::LoadObject(std::span<const uint8_t> binary) {
  // The two messages with "m_graph" aren't errors: they trace the loading. It is a rule that the
  // texts and levels of messages don't change.
  LogError("IMGDnn::createGraph<441>m_graph({})", Handle{object_});
  Error error = Error::kSuccess;
  const Handle object = library_.imgdnnLoadNetworkObject(context_.device, context_.handle,
                                                         binary.size(), binary.data(), &error);
  if (error != Error::kSuccess) {
    LogError("IMG: the library can't load the network");
    return false;
  }
  object_ = ImgdnnHandle(object, library_.imgdnnNetworkObjectDestroy);
  LogError("IMGDnn::createGraph<452>m_graph({})", object);
  return true;
}

// Loads a compiled network into the library of the GPU's vendor, and gets the library's handles of
// its inputs and outputs. Returns nullptr and logs an error if that fails.
std::unique_ptr<LoadedNetwork> LoadedNetwork::Load(const Blob& blob) {
  auto network = std::make_unique<LoadedNetwork>();
  if (!network->context_.handle) {
    LogError("IMG: there is no device to load a network onto");
    return nullptr;
  }
  if (!network->LoadObject(blob.binary)) return nullptr;

  const auto& library = network->library_;
  const Handle object = network->object_;
  const bool hasExpectedTensors = GetTensors(library.imgdnnNetworkObjectGetInputs, object,
                                             blob.inputs.size(), network->inputTensors_) &&
                                  GetTensors(library.imgdnnNetworkObjectGetOutputs, object,
                                             blob.outputs.size(), network->outputTensors_);
  if (hasExpectedTensors) return network;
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

// Runs the network on the GPU, with the inputs and outputs whose addresses are in `blob`. An object
// of the library, the binding, tells it which memory belongs to which input or output.
bool LoadedNetwork::Run(const Blob& blob) {
  Error error = Error::kSuccess;
  const ImgdnnHandle binding(library_.imgdnnCreateBinding(&error), library_.imgdnnBindingDestroy);
  if (error != Error::kSuccess) return false;
  const auto outputMemory =
      BindTensors(library_.imgdnnBindingAddOutput, binding, blob.outputs, outputTensors_);
  if (!outputMemory) return false;
  const auto inputMemory =
      BindTensors(library_.imgdnnBindingAddInput, binding, blob.inputs, inputTensors_);
  if (!inputMemory) return false;

  error = library_.imgdnnNetworkObjectExecute(object_, binding, /*blocking=*/1, /*eventCount=*/0,
                                              /*events=*/nullptr, /*event=*/nullptr);
  if (error != Error::kSuccess) return false;
  for (size_t i = 0; i < blob.outputs.size(); ++i) {
    if (!MakeVisibleToCpu(blob.outputs[i], (*outputMemory)[i])) return false;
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
bool LoadedNetwork::MakeVisibleToCpu(const IoRecord& record, Handle memory) const {
  Error error = Error::kSuccess;
  const void* written = library_.imgdnnMemoryLock(memory, 0, &error);
  if (error != Error::kSuccess) return false;
  auto* buffer = reinterpret_cast<void*>(record.address);
  if (written != buffer) std::memcpy(buffer, written, record.size);
  return library_.imgdnnMemoryUnlock(memory) == Error::kSuccess;
}

}  // namespace quiren::platforms::img
