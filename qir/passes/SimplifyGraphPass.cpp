#include "qir/LayerQueries.h"
#include "qir/Rewrite.h"
#include "qir/passes/Passes.h"

namespace quiren::qir {
namespace {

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

// Extents that aren't 1 keep their order.
bool KeepsElementOrder(llvm::ArrayRef<int32_t> permutation, const Dimensions& result) {
  int32_t last = -1;
  for (size_t i = 0; i < permutation.size(); ++i) {
    if (result[i] == 1) continue;
    if (permutation[i] < last) return false;
    last = permutation[i];
  }
  return !permutation.empty();
}

bool IsIdentity(llvm::ArrayRef<int32_t> permutation) {
  for (size_t i = 0; i < permutation.size(); ++i) {
    if (permutation[i] != static_cast<int32_t>(i)) return false;
  }
  return !permutation.empty();
}

bool ReversesAnAxis(llvm::ArrayRef<int32_t> strides, const Dimensions& result) {
  for (size_t i = 0; i < strides.size(); ++i) {
    if (strides[i] < 0 && result[i] > 1) return true;
  }
  return strides.empty();
}

// Whether those that read the result may as well read operand 0.
bool CanBeSkipped(const Layer& layer) {
  const auto keepsType = [&] { return layer.GetInput(0)->shape == layer.GetOutput()->shape; };
  // Two unknown extents compare as equal.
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
    case LayerKind::SliceLayer:
      return keepsStaticType();
    case LayerKind::StridedSliceLayer:
      return keepsStaticType() && !ReversesAnAxis(operand(2), layer.GetOutput()->shape);
    case LayerKind::AvgPool2DLayer:
    case LayerKind::MaxPool2DLayer:
    case LayerKind::MinPool2DLayer:
    case LayerKind::AvgPool3DLayer:
    case LayerKind::MaxPool3DLayer:
    case LayerKind::MinPool3DLayer:
      return keepsType() && IsUnitPool(layer);
    case LayerKind::PadLayer:
      return keepsType() && IsAllZero(operand(1));
    case LayerKind::TransposeLayer:
      return keepsType() && IsIdentity(operand(1));
    default:
      return false;
  }
}

// The layer that computes operand 0, if nothing else reads it and it is a T.
template <typename T>
const T* GetOwnProducer(const Layer& layer) {
  const Tensor* tensor = layer.GetInput(0);
  const Layer* producer = tensor->GetProducer();
  return producer && tensor->HasSingleUse() ? producer->As<T>() : nullptr;
}

// The tensor that holds what the layer would make, or null.
Tensor* FindSameData(Layer& layer) {
  if (CanBeSkipped(layer)) return layer.GetInput(0);
  const auto* first =
      layer.Is<RequantizeLayer>() ? GetOwnProducer<RequantizeLayer>(layer) : nullptr;
  const Shape& result = layer.GetOutput()->shape;
  const bool cancelOut = first && first->GetInput(0)->shape == result &&
                         IsWithinRange(result, first->GetOutput()->shape);
  return cancelOut ? first->GetInput(0) : nullptr;
}

class SimplifyGraphRewriter : public LayerRewriter {
 public:
  SimplifyGraphRewriter(Module& module, const SupportQuery& isSupported)
      : LayerRewriter(module.context), module_(module), isSupported_(isSupported) {}

  // Whether the only reader of a reshape's result can reshape its input instead.
  bool IsReshapedAgain(const Layer& layer) const {
    if (!layer.Is<ReshapeLayer>() || !layer.GetOutput()->HasSingleUse()) return false;
    const Layer& next = *layer.GetOutput()->uses.begin()->user;
    Graph candidate(module_);
    return next.Is<ReshapeLayer>() &&
           MakeIfTaken<ReshapeLayer>({&layer, &next}, layer.GetInput(0), candidate);
  }

  void VisitQuantizeLayer(const QuantizeLayer& layer) override {
    const auto* dequantize = GetOwnProducer<DequantizeLayer>(layer);
    if (!dequantize) return;
    ReplaceIfTaken<RequantizeLayer>({dequantize, &layer}, dequantize->GetInput(0));
  }

  void VisitTransposeLayer(const TransposeLayer& layer) override {
    const Shape& result = layer.GetOutput()->shape;
    if (result.IsDynamic() ||
        !KeepsElementOrder(GetConstantValues<int32_t>(layer.GetInput(1)), result)) {
      return;
    }
    ReplaceIfTaken<ReshapeLayer>({&layer}, layer.GetInput(0));
  }

  // When the network wants UInt8 anyway, the soft-max works in it, and the conversion of its result
  // cancels out.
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
  // One layer for several.
  template <typename T>
  bool MakeIfTaken(std::initializer_list<const Layer*> layers, Tensor* input,
                   Graph& candidate) const {
    GraphBuilder(candidate).Create<T>((*std::prev(layers.end()))->GetOutput()->shape, input);
    return !isSupported_ || isSupported_(layers, candidate);
  }
  template <typename T>
  void ReplaceIfTaken(std::initializer_list<const Layer*> layers, Tensor* input) {
    Graph candidate(module_);
    if (!MakeIfTaken<T>(layers, input, candidate)) return;
    expansion->layers.SpliceAll(expansion->layers.end(), candidate);
  }
  GraphBuilder GetBuilder() { return GraphBuilder(context, expansion->layers); }
  Shape ToUInt8(const Shape& shape) {
    return {DataType::UInt8Asymmetric, shape, ShiftZeroPoints(shape.quant, context, 128)};
  }

  Module& module_;
  const SupportQuery& isSupported_;
};

}  // namespace

bool SimplifyGraphPass::Run(Graph& graph) {
  SimplifyGraphRewriter rewriter(graph.module, isSupported);
  for (auto position = graph.begin(); position != graph.end();) {
    Layer& layer = *position++;
    Tensor* same = layer.HasSingleOutput() ? FindSameData(layer) : nullptr;
    if (rewriter.IsReshapedAgain(layer)) same = layer.GetInput(0);
    if (same && !HasResizeParameter(layer)) {
      layer.GetOutput()->ReplaceAllUsesWith(same);
    } else {
      Expansion expansion = ExpandLayerRecursively(rewriter, layer);
      if (!ReplaceLayerWith(layer, expansion.layers, expansion.results,
                            /*copyAnnotations=*/false)) {
        continue;
      }
    }
    graph.Erase(&layer);
  }
  return true;
}

}  // namespace quiren::qir
