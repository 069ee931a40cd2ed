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

// Has functions for the changes that the pass makes to a graph after it has converted Int8 to
// UInt8. A RequantizeLayer, which the functions add or remove, converts 8-bit data to another type,
// scale or zero point.
class Transformer {
 public:
  explicit Transformer(Graph& graph) : graph_(graph), context_(graph.GetContext()) {}

  // Removes each RequantizeLayer that changes neither the type nor the scale and zero point.
  void RemoveNeedlessRequantisations() {
    ForEach<RequantizeLayer>([&](RequantizeLayer& layer) {
      Tensor* input = layer.GetInput(0);
      if (!HasSameType(input->shape, layer.GetOutput()->shape)) return;
      layer.GetOutput()->ReplaceAllUsesWith(input);
      graph_.Erase(&layer);
    });
  }

  // Converts the 8-bit operands and results of each QLSTMV2Layer from UInt8 to Int8. The DSP
  // computes this layer in Int8, but the pass has converted Int8 tensors to UInt8 before. Returns
  // false if the input of such a layer is constant.
  bool ConvertLstmsToInt8() {
    bool succeeded = true;
    ForEach<QLSTMV2Layer>([&](QLSTMV2Layer& layer) {
      if (succeeded && AsConstant(layer.GetInput(0))) {
        LogWarning("QuantFullLSTM input should not be a constant.");
        succeeded = false;
      }
      if (!succeeded) return;

      // Convert all operands that have 8 bits. The first loop converts the input, and the weights
      // by which the gates multiply the input and the previous output. The second loop converts the
      // weights of the projection, and the previous output itself.
      for (uint32_t i = kLstmInput; i < kFirstPeephole; ++i) {
        ConvertOperandToInt8(layer.GetInputs()[i]);
      }
      for (const uint32_t i : {kProjection, kOutputState}) {
        ConvertOperandToInt8(layer.GetInputs()[i]);
      }
      // The new cell state has 16 bits, the other results have 8.
      enum Result : uint32_t { kNewOutputState, kNewCellState, kOutput };
      for (const uint32_t i : {kNewOutputState, kOutput}) ConvertResultToInt8(*layer.GetOutput(i));
    });
    return succeeded;
  }

