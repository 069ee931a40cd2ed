#pragma once

#include "proprietary/platforms/devices/kolvex/KolvexEngineDevice.h"
#include "quiren/proprietary/edma/Descriptor2.h"

namespace quiren::platforms::edma_linux {

// The device for the chip's copy engine, EDMA, which copies tensors and converts their layout. Its
// code is a list of descriptors, most of which tell the engine to copy one tensor or a part of it.
class EDMADeviceBase : public KolvexEngineDevice {
 public:
  using KolvexEngineDevice::KolvexEngineDevice;

  std::optional<kolvex::SubCommands> MakeSubCommands(dla::CompiledResult& result,
                                                     kolvex::KolvexSession& session) override;
  // Adapts the code to the batch of the inputs, which is the only dimension that can be dynamic.
  bool FitDynamicShape(dla::CompiledResult& result) override;

  // Where a descriptor has the fields that matter for a dynamic batch: offsets in bytes.
  struct DescriptorLayout {
    uint32_t size;                         // of a descriptor; some have a multiple of this size
    uint32_t destinationAddress;           // the address that it writes to
    uint32_t destinationPixelStride;       // from one pixel to the next, in bytes; 32 bits
    uint32_t destinationRowStride;         // from one copied row to the next, in bytes; 32 bits
    uint32_t sourceRows, destinationRows;  // the numbers of rows; 16 bits
    uint32_t lessBy;                       // the numbers of rows are stored less by this
  };

 private:
  std::string_view GetHardwareName() const override { return "EDMA"; }
  virtual DescriptorLayout GetDescriptorLayout() const = 0;
  // Returns the number of descriptors in the result's code, which has `size` bytes.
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
    return {.size = sizeof(edma2::Descriptor),
            .destinationAddress = ByteOffset(edma2::Field::DespDstAddr0),
            .destinationPixelStride = ByteOffset(edma2::Field::DespDstXStride0),
            .destinationRowStride = ByteOffset(edma2::Field::DespDstYStride0),
            .sourceRows = ByteOffset(edma2::Field::DespSrcZSizeM1),
            .destinationRows = ByteOffset(edma2::Field::DespSrcZSizeM1),  // has no field of its own
            .lessBy = 1};
  }
};

}  // namespace V2_0
namespace V3_0 {

class EDMADevice : public EDMADeviceBase {
 public:
  using EDMADeviceBase::EDMADeviceBase;
  util::StaticString GetTypeName() const override { return util::GetTypeName<EDMADevice>(); }

 private:
  // The descriptors of EDMA 3.0 have different sizes, so the size of the code doesn't tell how many
  // there are. The compiler has stored their number in `mTargetAttrs`.
  uint64_t CountDescriptors(const dla::CompiledResult& result, size_t) const override {
    return result.mTargetAttrs;
  }
  DescriptorLayout GetDescriptorLayout() const override {
    return {.size = 64,
            .destinationAddress = 32,
            .destinationPixelStride = 40,
            .destinationRowStride = 48,
            .sourceRows = 60,
            .destinationRows = 62,
            .lessBy = 0};
  }
};

}  // namespace V3_0
}  // namespace quiren::platforms::edma_linux
