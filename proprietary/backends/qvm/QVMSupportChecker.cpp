#include "proprietary/backends/qvm/QVMSupportChecker.h"

#include <algorithm>

#include "compiler/TargetRegistry.h"
#include "qir/Dump.h"
#include "quiren/proprietary/qvm/Program.h"

namespace quiren::qvm {
namespace {

using namespace qir;

bool HasDynamicInput(const Layer& layer) {
  return std::ranges::any_of(layer.GetInputTensors(),
                             [](const Tensor* input) { return input->shape.IsDynamic(); });
}

bool HasDynamicOutput(const Layer& layer) {
  return std::ranges::any_of(layer.GetOutputTypes(),
                             [](const Shape& output) { return output.IsDynamic(); });
}

// Returns whether a network can keep values of this type from one inference to the next.
bool IsStateType(DataType type) {
  return type == DataType::Int16Symmetric || type == DataType::Int8Asymmetric ||
         type == DataType::UInt8Asymmetric;
}

bool IsFloat16Conversion(DataType from, DataType to) {
  return (from == DataType::Float16 && to == DataType::Float32) ||
         (from == DataType::Float32 && to == DataType::Float16);
}

// Rejects the layer if a dimension other than the first one, the batch, is dynamic. A tensor with a
// single dimension can't be dynamic at all.
void CheckDynamicBatchOnly(const Layer& layer, const Dimensions& dims,
                           SupportChecker::Report& report) {
  if (dims.GetRank() == 1 && dims.IsDynamic()) {
    report.Reject("Dynamic shape with rank 1 is not supported.");
  }
  for (uint32_t i = 1; i < dims.GetRank(); ++i) {
    if (dims[i] == kDynamic) report.Reject("Only support dynamic batch for{}", layer.GetKindName());
  }
}

void CheckDynamicBatchOnly(const Layer& layer, SupportChecker::Report& report) {
  for (const OpResult& output : layer.GetOutputs()) {
    CheckDynamicBatchOnly(layer, output.shape, report);
  }
  for (const Tensor* input : layer.GetInputTensors()) {
    CheckDynamicBatchOnly(layer, input->shape, report);
  }
}

}  // namespace

// Accepts a layer that joins two images along the height, both with the scale and zero point of the
// result. The QVM has no command for other concatenations.
void QVMSupportChecker::VisitConcatLayer(const ConcatLayer& layer) {
  Report report(*this);
  if (HasDynamicInput(layer)) return report.Reject("Cannot have dynamically shaped inputs.");
  if (HasDynamicOutput(layer)) return report.Reject("Cannot have dynamically shaped outputs.");
  if (layer.GetNumInputs() != 2) return report.Reject("inputTensor num should be equal to 2");

  // The output must be a single image that consists of both inputs, one below the other. From
  // here on, all problems are reported, not only the first one.
  const Shape& output = layer.GetOutput()->shape;
  if (output.GetRank() != 4) report.Reject("outputTensor rank should be equal to 4");
  if (!HasSameQuantization(layer.GetInput(0)->shape, output)) {
    report.Reject("Input0 and Output QuantInfo should be the same");
  }
  if (!HasSameQuantization(layer.GetInput(1)->shape, output)) {
    report.Reject("Input1 and Output QuantInfo should be the same");
  }
  if (output.empty() || output[Dimensions::N] != 1)
    report.Reject("batch size should be equal to 1");
  if (layer.axis != 1) report.Reject("Axis should be equal to DimIdx::H");
}

// Returns why the available targets can't run a graph that an If or While layer refers to. The list
// is empty if they can.
const std::vector<std::string>& QVMSupportChecker::CheckSubgraph(const Graph& graph) {
  const auto [known, isNew] = checkedGraphs_->try_emplace(&graph);
  std::vector<std::string>& reasons = known->second;
  if (!isNew) return reasons;

  // When the layer runs, its graphs aren't told the shapes of their inputs. So these shapes must be
  // known now.
  const auto isDynamicAndUsed = [](const Input* input) {
    return input->shape.IsDynamic() && !input->uses.empty();
  };
  if (std::ranges::any_of(graph.inputs, isDynamicAndUsed)) {
    return reasons = {"Subgraphs cannot have dynamically shaped inputs."};
  }

  // Each layer needs a target that can run it. For the QVM, use a checker that also knows the
  // graphs in `checkedGraphs_`.
  QVMSupportChecker checker(options, graph);
  checker.checkedGraphs_ = checkedGraphs_;
  checker.VisitGraph();
  compiler::TargetList others = compiler::CreateTargets(options);
  std::erase_if(others,
                [](const auto& target) { return target->GetKind() == compiler::TargetId::QVM; });
  std::vector<bool> supported = compiler::QuerySupportedLayers(others, graph);
  for (size_t i = 0; i < supported.size(); ++i) {
    if (checker.GetVerdicts()[i]) supported[i] = true;
  }
  if (std::ranges::count(supported, false) == 0) return reasons;

  // List the layers that no target can run, each with the reasons of the other targets. The QVM's
  // are left out: for an If layer, they would repeat this list for the graphs that it runs.
  reasons.push_back("Unsupported ops in subgraphs");
  const std::vector<std::string> otherReasons = compiler::QueryUnsupportedReasons(others, graph);
  size_t i = 0;
  for (const Layer& layer : graph) {
    if (!supported[i]) {
      std::string& text = reasons.emplace_back();
      text = fmt::format("no target takes {}\n{}", GetLayerLabel(layer), otherReasons[i]);
      text.pop_back();  // Report::Reject ends the last line
    }
    ++i;
  }
  return reasons;
}

// An If or While layer refers to two graphs, which the QVM runs on any targets. Rejects the layer
// if the available targets can't run one of these graphs.
void QVMSupportChecker::CheckSubgraphsSupported(const ControlFlowBase& layer, Report& report) {
  for (const GraphLink* link : {&layer.subgraphs.first, &layer.subgraphs.second}) {
    for (const std::string& reason : CheckSubgraph(*link->Get())) report.Reject("{}", reason);
    // The second graph is only checked if there is no reason to reject the layer yet.
    if (!report.IsSupported()) return;
  }
}

void QVMSupportChecker::VisitIfLayer(const IfLayer& layer) {
  Report report(*this);
  if (HasDynamicInput(layer)) return report.Reject("Cannot have dynamically shaped inputs.");
  if (HasDynamicOutput(layer)) return report.Reject("Cannot have dynamically shaped outputs.");
  CheckSubgraphsSupported(layer, report);
}

// Accepts a loop if all shapes are known, if each output is as large as the input that it becomes
// in the next round, and if the available targets can run the condition and the body.
void QVMSupportChecker::VisitWhileLayer(const WhileLayer& layer) {
  Report report(*this);
  if (HasDynamicInput(layer)) return report.Reject("Cannot have dynamically shaped inputs.");
  if (HasDynamicOutput(layer)) return report.Reject("Cannot have dynamically shaped outputs.");

  // Output i of a round is input i of the next one. They share a buffer, so their sizes must match.
  const auto inputs = layer.GetInputTensors();
  for (uint32_t i = 0; i < layer.GetNumOutputs(); ++i) {
    if (i >= inputs.size() ||
        inputs[i]->shape.GetByteSize64() != layer.GetOutput(i)->shape.GetByteSize64()) {
      return report.Reject("Output {} should be as large as input {}", i, i);
    }
  }
  CheckSubgraphsSupported(layer, report);
}

void QVMSupportChecker::VisitInitOnceLayer(const InitOnceLayer& layer) {
  Report report(*this);
  if (!IsStateType(layer.GetInput(0)->shape.type)) {
    report.Reject("Currently only support input of asym. uint8 and sym. int16.");
  }
}

void QVMSupportChecker::VisitUpdateInputLayer(const UpdateInputLayer& layer) {
  Report report(*this);
  if (!IsStateType(layer.GetInput(0)->shape.type)) {
    report.Reject("Currently only support input of asym. int8 and sym. int16.");
  }
}

// Accepts a layer that only converts signed 8-bit numbers to unsigned ones, or back, with the same
// scale.
void QVMSupportChecker::VisitRequantizeLayer(const RequantizeLayer& layer) {
  Report report(*this);
  if (layer.GetInput(0)->IsConstant())
    return report.Reject("Do not support all inputs as constant.");
  const Shape& from = layer.GetInput(0)->shape;
  const Shape& to = layer.GetOutput()->shape;

  // The QVM only flips the sign bit of each element. This adds 128 to convert Int8 to UInt8, or
  // subtracts 128 to convert back, so the zero points must differ by the same number.
  const bool toUnsigned =
      from.type == DataType::Int8Asymmetric && to.type == DataType::UInt8Asymmetric;
  const bool toSigned =
      from.type == DataType::UInt8Asymmetric && to.type == DataType::Int8Asymmetric;
  const int32_t offset = toUnsigned ? 128 : -128;
  if (!(toUnsigned || toSigned) || !IsScaleEqual(from.GetScale(), to.GetScale()) ||
      to.GetZeroPoint() - from.GetZeroPoint() != offset) {
    report.Reject("Unsupported requantization from {} to {}", from.type, to.type);
  }
}

void QVMSupportChecker::VisitCastLayer(const CastLayer& layer) {
  Report report(*this);
  CheckDynamicBatchOnly(layer, report);
  if (!options.graphBridging) report.Reject("Unsupport cast when graph bridging is disabled.");
  const DataType from = layer.GetInput(0)->shape.type, to = layer.GetOutput()->shape.type;
  if (!IsFloat16Conversion(from, to)) report.Reject("Unsupported cast from {} to {}", from, to);
}

// Accepts a layer that copies a tensor to memory with another padding. Its elements must stay as
// they are, or be converted between 16-bit and 32-bit floats.
void QVMSupportChecker::VisitRelayoutLayer(const RelayoutLayer& layer) {
  Report report(*this);
  CheckDynamicBatchOnly(layer, report);
  const Shape& from = layer.GetInput(0)->shape;
  const Shape& to = layer.GetOutput()->shape;

  // The QVM copies elements of 1, 2 and 4 bytes.
  const uint32_t elementSize = GetDataTypeSize(from.type);
  const bool keepsType =
      from.type == to.type && (elementSize == 1 || elementSize == 2 || elementSize == 4);
  const bool hasValidTypes = keepsType || IsFloat16Conversion(from.type, to.type);
  const bool hasValidShape =
      from.dims() == to.dims() && to.GetRank() <= platforms::qvm::kMaxRelayoutRank;

  // Reject the layer without a reason. Don't add one here: the texts of messages must not change.
  if (!hasValidTypes) report.Reject("");
  if (!hasValidShape) report.Reject("");
}

}  // namespace quiren::qvm
