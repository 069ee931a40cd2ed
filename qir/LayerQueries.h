#pragma once

#include <functional>
#include <vector>

#include "qir/Graph.h"

// Questions about tensors and layers that passes, validation and backends share.

namespace quiren::qir {

// Logs what is wrong with a tensor's type or extents.
bool CheckTensorShape(const Tensor& tensor);

// As many operands and results as the kind has. A stored graph or a hasty pass may bring others.
bool HasExpectedLinks(const Layer& layer);

// Whether operands may be left out, as a recurrent cell does with those of gates that it hasn't.
bool MayLeaveOutInputs(const Layer& layer);

// The layer itself, or the first member of a composite, that is of this kind or family. Null when
// there is none.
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

// The layer itself, or the first member of a composite.
const Layer& GetFirstLayer(const Layer& layer);

// Whether only output layers read a tensor, and one does.
bool IsOnlyGraphOutput(const Tensor& tensor);

// The output layers that read a tensor, the latest first.
llvm::SmallVector<Layer*, 1> GetOutputLayerUsers(const Tensor& tensor);

// Inputs, constants and other tensors that no layer computes, in the order of their first use.
std::vector<Tensor*> CollectNonResultInputs(const LayerList& layers);

// `b` is one value, or one for each channel of `a`, whatever its rank.
bool IsChannelwise(const Dimensions& a, const Dimensions& b);

// The axes that an Int32 constant names in a tensor of `rank`, as axes of its NHWC view, each once.
// Null when the constant has no data.
Constant* MakeAxesConstant4D(Context& context, const Constant& axes, uint32_t rank);

// The axes that a reduction names, counted from the first: models count them from either end.
llvm::SmallVector<int32_t, 4> CountAxesFromFirst(const Layer& reduction);

QuantInfo ShiftZeroPoints(const QuantInfo& quant, Context& context, int32_t delta);

// Ends the process for types without a zero to compare with: Raw, Boolean, BFloat16 and the like.
bool AnyNonZero(DataType type, const void* data, uint32_t count);
bool HasNonZeroData(const Constant& constant);

// Every element stands for this value, as closely as its type can. False for integers that aren't
// quantised.
bool HasOnlyValue(const Constant& constant, float value);

// Of one rank, and equal as far as both are known.
bool MayBeEqual(const Dimensions& a, const Dimensions& b);

// The lowest and the highest number that a type without a scale for each channel can hold.
std::pair<double, double> GetRange(const Shape& shape);

// Whether the second type can hold all numbers of the first, to half a step of the finer one. Then
// numbers on their way into the first may pass through the second: it cuts off nothing more. False
// for types with a scale for each channel.
bool IsWithinRange(const Shape& a, const Shape& b);

// Holds for every pair of scales, one against many where only one side is per channel.
bool CompareQuantScales(const Shape& a, const Shape& b,
                        const std::function<bool(float, float)>& predicate);
// The bias scale is input scale times weight scale: to a few epsilons, or to 2 % of an output step.
bool IsBiasScaleExact(const Layer& layer);
bool IsBiasScaleClose(const Layer& layer);

// Whether scales and zero points say what the elements of all operands and results stand for.
bool HasSoundQuantisation(const Layer& layer);

// Whether an Int32 operand or result has a scale, which operations of the GPU and the KIPU would
// ignore. That of a bias, which stands behind bytes, doesn't count.
bool HasScaledIntegers(const Layer& layer);

// Results for each input channel of a depthwise convolution.
uint32_t GetDepthMultiplier(const Layer& layer);

// The padding of the equivalent transposed convolution.
NNPadding GetComplementPadding(const Conv2DBase& layer);

// Whether the second operand comes from a 2-D convolution that stands behind the producer of the
// first one. The operands must have the same extents.
bool IsSecondOperandFromLaterConv(const ElementWiseBase& layer);

// A resize that makes only a part of a picture has a note of this name, which says where its first
// pixel lies and how far the next one. Only ZUNA 3.0 can follow it.
inline constexpr const char* kResizeParameter = "ResizeParameter";
bool HasResizeParameter(const Layer& layer);

// A layer normalisation that adds something to the variance has a note of this name, which says how
// much. Only ZUNA can follow it.
inline constexpr const char* kEpsilon = "Epsilon";
float GetEpsilon(const LayerNormLayer& layer);

// What all layers that bear the note say. Nothing, and a WARNING line, when they disagree or it is
// of another kind.
std::optional<int64_t> GetConsistentNote(const Graph& graph, std::string_view name,
                                         AnnotationKind kind);

// What a caller or a pass wants to happen with a layer: annotations "executionPlan" and "groupId".
struct LayerPlanInfo {
  compiler::TargetId::Kind target = compiler::TargetId::UnknownTarget;
  int32_t group[2] = {-1, -1};
};
LayerPlanInfo GetLayerPlanInfo(const Layer& layer);

}  // namespace quiren::qir
