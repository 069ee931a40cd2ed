// Executes one command of ZUNA 1.5 to 2.1: reads its tensors, runs them through the stages that the
// command asks for, and stores the result.

#include "host/zuna/Executor.h"

#include <optional>

#include "host/zuna/Operands.h"
#include "host/zuna/Stages.h"

namespace quiren::host::zuna {
namespace {

using zuna1::ConvolutionSource;
using zuna1::Function;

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

// Returns the second operand of the element-wise operation, or std::nullopt if it has only one. The
// operand is as large as `input`, or has one pixel that is used for all pixels of `input`.
std::optional<Tensor> ReadSecondOperand(const Command& command, const Tensor& input) {
  const auto function = command.As<Function>(Field::function);
  if (function == Function::kMultiplyTable || function == Function::kMultiplyAddTable) {
    return ReadFactorTable(command, input);
  }
  if (!CombinesTensors(function)) return std::nullopt;

  switch (command[Field::broadcast]) {
    case kWholeTensor:
      return GetSecondMemory(command, input.extents)
          .Read(command.At(GetSecondAddress(command)), input.type);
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

  Tensor tensor = previousResult ? TakeInput(command, *previousResult)
                                 : GetInputMemory(command).Read(
                                       command.At(Field::inputAddress),
                                       command.GetType(Field::inputClass, Field::inputSigned));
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

// Writes the result to memory. The command tells where, and can reshape the result.
void StoreResult(const Command& command, const Tensor& result) {
  GetOutputMemory(command, result.extents).Write(command.At(Field::outputAddress), result);
}

}  // namespace quiren::host::zuna
