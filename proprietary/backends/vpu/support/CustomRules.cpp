#include "common/HwConfig.h"
#include "proprietary/backends/vpu/CustomOps.h"
#include "proprietary/backends/vpu/cv/CvEngine.h"
#include "proprietary/backends/vpu/support/Rules.h"
#include "quiren/proprietary/vpu/CommandRecord.h"

namespace quiren::vpu {

using namespace qir;

// Log texts: each tells why the VPU can't run a layer. Don't reword them, because users of the
// library may search the log for them. Most begin with "false" or with the condition that the layer
// doesn't meet. Functions and variables in such a condition can have other names than in this code.
namespace reason {

constexpr char kForOtherTarget[] = "qir.GetTargetName() == \"vpu\" Not a custom layer for VPU";
constexpr char kUnknownOperation[] = "false unknown custom op (opName: {}, vendorName: {})";
constexpr char kPlugInRefuses[] =
    "isSupported custom op callback reports unsupported for opName {}, vendorName {}";
constexpr char kUnknownVendor[] = "false Unsupported vendorName: {}";
constexpr char kNoImageOperations[] = "false VPU does not enable CV OP support";
constexpr char kUnsupportedParameters[] = "false Unsupported op parameters for {}";

}  // namespace reason

namespace {

// Checks the types of a plug-in's tensors. Returns false if an operand is nullptr, or if a constant
// has no data: the plug-in can't be asked then whether it supports the layer.
bool CheckTensorsOfPlugIn(const BackendCustomLayer& layer, LayerReport& report) {
  constexpr DataType kTypes[] = {DataType::Int8Asymmetric,  DataType::UInt8Asymmetric,
                                 DataType::Int16Asymmetric, DataType::UInt16Asymmetric,
                                 DataType::Int8Symmetric,   DataType::Int16Symmetric,
                                 DataType::Int32,           DataType::UInt32,
                                 DataType::Float16,         DataType::Float32,
                                 DataType::Boolean};
  for (uint32_t i = 0; i < layer.GetNumInputs(); ++i) {
    if (!report.Need(layer.GetInput(i), "input {} is missing", i)) return false;
    report.NeedType(report.GetInput(i), kTypes);
    // The plug-in reads constants, so these must have their data. NeedConstant() checks that, too.
    if (layer.GetInput(i)->IsConstant() && !report.NeedConstant(i)) return false;
  }
  for (const OpResult& result : layer.GetOutputs()) report.NeedType(result.shape, kTypes);
  return true;
}

}  // namespace

// Adds to `report` why the DSP can't run an operation of a plug-in, if it can't. Checks the number,
// types and extents of the tensors, and then asks the plug-in itself.
void Check(const BackendCustomLayer& layer, LayerReport& report) {
  if (!report.Need(layer.targetName == "vpu", reason::kForOtherTarget)) return;
  report.CheckExtents(/*takesAnyRank=*/false);
  report.CheckData();
  report.NeedInRange("input number", layer.GetNumInputs(), 0u, kSlots);
  report.NeedInRange("output number", layer.GetNumOutputs(), 0u, kSlots);
  if (!report.IsSupported()) return;
  if (!CheckTensorsOfPlugIn(layer, report)) return;

  const CustomOpInfo* info = FindCustomOp(layer.opName, layer.vendorName);
  if (!info) {
    report.Reject(reason::kUnknownOperation, layer.opName, layer.vendorName);
    return;
  }
  const auto inputs = MakeCustomOpInputDescs(layer);
  const auto outputs = MakeCustomOpOutputDescs(layer);
  report.Need(info->isSupported(inputs.size(), inputs.data(), outputs.size(), outputs.data()),
              reason::kPlugInRefuses, layer.opName, layer.vendorName);
}

// Adds to `report` why the DSP can't run an operation on images, if it can't. Each operation has
// checks of its own, which FindCvError() calls.
void Check(const CVCommonLayer& layer, LayerReport& report) {
  if (!report.CheckTensors(/*takesAnyRank=*/true)) return;
  constexpr std::string_view kVendor = "vyk";  // of all operations on images
  report.Need(layer.vendorName == kVendor, reason::kUnknownVendor, layer.vendorName);
  report.NeedInRange("input number", layer.GetNumInputs(), 0u, kSlots);
  report.NeedInRange("output number", layer.GetNumOutputs(), 0u, kSlots);
  if (!HwConfig::HasCvSupport()) {
    LogWarning("VPU CV OP support is not enabled");
    report.Reject(reason::kNoImageOperations);
    return;
  }

  const std::string error = FindCvError(layer, report.bankSize);
  if (error.empty()) return;
  LogError("{} is not supported due to {}", layer.opName, error);
  report.Reject(reason::kUnsupportedParameters, layer.opName);
}

// Rejects a custom operation for which the caller has named neither the DSP nor ZUNA as its device.
// If a plug-in for the DSP has the operation, the log tells the caller to name the DSP.
void Check(const CommonCustomLayer& layer, LayerReport& report) {
  if (FindCustomOp(layer.opName, layer.vendorName)) {
    report.Reject("{} of {} comes from a plug-in: name its device, \"vyk-dsp\"", layer.opName,
                  layer.vendorName);
  } else {
    report.Reject("unsupported operation");
  }
}

}  // namespace quiren::vpu
