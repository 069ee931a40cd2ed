#pragma once

#include "proprietary/backends/gpu/EntryPoint.h"
#include "quiren/proprietary/gpu/Armnn.h"

namespace quiren::gpu {

// Both entry points of a family of operations. Without them the wrapper has no such operation.
template <typename... Operands>
struct ArmnnOperation {
  EntryPoint<uint32_t(Operands...), 0> verify;
  EntryPoint<uint32_t(ArmnnNetwork*, Operands...), 0> add;
};

// The ArmNN wrapper library, opened on first use. Its members are named as its entry points are.
class ArmnnLibManager {
 public:
  // Null when the library is missing, then for good.
  static const ArmnnLibManager* GetInstance();

 private:
  ArmnnLibManager();
  util::DynamicLibrary library_;

 public:
#define ENTRY(name) const EntryPoint<decltype(gpu::name), 0> name{library_, #name};
  ENTRY(armnn_create)
  ENTRY(armnn_destroy)
  ENTRY(armnn_optimize)
  ENTRY(armnn_load_network)
  ENTRY(armnn_set_input)
  ENTRY(armnn_set_output)
  ENTRY(armnn_enqueue_workload)
  ENTRY(armnn_unload_network)
  ENTRY(armnn_add_input)
  ENTRY(armnn_add_output)
#undef ENTRY

#define X(family, ...)                                                          \
  const ArmnnOperation<__VA_ARGS__> family{{library_, "armnn_verify_" #family}, \
                                           {library_, "armnn_add_" #family}};
  QUIREN_ARMNN_FAMILIES(X)
#undef X
};

}  // namespace quiren::gpu
