#include "proprietary/platforms/devices/edma/EDMADevice.h"

#include <cstring>

#include "common/Log.h"
#include "quiren/proprietary/kolvex/Metadata.h"

namespace quiren::platforms::edma_linux {
namespace {

// A descriptor that copies a tensor with a dynamic batch, and how many rows it has to copy now.
struct DynamicCopy {
  uint8_t* descriptor;
  uint64_t rows;  // of all images together
};

// Returns the descriptors in `code` that write a tensor with a dynamic batch. Each descriptor has
// `descriptorSize` bytes, and the address that it writes to is at `destinationOffset`. The caller
// still has to write the new number of rows into each descriptor.
std::vector<DynamicCopy> FindDynamicCopies(const dla::CompiledResult& result,
                                           std::span<uint8_t> code, size_t descriptorSize,
                                           size_t destinationOffset) {
  std::vector<DynamicCopy> copies;
  // A binding is a place in the code where the address of a tensor is written.
  for (const dla::Binding& binding : result.mCodeInfoTable[0].mBindings.mBindings) {
    const size_t start = binding.mOffset / descriptorSize * descriptorSize;  // of the descriptor
    const bool isDestination = binding.mOffset - start == destinationOffset;
    const bool isInCode = start + descriptorSize <= code.size();
    const dla::MemoryObject& tensor = result.mMemoryMap.GetObject(binding.mObjId);
    if (!isDestination || !isInCode || !tensor.objGraphDimensions.IsDynamic()) continue;

    const qir::Dimensions dims = tensor.GetPaddedDimensions();  // batch, rows, columns, channels
    copies.push_back({&code[start], uint64_t{dims[0]} * dims[1]});
  }
  return copies;
}

}  // namespace

std::optional<kolvex::SubCommands> EDMADeviceBase::MakeSubCommands(dla::CompiledResult& result,
                                                                   kolvex::KolvexSession& session) {
  using quiren::kolvex::DeviceType;
  using quiren::kolvex::Direction;
  return DescribeCode(result, session, DeviceType::kEdma, Direction::kToDevice, [&](size_t size) {
    return quiren::kolvex::EdmaMetadata{.descriptorCount =
                                            static_cast<uint32_t>(CountDescriptors(result, size))};
  });
}

// Adapts a compiled result to the batch of this inference. Its code is a list of descriptors, which
// copy tensors. Those that write a tensor with a dynamic batch get the current number of rows.
bool EDMADeviceBase::FitDynamicShape(dla::CompiledResult& result) {
  constexpr uint64_t kMaxRows = 0xFFFF;  // a descriptor has 16 bits for the number of rows
  if (!FitObjects(result, /*extraRows=*/0)) return false;
  const DescriptorLayout layout = GetDescriptorLayout();
  const std::vector<DynamicCopy> copies =
      FindDynamicCopies(result, GetCode(result), layout.size, layout.destinationAddress);
  const bool hasNothingToCopy =
      llvm::all_of(copies, [](const DynamicCopy& copy) { return copy.rows == 0; });
  if (hasNothingToCopy) return true;

  // Either no copy has any rows, as above, or each must have some.
  for (const auto& [descriptor, rows] : copies) {
    if (rows == 0 || rows > kMaxRows) {
      LogError("EDMA can't convert a batch with {} rows", rows);
      return false;
    }
    SetRows(descriptor, static_cast<uint32_t>(rows));
  }
  return true;
}

void V2_0::EDMADevice::SetRows(uint8_t* descriptor, uint32_t rows) const {
  const uint16_t rowsMinus1 = static_cast<uint16_t>(rows - 1);
  std::memcpy(descriptor + ByteOffset(edma2::Field::DespSrcZSizeM1), &rowsMinus1,
              sizeof(rowsMinus1));
}

void V3_0::EDMADevice::SetRows(uint8_t* descriptor, uint32_t rows) const {
  constexpr uint32_t kSizeOffset = 60;       // of the word with the two numbers of rows
  const uint32_t sizes = rows << 16 | rows;  // of the source and of the destination
  std::memcpy(descriptor + kSizeOffset, &sizes, sizeof(sizes));
}

}  // namespace quiren::platforms::edma_linux
