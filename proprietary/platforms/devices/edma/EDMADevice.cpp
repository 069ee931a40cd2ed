#include "proprietary/platforms/devices/edma/EDMADevice.h"

#include <cstring>

#include "common/Log.h"
#include "quiren/proprietary/kolvex/Metadata.h"

namespace quiren::platforms::edma_linux {
namespace {

// A descriptor that copies a tensor with a dynamic batch, and how many rows the tensor has now.
struct DynamicCopy {
  uint8_t* descriptor;
  uint64_t rows;  // of all images together
};

// Returns the descriptors in `code` that write a tensor with a dynamic batch. Descriptors begin at
// multiples of `descriptorSize`, and have the address that they write to at `destinationOffset`.
std::vector<DynamicCopy> FindDynamicCopies(const dla::CompiledResult& result,
                                           std::span<uint8_t> code, size_t descriptorSize,
                                           size_t destinationOffset) {
  std::vector<DynamicCopy> copies;
  // A binding is a place in the code that must contain the address of a tensor.
  for (const dla::Binding& binding : result.mCodeInfoTable[0].mBindings.mBindings) {
    const dla::MemoryObject& tensor = result.mMemoryMap.GetObject(binding.mObjId);
    if (!tensor.objGraphDimensions.IsDynamic()) continue;

    // Find the descriptor that contains the address. If descriptors have 100 bytes, for example,
    // offset 230 is in the one that starts at 200.
    const size_t offsetInDescriptor = binding.mOffset % descriptorSize;
    const size_t start = binding.mOffset - offsetInDescriptor;
    const bool isDestination = offsetInDescriptor == destinationOffset;
    const bool isInCode = start + descriptorSize <= code.size();
    if (!isDestination || !isInCode) continue;

    // A descriptor copies all images of the batch as a single one, which has the rows of all.
    const qir::Dimensions dims = tensor.GetPaddedDimensions();
    const uint64_t images = dims[qir::Dimensions::N], rowsPerImage = dims[qir::Dimensions::H];
    copies.push_back({.descriptor = &code[start], .rows = images * rowsPerImage});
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

// Adapts a compiled result to the batch of this inference. Its code is a list of descriptors, each
// of which makes the copy engine copy a number of rows. This number can depend on the batch.
bool EDMADeviceBase::FitDynamicShape(dla::CompiledResult& result) {
  // Give all tensors their current dimensions, and enlarge buffers that are too small for them.
  if (!ResizeTensors(result, /*paddingRows=*/0)) return false;

  const DescriptorLayout layout = GetDescriptorLayout();
  const std::vector<DynamicCopy> copies =
      FindDynamicCopies(result, GetCode(result), layout.size, layout.destinationAddress);
  const bool hasNoRows =
      llvm::all_of(copies, [](const DynamicCopy& copy) { return copy.rows == 0; });
  if (hasNoRows) return true;  // the batch is empty, or no descriptor depends on it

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
