#pragma once

#include <cstdint>
#include <ostream>

namespace quiren::compiler {

// How a compilation ended.
enum class CompileStatus : uint8_t {
  kUnknown,
  kSuccess,
  kInvalidGraph,
  kInvalidModule,
  kCommonPipeline,       // a pass failed
  kCreateAdapterGraphs,  // a tensor couldn't be converted from one target to another
  kNoExecPlan,           // some layer can't be run by any target
  kTargetPipeline,
  kTargetCodeGen,  // a backend failed
  kOutOfMemory,
  kInternal,
  kNameError,
};

// "NoExecPlan"
std::ostream& operator<<(std::ostream& os, CompileStatus status);

}  // namespace quiren::compiler
