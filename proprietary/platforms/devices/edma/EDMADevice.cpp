#include "proprietary/platforms/devices/edma/EDMADevice.h"

#include <cstring>

#include "common/Log.h"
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

bool EDMADeviceBase::FitDynamicShape(dla::CompiledResult& result) {
  constexpr uint64_t kMaxRows = 0xFFFF;
  if (!FitObjects(result, /*extraRows=*/0)) return false;
  const std::span<uint8_t> code = GetCode(result);
  const DescriptorLayout layout = GetDescriptorLayout();
  // What writes an open tensor is plain, and its address tells which descriptor does.
  std::vector<std::pair<uint8_t*, uint64_t>> rows;
  for (const dla::Binding& binding : result.mCodeInfoTable[0].mBindings.mBindings) {
    const dla::MemoryObject& object = result.mMemoryMap.GetObject(binding.mObjId);
    const size_t start = binding.mOffset / layout.size * layout.size;
    if (!object.objGraphDimensions.IsDynamic() || start + layout.size > code.size() ||
        binding.mOffset - start != layout.destinationAddress) {
      continue;
    }
    const qir::Dimensions pictures = object.GetPaddedDimensions();
    rows.emplace_back(&code[start], uint64_t{pictures[0]} * pictures[1]);
  }
  // Nobody runs the descriptors of a batch without pictures, but there is none that moves nothing.
  const auto isEmpty = [](const auto& entry) { return entry.second == 0; };
  if (llvm::all_of(rows, isEmpty)) return true;
  for (const auto& [descriptor, count] : rows) {
    if (count == 0 || count > kMaxRows) {
      LogError("EDMA can't convert a batch with {} rows", count);
      return false;
    }
    SetRows(descriptor, static_cast<uint32_t>(count));
  }
  return true;
}

void V2_0::EDMADevice::SetRows(uint8_t* descriptor, uint32_t rows) const {
  const uint16_t last = static_cast<uint16_t>(rows - 1);
  std::memcpy(descriptor + ByteOffset(edma2::Field::DespSrcZSizeM1), &last, sizeof(last));
}

void V3_0::EDMADevice::SetRows(uint8_t* descriptor, uint32_t rows) const {
  const uint32_t planes = rows << 16 | rows;
  std::memcpy(descriptor + 60, &planes, sizeof(planes));
}

}  // namespace quiren::platforms::edma_linux
