#include <unordered_set>

#include "qir/GraphBuilder.h"
#include "qir/LayerQueries.h"
#include "qir/passes/Int8Constant.h"
#include "qir/passes/Passes.h"

namespace quiren::qir {
namespace {

bool IsInt8(const Tensor& tensor) { return tensor.shape.type == DataType::Int8Asymmetric; }

// Returns true if an If or While layer has a symmetric Int8 tensor where a graph that it runs has
// an asymmetric one, or the other way round. Also returns true if the condition of an If layer is
// Int8: it is false if the stored number is 0, which would become 128.
bool NeedsStoredInt8(const ControlFlowBase& layer) {
  const auto differ = [](const Tensor& a, const Tensor& b) {
    return a.shape.type != b.shape.type && BaseType(a.shape.type) == DataType::Int8 &&
           BaseType(b.shape.type) == DataType::Int8;
  };
  const bool isLoop = layer.Is<WhileLayer>();
  if (!isLoop && IsInt8(*layer.GetInput(0))) return true;
  const uint32_t firstOperand = isLoop ? 0 : 1;  // operand 0 of an IfLayer is its condition
  for (const GraphLink* link : {&layer.subgraphs.first, &layer.subgraphs.second}) {
    const Graph& graph = *link->Get();
    for (uint32_t i = 0; i < graph.inputs.size(); ++i) {
      if (differ(*graph.inputs[i], *layer.GetInput(firstOperand + i))) return true;
    }
    for (uint32_t i = 0; i < graph.outputs.size(); ++i) {
      const Tensor& output = *graph.outputs[i]->GetInput(0);
      if (i < layer.GetNumOutputs() && differ(output, *layer.GetOutput(i))) return true;
      // In the next round of a loop, the output replaces an operand.
      if (isLoop && differ(output, *layer.GetInput(i))) return true;
    }
  }
  return false;
}

// Changes the asymmetric Int8 tensors of a graph to UInt8, except those of layers that need Int8
// (see NeedsInt8). Between such a layer and its neighbours, a RequantizeLayer converts the data.
class Converter {
 public:
  // If `keepsInterface` is true, the inputs and outputs of the graph stay Int8. If `keepsBranches`
  // is true, so do the operands and results of If and While layers.
  Converter(Graph& graph, bool keepsInterface, bool keepsBranches)
      : graph_(graph), keepsInterface_(keepsInterface), keepsBranches_(keepsBranches) {
    for (const Layer& layer : graph) {
      if (NeedsInt8(layer)) keepInt8_.insert(&layer);
    }
  }

  // Adds a RequantizeLayer wherever an input or a result will have another type than a layer that
  // reads it needs. For example, an input of the main graph stays Int8, but a ReLULayer that reads
  // it will compute with UInt8. At first, the operand and the result of the new RequantizeLayer are
  // both Int8. ConvertInputs or ConvertResults later changes one of them to UInt8.
  //
  // Also makes some symmetric Int8 tensors asymmetric, see AlignTypes.
  void AddConversions() {
    if (keepsInterface_) {
      for (Input* input : graph_.inputs) AddConversionBehind(*input, graph_.begin());
    }
    for (auto position = graph_.begin(); position != graph_.end();) {
      Layer& layer = *position++;
      if (!KeepsInt8(layer)) {
        AlignTypes(layer);
        continue;
      }
      for (InputLink& input : layer.GetInputs()) AddConversionBefore(input);
      for (OpResult& result : layer.GetOutputs()) AddConversionBehind(result, position);
    }
  }

  void ConvertInputs() {
    for (Input* input : graph_.inputs) {
      if (IsInt8(*input) && !input->uses.empty()) ConvertType(*input);
    }
  }

  // Converts the constants of layers that will compute with UInt8. If there is a `filter`, converts
  // only those that it accepts. Only layers of this graph read the new constants, since other
  // graphs with the same constant may keep Int8.
  void ConvertConstants(const std::function<bool(const Constant&)>& filter) {
    const auto keepsInt8 = [&](const Layer& layer) {
      return layer.GetOwner() != &graph_ || KeepsInt8(layer);
    };
    for (Layer& layer : graph_) {
      if (keepsInt8(layer)) continue;
      for (const InputLink& input : layer.GetInputs()) {
        Constant* constant = AsConstant(input.Get());
        if (!constant || !IsInt8(*constant) || (filter && !filter(*constant))) continue;
        Constant* converted = ConvertInt8ToUInt8(
            context_, *constant, ShiftZeroPoints(constant->shape.quant, context_, kUInt8Offset));
        if (!converted) continue;
        constant->ReplaceUsesIf(converted,
                                [&](const InputLink& use) { return !keepsInt8(*use.user); });
      }
    }
  }

