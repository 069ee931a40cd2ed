#include "common/HwConfig.h"
#include "proprietary/backends/vpu/CustomOps.h"
#include "proprietary/backends/vpu/cv/CvEngine.h"
#include "proprietary/backends/vpu/support/Rules.h"
#include "quiren/proprietary/vpu/CommandRecord.h"

namespace quiren::vpu {

using namespace qir;

void Check(const BackendCustomLayer& layer, LayerReport& report) {
  if (!report.Need(layer.targetName == "vpu",
                   "qir.GetTargetName() == \"vpu\" Not a custom layer for VPU")) {
    return;
  }
  report.CheckExtents(/*takesAnyRank=*/false);
  report.CheckData();
  report.NeedInRange("input number", layer.GetNumInputs(), 0u, kSlots);
  report.NeedInRange("output number", layer.GetNumOutputs(), 0u, kSlots);
  if (!report.IsSupported()) return;

  constexpr DataType kTypes[] = {DataType::Int8Asymmetric,  DataType::UInt8Asymmetric,
                                 DataType::Int16Asymmetric, DataType::UInt16Asymmetric,
                                 DataType::Int8Symmetric,   DataType::Int16Symmetric,
                                 DataType::Int32,           DataType::UInt32,
                                 DataType::Float16,         DataType::Float32,
                                 DataType::Boolean};
  for (uint32_t i = 0; i < layer.GetNumInputs(); ++i) {
    if (!report.Need(layer.GetInput(i), "input {} is missing", i)) return;
    report.NeedType(report.GetInput(i), kTypes);
    if (layer.GetInput(i)->IsConstant() && !report.NeedConstant(i)) return;
  }
  for (const OpResult& result : layer.GetOutputs()) report.NeedType(result.shape, kTypes);
  const CustomOpInfo* info = FindCustomOp(layer.opName, layer.vendorName);
  if (!info) {
    report.Reject("false unknown custom op (opName: {}, vendorName: {})", layer.opName,
                  layer.vendorName);
    return;
  }
  const auto inputs = MakeCustomOpInputDescs(layer);
  const auto outputs = MakeCustomOpOutputDescs(layer);
  report.Need(info->isSupported(inputs.size(), inputs.data(), outputs.size(), outputs.data()),
              "isSupported custom op callback reports unsupported for opName {}, vendorName {}",
              layer.opName, layer.vendorName);
}

void Check(const CVCommonLayer& layer, LayerReport& report) {
  if (!report.CheckTensors(/*takesAnyRank=*/true)) return;
  report.Need(layer.vendorName == "vyk", "false Unsupported vendorName: {}", layer.vendorName);
  report.NeedInRange("input number", layer.GetNumInputs(), 0u, kSlots);
  report.NeedInRange("output number", layer.GetNumOutputs(), 0u, kSlots);
  if (!HwConfig::HasCvSupport()) {
    LogWarning("VPU CV OP support is not enabled");
    return report.Reject("false VPU does not enable CV OP support");
  }
  const std::string error = FindCvError(layer, report.bankSize);
  if (error.empty()) return;
  LogError("{} is not supported due to {}", layer.opName, error);
  report.Reject("false Unsupported op parameters for {}", layer.opName);
}

// A CommonCustomLayer was added by its name, without a device. The VPU can't run it: operations of
// plug-ins need the name of their device, too. If there is such a plug-in, the reason says so.
void Check(const CommonCustomLayer& layer, LayerReport& report) {
  if (FindCustomOp(layer.opName, layer.vendorName)) {
    report.Reject("{} of {} comes from a plug-in: name its device, \"vyk-dsp\"", layer.opName,
                  layer.vendorName);
  } else {
    report.Reject("unsupported operation");
  }
}

}  // namespace quiren::vpu
