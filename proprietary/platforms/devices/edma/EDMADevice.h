#pragma once

#include "proprietary/platforms/devices/kolvex/KolvexEngineDevice.h"

namespace quiren::platforms::edma_linux {

// The copy engine.
class EDMADeviceBase : public KolvexEngineDevice {
 public:
  using KolvexEngineDevice::KolvexEngineDevice;

  std::optional<kolvex::SubCommands> MakeSubCommands(dla::CompiledResult& result,
                                                     kolvex::KolvexSession& session) override;

 private:
  std::string_view GetHardwareName() const override { return "EDMA"; }
  // Of a result with so many bytes of code.
  virtual uint64_t CountDescriptors(const dla::CompiledResult& result, size_t size) const = 0;
};

namespace V2_0 {

class EDMADevice : public EDMADeviceBase {
 public:
  using EDMADeviceBase::EDMADeviceBase;
  util::StaticString GetTypeName() const override { return util::GetTypeName<EDMADevice>(); }

 private:
  uint64_t CountDescriptors(const dla::CompiledResult&, size_t size) const override {
    return size / 96;
  }
};

}  // namespace V2_0
namespace V3_0 {

class EDMADevice : public EDMADeviceBase {
 public:
  using EDMADeviceBase::EDMADeviceBase;
  util::StaticString GetTypeName() const override { return util::GetTypeName<EDMADevice>(); }

 private:
  // They differ in size: the compiler has counted them.
  uint64_t CountDescriptors(const dla::CompiledResult& result, size_t) const override {
    return result.mTargetAttrs;
  }
};

}  // namespace V3_0
}  // namespace quiren::platforms::edma_linux
