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

// Owns what a compilation builds: the module with its graphs, layers, tensors, annotations and
// their names. Layers, tensors and annotations lie in an arena: large blocks that are cut into
// pieces one after the other, and freed together when the context is destroyed. Several threads may
// read the graphs, but only while no thread changes them or creates anything in the context.
class Context {
 public:
  Context();
  Context(const Context&) = delete;
  Context& operator=(const Context&) = delete;
  ~Context();

  // Each context has one module.
  Module& GetModule() { return *module_; }

  // Returns memory of the arena, aligned to 8 bytes and not initialised.
  void* Allocate(size_t size);
  // Returns an array in the arena. The destructors of its elements are never called, so T mustn't
  // need them.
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

  // Returns a pointer to the context's copy of `text`. It is the same pointer for equal texts.
  AnnotationKey InternString(std::string_view text);
  const LayerOrigin* CreateOrigin(uint32_t operation, std::string_view name);

  // Returns the value of an annotation, of the kind Bool, Target or one of the integer kinds.
  const AnnotationValue* CreateAnnotation(AnnotationKind kind, int64_t value);
  const AnnotationValue* CreateBoolAnnotation() {
    return CreateAnnotation(AnnotationKind::Bool, 1);
  }
  // Return the value of an annotation of the kind Float64 or Array.
  const AnnotationValue* CreateAnnotation(double value);
  const AnnotationValue* CreateAnnotation(llvm::ArrayRef<const AnnotationValue*> elements);

  // Returns an input that belongs to no graph yet. Graph::AddInput creates one in a graph.
  Input* CreateInput(const Shape& shape, IOLink link);
  // Returns a tensor that isn't a value of the graph, such as memory that a backend needs.
  Tensor* CreateTensor(const Shape& shape);
  // Returns a tensor that stands for an optional operand that is left out.
  Tensor* CreateInvalidTensor();
  // Returns a constant that refers to `data` without copying it. Returns nullptr if `data` is
  // nullptr or isn't aligned to the element type, or if elements of this type have no size.
  Constant* CreateConstant(const Shape& shape, const void* data);
  // Returns a constant with a copy of `values`. The shape's element type must be as large as T.
  template <typename T>
  Constant* CreateConstant(const Shape& shape, llvm::ArrayRef<T> values) {
    return CreateConstant(shape, CopyArray(values).data());
  }
  // Returns a constant whose elements are all `value`, converted to the base type: scale and zero
  // point aren't applied. Returns nullptr if an extent is dynamic or the constant would be larger
  // than 2^32 - 1 bytes. Logs an ERROR and returns nullptr for Invalid, Raw and BFloat16.
  Constant* CreateFilledConstant(const Shape& shape, int32_t value);
  // Returns a variable that isn't initialised, or nullptr if an extent is dynamic or the variable
  // would be larger than 2^32 - 1 bytes.
  Variable* CreateVariable(const Shape& shape);

  // Returns a layer that isn't in a list yet. `parameters` are either all values that
  // LayerKinds.def lists as PARAM, in that order, or none. In the second case set them afterwards,
  // and call DeriveParameters.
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

  // Returns a copy that reads the same tensors and has the same parameters, subgraphs and origin,
  // but no annotations. Its results are new tensors. Ends the process for custom, composite,
  // unknown and output layers.
  LayerPtr<> Clone(const Layer& layer);

  struct ArenaState {
    uint32_t nextBlockSize = 8192;  // in bytes
    // A request for more bytes than this gets a block of its own if the current one has no room.
    uint32_t largeRequest = 4096;
    uint32_t blocks = 0;           // number of blocks so far
    uint32_t dedicatedBlocks = 0;  // how many of them hold a single large request
    size_t bytes = 0;              // size of all blocks together
  };
  const ArenaState& GetArenaState() const { return arena_; }

 private:
  // Gives a new layer its kind, results and operands.
  void Attach(Layer* layer, LayerKind kind, llvm::ArrayRef<Shape> results,
              llvm::ArrayRef<Tensor*> inputs);
  // Makes a tensor of the class T and adds it to `tensors_`.
  template <typename T, typename... Args>
  T* CreateOwnedTensor(Args&&... args);
  char* AllocateBlock(size_t size);

  ArenaState arena_;
  std::vector<HostMemory> blocks_;
  char* position_ = nullptr;  // where the free part of the current block begins
  char* blockEnd_ = nullptr;
  std::unordered_set<std::string_view> strings_;
  std::vector<Tensor*> tensors_;  // all but the results of layers, which the layers own
  uint32_t layerCount_ = 0;
  std::unique_ptr<Module> module_;
};

}  // namespace quiren::qir
