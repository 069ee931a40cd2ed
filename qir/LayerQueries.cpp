#include "qir/LayerQueries.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <limits>
#include <unordered_set>

#include "common/Arithmetic.h"
#include "common/Log.h"
#include "qir/Float16.h"
#include "qir/Operands.h"

namespace quiren::qir {
namespace {

// Adds the tensors that the layers read, but no layer computes, to `tensors`, unless they are in
// `seen` already. Does the same for the layers in composites.
void CollectNonResultInputs(const LayerList& layers, std::unordered_set<const Tensor*>& seen,
                            std::vector<Tensor*>& tensors) {
  for (const Layer& layer : layers) {
    if (const auto* composite = layer.As<CompositeLayer>()) {
      CollectNonResultInputs(composite->layers, seen, tensors);
      continue;
    }
    for (const InputLink& input : layer.GetInputs()) {
      Tensor* tensor = input.Get();
      if (tensor && !tensor->IsOpResult() && seen.insert(tensor).second) tensors.push_back(tensor);
    }
  }
}

// Returns true if each element, as it is stored, differs from `value` by at most `tolerance`. T
// must be the type of the elements. Returns false if the data is missing or too short.
template <typename T>
bool AreAllElementsNear(const Constant& constant, float value, float tolerance) {
  const auto elements = constant.GetValues<T>();
  if (elements.empty() && constant.shape.GetNumElements64() != 0) return false;
  return llvm::all_of(elements, [&](T element) {
    return std::abs(static_cast<float>(element) - value) <= tolerance;
  });
}

}  // namespace

// Returns true if the tensor has a type and usable extents, or stands for an operand that is left
// out. Else logs a WARNING that says what is wrong.
bool CheckTensorShape(const Tensor& tensor) {
  if (tensor.IsInvalid()) return true;
  if (BaseType(tensor.shape.type) == DataType::Invalid) {
    LogWarning("Invalid shape");
    return false;
  }

  // Constants and variables have data of a fixed size, so none of their extents can be dynamic.
  const bool hasData = tensor.IsConstant() || tensor.GetKind() == Tensor::Kind::Variable;
  for (uint32_t extent : tensor.shape) {
    if (extent == 0) {
      LogWarning("Dimension should not be zero");
      return false;
    }
    if (extent == kDynamic && hasData) {
      LogWarning("Value with dynamic shape");
      return false;
    }
  }
  return true;
}

// Returns true if the layer has as many operands and results as its kind has in LayerKinds.def. A
// layer that was read from a damaged file can have others.
bool HasExpectedLinks(const Layer& layer) {
  static constexpr struct {
    uint32_t inputs, results;
  } kCounts[] = {
#define LAYER(id, name, family, inputs, results, params) {inputs, results},
#include "qir/LayerKinds.def"
  };
  if (layer.Is<CompositeLayer>()) return true;
  const auto expected = kCounts[static_cast<uint16_t>(layer.GetKind())];
  return (expected.inputs == kAnyNumber || expected.inputs == layer.GetNumInputs()) &&
         (expected.results == kAnyNumber || expected.results == layer.GetNumOutputs());
}

bool MayLeaveOutInputs(const Layer& layer) {
  return layer.Is<PadLayer, LSTMLayer, QLSTMV2Layer, CustomBase>();
}

const Layer& GetFirstLayer(const Layer& layer) {
  const auto* composite = layer.As<CompositeLayer>();
  return composite ? *composite->layers.begin() : layer;
}

bool IsOnlyGraphOutput(const Tensor& tensor) {
  return tensor.IsGraphOutput() && llvm::all_of(tensor.uses, [](const InputLink& use) {
           return use.user->Is<OutputLayer>();
         });
}

llvm::SmallVector<Layer*, 1> GetOutputLayerUsers(const Tensor& tensor) {
  llvm::SmallVector<Layer*, 1> users;
  for (const InputLink& use : tensor.uses) {
    if (use.user->Is<OutputLayer>()) users.push_back(use.user);
  }
  return users;
}

std::vector<Tensor*> CollectNonResultInputs(const LayerList& layers) {
  std::unordered_set<const Tensor*> seen;
  std::vector<Tensor*> tensors;
  CollectNonResultInputs(layers, seen, tensors);
  return tensors;
}

bool IsChannelwise(const Dimensions& a, const Dimensions& b) {
  if (a.Back() == kDynamic || b.IsDynamic()) return false;
  return HasSingleElement(b) || (b.Back() == a.Back() && b.GetNumElements64() == a.Back());
}

// Converts the axes of a tensor with `rank` extents to those of the same tensor with the four
// extents N, H, W and C. A backend needs them for a reduction that it computes with four extents.
// Returns nullptr if `axes` has no elements or no data.
Constant* MakeAxesConstant4D(Context& context, const Constant& axes, uint32_t rank) {
  llvm::SmallVector<int32_t, 4> result;
  for (int32_t axis : axes.GetValues<int32_t>()) {
    // Count the axis from the end, where -1 is the last axis. This number stays the same when axes
    // are added in front. For example, axis 0 of a matrix is -2, and becomes axis -2 + 4 = 2.
    const int32_t fromEnd = axis >= 0 ? axis - static_cast<int32_t>(rank) : axis;
    // This function doesn't refuse an invalid `axis` of `rank` or more. It becomes `axis - rank`:
    // axis 2 of a matrix, which has only the axes 0 and 1, becomes axis 0.
    const int32_t axis4D = fromEnd < 0 ? fromEnd + 4 : fromEnd;
    const bool isListed = llvm::is_contained(result, axis4D);
    if (!isListed) result.push_back(axis4D);
  }
  if (result.empty()) return nullptr;
  return context.CreateConstant<int32_t>({DataType::Int32, {static_cast<uint32_t>(result.size())}},
                                         result);
}

llvm::SmallVector<int32_t, 4> CountAxesFromFirst(const Layer& reduction) {
  const auto values = GetConstantValues<int32_t>(reduction.GetInput(operands::kAxes));
  llvm::SmallVector<int32_t, 4> axes(values.begin(), values.end());
  for (int32_t& axis : axes) {
    if (axis < 0) axis += reduction.GetInput(0)->shape.GetRank();
  }
  return axes;
}

// Returns the quantisation with `delta` added to each zero point. This is how the quantisation
// changes when signed elements are stored as unsigned ones, for example.
QuantInfo ShiftZeroPoints(const QuantInfo& quant, Context& context, int32_t delta) {
  const auto shift = [&](double zeroPoint) { return SaturatingCast<int32_t>(zeroPoint + delta); };
  if (!quant.HasVaryingOffsets()) {
    const int32_t shifted = shift(quant.GetZeroPoint());
    return QuantInfo(quant.GetScales(), shifted);
  }

  // There is a zero point for each channel. A QuantInfo refers to such an array without copying it,
  // so the context must keep it.
  auto shifted = context.AllocateArray<int32_t>(quant.GetZeroPoints().size());
  llvm::transform(quant.GetZeroPoints(), shifted.begin(), shift);
  return QuantInfo(quant.GetScales(), shifted);
}

// Returns true if any of `count` elements isn't zero. Supports integers and most floats, and ends
// the process for other types.
bool AnyNonZero(DataType type, const void* data, uint32_t count) {
  const auto any = [&]<typename T>(const T* values, auto isNonZero) {
    return std::any_of(values, values + count, isNonZero);
  };

  // Floats must be compared as numbers, because -0 is zero but not all of its bits are.
  switch (BaseType(type)) {
    case DataType::Float16:
    case DataType::DLFloat16:  // stored like Float16
      return any(static_cast<const uint16_t*>(data),
                 [](uint16_t half) { return Float16::ToFloat(half) != 0.0f; });
    case DataType::Float32:
      return any(static_cast<const float*>(data), [](float value) { return value != 0.0f; });
    case DataType::Double:
      return any(static_cast<const double*>(data), [](double value) { return value != 0.0; });
    default:
      break;
  }

  if (!IsInteger(type)) LogFatal(" Unsupported data type: {}", type);
  const auto* bytes = static_cast<const uint8_t*>(data);
  const size_t size = size_t{count} * GetDataTypeSize(type);

  // All bytes are zero if the first one is zero and each byte equals the next one. memcmp tells
  // that fast, since it compares many bytes at once.
  return size != 0 && (bytes[0] != 0 || std::memcmp(bytes, bytes + 1, size - 1) != 0);
}

bool HasNonZeroData(const Constant& constant) {
  return AnyNonZero(constant.shape.type, constant.data, constant.shape.GetNumElements());
}

// Returns true if every element of the constant stands for `value`, up to rounding. Backends use
// this to find exponents of 2, for example. All channels must have the same scale and zero point.
// Returns false for unsupported types.
bool HasOnlyValue(const Constant& constant, float value) {
  constexpr float kEpsilon = std::numeric_limits<float>::epsilon();
  const Shape& shape = constant.shape;
  if (shape.type == DataType::Float32) return AreAllElementsNear<float>(constant, value, kEpsilon);
  if (shape.type == DataType::Float16) {
    return AreAllElementsNear<Float16>(constant, value, kEpsilon);
  }
  if (!shape.IsQuantized()) return false;

  // All elements of a quantised constant must be the integer that stands for `value`.
  const float integer = std::round(value / shape.GetScale()) + shape.GetZeroPoint();
  switch (shape.type) {
    case DataType::Int8Symmetric:
    case DataType::Int8Asymmetric:
      return AreAllElementsNear<int8_t>(constant, integer, /*tolerance=*/0);
    case DataType::UInt8Asymmetric:
      return AreAllElementsNear<uint8_t>(constant, integer, /*tolerance=*/0);
    case DataType::Int16Symmetric:
      return AreAllElementsNear<int16_t>(constant, integer, /*tolerance=*/0);
    default:
      return false;
  }
}

bool MayBeEqual(const Dimensions& a, const Dimensions& b) {
  return std::equal(a.begin(), a.end(), b.begin(), b.end(),
                    [](uint32_t first, uint32_t second) { return MayBeEqual(first, second); });
}

// Returns the lowest and the highest number that an element of a tensor can stand for. All channels
// must have the same scale and zero point.
std::pair<double, double> GetRange(const Shape& shape) {
  if (IsFloat(shape.type)) {
    constexpr double kHighestFloat16 = 65504;
    const double highest = BaseType(shape.type) == DataType::Float16
                               ? kHighestFloat16
                               : std::numeric_limits<double>::infinity();
    return {-highest, highest};
  }

  // An integer `element` stands for `scale * (element - zeroPoint)`.
  const double numValues = std::ldexp(1, GetDataTypeBits(shape.type));
  const double lowestElement = IsSignedInteger(shape.type) ? -numValues / 2 : 0;
  const double lowest = lowestElement - shape.GetZeroPoint();
  const double highest = lowest + numValues - 1;
  return {shape.GetScale() * lowest, shape.GetScale() * highest};
}

bool IsWithinRange(const Shape& inner, const Shape& outer) {
  if (inner.IsPerChannelQuantized() || outer.IsPerChannelQuantized()) return false;
  const auto [innerLowest, innerHighest] = GetRange(inner);
  const auto [outerLowest, outerHighest] = GetRange(outer);
  const double tolerance = std::min(inner.GetScale(), outer.GetScale()) / 2;
  return innerLowest >= outerLowest - tolerance && innerHighest <= outerHighest + tolerance;
}

// Returns true if `predicate` holds for the scale of `a` and that of `b` in each channel.
bool CompareQuantScales(const Shape& a, const Shape& b,
                        const std::function<bool(float, float)>& predicate) {
  // A shape that isn't quantised per channel has the same scale for all channels.
  const auto aScales = a.quant.GetScales(), bScales = b.quant.GetScales();
  if (!a.IsPerChannelQuantized() && !b.IsPerChannelQuantized()) {
    return predicate(a.GetScale(), b.GetScale());
  }
  if (!a.IsPerChannelQuantized()) {
    return llvm::all_of(bScales, [&](float bScale) { return predicate(a.GetScale(), bScale); });
  }
  if (!b.IsPerChannelQuantized()) {
    return llvm::all_of(aScales, [&](float aScale) { return predicate(aScale, b.GetScale()); });
  }

  // Both have a scale for each channel. `b` must have one for every channel of `a`.
  if (bScales.size() < aScales.size()) return false;
  for (size_t channel = 0; channel < aScales.size(); ++channel) {
    if (!predicate(aScales[channel], bScales[channel])) return false;
  }
  return true;
}

bool IsBiasScaleExact(const Layer& layer) {
  const float inputScale = layer.GetInput(0)->shape.GetScale();
  return CompareQuantScales(layer.GetInput(operands::kWeights)->shape,
                            layer.GetInput(operands::kBias)->shape,
                            [&](float weightScale, float biasScale) {
                              return IsScaleEqual(inputScale * weightScale, biasScale);
                            });
}

// Returns true if the bias of the layer is constant, and its scale is nearly the product of the
// scales of input and weights. Then the bias can be added to the sum of their products as it is.
bool IsBiasScaleClose(const Layer& layer) {
  constexpr double kTolerance = 0.02;  // relative to the scale of the output
  if (!layer.GetConstBias()) return false;
  const float inputScale = layer.GetInput(0)->shape.GetScale();
  const float outputScale = layer.GetOutput()->shape.GetScale();
  return CompareQuantScales(
      layer.GetInput(operands::kWeights)->shape, layer.GetInput(operands::kBias)->shape,
      [&](float weightScale, float biasScale) {
        return std::abs(biasScale - inputScale * weightScale) / outputScale <= kTolerance;
      });
}

// Returns true if a backend can compute with the scales and zero points of the layer's tensors.
// They come from the caller of the library, so they can be anything.
bool HasSoundQuantisation(const Layer& layer) {
  // Only convolutions, fully connected layers and DequantizeLayers support a scale for each
  // channel. Any other layer would compute all channels with the scale of the first one.
  const bool supportsPerChannel = layer.Is<ConvolutionBase, DequantizeLayer>();
  const auto isSound = [=](const Tensor* tensor) {
    // Only 8-bit and 16-bit tensors are checked. A bias has 32 bits, and its scale follows from
    // those of input and weights.
    if (!tensor || !tensor->shape.IsQuantized() || GetDataTypeSize(tensor->shape.type) > 2) {
      return true;
    }
    const Shape& shape = tensor->shape;
    if (shape.IsPerChannelQuantized() && !supportsPerChannel) return false;

    // Scales must be positive, and zero points must be among the values that elements can have.
    const int32_t numValues = 1 << GetDataTypeBits(shape.type);
    const int32_t lowest = IsSignedInteger(shape.type) ? -numValues / 2 : 0;
    return llvm::all_of(shape.quant.GetScales(),
                        [](float scale) { return std::isnormal(scale) && scale > 0; }) &&
           llvm::all_of(shape.quant.GetZeroPoints(), [&](int32_t zeroPoint) {
             return lowest <= zeroPoint && zeroPoint < lowest + numValues;
           });
  };
  return llvm::all_of(layer.GetInputTensors(), isSound) &&
         llvm::all_of(layer.GetOutputs(), [&](const Tensor& result) { return isSound(&result); });
}

// Returns true if the layer reads or computes 32-bit integers with a scale other than 1. Backends
// that ignore such a scale must refuse the layer.
bool HasScaledIntegers(const Layer& layer) {
  const auto isScaled = [](const Tensor* tensor) {
    return tensor && tensor->shape.type == DataType::Int32Symmetric &&
           tensor->shape.GetScale() != 1;
  };

  // The scales of operands are only checked if operand 0 has 32-bit integers. If operand 0 has
  // 8-bit integers, for example, a 32-bit operand is the layer's bias, which may have any scale.
  const auto inputs = layer.GetInputTensors();
  const bool hasInt32Input =
      !inputs.empty() && inputs[0] && BaseType(inputs[0]->shape.type) == DataType::Int32;
  return (hasInt32Input && llvm::any_of(inputs, isScaled)) ||
         llvm::any_of(layer.GetOutputs(), [&](const Tensor& result) { return isScaled(&result); });
}

uint32_t GetDepthMultiplier(const Layer& layer) {
  return DivOrZero(layer.GetOutput()->shape.Back(), layer.GetInput(0)->shape.Back());
}

NNPadding GetComplementPadding(const Conv2DBase& layer) {
  const Shape& filter = layer.GetInput(operands::kWeights)->shape;
  const uint32_t height = filter[Dimensions::H], width = filter[Dimensions::W];
  const NNPadding& padding = layer.padding;
  return {height - 1 - padding.top, width - 1 - padding.right, height - 1 - padding.bottom,
          width - 1 - padding.left};
}

// Returns true if a 2-D convolution computes the second operand of the layer, and the first operand
// exists before this convolution runs: an earlier layer computes it, or it is an input or a
// constant. Returns false if the operands have different extents. ZUNA 3.0 can take the first
// operand straight from a convolution, so exchanging the operands helps if the result is true.
bool IsSecondOperandFromLaterConv(const ElementWiseBase& layer) {
  const Tensor *first = layer.GetFirstInput(), *second = layer.GetSecondInput();
  const Layer *firstProducer = first->GetProducer(), *convolution = second->GetProducer();
  if (!convolution || !convolution->Is<Conv2DBase>()) return false;
  if (first->shape.dims() != second->shape.dims()) return false;
  if (!firstProducer) return true;  // an input or a constant exists before any layer runs

  // The search below can find `firstProducer` and `convolution` only if they are in the same list
  // as `layer`.
  const LayerList* list = layer.GetOwner();
  if (!list || firstProducer->GetOwner() != list || convolution->GetOwner() != list) return false;

  // Search backwards from `layer`. Of `convolution` and `firstProducer`, the search first meets the
  // one that runs later, and ends there. So it needn't go through the whole graph, which can have
  // thousands of layers.
  for (auto position = LayerList::const_iterator(&layer); position != list->begin();) {
    --position;
    if (&*position == firstProducer) return false;
    if (&*position == convolution) return true;
  }
  return false;
}

bool HasResizeParameter(const Layer& layer) {
  return layer.Is<ResizeLayer>() && layer.annotations.Find(kResizeParameter);
}

float GetEpsilon(const LayerNormLayer& layer) {
  const AnnotationValue* epsilon = layer.annotations.Find(kEpsilon);
  return epsilon ? static_cast<float>(epsilon->number) : 0;
}

// Some annotations of layers are about the whole graph, such as the group to which it belongs.
// Returns the value of such an annotation, if all layers that have it agree. Returns std::nullopt
// if none has it. Also returns std::nullopt, and logs a WARNING, if they don't agree or if a value
// isn't of the kind `kind`.
std::optional<int64_t> GetConsistentAnnotation(const Graph& graph, std::string_view name,
                                               AnnotationKind kind) {
  std::optional<int64_t> common;
  for (const Layer& layer : graph) {
    const AnnotationValue* value = layer.annotations.Find(name);
    if (!value) continue;

    if (value->kind != kind) {
      LogWarning("Failed to assert {} to be a quiren::qir::Attr{}", name,
                 kind == AnnotationKind::Int64 ? "Int64" : "Uint32");
      return std::nullopt;
    }
    if (common.value_or(value->integer) != value->integer) {
      LogWarning("{} has inconsistent values in graph", name);
      return std::nullopt;
    }
    common = value->integer;
  }
  return common;
}

// Returns the target on which the layer should run, and the layer's group, as far as its
// annotations tell.
LayerPlanInfo GetLayerPlanInfo(const Layer& layer) {
  LayerPlanInfo info;
  if (const auto* plan = layer.annotations.Find("executionPlan")) info.target = plan->GetTarget();
  if (const auto* group = layer.annotations.Find("groupId")) {
    info.groupId = static_cast<int32_t>(group->integer);
    info.hasGroup = group->integer >= 0;
  }
  return info;
}

}  // namespace quiren::qir
