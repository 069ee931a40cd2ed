#pragma once

#include <cstdint>
#include <string_view>

#include "quiren/proprietary/vpu/Xrp.h"

namespace quiren::platforms::vpu {

// What the driver's library answers.
inline constexpr quiren::vpu::xrp::Status kNotSupported = 1;
std::string_view DescribeStatus(quiren::vpu::xrp::Status status);

// And what the DSP does.
inline constexpr uint32_t kFunctionMissing = 18;
std::string_view DescribeDeviceError(uint32_t code);

}  // namespace quiren::platforms::vpu
