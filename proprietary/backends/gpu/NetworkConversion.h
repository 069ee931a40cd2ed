#pragma once

#include <llvm/ADT/ArrayRef.h>
#include <llvm/ADT/SmallVector.h>

#include <optional>

#include "qir/Layers.h"
#include "quiren/proprietary/gpu/Armnn.h"

// Tells the ArmNN wrapper about graphs. All calls need ArmnnLibManager to have an instance.

namespace quiren::gpu {

// Data type kNone when there is no tensor, or the wrapper has no word for it. The constant data and
// the scales stay where they are.
ArmnnTensorInfo ToArmnnTensorInfo(const qir::Tensor* tensor);

// Each gets its position in the list as its binding id.
void AddArmnnInputs(ArmnnNetwork* network, llvm::ArrayRef<const qir::Tensor*> tensors);
void AddArmnnOutputs(ArmnnNetwork* network, llvm::ArrayRef<const qir::Tensor*> tensors);

// False when the wrapper doesn't take the layer. Nothing to do for an OutputLayer.
bool AddArmnnLayer(ArmnnNetwork* network, const qir::Layer& layer);
// Whether AddArmnnLayer would succeed, for a layer whose operands all have a data type.
bool VerifyArmnnLayer(const qir::Layer& layer);

// The tensors that the wrapper must be able to express: operands, then results. Nothing for a kind
// that it doesn't know.
std::optional<llvm::SmallVector<const qir::Tensor*, 4>> GetArmnnOperands(const qir::Layer& layer);

// What a PadLayer fills the edges with, 0 unless it says so. Nothing when its type can't be read.
std::optional<float> GetPadValue(const qir::PadLayer& layer);

// Where a slice ends, as the wrapper is told.
llvm::SmallVector<int32_t, 5> GetSliceEnd(const qir::Dimensions& output,
                                          llvm::ArrayRef<int32_t> begin,
                                          llvm::ArrayRef<int32_t> stride);

}  // namespace quiren::gpu
