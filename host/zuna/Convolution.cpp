// The convolution of ZUNA 1.5 to 2.1: reads the filter, adds up products, and scales the sums to
// the result.

#include <cmath>

#include "host/zuna/PackedFilter.h"
#include "host/zuna/Stages.h"
#include "host/zuna/WindowSums.h"

namespace quiren::host::zuna {
namespace {

using zuna1::Convolution;

// --- The filter ---

// Returns what the command's fields say about the filter, which PackedFilter needs to find its
// weights.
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
    // The field is 0 if there are too many channels for it.
    shape.inputs = command[Field::filterInputs];
    if (shape.inputs == 0) shape.inputs = command[Field::inputChannels];
    return shape;
  }

  // In a depthwise convolution, each channel has one output, or several with kDepthMultiplied.
  if (shape.convolution == Convolution::kDepthMultiplied) {
    if (skipped > 0) command.Refuse(Field::inputSkipChannels, "this convolution can't skip any");
    // For 8-bit data, the field holds twice the number of outputs.
    shape.outputsPerChannel = command[Field::depthMultiplier] * shape.elementSize / 2;
  }
  // The field filterOutputs also counts the channels that the command skips when it reads the
  // input.
  shape.skippedChannels = skipped;
  shape.outputs -= std::min(shape.outputs, skipped);
  if (shape.outputs != input.extents.channels * shape.outputsPerChannel) {
    command.Refuse(Field::filterOutputs,
                   fmt::format("there are {} channels", input.extents.channels));
  }
  return shape;
}

// Reads the filter from memory, and expands it if it is compressed. Returns the bits of all
// weights, in the order output, row, column, input.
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

  // A compressed filter has a bitmap that tells which units of 16 bits are stored. The others all
  // have the value `commonUnit`.
  const uint64_t bitmapSize = CompressedFilter::GetBitmapSize(size);
  const CompressedFilter compressed{
      {command.GetBytes(Field::bitmapAddress, 0, bitmapSize), size_t(bitmapSize)}, size};
  const uint64_t storedSize = compressed.GetSize();
  const uint8_t* bytes =
      storedSize > 0 ? command.GetBytes(Field::filterAddress, 0, storedSize) : nullptr;
  return filter->Read(compressed.Expand({bytes, size_t(storedSize)}, command[Field::commonUnit]));
}

// Returns the zero points of the filter, one for each output. The command holds one for the whole
// filter, or the address of a table.
std::vector<float> ReadFilterZeroPoints(const Command& command, Type type, uint32_t outputs) {
  if (!command[Field::hasFilterZeroPoints]) {
    return std::vector<float>(outputs, type.DecodeZeroPoint(command[Field::filterZeroPoint]));
  }
  std::vector<float> zeroPoints;
  for (const uint8_t code : command.ReadTable<uint8_t>(Field::filterZeroPointsAddress, outputs)) {
    zeroPoints.push_back(type.DecodeZeroPoint(code));
  }
  return zeroPoints;
}

// Some neighbouring input channels of a filter.
struct ChannelRange {
  uint32_t first, count;
};

// Returns the input channels of the filter that `input` has. The filter can also have weights for
// other channels: first those that the command skips when it reads the input, and further ones
// behind the channels of `input`.
ChannelRange GetUsedChannels(const Command& command, const FilterShape& shape,
                             const Tensor& input) {
  // Each output of a depthwise filter has weights for a single channel.
  if (command.IsDepthwise()) return {.first = 0, .count = 1};

  const uint32_t count = input.extents.channels;
  if (shape.inputs == count) return {.first = 0, .count = count};
  const uint32_t skipped = command[Field::inputSkipChannels];
  if (shape.inputs < skipped + count) {
    command.Refuse(Field::filterInputs, fmt::format("there are {} channels", count));
  }
  return {.first = skipped, .count = count};
}

