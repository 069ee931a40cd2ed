#include "qir/LayerQueries.h"
#include "qir/Rewrite.h"
#include "qir/passes/Int8Constant.h"
#include "qir/passes/Passes.h"

namespace quiren::qir {
namespace {

constexpr uint32_t kPaddings = 1;     // operand of a pad
constexpr uint32_t kPermutation = 1;  // operand of a transpose
constexpr uint32_t kStrides = 2;      // operand of a strided slice

// Returns true if the windows of the pool are single elements, and the pool skips none. The
// average, minimum or maximum of a window then equals its element.
bool IsUnitPool(const Layer& layer) {
  if (const auto* pool = layer.As<Pool2DBase>()) {
    return pool->filterShape == NNSize{1, 1} && pool->stride == NNSize{1, 1} &&
           !pool->padding.IsNonZero();
  }
  const auto* pool = layer.As<Pool3DBase>();
  return pool->filterShape == NNSize3D{1, 1, 1} && pool->stride == NNSize3D{1, 1, 1} &&
         pool->padding == NNPadding3D();
}

bool IsAllZero(llvm::ArrayRef<int32_t> values) {
  return !values.empty() && llvm::all_of(values, [](int32_t value) { return value == 0; });
}

// Returns true if a transpose leaves the elements in the same order in memory. It does if it only
// moves axes with the extent 1.
bool KeepsElementOrder(llvm::ArrayRef<int32_t> permutation, const Dimensions& result) {
  int32_t lastAxis = -1;  // of the input, without those that have the extent 1
  for (size_t i = 0; i < permutation.size(); ++i) {
    if (result[i] == 1) continue;
    if (permutation[i] < lastAxis) return false;
    lastAxis = permutation[i];
  }
  return !permutation.empty();
}

bool IsIdentity(llvm::ArrayRef<int32_t> permutation) {
  for (size_t i = 0; i < permutation.size(); ++i) {
    if (permutation[i] != static_cast<int32_t>(i)) return false;
  }
  return !permutation.empty();
}

// Returns true if a strided slice may reverse the order of elements along an axis. If `strides` is
// empty, they aren't constant, so it may.
bool MayReverseAnAxis(llvm::ArrayRef<int32_t> strides, const Dimensions& result) {
  for (size_t i = 0; i < strides.size(); ++i) {
    if (strides[i] < 0 && result[i] > 1) return true;
  }
  return strides.empty();
}

// Returns true if the result of the layer always equals its operand 0, so that the layer isn't
// needed.
bool CanBeSkipped(const Layer& layer) {
  const auto keepsType = [&] { return layer.GetInput(0)->shape == layer.GetOutput()->shape; };

  // Dynamic extents compare as equal, even if they differ when the network runs. A resize or a
  // slice can change such an extent, so these layers can only be skipped if all extents are known.
  const auto keepsStaticType = [&] { return keepsType() && !layer.GetOutput()->shape.IsDynamic(); };
  const auto operand = [&](uint32_t i) { return GetConstantValues<int32_t>(layer.GetInput(i)); };
  switch (layer.GetKind()) {
    case LayerKind::IdentityLayer:
      return true;
    case LayerKind::RequantizeLayer:
    case LayerKind::CastLayer:
    case LayerKind::ReshapeLayer:
    case LayerKind::SplitLayer:
      return keepsType();
    case LayerKind::ConcatLayer:
      return layer.GetNumInputs() == 1 && keepsType();
    case LayerKind::ResizeLayer:
      // With the annotation "ResizeParameter", the result is only a part of the resized image. So
      // it differs from the operand, even if it has the same shape.
      return keepsStaticType() && !HasResizeParameter(layer);
    case LayerKind::SliceLayer:
      return keepsStaticType();
    case LayerKind::StridedSliceLayer:
      return keepsStaticType() && !MayReverseAnAxis(operand(kStrides), layer.GetOutput()->shape);
    case LayerKind::AvgPool2DLayer:
    case LayerKind::MaxPool2DLayer:
    case LayerKind::MinPool2DLayer:
    case LayerKind::AvgPool3DLayer:
    case LayerKind::MaxPool3DLayer:
    case LayerKind::MinPool3DLayer:
      return keepsType() && IsUnitPool(layer);
    case LayerKind::PadLayer:
      return keepsType() && IsAllZero(operand(kPaddings));
    case LayerKind::TransposeLayer:
      return keepsType() && IsIdentity(operand(kPermutation));
    default:
      return false;
  }
}

// Returns the layer that computes operand 0 if it is a T and no other layer reads its result, else
// nullptr.
template <typename T>
const T* GetExclusiveProducer(const Layer& layer) {
  const Tensor* tensor = layer.GetInput(0);
  const Layer* producer = tensor->GetProducer();
  return producer && tensor->HasSingleUse() ? producer->As<T>() : nullptr;
}

// Two requantisations cancel each other out, except for rounding, if the second one leads back to
// the original type, and if the range of the type in between includes that of the original type.
// Returns the original tensor if `layer` is the second one of such a pair, and the only layer that
// reads the result of the first one. Else returns nullptr.
Tensor* FindTensorBeforeRoundTrip(const Layer& layer) {
  if (!layer.Is<RequantizeLayer>()) return nullptr;

  // No other layer may read the result of the first RequantizeLayer.
  const auto* first = GetExclusiveProducer<RequantizeLayer>(layer);
  if (!first) return nullptr;

  Tensor* original = first->GetInput(0);
  const Shape& typeInBetween = first->GetOutput()->shape;
  const Shape& finalType = layer.GetOutput()->shape;
  const bool leadsBack = original->shape == finalType;
  const bool cancelOut = leadsBack && IsWithinRange(/*inner=*/finalType, /*outer=*/typeInBetween);
  return cancelOut ? original : nullptr;
}

// Returns a tensor that equals the result of the layer, except for rounding, so that other layers
// can read it instead. Returns nullptr if there is none.
Tensor* FindEqualTensor(Layer& layer) {
  if (!layer.HasSingleOutput()) return nullptr;
  if (CanBeSkipped(layer)) return layer.GetInput(0);
  return FindTensorBeforeRoundTrip(layer);
}

// Replaces layers by simpler ones if `isSupported` allows it. Only VisitSoftMaxLayer replaces a
// layer without asking.
class SimplifyGraphRewriter : public LayerRewriter {
 public:
  SimplifyGraphRewriter(Module& module, const SupportQuery& isSupported)
      : LayerRewriter(module.context), module_(module), isSupported_(isSupported) {}

