#pragma once

#include "proprietary/backends/gpu/EntryPoint.h"
#include "quiren/proprietary/gpu/Armnn.h"

namespace quiren::gpu {

// The two functions of a family of operations. A function that the library lacks returns 0, which
// means that the operation isn't supported.
template <typename... Operands>
struct ArmnnOperation {
  EntryPoint<uint32_t(Operands...), 0> verify;
  EntryPoint<uint32_t(ArmnnNetwork*, Operands...), 0> add;
};

// The ArmNN wrapper library, whose functions Armnn.h describes. The library has two functions for
// each operation, such as armnn_verify_conv2d() and armnn_add_conv2d(). Here, these two are called
// `conv2d.verify` and `conv2d.add`. Other functions, such as armnn_create(), keep their names.
class ArmnnLibManager {
 public:
  // Returns nullptr if the library can't be loaded. Only the first call tries to load it.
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
