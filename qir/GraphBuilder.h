#pragma once

#include "qir/Graph.h"

namespace quiren::qir {

// A bias for a layer with this result: `bias` itself when it is there, else zeros that fit the
// quantisation of input and weights. Null when the number of channels isn't known.
Tensor* MakeBiasTensor(Context& context, const Shape& result, const Tensor* input,
                       const Tensor* weights, Tensor* bias);

// Creates layers and puts each behind the one before it.
//
//   GraphBuilder builder(graph);
//   auto* relu = builder.Create<ReLULayer>(conv->GetOutput()->shape, {conv->GetOutput()});
class GraphBuilder {
 public:
  // At the end of the list.
  explicit GraphBuilder(Graph& graph) : GraphBuilder(graph.GetContext(), graph) {}
  GraphBuilder(Context& context, LayerList& list, const LayerOrigin* origin = nullptr)
      : GraphBuilder(context, list, list.end(), origin) {}
  GraphBuilder(Context& context, LayerList& list, LayerList::iterator position,
               const LayerOrigin* origin)
      : context(context), origin(origin), list_(&list), position_(position) {}
  // Next to a layer of the list, with its origin.
  static GraphBuilder Before(Context& context, Layer& layer) {
    return GraphBuilder(context, *layer.GetOwner(), PositionOf(&layer), layer.origin);
  }
  static GraphBuilder After(Context& context, Layer& layer) {
    return GraphBuilder(context, *layer.GetOwner(), ++PositionOf(&layer), layer.origin);
  }

  // `parameters` as for Context::CreateLayer. A fully connected layer without a bias gets one of
  // zeros, a pad without a value the placeholder. Null when that bias can't be made.
  template <typename T, typename... Parameters>
  T* Create(llvm::ArrayRef<Shape> results, llvm::ArrayRef<Tensor*> inputs,
            Parameters&&... parameters) {
    llvm::SmallVector<Tensor*, 8> operands(inputs.begin(), inputs.end());
    if constexpr (T::kNumInputs != kAnyNumber) operands.resize(T::kNumInputs);
    if constexpr (T::kKind == LayerKind::FullyConnectedLayer) {
      operands[2] = MakeBiasTensor(context, results[0], operands[0], operands[1], operands[2]);
      if (!operands[2]) return nullptr;
    }
    if constexpr (T::kKind == LayerKind::PadLayer) {
      if (!operands[2] || operands[2]->IsInvalid()) operands[2] = GetPlaceholder();
    }
    return Insert(
        context.CreateLayer<T>(results, operands, std::forward<Parameters>(parameters)...));
  }

  // Takes over a layer made elsewhere.
  template <typename T>
  T* Insert(LayerPtr<T> layer) {
    layer->origin = origin;
    return list_->InsertBefore(position_, std::move(layer));
  }

  // One tensor for all operands that this builder's layers leave out.
  Tensor* GetPlaceholder() {
    if (!placeholder_) placeholder_ = context.CreateInvalidTensor();
    return placeholder_;
  }

  Context& context;
  const LayerOrigin* origin;  // of every layer made from now on

 private:
  LayerList* list_;
  LayerList::iterator position_;
  Tensor* placeholder_ = nullptr;
};

// `count` channels from `first` on, the last axis. A constant is cut at once, anything else by a
// new layer. The quantisation stays: where its axis is this one, it is up to the caller.
Tensor* SliceChannels(GraphBuilder& builder, Tensor* input, uint32_t first, uint32_t count);

}  // namespace quiren::qir