  // Returns true if the layer is a reshape that isn't needed, because only another reshape reads
  // its result, and can read its input instead.
  bool IsNeedlessReshape(const Layer& layer) const {
    if (!layer.Is<ReshapeLayer>() || !layer.GetOutput()->HasSingleUse()) return false;
    const Layer& next = *layer.GetOutput()->uses.begin()->user;
    Graph candidate(module_);
    return next.Is<ReshapeLayer>() &&
           CreateIfSupported<ReshapeLayer>({&layer, &next}, layer.GetInput(0), candidate);
  }

  void VisitQuantizeLayer(const QuantizeLayer& layer) override {
    const auto* dequantize = GetExclusiveProducer<DequantizeLayer>(layer);
    // A model can state another type than floats for the result of the DequantizeLayer, such as
    // booleans. That changes the numbers, so a RequantizeLayer would give other ones.
    if (!dequantize || !IsFloat(dequantize->GetOutput()->shape.type)) return;
    ReplaceIfSupported<RequantizeLayer>({dequantize, &layer}, dequantize->GetInput(0));
  }

  void VisitTransposeLayer(const TransposeLayer& layer) override {
    const Shape& result = layer.GetOutput()->shape;
    if (result.IsDynamic() ||
        !KeepsElementOrder(GetConstantValues<int32_t>(layer.GetInput(kPermutation)), result)) {
      return;
    }
    ReplaceIfSupported<ReshapeLayer>({&layer}, layer.GetInput(0));
  }

