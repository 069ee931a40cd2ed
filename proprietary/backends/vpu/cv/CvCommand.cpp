#include "common/Log.h"
#include "proprietary/backends/vpu/cv/BilateralTables.h"
#include "proprietary/backends/vpu/cv/CvEngine.h"
#include "proprietary/backends/vpu/engines/Operands.h"

// The engine of operations on images: makes the command, with the parameter record that
// CvEngine::fill writes, and binds the operands to its slots.

namespace quiren::vpu {

Failure PlanCvOperation(const Job& job, CommandRecord& record) {
  const auto& layer = *job.layer.As<qir::CVCommonLayer>();
  const std::string failure = "CV OP: Fail to build command for " + layer.opName;
  const CvEngine* engine = FindCvEngine(layer.opName);
  const auto cvLayer = engine ? CvLayer::Read(layer, job.memory.GetSmaller().size) : std::nullopt;
  if (!cvLayer) {
    LogError("CV OP: Unimplemented OP: {}", layer.opName);
    return failure;
  }

  CvOperation operation;
  operation.type = static_cast<uint32_t>(engine->type);
  for (uint32_t i = 0; i < 2; ++i) operation.bankSizes[i] = job.memory.GetBank(i).size;
  operation.version = 0x100;  // 1.0
  if (!HasMandatoryParams(*engine, *cvLayer) || !engine->fill(*cvLayer, operation)) return failure;
  SetOperation(record, OpType::BUILTIN_CV_OP, operation, /*version=*/0x200);
  return {};
}

void BindCvOperation(const Job& job, const CommandRecord& record, Operands& operands) {
  // Each input takes the next slot, unless it is a scalar.
  uint32_t slot = 0;
  for (const qir::InputLink& input : job.layer.GetInputs()) {
    const qir::Constant* constant = AsConstant(input.Get());
    if (slot == kSlots || (constant && constant->shape.GetRank() == 0)) continue;
    operands.BindInput(slot++, input.Get());
  }

  // Two operations need more than the operands of the layer.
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
