#include "common/Log.h"
#include "common/TuningKeys.h"
#include "proprietary/backends/kipu/Csv.h"
#include "proprietary/backends/kipu/passes/Passes.h"

namespace quiren::kipu {
namespace {

// Returns a text with the extents and types of some tensors, such as "0:[8 3]:UInt8;1:[3]:Float32".
std::string DescribeTensors(const NetworkInfo& network, const std::vector<Id>& ids) {
  std::string text;
  for (size_t i = 0; i < ids.size(); ++i) {
    const qir::Shape& shape = network.GetTensor(ids[i])->shape;
    if (i != 0) text += ';';
    text += fmt::format("{}:[{}]:{}", i, JoinInts(shape), GetBaseTypeName(shape.type));
  }
  return text;
}

// Writes a list of all layers, with their inputs and outputs, to the log and to "layer_info.csv".
void ReportLayers(const NetworkInfo& network) {
  const std::string line(62, '-');
  LogInfo("{}", line);
  LogInfo("[Layers Information]");
  CsvTable table = {{"OP Index", "OP Name", "Input Tensor Index:Shape:Data Type",
                     "Output Tensor Index:Shape:Data Type"}};
  for (uint32_t i = 0; i < network.GetLayerCount(); ++i) {
    const std::string name = GetReportName(*network.GetLayer(i)),
                      inputs = DescribeTensors(network, network.GetLayerInputs(i)),
                      outputs = DescribeTensors(network, network.GetLayerOutputs(i));
    LogInfo("    [ Layer {} ] : {}", i, name);
    LogInfo("        Input Tensor: {}", inputs);
    LogInfo("        Output Tensor: {}", outputs);
    table.push_back({std::to_string(i), name, inputs, outputs});
  }
  LogInfo("{}", line);
  WriteCsv(GetKipuLogTmpPath() + "layer_info.csv", table);
}

}  // namespace

bool ParseQirNetworkPass::Run(qir::Graph& graph) {
  network = NetworkInfo(graph);
  if (tuning::kKIPUDumpDebugInfo.Get()) ReportLayers(network);
  return true;
}

bool CreateMemCtrlPass::Run(qir::Graph&) {
  memory = std::make_unique<MemCtrl>(
      qir::FindCompletedPass<ParseQirNetworkPass>(completedPasses)->network, config);
  return true;
}

}  // namespace quiren::kipu
