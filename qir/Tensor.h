#pragma once

#include <llvm/ADT/ArrayRef.h>
#include <llvm/ADT/STLFunctionalExtras.h>

#include <cstddef>
#include <iterator>

#include "qir/Annotation.h"
#include "qir/Parameters.h"
#include "qir/Shape.h"

namespace quiren::qir {

class Context;
class Layer;
class Tensor;

template <typename Target>
class UseList;

// A reference of the layer `user` to a target: to a tensor that it reads or to a graph that it
// runs. The target keeps a linked list of its uses, so that a pass finds all layers that depend on
// it. A Use can't be copied or moved, since that list points to it.
template <typename Target>
class Use {
 public:
  Use() = default;
  Use(Layer* layer, Target* target) : user(layer) { Set(target); }
  Use(const Use&) = delete;
  Use& operator=(const Use&) = delete;
  ~Use() { Unlink(); }

  // For an operand that is left out, the target is nullptr or an invalid tensor.
  Target* Get() const { return target_; }
  void Set(Target* target);

  Layer* user = nullptr;

 private:
  friend class UseList<Target>;
  void Unlink();

  Target* target_ = nullptr;
  Use* next_ = nullptr;
  // The pointer in the list that points to this use: `next_` of the previous use, or `first_`.
  Use** previousNext_ = nullptr;
};

// The list of all uses of a target. The use that was added last comes first.
template <typename Target>
class UseList {
 public:
  // Goes through the uses in this list. The iterator stores the next use in advance. So a loop may
  // call Set on the current use, although Set removes the use from this list.
  class iterator {
   public:
    using iterator_category = std::input_iterator_tag;
    using value_type = Use<Target>;
    using difference_type = std::ptrdiff_t;
    using pointer = value_type*;
    using reference = value_type&;

    explicit iterator(Use<Target>* use) : use_(use), next_(use ? use->next_ : nullptr) {}
    Use<Target>& operator*() const { return *use_; }
    Use<Target>* operator->() const { return use_; }
    iterator& operator++() { return *this = iterator(next_); }
    iterator operator++(int) {
      iterator old = *this;
      ++*this;
      return old;
    }
    bool operator==(const iterator& other) const { return use_ == other.use_; }

   private:
    Use<Target>* use_;
    Use<Target>* next_;
  };

  UseList() = default;
  UseList(const UseList&) = delete;
  UseList& operator=(const UseList&) = delete;
  ~UseList() {
    while (first_) first_->Set(nullptr);
  }

  iterator begin() const { return iterator(first_); }
  iterator end() const { return iterator(nullptr); }
  bool empty() const { return !first_; }
  bool HasSingleUse() const { return first_ && !first_->next_; }

 private:
  friend class Use<Target>;
  Use<Target>* first_ = nullptr;
};

template <typename Target>
void Use<Target>::Unlink() {
  if (!previousNext_) return;
  *previousNext_ = next_;
  if (next_) next_->previousNext_ = previousNext_;
  next_ = nullptr;
  previousNext_ = nullptr;
}

template <typename Target>
void Use<Target>::Set(Target* target) {
  Unlink();
  target_ = target;
  if (!target) return;
  Use*& first = target->uses.first_;
  next_ = first;
  if (next_) next_->previousNext_ = &next_;
  previousNext_ = &first;
  first = this;
}

using InputLink = Use<Tensor>;

// Returns a new tensor id. A backend can also take such an id for memory that holds no tensor, to
// list this memory in the same table as tensors.
uint64_t TakeTensorId();

// Normally a value of the graph: an input, a constant or the result of a layer. Results are made
// together with their layer, and all other tensors by Context and Graph.
class Tensor {
 public:
  enum class Kind : uint8_t {
    Auxiliary,  // memory that a backend needs beside the values of the graph
    Input,      // an input of the graph
    Invalid,    // stands for an operand that is left out
    OpResult,   // the result of a layer
    Constant,   // data that is known when the network is compiled
    Variable,   // data that can be written
  };

  Tensor(Kind kind, const Shape& shape);
  Tensor(const Tensor&) = delete;
  Tensor& operator=(const Tensor&) = delete;

