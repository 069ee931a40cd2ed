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
// Returns the operation that owns the buffer in which the tensor `value` lies, or null. `value` can
// be a view, e.g. a slice of another tensor, which can be a view itself. Appends all these views to
// `views`, beginning with that of `value`.
DramBufferInterface WalkToInterfaceOp(Value value,
                                      SmallVectorImpl<TensorViewInterface>* views = nullptr);
// Returns the tensor that the buffer of `op` holds. Normally, this is the result of `op`. But a
// `zuna.output_tensor`, for example, has no result: its buffer holds the tensor that it reads.
Value GetBufferRoot(Operation* op);
// Sets `pitch` so that it describes where the tensor `value` lies. `pitch.kind` must be set before.
void GetPitch(Value value, BufferPitch& pitch);
// Returns where in memory the tensor lies that a loader reads.
BufferPitch GetInputPitch(Operation* loader);
// Returns where in memory the part of a tensor lies that `loader` reads. The loader's annotation
// SliceBeginSizes says how many elements lie before this part along each axis, e.g. 2 rows. Without
// this annotation, the part begins at the tensor's first element.
BufferPitch GetSlicePitch(Operation* loader);
// The shuffler engine copies a part of each tile to memory, because a later tile or operation needs
// this part again. Returns where in memory the part lies. `shuffler` is the `zuna.HSFL_R`,
// `zuna.HSFL_B` or `zuna.HSFL_M` that copies it.
BufferPitch GetHistoryPitch(Operation* shuffler);

// Memory is read in lines of 16 bytes. If a tensor is a part of a larger one, it can begin in the
// middle of a line. Returns how many channels and how many whole pixels lie before the tensor in
// this line. For example, 9 elements before the tensor are 1 channel and 2 pixels in a buffer with
// channel mode 4: {1, 2}. In other buffers, all elements count as channels: {9, 0}.
std::pair<uint32_t, uint32_t> SplitLineOffset(const BufferPitch& pitch);

// Returns how many operations tell where in memory the tensor `value` lies. For example, a store
// view tells that `value` is a part of a larger tensor. Stops counting at `most`, because thousands
// of operations can use a tensor.
uint32_t CountTensorViews(Value value, uint32_t most);
// A computed tensor normally lies in the buffer of the `zuna.STE` that stores it. But some
// operations have a buffer of their own for it, e.g. an output of the network. Returns how many
// such operations there are for the tensor `value`. Operations that make `value` a part of a larger
// tensor don't count. Stops counting at `most`.
uint32_t CountTensorHolders(Value value, uint32_t most);

//===-- Convolutions --===//

// Returns the convolution that uses `op`, which is a constant, a table or a loader. Loaders and
// views, for example, can stand between `op` and the convolution. Only follows the first user of
// each operation. Returns null if this path doesn't lead to a convolution.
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
// Returns how many channels lie before the convolution's input in memory, in the line of 16 bytes
// where the input begins. This is the first number that SplitLineOffset returns. Returns 0 for an
// input that is concatenated or comes from the share buffer.
uint32_t GetActAlignment(ConvOp convolution);

// Returns whether the filter isn't a constant: the network computes it, or has it as an input.
bool IsWeightNonConstant(CbldWtOp loader);
// Returns whether filters can be compressed for this kind of convolution.
bool HasCompressibleWeightMode(CbldWtOp loader);
// Returns the filter if the pass FilterRepacking has laid it out for the engine, or null.
RepackWeightOp GetSparseRepack(CbldWtOp loader);
// Returns whether the filter is compressed, that is, a certain value, e.g. 0, has been left out.
// Filters of 16-bit integers are compressed byte by byte, so this value is a byte for them, too.
bool HasSparseWeight(CbldWtOp loader);
// Returns the value that has been left out of a compressed filter. For integers, this value is a
// byte, and both bytes of the returned number are equal to it: 0x0505 stands for 5.
uint16_t SparseValue(CbldWtOp loader);

//===-- Resizes --===//

// A resize computes column c of its result from column start + c * scale of its input, and rows
// likewise. Returns the operation that has these starts and scales, or null if the resize has no
// such operand.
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
// `op` is an operation in a pass of the element-wise engine, but not the first one. Returns the
// `zuna.SB_TO_EWE_ACT1` that begins this pass, or null if there is none.
SbToEweAct1Op FindSbToEweAct1(Operation* op);
// `op` is the `zuna.SB_TO_EWE_ACT1` that begins a pass of the element-wise engine. The pass can
// begin with a tensor that this engine has computed in an earlier pass, and that a `zuna.STE` has
// stored in memory. If so, returns the `zuna.EWE_TO_SB` that ends the earlier pass. Otherwise,
// returns null.
EweToSbOp FindEweToSbThroughSte(Operation* op);
// `op` is a `zuna.act_lut_const`, the lookup table of an activation. Returns the annotation `alpha`
// of this activation, which is the coefficient of an ELU. Returns 1 if the activation has no
// `alpha`.
float GetActivationAlpha(Operation* op);

}  // namespace mlir::zuna::V3_0
