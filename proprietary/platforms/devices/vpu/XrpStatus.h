#pragma once

#include <cstdint>
#include <string_view>

#include "quiren/proprietary/vpu/Xrp.h"

namespace quiren::platforms::vpu {

// Values that functions of the driver's library return.
inline constexpr quiren::vpu::xrp::Status kNotSupported = 1;
std::string_view DescribeStatus(quiren::vpu::xrp::Status status);

// Codes by which the DSP says how a command ended.
inline constexpr uint32_t kFunctionMissing = 18;
std::string_view DescribeDeviceError(uint32_t code);

}  // namespace quiren::platforms::vpu
