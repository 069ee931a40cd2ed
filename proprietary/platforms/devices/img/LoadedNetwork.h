#pragma once

#include <llvm/ADT/SmallVector.h>

#include <memory>

#include "proprietary/backends/img/ImgdnnBindings.h"
#include "quiren/proprietary/img/Blob.h"

namespace quiren::platforms::img {

// A compiled network in the library, ready to run any number of times.
class LoadedNetwork {
 public:
  // Null, and a line in the log, when the library can't load it.
  static std::unique_ptr<LoadedNetwork> Load(const quiren::img::Blob& blob);

  // On the memory that the blob's records name.
  bool Run(const quiren::img::Blob& blob);

 private:
  using Handle = quiren::img::Handle;
  using ImgdnnHandle = quiren::img::ImgdnnHandle;

  ImgdnnHandle Import(const quiren::img::IoRecord& record) const;
  bool MakeVisible(const quiren::img::IoRecord& record, Handle memory) const;

  const quiren::img::ImgdnnBindings& library_ = quiren::img::ImgdnnBindings::Get();
  const quiren::img::ImgdnnContext context_;
  ImgdnnHandle object_;
  llvm::SmallVector<Handle, 4> inputs_, outputs_;
};

}  // namespace quiren::platforms::img
