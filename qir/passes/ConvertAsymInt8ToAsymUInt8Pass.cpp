#include "qir/GraphBuilder.h"
#include "qir/LayerQueries.h"
#include "qir/passes/Int8Constant.h"
#include "qir/passes/Passes.h"

namespace quiren::qir {
namespace {

bool IsInt8(const Tensor& tensor) { return tensor.shape.type == DataType::Int8Asymmetric; }

bool IsReadOnlyByAState(const Tensor& tensor) {
  return tensor.HasSingleUse() && tensor.uses.begin()->user->Is<UpdateInputLayer>();
}

class Converter {
 public:
  Converter(Graph& graph, bool keepsInterface) : graph_(graph), keepsInterface_(keepsInterface) {}

  // The caller of the network goes on with Int8: conversions stand where its tensors come in and
  // go out.
  void KeepInterface() {
    for (Input* input : graph_.inputs) {
      if (IsInt8(*input)) AddConversionBehind(*input);
    }
    for (OutputLayer* output : graph_.outputs) {
      if (output->GetInput(0)->IsOpResult()) AddConversionBefore(*output);
    }
  }

  void ConvertInputs() {
    for (Input* input : graph_.inputs) {
      if (IsInt8(*input) && !input->uses.empty()) ConvertType(*input);
    }
  }

  // States stay what they are between two runs.
  void KeepStates() {
    for (Layer& layer : graph_) {
      if (layer.Is<UpdateInputLayer>() && !layer.GetInput(0)->IsConstant()) {
        AddConversionBefore(layer);
      }
    }
  }

  // Other graphs that read the same constant are converted by themselves, if at all.
  void ConvertConstants(const std::function<bool(const Constant&)>& filter) {
    const auto keepsInt8 = [&](const Layer& layer) {
      return layer.GetOwner() != &graph_ || layer.Is<UpdateInputLayer>() ||
             (layer.Is<OutputLayer>() && keepsInterface_);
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
      for (OpResult& result : layer.GetOutputs()) {
        const bool isFixed =
            IsReadOnlyByAState(result) || (keepsInterface_ && result.IsGraphOutput());
        if (IsInt8(result) && !isFixed) ConvertType(result);
      }
    }
  }

 private:
  void ConvertType(Tensor& tensor) {
    tensor.shape.type = DataType::UInt8Asymmetric;
    tensor.shape.quant = ShiftZeroPoints(tensor.shape.quant, context_, 128);
  }

  // These start as Int8 to Int8: ConvertResults makes the difference.
  void AddConversionBehind(Input& input) {
    auto conversion = context_.CreateLayer<RequantizeLayer>(input.shape, &input);
    input.ReplaceUsesIf(conversion->GetOutput(), [&](const InputLink& use) {
      return use.user != conversion.get() && !use.user->Is<OutputLayer>();
    });
    if (conversion->GetOutput()->uses.empty()) return;
    graph_.InsertBefore(graph_.begin(), std::move(conversion));
  }
  void AddConversionBefore(Layer& reader) {
    Tensor* tensor = reader.GetInput(0);
    if (!IsInt8(*tensor)) return;
    GraphBuilder builder = GraphBuilder::Before(context_, reader);
    reader.SetInput(0, builder.Create<RequantizeLayer>(tensor->shape, tensor)->GetOutput());
  }

  Graph& graph_;
  const bool keepsInterface_;
  Context& context_ = graph_.GetContext();
};

}  // namespace

bool ConvertAsymInt8ToAsymUInt8Pass::Run(Graph& graph) {
  const auto* info = FindCompletedPass<ModuleInfoPass>(completedPasses);
  if (info && info->hasDynamicShape) return true;
  // A branch or loop answers in the type that the results of its layer will have.
  const bool keepsInterface = graph.IsMain() || isPiece;
  Converter converter(graph, keepsInterface);
  if (keepsInterface) converter.KeepInterface();
  converter.KeepStates();
  if (!keepsInterface) converter.ConvertInputs();
  converter.ConvertConstants(convertsConstant);
  converter.ConvertResults();
  return true;
}

}  // namespace quiren::qir
