#include "proprietary/platforms/devices/vpu/XrpStatus.h"

#include <iterator>

namespace quiren::platforms::vpu {

namespace {

// The texts for the error codes of the DSP's operations, by code.
constexpr std::string_view kErrors[] = {
    "No error",
    "Input alignment requirements are not satisfied",
    "Output alignment requirements are not satisfied",
    "Same modulo alignment requirement is not satisfied",
    "Function arguments are somehow invalid",
    "Tile is not placed in local memory",
    "Inplace operation is not supported",
    "Edge extension size is too small",
    "Input/output tile size is too small or too big or otherwise inconsistent",
    "Temporary tile size is too small or otherwise inconsistent",
    "Filer kernel size is not supported",
    "Invalid normalization divisor or shift value",
    "Tile coordinates are invalid",
    "Transform is singular or otherwise invalid",
    "One of required arguments is NULL",
    "Threshold value is somehow invalid",
    "Provided scale factor is not supported",
    "Tile size can lead to sum overflow",
    "The requested functionality is absent in current version of XI Library",
    "Channel number is somehow invalid",
    "Argument has invalid data type",
    "No suitable variant of the function is available",
    "Cv op version is mismatched"};

// The texts for soft errors, which have the codes kFirstSoftError, kFirstSoftError + 1, and so on.
constexpr uint32_t kFirstSoftError = 1024;
constexpr std::string_view kSoftErrors[] = {
    "Computed transform decomposition can produce visual artifacts",
    "The arguments or results are out of tile", "Tracked object is lost",
    "Unable to find an appropriate model for RANSAC",
    "Repeated function call is required for completion"};

}  // namespace

std::string_view DescribeStatus(quiren::vpu::xrp::Status status) {
  constexpr std::string_view kTexts[] = {"success",      "not supported", "invalid arguments",
                                         "memory error", "driver error",  "command error"};
  return status < std::size(kTexts) ? kTexts[status] : "unknown error";
}

// Returns a text for the log that describes an error code of the DSP's operations.
std::string_view DescribeDeviceError(uint32_t code) {
  if (code < std::size(kErrors)) return kErrors[code];
  const uint32_t softError = code - kFirstSoftError;
  return softError < std::size(kSoftErrors) ? kSoftErrors[softError] : "Unknown error";
}

}  // namespace quiren::platforms::vpu
