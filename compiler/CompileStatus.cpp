#include "compiler/CompileStatus.h"

namespace quiren::compiler {

std::ostream& operator<<(std::ostream& os, CompileStatus status) {
  static constexpr const char* kNames[] = {"Unknown",       "Success",        "InvalidGraph",
                                           "InvalidModule", "CommonPipeline", "CreateAdapterGraphs",
                                           "NoExecPlan",    "TargetPipeline", "TargetCodeGen",
                                           "OutOfMemory",   "Internal",       "NameError"};
  return os << kNames[static_cast<uint8_t>(status)];
}

}  // namespace quiren::compiler
