#pragma once

#include <llvm/ADT/ArrayRef.h>
#include <llvm/ADT/SmallVector.h>

#include <optional>

#include "qir/Layers.h"
#include "quiren/proprietary/gpu/Armnn.h"

// Converts graphs into networks of the ArmNN wrapper. Functions that add or verify something may
// only be called if ArmnnLibManager::GetInstance() isn't nullptr.

namespace quiren::gpu {

// Describes a tensor to the wrapper. The data type is kNone if `tensor` is nullptr, or if the
// wrapper can't take it. The result points to the tensor's constant data and scales.
ArmnnTensorInfo ToArmnnTensorInfo(const qir::Tensor* tensor);

// Add the inputs or outputs of a network. The position of a tensor in the list is its binding id.
void AddArmnnInputs(ArmnnNetwork* network, llvm::ArrayRef<const qir::Tensor*> tensors);
void AddArmnnOutputs(ArmnnNetwork* network, llvm::ArrayRef<const qir::Tensor*> tensors);

// Adds a layer to a network. Returns false if that fails. Adds nothing for an OutputLayer, and
// returns true.
bool AddArmnnLayer(ArmnnNetwork* network, const qir::Layer& layer);
// Returns whether the wrapper accepts the layer. ToArmnnTensorInfo must have found a data type for
// each tensor of GetArmnnOperands. Some parameters, such as the dilation of a TransposeConv2DLayer,
// don't reach the wrapper: GPUSupportChecker has rules for them.
bool VerifyArmnnLayer(const qir::Layer& layer);

// Returns the tensors that the wrapper gets as a layer's operands: inputs, which can be nullptr,
// and then outputs. The weights of an LSTM aren't among them. Returns std::nullopt for a kind of
// layer that AddArmnnLayer doesn't add.
std::optional<llvm::SmallVector<const qir::Tensor*, 4>> GetArmnnOperands(const qir::Layer& layer);

// Returns the value with which a PadLayer fills the border, or 0 if the layer has no constant for
// it. Returns std::nullopt if the constant is empty, or if its type isn't Float32, Float16, Int32
// or UInt8. Also returns std::nullopt for an Int32 such as 16777217, which becomes another number
// if it is converted to a float and back.
std::optional<float> GetPadValue(const qir::PadLayer& layer);

// Returns the end of a slice in each dimension, for ArmnnStridedSliceParams. `output` has the
// extents of the slice. The end is begin + extent * stride, or begin + extent * stride - extent if
// the first formula gives a negative number. For example, with begin 4, extent 5 and stride -1, the
// first formula gives 4 - 5 = -1, so the end is -1 - 5 = -6. Such a negative end can be wrong, see
// ArmnnStridedSliceParams.
llvm::SmallVector<int32_t, 5> GetSliceEnd(const qir::Dimensions& output,
                                          llvm::ArrayRef<int32_t> begin,
                                          llvm::ArrayRef<int32_t> stride);

}  // namespace quiren::gpu
