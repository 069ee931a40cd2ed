#pragma once

#include <cstring>
#include <string>
#include <type_traits>
#include <vector>

#include "qir/GraphBuilder.h"

namespace quiren::test {

using namespace qir;  // NOLINT: all of it is about layers

// Sets each parameter of a layer to another value, so that tests notice if two parameters are
// exchanged. But booleans, enumerations and unsigned integers repeat a few values.
class ParameterFiller {
 public:
  void operator()(bool& value) { value = ++next_ % 2; }
  void operator()(float& value) { value = ++next_ + 0.5f; }
  void operator()(int32_t& value) { value = -++next_; }
  void operator()(uint32_t& value) { value = ++next_ % 4; }  // most often one of four axes
  void operator()(std::string& value) { value = std::to_string(++next_); }
  void operator()(std::vector<uint8_t>& value) { value.assign(3, ++next_); }
  template <typename T>
    requires std::is_enum_v<T>
  void operator()(T& value) {
    value = static_cast<T>(++next_ % 2);
  }
  template <typename T>
  void operator()(std::vector<T>& value) {
    value.resize(2);
    for (T& element : value) (*this)(element);
  }
  template <typename T>
    requires std::is_aggregate_v<T> || std::same_as<T, IOLink>
  void operator()(T& value) {  // records such as NNSize, which consist of 32-bit numbers
    uint32_t words[sizeof(T) / 4];
    for (uint32_t& word : words) word = ++next_;
    std::memcpy(&value, words, sizeof(T));
  }

 private:
  int next_ = 0;
};

// Appends a layer of each kind except CompositeLayer, If and While: for tests of whatever must know
// every kind. All operands of the layers are `input`, which must have four dimensions. The results
// needn't fit it.
inline void AddEveryLayer(Graph& graph, Tensor& input) {
  GraphBuilder builder(graph);
  ParameterFiller fill;
  const auto add = [&]<typename T>(std::type_identity<T>) {
    // ControlFlowBase is the base of If and While layers.
    if constexpr (!std::is_same_v<T, CompositeLayer> && !std::is_base_of_v<ControlFlowBase, T>) {
      // Layers with any number of inputs or results get a few.
      constexpr uint32_t kInputs = T::kNumInputs == kAnyNumber ? 3 : T::kNumInputs;
      constexpr uint32_t kResults = T::kNumResults == kAnyNumber ? 2 : T::kNumResults;
      const std::vector<Shape> results(kResults,
                                       Shape(DataType::Int8Asymmetric, {1, 2, 4, 8}, 0.5f, 3));
      const std::vector<Tensor*> inputs(kInputs, &input);
      T* layer = builder.Insert(builder.context.CreateLayer<T>(results, inputs));
      std::apply([&](auto&... parameter) { (fill(parameter), ...); }, GetParameters(*layer));
      layer->DeriveParameters();
      if constexpr (std::is_same_v<T, OutputLayer>) graph.outputs.push_back(layer);
    }
  };
  // LayerKinds.def has a line LAYER(...) for each kind.
#define LAYER(id, name, family, inputs, results, params) add(std::type_identity<name>());
#include "qir/LayerKinds.def"
}

}  // namespace quiren::test
