#pragma once

#include <memory>
#include <string_view>
#include <unordered_set>
#include <utility>
#include <vector>

#include "common/HostMemory.h"
#include "qir/Layers.h"

namespace quiren::qir {

class Graph;
class Module;

// Owns everything that one compilation builds: a bump arena whose memory goes back only as a whole,
// interned strings, tensors, and the module with its graphs. For one thread at a time.
class Context {
 public:
  Context();
  Context(const Context&) = delete;
  Context& operator=(const Context&) = delete;
  ~Context();

  // The one module of this context.
  Module& GetModule() { return *module_; }

  // Aligned to 8 bytes, not initialised.
  void* Allocate(size_t size);
  // For plain data: nothing is destroyed later.
  template <typename T>
  llvm::MutableArrayRef<T> AllocateArray(size_t count) {
    static_assert(std::is_trivially_destructible_v<T>);
    return {new (Allocate(count * sizeof(T))) T[count], count};
  }
  template <typename T>
  llvm::ArrayRef<T> CopyArray(llvm::ArrayRef<T> values) {
    auto copy = AllocateArray<T>(values.size());
    std::copy(values.begin(), values.end(), copy.begin());
    return copy;
  }

  // The same text always answers the same pointer.
  AnnotationKey InternString(std::string_view text);
  const LayerOrigin* CreateOrigin(uint32_t operation, std::string_view name);

  // Bool, the integers and Target.
  const AnnotationValue* CreateAnnotation(AnnotationKind kind, int64_t value);
  const AnnotationValue* CreateBoolAnnotation() {
    return CreateAnnotation(AnnotationKind::Bool, 1);
  }
  const AnnotationValue* CreateAnnotation(double value);
  const AnnotationValue* CreateAnnotation(llvm::ArrayRef<const AnnotationValue*> elements);

  // Graph::AddInput also enters it in the graph.
  Input* CreateInput(const Shape& shape, IOLink link);
  // A scratch value.
  Tensor* CreateTensor(const Shape& shape);
  // Stands for an optional operand that is left out.
  Tensor* CreateInvalidTensor();
  // Null when there is no data, or when it isn't aligned to its element. The bytes aren't copied.
  Constant* CreateConstant(const Shape& shape, const void* data);
  // Copies the values into the arena. The shape's element type must be as wide as T.
  template <typename T>
  Constant* CreateConstant(const Shape& shape, llvm::ArrayRef<T> values) {
    return CreateConstant(shape, CopyArray(values).data());
  }
  // Every element is `value`, converted to the element type. Null for an unknown extent or more
  // than 2^32-1 bytes, likewise CreateVariable, whose bytes aren't initialised; and, with an ERROR
  // line, for a type that has no such value: Invalid, Raw and BFloat16.
  Constant* CreateFilledConstant(const Shape& shape, int32_t value);
  Variable* CreateVariable(const Shape& shape);

  // A layer in no list yet. Parameters: all that the kind stores, in the catalogue's order, or none
  // to set them afterwards (call DeriveParameters then).
  template <typename T, typename... Parameters>
  LayerPtr<T> CreateLayer(llvm::ArrayRef<Shape> results, llvm::ArrayRef<Tensor*> inputs,
                          Parameters&&... parameters) {
    T* layer = new (Allocate(sizeof(T))) T;
    if constexpr (sizeof...(Parameters) != 0) {
      GetParameters(*layer) = std::forward_as_tuple(std::forward<Parameters>(parameters)...);
    }
    Attach(layer, T::kKind, results, inputs);
    return LayerPtr<T>(layer);
  }

  // A copy with the same operands, parameters, subgraphs and origin; its results are new tensors.
  // Custom, composite, unknown and output layers can't be copied: that ends the process.
  LayerPtr<> Clone(const Layer& layer);

  struct ArenaState {
    uint32_t nextBlockSize = 8192;
    uint32_t largeRequest = 4096;  // above it, a request gets a block of its own
    uint32_t blocks = 0;
    uint32_t dedicatedBlocks = 0;
    size_t bytes = 0;  // obtained from the system
  };
  const ArenaState& GetArenaState() const { return arena_; }

 private:
  void Attach(Layer* layer, LayerKind kind, llvm::ArrayRef<Shape> results,
              llvm::ArrayRef<Tensor*> inputs);
  template <typename T, typename... Args>
  T* Register(Args&&... args);
  char* AllocateBlock(size_t size);

  ArenaState arena_;
  std::vector<HostMemory> blocks_;
  char* position_ = nullptr;
  char* blockEnd_ = nullptr;
  std::unordered_set<std::string_view> strings_;
  std::vector<Tensor*> tensors_;
  uint32_t layerCount_ = 0;
  std::unique_ptr<Module> module_;
};

}  // namespace quiren::qir
