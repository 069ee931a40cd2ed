#pragma once

#include <optional>
#include <string>
#include <utility>

#include "proprietary/backends/zuna/v3/dialect/Notes.h"
#include "proprietary/backends/zuna/v3/dialect/Ops.h"

// What no operation knows alone. Where several operations use a value, the first is the one that
// stands first.

namespace mlir::zuna::V3_0 {

//===-- Operations --===//

// The end of a flow; null for a plain block.
FlowIndicatorOp GetFlow(Block& block);
// The core that executes the operation: its flow's, or the one that it names itself.
uint8_t GetCoreId(Operation* op);

// The id of the layer that the operation was made for, and its name. Nothing when the location
// doesn't tell.
std::optional<uint32_t> ParseLayerLocation(Operation* op, std::string* name = nullptr);

// Null when nobody uses a result.
Operation* GetFirstUser(Operation* op);
Operation* GetSecondUser(Operation* op);  // the first user of the first user
// Those that the condition holds for, as they stand. A result can have very many others.
SmallVector<Operation*, 4> GetUsersInOrder(Operation* op, function_ref<bool(Operation*)> condition);

//===-- Where tensors lie in memory --===//

// False for what one engine hands to another.
bool IsTensor(Value value);
// The owner of the memory in which the value lies, or null. `views` gets what lies between them,
// the one next to the value first.
DramBufferInterface WalkToInterfaceOp(Value value,
                                      SmallVectorImpl<TensorViewInterface>* views = nullptr);
// What identifies the buffer of an operation: the source of a view, else the first result.
Value GetBufferRoot(Operation* op);
// Describes where the value lies. The kind of the record must be set before.
void GetPitch(Value value, BufferPitch& pitch);
// The same for what a loader loads.
BufferPitch GetInputPitch(Operation* loader);
// And for the part of it that "SliceBeginSizes" leaves.
BufferPitch GetSlicePitch(Operation* loader);
// What a `zuna.HSFL_R`, `_B` or `_M` keeps.
BufferPitch GetHistoryPitch(Operation* shuffler);

// What lies before the data in the 16 bytes where it begins: so many channels and, where pixels
// have four each, so many whole pixels.
std::pair<uint32_t, uint32_t> SplitLineOffset(const BufferPitch& pitch);

// How many operations tell where the value lies. Among these, the holders tell it by themselves; a
// value should have one. Neither counts on above `most`: thousands can use a value.
uint32_t CountTensorViews(Value value, uint32_t most);
uint32_t CountTensorHolders(Value value, uint32_t most);

//===-- Convolutions --===//

// The convolution that a loader, a filter or a table serves, or null.
ConvOp GetConvolution(Operation* op);
// Its stride; 1 for a transposed one, whose stride is in the layout of its filter.
quiren::NNSize GetConsumerStride(Operation* op);

// Depths are 1 for a convolution of pictures.
uint8_t GetInputDepth(ConvOp convolution);
uint8_t GetFilterDepth(ConvOp convolution);
uint16_t GetDepthPadding(ConvOp convolution);  // in front in the low byte, behind in the high one
bool IsDilated(ConvOp convolution);
ConvWeightMode GetProducerWeightMode(ConvOp convolution);
// Whether the convolution reads two tensors as one.
bool IsActFromFusion(ConvOp convolution);
// By how many elements the input misses a multiple of 16 bytes. 0 for one that doesn't lie in
// memory.
uint32_t GetActAlignment(ConvOp convolution);

// Whether the network computes the filter.
bool IsWeightNonConstant(CbldWtOp loader);
// Whether the filter's layout can be compressed.
bool HasCompressibleWeightMode(CbldWtOp loader);
// The filter as it was repacked, or null.
RepackWeightOp GetSparseRepack(CbldWtOp loader);
// Whether that leaves out a frequent value, and this value, filling 16 bits.
bool HasSparseWeight(CbldWtOp loader);
uint16_t SparseValue(CbldWtOp loader);

//===-- Element-wise operations --===//

bool IsMultiplyingElwMode(ElwMode mode);
// The slopes of the activation that follows on a `zuna.CFLD_BN` or comes before it, or null.
CfldPreluOp FindActivationPrelu(Operation* op);
// The factors of the element-wise operation next to the activation of a `zuna.CFLD_PRELU`, or null.
CfldBnOp FindElementwiseBatchNorm(Operation* op);
// The activation and the element-wise operation that lead to a `zuna.EWE_TO_SB`, each null without.
std::pair<EweActiOp, EweElwOp> FindEwePair(Operation* op);
// The start of the element-wise pass that leads to the operation, or null.
SbToEweAct1Op FindSbToEweAct1(Operation* op);
// The end of the pass before, whose stored result the operation loads, or null.
EweToSbOp FindEweToSbThroughSte(Operation* op);
// The coefficient of the activation that reads a `zuna.act_lut_const`.
float GetActivationAlpha(Operation* op);

}  // namespace mlir::zuna::V3_0
