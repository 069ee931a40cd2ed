// How layers and tensors look to the driver library. Support queries and command buffers are made
// of the same records.
#pragma once

#include <llvm/ADT/SmallVector.h>

#include <optional>

#include "qir/Layers.h"
#include "quiren/proprietary/neon/NeonDriver.h"

namespace quiren::neon {

// The operation that the layer becomes, with the layer's parameters. Nothing for a layer that the
// library has no operation for.
std::optional<NeonParameterBlock> MakeOperation(const qir::Layer& layer);

// `isDepthwise` says where the filter of a convolution has its channels. The record refers to the
// tensor's scales and data.
NeonTensorDesc MakeNeonTensorDesc(const qir::Tensor& tensor, bool isDepthwise = false);

struct NeonOperandLists {
  llvm::SmallVector<NeonTensorDesc, 4> inputs;
  llvm::SmallVector<NeonTensorDesc, 1> outputs;
};
// An operand that is left out is no operand, but in an LSTM, where each has its place.
NeonOperandLists BuildNeonOperandLists(const qir::Layer& layer);

}  // namespace quiren::neon
