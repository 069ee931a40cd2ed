#include "proprietary/platforms/devices/edma/EDMADevice.h"

#include <algorithm>
#include <cstring>

#include "common/Arithmetic.h"
#include "common/Log.h"
#include "proprietary/backends/edma/ImageCopy.h"
#include "quiren/proprietary/kolvex/Metadata.h"

namespace quiren::platforms::edma_linux {
namespace {

using DescriptorLayout = EDMADeviceBase::DescriptorLayout;

// A descriptor that copies a tensor with a dynamic batch, and how many rows it must copy now.
struct DynamicCopy {
  uint8_t* descriptor;
  uint64_t rows;
};

uint64_t Read32Bits(const uint8_t* address) {
  uint32_t value;
  std::memcpy(&value, address, sizeof(value));
  return value;
}

// Returns how many rows of `tensor` a descriptor must copy. It begins to write `offset` bytes from
// the start of the tensor.
//
// All images of the batch are copied like a single tall one, so their rows count together. If that
// can be too many for one descriptor, the compiler lets several share them: with three, the first
// descriptor copies rows 0, 3, 6 and so on, and the second one rows 1, 4, 7 and so on.
uint64_t CountRows(const dla::MemoryObject& tensor, uint64_t offset, const uint8_t* descriptor,
                   const DescriptorLayout& layout) {
  const qir::Dimensions dims = tensor.GetPaddedDimensions();
  const uint64_t rowsOfBatch = uint64_t{dims[qir::Dimensions::N]} * dims[qir::Dimensions::H];
  const uint64_t rowSize =
      dims[qir::Dimensions::W] * Read32Bits(descriptor + layout.destinationPixelStride);

  const uint64_t firstRow = DivOrZero(offset, rowSize);
  const uint64_t rowStep = DivOrZero(Read32Bits(descriptor + layout.destinationRowStride), rowSize);
  if (firstRow >= rowsOfBatch) return 0;
  return DivideCeil(rowsOfBatch - firstRow, std::max<uint64_t>(rowStep, 1));
}

// Returns the descriptors in `code` that write a tensor with a dynamic batch, and how many rows
// each of them must copy in this inference.
std::vector<DynamicCopy> FindDynamicCopies(const dla::CompiledResult& result,
                                           std::span<uint8_t> code,
                                           const DescriptorLayout& layout) {
  std::vector<DynamicCopy> copies;
  // A binding is a place in the code that must contain the address of a tensor.
  for (const dla::Binding& binding : result.mCodeInfoTable[0].mBindings.mBindings) {
    const dla::MemoryObject& tensor = result.mMemoryMap.GetObject(binding.mObjId);
    if (!tensor.objGraphDimensions.IsDynamic()) continue;

    // Skip other addresses, such as the one that the descriptor reads from.
    const size_t offsetInDescriptor = binding.mOffset % layout.size;
    if (offsetInDescriptor != layout.destinationAddress) continue;

    const size_t descriptorStart = binding.mOffset - layout.destinationAddress;
    const bool isInCode = descriptorStart + layout.size <= code.size();
    if (!isInCode) continue;
    uint8_t* descriptor = &code[descriptorStart];
    const uint64_t offset = std::max(binding.mOffsetInObject, 0);
    copies.push_back({descriptor, CountRows(tensor, offset, descriptor, layout)});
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
  const std::vector<DynamicCopy> copies = FindDynamicCopies(result, GetCode(result), layout);
  if (copies.empty()) return true;  // no descriptor depends on the batch
  const bool isBatchEmpty =
      llvm::all_of(copies, [](const DynamicCopy& copy) { return copy.rows == 0; });
  if (isBatchEmpty) return true;  // there is nothing to copy

  // Write the current number of rows into the descriptors.
  for (const auto& [descriptor, rows] : copies) {
    if (rows == 0 || rows > edma::kMaxCount) {
      LogError("EDMA can't convert this batch: a command would have to copy {} rows", rows);
      return false;
    }
    const auto storedRows = static_cast<uint16_t>(rows - layout.lessBy);
    for (const uint32_t field : {layout.sourceRows, layout.destinationRows}) {
      std::memcpy(descriptor + field, &storedRows, sizeof(storedRows));
    }
  }
  return true;
}

}  // namespace quiren::platforms::edma_linux