  // If an Int8 soft-max is followed by a RequantizeLayer to UInt8 for an output of the graph, lets
  // the soft-max compute with UInt8. A new RequantizeLayer then converts the UInt8 result to Int8,
  // and the old one converts it back to UInt8. These two layers normally cancel each other out.
  void VisitSoftMaxLayer(const SoftMaxLayer& layer) override {
    Tensor* input = layer.GetInput(0);
    const Tensor* output = layer.GetOutput();
    if (input->shape.type != DataType::Int8Asymmetric || !output->HasSingleUse()) return;
    const auto* requantize = output->uses.begin()->user->As<RequantizeLayer>();
    if (!requantize || !requantize->GetOutput()->IsGraphOutput() ||
        requantize->GetOutput()->shape.type != DataType::UInt8Asymmetric) {
      return;
    }

    GraphBuilder builder = GetBuilder();
    auto* toUInt8 = builder.Create<RequantizeLayer>(ToUInt8(input->shape), input);
    auto* softMax = builder.Create<SoftMaxLayer>(ToUInt8(output->shape), toUInt8->GetOutput(),
                                                 layer.beta, layer.axis);
    builder.Create<RequantizeLayer>(output->shape, softMax->GetOutput());
  }

 private:
  // Adds a layer of class T to `candidate` that computes the same from `input` as the chain
  // `layers`. Returns true if it may replace them.
  template <typename T>
  bool CreateIfSupported(std::initializer_list<const Layer*> layers, Tensor* input,
                         Graph& candidate) const {
    const Layer& last = **std::prev(layers.end());
    GraphBuilder(candidate).Create<T>(last.GetOutput()->shape, input);
    return !isSupported_ || isSupported_(layers, candidate);
  }

  // Replaces the visited layer, the last one of `layers`, by a layer of class T that reads `input`,
  // if `isSupported` allows it. The other layers stay. Another pass can erase them if no layer
  // reads their results.
  template <typename T>
  void ReplaceIfSupported(std::initializer_list<const Layer*> layers, Tensor* input) {
    Graph candidate(module_);
    if (!CreateIfSupported<T>(layers, input, candidate)) return;
    expansion->layers.SpliceAll(expansion->layers.end(), candidate);
  }
  GraphBuilder GetBuilder() { return GraphBuilder(context, expansion->layers); }
  Shape ToUInt8(const Shape& shape) {
    return {DataType::UInt8Asymmetric, shape, ShiftZeroPoints(shape.quant, context, kUInt8Offset)};
  }

  Module& module_;
  const SupportQuery& isSupported_;
};

}  // namespace

// Removes layers that change nothing, and replaces some combinations of layers by simpler ones.
bool SimplifyGraphPass::Run(Graph& graph) {
  SimplifyGraphRewriter rewriter(graph.module, isSupported);
  for (auto position = graph.begin(); position != graph.end();) {
    Layer& layer = *position++;

    // Erase the layer if the layers behind it can read another tensor instead of its result.
    Tensor* substitute = nullptr;
    if (rewriter.IsNeedlessReshape(layer)) {
      substitute = layer.GetInput(0);  // its only reader is another reshape
    } else {
      substitute = FindEqualTensor(layer);
    }
    if (substitute) {
      layer.GetOutput()->ReplaceAllUsesWith(substitute);
      graph.Erase(&layer);
      continue;
    }

    // Otherwise, replace the layer by others, if the rewriter knows any.
    Expansion expansion = ExpandLayerRecursively(rewriter, layer);
    const bool isReplaced =
        ReplaceLayerWith(layer, expansion.layers, expansion.results, /*copyAnnotations=*/false);
    if (isReplaced) graph.Erase(&layer);
  }
  return true;
}

}  // namespace quiren::qir
