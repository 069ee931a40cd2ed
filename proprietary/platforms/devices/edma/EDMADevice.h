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

  struct DescriptorLayout {
    // Where a descriptor describes its source or its destination: the distances in bytes from one
    // pixel and from one row to the next (32 bits), and the numbers of columns and rows (16 bits).
    struct Side {
      uint32_t pixelStride, rowStride, columns, rows;
    };
    uint32_t size;                // in bytes; some descriptors have a multiple of this size
    uint32_t destinationAddress;  // the offset in a descriptor of the address that it writes to
    Side source, destination;     // also offsets
    uint32_t lessBy;              // the numbers of columns and rows are stored less by this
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
            .source = {.pixelStride = 8, .rowStride = 12, .columns = 2, .rows = 4},
            .destination = {.pixelStride = 28, .rowStride = 32, .columns = 26, .rows = 4},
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
            .source = {.pixelStride = 36, .rowStride = 44, .columns = 56, .rows = 60},
            .destination = {.pixelStride = 40, .rowStride = 48, .columns = 58, .rows = 62},
            .lessBy = 0};
  }
};

}  // namespace V3_0
}  // namespace quiren::platforms::edma_linux
