#pragma once

#include "runtime/Device.h"

namespace quiren::platforms::null {

// Stands in for a GPU whose command-list library is missing. It does nothing, so it takes no
// network either: the caller would get outputs that nobody wrote.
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
