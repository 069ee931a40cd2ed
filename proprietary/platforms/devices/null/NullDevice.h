#pragma once

#include "runtime/Device.h"

namespace quiren::platforms::null {

// Takes the place of the GPU's device if the library that runs GPU commands is missing. It refuses
// every compiled result, because it can't compute any outputs.
class NullDevice : public Device {
 public:
  using Device::Device;

  std::optional<std::string> CheckCompatibility(const dla::CompiledResult&) override {
    return "the command-list library being missing";
  }
  bool Execute(dla::CompiledResult&, const ExecutionOptions&, SubgraphQoSInfo*) override {
    return true;
  }
  util::StaticString GetTypeName() const override { return util::GetTypeName<NullDevice>(); }
};

}  // namespace quiren::platforms::null
