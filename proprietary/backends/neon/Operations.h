// Converts layers and tensors into the records that the driver library takes. The same records are
// used to ask the library whether it supports a layer, and in command buffers.
#pragma once

#include <llvm/ADT/SmallVector.h>

#include <optional>

#include "qir/Layers.h"
#include "quiren/proprietary/neon/NeonDriver.h"

namespace quiren::neon {

// Returns the code and the parameters of the driver library's operation that computes the layer, in
// the form in which command buffers store them. Returns std::nullopt if this backend knows no such
// operation.
std::optional<NeonParameterBlock> MakeOperation(const qir::Layer& layer);

// Describes a tensor. `isDepthwise` tells that it belongs to a depthwise convolution, whose filter
// has its output channels in the last dimension instead of the first. The record can point to the
// tensor's scales and constant data.
NeonTensorDesc MakeNeonTensorDesc(const qir::Tensor& tensor, bool isDepthwise = false);

struct NeonOperandLists {
  llvm::SmallVector<NeonTensorDesc, 4> inputs;
  llvm::SmallVector<NeonTensorDesc, 1> outputs;
};
// Describes the inputs and outputs of a layer. Optional inputs that the layer doesn't have are left
// out. An LSTM has records of type NONE for them, since the library tells its inputs apart by
// position.
NeonOperandLists BuildNeonOperandLists(const qir::Layer& layer);

}  // namespace quiren::neon
