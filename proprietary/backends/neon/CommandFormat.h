// The command buffer: a header, the operations in the order in which they run, each with complete
// records of its operands, and the scales of per-channel tensors. All of it is little-endian and
// without gaps. NeonDriver.h has the records that the driver library shares.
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
  uint32_t operationsSize = 0;
  uint32_t optionalData = 0;  // OptionalData::EXTRA_PARAM when a section of scales follows
  uint32_t relaxFp32 = 0;
};
static_assert(sizeof(CommandHeader) == 24);

// Followed by the records of the inputs, then of the outputs.
struct OperationHeader {
  NeonParameterBlock parameters;
  uint32_t inputCount = 0;
  uint32_t outputCount = 0;
};
static_assert(sizeof(OperationHeader) == 144);

enum class OptionalData : uint32_t { NONE, STATIC_DATA_IN_FILE, EXTRA_PARAM };

struct OptionalDataHeader {
  OptionalData category = OptionalData::EXTRA_PARAM;
  uint32_t count = 0;
  uint32_t size = 0;  // of the entries, in bytes
  uint32_t reserved = 0;
};
static_assert(sizeof(OptionalDataHeader) == 16);

// Followed by the scales, as floats.
struct ExtraParamHeader {
  uint64_t tensorId = 0;
  uint32_t channelDim = 0;
  uint32_t scalesSize = 0;
};
static_assert(sizeof(ExtraParamHeader) == 16);

// Names for messages; values outside of the enumerations have one, too.
std::string_view LifetimeToString(NeonLifetime lifetime);
std::string_view DataTypeToString(NeonDataType type);
std::string_view DataLayoutToString(NeonDataLayout layout);
std::string_view OptionalDataToString(OptionalData category);

bool IsValidInputCount(NeonOperationCode code, uint32_t count);
bool IsValidOutputCount(NeonOperationCode code, uint32_t count);
std::string InputCountMessage(NeonOperationCode code);
std::string OutputCountMessage(NeonOperationCode code);

// What writer and reader check alike. They say in the log which of them has found an error.
class FormatChecker {
 public:
  explicit constexpr FormatChecker(std::string_view source) : source_(source) {}

  // These log all that is wrong.
  bool CheckCounts(const OperationHeader& operation) const;
  // A tensor must be described the same way wherever it occurs.
  bool CheckSameTensor(const NeonTensor& known, const NeonTensor& tensor) const;
  template <typename T>
  bool CheckSame(uint64_t tensorId, std::string_view field, const T& known, const T& value) const;

  void LogProblem(std::string_view text, int line = __builtin_LINE()) const;

 private:
  std::string_view source_;
};

}  // namespace quiren::neon
