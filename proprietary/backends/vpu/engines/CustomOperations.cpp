#include "proprietary/backends/vpu/CustomOps.h"
#include "proprietary/backends/vpu/engines/Engine.h"

// Layers for operations of plug-ins. The plug-in fills in the parameters of the command.

namespace quiren::vpu {
namespace {

// Returns the number by which the DSP finds the operation.
uint32_t HashNames(const std::string& names) {
  uint32_t hash = 5381;
  for (const uint8_t byte : names) hash = hash * 33 + byte;
  return hash;
}

}  // namespace

// Writes the command for an operation of a plug-in into `record`. The plug-in itself provides the
// parameters, by its function `kernelSetup`. Returns a message if there is no such plug-in, or if
// the plug-in reports an error.
Failure PlanCustomOperation(const Job& job, CommandRecord& record) {
  const auto& layer = *job.layer.As<qir::BackendCustomLayer>();
  const CustomOpInfo* info = FindCustomOp(layer.opName, layer.vendorName);
  if (!info) {
    return fmt::format("unknown custom op (opName: {}, vendorName: {})", layer.opName,
                       layer.vendorName);
  }
  const auto inputs = MakeCustomOpInputDescs(layer);
  const auto outputs = MakeCustomOpOutputDescs(layer);
  const bool isContiguous = job.memory.GetCapacity().banksMode == kContiguousBanks;

  // A plug-in may write `paramsSize` bytes, which fit into the record: LoadPlugin() has checked
  // that. The buffer is larger, so that a faulty plug-in that writes more does less harm.
  alignas(std::max_align_t) uint8_t params[4096] = {};
  if (info->kernelSetup(inputs.size(), inputs.data(), outputs.size(), outputs.data(), params,
                        isContiguous, /*bankCount=*/2, job.memory.GetBank(0).size,
                        job.memory.GetBank(1).size) != 0) {
    return "Custom OP KernelSetup callback returned an error.";
  }

  CustomOperation operation{HashNames(layer.opName + layer.vendorName)};
  std::copy_n(params, info->paramsSize, operation.params);
  SetOperation(record, OpType::CUSTOM_OP, operation);
  return {};
}

}  // namespace quiren::vpu
