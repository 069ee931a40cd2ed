#include <llvm/ADT/STLExtras.h>

#include "common/Arithmetic.h"
#include "qir/Layers.h"

namespace quiren::qir {
namespace {

// The extent in the NHWC view; 0 when the tensor is missing or has fewer extents.
uint32_t GetExtent(const Tensor* tensor, Dimensions::Index i) {
  return tensor && i < tensor->shape.GetRank() ? tensor->shape[i] : 0;
}

uint32_t GetRank(const Tensor* tensor) { return tensor ? tensor->shape.GetRank() : 0; }

double GetScaling(const Layer& layer, Dimensions::Index i) {
  const uint32_t in = GetExtent(layer.GetInput(0), i);
  const uint32_t out = GetExtent(layer.GetOutput(), i);
  if (in == kDynamic || out == kDynamic) return kDynamic;
  return in == 0 ? 0 : static_cast<double>(out) / in;
}

template <typename T>
void Derive(T& layer) {
  if constexpr (requires { layer.axis; }) {
    if (static_cast<int32_t>(layer.axis) < 0) layer.axis += GetRank(layer.GetTensorOfAxis());
  }
  if constexpr (requires { layer.heightScaling; }) {
    layer.heightScaling = GetScaling(layer, Dimensions::H);
    layer.widthScaling = GetScaling(layer, Dimensions::W);
  }
}

void Derive(GroupConv2DLayer& layer) {
  layer.numGroups = DivOrZero(GetExtent(layer.GetInput(0), Dimensions::C),
                              GetExtent(layer.GetInput(1), Dimensions::C));
}

void Derive(Conv3DLayer& layer) {
  const auto getChannels = [](const Tensor* tensor) { return tensor ? tensor->shape.Back() : 0; };
  layer.numGroups = DivOrZero(getChannels(layer.GetInput(0)), getChannels(layer.GetInput(1)));
}

void Derive(TransposeConv2DVariant& layer) { layer.dilationRate = {1, 1}; }

void Derive(InstanceNormLayer& layer) { layer.perChannel = GetRank(layer.GetInput(1)) != 0; }

// These axes are kept counted from the end, unless they are the first.
void Derive(LayerNormLayer& layer) {
  const auto rank = static_cast<int32_t>(GetRank(layer.GetInput(0)));
  for (int32_t* axis : {&layer.beginNormAxis, &layer.beginParamsAxis}) {
    if (*axis > 0) *axis -= rank;
  }
}

}  // namespace

const char* GetLayerKindName(LayerKind kind) {
  static constexpr const char* kNames[] = {
#define LAYER(id, name, family, inputs, results, params) #name,
#include "qir/LayerKinds.def"
  };
  return kNames[static_cast<uint16_t>(kind)];
}

llvm::MutableArrayRef<InputLink> Layer::GetInputs() const {
  if (auto* composite = As<CompositeLayer>()) [[unlikely]] {
    return composite->layers.empty() ? llvm::MutableArrayRef<InputLink>()
                                     : composite->layers.front().GetInputs();
  }
  return {inputs_, numInputs_};
}

llvm::MutableArrayRef<OpResult> Layer::GetOutputs() const {
  if (auto* composite = As<CompositeLayer>()) [[unlikely]] {
    return composite->layers.empty() ? llvm::MutableArrayRef<OpResult>()
                                     : composite->layers.back().GetOutputs();
  }
  return {results_, numResults_};
}

llvm::SmallVector<Tensor*, 4> Layer::GetInputTensors() const {
  llvm::SmallVector<Tensor*, 4> tensors;
  for (const InputLink& input : GetInputs()) tensors.push_back(input.Get());
  return tensors;
}

llvm::SmallVector<Shape, 1> Layer::GetOutputTypes() const {
  llvm::SmallVector<Shape, 1> types;
  for (const OpResult& result : GetOutputs()) types.push_back(result.shape);
  return types;
}

Constant* Layer::GetConstBias() const { return AsConstant(GetInput(2)); }

bool Layer::UseHybridQuant() const {
  return IsFloat(GetInput(0)->shape.type) && GetInput(1)->shape.IsQuantized();
}

const Tensor* Layer::GetTensorOfAxis() const {
  return Is<ConcatLayer, PackLayer>() ? GetOutput() : GetInput(0);
}

bool Layer::HasDynamicOutput() const {
  // How many boxes these find depends on the picture.
  if (Is<BoxNmsLimitLayer, GenerateProposalsLayer>()) return true;
  return llvm::any_of(GetOutputs(),
                      [](const OpResult& result) { return result.shape.IsDynamic(); });
}

void Layer::DeriveParameters() {
  Dispatch(*this, [](auto& layer) { Derive(layer); });
}

void LayerDeleter::operator()(Layer* layer) const {
  // Operands first: a layer may read a result of its own list that goes with it.
  for (uint32_t i = 0; i < layer->numInputs_; ++i) layer->inputs_[i].~InputLink();
  for (uint32_t i = 0; i < layer->numResults_; ++i) layer->results_[i].~OpResult();
  Dispatch(*layer, []<typename T>(T& concrete) { concrete.~T(); });
}

LayerList::iterator LayerList::Erase(Layer* layer) {
  iterator next = ++PositionOf(layer);
  Remove(layer);
  return next;
}

LayerPtr<> LayerList::Remove(Layer* layer) {
  Unlink(layer);
  return LayerPtr<>(layer);
}

void LayerList::Clear() {
  while (!empty()) Erase(&back());  // users before what they use
}

void LayerList::TransferLayers(iterator position, LayerList& source, iterator first,
                               iterator last) {
  if (position == last) return;
  while (first != last) MoveBefore(position, source, &*first++);
}

void LayerList::MoveBefore(iterator position, LayerList& source, Layer* layer) {
  if (position.node() == layer || position.node() == layer->next) return;
  source.Unlink(layer);
  Link(position.node(), layer);
}

void LayerList::SpliceAll(iterator position, LayerList& source) {
  if (&source != this) TransferLayers(position, source, source.begin(), source.end());
}

void LayerList::Link(LayerNode* position, Layer* layer) {
  layer->previous = position->previous;
  layer->next = position;
  layer->previous->next = layer;
  position->previous = layer;
  layer->owner_ = this;
  ++size_;
}

void LayerList::Unlink(Layer* layer) {
  layer->previous->next = layer->next;
  layer->next->previous = layer->previous;
  layer->previous = layer->next = nullptr;
  layer->owner_ = nullptr;
  --size_;
}

}  // namespace quiren::qir
