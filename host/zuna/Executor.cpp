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
  // For a convolution that isn't depthwise, the field outputChannels holds the number of the
  // result's channels. For all other commands, the field also counts the channels that the command
  // skips when it reads the input: it is 8 if the command skips 2 channels and the result has 6.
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

// Reads a second operand that has one value for each channel, from a table. Returns it as a tensor
// of one pixel with the channels of `input`. `skippedEntries` entries of the table come before the
// first channel's.
Tensor ReadChannelValues(const Command& command, const Tensor& input, uint64_t skippedEntries) {
  if (!command[Field::hasFactors]) command.Refuse(Field::hasFactors, "the function needs them");
  const TensorMemory memory = {.offset = static_cast<int64_t>(skippedEntries),
                               .extents = {1, 1, 1, input.extents.channels}};
  return memory.Read(command.At(Field::factorsAddress), input.type);
}

// Reads a second operand that has a single value. Returns a tensor of one pixel with as many
// channels as `input`, all of which have this value.
Tensor ReadSingleValue(const Command& command, const Tensor& input) {
  if (!command[Field::hasFactors]) command.Refuse(Field::hasFactors, "the function needs them");
  const TensorMemory memory = {.extents = {1, 1, 1, 1}};
  Tensor operand = memory.Read(command.At(Field::factorsAddress), input.type);
  operand.extents.channels = input.extents.channels;
  operand.values.resize(input.extents.channels, operand.values.front());
  return operand;
}

// Returns a second operand of one pixel, which is used for all pixels of `input`. Memory holds one
// value for all of its channels, or a value for each channel.
Tensor ReadSecondPixel(const Command& command, const Tensor& input) {
  if (command[Field::hasOneValue]) return ReadSingleValue(command, input);
  return ReadChannelValues(command, input, /*skippedEntries=*/0);
}

// Reads the second operand of functions such as kMultiplyTable: a table with a factor for each
// channel. If the command skips the first channels of its input, the table can begin with factors
// for these, which are skipped, too.
Tensor ReadFactorTable(const Command& command, const Tensor& input) {
  return ReadChannelValues(command, input, command.CountSkippedEntries());
}

// Reads a second operand that is a tensor as large as `input`.
Tensor ReadSecondTensor(const Command& command, const Tensor& input) {
  // If the command convolves, the field convolvedSecondAddress holds the address of the second
  // operand. Otherwise there is no filter, and the field filterAddress holds this address.
  const Field address = command.Convolves() ? Field::convolvedSecondAddress : Field::filterAddress;
  // The tensor can begin some columns and channels behind this address. The command tells how many.
  const int64_t columnPitch = command[Field::secondColumnPitch];
  const int64_t offset =
      command[Field::secondSkipColumns] * columnPitch + command[Field::secondSkipChannels];
  const TensorMemory memory = {.offset = offset,
                               .batchPitch = command[Field::secondBatchPitch],
                               .rowPitch = command[Field::secondRowPitch],
                               .columnPitch = columnPitch,
                               .extents = input.extents};
  return memory.Read(command.At(address), input.type);
}

// Returns whether an element-wise function can combine two tensors. All other functions have a
// single operand, or combine a tensor with tables that have a number for each channel.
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

// Returns the second operand of the element-wise operation, or std::nullopt if it has only one. The
// operand is as large as `input`, or has one pixel that is used for all pixels of `input`.
std::optional<Tensor> ReadSecondOperand(const Command& command, const Tensor& input) {
  const auto function = command.As<Function>(Field::function);
  if (function == Function::kMultiplyTable || function == Function::kMultiplyAddTable) {
    return ReadFactorTable(command, input);
  }
  if (!CombinesTensors(function)) return std::nullopt;

  // The element-wise operation combines two tensors, as kAdd does. The field `broadcast` tells
  // whether the second tensor is as large as `input`, or has only one pixel.
  enum : int64_t { kWholeTensor = 0, kOnePixel = 2 };
  switch (command[Field::broadcast]) {
    case kWholeTensor:
      return ReadSecondTensor(command, input);
    case kOnePixel:
      return ReadSecondPixel(command, input);
    default:
      command.Refuse(Field::broadcast, "that is unknown");
  }
}

