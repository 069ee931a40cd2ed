#pragma once

#include <cstdint>
#include <string_view>

#include "quiren/proprietary/vpu/Xrp.h"

namespace quiren::platforms::vpu {

// Functions of the VPU's driver library return a status, for example kNotSupported. DescribeStatus
// returns a text for the log that describes it.
inline constexpr quiren::vpu::xrp::Status kNotSupported = 1;
std::string_view DescribeStatus(quiren::vpu::xrp::Status status);

// When a command ends, the DSP writes an error code, such as kFunctionMissing, or 0 for success.
// DescribeDeviceError returns a text for the log that describes this number.
inline constexpr uint32_t kFunctionMissing = 18;
std::string_view DescribeDeviceError(uint32_t code);

}  // namespace quiren::platforms::vpu