  // Removes two RequantizeLayers in a row if the second one undoes the first, and no other layer
  // reads the data between them.
  void RemoveOpposedRequantisations() {
    ForEach<RequantizeLayer>([&](RequantizeLayer& second) {
      Layer* first = second.GetInput(0)->GetProducer();
      if (!first || !first->Is<RequantizeLayer>() || !first->GetOutput()->HasSingleUse()) return;

      // `first` clamps numbers that its result can't represent, and `second` can't restore them. If
      // the input can have such numbers, both layers stay.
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

  // Gives the result of each ElementWiseMulLayer, and of each PowLayer that squares, a scale that
  // the DSP can compute. The DSP converts products to the scale of the result by a factor that must
  // be below 1, so the scale of the result must be larger than that of the products. Where it
  // isn't, the layer gets a result with a slightly larger scale than the products, and a
  // RequantizeLayer behind it converts this result to the scale that the graph asks for.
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

  // Makes sure that the result of each ReduceMaxLayer and ReduceMinLayer has the scale and the zero
  // point of its input, because the DSP only copies the largest or smallest number. If the graph
  // asks for another scale or zero point, a RequantizeLayer behind the layer converts the result.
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
  // Calls `function` with each layer of the kind T. It may erase that layer, and layers before it.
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

  // Adds a RequantizeLayer behind `layer`, and lets all users of `result` read the RequantizeLayer
  // instead. The caller can then change the type of `result`: the users still get the old type.
  void ConvertResultBehind(Layer& layer, OpResult& result) {
    GraphBuilder builder = GraphBuilder::After(context_, layer);
    const Layer* conversion = builder.Create<RequantizeLayer>(result.shape, &result);
    result.ReplaceUsesExcept(conversion->GetOutput(), conversion);
  }

  // Increases the scale of the layer's result if it is too small for the DSP, as
  // CoarsenProductScales() explains. The layer multiplies `first` by `second`.
  void CoarsenProductScale(Layer& layer, const Tensor& first, const Tensor& second) {
    OpResult& result = *layer.GetOutput();
    if (!result.shape.IsQuantized()) return;
    const float productScale = first.shape.GetScale() * second.shape.GetScale();
    if (QuantizeMultiplierSmallerThanOne(double{productScale} / result.shape.GetScale())) return;
    ConvertResultBehind(layer, result);
    // The DSP multiplies the products by `productScale` / (scale of the result). This factor must
    // be below 1, so the result gets the next number above `productScale` as its scale.
    result.shape.quant =
        QuantInfo(std::nextafter(productScale, 2 * productScale), result.shape.GetZeroPoint());
  }

  // Changes the type of a UInt8 tensor to Int8, and its zero point so that it stands for the same
  // real numbers. Doesn't convert the data.
  void SetTypeToInt8(Tensor& tensor) {
    tensor.shape.type = DataType::Int8Asymmetric;
    tensor.shape.quant = ShiftZeroPoints(tensor.shape.quant, context_, -128);
  }

  // Lets a layer read an Int8 version of a UInt8 operand. Constants are converted here, other
  // tensors by a new RequantizeLayer. `link` is the layer's reference to the operand.
  void ConvertOperandToInt8(InputLink& link) {
    Tensor* input = link.Get();
    if (!IsUInt8(input)) return;

    if (const Constant* constant = AsConstant(input)) {
      const QuantInfo quant = ShiftZeroPoints(constant->shape.quant, context_, -128);
      // ConvertInt8ToUInt8() adds 128 to each byte. Here, 128 has to be subtracted, which gives the
      // same bits.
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

  // Lets a layer compute its result as Int8, and adds a RequantizeLayer that converts it to UInt8.
  void ConvertResultToInt8(OpResult& result) {
    if (!IsUInt8(&result)) return;
    ConvertResultBehind(*result.GetProducer(), result);
    SetTypeToInt8(result);
  }

  Graph& graph_;
  Context& context_;
};

}  // namespace

// Brings 8-bit data into the types, scales and zero points that the DSP can compute with. Leaves a
// graph with a dynamic input as it is, and returns true. Otherwise, returns false if the input of a
// QLSTMV2Layer is constant, which isn't supported.
bool DataTransformPass::Run(Graph& graph) {
  const auto isDynamic = [](const Input* input) { return input->shape.IsDynamic(); };
  if (llvm::any_of(graph.inputs, isDynamic)) return true;

  // First, convert Int8 tensors of the graph to UInt8, with the two exceptions below.
  Transformer transformer(graph);
  ConvertAsymInt8ToAsymUInt8Pass toUInt8;
  // The graph can be a piece of a network. Its inputs and outputs keep their types, because other
  // accelerators can write and read them.
  toUInt8.isPiece = true;

  // Filters with a scale for each channel stay as they are: the DSP reads them as Int8.
  toUInt8.convertsConstant = [](const Constant& constant) {
    return !constant.shape.IsPerChannelQuantized();
  };
  toUInt8.Run(graph);

  // Remove each RequantizeLayer that has nothing left to convert. For example, a layer that
  // converted Int8 to UInt8 can now have a UInt8 operand with the scale and the zero point of its
  // result.
  transformer.RemoveNeedlessRequantisations();

  // The DSP computes a QLSTMV2Layer in Int8. So convert its UInt8 operands to Int8 before the
  // layer, and its Int8 results to UInt8 behind it. Then remove conversions that cancel each other
  // out between two of these layers.
  const bool succeeded = transformer.ConvertLstmsToInt8();
  transformer.RemoveOpposedRequantisations();

  // The DSP can compute some layers only for certain scales of their results.
  transformer.CoarsenProductScales();
  transformer.KeepQuantisationOfMaxAndMin();
  return succeeded;
}

}  // namespace quiren::vpu