  void ConvertResults() {
    for (Layer& layer : graph_) {
      if (KeepsInt8(layer)) continue;
      for (OpResult& result : layer.GetOutputs()) {
        const auto needsInt8 = [&](const InputLink& use) { return KeepsInt8(*use.user); };
        if (IsInt8(result) && llvm::none_of(result.uses, needsInt8)) ConvertType(result);
      }
    }
  }

 private:
  // Returns true for layers whose Int8 operands and results must stay Int8:
  // - UpdateInputLayer, because the next inference reads the state in the type that it had,
  // - custom layers, because their code expects the types that the caller declared,
  // - output layers, if the graph keeps its interface,
  // - If and While layers, if the graphs that they run keep their interfaces,
  // - casts between Int8 and another type, because they copy the stored numbers, and these would
  //   change with UInt8.
  bool NeedsInt8(const Layer& layer) const {
    if (layer.Is<CastLayer>()) return IsInt8(*layer.GetInput(0)) != IsInt8(*layer.GetOutput());
    return layer.Is<UpdateInputLayer, CustomBase>() ||
           (keepsInterface_ && layer.Is<OutputLayer>()) ||
           (keepsBranches_ && layer.Is<ControlFlowBase>());
  }
  bool KeepsInt8(const Layer& layer) const { return keepInt8_.contains(&layer); }

  bool StaysInt8(const Tensor& tensor) const {
    const Layer* producer = tensor.GetProducer();
    return producer ? KeepsInt8(*producer) : !tensor.IsInput() || keepsInterface_;
  }

  void ConvertType(Tensor& tensor) {
    tensor.shape.type = DataType::UInt8Asymmetric;
    tensor.shape.quant = ShiftZeroPoints(tensor.shape.quant, context_, kUInt8Offset);
  }

  // The type of `tensor` won't change. If it is Int8, some layers that read `tensor` may still
  // compute with UInt8 later. For these layers, adds a RequantizeLayer at `position`, and lets them
  // read its result instead of `tensor`.
  void AddConversionBehind(Tensor& tensor, LayerList::iterator position) {
    const auto wantsUInt8 = [&](const InputLink& use) { return !KeepsInt8(*use.user); };
    if (!IsInt8(tensor) || llvm::none_of(tensor.uses, wantsUInt8)) return;
    auto conversion = context_.CreateLayer<RequantizeLayer>(tensor.shape, &tensor);
    tensor.ReplaceUsesIf(conversion->GetOutput(), [&](const InputLink& use) {
      return use.user != conversion.get() && wantsUInt8(use);
    });
    graph_.InsertBefore(position, std::move(conversion));
  }

  // `link` is an operand of a layer that keeps Int8. If the operand's tensor is Int8 now, but will
  // become UInt8 later, adds a RequantizeLayer in front of the layer, which then reads its result.
  void AddConversionBefore(InputLink& link) {
    Tensor* tensor = link.Get();
    if (!tensor || !IsInt8(*tensor) || StaysInt8(*tensor)) return;
    GraphBuilder builder = GraphBuilder::Before(context_, *link.user);
    link.Set(builder.Create<RequantizeLayer>(tensor->shape, tensor)->GetOutput());
  }

  // This pass changes asymmetric Int8 to UInt8, but not symmetric Int8, and most layers can't mix
  // UInt8 with symmetric Int8. So if the layer has an asymmetric Int8 operand or result, this
  // function makes its symmetric ones asymmetric, too. AlignOperand tells which operands stay
  // symmetric.
  //
  // If and While layers stay as they are, and so do RequantizeLayers, which convert between any two
  // quantised types.
  void AlignTypes(Layer& layer) {
    if (layer.Is<ControlFlowBase, RequantizeLayer>()) return;
    const auto isInt8 = [](const Tensor* tensor) { return tensor && IsInt8(*tensor); };
    const bool hasAsymmetricInt8 =
        llvm::any_of(layer.GetInputTensors(), isInt8) || llvm::any_of(layer.GetOutputs(), IsInt8);
    if (!hasAsymmetricInt8) return;
    for (InputLink& operand : layer.GetInputs()) AlignOperand(layer, operand);
    for (OpResult& result : layer.GetOutputs()) AlignResult(layer, result);
  }

