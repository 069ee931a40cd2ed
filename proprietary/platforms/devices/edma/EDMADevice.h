#pragma once

#include "proprietary/platforms/devices/kolvex/KolvexEngineDevice.h"
#include "quiren/proprietary/edma/Descriptor2.h"

namespace quiren::platforms::edma_linux {

// The copy engine.
class EDMADeviceBase : public KolvexEngineDevice {
 public:
  using KolvexEngineDevice::KolvexEngineDevice;

  std::optional<kolvex::SubCommands> MakeSubCommands(dla::CompiledResult& result,
                                                     kolvex::KolvexSession& session) override;
  // Of all shapes only the batch can be open.
  bool FitDynamicShape(dla::CompiledResult& result) override;

 protected:
  // Positions in a descriptor, from its start.
  struct DescriptorLayout {
    uint32_t size;  // all descriptors are as large, or a multiple of it
    uint32_t destinationAddress;
  };

 private:
  std::string_view GetHardwareName() const override { return "EDMA"; }
  virtual DescriptorLayout GetDescriptorLayout() const = 0;
  // How many rows, in all pictures, a plain descriptor moves.
  virtual void SetRows(uint8_t* descriptor, uint32_t rows) const = 0;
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
    return size / sizeof(edma2::Descriptor);
  }
  DescriptorLayout GetDescriptorLayout() const override {
    return {sizeof(edma2::Descriptor), ByteOffset(edma2::Field::DespDstAddr0)};
  }
  void SetRows(uint8_t* descriptor, uint32_t rows) const override;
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
  DescriptorLayout GetDescriptorLayout() const override { return {64, 32}; }
  void SetRows(uint8_t* descriptor, uint32_t rows) const override;
};

}  // namespace V3_0
}  // namespace quiren::platforms::edma_linux
