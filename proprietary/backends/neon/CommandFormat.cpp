#include "proprietary/backends/neon/CommandFormat.h"

#include <iterator>

#include "common/Log.h"

namespace quiren::neon {
namespace {

// Returns names[value], or `fallback` for a value without a name.
template <typename T, size_t N>
std::string_view GetEnumeratorName(T value, const char* const (&names)[N],
                                   std::string_view fallback) {
  const auto index = static_cast<uint32_t>(value);
  return index < N ? names[index] : fallback;
}

// Turns enumerations into their names for a message, and leaves other values as they are.
template <typename T>
const T& Printable(const T& value) {
  return value;
}
std::string_view Printable(NeonLifetime value) { return LifetimeToString(value); }
std::string_view Printable(NeonDataType value) { return DataTypeToString(value); }
std::string_view Printable(NeonDataLayout value) { return DataLayoutToString(value); }

}  // namespace

std::string_view LifetimeToString(NeonLifetime lifetime) {
  return GetEnumeratorName(lifetime, {"TEMP", "INPUT", "OUTPUT", "CONSTANT"},
                           "Lifetime is Invalid");
}

std::string_view DataTypeToString(NeonDataType type) {
  return GetEnumeratorName(
      type,
      {"FLOAT32", "INT32", "UINT32", "TENSOR_FLOAT32", "TENSOR_INT32", "TENSOR_QUANT8_ASYMM",
       "BOOL", "TENSOR_QUANT16_SYMM", "TENSOR_FLOAT16", "TENSOR_BOOL8", "FLOAT16",
       "TENSOR_QUANT8_SYMM_PER_CHANNEL", "TENSOR_QUANT16_ASYMM", "TENSOR_QUANT8_SYMM",
       "TENSOR_QUANT8_ASYMM_SIGNED"},
      "DataType is Invalid");
}

std::string_view DataLayoutToString(NeonDataLayout layout) {
  switch (layout) {
    case NeonDataLayout::NCHW:
      return "NCHW";
    case NeonDataLayout::NHWC:
      return "NHWC";
  }
  return "Invalid DataLayout";
}

std::string_view OptionalDataToString(OptionalData category) {
  return GetEnumeratorName(category, {"NONE", "STATIC_DATA_IN_FILE", "EXTRA_PARAM"}, "INVALID");
}

bool IsValidInputCount(NeonOperationCode code, uint32_t count) {
  const NeonOperationInfo* info = FindNeonOperation(code);
  return info && (info->inputs == kAnyCount || info->inputs == count);
}

bool IsValidOutputCount(NeonOperationCode code, uint32_t count) {
  const NeonOperationInfo* info = FindNeonOperation(code);
  return info && info->outputs == count;
}

std::string InputCountMessage(NeonOperationCode code) {
  const NeonOperationInfo* info = FindNeonOperation(code);
  if (!info) return "Unsupported OP input number is unknown";
  if (info->inputs == kAnyCount) return fmt::format("{} input number is any value", info->name);
  // In the message for this one operation, a colon follows the name. Texts of messages must stay
  // the same.
  const bool hasColon = code == NeonOperationCode::NEON_INSTANCE_NORMALIZATION;
  return fmt::format("{}{} input number should be {}", info->name, hasColon ? ":" : "",
                     info->inputs);
}

std::string OutputCountMessage(NeonOperationCode code) {
  const NeonOperationInfo* info = FindNeonOperation(code);
  if (!info) return "Unsupported OP output number is unknown";
  // The message of this one operation has always been misspelt.
  const bool isMisspelt = code == NeonOperationCode::QUANTIZED_16BIT_LSTM;
  return fmt::format("{} {} number should be {}", info->name, isMisspelt ? "ouput" : "output",
                     info->outputs);
}

void FormatChecker::LogProblem(std::string_view text, int line) const {
  LogError("[{} line:{}]: {}", source_, line, text);
}

bool FormatChecker::CheckCounts(const OperationHeader& operation) const {
  const NeonOperationCode code = operation.parameters.code;
  const bool hasValidInputs = IsValidInputCount(code, operation.inputCount);
  const bool hasValidOutputs = IsValidOutputCount(code, operation.outputCount);
  if (!hasValidInputs) LogProblem(InputCountMessage(code));
  if (!hasValidOutputs) LogProblem(OutputCountMessage(code));
  return hasValidInputs && hasValidOutputs;
}

template <typename T>
bool FormatChecker::CheckSame(uint64_t tensorId, std::string_view field, const T& known,
                              const T& value) const {
  if (known == value) return true;
  LogProblem(fmt::format("tensor {} {} mismatch : (old) {} != {} (new)", tensorId, field,
                         Printable(known), Printable(value)));
  return false;
}
template bool FormatChecker::CheckSame(uint64_t, std::string_view, const uint32_t&,
                                       const uint32_t&) const;
template bool FormatChecker::CheckSame(uint64_t, std::string_view, const float&,
                                       const float&) const;

// Each operation in a command buffer has its own copy of its tensors' records. Checks that two
// records of the same tensor agree, and logs every field that differs but shouldn't.
bool FormatChecker::CheckSameTensor(const NeonTensor& known, const NeonTensor& tensor) const {
  bool same = true;
  const auto check = [&](std::string_view field, const auto& knownValue, const auto& value) {
    same &= CheckSame(tensor.id, field, knownValue, value);
  };
  // Addresses are only compared for graph inputs and constants. The address of a graph output is
  // only in the record of the operation that writes it, not in those of operations that read it.
  if (known.lifetime == NeonLifetime::INPUT || known.lifetime == NeonLifetime::CONSTANT) {
    check("MemoryId", known.memoryId, tensor.memoryId);
  }
  check("Lifetime", known.lifetime, tensor.lifetime);
  check("DataType", known.dataType, tensor.dataType);
  check("DataLayout", known.dataLayout, tensor.dataLayout);
  check("Scale", known.scale, tensor.scale);
  check("Offset", known.zeroPoint, tensor.zeroPoint);
  check("Rank", known.rank, tensor.rank);
  for (size_t i = 0; i < known.dims.size(); ++i) {
    check(fmt::format("Dim[{}]", i), known.dims[i], tensor.dims[i]);
  }
  return same;
}

}  // namespace quiren::neon