  // Lets the layer read a symmetric Int8 operand as an asymmetric one. Operands with a scale for
  // each channel stay symmetric, and so do constant weights, which some backends convert later.
  void AlignOperand(Layer& layer, InputLink& operand) {
    Tensor* tensor = operand.Get();
    if (!tensor || tensor->shape.type != DataType::Int8Symmetric ||
        tensor->shape.IsPerChannelQuantized()) {
      return;
    }

    // The stored numbers stay the same: a symmetric tensor is an asymmetric one whose zero point is
    // 0.
    const Shape aligned(DataType::Int8Asymmetric, tensor->shape, tensor->shape.quant);
    const Constant* constant = AsConstant(tensor);
    if (!constant) {
      GraphBuilder builder = GraphBuilder::Before(context_, layer);
      operand.Set(builder.Create<RequantizeLayer>(aligned, tensor)->GetOutput());
    } else if (!layer.Is<ConvolutionBase, QLSTMV2Layer>()) {
      operand.Set(context_.CreateConstant(aligned, constant->data));
    }
  }

  // Makes a symmetric Int8 result of the layer asymmetric. The layers that read it get a symmetric
  // copy.
  void AlignResult(Layer& layer, OpResult& result) {
    if (result.shape.type != DataType::Int8Symmetric) return;
    GraphBuilder builder = GraphBuilder::After(context_, layer);
    const Layer* conversion = builder.Create<RequantizeLayer>(result.shape, &result);
    result.ReplaceUsesExcept(conversion->GetOutput(), conversion);
    result.shape.type = DataType::Int8Asymmetric;
  }

  Graph& graph_;
  const bool keepsInterface_, keepsBranches_;
  Context& context_ = graph_.GetContext();
  std::unordered_set<const Layer*> keepInt8_;  // the layers for which NeedsInt8 holds
};

}  // namespace

// Changes the asymmetric Int8 tensors of a graph to UInt8, for accelerators that compute only with
// UInt8. Each number is then stored as an integer that is larger by 128, and so is the zero point.
bool ConvertAsymInt8ToAsymUInt8Pass::Run(Graph& graph) {
  // Networks whose extents are known only when they run stay as they are.
  const auto* info = FindCompletedPass<ModuleInfoPass>(completedPasses);
  if (info && info->hasDynamicShape) return true;

  // The inputs and outputs of the main graph stay Int8, because the caller of the library expects
  // that. If `isPiece` is true, the graph is the part of a network that one accelerator runs. Its
  // inputs and outputs stay Int8, too, because other accelerators read and write them. Any other
  // graph belongs to an If or While layer, whose operands and results normally become UInt8.
  const bool keepsInterface = graph.IsMain() || isPiece || keepsBranches;
  Converter converter(graph, keepsInterface, keepsBranches);

  // Add a RequantizeLayer wherever Int8 and UInt8 will meet.
  converter.AddConversions();

  // Change the types. A backend can set `convertsConstant`, a member of this pass. Constants for
  // which this function returns false stay Int8.
  if (!keepsInterface) converter.ConvertInputs();
  converter.ConvertConstants(/*filter=*/convertsConstant);
  converter.ConvertResults();
  return true;
}

// A tensor can be symmetric outside of a branch or a loop and asymmetric inside, or the other way
// round. The stored numbers are the same then. If only the asymmetric side became UInt8, they would
// differ by 128, so all tensors that enter or leave branches and loops stay Int8 in such a network.
// The condition of an If layer can also need that, see NeedsStoredInt8.
bool ConvertAsymInt8ToAsymUInt8Pass::RunOnModule(Module& module) {
  for (const auto& graph : module.graphs) {
    for (const Layer& layer : *graph) {
      const auto* control = layer.As<ControlFlowBase>();
      keepsBranches |= control && NeedsStoredInt8(*control);
    }
  }
  return Pass::RunOnModule(module);
}

}  // namespace quiren::qir
