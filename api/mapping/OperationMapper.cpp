#include "api/mapping/OperationMapper.h"

#include <bit>

#include "api/Extensions.h"
#include "api/InterfaceFrame.h"
#include "api/ModelTypes.h"
#include "api/mapping/ExtensionOperations.h"
#include "api/mapping/Mapping.h"
#include "api/mapping/OperandTensor.h"

namespace quiren {
namespace {

// Null for an operation that no family maps.
const Mapping* FindMapping(int32_t code) {
  static const auto table = [] {
    std::vector<const Mapping*> mappings(kNumOperations);
    for (const auto family : GetMappingFamilies()) {
      for (const Mapping& mapping : family) {
        if (mapping.code == Mapping::kNoCode) continue;
        QUIREN_CHECK(mapping.code < kNumOperations) << mapping.name;
        mappings[mapping.code] = &mapping;
      }
    }
    return mappings;
  }();
  return code >= 0 && code < kNumOperations ? table[code] : nullptr;
}

// Counts from 31 on share a bit.
bool IsIn(uint32_t counts, size_t count) { return counts >> std::min<size_t>(count, 31) & 1; }

class OperandCheck {
 public:
  OperandCheck(const OperationMapper& mapper, const OperationRecord& operation)
      : mapper_(mapper), operation_(operation), name_(GetOperationName(operation.type)) {}

  bool Passes(const Mapping& mapping) const {
    const bool inputsFit = IsIn(mapping.inputCounts, operation_.inputs.size());
    const bool outputsFit = IsIn(mapping.outputCounts, operation_.outputs.size());
    switch (mapping.check) {
      case Mapping::kCountsSilently:
        return inputsFit && outputsFit;
      case Mapping::kFirstOperands:
        if (inputsFit && outputsFit && !IsMissing(operation_.inputs[0]) &&
            !IsMissing(operation_.outputs[0])) {
          return true;
        }
        LogError("Wrong input/output count or lifetime for {} op.", name_);
        return false;
      case Mapping::kAllOperands:
        break;
    }
    if (!inputsFit && std::popcount(mapping.inputCounts) > 1) return false;
    const bool inputsPass = CheckSide("in", operation_.inputs, inputsFit, mapping.inputCounts);
    return CheckSide("out", operation_.outputs, outputsFit, mapping.outputCounts) && inputsPass;
  }

 private:
  bool IsMissing(uint32_t operand) const {
    return mapper_.operands[operand].lifetime == OperandLifetime::kNoValue;
  }

  bool CheckSide(const char* side, const std::vector<uint32_t>& operands, bool fits,
                 uint32_t counts) const {
    if (!fits) {
      LogError("{}: Invalid number of {} operands. Got {} of {}", name_, side, operands.size(),
               std::countr_zero(counts));
      return false;
    }
    for (size_t i = 0; i < operands.size(); ++i) {
      if (!IsMissing(operands[i])) continue;
      LogError("{} {} operand {} is required but missing.", name_, side, i);
      return false;
    }
    return true;
  }

  const OperationMapper& mapper_;
  const OperationRecord& operation_;
  const std::string_view name_;
};

bool HasOperands(const OperationMapper& mapper, const std::vector<uint32_t>& indexes) {
  return std::ranges::all_of(indexes,
                             [&](uint32_t index) { return index < mapper.operands.size(); });
}

}  // namespace

bool OperationMapper::SetResult(uint32_t operand, qir::Tensor* tensor) {
  if (!tensors[operand]) {
    tensors[operand] = tensor;
    return true;
  }
  LogError(
      "operand {} has its value already: another operation writes it, or it comes from the caller",
      operand);
  return false;
}

MapResult MapOperation(OperationMapper& mapper, const OperationRecord& operation,
                       bool allowUnknown) {
  const std::string_view name = GetOperationName(operation.type);
  if (Debugs(kDebugCompilation)) LogInfo("MapOperation: {}", name);
  if (!HasOperands(mapper, operation.inputs) || !HasOperands(mapper, operation.outputs)) {
    LogError("{} has an operand that the model doesn't have", name);
    return MapResult::kFailed;
  }

  if (operation.type == kNamedOperationType) {
    return MapNamedOperation(mapper, operation.inputs, operation.outputs,
                             {operation.name, operation.vendor, operation.deviceName});
  }
  if (IsExtensionType(operation.type)) {
    if (MapExtensionOperation(mapper, operation) == MapResult::kMapped) return MapResult::kMapped;
  } else if (const Mapping* mapping = FindMapping(operation.type)) {
    if (!OperandCheck(mapper, operation).Passes(*mapping)) return MapResult::kFailed;
    Operation op(mapper, mapping->name, operation.inputs, operation.outputs);
    mapping->map(op);
    return op.Finish();
  }

  if (allowUnknown) {
    LogError("MapUnknon: {}", name);
    return MapUnknown(mapper, operation.inputs, operation.outputs);
  }
  LogError("Unsupported operation: {}", name);
  return MapResult::kFailed;
}

MapResult MapUnknown(OperationMapper& mapper, const std::vector<uint32_t>& inputs,
                     const std::vector<uint32_t>& outputs) {
  std::vector<qir::Tensor*> tensors;
  for (const uint32_t input : inputs) {
    const OperandLifetime lifetime = mapper.operands[input].lifetime;
    const bool isComputed =
        lifetime == OperandLifetime::kTemporary || lifetime == OperandLifetime::kInput;
    if (isComputed && mapper.tensors[input]) tensors.push_back(mapper.tensors[input]);
  }
  if (tensors.empty() && !inputs.empty() && mapper.tensors[inputs[0]]) {
    tensors.push_back(mapper.tensors[inputs[0]]);
  }
  for (const uint32_t output : outputs) {
    const qir::Shape type = ConvertOperandType(mapper.builder.context, mapper.operands[output]);
    if (type.type == qir::DataType::Invalid) {
      LogInfo("MapUnknown does not support invalid shape.");
      return MapResult::kNotTaken;
    }
    auto* layer = mapper.builder.Create<qir::UnknownLayer>(type, tensors);
    if (!mapper.SetResult(output, layer->GetOutput())) return MapResult::kFailed;
  }
  return MapResult::kMapped;
}

}  // namespace quiren
