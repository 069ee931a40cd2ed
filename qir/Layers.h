#pragma once

#include <array>
#include <string>
#include <tuple>
#include <type_traits>
#include <vector>

#include "qir/Layer.h"

// The classes of the kinds and families of layers. Macros make them from the table in
// LayerKinds.def. Their members are the layer's parameters: layer->As<Conv2DLayer>()->stride.

namespace quiren::qir {

class Graph;
using GraphLink = Use<Graph>;

// The two graphs that a layer can run. `first` is the branch of an IfLayer for a true condition, or
// the condition of a WhileLayer. `second` is the other branch, or the body of the loop.
struct SubgraphLinks {
  GraphLink first, second;
};

// The base of ElementWiseBase, ComparisonBase and LogicalBinaryBase, whose layers combine two
// tensors. `firstOperand` and `secondOperand` are positions among the inputs: a pass can exchange
// the operands of, say, a subtraction by exchanging these numbers.
struct TwoOperandLayer : Layer {
  Tensor* GetFirstInput() const { return GetInput(firstOperand); }
  Tensor* GetSecondInput() const { return GetInput(secondOperand); }
  uint8_t firstOperand = 0;
  uint8_t secondOperand = 1;
};

// Stands in LayerKinds.def for a number of inputs or results that differs from layer to layer.
inline constexpr uint32_t kAnyNumber = 0xFFFFFFFF;

#define FAMILY(name, visited, base, params) \
  struct name : base {                      \
    using Base = base;                      \
    params                                  \
  };
#define LAYER(id, name, family, inputs, results, params) \
  struct name : family {                                 \
    using Base = family;                                 \
    static constexpr LayerKind kKind = LayerKind::name;  \
    static constexpr uint32_t kNumInputs = inputs;       \
    static constexpr uint32_t kNumResults = results;     \
    params                                               \
  };
#define PARAM(type, name) type name{};
#define DERIVED(type, name) type name{};
#define MEMBER(type, name) type name;
#include "qir/LayerKinds.def"

// Calls `function` with the layer as the class of its kind, and returns the result.
template <typename F>
decltype(auto) Dispatch(Layer& layer, F&& function) {
  switch (layer.GetKind()) {
#define LAYER(id, name, family, inputs, results, params) \
  case LayerKind::name:                                  \
    return function(static_cast<name&>(layer));
#include "qir/LayerKinds.def"
  }
  __builtin_unreachable();
}
template <typename F>
decltype(auto) Dispatch(const Layer& layer, F&& function) {
  switch (layer.GetKind()) {
#define LAYER(id, name, family, inputs, results, params) \
  case LayerKind::name:                                  \
    return function(static_cast<const name&>(layer));
#include "qir/LayerKinds.def"
  }
  __builtin_unreachable();
}

namespace layers_internal {

// For each kind: whether it is T or belongs to the family T.
template <typename T>
inline constexpr std::array<bool, kNumLayerKinds> kIsA = {
#define LAYER(id, name, family, inputs, results, params) std::is_base_of_v<T, name>,
#include "qir/LayerKinds.def"
};

template <typename From, typename To>
using CopyConst = std::conditional_t<std::is_const_v<From>, const To, To>;

// OwnParameters returns references to the parameters that a class adds to its base class, as far as
// LayerKinds.def lists them as PARAM.
#define OWN_PARAMETERS(class_name, ...)                                           \
  template <typename T>                                                           \
  auto OwnParameters(std::type_identity<class_name>, [[maybe_unused]] T& layer) { \
    return std::tuple_cat(std::tuple<>() __VA_ARGS__);                            \
  }
#define FAMILY(name, visited, base, params) OWN_PARAMETERS(name, params)
#define LAYER(id, name, family, inputs, results, params) OWN_PARAMETERS(name, params)
#define PARAM(type, name) , std::tie(layer.name)
#include "qir/LayerKinds.def"
#undef OWN_PARAMETERS

// VisitOwnParameters calls `function(name, value)` for each parameter that a class adds to its base
// class, as far as LayerKinds.def lists them as PARAM or DERIVED.
#define VISIT_OWN_PARAMETERS(class_name, ...)                                        \
  template <typename T, typename F>                                                  \
  void VisitOwnParameters(std::type_identity<class_name>, [[maybe_unused]] T& layer, \
                          [[maybe_unused]] F&& function) {                           \
    __VA_ARGS__                                                                      \
  }
#define FAMILY(name, visited, base, params) VISIT_OWN_PARAMETERS(name, params)
#define LAYER(id, name, family, inputs, results, params) VISIT_OWN_PARAMETERS(name, params)
#define PARAM(type, name) function(#name, layer.name);
#define DERIVED(type, name) function(#name, layer.name);
#include "qir/LayerKinds.def"
#undef VISIT_OWN_PARAMETERS

}  // namespace layers_internal

// Returns a tuple of references to the parameters that LayerKinds.def lists as PARAM: first those
// of the layer's family, such as Conv2DBase, and then those of its own class. Context::CreateLayer
// takes the parameters in this order. Files store them in this order, too, except those of a
// TransposeConv2DVariant: see VisitStoredParameters.
template <typename T>
auto GetParameters(T& layer) {
  using Class = std::remove_const_t<T>;
  if constexpr (requires { typename Class::Base; }) {
    using Base = layers_internal::CopyConst<T, typename Class::Base>;
    return std::tuple_cat(GetParameters(static_cast<Base&>(layer)),
                          layers_internal::OwnParameters(std::type_identity<Class>(), layer));
  } else {
    return std::tuple<>();
  }
}

// Calls `function(name, value)` for each parameter that LayerKinds.def lists as PARAM or DERIVED,
// in the order in which they are printed.
template <typename T, typename F>
void ForEachParameter(T& layer, F&& function) {
  using Class = std::remove_const_t<T>;
  if constexpr (requires { typename Class::Base; }) {
    using Base = layers_internal::CopyConst<T, typename Class::Base>;
    ForEachParameter(static_cast<Base&>(layer), function);
    layers_internal::VisitOwnParameters(std::type_identity<Class>(), layer, function);
  }
}

// Returns true if `kind` is one of T, or belongs to one of the families T.
template <typename... T>
bool IsA([[maybe_unused]] LayerKind kind) {
  return (layers_internal::kIsA<T>[static_cast<uint16_t>(kind)] || ...);
}
template <typename... T>
bool Layer::Is() const {
  return IsA<T...>(kind_);
}
template <typename T>
T* Layer::As() {
  return Is<T>() ? static_cast<T*>(this) : nullptr;
}
template <typename T>
const T* Layer::As() const {
  return Is<T>() ? static_cast<const T*>(this) : nullptr;
}

}  // namespace quiren::qir
