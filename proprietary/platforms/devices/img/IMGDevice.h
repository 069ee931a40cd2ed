#pragma once

#include "runtime/Device.h"

namespace quiren::platforms::img {

// Runs networks in the GPU vendor's library, on buffers in host memory.
class IMGDevice : public Device {
 public:
  explicit IMGDevice(const RuntimeSettings* settings);

  std::optional<std::string> CheckCompatibility(const dla::CompiledResult& result) override;
  // Opens the network, for all inferences to come. A cached one that can't be opened is compiled
  // afresh.
  bool PreprocessCompiledResult(dla::CompiledResult& result) override;
  bool Execute(dla::CompiledResult& result, const ExecutionOptions& options,
               SubgraphQoSInfo* qos) override;
  bool PreprocessInput(const DeviceBufferRef& buffer, const void* source, uint64_t length,
                       const qir::BasicShape& type) override;
  bool PostprocessOutput(void* destination, uint64_t length, const DeviceBufferRef& buffer,
                         const qir::BasicShape& type) override;
  util::StaticString GetTypeName() const override { return util::GetTypeName<IMGDevice>(); }
};

}  // namespace quiren::platforms::img
