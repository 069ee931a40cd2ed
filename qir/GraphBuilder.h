#pragma once

#include "qir/Graph.h"

namespace quiren::qir {

// Returns the bias of a layer with weights: `bias` itself, or a new constant of zeros if `bias` is
// nullptr or an invalid tensor. The bias has an element for each channel of the layer's result,
// whose shape is `result`. Returns nullptr if Context::CreateFilledConstant can't make the zeros,
// for example because the number of channels isn't known yet.
Tensor* MakeBiasTensor(Context& context, const Shape& result, const Tensor* input,
                       const Tensor* weights, Tensor* bias);

// Creates layers and inserts them into a list, one after the other.
//
//   GraphBuilder builder(graph);
//   auto* relu = builder.Create<ReLULayer>(conv->GetOutput()->shape, {conv->GetOutput()});
class GraphBuilder {
 public:
  // Without a position, layers are added to the end of the list.
  explicit GraphBuilder(Graph& graph) : GraphBuilder(graph.GetContext(), graph) {}
  GraphBuilder(Context& context, LayerList& list, const LayerOrigin* origin = nullptr)
      : GraphBuilder(context, list, list.end(), origin) {}
  GraphBuilder(Context& context, LayerList& list, LayerList::iterator position,
               const LayerOrigin* origin)
      : context(context), origin(origin), list_(&list), position_(position) {}
  // Return a builder that inserts layers next to `layer` and gives them the same origin.
  static GraphBuilder Before(Context& context, Layer& layer) {
    return GraphBuilder(context, *layer.GetOwner(), PositionOf(&layer), layer.origin);
  }
  static GraphBuilder After(Context& context, Layer& layer) {
    return GraphBuilder(context, *layer.GetOwner(), ++PositionOf(&layer), layer.origin);
  }

  // Creates a layer of the kind T and returns it. Optional operands at the end of `inputs` can be
  // left out. `parameters` are those of Context::CreateLayer.
  //
  // A FullyConnectedLayer always has a bias: if none is given, MakeBiasTensor makes one. Returns
  // nullptr if it can't.
  template <typename T, typename... Parameters>
  T* Create(llvm::ArrayRef<Shape> results, llvm::ArrayRef<Tensor*> inputs,
            Parameters&&... parameters) {
    llvm::SmallVector<Tensor*, 8> operands(inputs.begin(), inputs.end());
    if constexpr (T::kNumInputs != kAnyNumber) operands.resize(T::kNumInputs);
    if constexpr (T::kKind == LayerKind::FullyConnectedLayer) {
      operands[2] = MakeBiasTensor(context, results[0], operands[0], /*weights=*/operands[1],
                                   /*bias=*/operands[2]);
      if (!operands[2]) return nullptr;
    }
    if constexpr (T::kKind == LayerKind::PadLayer) {
      // Operand 2 is the value of the padding.
      if (!operands[2] || operands[2]->IsInvalid()) operands[2] = GetPlaceholder();
    }
    return Insert(
        context.CreateLayer<T>(results, operands, std::forward<Parameters>(parameters)...));
  }

  // Inserts a layer that was made without this builder, and gives it the builder's origin.
  template <typename T>
  T* Insert(LayerPtr<T> layer) {
    layer->origin = origin;
    return list_->InsertBefore(position_, std::move(layer));
  }

  // Returns the invalid tensor that stands for operands which are left out.
  Tensor* GetPlaceholder() {
    if (!placeholder_) placeholder_ = context.CreateInvalidTensor();
    return placeholder_;
  }

  Context& context;
  const LayerOrigin* origin;  // given to each layer that is inserted

 private:
  LayerList* list_;
  LayerList::iterator position_;
  Tensor* placeholder_ = nullptr;
};

// Returns a tensor with `count` channels of `input`, from the channel `first` on. The channels are
// the last axis. If `input` is a constant with data, the tensor is a new constant, and otherwise
// the result of a new SliceLayer.
//
// The tensor has the scales and zero points of the whole `input`. If these differ along the last
// axis, the caller must set those of the chosen channels.
Tensor* SliceChannels(GraphBuilder& builder, Tensor* input, uint32_t first, uint32_t count);

}  // namespace quiren::qir
