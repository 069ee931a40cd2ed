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

// Returns the number of channels in `field`, less the channels that the input skips if the field
// includes them.
uint32_t GetChannels(const Command& command, Field field, bool includesSkipped) {
  const int64_t channels =
      command[field] - (includesSkipped ? command[Field::inputSkipChannels] : 0);
  if (channels <= 0) command.Refuse(field, "no channels are left");
  return static_cast<uint32_t>(channels);
}

Extents GetInputExtents(const Command& command) {
  return {GetExtent(command, Field::inputBatches), GetExtent(command, Field::inputRows),
          GetExtent(command, Field::inputColumns),
          GetChannels(command, Field::inputChannels, /*includesSkipped=*/true)};
}

Extents GetOutputExtents(const Command& command) {
  // A convolution that mixes all channels has outputs of its own, which have nothing to do with the
  // channels that the input skips.
  const bool mixesChannels = command.Convolves() && !command.IsDepthwise();
  return {GetExtent(command, Field::outputBatches), GetExtent(command, Field::outputRows),
          GetExtent(command, Field::outputColumns),
          GetChannels(command, Field::outputChannels, /*includesSkipped=*/!mixesChannels)};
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

// Returns the result of the previous command as the input of `command`. If `command` reads more
// channels than the result has, the others are 0.
Tensor TakeInput(const Command& command, const Tensor& previousResult) {
  Tensor input(command.GetType(Field::inputClass, Field::inputSigned), GetInputExtents(command));
  Extents extents = previousResult.extents;
  extents.channels = std::max(extents.channels, input.extents.channels);
  if (input.extents != extents) {
    command.Refuse(Field::inputChannels, "the command before gives other extents");
  }
  if (!input.type.StoresLike(previousResult.type)) {
    command.Refuse(Field::inputClass, "the command before gives another type");
  }
  for (uint64_t i = 0; i < extents.CountPixels(); ++i) {
    std::copy_n(previousResult.GetPixel(i), previousResult.extents.channels, input.GetPixel(i));
  }
  return input;
}

// Reads the table of factors: a tensor of one pixel, with a value for each channel of `input`. If
// `hasOneValue`, the table holds a single value for all channels. Its first `skippedEntries`
// entries are left out.
Tensor ReadFactors(const Command& command, const Tensor& input, bool hasOneValue,
                   uint64_t skippedEntries) {
  if (!command[Field::hasFactors]) command.Refuse(Field::hasFactors, "the function needs them");
  const Extents extents = {1, 1, 1, input.extents.channels};
  const TensorMemory memory = {.offset = static_cast<int64_t>(skippedEntries),
                               .extents = {1, 1, 1, hasOneValue ? 1 : extents.channels}};
  Tensor factors = memory.Read(command.At(Field::factorsAddress), input.type);
  factors.values.resize(extents.channels, factors.values.front());
  factors.extents = extents;
  return factors;
}

// Returns the second operand of the element-wise operation, or std::nullopt if the operation has a
// single operand.
std::optional<Tensor> ReadSecondOperand(const Command& command, const Tensor& input) {
  const auto function = command.As<Function>(Field::function);
  if (function == Function::kMultiplyTable || function == Function::kMultiplyAddTable) {
    return ReadFactors(command, input, /*hasOneValue=*/false, command.CountSkippedEntries());
  }
  if (function < Function::kAdd || function > Function::kSmaller) return std::nullopt;

  // The operand has one value for each channel, or one for all.
  constexpr int64_t kBroadcastPixel = 2;
  if (command[Field::broadcast] == kBroadcastPixel) {
    return ReadFactors(command, input, command[Field::hasOneValue], /*skippedEntries=*/0);
  }
  if (command[Field::broadcast]) command.Refuse(Field::broadcast, "that is unknown");

  const int64_t columnPitch = command[Field::secondColumnPitch];
  const Field address = command.Convolves() ? Field::convolvedSecondAddress : Field::filterAddress;
  const TensorMemory memory = {
      command[Field::secondSkipColumns] * columnPitch + command[Field::secondSkipChannels],
      command[Field::secondBatchPitch], command[Field::secondRowPitch], columnPitch, input.extents};
  return memory.Read(command.At(address), input.type);
}

// Applies the element-wise operation and the activation, in the order that the command asks for. It
// may have both, one, or none of them.
Tensor ApplyFunctions(const Command& command, Tensor tensor) {
  // The type that the last function reads. If there are two, it is also the type of the first one's
  // result.
  const Type operandType = command.GetType(Field::operandClass, Field::operandSigned);
  const Type resultType = command.GetType(Field::resultClass, Field::resultSigned);
  const bool activatesFirst = command[Field::activatesFirst];
  const bool hasBoth = command[Field::function] && command[Field::activation];
  for (const bool isLast : {false, true}) {
    const bool activates = activatesFirst != isLast;
    if (!command[activates ? Field::activation : Field::function]) continue;

    if (isLast || !hasBoth) {
      if (!tensor.type.StoresLike(operandType)) {
        command.Refuse(Field::operandClass, "what comes in has another type");
      }
      tensor.type = operandType;
    }
    const Type type = hasBoth && !isLast ? operandType : resultType;
    if (activates) {
      tensor = Activate(command, tensor, type);
    } else {
      const std::optional<Tensor> second = ReadSecondOperand(command, tensor);
      tensor = Combine(command, tensor, second ? &*second : nullptr, type);
    }
  }
  return tensor;
}

// Refuses fields whose meaning is unknown unless they are 0, as they are in all known commands.
void CheckUnknownFields(const Command& command) {
  for (const Field field :
       {Field::secondBorderValue, Field::secondBorderEdges, Field::secondBorderExtents}) {
    if (command[field]) command.Refuse(field, "it is always 0");
  }
}

}  // namespace

