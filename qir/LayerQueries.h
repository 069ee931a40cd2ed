#pragma once

#include <functional>
#include <vector>

#include "qir/Graph.h"

// Properties of tensors and layers that passes, validation and backends ask for.

namespace quiren::qir {

// Returns true if the tensor has a valid type and valid extents. Else logs a WARNING that says what
// is wrong.
bool CheckTensorShape(const Tensor& tensor);

// Returns true if the layer has as many operands and results as LayerKinds.def says. That isn't
// certain for a layer that was read from a file.
bool HasExpectedLinks(const Layer& layer);

// Returns true if layers of this kind have optional operands. An LSTM, for example, has no weights
// for the gates that it does without.
bool MayLeaveOutInputs(const Layer& layer);

// Returns the layer as T if it is of this kind or family. For a composite, returns its first layer
// that is. Returns nullptr if there is none.
template <typename T>
const T* FindLayer(const Layer& layer) {
  const auto* composite = layer.As<CompositeLayer>();
  if (!composite) return layer.As<T>();
  for (const Layer& member : composite->layers) {
    if (const T* found = member.As<T>()) return found;
  }
  return nullptr;
}
template <typename T>
T* FindLayer(Layer& layer) {
  return const_cast<T*>(FindLayer<T>(std::as_const(layer)));
}

// Returns the first layer of a composite, and any other layer itself.
const Layer& GetFirstLayer(const Layer& layer);

// Returns true if the tensor is an output of the graph and no other layer reads it.
bool IsOnlyGraphOutput(const Tensor& tensor);

// Returns the output layers that read a tensor, the latest first.
llvm::SmallVector<Layer*, 1> GetOutputLayerUsers(const Tensor& tensor);

// Returns the tensors that the layers read but no layer computes, such as inputs and constants.
// They are in the order in which they are first read.
std::vector<Tensor*> CollectNonResultInputs(const LayerList& layers);

// Returns true if `b` has a single element, or one for each channel of `a`. The other extents of
// `b` are all 1 then.
bool IsChannelwise(const Dimensions& a, const Dimensions& b);

// `axes` holds axes of a tensor of this rank. Returns a constant with the axes that they become
// when the tensor gets four extents by NormalizeTo4D, without duplicates. Returns nullptr if `axes`
// has no elements. `rank` must be at most 4. If it is less, the first extent must not be dynamic,
// since NormalizeTo4D would make N of it.
Constant* MakeAxesConstant4D(Context& context, const Constant& axes, uint32_t rank);

// Returns the axes along which a layer such as ReduceMaxLayer reduces its input. In the layer's
// operand an axis can be negative, which counts from the end: -1 is the last axis. In the result
// all are counted from the first.
llvm::SmallVector<int32_t, 4> CountAxesFromFirst(const Layer& reduction);

// Returns the quantisation with `delta` added to each zero point.
QuantInfo ShiftZeroPoints(const QuantInfo& quant, Context& context, int32_t delta);

// Return true if any of `count` elements, or any element of a constant, isn't zero. They support
// integers and floats, and end the process for other types, such as Raw, Boolean and BFloat16.
bool AnyNonZero(DataType type, const void* data, uint32_t count);
bool HasNonZeroData(const Constant& constant);

// Returns true if every element of the constant stands for `value`, up to rounding. Supports
// Float16, Float32, quantised Int8, UInt8Asymmetric and Int16Symmetric, and returns false for all
// other types.
bool HasOnlyValue(const Constant& constant, float value);

// Returns true if the ranks are equal and so is each pair of extents of which none is dynamic.
bool MayBeEqual(const Dimensions& a, const Dimensions& b);

// Returns the lowest and the highest number that elements of a tensor can stand for. All channels
// must have the same scale.
std::pair<double, double> GetRange(const Shape& shape);

// Returns true if the range of `inner` lies within the range of `outer`, but for half a step of the
// finer scale. Then a number can be converted to `outer` on its way to `inner`: that limits it no
// more than `inner` does. Returns false if channels have different scales.
bool IsWithinRange(const Shape& inner, const Shape& outer);

// Returns true if `predicate` holds for the scales of each channel. If only one of the two shapes
// has a scale for each channel, these are all compared with the single scale of the other.
bool CompareQuantScales(const Shape& a, const Shape& b,
                        const std::function<bool(float, float)>& predicate);

// Return true if the scale of the bias is the product of the scales of input and weights. Then the
// bias can be added to the sum of their products as it is. IsBiasScaleExact allows for a rounding
// error. IsBiasScaleClose allows for 2 % of the output's scale, but only if the bias is constant.
bool IsBiasScaleExact(const Layer& layer);
bool IsBiasScaleClose(const Layer& layer);

// Returns true if all quantised operands and results of 8 and 16 bits have usable scales and zero
// points: a scale must be positive and a zero point must be a value that the type can hold. Only
// layers that support it may have a scale for each channel.
bool HasSoundQuantisation(const Layer& layer);

// Returns true if the layer reads or computes 32-bit integers with a scale other than 1, which the
// GPU and the KIPU would ignore. The bias of a layer with 8-bit input doesn't count.
bool HasScaledIntegers(const Layer& layer);

// Returns how many output channels a depthwise convolution computes from each input channel.
uint32_t GetDepthMultiplier(const Layer& layer);

// A transposed convolution can be computed as a convolution of a larger picture, which has zeros
// between the pixels. Returns the padding of that convolution for the padding of `layer`, and the
// other way round.
NNPadding GetComplementPadding(const Conv2DBase& layer);

// Returns true if both operands have the same extents, and the second is the result of a 2-D
// convolution that comes later in the list than the producer of the first.
bool IsSecondOperandFromLaterConv(const ElementWiseBase& layer);

// The name of an annotation of ResizeLayers that compute only a part of the resized image. It
// says where the first pixel lies in the input, and how far from it the next one. Only ZUNA 3.0
// supports such layers.
inline constexpr const char* kResizeParameter = "ResizeParameter";
bool HasResizeParameter(const Layer& layer);

// The name of an annotation of LayerNormLayers: the number that is added to the variance. Only ZUNA
// supports it. GetEpsilon returns 0 for a layer without the annotation.
inline constexpr const char* kEpsilon = "Epsilon";
float GetEpsilon(const LayerNormLayer& layer);

// Returns the value of the annotation `name`, which must be the same for all layers that have it.
// Returns std::nullopt if no layer has it. Logs a WARNING and returns std::nullopt if values differ
// or aren't of this kind.
std::optional<int64_t> GetConsistentNote(const Graph& graph, std::string_view name,
                                         AnnotationKind kind);

// Where a layer is to run, if its annotations tell.
struct LayerPlanInfo {
  // The accelerator, from the annotation "executionPlan".
  compiler::TargetId::Kind target = compiler::TargetId::UnknownTarget;
  // The lower and the upper half of the annotation "groupId". The lower half is the group of layers
  // that this one runs with. The upper half is negative if the layer has no group.
  int32_t group[2] = {-1, -1};
};
LayerPlanInfo GetLayerPlanInfo(const Layer& layer);

}  // namespace quiren::qir
