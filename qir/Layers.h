#pragma once

#include <array>
#include <string>
#include <tuple>
#include <type_traits>
#include <vector>

#include "qir/Layer.h"

// One class for each kind and family of layers, made from LayerKinds.def: the parameters are plain
// members. `layer->As<Conv2DLayer>()->stride`.

namespace quiren::qir {

class Graph;
using GraphLink = Use<Graph>;

// The branches of an IfLayer, or condition and body of a WhileLayer.
struct SubgraphLinks {
  GraphLink first, second;
};

// Addition, comparison and the like. The two operands can trade roles without being linked anew.
struct TwoOperandLayer : Layer {
  Tensor* GetFirstInput() const { return GetInput(firstOperand); }
  Tensor* GetSecondInput() const { return GetInput(secondOperand); }
  uint8_t firstOperand = 0;
  uint8_t secondOperand = 1;
};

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

// Calls `function` with the layer as the class of its kind.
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

template <typename T>
inline constexpr std::array<bool, kNumLayerKinds> kIsA = {
#define LAYER(id, name, family, inputs, results, params) std::is_base_of_v<T, name>,
#include "qir/LayerKinds.def"
};

template <typename From, typename To>
using CopyConst = std::conditional_t<std::is_const_v<From>, const To, To>;

// The parameters that a class adds to its base: those that are stored, as a tuple of references,
// and all, one by one with their names.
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

// References to the stored parameters, those of the family first: what a layer is made from, and
// what is written to and read from files.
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

// Calls `function(name, value)` for every parameter, the derived ones too, in the order of the
// dump.
template <typename T, typename F>
void ForEachParameter(T& layer, F&& function) {
  using Class = std::remove_const_t<T>;
  if constexpr (requires { typename Class::Base; }) {
    using Base = layers_internal::CopyConst<T, typename Class::Base>;
    ForEachParameter(static_cast<Base&>(layer), function);
    layers_internal::VisitOwnParameters(std::type_identity<Class>(), layer, function);
  }
}

// Whether a kind is one of these, or of one of these families.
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