Tensor Execute(const Command& command, const Tensor* previousResult) {
  CheckUnknownFields(command);
  // A convolution says whether it reads the previous command's result. Check that there is one.
  const auto source = command.As<ConvolutionSource>(Field::convolutionSource);
  if (source > ConvolutionSource::kCommandBefore ||
      (command.Convolves() &&
       (source == ConvolutionSource::kCommandBefore) != (previousResult != nullptr))) {
    command.Refuse(Field::convolutionSource, previousResult ? "the command before gives the input"
                                                            : "no command before gives an input");
  }

  Tensor tensor = previousResult ? TakeInput(command, *previousResult) : ReadInput(command);
  if (command.Convolves()) {
    const Type type = command.GetType(Field::convolvedClass, Field::convolvedSigned);
    if (!type.StoresLike(tensor.type)) {
      command.Refuse(Field::convolvedClass, "the input has another type");
    }
    tensor = Convolve(command, tensor);
  }

  const Extents output = GetOutputExtents(command);
  // Returns the extents that `tensor` should have after all stages but the last, Rearrange.
  const auto getExpectedExtents = [&] {
    return GetExtentsToRearrange(command, tensor.extents.batches, tensor.extents.channels, output);
  };
  const bool pools = command[Field::poolFunction], poolsFirst = command[Field::poolsFirst];
  const auto pool = [&] {
    const Extents extents = getExpectedExtents();
    tensor = Pool(command, tensor, extents.rows, extents.columns);
  };
  if (pools && poolsFirst) pool();
  tensor = ApplyFunctions(command, std::move(tensor));
  if (pools && !poolsFirst) pool();

  const Extents& actual = tensor.extents;
  if (actual != getExpectedExtents() ||
      tensor.values.size() != output.CountPixels() * output.channels) {
    command.Refuse(Field::outputRows,
                   fmt::format("the stages give {} x {} x {} x {}", actual.batches, actual.rows,
                               actual.columns, actual.channels));
  }
  return command[Field::rearranges] || command[Field::swapsColumns]
             ? Rearrange(command, tensor, output)
             : tensor;
}

void StoreResult(const Command& command, const Tensor& result) {
  TensorMemory memory = {0, command[Field::outputBatchPitch], command[Field::outputRowPitch],
                         command[Field::outputColumnPitch], result.extents};
  if (command[Field::reshapes]) {
    // The elements are written, in their order, as a tensor with other rows, columns and channels.
    const uint32_t rows = GetExtent(command, Field::reshapedRows);
    const uint32_t columns = GetExtent(command, Field::reshapedColumns);
    const uint64_t count = result.values.size(),
                   pixels = uint64_t{result.extents.batches} * rows * columns;
    constexpr uint32_t kSideBySide = 0x8000;  // as both extents: all elements without a gap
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
