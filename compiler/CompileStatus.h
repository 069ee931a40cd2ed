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
  kCommonPipeline,       // a pass that prepares the network failed
  kCreateAdapterGraphs,  // a tensor couldn't be converted from one target to another
  kNoExecPlan,           // no target can run some layer
  kTargetPipeline,       // not used
  kTargetCodeGen,        // a backend failed, or RunGlobalPasses
  kOutOfMemory,
  kInternal,
  kNameError,  // not used
};

// Prints the name without its "k", such as "NoExecPlan".
std::ostream& operator<<(std::ostream& os, CompileStatus status);

}  // namespace quiren::compiler
