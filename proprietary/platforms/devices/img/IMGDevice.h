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
  util::StaticString GetTypeName() const override { return util::GetTypeName<IMGDevice>(); }

 private:
  util::ScopedTimer TimeCopy(bool isInput) const override;
};

}  // namespace quiren::platforms::img
