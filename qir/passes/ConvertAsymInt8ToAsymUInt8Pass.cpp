#include <unordered_set>

#include "qir/GraphBuilder.h"
#include "qir/LayerQueries.h"
#include "qir/passes/Int8Constant.h"
#include "qir/passes/Passes.h"

namespace quiren::qir {
namespace {

bool IsInt8(const Tensor& tensor) { return tensor.shape.type == DataType::Int8Asymmetric; }

class Converter {
 public:
  Converter(Graph& graph, bool keepsInterface) : graph_(graph), keepsInterface_(keepsInterface) {
    for (const Layer& layer : graph) {
      if (NeedsInt8(layer)) keepInt8_.insert(&layer);
    }
  }

  // Where Int8 meets UInt8. They start as Int8 to Int8: ConvertResults makes the difference.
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

  // Other graphs that read the same constant are converted by themselves, if at all.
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
            context_, *constant, ShiftZeroPoints(constant->shape.quant, context_, 128));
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
        const auto isFixed = [&](const InputLink& use) { return KeepsInt8(*use.user); };
        if (IsInt8(result) && llvm::none_of(result.uses, isFixed)) ConvertType(result);
      }
    }
  }

 private:
  // States stay what they are between two runs, whoever defines an operation of its own has agreed
  // to the types that the caller gave it, and the caller of the network goes on with Int8, too.
  // Casts take the stored numbers over, which change on one side only.
  bool NeedsInt8(const Layer& layer) const {
    if (layer.Is<CastLayer>()) return IsInt8(*layer.GetInput(0)) != IsInt8(*layer.GetOutput());
    return layer.Is<UpdateInputLayer, CustomBase>() || (keepsInterface_ && layer.Is<OutputLayer>());
  }
  bool KeepsInt8(const Layer& layer) const { return keepInt8_.contains(&layer); }

  bool StaysInt8(const Tensor& tensor) const {
    const Layer* producer = tensor.GetProducer();
    return producer ? KeepsInt8(*producer) : !tensor.IsInput() || keepsInterface_;
  }

  void ConvertType(Tensor& tensor) {
    tensor.shape.type = DataType::UInt8Asymmetric;
    tensor.shape.quant = ShiftZeroPoints(tensor.shape.quant, context_, 128);
  }

  // For all that read a tensor which stays Int8, but don't want it so.
  void AddConversionBehind(Tensor& tensor, LayerList::iterator position) {
    const auto wantsUInt8 = [&](const InputLink& use) { return !KeepsInt8(*use.user); };
    if (!IsInt8(tensor) || llvm::none_of(tensor.uses, wantsUInt8)) return;
    auto conversion = context_.CreateLayer<RequantizeLayer>(tensor.shape, &tensor);
    tensor.ReplaceUsesIf(conversion->GetOutput(), [&](const InputLink& use) {
      return use.user != conversion.get() && wantsUInt8(use);
    });
    graph_.InsertBefore(position, std::move(conversion));
  }
  void AddConversionBefore(InputLink& link) {
    Tensor* tensor = link.Get();
    if (!tensor || !IsInt8(*tensor) || StaysInt8(*tensor)) return;
    GraphBuilder builder = GraphBuilder::Before(context_, *link.user);
    link.Set(builder.Create<RequantizeLayer>(tensor->shape, tensor)->GetOutput());
  }

  // Layers take Int8 with a zero point next to Int8 without, but not next to UInt8: where both
  // meet, symmetric Int8 goes the same way as the other. Constant filters follow their data later,
  // and no target could convert what has a scale for each channel.
  void AlignTypes(Layer& layer) {
    const auto isInt8 = [](const Tensor* tensor) { return tensor && IsInt8(*tensor); };
    if (layer.Is<ControlFlowBase, RequantizeLayer>() ||
        (llvm::none_of(layer.GetInputTensors(), isInt8) &&
         llvm::none_of(layer.GetOutputs(), IsInt8))) {
      return;
    }
    for (InputLink& link : layer.GetInputs()) {
      Tensor* tensor = link.Get();
      if (!tensor || tensor->shape.type != DataType::Int8Symmetric ||
          tensor->shape.IsPerChannelQuantized()) {
        continue;
      }
      const Shape aligned(DataType::Int8Asymmetric, tensor->shape, tensor->shape.quant);
      if (const Constant* constant = AsConstant(tensor)) {
        if (layer.Is<ConvolutionBase, QLSTMV2Layer>()) continue;
        link.Set(context_.CreateConstant(aligned, constant->data));
      } else {
        GraphBuilder builder = GraphBuilder::Before(context_, layer);
        link.Set(builder.Create<RequantizeLayer>(aligned, tensor)->GetOutput());
      }
    }
    for (OpResult& result : layer.GetOutputs()) {
      if (result.shape.type != DataType::Int8Symmetric) continue;
      GraphBuilder builder = GraphBuilder::After(context_, layer);
      const Layer* conversion = builder.Create<RequantizeLayer>(result.shape, &result);
      result.ReplaceUsesExcept(conversion->GetOutput(), conversion);
      result.shape.type = DataType::Int8Asymmetric;
    }
  }

  Graph& graph_;
  const bool keepsInterface_;
  Context& context_ = graph_.GetContext();
  std::unordered_set<const Layer*> keepInt8_;
};

}  // namespace

bool ConvertAsymInt8ToAsymUInt8Pass::Run(Graph& graph) {
  const auto* info = FindCompletedPass<ModuleInfoPass>(completedPasses);
  if (info && info->hasDynamicShape) return true;
  // A branch or loop answers in the type that the results of its layer will have.
  const bool keepsInterface = graph.IsMain() || isPiece;
  Converter converter(graph, keepsInterface);
  converter.AddConversions();
  if (!keepsInterface) converter.ConvertInputs();
  converter.ConvertConstants(convertsConstant);
  converter.ConvertResults();
  return true;
}

}  // namespace quiren::qir
