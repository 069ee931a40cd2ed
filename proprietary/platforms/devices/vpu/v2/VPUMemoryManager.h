#pragma once

#include <memory>
#include <source_location>
#include <string_view>

#include "proprietary/platforms/devices/vpu/VPUMemoryManager.h"

namespace quiren::platforms::vpu::V2_0 {

namespace xrp = quiren::vpu::xrp;

// Logs what the driver's library has failed at, if anything. The source is "VPUAllocator" or
// "VPUBuffer".
bool CheckStatus(xrp::Status status, std::string_view source, std::string_view failure,
                 std::source_location where = std::source_location::current());

// An object of the driver's library.
using XrpInstance = std::shared_ptr<xrp::v2::Device>;
// Null, and a line in the log, when the library has none for us.
XrpInstance OpenXrpInstance();

// Every buffer is one of the library's, which knows where its memory is, and keeps it as long as
// the instance. The index of a buffer in the commands is the library's id.
class VPUMemoryManager : public VPUMemoryManagerBase {
 public:
  VPUMemoryManager(const RuntimeSettings* settings, XrpInstance instance);
  ~VPUMemoryManager() override;

  // Null, and a line in the log, when there is none.
  xrp::v2::Device* GetInstance() const;

 protected:
  std::unique_ptr<VPUBuffer> MakeBuffer(uint64_t handle, dla::BufferType type,
                                        uint32_t size) override;

 private:
  const XrpInstance instance_;
};

}  // namespace quiren::platforms::vpu::V2_0
