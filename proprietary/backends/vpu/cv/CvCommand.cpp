#include "common/Log.h"
#include "proprietary/backends/vpu/cv/BilateralTables.h"
#include "proprietary/backends/vpu/cv/CvEngine.h"
#include "proprietary/backends/vpu/engines/Operands.h"

// Makes the DSP's commands for operations on images. The parameters of such a command contain a
// further record, which depends on the operation. CvEngine::fill writes that record.

namespace quiren::vpu {

namespace {

// Logs that there is no command for the operation.
void LogUnimplemented(const qir::CVCommonLayer& layer) {
  LogError("CV OP: Unimplemented OP: {}", layer.opName);
}

}  // namespace

// Writes the command for an operation on images into `record`. Returns a message if this fails, for
// example because a mandatory parameter is missing, or because the DSP doesn't support the type of
// the image.
Failure PlanCvOperation(const Job& job, CommandRecord& record) {
  const auto& layer = *job.layer.As<qir::CVCommonLayer>();
  const std::string failure = "CV OP: Fail to build command for " + layer.opName;
  const CvEngine* engine = FindCvEngine(layer.opName);
  if (!engine) {
    LogUnimplemented(layer);
    return failure;
  }

  // Read() logs what is wrong if it can't read the parameters. The log also calls such an operation
  // unimplemented.
  const auto cvLayer = CvLayer::Read(layer, job.memory.GetSmallerBank().size);
  if (!cvLayer) {
    LogUnimplemented(layer);
    return failure;
  }

  // Both the command and the operation on images within it have a version: major * 256 + minor.
  constexpr uint16_t kCommandVersion = 0x200, kOperationVersion = 0x100;

  // The parameters of the command consist of a few general fields and a record of the operation's
  // own. The engine fills in the latter.
  CvOperation operation;
  operation.type = static_cast<uint32_t>(engine->type);
  operation.bankSizes[0] = job.memory.GetBank(0).size;
  operation.bankSizes[1] = job.memory.GetBank(1).size;
  operation.version = kOperationVersion;
  if (!HasMandatoryParams(*engine, *cvLayer)) return failure;
  if (!engine->fill(*cvLayer, operation)) return failure;
  SetOperation(record, OpType::BUILTIN_CV_OP, operation, kCommandVersion);
  return {};
}

namespace {

// Binds the two tables of factors for a bilateral filter. `operation` has its parameters.
void BindBilateralTables(const CvOperation& operation, Operands& operands) {
  BilateralParams params;
  std::memcpy(&params, operation.params, sizeof params);
  operands.BindTable(/*slot=*/1, MakeRangeTable(params.elemSize, params.sigmaRange));
  operands.BindTable(/*slot=*/2, MakeSpaceTable(params.kernelSize, params.sigmaSpace));
}

}  // namespace

// Binds the operands of an operation on images, and the tables and the memory that it needs, to
// slots of its command.
void BindCvOperation(const Job& job, const CommandRecord& record, Operands& operands) {
  // Each input takes the next slot, as long as there is one. Constant scalars take none.
  uint32_t slot = 0;
  for (const qir::InputLink& input : job.layer.GetInputs()) {
    const qir::Constant* constant = AsConstant(input.Get());
    const bool isScalar = constant && constant->shape.GetRank() == 0;
    if (isScalar || slot == kSlots) continue;
    operands.BindInput(slot, input.Get());
    ++slot;
  }

  // A bilateral filter also reads two tables of factors, and Canny needs memory for intermediate
  // results.
  const auto operation = record.Get<CvOperation>();
  const auto type = static_cast<CvOpType>(operation.type);
  if (type == CvOpType::qcv_BilateralFilter) {
    BindBilateralTables(operation, operands);
  } else if (type == CvOpType::qcv_Canny) {
    operands.BindScratch(/*slot=*/1, job.layer.GetInput(0)->shape.GetByteSize());
  }
}

}  // namespace quiren::vpu
