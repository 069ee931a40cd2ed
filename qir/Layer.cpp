#include <llvm/ADT/STLExtras.h>

#include "common/Arithmetic.h"
#include "qir/Layers.h"
#include "qir/Operands.h"

namespace quiren::qir {
namespace {

// Returns the extent along an axis, or 0 if the tensor is nullptr or has too few axes.
uint32_t GetExtent(const Tensor* tensor, Dimensions::Index axis) {
  return tensor && axis < tensor->shape.GetRank() ? tensor->shape[axis] : 0;
}

uint32_t GetRank(const Tensor* tensor) { return tensor ? tensor->shape.GetRank() : 0; }

// Returns how many times larger the result is than the input along an axis. Returns kDynamic if
// that isn't known yet, and 0 if the input has no such axis.
double GetScaling(const Layer& layer, Dimensions::Index axis) {
  const uint32_t input = GetExtent(layer.GetInput(0), axis);
  const uint32_t output = GetExtent(layer.GetOutput(), axis);
  if (input == kDynamic || output == kDynamic) return kDynamic;
  return input == 0 ? 0 : static_cast<double>(output) / input;
}

// Computes the derived parameters of a layer. If the parameter `axis` is negative, it counts from
// the end, and is changed to count from the first axis. Some kinds of layers have a function Derive
// of their own below.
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

// The input's channels are divided among the groups, and a filter has the channels of one group.
void Derive(GroupConv2DLayer& layer) {
  layer.numGroups = DivOrZero(GetExtent(layer.GetInput(0), Dimensions::C),
                              GetExtent(layer.GetInput(operands::kWeights), Dimensions::C));
}

// A 3-D convolution can have groups as well: the filter then has fewer channels than the input.
void Derive(Conv3DLayer& layer) {
  const auto getChannels = [](const Tensor* tensor) { return tensor ? tensor->shape.Back() : 0; };
  layer.numGroups =
      DivOrZero(getChannels(layer.GetInput(0)), getChannels(layer.GetInput(operands::kWeights)));
}

// The dilation of this kind is always 1.
void Derive(TransposeConv2DVariant& layer) { layer.dilationRate = {1, 1}; }

void Derive(InstanceNormLayer& layer) {
  layer.perChannel = GetRank(layer.GetInput(operands::kGamma)) != 0;
}

// Unlike the axes of other layers, those of a LayerNormLayer are counted from the end, where -1 is
// the last one. Only 0, the first axis, stays as it is.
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

Constant* Layer::GetConstBias() const { return AsConstant(GetInput(operands::kBias)); }

bool Layer::UseHybridQuant() const {
  return IsFloat(GetInput(0)->shape.type) && GetInput(operands::kWeights)->shape.IsQuantized();
}

const Tensor* Layer::GetTensorOfAxis() const {
  return Is<ConcatLayer, PackLayer>() ? GetOutput() : GetInput(0);
}

bool Layer::HasDynamicOutput() const {
  // How many boxes these layers find depends on the image.
  if (Is<BoxNmsLimitLayer, GenerateProposalsLayer>()) return true;
  return llvm::any_of(GetOutputs(),
                      [](const OpResult& result) { return result.shape.IsDynamic(); });
}

void Layer::DeriveParameters() {
  Dispatch(*this, [](auto& layer) { Derive(layer); });
}

void LayerDeleter::operator()(Layer* layer) const {
  // The memory belongs to the context's arena, so only the destructors are called.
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
  // Begin at the end, so that each layer is destroyed before the layers whose results it reads.
  while (!empty()) Erase(&back());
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
