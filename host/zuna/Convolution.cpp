#include <cmath>

#include "host/zuna/PackedFilter.h"
#include "host/zuna/Stages.h"
#include "host/zuna/WindowSums.h"

namespace quiren::host::zuna {
namespace {

using zuna1::Convolution;

// --- The filter ---

FilterShape GetFilterShape(const Command& command, const Tensor& input) {
  FilterShape shape;
  shape.convolution = command.As<Convolution>(Field::convolution);
  shape.blockShapes = command[Field::blockShapes];
  shape.blockBytes = command[Field::filterBlockBytes];
  shape.outputs = command[Field::filterOutputs];
  shape.height = command[Field::filterHeight];
  shape.width = command[Field::filterWidth];
  shape.elementSize = input.type.GetSize();
  const uint32_t skipped = command[Field::inputSkipChannels];
  if (!command.IsDepthwise()) {
    shape.inputs = command[Field::filterInputs];
    if (shape.inputs == 0) shape.inputs = command[Field::inputChannels];
    return shape;
  }
  if (shape.convolution == Convolution::kDepthMultiplied) {
    if (skipped > 0) command.Refuse(Field::inputSkipChannels, "this convolution can't skip any");
    // For 8-bit data the field holds twice the number.
    shape.outputsPerChannel = command[Field::depthMultiplier] * shape.elementSize / 2;
  }
  // The outputs of a depthwise filter include those of the channels that the input skips.
  shape.skippedChannels = skipped;
  shape.outputs -= std::min(shape.outputs, skipped);
  if (shape.outputs != input.extents.channels * shape.outputsPerChannel) {
    command.Refuse(Field::filterOutputs,
                   fmt::format("there are {} channels", input.extents.channels));
  }
  return shape;
}

// Returns the bits of all weights, in the order output, row, column, input.
std::vector<uint16_t> ReadWeights(const Command& command, const FilterShape& shape) {
  const auto filter = PackedFilter::Describe(shape);
  if (!filter) command.Refuse(Field::convolution, "there is no such filter");
  const uint64_t size = filter->GetSize();
  if (command[Field::compressed] != command[Field::compressedAgain]) {
    command.Refuse(Field::compressed, "the second mark says something else");
  }
  if (!command[Field::compressed]) {
    return filter->Read({command.GetBytes(Field::filterAddress, 0, size), size_t(size)});
  }

  const uint64_t bitmapSize = CompressedFilter::GetBitmapSize(size);
  const CompressedFilter compressed{
      {command.GetBytes(Field::bitmapAddress, 0, bitmapSize), size_t(bitmapSize)}, size};
  const uint64_t storedSize = compressed.GetSize();
  const uint8_t* bytes =
      storedSize > 0 ? command.GetBytes(Field::filterAddress, 0, storedSize) : nullptr;
  return filter->Read(compressed.Expand({bytes, size_t(storedSize)}, command[Field::commonUnit]));
}

// Returns the weights as numbers, less the filter's zero point, which each output can have for
// itself. They are in the order output, row, column, input. Leaves out weights for channels that
// `input` doesn't have.
template <class Element>
std::vector<Element> DecodeWeights(const Command& command, const FilterShape& shape,
                                   const Tensor& input) {
  const Type type = {input.type.dataClass, command[Field::filterSigned] != 0};
  const uint32_t channels = input.extents.channels;
  const std::vector<uint16_t> codes = ReadWeights(command, shape);

  std::vector<float> zeroPoints(shape.outputs,
                                type.DecodeZeroPoint(command[Field::filterZeroPoint]));
  if (command[Field::hasFilterZeroPoints]) {
    const auto table = command.ReadTable<uint8_t>(Field::filterZeroPointsAddress, shape.outputs);
    std::ranges::transform(table, zeroPoints.begin(),
                           [&](uint8_t code) { return type.DecodeZeroPoint(code); });
  }

  // A filter can begin with weights for the channels that the input skips. It can end with weights
  // for channels that the previous command of the group hasn't computed.
  const uint32_t usedInputs = command.IsDepthwise() ? 1 : channels;
  const uint32_t skippedInputs =
      command.IsDepthwise() || shape.inputs == usedInputs ? 0 : command[Field::inputSkipChannels];
  if (shape.inputs < skippedInputs + usedInputs) {
    command.Refuse(Field::filterInputs, fmt::format("there are {} channels", channels));
  }

  std::vector<Element> weights;
  weights.reserve(codes.size() / shape.inputs * usedInputs);
  const uint16_t* code = codes.data() + skippedInputs;
  for (const float zeroPoint : zeroPoints) {
    for (uint32_t tap = 0; tap < shape.height * shape.width; ++tap, code += shape.inputs) {
      for (uint32_t i = 0; i < usedInputs; ++i) weights.push_back(type.Decode(code[i]) - zeroPoint);
    }
  }
  return weights;
}

// --- From sums to results ---

// Adds the bias to the sums that a convolution has computed, and multiplies them by a factor that
// brings them to the scale of the result. Each output has a bias and a factor of its own.
class Scaling {
 public:
  // `from` is the type of the convolution's input, `to` that of its result.
  Scaling(const Command& command, Type from, Type to, uint32_t outputs)
      : biases_(outputs), factors_(outputs, 1) {
    if (command[Field::hasBias] && from.IsHalf()) {
      std::ranges::copy(command.ReadTable<float>(Field::biasAddress, outputs), biases_.begin());
    } else if (command[Field::hasBias]) {
      std::ranges::copy(command.ReadTable<int32_t>(Field::biasAddress, outputs), biases_.begin());
    }
    if (command[Field::wideSums] && from.IsWide()) {
      sumFactor_ = std::ldexp(1, -1 - static_cast<int>(command[Field::sumShift]));
    }
    if (command[Field::rescales] != command[Field::multiplies]) {
      command.Refuse(Field::multiplies, "rescales says something else");
    }
    if (command[Field::rescales] && !(from.IsHalf() && to.IsHalf())) {
      ReadFactors(command, from, to);
    }
  }

