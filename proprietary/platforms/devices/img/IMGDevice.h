#pragma once

#include "runtime/Device.h"

namespace quiren::platforms::img {

// Runs compiled results on the GPU, by the neural-network library of the GPU's vendor. Buffers are
// in ordinary memory.
class IMGDevice : public Device {
 public:
  explicit IMGDevice(const RuntimeSettings* settings);

  std::optional<std::string> CheckCompatibility(const dla::CompiledResult& result) override;
  // Loads the result into the library, once for all inferences. Returns false if that fails.
  bool PreprocessCompiledResult(dla::CompiledResult& result) override;
  bool Execute(dla::CompiledResult& result, const ExecutionOptions& options,
               SubgraphQoSInfo* qos) override;
  util::StaticString GetTypeName() const override { return util::GetTypeName<IMGDevice>(); }

 private:
  util::ScopedTimer TimeCopy(bool isInput) const override;
};

}  // namespace quiren::platforms::img
