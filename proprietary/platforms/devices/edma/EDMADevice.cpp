#include "proprietary/platforms/devices/edma/EDMADevice.h"

#include <algorithm>
#include <cstring>

#include "common/Arithmetic.h"
#include "common/Log.h"
#include "quiren/proprietary/kolvex/Metadata.h"

namespace quiren::platforms::edma_linux {
namespace {

using DescriptorLayout = EDMADeviceBase::DescriptorLayout;

// A descriptor that copies a tensor with a dynamic batch. It copies all images like a single tall
// one, so their rows count together.
struct DynamicCopy {
  uint8_t* descriptor;
  uint64_t rows;     // of all images in this inference
  uint64_t columns;  // with padding
};

template <typename T>
T Read(const uint8_t* address) {
  T value;
  std::memcpy(&value, address, sizeof(value));
  return value;
}

template <typename T>
void Write(uint8_t* address, uint64_t value) {
  const T narrow = static_cast<T>(value);
  std::memcpy(address, &narrow, sizeof(narrow));
}

// Writes the current number of rows into a descriptor. If it can't count as many, lets it copy
// several rows like a single long one. Returns false if that is impossible, for instance because
// there is padding between the rows.
bool FitRows(const DynamicCopy& copy, const DescriptorLayout& layout) {
  constexpr uint64_t kMaxCount = 0xFFFF;
  const auto& [descriptor, rows, columns] = copy;
  uint64_t joined = DivideCeil(rows, kMaxCount);
  while (joined <= kMaxCount && rows % joined != 0) ++joined;

  // An earlier inference may have joined rows, too.
  const DescriptorLayout::Side& to = layout.destination;
  const uint64_t rowSize = columns * Read<uint32_t>(descriptor + to.pixelStride);
  const uint64_t joinedBefore = std::max<uint64_t>(
      DivOrZero<uint64_t>(Read<uint32_t>(descriptor + to.rowStride), rowSize), 1);

  const auto getColumns = [&](const DescriptorLayout::Side& side) {
    return (Read<uint16_t>(descriptor + side.columns) + layout.lessBy) / joinedBefore;
  };
  const auto getRowStride = [&](const DescriptorLayout::Side& side) {
    return Read<uint32_t>(descriptor + side.rowStride) / joinedBefore;
  };
  const auto canJoin = [&](const DescriptorLayout::Side& side) {
    return getColumns(side) * joined <= kMaxCount &&
           getColumns(side) * Read<uint32_t>(descriptor + side.pixelStride) == getRowStride(side);
  };
  if (joined > 1 && !(canJoin(layout.source) && canJoin(to))) return false;

  for (const DescriptorLayout::Side& side : {layout.source, to}) {
    Write<uint16_t>(descriptor + side.columns, getColumns(side) * joined - layout.lessBy);
    Write<uint32_t>(descriptor + side.rowStride, getRowStride(side) * joined);
    Write<uint16_t>(descriptor + side.rows, rows / joined - layout.lessBy);
  }
  return true;
}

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

    // Skip other addresses, such as the one that the descriptor reads from.
    const size_t offsetInDescriptor = binding.mOffset % descriptorSize;
    if (offsetInDescriptor != destinationOffset) continue;

    const size_t descriptorStart = binding.mOffset - destinationOffset;
    const bool isInCode = descriptorStart + descriptorSize <= code.size();
    if (!isInCode) continue;
    const qir::Dimensions dims = tensor.GetPaddedDimensions();
    copies.push_back({.descriptor = &code[descriptorStart],
                      .rows = uint64_t{dims[qir::Dimensions::N]} * dims[qir::Dimensions::H],
                      .columns = dims[qir::Dimensions::W]});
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

  for (const DynamicCopy& copy : copies) {
    if (copy.rows == 0 || !FitRows(copy, layout)) {
      LogError("EDMA can't convert a batch with {} rows", copy.rows);
      return false;
    }
  }
  return true;
}

}  // namespace quiren::platforms::edma_linux