  Kind GetKind() const { return kind_; }
  bool IsInput() const { return kind_ == Kind::Input; }
  bool IsInvalid() const { return kind_ == Kind::Invalid; }
  bool IsOpResult() const { return kind_ == Kind::OpResult; }
  bool IsConstant() const { return kind_ == Kind::Constant; }

  // The id is unique in the process, and larger than those of tensors made before. But a tensor of
  // a graph that was read from a file gets the id that it was stored with.
  uint64_t GetId() const { return id_; }
  void SetId(uint64_t id) { id_ = id; }

  // Returns the layer that computes this tensor, or nullptr if the tensor isn't a layer's result.
  Layer* GetProducer() const;
  // Returns the position of this tensor, which must be a layer's result, among the results of that
  // layer.
  uint32_t GetOutputIndex() const;

  bool HasSingleUse() const { return uses.HasSingleUse(); }
  // Returns true if an OutputLayer reads this tensor.
  bool IsGraphOutput() const;

  // Make layers read `replacement`, which must be another tensor, instead of this one.
  // ReplaceAllUsesWith changes all layers that read this tensor, ReplaceUsesIf only the uses for
  // which `predicate` returns true, and ReplaceUsesExcept all layers but those in `layers`.
  void ReplaceAllUsesWith(Tensor* replacement);
  void ReplaceUsesIf(Tensor* replacement, llvm::function_ref<bool(const InputLink&)> predicate);
  void ReplaceUsesExcept(Tensor* replacement, llvm::ArrayRef<const Layer*> layers);

  // Returns the shape with four extents, as backends compute with it. The extents of a layer's
  // result are converted by NormalizeTo4D, and those of an input or a constant by `transform`,
  // unless there are four already. Tensors of other kinds keep their extents.
  Shape GetResolvedType(const std::function<Dimensions(const Dimensions&)>& transform) const;

  UseList<Tensor> uses;
  Shape shape;
  AnnotationList annotations;

 private:
  uint64_t id_;
  Kind kind_;
};

class Input : public Tensor {
 public:
  Input(const Shape& shape, IOLink inputLink) : Tensor(Kind::Input, shape), link(inputLink) {}
  IOLink link;
};

class OpResult : public Tensor {
 public:
  OpResult(const Shape& shape, Layer* layer) : Tensor(Kind::OpResult, shape), producer(layer) {}
  Layer* producer;
};

// A tensor whose data is known when the network is compiled. The constant doesn't own the data,
// which must exist as long as the context. `data` is nullptr for a constant of a graph that was
// read from a file: constants are stored without their data.
class Constant : public Tensor {
 public:
  Constant(const Shape& shape, const void* bytes)
      : Tensor(Kind::Constant, shape), data(bytes), size(shape.GetByteSize()) {}

  // Returns the elements. The array is empty if there is no data, if it is too short for the shape,
  // or if T isn't as large as an element.
  template <typename T>
  llvm::ArrayRef<T> GetValues() const {
    const size_t count = shape.GetNumElements();
    if (!data || sizeof(T) != GetDataTypeSize(shape.type) || size / sizeof(T) < count) return {};
    return {static_cast<const T*>(data), count};
  }

  const void* data;
  uint32_t size;
};

// A tensor whose data can be written. The data is in the context's arena.
class Variable : public Tensor {
 public:
  Variable(const Shape& shape, void* bytes)
      : Tensor(Kind::Variable, shape), data(bytes), size(shape.GetByteSize()) {}
  void* data;
  uint32_t size;
};

// Return the tensor as a constant, or nullptr if it isn't one or is nullptr itself.
inline const Constant* AsConstant(const Tensor* tensor) {
  return tensor && tensor->IsConstant() ? static_cast<const Constant*>(tensor) : nullptr;
}
inline Constant* AsConstant(Tensor* tensor) {
  return tensor && tensor->IsConstant() ? static_cast<Constant*>(tensor) : nullptr;
}

// Returns the elements of a constant. The array is empty if `tensor` is nullptr or isn't a
// constant, and for the reasons that Constant::GetValues lists.
template <typename T>
llvm::ArrayRef<T> GetConstantValues(const Tensor* tensor) {
  const Constant* constant = AsConstant(tensor);
  return constant ? constant->GetValues<T>() : llvm::ArrayRef<T>();
}

}  // namespace quiren::qir
