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
  kCreateAdapterGraphs,  // a tensor needs a conversion that failed or isn't allowed
  kNoExecPlan,           // a layer that no target can run, or an output that no layer computes
  kTargetPipeline,       // not used
  kTargetCodeGen,        // a step couldn't be compiled, or RunGlobalPasses failed
  kOutOfMemory,
  kInternal,
  kNameError,  // not used
};

// Prints the name without its "k", such as "NoExecPlan".
std::ostream& operator<<(std::ostream& os, CompileStatus status);

}  // namespace quiren::compiler
