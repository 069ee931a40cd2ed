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
  constexpr uint64_t kMaxRows = 0xFFFF;  // a descriptor has 16 bits for them
  if (!FitObjects(result, /*extraRows=*/0)) return false;
  const std::span<uint8_t> code = GetCode(result);
  const DescriptorLayout layout = GetDescriptorLayout();

  // Find the descriptors that write a tensor with a dynamic batch, and the rows that each has to
  // move. Only a descriptor's destination matters, since the address of a tensor is also in those
  // that read it.
  std::vector<std::pair<uint8_t*, uint64_t>> rows;
  for (const dla::Binding& binding : result.mCodeInfoTable[0].mBindings.mBindings) {
    const dla::MemoryObject& object = result.mMemoryMap.GetObject(binding.mObjId);
    const size_t start = binding.mOffset / layout.size * layout.size;
    if (!object.objGraphDimensions.IsDynamic() || start + layout.size > code.size() ||
        binding.mOffset - start != layout.destinationAddress) {
      continue;
    }
    const qir::Dimensions dims = object.GetPaddedDimensions();  // batch, rows, columns, channels
    rows.emplace_back(&code[start], uint64_t{dims[0]} * dims[1]);
  }

  // An empty batch isn't run, so its descriptors can stay as they are. They couldn't be adapted:
  // each moves at least one row.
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
  const uint16_t rowsMinus1 = static_cast<uint16_t>(rows - 1);
  std::memcpy(descriptor + ByteOffset(edma2::Field::DespSrcZSizeM1), &rowsMinus1,
              sizeof(rowsMinus1));
}

void V3_0::EDMADevice::SetRows(uint8_t* descriptor, uint32_t rows) const {
  constexpr uint32_t kSizeOffset = 60;
  const uint32_t sizes = rows << 16 | rows;  // of the source and of the destination
  std::memcpy(descriptor + kSizeOffset, &sizes, sizeof(sizes));
}

}  // namespace quiren::platforms::edma_linux
