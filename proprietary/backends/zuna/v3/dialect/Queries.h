#pragma once

#include <optional>
#include <string>
#include <utility>

#include "proprietary/backends/zuna/v3/dialect/Annotations.h"
#include "proprietary/backends/zuna/v3/dialect/Ops.h"

// Questions about an operation that need a look at its neighbours, such as: which convolution uses
// this loader, and where in memory does this tensor lie?
//
// If several operations use a value, "first user" means the one that comes first in the function.

namespace mlir::zuna::V3_0 {

//===-- Operations --===//

// A flow is a block with the operations of ZUNA's engines for a layer, or for several layers
// together. Returns the operation that ends the block if it is a flow, or null for any other block.
FlowIndicatorOp GetFlow(Block& block);
// Returns the core that executes the operation. All operations of a flow run on the same core.
// Outside of flows, only operations with the CtrlOpEncodingInterface have a core: don't call this
// for others.
uint8_t GetCoreId(Operation* op);

// Returns the id of the layer that the operation was made for, and sets `name` to the layer's name.
// Both are stored in the operation's location. Returns std::nullopt if they aren't.
std::optional<uint32_t> ParseLayerLocation(Operation* op, std::string* name = nullptr);

// Returns the first operation that uses a result of `op`, or null if there is none.
Operation* GetFirstUser(Operation* op);
// Returns the first user of the first user of `op`, or null if there is none.
Operation* GetSecondUser(Operation* op);
// Returns the users of `op` that satisfy `condition`, in the order of the function. Only these are
// sorted, since a result can have thousands of users.
SmallVector<Operation*, 4> GetUsersInOrder(Operation* op, function_ref<bool(Operation*)> condition);

//===-- Where tensors lie in memory --===//

// Returns whether the value is a tensor in memory. Otherwise it is a value inside of the
// accelerator, such as the configuration of an engine, or data that one engine passes to another.
bool IsTensor(Value value);
// Returns the operation that owns the memory in which the tensor `value` lies, or null. Views, such
// as slices, can lead from the tensor to this owner. They are appended to `views` in this order.
DramBufferInterface WalkToInterfaceOp(Value value,
                                      SmallVectorImpl<TensorViewInterface>* views = nullptr);
// Returns the value that stands for the whole buffer of `op`: the source of a view, or else the
// first result.
Value GetBufferRoot(Operation* op);
// Sets `pitch` so that it describes where the tensor `value` lies. `pitch.kind` must be set before.
void GetPitch(Value value, BufferPitch& pitch);
// Returns where in memory the tensor lies that a loader reads.
BufferPitch GetInputPitch(Operation* loader);
// A loader can read only a part of its tensor. Its annotation SliceBeginSizes says how many
// elements it leaves out before that. Returns where in memory this part lies.
BufferPitch GetSlicePitch(Operation* loader);
// Returns where a `zuna.HSFL_R`, `zuna.HSFL_B` or `zuna.HSFL_M` keeps its part of a tile.
BufferPitch GetHistoryPitch(Operation* shuffler);

// Engines read memory in lines of 16 bytes. A tensor that is a part of a larger tensor may begin
// inside of a line. Returns how many channels and how many pixels lie before the tensor in this
// line. Pixels are only counted in buffers with channel mode 4, where a line holds several of them.
std::pair<uint32_t, uint32_t> SplitLineOffset(const BufferPitch& pitch);

// Returns how many operations tell where the tensor `value` lies. Stops counting at `most`, because
// thousands of operations can use a tensor, and callers only ask whether there are one or two.
uint32_t CountTensorViews(Value value, uint32_t most);
// Returns how many of the operations that CountTensorViews counts also own the tensor's memory, but
// at most `most`. In a finished module there is at most one.
uint32_t CountTensorHolders(Value value, uint32_t most);

//===-- Convolutions --===//

// Returns the first convolution that uses `op`, which is a loader, a filter or a table. Returns
// null if there is none, or if `op` is first used for something else.
ConvOp GetConvolution(Operation* op);
// Returns the stride of the convolution that uses `op`. Returns 1 for a transposed convolution,
// because the layout of its filter accounts for the stride.
quiren::NNSize GetConsumerStride(Operation* op);

// Return the depth of the input, or of the filter. It is 1 unless the convolution is a 3-D one.
uint8_t GetInputDepth(ConvOp convolution);
uint8_t GetFilterDepth(ConvOp convolution);
uint16_t GetDepthPadding(ConvOp convolution);  // low byte: in front; high byte: behind
bool IsDilated(ConvOp convolution);
ConvWeightMode GetProducerWeightMode(ConvOp convolution);
// Returns whether the convolution reads two tensors as if they were concatenated.
bool IsActFromFusion(ConvOp convolution);
// The convolution's input may begin inside of a line of 16 bytes in memory. Returns how many
// channels lie before the input in this line, as SplitLineOffset counts them. Returns 0 for an
// input that is concatenated or comes from the share buffer.
uint32_t GetActAlignment(ConvOp convolution);

// Returns whether the filter isn't a constant: the network computes it, or has it as an input.
bool IsWeightNonConstant(CbldWtOp loader);
// Returns whether filters can be compressed for this kind of convolution.
bool HasCompressibleWeightMode(CbldWtOp loader);
// Returns the filter if the pass FilterRepacking has laid it out for the engine, or null.
RepackWeightOp GetSparseRepack(CbldWtOp loader);
// Returns whether the filter is compressed, that is, leaves out a certain value. In filters of
// 16-bit integers, each byte counts as a value.
bool HasSparseWeight(CbldWtOp loader);
// Returns the value that a compressed filter leaves out. If it has 8 bits, both bytes of the
// returned number are this value.
uint16_t SparseValue(CbldWtOp loader);

//===-- Resizes --===//

// Returns the operation that tells from which positions in its input a resize computes its result:
// where the first position lies, and how far the next ones are apart. Returns null if the resize
// has no such operand.
SbldBlOp FindPositions(ResizeOp resize);

//===-- Element-wise operations --===//

// The element-wise engine computes an operation (`zuna.EWE_ELW`), an activation (`zuna.EWE_ACTI`)
// or both in one pass, which begins with `zuna.SB_TO_EWE_ACT1` and ends with `zuna.EWE_TO_SB`.

bool IsMultiplyingElwMode(ElwMode mode);
// Given the `zuna.CFLD_BN` that loads the second operand of a `zuna.EWE_ELW`, returns the
// `zuna.CFLD_PRELU` that loads slopes for the activation in the same pass of the engine, or null.
CfldPreluOp FindActivationPrelu(Operation* op);
// Given the `zuna.CFLD_PRELU` that loads slopes for an activation, returns the `zuna.CFLD_BN` that
// loads the second operand of the `zuna.EWE_ELW` in the same pass of the engine, or null.
CfldBnOp FindElementwiseBatchNorm(Operation* op);
// Given the `zuna.EWE_TO_SB` that ends a pass of the element-wise engine, returns the
// `zuna.EWE_ACTI` and the `zuna.EWE_ELW` of this pass. Either is null if the pass doesn't have it.
std::pair<EweActiOp, EweElwOp> FindEwePair(Operation* op);
// Returns the `zuna.SB_TO_EWE_ACT1` with which the pass of `op` begins, or null if there is none.
// `op` must be a later operation of the same pass.
SbToEweAct1Op FindSbToEweAct1(Operation* op);
// Given the `zuna.SB_TO_EWE_ACT1` of a pass that loads exactly what a `zuna.STE` has stored for an
// earlier pass, returns the operation that ends that earlier pass. Returns null for any other
// input.
EweToSbOp FindEweToSbThroughSte(Operation* op);
// Returns the coefficient of the activation that reads a `zuna.act_lut_const`, or 1 if it has none.
float GetActivationAlpha(Operation* op);

}  // namespace mlir::zuna::V3_0
