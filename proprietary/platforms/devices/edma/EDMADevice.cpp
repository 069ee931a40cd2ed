#include "proprietary/platforms/devices/edma/EDMADevice.h"

#include <cstring>

#include "common/Log.h"
#include "quiren/proprietary/kolvex/Metadata.h"

namespace quiren::platforms::edma_linux {
namespace {

// A descriptor that copies a tensor with a dynamic batch, and how many rows it must copy now.
struct DynamicCopy {
  uint8_t* descriptor;
  uint64_t rows;
};

// Returns how many rows a tensor has in this inference. A descriptor copies all images of the batch
// like a single tall image, so their rows count together.
uint64_t CountRows(const dla::MemoryObject& tensor) {
  const qir::Dimensions dims = tensor.GetPaddedDimensions();
  const uint64_t images = dims[qir::Dimensions::N], rowsPerImage = dims[qir::Dimensions::H];
  return images * rowsPerImage;
}

// Returns the descriptors in `code` that write a tensor with a dynamic batch, and how many rows
// each of them must copy in this inference. Descriptors begin at multiples of `descriptorSize`, and
// have the address that they write to at `destinationOffset`.
std::vector<DynamicCopy> FindDynamicCopies(const dla::CompiledResult& result,
                                           std::span<uint8_t> code, size_t descriptorSize,
                                           size_t destinationOffset) {
  std::vector<DynamicCopy> copies;
  // A binding is a place in the code that must contain the address of a tensor.
  for (const dla::Binding& binding : result.mCodeInfoTable[0].mBindings.mBindings) {
    const dla::MemoryObject& tensor = result.mMemoryMap.GetObject(binding.mObjId);
    if (!tensor.objGraphDimensions.IsDynamic()) continue;

    // Skip other addresses, such as the one that the descriptor reads from.
    const size_t offsetInDescriptor = binding.mOffset % descriptorSize;
    if (offsetInDescriptor != destinationOffset) continue;

    const size_t descriptorStart = binding.mOffset - destinationOffset;
    const bool isInCode = descriptorStart + descriptorSize <= code.size();
    if (!isInCode) continue;
    copies.push_back({.descriptor = &code[descriptorStart], .rows = CountRows(tensor)});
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

// Adapts a compiled result to the batch of this inference. Its code is a list of descriptors, most
// of which make the copy engine copy a number of rows. This number can depend on the batch.
bool EDMADeviceBase::FitDynamicShape(dla::CompiledResult& result) {
  // Give all tensors their current dimensions, and enlarge buffers that are too small for them.
  if (!ResizeTensors(result, /*paddingRows=*/0)) return false;

  const DescriptorLayout layout = GetDescriptorLayout();
  const std::vector<DynamicCopy> copies =
      FindDynamicCopies(result, GetCode(result), layout.size, layout.destinationAddress);
  if (copies.empty()) return true;  // no descriptor depends on the batch
  const bool isBatchEmpty =
      llvm::all_of(copies, [](const DynamicCopy& copy) { return copy.rows == 0; });
  if (isBatchEmpty) return true;  // there is nothing to copy

  // Write the current number of rows into the descriptors.
  constexpr uint64_t kMinRows = 1, kMaxRows = 0xFFFF;  // that a descriptor can copy
  for (const auto& [descriptor, rows] : copies) {
    if (rows < kMinRows || rows > kMaxRows) {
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
