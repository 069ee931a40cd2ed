// Executes one command of ZUNA 1.5 to 2.1: reads its tensors, runs them through the stages that the
// command asks for, and stores the result.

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

// Returns the number of channels in `field`. If `includesSkipped`, the field also counts the
// channels that the command skips when it reads the input, and these are subtracted.
uint32_t GetChannels(const Command& command, Field field, bool includesSkipped) {
  const int64_t channels =
      command[field] - (includesSkipped ? command[Field::inputSkipChannels] : 0);
  if (channels <= 0) command.Refuse(field, "no channels are left");
  return static_cast<uint32_t>(channels);
}

// Returns the extents of the tensor that the command reads.
Extents GetInputExtents(const Command& command) {
  return {GetExtent(command, Field::inputBatches), GetExtent(command, Field::inputRows),
          GetExtent(command, Field::inputColumns),
          GetChannels(command, Field::inputChannels, /*includesSkipped=*/true)};
}

// Returns the extents of the command's result.
Extents GetOutputExtents(const Command& command) {
  // The field outputChannels also counts channels that the command skips when it reads the input,
  // unless a convolution mixes the channels: then those of its result are other ones.
  const bool mixesChannels = command.Convolves() && !command.IsDepthwise();
  return {GetExtent(command, Field::outputBatches), GetExtent(command, Field::outputRows),
          GetExtent(command, Field::outputColumns),
          GetChannels(command, Field::outputChannels, /*includesSkipped=*/!mixesChannels)};
}

// Reads the input from memory, without the columns and channels that the command skips.
Tensor ReadInput(const Command& command) {
  const int64_t columnPitch = command[Field::inputColumnPitch];
  const TensorMemory memory = {
      command[Field::inputSkipColumns] * columnPitch + command[Field::inputSkipChannels],
      command[Field::inputBatchPitch], command[Field::inputRowPitch], columnPitch,
      GetInputExtents(command)};
  return memory.Read(command.At(Field::inputAddress),
                     command.GetType(Field::inputClass, Field::inputSigned));
}

// Returns the result of the previous command as the input of `command`. The two commands form a
// group, in which the first result isn't stored in memory. If `command` reads more channels than
// this result has, the others are 0.
Tensor TakeInput(const Command& command, const Tensor& previousResult) {
  Tensor input(command.GetType(Field::inputClass, Field::inputSigned), GetInputExtents(command));
  // All extents must agree, except that `command` can read more channels.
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

// Reads a table with a value for each channel of `input`, which is the second operand of the
// element-wise operation. Returns it as a tensor of one pixel. If `hasOneValue`, the table holds a
// single value, which is repeated for all channels. Its first `skippedEntries` entries are left
// out.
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

// Returns the second operand of the element-wise operation, or std::nullopt if it has only one. The
// operand is a table with a value for each channel, or a tensor that is as large as `input`.
std::optional<Tensor> ReadSecondOperand(const Command& command, const Tensor& input) {
  const auto function = command.As<Function>(Field::function);
  if (function == Function::kMultiplyTable || function == Function::kMultiplyAddTable) {
    return ReadFactors(command, input, /*hasOneValue=*/false, command.CountSkippedEntries());
  }
  const bool hasTwoOperands = function >= Function::kAdd && function <= Function::kSmaller;
  if (!hasTwoOperands) return std::nullopt;

  // The operand can be one pixel, which is used for all pixels of `input`.
  constexpr int64_t kBroadcastPixel = 2;
  if (command[Field::broadcast] == kBroadcastPixel) {
    return ReadFactors(command, input, command[Field::hasOneValue], /*skippedEntries=*/0);
  }
  if (command[Field::broadcast]) command.Refuse(Field::broadcast, "that is unknown");

  // Otherwise the operand is a tensor in memory. If the command doesn't convolve, it needs no
  // filter, and the field for the filter's address holds that of the operand.
  const int64_t columnPitch = command[Field::secondColumnPitch];
  const Field address = command.Convolves() ? Field::convolvedSecondAddress : Field::filterAddress;
  const TensorMemory memory = {
      command[Field::secondSkipColumns] * columnPitch + command[Field::secondSkipChannels],
      command[Field::secondBatchPitch], command[Field::secondRowPitch], columnPitch, input.extents};
  return memory.Read(command.At(address), input.type);
}

// Applies the element-wise operation and the activation function to a tensor, in the order that the
// command asks for. A command can have both, one, or none of them.
Tensor ApplyFunctions(const Command& command, Tensor tensor) {
  // If there are two functions, the first one gives a tensor of type operandType, which the second
  // one reads. A single function reads this type, too.
  const Type operandType = command.GetType(Field::operandClass, Field::operandSigned);
  const Type resultType = command.GetType(Field::resultClass, Field::resultSigned);
  const bool hasOperation = command[Field::function], hasActivation = command[Field::activation];
  const bool activatesFirst = command[Field::activatesFirst];

  for (const bool isActivation : {activatesFirst, !activatesFirst}) {
    const bool isWanted = isActivation ? hasActivation : hasOperation;
    if (!isWanted) continue;

    const bool isFirstOfTwo = hasOperation && hasActivation && isActivation == activatesFirst;
    if (!isFirstOfTwo) {
      if (!tensor.type.StoresLike(operandType)) {
        command.Refuse(Field::operandClass, "what comes in has another type");
      }
      tensor.type = operandType;
    }

    const Type type = isFirstOfTwo ? operandType : resultType;
    if (isActivation) {
      tensor = Activate(command, tensor, type);
    } else {
      const std::optional<Tensor> second = ReadSecondOperand(command, tensor);
      tensor = Combine(command, tensor, second ? &*second : nullptr, type);
    }
  }
  return tensor;
}

// Refuses a border around the second tensor, which the simulator doesn't support. The fields for it
// are 0 in all known commands.
void CheckUnknownFields(const Command& command) {
  for (const Field field :
       {Field::secondBorderValue, Field::secondBorderEdges, Field::secondBorderExtents}) {
    if (command[field]) command.Refuse(field, "it is always 0");
  }
}

}  // namespace

// Runs the stages in this order: convolution, pool if it comes first, functions, pool if it comes
// last, and rearranging.
Tensor Execute(const Command& command, const Tensor* previousResult) {
  CheckUnknownFields(command);

  // A convolution says whether it reads the previous command's result. Check that it agrees with
  // `previousResult`.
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

  // The command says what extents the result has in the end. Compute from these what `tensor`
  // should have before the last stage, Rearrange, which moves elements to other dimensions.
  const Extents output = GetOutputExtents(command);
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

  // The command and its stages must agree about the extents of the result.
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

// Writes the elements with the extents of the result, or with those that the command asks for if it
// reshapes the result.
void StoreResult(const Command& command, const Tensor& result) {
  TensorMemory memory = {.offset = 0,
                         .batchPitch = command[Field::outputBatchPitch],
                         .rowPitch = command[Field::outputRowPitch],
                         .columnPitch = command[Field::outputColumnPitch],
                         .extents = result.extents};
  if (command[Field::reshapes]) {
    // The elements are written, in their order, as a tensor with other rows, columns and channels.
    const uint32_t rows = GetExtent(command, Field::reshapedRows);
    const uint32_t columns = GetExtent(command, Field::reshapedColumns);
    const uint64_t count = result.values.size(),
                   pixels = uint64_t{result.extents.batches} * rows * columns;
    // If both fields have this value, all elements are written side by side.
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
