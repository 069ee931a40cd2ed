#include <cmath>

#include "host/zuna/PackedFilter.h"
#include "host/zuna/Stages.h"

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

// One axis of the windows.
struct Axis {
  uint32_t before = 0, after = 0;  // the picture's padding
  uint32_t inserted = 0;           // between its rows or columns
  uint32_t step = 1, dilation = 1, taps = 1;

  uint32_t GetPaddedExtent(uint32_t extent) const {
    return before + (extent - 1) * (inserted + 1) + 1 + after;
  }
  uint32_t CountWindows(uint32_t extent) const {
    const int64_t room = int64_t{GetPaddedExtent(extent)} - (taps - 1) * dilation - 1;
    return room < 0 ? 0 : room / step + 1;
  }
};

struct Windows {
  Axis y, x;
};

Windows GetWindows(const Command& command, const FilterShape& shape) {
  if (shape.convolution == Convolution::kFullyConnected) return {};  // pixel by pixel
  const auto get = [&](Field field) { return static_cast<uint32_t>(command[field]); };
  // The blocks of the convolution are wider than the picture's pixels.
  const bool isTwice = shape.blockShapes == kAllNines, isFourTimes = shape.blockShapes == kAllTens;
  const uint32_t stepX = get(Field::stepX), stepY = get(Field::stepY);
  const uint32_t enlargedX = isFourTimes ? 4 : isTwice ? 2 : 1, enlargedY = isFourTimes ? 2 : 1;
  if (stepX == 0 || stepX % enlargedX != 0) command.Refuse(Field::stepX, "that is no stride");
  if (stepY == 0 || stepY % enlargedY != 0) command.Refuse(Field::stepY, "that is no stride");
  return {{get(Field::padTop), get(Field::padBottom), get(Field::insertedRows), stepY / enlargedY,
           1u << get(Field::dilationY), shape.height},
          {get(Field::padLeft), get(Field::padRight), get(Field::insertedColumns),
           stepX / enlargedX, 1u << get(Field::dilationX), shape.width}};
}

// The sum of a chunk can't overflow: 2^15 products of two numbers below 2^8.
int32_t MultiplyAndAdd(const int16_t* a, const int16_t* b, size_t count) {
  constexpr size_t kChunk = 1 << 15;
  uint32_t total = 0;
  for (size_t first = 0; first < count; first += kChunk) {
    int32_t sum = 0;
    for (size_t i = first; i < std::min(count, first + kChunk); ++i) sum += a[i] * b[i];
    total += static_cast<uint32_t>(sum);
  }
  return static_cast<int32_t>(total);
}

int64_t MultiplyAndAdd(const int32_t* a, const int32_t* b, size_t count) {
  int64_t sum = 0;
  for (size_t i = 0; i < count; ++i) sum += int64_t{a[i]} * b[i];
  return sum;
}

// A weight of 0 adds nothing, whatever it meets.
float MultiplyAndAdd(const float* a, const float* b, size_t count) {
  constexpr size_t kLanes = 16;
  float sums[kLanes] = {};
  size_t i = 0;
  for (; i + kLanes <= count; i += kLanes) {
    for (size_t j = 0; j < kLanes; ++j) sums[j] += b[i + j] == 0 ? 0 : a[i + j] * b[i + j];
  }
  for (; i < count; ++i) sums[i % kLanes] += b[i] == 0 ? 0 : a[i] * b[i];
  float sum = 0;
  for (const float part : sums) sum += part;
  return sum;
}

// A picture of the batch with all that is read around and between its pixels.
template <class Element>
struct PaddedPicture {
  uint32_t columns, channels;
  std::vector<Element> values;

  PaddedPicture(const Windows& windows, const Extents& extents, uint32_t outputsPerChannel)
      : columns(windows.x.GetPaddedExtent(extents.columns)),
        channels(extents.channels * outputsPerChannel),
        values(
            LimitSize(double{1} * windows.y.GetPaddedExtent(extents.rows) * columns * channels)) {}

  Element* GetPixel(uint32_t row, uint32_t column) {
    return &values[(uint64_t{row} * columns + column) * channels];
  }

  // The border stays as it is.
  void Fill(const Windows& windows, const Tensor& input, uint32_t batch) {
    const Extents& from = input.extents;
    const uint32_t repeat = channels / from.channels;
    const float* source = input.GetPixel(uint64_t{batch} * from.rows * from.columns);
    for (uint32_t r = 0; r < from.rows; ++r) {
      for (uint32_t c = 0; c < from.columns; ++c) {
        Element* pixel = GetPixel(windows.y.before + r * (windows.y.inserted + 1),
                                  windows.x.before + c * (windows.x.inserted + 1));
        for (uint32_t i = 0; i < from.channels; ++i, ++source) {
          for (uint32_t j = 0; j < repeat; ++j) *pixel++ = *source;
        }
      }
    }
  }
};

