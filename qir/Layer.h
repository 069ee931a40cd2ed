#pragma once

#include <llvm/ADT/ArrayRef.h>

#include <iterator>
#include <memory>

#include "qir/Tensor.h"

namespace quiren::qir {

class Context;
class LayerList;

enum class LayerKind : uint16_t {
#define LAYER(id, name, family, inputs, results, params) name = id,
#include "qir/LayerKinds.def"
};
inline constexpr uint32_t kNumLayerKinds = 0
#define LAYER(id, name, family, inputs, results, params) +1
#include "qir/LayerKinds.def"
    ;

// Returns the name of the kind's class, such as "Conv2DLayer".
const char* GetLayerKindName(LayerKind kind);

// The operation of the caller's model that a layer was made for. A layer that replaces another one
// has the same origin.
struct LayerOrigin {
  static constexpr uint32_t kUnknown = 0xFFFFFFFF;
  uint32_t operation = kUnknown;
  std::string_view name;
};

// The neighbours of a layer in a LayerList.
struct LayerNode {
  LayerNode* previous = nullptr;
  LayerNode* next = nullptr;
};

// An operation of a graph, with the tensors that it reads (its inputs, or operands) and computes
// (its outputs, or results). Layers.h has a class for each kind of layer, with its parameters:
// As<Conv2DLayer>() returns the layer as that class.
class Layer : public LayerNode {
 public:
  Layer(const Layer&) = delete;
  Layer& operator=(const Layer&) = delete;

  LayerKind GetKind() const { return kind_; }
  const char* GetKindName() const { return GetLayerKindName(kind_); }
  // Returns a number that no other layer of the same context has. Annotations can refer to a layer
  // by it.
  uint32_t GetSerial() const { return serial_; }
  // Returns the list that holds this layer, or nullptr.
  LayerList* GetOwner() const { return owner_; }

  // Return the operands and the results. For a CompositeLayer, which groups other layers, these are
  // the operands of its first layer and the results of its last one.
  llvm::MutableArrayRef<InputLink> GetInputs() const;
  llvm::MutableArrayRef<OpResult> GetOutputs() const;
  uint32_t GetNumInputs() const { return GetInputs().size(); }
  uint32_t GetNumOutputs() const { return GetOutputs().size(); }
  bool HasSingleOutput() const { return GetNumOutputs() == 1; }

  // Returns nullptr or an invalid tensor (see Tensor::IsInvalid) if the operand is left out.
  Tensor* GetInput(uint32_t i) const { return GetInputs()[i].Get(); }
  void SetInput(uint32_t i, Tensor* tensor) const { GetInputs()[i].Set(tensor); }
  OpResult* GetOutput(uint32_t i = 0) const { return &GetOutputs()[i]; }
  llvm::SmallVector<Tensor*, 4> GetInputTensors() const;
  llvm::SmallVector<Shape, 1> GetOutputTypes() const;

  // Returns the layer as T, the class of its kind or of a family such as Conv2DBase, or nullptr if
  // it is of another kind.
  template <typename T>
  T* As();
  template <typename T>
  const T* As() const;
  // Returns true if the layer is of one of these kinds or families.
  template <typename... T>
  bool Is() const;

  // The next four are for layers with weights, such as convolutions: operand 1 holds the weights
  // and operand 2 the bias.

  // Returns the bias, or nullptr if it isn't constant.
  Constant* GetConstBias() const;
  bool HasDynamicWeight() const { return !AsConstant(GetInput(1)); }
  bool UsePerChannelQuant() const { return GetInput(1)->shape.IsPerChannelQuantized(); }
  // Returns true if the weights are quantised but the input is of a floating-point type.
  bool UseHybridQuant() const;

  // The layer's parameter `axis` is the number of an axis of one tensor. Returns this tensor: the
  // result of a ConcatLayer or PackLayer, and the first operand of any other layer.
  const Tensor* GetTensorOfAxis() const;

  // Returns true if the extents of any result are known only when the network runs.
  bool HasDynamicOutput() const;

  // Computes the parameters that follow from the shapes of the tensors, which LayerKinds.def marks
  // as DERIVED. Also makes a negative `axis`, which counts from the end, count from the first axis.
  // For the axes of a LayerNormLayer, it is the other way round: positive ones become negative.
  void DeriveParameters();

