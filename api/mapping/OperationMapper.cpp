#include "api/mapping/OperationMapper.h"

#include <algorithm>
#include <array>
#include <bit>

#include "api/Extensions.h"
#include "api/InterfaceFrame.h"
#include "api/ModelTypes.h"
#include "api/mapping/ExtensionOperations.h"
#include "api/mapping/Mapping.h"
#include "api/mapping/OperandTensor.h"

namespace quiren {
namespace {

// Returns the mapping, which creates the layers, for operations with this QuirenOperationCode.
// Returns nullptr if there is none.
const Mapping* FindMapping(int32_t code) {
  // The first call sorts the mappings by their codes.
  static const auto table = [] {
    std::array<const Mapping*, kNumOperations> mappings{};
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

// Returns whether the set `acceptedCounts` has the number `count`. Bit n of the set stands for the
// number n, and the last bit for 31 and all higher numbers.
bool Accepts(uint32_t acceptedCounts, size_t count) {
  constexpr size_t kLastBit = 31;
  return acceptedCounts >> std::min(count, kLastBit) & 1;
}

// Checks the inputs and outputs of an operation before its mapping is called.
class OperandCheck {
 public:
  OperandCheck(const OperationMapper& mapper, const OperationRecord& operation)
      : mapper_(mapper), operation_(operation), name_(GetOperationName(operation.type)) {}

  // Returns whether the operation has the operands that its mapping needs. `mapping.check` says
  // which of them are checked.
  bool Passes(const Mapping& mapping) const {
    const bool inputsFit = Accepts(mapping.inputCounts, operation_.inputs.size());
    const bool outputsFit = Accepts(mapping.outputCounts, operation_.outputs.size());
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

    // CheckSide logs the expected number of inputs if there are more or fewer. If several numbers
    // are accepted, there is no single one to log, so don't call it.
    if (!inputsFit && std::popcount(mapping.inputCounts) > 1) return false;
    const bool inputsPass = CheckSide("in", operation_.inputs, inputsFit, mapping.inputCounts);
    return CheckSide("out", operation_.outputs, outputsFit, mapping.outputCounts) && inputsPass;
  }

 private:
  bool IsMissing(uint32_t operand) const {
    return mapper_.operands[operand].lifetime == OperandLifetime::kNoValue;
  }

  // Checks the inputs or the outputs of the operation, and logs an error if they are wrong. `side`
  // is "in" or "out". `acceptedCounts` tells how many operands the mapping accepts, see Accepts,
  // and `countFits` whether there are that many.
  bool CheckSide(const char* side, const std::vector<uint32_t>& operands, bool countFits,
                 uint32_t acceptedCounts) const {
    if (!countFits) {
      LogError("{}: Invalid number of {} operands. Got {} of {}", name_, side, operands.size(),
               std::countr_zero(acceptedCounts));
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

// Returns whether the model has operands with all these indexes.
bool HasOperands(const OperationMapper& mapper, const std::vector<uint32_t>& indexes) {
  return std::ranges::all_of(indexes,
                             [&](uint32_t index) { return index < mapper.operands.size(); });
}

// Returns the tensors that the placeholders for an unknown operation read. These are the tensors of
// all its inputs with the lifetime kTemporary or kInput. If there are none, returns the tensor of
// the first input, for instance a constant. If that input has no tensor, returns an empty list.
std::vector<qir::Tensor*> GetPlaceholderInputs(const OperationMapper& mapper,
                                               const std::vector<uint32_t>& inputs) {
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
  return tensors;
}

}  // namespace

bool OperationMapper::SetResult(uint32_t operand, qir::Tensor* tensor) {
  if (std::ranges::count(leftOut, operand) != 0) {
    LogError("operand {} is computed too late: this operation or an earlier one reads it", operand);
    return false;
  }
  if (!tensors[operand]) {
    tensors[operand] = tensor;
    return true;
  }
  LogError(
      "operand {} has its value already: another operation writes it, or it comes from the caller",
      operand);
  return false;
}

// Converts an operation of the caller's model into layers of the compiler's graph. There are three
// kinds of operations: those that a vendor defines, those of an extension, and ordinary ones.
//
// `allowUnknown` is true if the caller only asks which operations are supported. An operation that
// isn't known then becomes a placeholder. Otherwise it is an error.
MapResult MapOperation(OperationMapper& mapper, const OperationRecord& operation,
                       bool allowUnknown) {
  const std::string_view name = GetOperationName(operation.type);
  if (IsDebugging(kDebugCompilation)) LogInfo("MapOperation: {}", name);
  if (!HasOperands(mapper, operation.inputs) || !HasOperands(mapper, operation.outputs)) {
    LogError("{} has an operand that the model doesn't have", name);
    return MapResult::kFailed;
  }

  // An operation that a vendor defines. Its name, vendor and device name say which one it is.
  if (operation.type == kNamedOperationType) {
    return MapNamedOperation(mapper, operation.inputs, operation.outputs,
                             {operation.name, operation.vendor, operation.deviceName});
  }
  // An operation of an extension. If it can't be converted, go on as for an unknown one.
  const bool isExtension = IsExtensionType(operation.type);
  if (isExtension && MapExtensionOperation(mapper, operation)) return MapResult::kMapped;

  // An ordinary operation, such as QUIREN_ADD, whose type has a mapping.
  const Mapping* mapping = isExtension ? nullptr : FindMapping(operation.type);
  if (mapping) {
    if (!OperandCheck(mapper, operation).Passes(*mapping)) return MapResult::kFailed;
    Operation op(mapper, mapping->name, operation.inputs, operation.outputs);
    mapping->map(op);
    return op.Finish();
  }

  // An unknown operation.
  if (allowUnknown) {
    LogError("MapUnknon: {}", name);
    return MapUnknown(mapper, operation.inputs, operation.outputs);
  }
  LogError("Unsupported operation: {}", name);
  return MapResult::kFailed;
}

// Adds placeholders to the graph, an UnknownLayer for each output, for an operation that can't be
// converted. So a caller who asks which operations of a model are supported still gets an answer
// for the operations that read these outputs. Returns kNotTaken if an output has an invalid type,
// and kFailed if it has its value already.
MapResult MapUnknown(OperationMapper& mapper, const std::vector<uint32_t>& inputs,
                     const std::vector<uint32_t>& outputs) {
  const std::vector<qir::Tensor*> tensors = GetPlaceholderInputs(mapper, inputs);
  for (const uint32_t output : outputs) {
    const qir::Shape shape = ConvertOperandType(mapper.builder.context, mapper.operands[output]);
    if (shape.type == qir::DataType::Invalid) {
      LogInfo("MapUnknown does not support invalid shape.");
      return MapResult::kNotTaken;
    }
    auto* layer = mapper.builder.Create<qir::UnknownLayer>(shape, tensors);
    if (!mapper.SetResult(output, layer->GetOutput())) return MapResult::kFailed;
  }
  return MapResult::kMapped;
}

}  // namespace quiren
