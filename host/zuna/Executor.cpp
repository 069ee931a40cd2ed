#include "host/zuna/Executor.h"

#include <optional>

#include "host/zuna/Stages.h"

namespace quiren::host::zuna {
namespace {

using zuna1::ConvolutionSource;
using zuna1::Function;

uint32_t GetExtent(const Command& command, Field field) {
  return static_cast<uint32_t>(command[field]);
}

// Channels that are skipped count in the channels of the input, and of what comes out unless a
// convolution mixes them.
uint32_t GetChannels(const Command& command, Field field, bool countsSkipped) {
  const int64_t channels = command[field] - (countsSkipped ? command[Field::inputSkipChannels] : 0);
  if (channels <= 0) command.Refuse(field, "no channels are left");
  return static_cast<uint32_t>(channels);
}

Extents GetInputExtents(const Command& command) {
  return {GetExtent(command, Field::inputBatches), GetExtent(command, Field::inputRows),
          GetExtent(command, Field::inputColumns),
          GetChannels(command, Field::inputChannels, true)};
}

Extents GetOutputExtents(const Command& command) {
  const bool mixes = command.Convolves() && !command.IsDepthwise();
  return {GetExtent(command, Field::outputBatches), GetExtent(command, Field::outputRows),
          GetExtent(command, Field::outputColumns),
          GetChannels(command, Field::outputChannels, !mixes)};
}

Tensor ReadInput(const Command& command) {
  const int64_t columnPitch = command[Field::inputColumnPitch];
  const TensorMemory memory = {
      command[Field::inputSkipColumns] * columnPitch + command[Field::inputSkipChannels],
      command[Field::inputBatchPitch], command[Field::inputRowPitch], columnPitch,
      GetInputExtents(command)};
  return memory.Read(command.At(Field::inputAddress),
                     command.GetType(Field::inputClass, Field::inputSigned));
}

// What the command before gives. Further channels that this one reads are 0.
Tensor TakeInput(const Command& command, const Tensor& before) {
  Tensor input(command.GetType(Field::inputClass, Field::inputSigned), GetInputExtents(command));
  Extents extents = before.extents;
  extents.channels = std::max(extents.channels, input.extents.channels);
  if (input.extents != extents) {
    command.Refuse(Field::inputChannels, "the command before gives other extents");
  }
  if (!input.type.StoresLike(before.type)) {
    command.Refuse(Field::inputClass, "the command before gives another type");
  }
  for (uint64_t i = 0; i < extents.CountPixels(); ++i) {
    std::copy_n(before.GetPixel(i), before.extents.channels, input.GetPixel(i));
  }
  return input;
}

// A number for each channel.
Tensor ReadFactors(const Command& command, const Tensor& input, bool isOne, uint64_t unused) {
  if (!command[Field::hasFactors]) command.Refuse(Field::hasFactors, "the function needs them");
  const Extents extents = {1, 1, 1, input.extents.channels};
  const TensorMemory memory = {
      static_cast<int64_t>(unused), 0, 0, 0, {1, 1, 1, isOne ? 1 : extents.channels}};
  Tensor factors = memory.Read(command.At(Field::factorsAddress), input.type);
  factors.values.resize(extents.channels, factors.values.front());
  factors.extents = extents;
  return factors;
}

// Of the element-wise operation, where it has one.
std::optional<Tensor> ReadSecondOperand(const Command& command, const Tensor& input) {
  const auto function = command.As<Function>(Field::function);
  if (function == Function::kMultiplyTable || function == Function::kMultiplyAddTable) {
    return ReadFactors(command, input, false, command.CountUnusedEntries());
  }
  if (function < Function::kAdd || function > Function::kSmaller) return std::nullopt;
  if (command[Field::broadcast] == 2) {
    return ReadFactors(command, input, command[Field::hasOneValue], 0);
  }
  if (command[Field::broadcast]) command.Refuse(Field::broadcast, "that is unknown");
  const int64_t columnPitch = command[Field::secondColumnPitch];
  const Field address = command.Convolves() ? Field::convolvedSecondAddress : Field::filterAddress;
  const TensorMemory memory = {
      command[Field::secondSkipColumns] * columnPitch + command[Field::secondSkipChannels],
      command[Field::secondBatchPitch], command[Field::secondRowPitch], columnPitch, input.extents};
  return memory.Read(command.At(address), input.type);
}

// Element-wise operation and activation, in the command's order. Either can be missing.
Tensor ApplyFunctions(const Command& command, Tensor tensor) {
  const Type operand = command.GetType(Field::operandClass, Field::operandSigned);
  const Type result = command.GetType(Field::resultClass, Field::resultSigned);
  const bool activatesFirst = command[Field::activatesFirst];
  const bool hasBoth = command[Field::function] && command[Field::activation];
  for (const bool isLast : {false, true}) {
    const bool activates = activatesFirst != isLast;
    if (!command[activates ? Field::activation : Field::function]) continue;
    if (isLast || !hasBoth) {
      if (!tensor.type.StoresLike(operand)) {
        command.Refuse(Field::operandClass, "what comes in has another type");
      }
      tensor.type = operand;
    }
    const Type type = hasBoth && !isLast ? operand : result;
    if (activates) {
      tensor = Activate(command, tensor, type);
    } else {
      const std::optional<Tensor> second = ReadSecondOperand(command, tensor);
      tensor = Combine(command, tensor, second ? &*second : nullptr, type);
    }
  }
  return tensor;
}

void CheckUnknown(const Command& command) {
  for (const Field field :
       {Field::secondBorderValue, Field::secondBorderEdges, Field::secondBorderExtents}) {
    if (command[field]) command.Refuse(field, "it is always 0");
  }
}

}  // namespace

Tensor Execute(const Command& command, const Tensor* before) {
  CheckUnknown(command);
  const auto source = command.As<ConvolutionSource>(Field::convolutionSource);
  if (source > ConvolutionSource::kCommandBefore ||
      (command.Convolves() &&
       (source == ConvolutionSource::kCommandBefore) != (before != nullptr))) {
    command.Refuse(Field::convolutionSource, before ? "the command before gives the input"
                                                    : "no command before gives an input");
  }
  Tensor tensor = before ? TakeInput(command, *before) : ReadInput(command);
  if (command.Convolves()) {
    const Type type = command.GetType(Field::convolvedClass, Field::convolvedSigned);
    if (!type.StoresLike(tensor.type)) {
      command.Refuse(Field::convolvedClass, "the input has another type");
    }
    tensor = Convolve(command, tensor);
  }

  const Extents output = GetOutputExtents(command);
  const auto getExtents = [&] {
    return GetExtentsToRearrange(command, tensor.extents.batches, tensor.extents.channels, output);
  };
  const bool pools = command[Field::poolFunction], poolsFirst = command[Field::poolsFirst];
  const auto pool = [&] {
    const Extents extents = getExtents();
    tensor = Pool(command, tensor, extents.rows, extents.columns);
  };
  if (pools && poolsFirst) pool();
  tensor = ApplyFunctions(command, std::move(tensor));
  if (pools && !poolsFirst) pool();

  const Extents& got = tensor.extents;
  if (got != getExtents() || tensor.values.size() != output.CountPixels() * output.channels) {
    command.Refuse(Field::outputRows, fmt::format("the stages give {} x {} x {} x {}", got.batches,
                                                  got.rows, got.columns, got.channels));
  }
  return command[Field::rearranges] || command[Field::swapsColumns]
             ? Rearrange(command, tensor, output)
             : tensor;
}

void StoreResult(const Command& command, const Tensor& result) {
  TensorMemory memory = {0, command[Field::outputBatchPitch], command[Field::outputRowPitch],
                         command[Field::outputColumnPitch], result.extents};
  if (command[Field::reshapes]) {
    const uint32_t rows = GetExtent(command, Field::reshapedRows);
    const uint32_t columns = GetExtent(command, Field::reshapedColumns);
    const uint64_t count = result.values.size(),
                   pixels = uint64_t{result.extents.batches} * rows * columns;
    constexpr uint32_t kSideBySide = 0x8000;
    if (rows == kSideBySide && columns == kSideBySide) {
      memory.extents = {1, 1, 1, static_cast<uint32_t>(count)};
    } else if (pixels > 0 && count % pixels == 0) {
      memory.extents.rows = rows;
      memory.extents.columns = columns;
      memory.extents.channels = static_cast<uint32_t>(count / pixels);
    } else {
      command.Refuse(Field::reshapedRows, "the results don't fill such a tensor");
    }
  }
  memory.Write(command.At(Field::outputAddress), result);
}

}  // namespace quiren::host::zuna
