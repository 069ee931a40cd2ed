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

// One reference of a layer to something else, threaded into the target's list of uses. Others hold
// its address: it is neither copied nor moved.
template <typename Target>
class Use {
 public:
  Use() = default;
  Use(Layer* layer, Target* target) : user(layer) { Set(target); }
  Use(const Use&) = delete;
  Use& operator=(const Use&) = delete;
  ~Use() { Unlink(); }

  Target* Get() const { return target_; }
  void Set(Target* target);  // null for an operand that is left out

  Layer* user = nullptr;

 private:
  friend class UseList<Target>;
  void Unlink();

  Target* target_ = nullptr;
  Use* next_ = nullptr;
  Use** previousNext_ = nullptr;
};

// All uses of one target, the latest first.
template <typename Target>
class UseList {
 public:
  // Walks on from where its current use stood, so that this use may be re-pointed meanwhile.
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

// An id that no tensor has, for something that stands beside tensors in tables.
uint64_t TakeTensorId();

// A value of the graph. Made by Context and Graph, or as a part of the layer that computes it.
class Tensor {
 public:
  enum class Kind : uint8_t { Auxiliary, Input, Invalid, OpResult, Constant, Variable };

  Tensor(Kind kind, const Shape& shape);
  Tensor(const Tensor&) = delete;
  Tensor& operator=(const Tensor&) = delete;

  Kind GetKind() const { return kind_; }
  bool IsInput() const { return kind_ == Kind::Input; }
  bool IsInvalid() const { return kind_ == Kind::Invalid; }
  bool IsOpResult() const { return kind_ == Kind::OpResult; }
  bool IsConstant() const { return kind_ == Kind::Constant; }

  // Unique in the process, and growing in the order in which tensors are made. Restored graphs keep
  // the ids that they were stored with.
  uint64_t GetId() const { return id_; }
  void SetId(uint64_t id) { id_ = id; }

  // The layer that computes it, null for every other kind.
  Layer* GetProducer() const;
  // Its position among the producer's results.
  uint32_t GetOutputIndex() const;

  bool HasSingleUse() const { return uses.HasSingleUse(); }
  // Read by an OutputLayer.
  bool IsGraphOutput() const;

  // `replacement` must be another tensor.
  void ReplaceAllUsesWith(Tensor* replacement);
  void ReplaceUsesIf(Tensor* replacement, llvm::function_ref<bool(const InputLink&)> predicate);
  void ReplaceUsesExcept(Tensor* replacement, llvm::ArrayRef<const Layer*> layers);

  // The NHWC view that backends compute with: inputs and constants go through `transform` unless
  // they have four extents, layer results through NormalizeTo4D.
  Shape GetResolvedType(const std::function<Dimensions(const Dimensions&)>& transform) const;

  UseList<Tensor> uses;
  Shape shape;
  AnnotationList annotations;

 private:
  uint64_t id_;
  Kind kind_;
};

// A graph's input.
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

// Bytes that belong to someone else and outlive the context. Constants of restored graphs have
// none.
class Constant : public Tensor {
 public:
  Constant(const Shape& shape, const void* bytes)
      : Tensor(Kind::Constant, shape), data(bytes), size(shape.GetByteSize()) {}

  // The elements, or nothing when the data isn't there, too short or of another size.
  template <typename T>
  llvm::ArrayRef<T> GetValues() const {
    const size_t count = shape.GetNumElements();
    if (!data || sizeof(T) != GetDataTypeSize(shape.type) || size / sizeof(T) < count) return {};
    return {static_cast<const T*>(data), count};
  }

  const void* data;
  uint32_t size;
};

// Bytes that stand behind it in the arena.
class Variable : public Tensor {
 public:
  Variable(const Shape& shape, void* bytes)
      : Tensor(Kind::Variable, shape), data(bytes), size(shape.GetByteSize()) {}
  void* data;
  uint32_t size;
};

// Null when there is no tensor or it is of another kind.
inline const Constant* AsConstant(const Tensor* tensor) {
  return tensor && tensor->IsConstant() ? static_cast<const Constant*>(tensor) : nullptr;
}
inline Constant* AsConstant(Tensor* tensor) {
  return tensor && tensor->IsConstant() ? static_cast<Constant*>(tensor) : nullptr;
}

// The elements of a constant operand; nothing when it isn't one, or its data isn't there.
template <typename T>
llvm::ArrayRef<T> GetConstantValues(const Tensor* tensor) {
  const Constant* constant = AsConstant(tensor);
  return constant ? constant->GetValues<T>() : llvm::ArrayRef<T>();
}

}  // namespace quiren::qir
