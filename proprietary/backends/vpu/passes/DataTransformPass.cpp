#include <cmath>

#include "common/Log.h"
#include "proprietary/backends/vpu/FixedPoint.h"
#include "proprietary/backends/vpu/LstmOperands.h"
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

// The steps of the pass.
class Transformer {
 public:
  explicit Transformer(Graph& graph) : graph_(graph), context_(graph.GetContext()) {}

  // Removes requantisations that change neither the type nor the quantisation.
  void RemoveNeedlessRequantisations() {
    ForEach<RequantizeLayer>([&](RequantizeLayer& layer) {
      Tensor* input = layer.GetInput(0);
      if (!HasSameType(input->shape, layer.GetOutput()->shape)) return;
      layer.GetOutput()->ReplaceAllUsesWith(input);
      graph_.Erase(&layer);
    });
  }

  // Converts the 8-bit data around each full LSTM back to Int8, with which the DSP computes it.
  // Returns false if an LSTM has a constant input.
  bool ConvertLstmsToInt8() {
    bool succeeded = true;
    ForEach<QLSTMV2Layer>([&](QLSTMV2Layer& layer) {
      if (succeeded && AsConstant(layer.GetInput(0))) {
        LogWarning("QuantFullLSTM input should not be a constant.");
        succeeded = false;
      }
      if (!succeeded) return;

      // The input, the previous output and the 8-bit weights. The other operands have more bits.
      for (const uint32_t i : {0u, 1u, 2u, 3u, 4u, 5u, 6u, 7u, 8u, kProjection, kOutputState}) {
        ConvertOperandToInt8(layer.GetInputs()[i]);
      }
      // The new output state and the output; the new cell state in between has 16 bits.
      for (const uint32_t i : {0, 2}) ConvertResultToInt8(*layer.GetOutput(i));
    });
    return succeeded;
  }

  // Removes two requantisations in a row if the second one restores what the first one was given.
  void RemoveOpposedRequantisations() {
    ForEach<RequantizeLayer>([&](RequantizeLayer& second) {
      Layer* first = second.GetInput(0)->GetProducer();
      if (!first || !first->Is<RequantizeLayer>() || !first->GetOutput()->HasSingleUse()) return;

      // If the first one can't represent all numbers of its input, it clamps some, and must stay.
      Tensor* input = first->GetInput(0);
      if (!HasSameType(input->shape, second.GetOutput()->shape) ||
          !IsWithinRange(input->shape, first->GetOutput()->shape)) {
        return;
      }
      second.GetOutput()->ReplaceAllUsesWith(input);
      graph_.Erase(&second);
      graph_.Erase(first);
    });
  }

  // The DSP converts products to the scale of the result by a factor that must be below 1. Where it
  // isn't, the layer gets a result with the scale of the products, and a conversion behind it.
  void CoarsenProductScales() {
    ForEach<ElementWiseMulLayer>([&](ElementWiseMulLayer& layer) {
      CoarsenProductScale(layer, *layer.GetFirstInput(), *layer.GetSecondInput());
    });
    ForEach<PowLayer>([&](PowLayer& layer) {
      const Constant* exponent = AsConstant(layer.GetInput(1));
      const bool isSquare = exponent && HasOnlyValue(*exponent, 2);
      if (!isSquare) return;
      CoarsenProductScale(layer, *layer.GetInput(0), *layer.GetInput(0));
    });
  }

  // The DSP copies the largest or smallest number without converting it. So the result of the layer
  // gets the quantisation of its input, and is converted behind the layer.
  void KeepQuantisationOfMaxAndMin() {
    ForEach<ReduceBase>([&](ReduceBase& layer) {
      OpResult& result = *layer.GetOutput();
      const Shape& input = layer.GetInput(0)->shape;
      if (!layer.Is<ReduceMaxLayer, ReduceMinLayer>() || !result.shape.IsQuantized() ||
          HasSameQuantization(input, result.shape)) {
        return;
      }
      ConvertResultBehind(layer, result);
      result.shape.quant = QuantInfo(input.GetScale(), input.GetZeroPoint());
    });
  }

 private:
  // Calls the function with each layer of the kind T. It may erase this layer and those before it.
  template <typename T, typename F>
  void ForEach(F function) {
    for (auto position = graph_.begin(); position != graph_.end();) {
      Layer& layer = *position++;
      if (T* concrete = layer.As<T>()) function(*concrete);
    }
  }

  static bool HasSameType(const Shape& a, const Shape& b) {
    return a.type == b.type && HasSameQuantization(a, b);
  }

  // Puts a conversion to the result's present type behind the layer, so that the caller can then
  // change the type that the layer itself writes.
  void ConvertResultBehind(Layer& layer, OpResult& result) {
    GraphBuilder builder = GraphBuilder::After(context_, layer);
    const Layer* conversion = builder.Create<RequantizeLayer>(result.shape, &result);
    result.ReplaceUsesExcept(conversion->GetOutput(), conversion);
  }

  void CoarsenProductScale(Layer& layer, const Tensor& first, const Tensor& second) {
    OpResult& result = *layer.GetOutput();
    if (!result.shape.IsQuantized()) return;
    const float productScale = first.shape.GetScale() * second.shape.GetScale();
    if (QuantizeMultiplierSmallerThanOne(double{productScale} / result.shape.GetScale())) return;
    ConvertResultBehind(layer, result);
    // The next number above the scale of the products, so that the factor is just below 1.
    result.shape.quant =
        QuantInfo(std::nextafter(productScale, 2 * productScale), result.shape.GetZeroPoint());
  }

  // Declares a UInt8 tensor as Int8 that stands for the same real numbers.
  void SetTypeToInt8(Tensor& tensor) {
    tensor.shape.type = DataType::Int8Asymmetric;
    tensor.shape.quant = ShiftZeroPoints(tensor.shape.quant, context_, -128);
  }

  void ConvertOperandToInt8(InputLink& link) {
    Tensor* input = link.Get();
    if (!IsUInt8(input)) return;

    if (const Constant* constant = AsConstant(input)) {
      const QuantInfo quant = ShiftZeroPoints(constant->shape.quant, context_, -128);
      // This function adds 128 to each byte. Subtracting 128, which is needed here, gives the same
      // bits.
      if (Constant* converted = ConvertInt8ToUInt8(context_, *constant, quant)) {
        converted->shape.type = DataType::Int8Asymmetric;
        link.Set(converted);
      }
      return;
    }

    GraphBuilder builder = GraphBuilder::Before(context_, *link.user);
    Tensor* converted = builder.Create<RequantizeLayer>(input->shape, input)->GetOutput();
    SetTypeToInt8(*converted);
    link.Set(converted);
  }

  void ConvertResultToInt8(OpResult& result) {
    if (!IsUInt8(&result)) return;
    ConvertResultBehind(*result.GetProducer(), result);
    SetTypeToInt8(result);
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
  // The DSP reads filters with a scale for each channel as Int8.
  toUInt8.convertsConstant = [](const Constant& constant) {
    return !constant.shape.IsPerChannelQuantized();
  };
  toUInt8.Run(graph);

  transformer.RemoveNeedlessRequantisations();
  const bool succeeded = transformer.ConvertLstmsToInt8();
  transformer.RemoveOpposedRequantisations();
  transformer.CoarsenProductScales();
  transformer.KeepQuantisationOfMaxAndMin();
  return succeeded;
}

}  // namespace quiren::vpu
