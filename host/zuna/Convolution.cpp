// The convolution of ZUNA 1.5 to 2.1: reads the filter, adds up products, and scales the sums to
// the result.

#include <cmath>

#include "host/zuna/PackedFilter.h"
#include "host/zuna/Stages.h"

namespace quiren::host::zuna {
namespace {

using zuna1::Convolution;

// --- The filter ---

// Returns the number of the filter's input channels. Each output has weights for this many
// channels.
uint32_t GetFilterInputs(const Command& command) {
  if (command.IsDepthwise()) return 1;
  // If there are too many channels for the field filterInputs, it is 0.
  const uint32_t inputs = command[Field::filterInputs];
  return inputs > 0 ? inputs : command[Field::inputChannels];
}

// Returns how many outputs a depthwise convolution has for each channel.
uint32_t GetOutputsPerChannel(const Command& command, Type input) {
  if (command.As<Convolution>(Field::convolution) != Convolution::kDepthMultiplied) return 1;
  // For 8-bit data, the field holds twice the number of outputs.
  return command[Field::depthMultiplier] / (input.GetSize() == 1 ? 2 : 1);
}

// Sets the fields of `shape` that describe the outputs of a depthwise filter.
void DescribeDepthwiseOutputs(const Command& command, const Tensor& input, FilterShape& shape) {
  const uint32_t channels = input.extents.channels;
  shape.outputsPerChannel = GetOutputsPerChannel(command, input.type);
  shape.outputs = channels * shape.outputsPerChannel;

  // `input` lacks the channels that the command skips when it reads the input from memory.
  // Depthwise filters with several outputs for each channel don't support that.
  shape.skippedChannels = command[Field::inputSkipChannels];
  if (shape.skippedChannels > 0 && shape.convolution == Convolution::kDepthMultiplied) {
    command.Refuse(Field::inputSkipChannels, "this convolution can't skip any");
  }

  // `shape.outputs` doesn't count the channels that the command skips, but the filter in memory has
  // outputs for them, too. For example, if the command skips 2 of 8 channels, `shape.outputs` is 6,
  // but the filter in memory has 8 outputs.
  const uint32_t outputsInMemory = shape.skippedChannels + shape.outputs;
  if (command[Field::filterOutputs] != outputsInMemory) {
    command.Refuse(Field::filterOutputs, fmt::format("there are {} channels", channels));
  }
}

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
  shape.inputs = GetFilterInputs(command);
  shape.elementSize = input.type.GetSize();
  if (command.IsDepthwise()) DescribeDepthwiseOutputs(command, input, shape);
  return shape;
}

// Returns the `size` bytes at the address in the field `address`.
std::span<const uint8_t> GetSpan(const Command& command, Field address, uint64_t size) {
  if (size == 0) return {};
  return {command.GetBytes(address, /*offset=*/0, size), size_t(size)};
}

// Reads a compressed filter from memory, and returns its `size` bytes without compression.
std::vector<uint8_t> ReadCompressedFilter(const Command& command, uint64_t size) {
  // A bitmap tells which units of 16 bits are stored. The others all have the value `commonUnit`.
  const uint64_t bitmapSize = CompressedFilter::GetBitmapSize(size);
  const CompressedFilter filter = {.bitmap = GetSpan(command, Field::bitmapAddress, bitmapSize),
                                   .size = size};
  const std::span<const uint8_t> storedUnits =
      GetSpan(command, Field::filterAddress, filter.GetSize());
  return filter.Expand(storedUnits, command[Field::commonUnit]);
}

// Reads the filter from memory, and expands it if it is compressed. Returns the bits of all
// weights, in the order output, row, column, input.
std::vector<uint16_t> ReadWeights(const Command& command, const FilterShape& shape) {
  const std::optional<PackedFilter> filter = PackedFilter::Describe(shape);
  if (!filter) command.Refuse(Field::convolution, "there is no such filter");

  // Two fields say whether the filter is compressed, and must agree.
  const bool isCompressed = command[Field::compressed];
  if (isCompressed != (command[Field::compressedAgain] != 0)) {
    command.Refuse(Field::compressed, "the second mark says something else");
  }
  const uint64_t size = filter->GetSize();  // without compression
  if (isCompressed) return filter->Read(ReadCompressedFilter(command, size));
  return filter->Read(GetSpan(command, Field::filterAddress, size));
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

// Returns which of the filter's input channels belong to the channels of `input`. If the command
// skips the first channels of the image, `input` lacks them, but the filter can still have weights
// for them. For example, if the command skips 2 of 6 channels and the filter has all 6, the
// filter's channels 2 to 5 belong to `input`.
ChannelRange GetUsedChannels(const Command& command, const FilterShape& shape,
                             const Tensor& input) {
  // Each output of a depthwise filter has weights for a single channel.
  if (command.IsDepthwise()) return {.first = 0, .count = 1};

  const uint32_t count = input.extents.channels;
  if (shape.inputs == count) return {.first = 0, .count = count};

  // The filter has more or fewer channels than `input`. Refuse it unless it has weights for the
  // channels that the command skips, and also for those of `input`.
  const uint32_t skipped = command[Field::inputSkipChannels];
  if (shape.inputs < skipped + count) {
    command.Refuse(Field::filterInputs, fmt::format("there are {} channels", count));
  }
  return {.first = skipped, .count = count};
}

// Returns the filter's weights as numbers without its zero point, in the order output, row, column,
// input. A filter can also have weights for channels that the command skips when it reads the
// input. These weights are left out.
template <class Element>
std::vector<Element> DecodeWeights(const Command& command, const FilterShape& shape,
                                   const Tensor& input) {
  const Type type = {input.type.dataClass, command[Field::filterSigned] != 0};
  const std::vector<uint16_t> allWeights = ReadWeights(command, shape);
  const std::vector<float> zeroPoints = ReadFilterZeroPoints(command, type, shape.outputs);
  const ChannelRange used = GetUsedChannels(command, shape, input);

  std::vector<Element> decoded;
  decoded.reserve(allWeights.size() / shape.inputs * used.count);
  std::span<const uint16_t> remaining = allWeights;
  const uint32_t taps = shape.height * shape.width;  // positions in the filter's window
  for (uint32_t output = 0; output < shape.outputs; ++output) {
    const float zeroPoint = zeroPoints[output];
    for (uint32_t tap = 0; tap < taps; ++tap) {
      // The next weights are those of this output and tap, one for each channel of the filter.
      for (const uint16_t bits : remaining.subspan(used.first, used.count)) {
        decoded.push_back(type.Decode(bits) - zeroPoint);
      }
      remaining = remaining.subspan(shape.inputs);
    }
  }
  return decoded;
}

// --- From sums to results ---

// Turns the sums that a convolution has computed into results: adds the bias, and multiplies by a
// factor that brings the sum to the scale of the result. Each output can have its own bias and
// factor.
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
  // Returns the result for a sum of half-precision data.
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

    // The factor of an output is its multiplier * 2^power. The command encodes `power` as a shift,
    // an exponent, or both. The encoding depends on the types of the input and the result.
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

// Returns the stride of the convolution along an axis. The field `step` holds it, multiplied by
// `factor`.
uint32_t GetStride(const Command& command, Field step, uint32_t factor) {
  const uint32_t value = command[step], stride = value / factor;
  // The accelerator has strides of 1 to 4, and 8 unless the convolution is depthwise.
  const bool isPossible = (stride >= 1 && stride <= 4) || (stride == 8 && !command.IsDepthwise());
  if (value % factor != 0 || !isPossible) command.Refuse(step, "that is no stride");
  return stride;
}

// Computes the convolution. `Element` is the type of the numbers that are multiplied, and `Sum`
// that of the sums of their products. `type` is the accelerator's type of the result.
template <class Element, class Sum>
Tensor Convolve(const Command& command, const Tensor& input, Type type) {
  const FilterShape shape = GetFilterShape(command, input);
  const Scaling scaling(command, input.type, type, shape.outputs);
  WindowSums<Element, Sum> sums(GetConvolutionWindows(command),
                                {shape.outputs, command.IsDepthwise(), shape.outputsPerChannel,
                                 DecodeWeights<Element>(command, shape, input)},
                                input.type.Decode(command[Field::padValue]));
  return sums(input, type, type.DecodeZeroPoint(command[Field::sumsZeroPoint]), scaling);
}

}  // namespace

Windows GetConvolutionWindows(const Command& command) {
  // A fully connected layer has windows of a single pixel.
  if (command.As<Convolution>(Field::convolution) == Convolution::kFullyConnected) return {};

  // The fields stepX and stepY hold the strides, multiplied by factors. These depend on the size of
  // the blocks in which the accelerator computes the result.
  uint32_t factorX = 1, factorY = 1;
  if (command[Field::blockShapes] == kBlocksOf16x8) {
    factorX = 2;
  } else if (command[Field::blockShapes] == kBlocksOf32x16) {
    factorX = 4;
    factorY = 2;
  }
  const uint32_t strideX = GetStride(command, Field::stepX, factorX);
  const uint32_t strideY = GetStride(command, Field::stepY, factorY);

  const auto get = [&](Field field) { return static_cast<uint32_t>(command[field]); };
  Windows windows;
  windows.y = {.before = get(Field::padTop),
               .after = get(Field::padBottom),
               .inserted = get(Field::insertedRows),
               .step = strideY,
               .dilation = 1u << get(Field::dilationY),
               .taps = get(Field::filterHeight)};
  windows.x = {.before = get(Field::padLeft),
               .after = get(Field::padRight),
               .inserted = get(Field::insertedColumns),
               .step = strideX,
               .dilation = 1u << get(Field::dilationX),
               .taps = get(Field::filterWidth)};
  return windows;
}

Tensor Convolve(const Command& command, const Tensor& input) {
  const Type type = command.GetType(Field::sumsClass, Field::sumsSigned);
  if (input.type.IsHalf()) return Convolve<float, float>(command, input, type);
  if (input.type.IsWide()) return Convolve<int32_t, int64_t>(command, input, type);
  return Convolve<int16_t, int32_t>(command, input, type);
}

}  // namespace quiren::host::zuna
