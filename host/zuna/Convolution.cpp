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
    shape.outputsPerChannel = command[Field::depthMultiplier] * shape.elementSize / 2;
  }
  shape.skippedChannels = skipped;
  shape.outputs -= std::min(shape.outputs, skipped);
  if (shape.outputs != input.extents.channels * shape.outputsPerChannel) {
    command.Refuse(Field::filterOutputs,
                   fmt::format("there are {} channels", input.extents.channels));
  }
  return shape;
}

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
  const uint64_t kept = compressed.GetSize();
  const uint8_t* bytes = kept > 0 ? command.GetBytes(Field::filterAddress, 0, kept) : nullptr;
  return filter->Read(compressed.Expand({bytes, size_t(kept)}, command[Field::commonUnit]));
}

// Each output's weights less its zero point, of the inputs that there are.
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
  // Those of skipped channels stand before the others. Behind them may be some of channels that the
  // command before doesn't give.
  const uint32_t used = command.IsDepthwise() ? 1 : channels;
  const uint32_t skipped =
      command.IsDepthwise() || shape.inputs == used ? 0 : command[Field::inputSkipChannels];
  if (shape.inputs < skipped + used) {
    command.Refuse(Field::filterInputs, fmt::format("there are {} channels", channels));
  }
  std::vector<Element> weights;
  weights.reserve(codes.size() / shape.inputs * used);
  const uint16_t* code = codes.data() + skipped;
  for (const float zeroPoint : zeroPoints) {
    for (uint32_t tap = 0; tap < shape.height * shape.width; ++tap, code += shape.inputs) {
      for (uint32_t i = 0; i < used; ++i) weights.push_back(type.Decode(code[i]) - zeroPoint);
    }
  }
  return weights;
}

// --- What becomes of the sums ---

// Sums of 8-bit numbers wrap at 32 bits.
class Scaling {
 public:
  Scaling(const Command& command, Type from, Type to, uint32_t outputs)
      : biases_(outputs), factors_(outputs, 1) {
    if (command[Field::hasBias] && from.IsHalf()) {
      std::ranges::copy(command.ReadTable<float>(Field::biasAddress, outputs), biases_.begin());
    } else if (command[Field::hasBias]) {
      std::ranges::copy(command.ReadTable<int32_t>(Field::biasAddress, outputs), biases_.begin());
    }
    if (command[Field::wideSums] && from.IsWide()) {
      shift_ = std::ldexp(1, -1 - static_cast<int>(command[Field::sumShift]));
    }
    if (command[Field::rescales] != command[Field::multiplies]) {
      command.Refuse(Field::multiplies, "rescales says something else");
    }
    if (command[Field::rescales] && !(from.IsHalf() && to.IsHalf())) {
      ReadFactors(command, from, to);
    }
  }

  double operator()(int32_t sum, size_t output) const {
    const auto bias = static_cast<int32_t>(biases_[output]);
    return static_cast<int32_t>(static_cast<uint32_t>(sum) + static_cast<uint32_t>(bias)) *
           factors_[output];
  }
  double operator()(int64_t sum, size_t output) const {
    return (sum * shift_ + biases_[output]) * factors_[output];
  }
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
    const int exponent = command[Field::exponent];
    for (size_t i = 0; i < outputs; ++i) {
      const int power = from.IsHalf() ? 120 - exponent
                        : to.IsHalf() ? exponent - shifts[i] - 57
                                      : -31 - shifts[i];
      factors_[i] = std::ldexp(multipliers[i], power);
    }
  }

  std::vector<double> biases_, factors_;
  double shift_ = 1;
};

// --- The sums ---

Windows GetWindows(const Command& command, const FilterShape& shape) {
  if (shape.convolution == Convolution::kFullyConnected) return {};  // pixel by pixel
  const auto get = [&](Field field) { return static_cast<uint32_t>(command[field]); };
  // The blocks of the convolution are wider than the picture's pixels.
  const bool isTwice = shape.blockShapes == kAllNines, isFourTimes = shape.blockShapes == kAllTens;
  const uint32_t stepX = get(Field::stepX), stepY = get(Field::stepY);
  const uint32_t enlargedX = isFourTimes ? 4 : isTwice ? 2 : 1, enlargedY = isFourTimes ? 2 : 1;
  const auto isStride = [&](uint32_t step, uint32_t enlarged) {
    const uint32_t stride = step / enlarged;
    return step % enlarged == 0 && stride != 0 &&
           (stride <= 4 || (stride == 8 && !command.IsDepthwise()));
  };
  if (!isStride(stepX, enlargedX)) command.Refuse(Field::stepX, "that is no stride");
  if (!isStride(stepY, enlargedY)) command.Refuse(Field::stepY, "that is no stride");
  return {{get(Field::padTop), get(Field::padBottom), get(Field::insertedRows), stepY / enlargedY,
           1u << get(Field::dilationY), shape.height},
          {get(Field::padLeft), get(Field::padRight), get(Field::insertedColumns),
           stepX / enlargedX, 1u << get(Field::dilationX), shape.width}};
}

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
