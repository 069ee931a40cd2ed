#include "proprietary/platforms/devices/edma/EDMADevice.h"

#include "quiren/proprietary/kolvex/Metadata.h"

namespace quiren::platforms::edma_linux {

std::optional<kolvex::SubCommands> EDMADeviceBase::MakeSubCommands(dla::CompiledResult& result,
                                                                   kolvex::KolvexSession& session) {
  using quiren::kolvex::DeviceType;
  using quiren::kolvex::Direction;
  return DescribeCode(result, session, DeviceType::kEdma, Direction::kToDevice, [&](size_t size) {
    return quiren::kolvex::EdmaMetadata{.descriptorCount =
                                            static_cast<uint32_t>(CountDescriptors(result, size))};
  });
}

}  // namespace quiren::platforms::edma_linux
