#pragma once

#include <functional>
#include <vector>

#include "qir/Graph.h"

// Properties of tensors and layers that passes, validation and backends ask for.

namespace quiren::qir {

// Returns true if the tensor has a type other than Invalid and usable extents, or stands for an
// operand that is left out. Else logs a WARNING that says what is wrong.
bool CheckTensorShape(const Tensor& tensor);

// Returns true if the layer has as many operands and results as LayerKinds.def says. That isn't
// certain for a layer that was read from a file.
bool HasExpectedLinks(const Layer& layer);

// Returns true if layers of this kind have optional operands, for example the weights of those
// gates that an LSTM can do without.
bool MayLeaveOutInputs(const Layer& layer);

// Returns the layer as T if it is of this kind or family, or the first such layer in it if it is a
// composite. Returns nullptr if there is none.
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

// Returns true if the tensor is an output of the graph and isn't read within the graph.
bool IsOnlyGraphOutput(const Tensor& tensor);

// Returns the output layers that read a tensor. The one that was connected to it last comes first.
llvm::SmallVector<Layer*, 1> GetOutputLayerUsers(const Tensor& tensor);

// Returns the tensors that the layers read but no layer computes, such as inputs, constants and the
// invalid tensors that stand for operands which are left out. They are in the order in which they
// are first read.
std::vector<Tensor*> CollectNonResultInputs(const LayerList& layers);

// Returns true if `b` has a single element, or an element for each channel of `a` and no other axis
// that is longer than 1. A ChannelWiseAddLayer, for example, can add such a tensor to `a`. Returns
// false if the number of channels of `a` or an extent of `b` is dynamic.
bool IsChannelwise(const Dimensions& a, const Dimensions& b);

// When NormalizeTo4D gives a tensor the four extents N, H, W and C, its axes get other numbers: the
// axes 0 and 1 of a matrix become 2 and 3. Returns the new numbers of the axes in `axes`, each of
// them once. Returns nullptr if `axes` has no elements or no data.
//
// `rank` is the number of extents that the tensor has before, at most 4. If `rank` is less than 4,
// the first extent mustn't be dynamic: NormalizeTo4D keeps a dynamic first extent at axis 0, but
// this function would return another number for it.
Constant* MakeAxesConstant4D(Context& context, const Constant& axes, uint32_t rank);

// Returns the axes along which a layer such as ReduceMaxLayer reduces its input, all counted from
// the first axis. In the layer's own operand they can also be negative, where -1 is the last axis.
// Returns none if that operand isn't a constant with data.
llvm::SmallVector<int32_t, 4> CountAxesFromFirst(const Layer& reduction);

// Returns the quantisation with `delta` added to each zero point.
QuantInfo ShiftZeroPoints(const QuantInfo& quant, Context& context, int32_t delta);

// Return true if any of `count` elements, or any element of a constant, isn't zero. They support
// integers and floats, and end the process for other types, such as Raw, Boolean and BFloat16. The
// constant must have data.
bool AnyNonZero(DataType type, const void* data, uint32_t count);
bool HasNonZeroData(const Constant& constant);

// Returns true if every element of the constant stands for `value`, up to rounding. Supports
// Float16, Float32, quantised Int8, UInt8Asymmetric and Int16Symmetric, and returns false for all
// other types. All channels must have the same scale and zero point.
bool HasOnlyValue(const Constant& constant, float value);

// Return true if two extents, or all extents of two tensors, can be equal when the network runs: a
// dynamic extent can become equal to any other.
inline bool MayBeEqual(uint32_t a, uint32_t b) { return a == b || a == kDynamic || b == kDynamic; }
bool MayBeEqual(const Dimensions& a, const Dimensions& b);

// Returns the lowest and the highest number that an element of a tensor can stand for. They are
// infinite for all float types but Float16. All channels must have the same scale and zero point.
std::pair<double, double> GetRange(const Shape& shape);

// Returns true if the range of `outer` includes the range of `inner`, for example if they are -10
// to 10 and 0 to 6. At each end, the range of `inner` may reach beyond that of `outer` by half of
// the smaller scale. `outer` may have a larger scale than `inner`, and so hold fewer numbers within
// the same range. Returns false if channels have different scales.
//
// For example, passes use this where a tensor is converted to `outer` and then to `inner`. If the
// result is true, the first conversion clamps no number that `inner` can hold, so a pass may remove
// that conversion.
bool IsWithinRange(const Shape& inner, const Shape& outer);

// Returns true if `predicate` holds for the scale of `a` and that of `b` in each channel. A shape
// with a single scale has the same one for all channels.
bool CompareQuantScales(const Shape& a, const Shape& b,
                        const std::function<bool(float, float)>& predicate);

// Return true if the scale of a layer's bias is the product of the scales of its input and weights.
// Then the bias can be added to the sum of their products as it is. IsBiasScaleExact only allows
// for a rounding error. IsBiasScaleClose allows for a difference of 2 % of the output's scale, but
// returns false if the bias isn't constant.
bool IsBiasScaleExact(const Layer& layer);
bool IsBiasScaleClose(const Layer& layer);

// Returns true if backends can compute with the scales and zero points of a layer's 8-bit and
// 16-bit tensors: scales are positive, and the element type can hold the zero points. Only layers
// of the family ConvolutionBase, and a DequantizeLayer, may have tensors with a scale for each
// channel.
bool HasSoundQuantisation(const Layer& layer);

// Returns true if the layer reads or computes 32-bit integers with a scale other than 1. The GPU
// and the KIPU ignore such a scale, and would compute something else. The scale of a bias is
// allowed. If operand 0 doesn't have 32-bit integers, an operand that has them is taken for a bias.
bool HasScaledIntegers(const Layer& layer);

// Returns how many output channels a depthwise convolution computes from each input channel.
uint32_t GetDepthMultiplier(const Layer& layer);

// A transposed convolution without dilation can be computed as a plain convolution of a larger
// image, which has zeros between the pixels. `layer` is one of these two convolutions. Returns the
// padding of the other one. For example, if the filter has 3 x 3 elements and `layer` has the
// padding 0 on a side, the other one has the padding 2 there.
NNPadding GetComplementPadding(const Conv2DBase& layer);

// Returns true if a 2-D convolution computes the second operand of the layer, and the first operand
// exists before this convolution runs: an earlier layer computes it, or it is an input or a
// constant. Returns false if the operands have different extents.
bool IsSecondOperandFromLaterConv(const ElementWiseBase& layer);

// The name of an annotation of ResizeLayers that compute only a part of the resized image. Its
// value tells where the first pixel of that part lies in the input, and how far it is from there to
// the next one. Only ZUNA 3.0 supports such layers.
inline constexpr const char* kResizeParameter = "ResizeParameter";
bool HasResizeParameter(const Layer& layer);

// The name of an annotation of LayerNormLayers. Its value is added to the variance before the layer
// divides by its square root. Only ZUNA supports it. GetEpsilon returns the value, or 0 for a layer
// without the annotation.
inline constexpr const char* kEpsilon = "Epsilon";
float GetEpsilon(const LayerNormLayer& layer);

// Returns the value of the annotation `name` of the layers in a graph. All layers that have it must
// have the same value, of the kind `kind`. If they don't, logs a WARNING and returns std::nullopt.
// Also returns std::nullopt if no layer has it.
std::optional<int64_t> GetConsistentAnnotation(const Graph& graph, std::string_view name,
                                               AnnotationKind kind);

// The target on which a layer should run, and the layer's group, as far as its annotations tell.
struct LayerPlanInfo {
  // The target, from the annotation "executionPlan".
  compiler::TargetId::Kind target = compiler::TargetId::UnknownTarget;
  // The annotation "groupId": layers of a target are compiled separately if their numbers differ.
  // The number is in the lower half of the annotation, and the layer has no group if the upper half
  // is negative.
  int32_t groupId = -1;
  bool hasGroup = false;
};
LayerPlanInfo GetLayerPlanInfo(const Layer& layer);

}  // namespace quiren::qir