// Reads the second operand of the element-wise operation, if it has one, and applies the operation.
Tensor ApplyOperation(const Command& command, const Tensor& input, Type resultType) {
  const std::optional<Tensor> second = ReadSecondOperand(command, input);
  return ApplyElementWise(command, input, second ? &*second : nullptr, resultType);
}

// Applies both the element-wise operation and the activation function to a tensor, in the order
// that the command asks for.
Tensor ApplyBothFunctions(const Command& command, Tensor tensor) {
  // The type of the first function's result, which the second function reads.
  const Type typeBetween = command.GetType(Field::operandClass, Field::operandSigned);
  const Type resultType = command.GetType(Field::resultClass, Field::resultSigned);
  if (command[Field::activatesFirst]) {
    tensor = Activate(command, tensor, typeBetween);
    return ApplyOperation(command, tensor, resultType);
  }
  tensor = ApplyOperation(command, tensor, typeBetween);
  return Activate(command, tensor, resultType);
}

// Applies the only function that the command has, an element-wise operation or an activation.
Tensor ApplySingleFunction(const Command& command, Tensor tensor) {
  // The command names the type that the function reads. It can differ from the tensor's type, but
  // both must store numbers in the same way, because nothing converts them here.
  const Type operandType = command.GetType(Field::operandClass, Field::operandSigned);
  if (!tensor.type.StoresLike(operandType)) {
    command.Refuse(Field::operandClass, "what comes in has another type");
  }
  tensor.type = operandType;

  const Type resultType = command.GetType(Field::resultClass, Field::resultSigned);
  if (command[Field::activation]) return Activate(command, tensor, resultType);
  return ApplyOperation(command, tensor, resultType);
}

// Applies the element-wise operation and the activation function to a tensor. A command can have
// both, one, or none of them.
Tensor ApplyFunctions(const Command& command, Tensor tensor) {
  const bool hasOperation = command[Field::function], hasActivation = command[Field::activation];
  if (hasOperation && hasActivation) return ApplyBothFunctions(command, std::move(tensor));
  if (hasOperation || hasActivation) return ApplySingleFunction(command, std::move(tensor));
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

  // `output` has the extents of the final result. The last stage, Rearrange, can move elements to
  // other dimensions, for example columns into batches. getExpectedExtents returns the extents that
  // `tensor` must have before this stage.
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

  // `tensor` is now the result of all stages except Rearrange. Refuse the command if `tensor`
  // doesn't have the extents that follow from the command's fields.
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

// Returns the extents with which the elements of `result` are written if the command reshapes it.
// Their number and order stay the same.
static Extents GetReshapedExtents(const Command& command, const Tensor& result) {
  const uint32_t rows = GetExtent(command, Field::reshapedRows);
  const uint32_t columns = GetExtent(command, Field::reshapedColumns);
  const uint64_t count = result.values.size();

  // If both fields have this value, all elements are written side by side.
  constexpr uint32_t kSideBySide = 0x8000;
  if (rows == kSideBySide && columns == kSideBySide) {
    return {1, 1, 1, static_cast<uint32_t>(count)};
  }

  // The command gives the new numbers of rows and columns, and the number of batches stays the
  // same. Divide the elements evenly among the pixels to get the number of channels.
  const uint32_t batches = result.extents.batches;
  const uint64_t pixels = uint64_t{batches} * rows * columns;
  if (pixels == 0 || count % pixels != 0) {
    command.Refuse(Field::reshapedRows, "the results don't fill such a tensor");
  }
  return {batches, rows, columns, static_cast<uint32_t>(count / pixels)};
}

// Writes the result to memory. The command tells where, and can reshape the result.
void StoreResult(const Command& command, const Tensor& result) {
  const bool reshapes = command[Field::reshapes];
  const TensorMemory memory = {
      .offset = 0,
      .batchPitch = command[Field::outputBatchPitch],
      .rowPitch = command[Field::outputRowPitch],
      .columnPitch = command[Field::outputColumnPitch],
      .extents = reshapes ? GetReshapedExtents(command, result) : result.extents};
  memory.Write(command.At(Field::outputAddress), result);
}

}  // namespace quiren::host::zuna