  const LayerOrigin* origin = nullptr;
  AnnotationList annotations;

 protected:
  Layer() = default;
  ~Layer() = default;

 private:
  friend class Context;
  friend class LayerList;
  friend struct LayerDeleter;

  LayerList* owner_ = nullptr;
  InputLink* inputs_ = nullptr;
  OpResult* results_ = nullptr;
  uint32_t numInputs_ = 0;
  uint32_t numResults_ = 0;
  uint32_t serial_ = 0;
  LayerKind kind_ = LayerKind::NopLayer;
};

struct LayerDeleter {
  void operator()(Layer* layer) const;
};
// Owns a layer that isn't in a list.
template <typename T = Layer>
using LayerPtr = std::unique_ptr<T, LayerDeleter>;

// An ordered list that owns its layers. A layer can be in one list only.
class LayerList {
 public:
  template <typename T>
  class Iterator {
   public:
    using iterator_category = std::bidirectional_iterator_tag;
    using value_type = T;
    using difference_type = std::ptrdiff_t;
    using pointer = T*;
    using reference = T&;

    explicit Iterator(const LayerNode* node = nullptr) : node_(const_cast<LayerNode*>(node)) {}
    T& operator*() const { return static_cast<T&>(*node_); }
    T* operator->() const { return &**this; }
    Iterator& operator++() {
      node_ = node_->next;
      return *this;
    }
    Iterator& operator--() {
      node_ = node_->previous;
      return *this;
    }
    Iterator operator++(int) { return Iterator(std::exchange(node_, node_->next)); }
    Iterator operator--(int) { return Iterator(std::exchange(node_, node_->previous)); }
    bool operator==(const Iterator& other) const { return node_ == other.node_; }
    LayerNode* node() const { return node_; }

   private:
    LayerNode* node_;
  };
  using iterator = Iterator<Layer>;
  using const_iterator = Iterator<const Layer>;

  LayerList() { end_.previous = end_.next = &end_; }
  LayerList(LayerList&& other) : LayerList() { SpliceAll(end(), other); }
  LayerList& operator=(LayerList&&) = delete;
  ~LayerList() { Clear(); }

  iterator begin() { return iterator(end_.next); }
  iterator end() { return iterator(&end_); }
  const_iterator begin() const { return const_iterator(end_.next); }
  const_iterator end() const { return const_iterator(&end_); }
  bool empty() const { return size_ == 0; }
  size_t size() const { return size_; }
  Layer& front() { return *begin(); }
  Layer& back() { return *--end(); }
  const Layer& front() const { return *begin(); }
  const Layer& back() const { return *--end(); }

  // Inserts a layer before `position` and returns it.
  template <typename T>
  T* InsertBefore(iterator position, LayerPtr<T> layer) {
    T* inserted = layer.release();
    Link(position.node(), inserted);
    return inserted;
  }
  template <typename T>
  T* PushBack(LayerPtr<T> layer) {
    return InsertBefore(end(), std::move(layer));
  }

  // Destroys a layer and returns the position of the next one. No other layer may read its results.
  iterator Erase(Layer* layer);
  // Takes a layer out of the list and returns it. The caller owns it then.
  LayerPtr<> Remove(Layer* layer);
  void Clear();

  // Move layers from the list `source` to the place before `position`. TransferLayers moves the
  // layers from `first` up to but not including `last`, MoveBefore moves one layer, and SpliceAll
  // moves all. `source` may be this list, but then SpliceAll does nothing.
  void TransferLayers(iterator position, LayerList& source, iterator first, iterator last);
  void MoveBefore(iterator position, LayerList& source, Layer* layer);
  void SpliceAll(iterator position, LayerList& source);

 private:
  void Link(LayerNode* position, Layer* layer);
  void Unlink(Layer* layer);

  // This node lies between the last layer and the first one, so that the list is a ring.
  LayerNode end_;
  size_t size_ = 0;
};

// Returns the layer's position in the list that holds it.
inline LayerList::iterator PositionOf(Layer* layer) { return LayerList::iterator(layer); }

}  // namespace quiren::qir
