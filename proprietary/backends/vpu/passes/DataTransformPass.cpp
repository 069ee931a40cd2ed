#include <cmath>

#include "common/Log.h"
#include "proprietary/backends/vpu/FixedPoint.h"
#include "proprietary/backends/vpu/passes/Passes.h"
#include "qir/GraphBuilder.h"
#include "qir/LayerQueries.h"
#include "qir/passes/Int8Constant.h"
#include "qir/passes/Passes.h"

namespace quiren::vpu {

using namespace qir;

namespace {

bool IsUInt8(const Tensor* tensor) {
  return tensor && tensor->shape.type == DataType::UInt8Asymmetric;
}

class Transformer {
 public:
  explicit Transformer(Graph& graph) : graph_(graph), context_(graph.GetContext()) {}

  void RemoveIdentities() {
    ForEach<RequantizeLayer>([&](RequantizeLayer& layer) {
      Tensor* input = layer.GetInput(0);
      if (!IsSameData(input->shape, layer.GetOutput()->shape)) return;
      layer.GetOutput()->ReplaceAllUsesWith(input);
      graph_.Erase(&layer);
    });
  }

  // The DSP's full LSTM computes with Int8.
  bool KeepRecurrentLayers() {
    bool isFine = true;
    ForEach<QLSTMV2Layer>([&](QLSTMV2Layer& layer) {
      if (isFine && AsConstant(layer.GetInput(0))) {
        LogWarning("QuantFullLSTM input should not be a constant.");
        isFine = false;
      }
      if (!isFine) return;
      for (const uint32_t i : {0, 1, 2, 3, 4, 5, 6, 7, 8, 16, 18}) {
        MakeInputInt8(layer.GetInputs()[i]);
      }
      for (const uint32_t i : {0, 2}) MakeResultInt8(*layer.GetOutput(i));
    });
    return isFine;
  }

  void CancelPairs() {
    ForEach<RequantizeLayer>([&](RequantizeLayer& second) {
      Layer* first = second.GetInput(0)->GetProducer();
      if (!first || !first->Is<RequantizeLayer>() || !first->GetOutput()->HasSingleUse()) return;
      Tensor* input = first->GetInput(0);
      if (!IsSameData(input->shape, second.GetOutput()->shape) ||
          !IsWithinRange(input->shape, first->GetOutput()->shape)) {
        return;
      }
      second.GetOutput()->ReplaceAllUsesWith(input);
      graph_.Erase(&second);
      graph_.Erase(first);
    });
  }

  // Products are scaled by a factor below 1: where the result is too fine for that, it gets the
  // scale of the product, by which nothing is rounded, and is converted.
  void CoarsenProducts() {
    ForEach<ElementWiseMulLayer>([&](ElementWiseMulLayer& layer) {
      CoarsenProduct(layer, *layer.GetFirstInput(), *layer.GetSecondInput());
    });
    ForEach<PowLayer>([&](PowLayer& layer) {
      const Constant* exponent = AsConstant(layer.GetInput(1));
      if (!exponent || !HasOnlyValue(*exponent, 2)) return;
      CoarsenProduct(layer, *layer.GetInput(0), *layer.GetInput(0));
    });
  }

  // What finds the largest or smallest number copies it.
  void KeepQuantisationOfExtremes() {
    ForEach<ReduceBase>([&](ReduceBase& layer) {
      OpResult& result = *layer.GetOutput();
      const Shape& input = layer.GetInput(0)->shape;
      if (!layer.Is<ReduceMaxLayer, ReduceMinLayer>() || !result.shape.IsQuantized() ||
          HasSameQuantization(input, result.shape)) {
        return;
      }
      AddConversionBehind(layer, result);
      result.shape.quant = QuantInfo(input.GetScale(), input.GetZeroPoint());
    });
  }

 private:
  // The function may erase its layer and those before it.
  template <typename T, typename F>
  void ForEach(F function) {
    for (auto position = graph_.begin(); position != graph_.end();) {
      Layer& layer = *position++;
      if (T* concrete = layer.As<T>()) function(*concrete);
    }
  }

  static bool IsSameData(const Shape& a, const Shape& b) {
    return a.type == b.type && HasSameQuantization(a, b);
  }

  // What the layer writes from now on is converted to what it wrote before.
  void AddConversionBehind(Layer& layer, OpResult& result) {
    GraphBuilder builder = GraphBuilder::After(context_, layer);
    const Layer* conversion = builder.Create<RequantizeLayer>(result.shape, &result);
    result.ReplaceUsesExcept(conversion->GetOutput(), conversion);
  }

  void CoarsenProduct(Layer& layer, const Tensor& first, const Tensor& second) {
    OpResult& result = *layer.GetOutput();
    if (!result.shape.IsQuantized()) return;
    const float scale = first.shape.GetScale() * second.shape.GetScale();
    if (QuantizeMultiplierSmallerThanOne(double{scale} / result.shape.GetScale())) return;
    AddConversionBehind(layer, result);
    result.shape.quant = QuantInfo(std::nextafter(scale, 2 * scale), result.shape.GetZeroPoint());
  }

  void MakeInt8(Tensor& tensor) {
    tensor.shape.type = DataType::Int8Asymmetric;
    tensor.shape.quant = ShiftZeroPoints(tensor.shape.quant, context_, -128);
  }

  void MakeInputInt8(InputLink& link) {
    Tensor* input = link.Get();
    if (!IsUInt8(input)) return;
    if (const Constant* constant = AsConstant(input)) {
      const QuantInfo quant = ShiftZeroPoints(constant->shape.quant, context_, -128);
      // The other way round the bytes change in the same way.
      if (Constant* converted = ConvertInt8ToUInt8(context_, *constant, quant)) {
        converted->shape.type = DataType::Int8Asymmetric;
        link.Set(converted);
      }
      return;
    }
    GraphBuilder builder = GraphBuilder::Before(context_, *link.user);
    Tensor* converted = builder.Create<RequantizeLayer>(input->shape, input)->GetOutput();
    MakeInt8(*converted);
    link.Set(converted);
  }

  void MakeResultInt8(OpResult& result) {
    if (!IsUInt8(&result)) return;
    AddConversionBehind(*result.GetProducer(), result);
    MakeInt8(result);
  }

  Graph& graph_;
  Context& context_;
};

}  // namespace

bool DataTransformPass::Run(Graph& graph) {
  const auto isDynamic = [](const Input* input) { return input->shape.IsDynamic(); };
  if (llvm::any_of(graph.inputs, isDynamic)) return true;
  Transformer transformer(graph);
  ConvertAsymInt8ToAsymUInt8Pass toUInt8;
  toUInt8.isPiece = true;
  // Filters with a scale for each channel are read as they are.
  toUInt8.convertsConstant = [](const Constant& constant) {
    return !constant.shape.IsPerChannelQuantized();
  };
  toUInt8.Run(graph);

  transformer.RemoveIdentities();
  const bool isFine = transformer.KeepRecurrentLayers();
  transformer.CancelPairs();
  transformer.CoarsenProducts();
  transformer.KeepQuantisationOfExtremes();
  return isFine;
}

}  // namespace quiren::vpu
