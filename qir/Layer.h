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

// "Conv2DLayer"
const char* GetLayerKindName(LayerKind kind);

// The operation of the caller's model that a layer comes from; layers made for another take it
// over.
struct LayerOrigin {
  static constexpr uint32_t kUnknown = 0xFFFFFFFF;
  uint32_t operation = kUnknown;
  std::string_view name;
};

struct LayerNode {
  LayerNode* previous = nullptr;
  LayerNode* next = nullptr;
};

// One operation of a graph. The classes of the kinds stand in Layers.h; `As` leads there. Operands
// and results lie behind the layer in the context's arena, and go with it.
class Layer : public LayerNode {
 public:
  Layer(const Layer&) = delete;
  Layer& operator=(const Layer&) = delete;

  LayerKind GetKind() const { return kind_; }
  const char* GetKindName() const { return GetLayerKindName(kind_); }
  // Unique in its context, for records that name a layer by a number.
  uint32_t GetSerial() const { return serial_; }
  // The list that the layer is in, or null.
  LayerList* GetOwner() const { return owner_; }

  // A composite answers with the operands of its first layer and the results of its last one.
  llvm::MutableArrayRef<InputLink> GetInputs() const;
  llvm::MutableArrayRef<OpResult> GetOutputs() const;
  uint32_t GetNumInputs() const { return GetInputs().size(); }
  uint32_t GetNumOutputs() const { return GetOutputs().size(); }
  bool HasSingleOutput() const { return GetNumOutputs() == 1; }

  // Null when the operand is left out.
  Tensor* GetInput(uint32_t i) const { return GetInputs()[i].Get(); }
  void SetInput(uint32_t i, Tensor* tensor) const { GetInputs()[i].Set(tensor); }
  OpResult* GetOutput(uint32_t i = 0) const { return &GetOutputs()[i]; }
  llvm::SmallVector<Tensor*, 4> GetInputTensors() const;
  llvm::SmallVector<Shape, 1> GetOutputTypes() const;

  // The layer as the class of its kind, or of a family; null when it is another.
  template <typename T>
  T* As();
  template <typename T>
  const T* As() const;
  template <typename... T>
  bool Is() const;

  // Questions about layers with weights: operand 1 is the weights, operand 2 the bias.
  Constant* GetConstBias() const;
  bool HasDynamicWeight() const { return !AsConstant(GetInput(1)); }
  bool UsePerChannelQuant() const { return GetInput(1)->shape.IsPerChannelQuantized(); }
  // Float data with quantised weights.
  bool UseHybridQuant() const;

  // The tensor whose axes a parameter called `axis` counts.
  const Tensor* GetTensorOfAxis() const;

  // The extents of some result are known only when the network runs.
  bool HasDynamicOutput() const;

  // Works out the DERIVED parameters, and counts negative axes from the end.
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
// Owns a layer that is in no list yet: dropped, it takes its operands out of the lists of uses.
template <typename T = Layer>
using LayerPtr = std::unique_ptr<T, LayerDeleter>;

// An ordered list that owns its layers. Each is in one list at most.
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

  // The list takes the layer over.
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

  // Takes the layer out and destroys it; answers the one behind it. Nothing may use its results.
  iterator Erase(Layer* layer);
  // Takes the layer out and hands it over.
  LayerPtr<> Remove(Layer* layer);
  void Clear();

  // Moves [first, last) of `source`, which may be this list, before `position`.
  void TransferLayers(iterator position, LayerList& source, iterator first, iterator last);
  void MoveBefore(iterator position, LayerList& source, Layer* layer);
  void SpliceAll(iterator position, LayerList& source);

 private:
  void Link(LayerNode* position, Layer* layer);
  void Unlink(Layer* layer);

  LayerNode end_;  // stands behind the last layer and before the first
  size_t size_ = 0;
};

inline LayerList::iterator PositionOf(Layer* layer) { return LayerList::iterator(layer); }

}  // namespace quiren::qir
