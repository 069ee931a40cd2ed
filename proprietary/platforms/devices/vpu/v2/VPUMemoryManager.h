#pragma once

#include <memory>
#include <source_location>
#include <string_view>

#include "proprietary/platforms/devices/vpu/VPUMemoryManager.h"

namespace quiren::platforms::vpu::V2_0 {

namespace xrp = quiren::vpu::xrp;

// Returns whether `status`, which the driver library has returned, stands for success. If not, logs
// `failure`, and `source` as the name of the file that failed: "VPUAllocator" or "VPUBuffer".
bool CheckStatus(xrp::Status status, std::string_view source, std::string_view failure,
                 std::source_location where = std::source_location::current());

// The object through which the VPU's driver library is used. It is closed when the last copy of the
// pointer is destroyed.
using XrpInstance = std::shared_ptr<xrp::v2::Device>;
// Opens the VPU. Returns nullptr and logs an error if the driver library is missing, or can't do
// that.
XrpInstance OpenXrpInstance();

// Allocates buffers in the driver library, which frees all of them when its XrpInstance is closed.
// Command records refer to a buffer by the number that it has in the library.
class VPUMemoryManager : public VPUMemoryManagerBase {
 public:
  VPUMemoryManager(const RuntimeSettings* settings, XrpInstance instance);
  ~VPUMemoryManager() override;

  // Returns nullptr and logs an error if the library couldn't be opened.
  xrp::v2::Device* GetInstance() const;

 protected:
  std::unique_ptr<VPUBuffer> MakeBuffer(uint64_t handle, dla::BufferType type,
                                        uint32_t size) override;

 private:
  const XrpInstance instance_;
};

}  // namespace quiren::platforms::vpu::V2_0
