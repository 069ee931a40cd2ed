#pragma once

#include <random>

#include "qir/ShapeDerivation.h"
#include "tests/support/ZunaGraph.h"

namespace quiren::test {

// Makes random changes to layers, so that they become cases that no table of layers has. With
// these, tests check that a backend compiles every layer that its support checker accepts.
class LayerChanger {
 public:
  explicit LayerChanger(uint32_t seed) : random_(seed) {}

  // Returns a random number below `count`.
  uint32_t Pick(uint32_t count) { return random_() % count; }

  // Changes a result, an operand or the parameters of a random layer.
  void Change(ZunaGraph& graph) {
    auto position = graph.graph.begin();
    std::advance(position, Pick(graph.graph.size() - 1));  // any layer but the last, an output
    qir::Layer& layer = *position;
    if (layer.Is<qir::OutputLayer>()) return;
    switch (Pick(4)) {
      case 0:
        // Return at once: the lines below would replace the changed extent by the right one.
        return ChangeExtent(layer.GetOutput()->shape, MakeAnyNumber());
      case 1:
        ChangeOperand(graph, layer, Pick(layer.GetNumInputs()));
        break;
      case 2:
        qir::Dispatch(layer, [&](auto& concrete) {
          std::apply([&](auto&... value) { (ChangeParameter(value), ...); },
                     qir::GetParameters(concrete));
        });
        break;
      default:  // keep the operands and the parameters
        break;
    }
    layer.DeriveParameters();
    // Give the results the extents that follow from the change.
    if (!qir::ValidateLayer(layer)) return;
    const auto results = qir::DeriveOutputShapes(layer);
    if (!results) return;
    for (uint32_t i = 0; i < results->size(); ++i) {
      layer.GetOutput(i)->shape.SetDimensions((*results)[i]);
    }
  }

 private:
  // Returns a small number most of the time, otherwise 0, 255 or 510.
  uint32_t MakeNumber() { return Pick(8) ? 1 + Pick(20) : Pick(3) * 255; }
  // Returns an extent for a tensor that needs no data. One in eight is dynamic, or so large that it
  // doesn't fit into 16 bits.
  uint32_t MakeAnyNumber() {
    constexpr uint32_t kOdd[] = {qir::kDynamic, qir::kDynamic - 1, 0x80000000, 65536};
    return Pick(8) ? MakeNumber() : kOdd[Pick(std::size(kOdd))];
  }

  void ChangeExtent(qir::Shape& shape, uint32_t extent) {
    if (!shape.empty()) shape[Pick(shape.size())] = extent;
  }

  // Changes a layer's parameter in two of three cases. Types that aren't listed here stay as they
  // are.
  template <typename T>
  void ChangeParameter(T& value) {
    if (Pick(3) == 0) return;
    if constexpr (std::is_same_v<T, bool>) {
      value = Pick(2);
    } else if constexpr (std::is_same_v<T, NNSize>) {
      (Pick(2) ? value.width : value.height) = 1 + Pick(20);
    } else if constexpr (std::is_same_v<T, NNPadding>) {
      (Pick(2) ? value.top : value.right) = Pick(4);
    } else if constexpr (std::is_arithmetic_v<T>) {
      value = static_cast<T>(MakeNumber());
    }
  }

  // Changes an operand's extents, or a value if it is a constant of integers, such as the axes of a
  // mean. Some constants become inputs.
  void ChangeOperand(ZunaGraph& graph, qir::Layer& layer, uint32_t i) {
    qir::Tensor* operand = layer.GetInput(i);
    if (!operand) return;
    if (operand->IsConstant() && Pick(4) == 0) {
      return layer.SetInput(i, graph.AddInput(operand->shape));
    }
    if (operand->shape.type == qir::DataType::Int32) {
      // Set one of the values to a number from -3 to 4.
      std::vector<int32_t> values = qir::GetConstantValues<int32_t>(operand).vec();
      if (!values.empty()) values[Pick(values.size())] = static_cast<int32_t>(Pick(8)) - 3;
      layer.SetInput(i, graph.context.CreateConstant<int32_t>(operand->shape, values));
      return;
    }
    if (!operand->IsConstant()) return ChangeExtent(operand->shape, MakeAnyNumber());
    qir::Shape shape = operand->shape;
    ChangeExtent(shape, MakeNumber());
    layer.SetInput(i, graph.MakeConstant(shape, [](size_t n) { return std::sin(n * 1.7f); }));
  }

  std::mt19937 random_;
};

// Returns whether a layer is too large to be computed by the plain kernels, or has dynamic extents.
inline bool IsTooLarge(const qir::Layer& layer) {
  const auto isLarge = [](const qir::Tensor* tensor) {
    return tensor && tensor->shape.GetNumElements64().value_or(UINT64_MAX) > 1'000'000;
  };
  return llvm::any_of(layer.GetInputTensors(), isLarge) ||
         llvm::any_of(layer.GetOutputs(), [&](const qir::Tensor& t) { return isLarge(&t); });
}

}  // namespace quiren::test