// Returns the filter's weights as numbers without its zero point, in the order output, row, column,
// input. Leaves out weights for channels that `input` doesn't have.
template <class Element>
std::vector<Element> DecodeWeights(const Command& command, const FilterShape& shape,
                                   const Tensor& input) {
  const Type type = {input.type.dataClass, command[Field::filterSigned] != 0};
  const std::vector<uint16_t> codes = ReadWeights(command, shape);
  const std::vector<float> zeroPoints = ReadFilterZeroPoints(command, type, shape.outputs);
  const ChannelRange used = GetUsedChannels(command, shape, input);

  std::vector<Element> weights;
  weights.reserve(codes.size() / shape.inputs * used.count);
  const uint16_t* pixel = codes.data();  // the weights of one output, row and column
  for (const float zeroPoint : zeroPoints) {
    for (uint32_t i = 0; i < shape.height * shape.width; ++i, pixel += shape.inputs) {
      for (uint32_t channel = used.first; channel < used.first + used.count; ++channel) {
        weights.push_back(type.Decode(pixel[channel]) - zeroPoint);
      }
    }
  }
  return weights;
}

// --- From sums to results ---

// Turns the sums that a convolution has computed into results: adds the bias, and multiplies by a
// factor that brings the sum to the scale of the result. Each output has its own bias and factor.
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

  // Returns the result for a sum of 8-bit data. The accelerator's sums have 32 bits and wrap
  // around.
  double operator()(int32_t sum, size_t output) const {
    const auto bias = static_cast<int32_t>(biases_[output]);
    return static_cast<int32_t>(static_cast<uint32_t>(sum) + static_cast<uint32_t>(bias)) *
           factors_[output];
  }
  // Returns the result for a sum of 16-bit data.
  double operator()(int64_t sum, size_t output) const {
    return (sum * sumFactor_ + biases_[output]) * factors_[output];
  }
  // Returns the result for a sum in half precision.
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

    // The factor of an output is its multiplier * 2^power. The constants belong to the format of
    // the fields `shift` and `exponent`, which depends on the types of input and result.
    const int exponent = command[Field::exponent];
    for (size_t i = 0; i < outputs; ++i) {
      int power = -31 - shifts[i];
      if (from.IsHalf()) {
        power = 120 - exponent;
      } else if (to.IsHalf()) {
        power = exponent - shifts[i] - 57;
      }
      factors_[i] = std::ldexp(multipliers[i], power);
    }
  }

  std::vector<double> biases_, factors_;  // by output
  double sumFactor_ = 1;                  // for sums of 16-bit data, before the bias is added
};

// --- The sums ---

// Returns which windows of the image a filter of this shape is multiplied with: their padding,
// stride, dilation and size.
Windows GetWindows(const Command& command, const FilterShape& shape) {
  // A fully connected layer has windows of a single pixel.
  if (shape.convolution == Convolution::kFullyConnected) return {};
  const auto get = [&](Field field) { return static_cast<uint32_t>(command[field]); };

  // The fields stepX and stepY hold the strides of the convolution, multiplied by a factor that
  // depends on the shape of the blocks in which the accelerator computes.
  const uint32_t stepX = get(Field::stepX), stepY = get(Field::stepY);
  uint32_t factorX = 1, factorY = 1;
  if (shape.blockShapes == kAllNines) factorX = 2;
  if (shape.blockShapes == kAllTens) {
    factorX = 4;
    factorY = 2;
  }
  // The accelerator has strides of 1 to 4, and 8 unless the convolution is depthwise.
  const auto isStep = [&](uint32_t step, uint32_t factor) {
    const uint32_t stride = step / factor;
    return step % factor == 0 && stride != 0 &&
           (stride <= 4 || (stride == 8 && !command.IsDepthwise()));
  };
  if (!isStep(stepX, factorX)) command.Refuse(Field::stepX, "that is no stride");
  if (!isStep(stepY, factorY)) command.Refuse(Field::stepY, "that is no stride");

  Windows windows;
  windows.y = {.before = get(Field::padTop),
               .after = get(Field::padBottom),
               .inserted = get(Field::insertedRows),
               .step = stepY / factorY,
               .dilation = 1u << get(Field::dilationY),
               .taps = shape.height};
  windows.x = {.before = get(Field::padLeft),
               .after = get(Field::padRight),
               .inserted = get(Field::insertedColumns),
               .step = stepX / factorX,
               .dilation = 1u << get(Field::dilationX),
               .taps = shape.width};
  return windows;
}

// Computes the convolution. `Element` is the type of the numbers that are multiplied, and `Sum`
// that of the sums of their products. `type` is the accelerator's type of the result.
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
