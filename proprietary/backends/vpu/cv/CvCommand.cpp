#include "common/Log.h"
#include "proprietary/backends/vpu/cv/BilateralTables.h"
#include "proprietary/backends/vpu/cv/CvEngine.h"
#include "proprietary/backends/vpu/engines/Operands.h"

// Makes the DSP's commands for operations on images. The parameters of such a command contain a
// further record, which depends on the operation. CvEngine::fill writes that record.

namespace quiren::vpu {

// Writes the command for an operation on images into `record`. Returns a message if there is no
// such operation, or if it finds that a parameter is missing or unsupported.
Failure PlanCvOperation(const Job& job, CommandRecord& record) {
  const auto& layer = *job.layer.As<qir::CVCommonLayer>();
  const std::string failure = "CV OP: Fail to build command for " + layer.opName;
  const CvEngine* engine = FindCvEngine(layer.opName);
  const auto cvLayer =
      engine ? CvLayer::Read(layer, job.memory.GetSmallerBank().size) : std::nullopt;
  if (!cvLayer) {
    LogError("CV OP: Unimplemented OP: {}", layer.opName);
    return failure;
  }

  // The parameters of the command consist of a few general fields and a record of the operation's
  // own. The engine fills in the latter.
  CvOperation operation;
  operation.type = static_cast<uint32_t>(engine->type);
  for (uint32_t i = 0; i < 2; ++i) operation.bankSizes[i] = job.memory.GetBank(i).size;
  operation.version = 0x100;  // 1.0
  if (!HasMandatoryParams(*engine, *cvLayer) || !engine->fill(*cvLayer, operation)) return failure;
  SetOperation(record, OpType::BUILTIN_CV_OP, operation, /*version=*/0x200);
  return {};
}

// Assigns the tensors that an operation on images reads to the input slots of its command.
void BindCvOperation(const Job& job, const CommandRecord& record, Operands& operands) {
  // Each input takes the next slot, unless it is a constant scalar.
  uint32_t slot = 0;
  for (const qir::InputLink& input : job.layer.GetInputs()) {
    const qir::Constant* constant = AsConstant(input.Get());
    if (slot == kSlots || (constant && constant->shape.GetRank() == 0)) continue;
    operands.BindInput(slot++, input.Get());
  }

  // A bilateral filter also reads two tables of factors, and Canny needs memory for intermediate
  // results.
  const auto operation = record.Get<CvOperation>();
  if (operation.type == static_cast<uint32_t>(CvOpType::qcv_BilateralFilter)) {
    BilateralParams params;
    std::memcpy(&params, operation.params, sizeof params);
    const auto bindTable = [&](uint32_t tableSlot, const auto& table) {
      operands.BindInput(tableSlot, sizeof table, [table](uint8_t* memory, uint64_t size) {
        std::memcpy(memory, table.data(), std::min<uint64_t>(size, sizeof table));
      });
    };
    bindTable(/*tableSlot=*/1, MakeRangeTable(params.elemSize, params.sigmaRange));
    bindTable(/*tableSlot=*/2, MakeSpaceTable(params.kernelSize, params.sigmaSpace));
  } else if (operation.type == static_cast<uint32_t>(CvOpType::qcv_Canny)) {
    operands.BindScratch(/*slot=*/1, job.layer.GetInput(0)->shape.GetByteSize());
  }
}

}  // namespace quiren::vpu