  // For 8-bit data. The accelerator's sums have 32 bits and wrap around.
  double operator()(int32_t sum, size_t output) const {
    const auto bias = static_cast<int32_t>(biases_[output]);
    return static_cast<int32_t>(static_cast<uint32_t>(sum) + static_cast<uint32_t>(bias)) *
           factors_[output];
  }
  // For 16-bit data.
  double operator()(int64_t sum, size_t output) const {
    return (sum * sumFactor_ + biases_[output]) * factors_[output];
  }
  // For half precision.
  double operator()(float sum, size_t output) const {
    return (sum + biases_[output]) * factors_[output];
  }

 private:
  void ReadFactors(const Command& command, Type from, Type to) {
    const size_t outputs = factors_.size();
    std::vector<int32_t> multipliers(outputs, command[Field::multiplier]);
    std::vector<int8_t> shifts(outputs,
                               command[Field::shift] - 32 * command[Field::shiftIsNegative]);

    const int64_t perChannel = command[Field::perChannel];
    if (command[Field::hasMultipliers] != perChannel || command[Field::hasShifts] != perChannel) {
      command.Refuse(Field::perChannel, "the tables' marks say something else");
    }
    if (perChannel) {
      multipliers = command.ReadTable<int32_t>(Field::multipliersAddress, outputs);
      shifts = command.ReadTable<int8_t>(Field::shiftsAddress, outputs);
    }

    // The factor of an output is its multiplier * 2^power. What `power` adds to shift and exponent
    // belongs to the format of these fields, which depends on the types.
    const int exponent = command[Field::exponent];
    for (size_t i = 0; i < outputs; ++i) {
      const int power = from.IsHalf() ? 120 - exponent
                        : to.IsHalf() ? exponent - shifts[i] - 57
                                      : -31 - shifts[i];
      factors_[i] = std::ldexp(multipliers[i], power);
    }
  }

  std::vector<double> biases_, factors_;  // by output
  double sumFactor_ = 1;                  // for sums of 16-bit data, before the bias is added
};

// --- The sums ---

Windows GetWindows(const Command& command, const FilterShape& shape) {
  // A fully connected layer has windows of a single pixel.
  if (shape.convolution == Convolution::kFullyConnected) return {};
  const auto get = [&](Field field) { return static_cast<uint32_t>(command[field]); };

  // The command's steps are the strides of the convolution, multiplied by a factor that depends on
  // the block shapes.
  const uint32_t stepX = get(Field::stepX), stepY = get(Field::stepY);
  const uint32_t factorX = shape.blockShapes == kAllTens    ? 4
                           : shape.blockShapes == kAllNines ? 2
                                                            : 1;
  const uint32_t factorY = shape.blockShapes == kAllTens ? 2 : 1;
  // The accelerator has strides of 1 to 4, and 8 unless the convolution is depthwise.
  const auto isStep = [&](uint32_t step, uint32_t factor) {
    const uint32_t stride = step / factor;
    return step % factor == 0 && stride != 0 &&
           (stride <= 4 || (stride == 8 && !command.IsDepthwise()));
  };
  if (!isStep(stepX, factorX)) command.Refuse(Field::stepX, "that is no stride");
  if (!isStep(stepY, factorY)) command.Refuse(Field::stepY, "that is no stride");

  return {{get(Field::padTop), get(Field::padBottom), get(Field::insertedRows), stepY / factorY,
           1u << get(Field::dilationY), shape.height},
          {get(Field::padLeft), get(Field::padRight), get(Field::insertedColumns), stepX / factorX,
           1u << get(Field::dilationX), shape.width}};
}

// `Element` holds the numbers that are multiplied, `Sum` the sums of their products. `type` is that
// of the result.
template <class Element, class Sum>
Tensor Convolve(const Command& command, const Tensor& input, Type type) {
  const FilterShape shape = GetFilterShape(command, input);
  const Scaling scaling(command, input.type, type, shape.outputs);
  WindowSums<Element, Sum> sums(GetWindows(command, shape),
                                {shape.outputs, command.IsDepthwise(), shape.outputsPerChannel,
                                 DecodeWeights<Element>(command, shape, input)},
                                input.type.Decode(command[Field::padValue]));
  return sums(input, type, type.DecodeZeroPoint(command[Field::sumsZeroPoint]), scaling);
}

}  // namespace

Tensor Convolve(const Command& command, const Tensor& input) {
  const Type type = command.GetType(Field::sumsClass, Field::sumsSigned);
  if (input.type.IsHalf()) return Convolve<float, float>(command, input, type);
  if (input.type.IsWide()) return Convolve<int32_t, int64_t>(command, input, type);
  return Convolve<int16_t, int32_t>(command, input, type);
}

}  // namespace quiren::host::zuna