template <class Element, class Sum>
class Convolver {
 public:
  Convolver(const Command& command, const Tensor& input, Type result)
      : shape_(GetFilterShape(command, input)),
        windows_(GetWindows(command, shape_)),
        weights_(DecodeWeights<Element>(command, shape_, input)),
        scaling_(command, input.type, result, shape_.outputs),
        isDepthwise_(command.IsDepthwise()),
        sums_(shape_.outputs) {
    if (isDepthwise_) OrderByTap();
    padding_ = input.type.Decode(command[Field::padValue]);
  }

  Tensor operator()(const Tensor& input, Type type, float zeroPoint) {
    const Extents& from = input.extents;
    const uint32_t rows = windows_.y.CountWindows(from.rows);
    const uint32_t columns = windows_.x.CountWindows(from.columns);
    Tensor result(type, {from.batches, rows, columns, shape_.outputs});
    const Rounding round(type, zeroPoint);
    PaddedPicture<Element> picture(windows_, from, shape_.outputsPerChannel);
    std::ranges::fill(picture.values, padding_);
    std::vector<double> numbers(shape_.outputs);
    float* pixel = result.values.data();
    for (uint32_t batch = 0; batch < from.batches; ++batch) {
      picture.Fill(windows_, input, batch);
      for (uint32_t r = 0; r < rows; ++r) {
        for (uint32_t c = 0; c < columns; ++c) {
          Gather(picture, r * windows_.y.step, c * windows_.x.step);
          isDepthwise_ ? SumChannels() : SumWindow();
          for (size_t i = 0; i < numbers.size(); ++i) numbers[i] = scaling_(sums_[i], i);
          round(numbers, pixel);
          pixel += numbers.size();
        }
      }
    }
    return result;
  }

 private:
  // Depthwise filters come with all taps of an output side by side.
  void OrderByTap() {
    const size_t taps = shape_.height * shape_.width;
    std::vector<Element> ordered(weights_.size());
    for (size_t o = 0; o < shape_.outputs; ++o) {
      for (size_t tap = 0; tap < taps; ++tap) {
        ordered[tap * shape_.outputs + o] = weights_[o * taps + tap];
      }
    }
    weights_ = std::move(ordered);
  }

  void Gather(PaddedPicture<Element>& picture, uint32_t row, uint32_t column) {
    window_.clear();
    for (uint32_t y = 0; y < shape_.height; ++y) {
      for (uint32_t x = 0; x < shape_.width; ++x) {
        const Element* pixel =
            picture.GetPixel(row + y * windows_.y.dilation, column + x * windows_.x.dilation);
        window_.insert(window_.end(), pixel, pixel + picture.channels);
      }
    }
  }

  void SumWindow() {
    const Element* weights = weights_.data();
    for (Sum& sum : sums_) {
      sum = MultiplyAndAdd(window_.data(), weights, window_.size());
      weights += window_.size();
    }
  }

  void SumChannels() {
    std::ranges::fill(sums_, 0);
    for (size_t first = 0; first < window_.size(); first += sums_.size()) {
      const Element *numbers = &window_[first], *weights = &weights_[first];
      for (size_t i = 0; i < sums_.size(); ++i) {
        sums_[i] += weights[i] == 0 ? 0 : Sum{numbers[i]} * weights[i];
      }
    }
  }

  FilterShape shape_;
  Windows windows_;
  std::vector<Element> weights_;
  Scaling scaling_;
  bool isDepthwise_;
  Element padding_;
  std::vector<Element> window_;
  std::vector<Sum> sums_;
};

}  // namespace

Tensor Convolve(const Command& command, const Tensor& input) {
  const Type type = command.GetType(Field::sumsClass, Field::sumsSigned);
  const float zeroPoint = type.DecodeZeroPoint(command[Field::sumsZeroPoint]);
  if (input.type.IsHalf())
    return Convolver<float, float>(command, input, type)(input, type, zeroPoint);
  if (input.type.IsWide()) {
    return Convolver<int32_t, int64_t>(command, input, type)(input, type, zeroPoint);
  }
  return Convolver<int16_t, int32_t>(command, input, type)(input, type, zeroPoint);
}

}  // namespace quiren::host::zuna
