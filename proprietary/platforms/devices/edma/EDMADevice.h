#pragma once

#include "proprietary/platforms/devices/kolvex/KolvexEngineDevice.h"

// The copy engine.
namespace quiren::platforms::edma_linux {

namespace V2_0 {

class EDMADevice : public KolvexEngineDevice {
 public:
  using KolvexEngineDevice::KolvexEngineDevice;

  std::optional<kolvex::SubCommands> MakeSubCommands(dla::CompiledResult& result,
                                                     kolvex::KolvexSession& session) override;
  util::StaticString GetTypeName() const override { return util::GetTypeName<EDMADevice>(); }

 private:
  std::string_view GetHardwareName() const override { return "EDMA"; }
};

}  // namespace V2_0
namespace V3_0 {

class EDMADevice : public KolvexEngineDevice {
 public:
  using KolvexEngineDevice::KolvexEngineDevice;

  std::optional<kolvex::SubCommands> MakeSubCommands(dla::CompiledResult& result,
                                                     kolvex::KolvexSession& session) override;
  util::StaticString GetTypeName() const override { return util::GetTypeName<EDMADevice>(); }

 private:
  std::string_view GetHardwareName() const override { return "EDMA"; }
};

}  // namespace V3_0
}  // namespace quiren::platforms::edma_linux
