#pragma once

#include <cstdint>
#include <ostream>

namespace quiren::compiler {

// How a compilation ended.
enum class CompileStatus : uint8_t {
  kUnknown,
  kSuccess,
  kInvalidGraph,  // not used
  kInvalidModule,
  kCommonPipeline,       // a pass that prepares the network failed
  kCreateAdapterGraphs,  // InsertConversions failed, or is needed but not allowed
  kNoExecPlan,           // some layer has no possible target, or no layer computes an output
  kTargetPipeline,       // not used
  kTargetCodeGen,        // a step couldn't be compiled, or RunGlobalPasses failed
  kOutOfMemory,
  kInternal,
  kNameError,  // not used
};

// Prints the name without its "k", such as "NoExecPlan".
std::ostream& operator<<(std::ostream& os, CompileStatus status);

}  // namespace quiren::compiler
