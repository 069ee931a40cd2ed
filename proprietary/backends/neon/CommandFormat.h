// The layout of a command buffer, the compiled form of a network for NEON:
//
//   CommandHeader
//   for each operation, in the order in which they run:
//     OperationHeader | NeonTensor for each input | NeonTensor for each output
//   if there are tensors of type TENSOR_QUANT8_SYMM_PER_CHANNEL, with a scale for each channel:
//     OptionalDataHeader | for each such tensor: ExtraParamHeader | float scales
//
// All values are little-endian, and nothing is padded. NeonDriver.h defines the records that the
// driver library takes in the same form.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "quiren/proprietary/neon/NeonDriver.h"

namespace quiren::neon {

struct CommandHeader {
  uint32_t magic = kCommandMagic;
  uint32_t version = kCommandVersion;
  uint32_t operationCount = 0;
  uint32_t operationsSize = 0;  // of the operations with their tensors, in bytes
  uint32_t optionalData = 0;    // OptionalData::EXTRA_PARAM if scales follow the operations
  uint32_t relaxFp32 = 0;       // 1 if 32-bit floats may be computed in half precision
};
static_assert(sizeof(CommandHeader) == 24);

struct OperationHeader {
  NeonParameterBlock parameters;
  uint32_t inputCount = 0;
  uint32_t outputCount = 0;
};
static_assert(sizeof(OperationHeader) == 144);

enum class OptionalData : uint32_t { NONE, STATIC_DATA_IN_FILE, EXTRA_PARAM };

struct OptionalDataHeader {
  OptionalData category = OptionalData::EXTRA_PARAM;
  uint32_t count = 0;  // of the tensors whose scales follow
  uint32_t size = 0;   // of all that follows this header, in bytes
  uint32_t reserved = 0;
};
static_assert(sizeof(OptionalDataHeader) == 16);

struct ExtraParamHeader {
  uint64_t tensorId = 0;
  uint32_t channelDim = 0;  // the dimension of the tensor that has a scale for each index
  uint32_t scalesSize = 0;  // the number of scales
};
static_assert(sizeof(ExtraParamHeader) == 16);

// Return the enumerator's name for messages. For NeonLifetime::UNSET, NeonDataType::NONE and values
// that the enumeration doesn't have, return a text such as "DataType is Invalid". Stored command
// buffers can hold any value.
std::string_view LifetimeToString(NeonLifetime lifetime);
std::string_view DataTypeToString(NeonDataType type);
std::string_view DataLayoutToString(NeonDataLayout layout);
std::string_view OptionalDataToString(OptionalData category);

// Return whether the operation takes `count` inputs or gives `count` outputs. Return false for an
// unknown operation.
bool IsValidInputCount(NeonOperationCode code, uint32_t count);
bool IsValidOutputCount(NeonOperationCode code, uint32_t count);
// Return a log message that says how many inputs or outputs the operation needs. For an unknown
// operation, the message says that this number is unknown.
std::string InputCountMessage(NeonOperationCode code);
std::string OutputCountMessage(NeonOperationCode code);

// The checks that the writer and the reader of command buffers have in common. Each check returns
// false if it fails, after it has logged every error that it found.
class FormatChecker {
 public:
  // Log messages begin with `source`, which tells whether the writer or the reader found the error.
  explicit constexpr FormatChecker(std::string_view source) : source_(source) {}

  // Checks that the operation is known and has as many inputs and outputs as it needs.
  bool CheckCounts(const OperationHeader& operation) const;
  // Each operation has records of its own for its tensors. Checks that `tensor` equals `known`, an
  // earlier record of the same tensor. Addresses are only compared for graph inputs and constants.
  bool CheckSameTensor(const NeonTensor& known, const NeonTensor& tensor) const;
  // Checks that `value`, a field in a tensor's record, equals `known`, the same field in an earlier
  // record of the tensor.
  template <typename T>
  bool CheckSame(uint64_t tensorId, std::string_view field, const T& known, const T& value) const;

  void LogProblem(std::string_view text, int line = __builtin_LINE()) const;

 private:
  std::string_view source_;
};

}  // namespace quiren::neon
