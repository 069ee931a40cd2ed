#include "proprietary/platforms/devices/edma/EDMADevice.h"

#include "quiren/proprietary/kolvex/Metadata.h"

namespace quiren::platforms::edma_linux {

using quiren::kolvex::DeviceType;
using quiren::kolvex::Direction;
using quiren::kolvex::EdmaMetadata;

std::optional<kolvex::SubCommands> V2_0::EDMADevice::MakeSubCommands(
    dla::CompiledResult& result, kolvex::KolvexSession& session) {
  constexpr size_t kDescriptorSize = 96;
  return DescribeCode(result, session, DeviceType::kEdma, Direction::kToDevice, [](size_t size) {
    return EdmaMetadata{.descriptorCount = static_cast<uint32_t>(size / kDescriptorSize)};
  });
}

// Descriptors differ in size: the compiler has counted them.
std::optional<kolvex::SubCommands> V3_0::EDMADevice::MakeSubCommands(
    dla::CompiledResult& result, kolvex::KolvexSession& session) {
  return DescribeCode(result, session, DeviceType::kEdma, Direction::kToDevice, [&](size_t) {
    return EdmaMetadata{.descriptorCount = static_cast<uint32_t>(result.mTargetAttrs)};
  });
}

}  // namespace quiren::platforms::edma_linux
