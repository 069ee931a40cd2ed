#include "host/zuna/Operands.h"

#include "host/zuna/Stages.h"

namespace quiren::host::zuna {

using zuna1::Function;

namespace {

uint32_t GetExtent(const Command& command, Field field) {
  return static_cast<uint32_t>(command[field]);
}

// Returns the number of channels in `field`. If `includesSkipped`, the field also counts the
// channels that the command skips when it reads the input, and these are subtracted.
uint32_t GetChannels(const Command& command, Field field, bool includesSkipped) {
  const int64_t channels =
      command[field] - (includesSkipped ? command[Field::inputSkipChannels] : 0);
  if (channels <= 0) command.Refuse(field, "no channels are left");
  return static_cast<uint32_t>(channels);
}

// Returns the extents with which the elements of a result are written if the command reshapes it.
// Their number and order stay the same.
Extents GetReshapedExtents(const Command& command, const Extents& result) {
  const uint32_t rows = GetExtent(command, Field::reshapedRows);
  const uint32_t columns = GetExtent(command, Field::reshapedColumns);
  const uint64_t count = LimitSize(double{1} * result.CountPixels() * result.channels);

  // If both fields have this value, all elements are written side by side.
  constexpr uint32_t kSideBySide = 0x8000;
  if (rows == kSideBySide && columns == kSideBySide) {
    return {1, 1, 1, static_cast<uint32_t>(count)};
  }

  // The command gives the new numbers of rows and columns, and the number of batches stays the
  // same. Divide the elements evenly among the pixels to get the number of channels.
  const uint64_t pixels = uint64_t{result.batches} * rows * columns;
  if (pixels == 0 || count % pixels != 0) {
    command.Refuse(Field::reshapedRows, "the results don't fill such a tensor");
  }
  return {result.batches, rows, columns, static_cast<uint32_t>(count / pixels)};
}

}  // namespace

Extents GetInputExtents(const Command& command) {
  return {GetExtent(command, Field::inputBatches), GetExtent(command, Field::inputRows),
          GetExtent(command, Field::inputColumns),
          GetChannels(command, Field::inputChannels, /*includesSkipped=*/true)};
}

Extents GetOutputExtents(const Command& command) {
  // For a convolution that isn't depthwise, the field outputChannels holds the number of the
  // result's channels. For all other commands, the field also counts the channels that the command
  // skips when it reads the input: it is 8 if the command skips 2 channels and the result has 6.
  const bool mixesChannels = command.Convolves() && !command.IsDepthwise();
  return {GetExtent(command, Field::outputBatches), GetExtent(command, Field::outputRows),
          GetExtent(command, Field::outputColumns),
          GetChannels(command, Field::outputChannels, /*includesSkipped=*/!mixesChannels)};
}

ElementSizes GetElementSizes(const Command& command) {
  const auto getSize = [&](Field dataClass) -> uint32_t {
    return Type{command.As<zuna1::DataClass>(dataClass)}.GetSize();
  };
  const bool hasFunctions = command[Field::function] || command[Field::activation];
  const uint32_t input = getSize(Field::inputClass);
  const uint32_t convolved = command.Convolves() ? getSize(Field::sumsClass) : input;
  return {input, convolved, hasFunctions ? getSize(Field::resultClass) : convolved};
}

TensorMemory GetInputMemory(const Command& command) {
  // The input begins behind the columns and channels that the command skips.
  const int64_t columnPitch = command[Field::inputColumnPitch];
  return {command[Field::inputSkipColumns] * columnPitch + command[Field::inputSkipChannels],
          command[Field::inputBatchPitch], command[Field::inputRowPitch], columnPitch,
          GetInputExtents(command)};
}

bool CombinesTensors(Function function) {
  switch (function) {
    case Function::kAdd:
    case Function::kSubtract:
    case Function::kSubtractFrom:
    case Function::kMultiply:
    case Function::kLarger:
    case Function::kSmaller:
      return true;
    default:
      return false;
  }
}

Field GetSecondAddress(const Command& command) {
  // Without a convolution, there is no filter, and its field has the address of the second operand.
  return command.Convolves() ? Field::convolvedSecondAddress : Field::filterAddress;
}

TensorMemory GetSecondMemory(const Command& command, const Extents& extents) {
  // The tensor can begin some columns and channels behind its address. The command tells how many.
  const int64_t columnPitch = command[Field::secondColumnPitch];
  const int64_t offset =
      command[Field::secondSkipColumns] * columnPitch + command[Field::secondSkipChannels];
  return {.offset = offset,
          .batchPitch = command[Field::secondBatchPitch],
          .rowPitch = command[Field::secondRowPitch],
          .columnPitch = columnPitch,
          .extents = extents};
}

TensorMemory GetOutputMemory(const Command& command, const Extents& extents) {
  const bool reshapes = command[Field::reshapes];
  return {.offset = 0,
          .batchPitch = command[Field::outputBatchPitch],
          .rowPitch = command[Field::outputRowPitch],
          .columnPitch = command[Field::outputColumnPitch],
          .extents = reshapes ? GetReshapedExtents(command, extents) : extents};
}

namespace {

// Returns the extents of the tensor that goes into the element-wise operation, behind the
// convolution and, if it comes first, the pool.
Extents GetOperandExtents(const Command& command) {
  Extents extents = GetInputExtents(command);
  const Extents output = GetOutputExtents(command);
  if (command.Convolves()) {
    const Windows windows = GetConvolutionWindows(command);
    extents.rows = windows.y.CountWindows(extents.rows);
    extents.columns = windows.x.CountWindows(extents.columns);
    extents.channels = command[Field::swapsColumns] ? output.columns : output.channels;
  }
  const bool hasPooled = command[Field::poolFunction] && command[Field::poolsFirst];
  return hasPooled ? GetExtentsToRearrange(command, extents.batches, extents.channels, output)
                   : extents;
}

}  // namespace

std::vector<MemoryAccess> GetAccesses(const Command& command, bool isSecond) {
  const ElementSizes sizes = GetElementSizes(command);
  std::vector<MemoryAccess> accesses;
  const auto add = [&](Field address, const TensorMemory& memory, uint32_t elementSize) {
    const bool writes = address == Field::outputAddress;
    accesses.push_back({address, writes, memory.ToBytes(elementSize)});
    accesses.back().memory.offset += command[address];
  };

  if (!isSecond) add(Field::inputAddress, GetInputMemory(command), sizes.input);
  // If another command computes the filter, it writes the first byte, too.
  if (command.Convolves()) add(Field::filterAddress, {.extents = {1, 1, 1, 1}}, 1);

  if (CombinesTensors(command.As<Function>(Field::function))) {
    // An activation before the operation can change the type of its operands.
    const bool activatesFirst = command[Field::activation] && command[Field::activatesFirst];
    const auto typeBetween = command.GetType(Field::operandClass, Field::operandSigned);
    const uint32_t elementSize = activatesFirst ? typeBetween.GetSize() : sizes.convolved;
    const Extents extents = GetOperandExtents(command);
    if (command[Field::broadcast] == kWholeTensor) {
      add(GetSecondAddress(command), GetSecondMemory(command, extents), elementSize);
    } else {
      const uint32_t count = command[Field::hasOneValue] ? 1 : extents.channels;
      add(Field::factorsAddress, {.extents = {1, 1, 1, count}}, elementSize);
    }
  }
  if (command[Field::endsGroup]) {
    add(Field::outputAddress, GetOutputMemory(command, GetOutputExtents(command)), sizes.result);
  }
  return accesses;
}

}  // namespace quiren::host::zuna
