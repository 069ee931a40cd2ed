#pragma once

#include "runtime/Device.h"

namespace quiren::platforms::img {

// Runs compiled results on the GPU, by means of its vendor's neural-network library. Buffers are in
// ordinary memory.
class IMGDevice : public Device {
 public:
  explicit IMGDevice(const RuntimeSettings* settings);

  std::optional<std::string> CheckCompatibility(const dla::CompiledResult& result) override;
  // Loads the result into the library once for all inferences. Returns false if that fails. A
  // network from the compilation cache is then compiled again.
  bool PreprocessCompiledResult(dla::CompiledResult& result) override;
  bool Execute(dla::CompiledResult& result, const ExecutionOptions& options,
               SubgraphQoSInfo* qos) override;
  util::StaticString GetTypeName() const override { return util::GetTypeName<IMGDevice>(); }

 private:
  util::ScopedTimer TimeCopy(bool isInput) const override;
};

}  // namespace quiren::platforms::img
