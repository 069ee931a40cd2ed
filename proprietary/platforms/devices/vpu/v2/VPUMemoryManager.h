#pragma once

#include <memory>
#include <source_location>
#include <string_view>

#include "proprietary/platforms/devices/vpu/VPUMemoryManager.h"

namespace quiren::platforms::vpu::V2_0 {

namespace xrp = quiren::vpu::xrp;

// Returns whether `status` stands for success. Logs `failure` if not, and `source` as the name of
// the file that it comes from: "VPUAllocator" or "VPUBuffer".
bool CheckStatus(xrp::Status status, std::string_view source, std::string_view failure,
                 std::source_location where = std::source_location::current());

// The object by which the driver library is used.
using XrpInstance = std::shared_ptr<xrp::v2::Device>;
// Returns nullptr and logs an error if the library is missing or can't open the VPU.
XrpInstance OpenXrpInstance();

// Allocates buffers in the driver library, which frees them when its instance is closed. Command
// records refer to a buffer by the library's id.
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
