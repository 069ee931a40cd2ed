#pragma once

#include <llvm/ADT/SmallVector.h>

#include <memory>

#include "proprietary/backends/img/ImgdnnBindings.h"
#include "quiren/proprietary/img/Blob.h"

namespace quiren::platforms::img {

// A network that is loaded into the library of the GPU's vendor. It can run any number of times.
class LoadedNetwork {
 public:
  // Loads a compiled network. Returns nullptr and logs an error if that fails.
  static std::unique_ptr<LoadedNetwork> Load(const quiren::img::Blob& blob);

  // Runs the network on the inputs and outputs whose addresses are in the blob's records.
  bool Run(const quiren::img::Blob& blob);

 private:
  using Handle = quiren::img::Handle;
  using ImgdnnHandle = quiren::img::ImgdnnHandle;

  // Loads a compiled network into `object_`.
  bool LoadObject(std::span<const uint8_t> binary);
  // Tells the library, by its function `addToBinding`, where the inputs or outputs of a run are.
  // Returns the handles of their memory, or std::nullopt if that fails.
  template <class Function>
  std::optional<llvm::SmallVector<ImgdnnHandle, 4>> BindTensors(
      Function* addToBinding, Handle binding, std::span<const quiren::img::IoRecord> records,
      const llvm::SmallVector<Handle, 4>& tensors) const;
  // Lets the library use the memory of an input or output. Returns an empty handle if it can't.
  ImgdnnHandle ImportMemory(const quiren::img::IoRecord& record) const;
  // Makes an output that the GPU wrote visible to the CPU, at the address in `record`.
  bool MakeVisibleToCpu(const quiren::img::IoRecord& record, Handle memory) const;

  const quiren::img::ImgdnnBindings& library_ = quiren::img::ImgdnnBindings::Get();
  const quiren::img::ImgdnnContext context_;
  ImgdnnHandle object_;
  llvm::SmallVector<Handle, 4> inputTensors_, outputTensors_;
};

}  // namespace quiren::platforms::img
