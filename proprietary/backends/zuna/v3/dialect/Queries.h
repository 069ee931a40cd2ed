#pragma once

#include <optional>
#include <string>
#include <utility>

#include "proprietary/backends/zuna/v3/dialect/Notes.h"
#include "proprietary/backends/zuna/v3/dialect/Ops.h"

// Questions about operations that only their neighbours can answer: which convolution uses this
// loader, where does this tensor lie in memory?
//
// Where several operations use a value, "first user" means the first in the order of the function.

namespace mlir::zuna::V3_0 {

//===-- Operations --===//

// Returns the operation that ends the block if it is a flow, or null for any other block.
FlowIndicatorOp GetFlow(Block& block);
// Returns the core that executes the operation. An operation outside of a flow names its core
// itself.
uint8_t GetCoreId(Operation* op);

// Returns the id of the layer that the operation was made for, and sets `name` to the layer's name.
// Both come from the operation's location: returns std::nullopt if it holds no layer.
std::optional<uint32_t> ParseLayerLocation(Operation* op, std::string* name = nullptr);

// Returns null if no operation uses a result of `op`.
Operation* GetFirstUser(Operation* op);
// Returns the first user of the first user, or null.
Operation* GetSecondUser(Operation* op);
// Returns the users of `op` that satisfy `condition`, in the order of the function. Only these are
// sorted, since a result can have thousands of users.
SmallVector<Operation*, 4> GetUsersInOrder(Operation* op, function_ref<bool(Operation*)> condition);

//===-- Where tensors lie in memory --===//

// Returns false for a value that one engine hands to another inside of the accelerator.
bool IsTensor(Value value);
// Returns the operation that owns the memory in which the tensor `value` lies, or null. `views`
// gets the views that lead from the tensor to this owner, in this order.
DramBufferInterface WalkToInterfaceOp(Value value,
                                      SmallVectorImpl<TensorViewInterface>* views = nullptr);
// Returns the value that stands for the whole buffer of `op`: the source of a view, or else the
// first result.
Value GetBufferRoot(Operation* op);
// Describes where the tensor `value` lies. `pitch.kind` must be set before.
void GetPitch(Value value, BufferPitch& pitch);
// Returns where the tensor lies that the loader reads.
BufferPitch GetInputPitch(Operation* loader);
// Returns the same, but begins behind the elements that the note SliceBeginSizes leaves out.
BufferPitch GetSlicePitch(Operation* loader);
// Returns where a `zuna.HSFL_R`, `zuna.HSFL_B` or `zuna.HSFL_M` keeps its part of a tile.
BufferPitch GetHistoryPitch(Operation* shuffler);

// Memory is read in lines of 16 bytes, and a tensor that is a part of another one may begin inside
// of a line. Returns how many channels lie before it in its first line and, if the buffer has
// channel mode 4, how many whole pixels.
std::pair<uint32_t, uint32_t> SplitLineOffset(const BufferPitch& pitch);

// Returns how many operations tell where the tensor `value` lies, but at most `most`: thousands of
// operations can use a tensor, and callers only ask whether there are one or two.
uint32_t CountTensorViews(Value value, uint32_t most);
// Counts only the operations that would own the tensor's memory. In the end there must be one.
uint32_t CountTensorHolders(Value value, uint32_t most);

//===-- Convolutions --===//

// Returns the convolution that uses a loader, a filter or a table, or null.
ConvOp GetConvolution(Operation* op);
// Returns the stride of this convolution, but 1 if it is transposed: then the layout of the filter
// accounts for the stride.
quiren::NNSize GetConsumerStride(Operation* op);

// The depths are 1 unless the convolution is a 3-D one.
uint8_t GetInputDepth(ConvOp convolution);
uint8_t GetFilterDepth(ConvOp convolution);
uint16_t GetDepthPadding(ConvOp convolution);  // low byte: in front; high byte: behind
bool IsDilated(ConvOp convolution);
ConvWeightMode GetProducerWeightMode(ConvOp convolution);
// Returns whether the convolution reads two tensors as if they were concatenated.
bool IsActFromFusion(ConvOp convolution);
// Returns how many channels lie before the input in its first 16 bytes of memory. Returns 0 for an
// input that is concatenated or comes from the share buffer.
uint32_t GetActAlignment(ConvOp convolution);

// Returns whether the network computes the filter.
bool IsWeightNonConstant(CbldWtOp loader);
// Returns whether a filter of this convolution can be compressed.
bool HasCompressibleWeightMode(CbldWtOp loader);
// Returns the filter if the pass FilterRepacking has laid it out for the engine, or null.
RepackWeightOp GetSparseRepack(CbldWtOp loader);
// Returns whether the filter is compressed: then it leaves out its most frequent value.
bool HasSparseWeight(CbldWtOp loader);
// Returns the value that a compressed filter leaves out. An 8-bit value stands in both bytes.
uint16_t SparseValue(CbldWtOp loader);

//===-- Element-wise operations --===//

// The element-wise engine computes an operation (`zuna.EWE_ELW`), an activation (`zuna.EWE_ACTI`)
// or both in one pass, which begins with `zuna.SB_TO_EWE_ACT1` and ends with `zuna.EWE_TO_SB`.

bool IsMultiplyingElwMode(ElwMode mode);
// Given the `zuna.CFLD_BN` of an operation, returns the loader of slopes for the activation in the
// same pass, or null.
CfldPreluOp FindActivationPrelu(Operation* op);
// Given the `zuna.CFLD_PRELU` of an activation, returns the loader of the operation's values for
// each channel in the same pass, or null.
CfldBnOp FindElementwiseBatchNorm(Operation* op);
// Returns the activation and the operation of the pass that a `zuna.EWE_TO_SB` ends. Either is null
// if the pass doesn't have it.
std::pair<EweActiOp, EweElwOp> FindEwePair(Operation* op);
// Returns the beginning of the pass to which `op` belongs, or null.
SbToEweAct1Op FindSbToEweAct1(Operation* op);
// Given the `zuna.SB_TO_EWE_ACT1` of a pass, returns the end of an earlier pass whose result was
// stored in memory and is now this pass's input, or null.
EweToSbOp FindEweToSbThroughSte(Operation* op);
// Returns the coefficient of the activation that reads a `zuna.act_lut_const`, or 1 if it has none.
float GetActivationAlpha(Operation* op);

}  // namespace mlir::zuna::V3_0
