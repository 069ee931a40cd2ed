// Runs convolutions and pools of the simulated VPU, a DSP for images. Each of its programs for
// convolutions expects another layout for the filter, and other biases. The tests pack random
// filters in these ways, and compare the results with those of the plain kernels for the original
// filters.

#include <gmock/gmock.h>

#include <random>

#include "host/kernels/Kernels.h"
#include "tests/host/xrp/Dsp.h"

namespace quiren::host::xrp {
namespace {

using kernels::Op;
using kernels::Tensor;
using kernels::Type;
using vpu::OpType;

constexpr int kZeroX = 131, kZeroY = 7;  // the zero points of input and result
constexpr int kMinY = 20, kMaxY = 240;   // the result is limited to these 8-bit values
constexpr int kBatch = 2;

// The DSP's programs for convolutions that are neither dilated nor transposed. Records name them by
// these numbers. They differ in the layout of the filter: see Problem::PackFilter.
enum Program {
  kNoProgram = 0,  // for other convolutions, whose type tells enough
  kTiles = 1,
  kTwoHalves1 = 2,
  kTwoHalves2 = 3,
  kPlain = 4,
  k3x3 = 5,
  k1x1 = 6,
  kDepthwise = 7,
  kFloat16 = 8,
  kFirstLayer = 9,
};

// Where the field `flags` of a record has the number of the program.
constexpr int kProgramShift = 2;

// A convolution, its extents, and how the DSP computes it.
struct Case {
  // In the names of types, DW stands for depthwise, PC for a scale per output channel, DI for
  // dilated, and DECONV for transposed.
  OpType type;
  Program program;
  struct {
    int width, height, channels;
  } input;
  int outputs;        // the number of output channels
  int width, height;  // of the filter
  struct {
    int stride = 1, dilation = 1, groups = 1;
    int tile = 64;  // how many outputs the DSP computes at a time
    int padding = 1;
  } how = {};
};

// Returns the next multiple of `unit`.
int Align(int count, int unit) { return (count + unit - 1) / unit * unit; }

// A convolution with random numbers. `Run` computes it by the DSP, and `Compute` by the plain
// kernel.
class Problem {
 public:
  explicit Problem(const Case& tested) : case_(tested) {
    isTransposed_ = tested.type == OpType::DECONV2D;
    isDepthwise_ = tested.type == OpType::DWCONV2D || tested.type == OpType::PCDWCONV2D ||
                   tested.type == OpType::DIDWCONV2D || tested.type == OpType::DIPCDWCONV2D;
    isPerChannel_ = tested.type == OpType::PCCONV2D || tested.type == OpType::PCDWCONV2D ||
                    tested.type == OpType::DIPCCONV2D || tested.type == OpType::DIPCDWCONV2D;
    isDilated_ = tested.how.dilation > 1;
    inputs_ = isDepthwise_ ? 1 : tested.input.channels / tested.how.groups;
    zeroFilter_ = isPerChannel_ ? 0 : 120;
    // Returns how many rows or columns the result has.
    const auto getExtent = [&](int extent, int taps) {
      if (isTransposed_) return (extent - 1) * tested.how.stride + taps - 2 * tested.how.padding;
      const int reach = (taps - 1) * tested.how.dilation + 1;
      return (extent + 2 * tested.how.padding - reach) / tested.how.stride + 1;
    };
    rows_ = getExtent(tested.input.height, tested.height);
    columns_ = getExtent(tested.input.width, tested.width);

    image_ = MakeBytes(kBatch * tested.input.height * tested.input.width * tested.input.channels);
    weights_ = MakeBytes(tested.outputs * GetTaps());
    // The DSP multiplies sums by multiplier / 2^31 / 2^shift. The plain kernel takes the same
    // factor as a float.
    for (int i = 0; i < tested.outputs; ++i) {
      bias_.push_back(i * 100 - 500);
      multipliers_.push_back((1 << 30) + (isPerChannel_ ? i * 12345 : 0));
      shifts_.push_back(isPerChannel_ ? 8 + i % 3 : 9);
      scales_.push_back(std::ldexp(multipliers_.back(), -31 - shifts_.back()));
    }
  }

  // Returns what the DSP computes.
  Outputs Run() const {
    const std::vector<Bytes> buffers = {image_, PackFilter(), ToBytes(FoldBias()),
                                        isPerChannel_ ? ToBytes(multipliers_) : Bytes(),
                                        isPerChannel_ ? ToBytes(shifts_) : Bytes()};
    const std::vector<size_t> sizes = {size_t(kBatch * rows_ * columns_ * case_.outputs)};
    if (isTransposed_) {
      vpu::DeconvParams params;
      Fill(params);
      params.offsetLeft = params.offsetTop = case_.how.padding;
      params.strideW = params.strideH = case_.how.stride;
      return RunOperation(case_.type, params, buffers, sizes);
    }
    if (isDilated_) {
      vpu::DilatedConvParams params;
      Fill(params);
      // Records tell the padding by offsetX and offsetY: the pixel where the middle of the first
      // window lies.
      params.stride = case_.how.stride;
      params.dilation = case_.how.dilation;
      params.offsetX = (case_.how.dilation * (case_.width - 1) + 1) / 2 - case_.how.padding;
      params.offsetY = (case_.how.dilation * (case_.height - 1) + 1) / 2 - case_.how.padding;
      return RunOperation(case_.type, params, buffers, sizes);
    }
    vpu::ConvParams params;
    Fill(params);
    params.stride = case_.how.stride;
    params.flags = case_.program << kProgramShift;
    params.numGroups = case_.how.groups;
    params.offsetX = case_.width / 2 - case_.how.padding;
    params.offsetY = case_.height / 2 - case_.how.padding;
    return RunOperation(case_.type, params, buffers, sizes);
  }

  // Returns what the plain kernel computes.
  Bytes Compute() {
    const auto& [width, height, channels] = case_.input;
    Tensor filter{isPerChannel_ ? Type::kInt8 : Type::kUInt8,
                  {case_.outputs, case_.height, case_.width, inputs_},
                  weights_.data()};
    if (isDepthwise_) filter.shape = {1, case_.height, case_.width, case_.outputs};
    filter.zeroPoint = zeroFilter_;
    isPerChannel_ ? void(filter.scales = scales_) : void(filter.scale = scales_[0]);
    Bytes result(kBatch * rows_ * columns_ * case_.outputs);
    const Tensor x{Type::kUInt8, {kBatch, height, width, channels}, image_.data(), 1, kZeroX};
    const Tensor bias{Type::kInt32, {case_.outputs}, bias_.data()};
    const Tensor y{
        Type::kUInt8, {kBatch, rows_, columns_, case_.outputs}, result.data(), 1, kZeroY};
    const kernels::Padding padding{case_.how.padding, case_.how.padding, case_.how.padding,
                                   case_.how.padding};
    kernels::Compute({isTransposed_  ? Op::kTransposeConv2D
                      : isDepthwise_ ? Op::kDepthwiseConv2D
                                     : Op::kConv2D,
                      {.padding = padding,
                       .stride = {case_.how.stride, case_.how.stride},
                       .dilation = {case_.how.dilation, case_.how.dilation},
                       .groups = case_.how.groups,
                       .low = kMinY - kZeroY,
                       .high = kMaxY - kZeroY}},
                     {&x, &filter, &bias}, {&y});
    return result;
  }

 private:
  Bytes MakeBytes(int count) {
    Bytes bytes(count);
    for (uint8_t& byte : bytes) byte = random_();
    return bytes;
  }
  // Returns the number of weights of an output.
  int GetTaps() const { return case_.height * case_.width * inputs_; }

  // Sets the parameters that all convolutions have.
  template <class Params>
  void Fill(Params& params) const {
    const auto extent = [](int number) { return static_cast<uint32_t>(number); };
    params.input = {extent(case_.input.channels), extent(case_.input.width),
                    extent(case_.input.height)};
    params.output = {extent(case_.outputs), extent(columns_), extent(rows_)};
    const bool isSinglePixel = case_.program == kPlain;
    params.tile = {extent(std::min(case_.how.tile, case_.outputs)),
                   isSinglePixel ? 1 : extent(columns_), isSinglePixel ? 1 : extent(rows_)};
    params.batch = kBatch;
    params.kernelW = case_.width;
    params.kernelH = case_.height;
    params.quantizedScale = isPerChannel_ ? 0 : multipliers_[0];
    params.outputShift = isPerChannel_ ? 0 : shifts_[0];
    params.zeroPtInput = kZeroX;
    params.zeroPtCoeff = zeroFilter_;
    params.zeroPtOutput = kZeroY;
    params.reluMin = kMinY;
    params.reluMax = kMaxY;
  }

  // Returns whether the DSP's program expects weights as signed numbers: 128 less than the original
  // ones.
  bool HasSignedWeights() const {
    return !isPerChannel_ && !isDilated_ && case_.program != kPlain && case_.program != kDepthwise;
  }
  // Returns a weight as the DSP's program expects it.
  uint8_t GetWeight(int output, int row, int column, int input) const {
    const int tap = (row * case_.width + column) * inputs_ + input;
    const uint8_t weight =
        weights_[isDepthwise_ ? tap * case_.outputs + output : output * GetTaps() + tap];
    return HasSignedWeights() ? weight ^ 0x80 : weight;
  }

  // Returns the weights in the order of the DSP's program. The loops over output, row, column and
  // input go from the slowest index to the fastest.
  Bytes PackFilter() const {
    Bytes packed;
    // Appends the weights that `count` outputs, from `first` on, have for one tap.
    const auto put = [&](int first, int count, int row, int column, int input) {
      for (int i = 0; i < count; ++i) packed.push_back(GetWeight(first + i, row, column, input));
    };
    const auto pad = [&](int count) { packed.resize(packed.size() + count); };
    const auto& [height, width] = std::pair(case_.height, case_.width);
    const int perGroup = case_.outputs / case_.how.groups;
    for (int group = 0; group < case_.outputs; group += perGroup) {
      for (int begin = 0; begin < perGroup; begin += case_.how.tile) {
        const int first = group + begin, count = std::min(case_.how.tile, perGroup - begin);
        if (isTransposed_) {
          PackTransposedTile(first, count, packed);
        } else if (isDilated_ && !isDepthwise_) {
          for (int c = 0; c < inputs_; ++c) {
            for (int w = 0; w < width; ++w) {
              for (int h = 0; h < height; ++h) {
                put(first, count, h, w, c);
                pad(case_.how.tile - count);
              }
            }
          }
        } else if (case_.program == kTiles || isDepthwise_) {
          for (int h = 0; h < height; ++h) {
            for (int w = 0; w < width; ++w) {
              for (int c = 0; c < inputs_; ++c) {
                put(first, count, h, w, c);
                if (!isDilated_) pad(Align(count, 64) - count);
              }
            }
          }
        } else if (case_.program == kPlain) {
          for (int o = first; o < first + count; ++o) {
            for (int h = 0; h < height; ++h) {
              for (int w = 0; w < width; ++w) {
                for (int c = 0; c < inputs_; ++c) put(o, 1, h, w, c);
              }
            }
          }
        } else if (case_.program >= k3x3) {
          for (int o = first; o < first + count; ++o) {
            for (int c = 0; c < inputs_; ++c) {
              for (int h = 0; h < height; ++h) {
                for (int w = 0; w < width; ++w) put(o, 1, h, w, c);
              }
            }
          }
        } else {
          // Each 64 outputs have two halves. In each row, the first half has the weights 0, 1, 4,
          // 5, 8, 9 and so on, and the second half has the others. Rows are padded to a multiple of
          // 4 weights.
          const int row = inputs_ * width, filled = Align(row, 4);
          for (int chunk = 0; chunk < count; chunk += 64) {
            const int some = std::min(64, count - chunk);
            for (int half = 0; half < 2; ++half) {
              for (int h = 0; h < height; ++h) {
                for (int w = 0; w < width; ++w) {
                  for (int c = 0; c < inputs_; ++c) {
                    if (((inputs_ * w + c) & 3) >> 1 == half) put(first + chunk, some, h, w, c);
                  }
                }
                for (int x = row; x < filled; ++x) {
                  if ((x & 3) >> 1 == half) pad(some);
                }
              }
              pad(((Align(filled * height, 8) - filled * height) >> 1) * some);
            }
          }
        }
      }
    }
    return packed;
  }

  // Appends the filter of a transposed convolution for one tile: the weights, with rows and columns
  // in reverse order, and a table. A pixel of the result is reached by some of the taps only, which
  // depend on its phase: its row and column modulo the stride. The table has an addend for each
  // phase and output, which corrects its sum for the zero points.
  void PackTransposedTile(int first, int count, Bytes& packed) const {
    const int height = case_.height, width = case_.width, stride = case_.how.stride;
    for (int o = first; o < first + count; ++o) {
      for (int h = height - 1; h >= 0; --h) {
        for (int w = width - 1; w >= 0; --w) {
          for (int c = 0; c < inputs_; ++c) packed.push_back(GetWeight(o, h, w, c));
        }
      }
    }
    packed.resize(Align(packed.size(), 4));
    std::vector<int32_t> terms;
    const auto isInPhase = [&](int tap, int phase) {
      return (tap - case_.how.padding + 16 * stride) % stride == phase;
    };
    for (int a = 0; a < stride; ++a) {
      for (int b = 0; b < stride; ++b) {
        for (int o = first; o < first + count; ++o) {
          int sum = 0, taps = 0;
          for (int h = 0; h < height; ++h) {
            for (int w = 0; w < width; ++w) {
              if (!isInPhase(h, a) || !isInPhase(w, b)) continue;
              ++taps;
              for (int c = 0; c < inputs_; ++c) {
                sum += static_cast<int8_t>(GetWeight(o, h, w, c));
              }
            }
          }
          terms.push_back(-(sum * kZeroX + (128 - zeroFilter_) * inputs_ * kZeroX * taps));
        }
      }
    }
    const Bytes bytes = ToBytes(terms);
    packed.insert(packed.end(), bytes.begin(), bytes.end());
  }

  // Returns the biases that the DSP's program expects. They contain what the zero points contribute
  // to the sums, unless the program subtracts these itself.
  std::vector<int32_t> FoldBias() const {
    std::vector<int32_t> folded = bias_;
    if (isTransposed_ || isDilated_ || case_.program == kPlain || case_.program == kDepthwise) {
      return folded;
    }
    const int taps = GetTaps();
    for (int o = 0; o < case_.outputs; ++o) {
      int sum = 0;  // of the weights
      for (int tap = 0; tap < taps; ++tap) {
        const uint8_t weight = weights_[o * taps + tap];
        sum += isPerChannel_ ? static_cast<int8_t>(weight) : weight;
      }
      // These programs don't subtract the input's zero point. Instead, they subtract 128 or
      // nothing.
      if (isPerChannel_) {
        folded[o] += sum * (128 - kZeroX);
      } else if (case_.program <= kTwoHalves2) {
        folded[o] += sum * (128 - kZeroX) + (zeroFilter_ * kZeroX - 128 * 128) * taps;
      } else {
        folded[o] += (taps * zeroFilter_ - sum) * kZeroX;
      }
    }
    return folded;
  }

  const Case& case_;
  std::minstd_rand random_;
  bool isTransposed_, isDepthwise_, isPerChannel_, isDilated_;
  int inputs_, zeroFilter_, rows_, columns_;
  Bytes image_, weights_;
  std::vector<int32_t> bias_, multipliers_, shifts_;
  std::vector<float> scales_;
};

// Accepts pairs of numbers that differ by 1 at most.
MATCHER(IsWithinAStep, "") { return std::abs(std::get<0>(arg) - std::get<1>(arg)) <= 1; }

TEST(Convolutions, AgreeWithThePlainKernels) {
  using enum OpType;
  // Each row has the type, the program, the input's width, height and channels, the number of
  // output channels, the filter's width and height, and what differs from the defaults of
  // Case::how.
  const Case cases[] = {
      {CONV2D, kTiles, {7, 5, 6}, 70, 3, 3},
      {CONV2D, kTiles, {9, 9, 16}, 130, 1, 1, {.tile = 128, .padding = 0}},
      {CONV2D, kTwoHalves1, {7, 5, 3}, 70, 2, 3, {.tile = 70}},
      {CONV2D, kTwoHalves2, {7, 5, 5}, 9, 5, 1, {.stride = 2, .tile = 4, .padding = 0}},
      {CONV2D, kPlain, {4, 4, 5}, 6, 3, 3, {.tile = 4}},
      {CONV2D, k3x3, {7, 5, 4}, 10, 3, 3, {.tile = 4}},
      {CONV2D, k1x1, {7, 5, 4}, 10, 1, 1, {.tile = 4, .padding = 0}},
      {CONV2D, kFirstLayer, {9, 9, 3}, 8, 3, 3, {.stride = 2, .tile = 3}},
      {GROUPCONV2D, kTwoHalves1, {7, 5, 12}, 15, 3, 3, {.groups = 3, .tile = 3}},
      {DWCONV2D, kDepthwise, {9, 9, 70}, 70, 3, 3, {.stride = 2}},
      {PCCONV2D, kTiles, {7, 5, 6}, 70, 3, 3},
      {PCCONV2D, kTwoHalves2, {7, 5, 6}, 7, 3, 3, {.tile = 5}},
      {PCDWCONV2D, kDepthwise, {7, 5, 70}, 70, 3, 3},
      {DICONV2D, kNoProgram, {13, 11, 5}, 7, 3, 3, {.dilation = 2, .tile = 4, .padding = 2}},
      {DIPCCONV2D, kNoProgram, {13, 11, 5}, 7, 2, 3, {.dilation = 3, .tile = 4, .padding = 0}},
      {DIDWCONV2D, kNoProgram, {13, 11, 40}, 40, 3, 3, {.dilation = 2, .tile = 32, .padding = 2}},
      {DIPCDWCONV2D, kNoProgram, {13, 11, 40}, 40, 3, 3, {.dilation = 4, .tile = 32, .padding = 4}},
      {DECONV2D, kNoProgram, {5, 6, 3}, 10, 3, 3, {.stride = 2, .tile = 4}},
      {DECONV2D, kNoProgram, {5, 6, 3}, 3, 2, 4, {.stride = 1, .tile = 3}},
      {DECONV2D, kNoProgram, {5, 6, 3}, 3, 4, 4, {.stride = 3, .tile = 2, .padding = 0}},
  };
  for (const Case& tested : cases) {
    SCOPED_TRACE(&tested - cases);
    Problem problem(tested);
    const Outputs outputs = problem.Run();
    ASSERT_EQ(outputs.code, 0u);
    // CPUs differ in how they round a sum that lies between two possible results.
    EXPECT_THAT(outputs.buffers[0], testing::Pointwise(IsWithinAStep(), problem.Compute()));
  }
}

TEST(Convolutions, ComputeInHalfPrecision) {
  // A row of three pixels and two outputs: the sums and the differences of neighbours.
  vpu::ConvParams params;
  params.input = {1, 3, 1};
  params.output = {2, 2, 1};
  params.batch = params.numGroups = params.stride = 1;
  params.tile = {2, 1, 1};
  params.kernelW = 2;
  params.kernelH = 1;
  params.offsetX = 1;  // no padding: the middle of the first window lies at pixel 1
  constexpr int kIsHalfPrecision = 1 << 9;
  params.flags = kFloat16 << kProgramShift | kIsHalfPrecision;
  params.F32_reluMax = 6;
  const std::vector<uint16_t> image = {0x3C00, 0x4000, 0x4500};           // 1, 2, 5
  const std::vector<uint16_t> filter = {0x3C00, 0x3C00, 0x3C00, 0xBC00};  // 1, 1; 1, -1
  const std::vector<uint16_t> bias = {0x3800, 0x4000};                    // 0.5, 2
  const Outputs outputs = RunOperation(vpu::OpType::CONV2D, params,
                                       {ToBytes(image), ToBytes(filter), ToBytes(bias)}, {8});
  EXPECT_EQ(outputs.code, 0u);
  // 1 + 2 + 0.5 = 3.5 and 1 - 2 + 2 = 1 for the first two pixels. For the last two, 2 + 5 + 0.5 is
  // clamped to 6, and 2 - 5 + 2 to 0.
  EXPECT_THAT(outputs.Get<uint16_t>(), testing::ElementsAre(0x4300, 0x3C00, 0x4600, 0));
}

TEST(Pools, IgnoreThePartOfAWindowOutsideOfTheImage) {
  // An image of 3 x 3 pixels has four windows of 3 x 3, around its corners. Each has only 2 x 2
  // pixels inside of the image.
  vpu::PoolParams params;
  params.input = {1, 3, 3};
  params.output = {1, 2, 2};
  params.batch = 1;
  params.kernelW = params.kernelH = 3;
  params.stride = 2;
  params.offsetX = params.offsetY = 0;  // one row and column of padding
  params.zeroPtInput = 10;
  params.zeroPtOutput = 10;
  params.reluMax = 255;
  const Bytes image = {10, 20, 30, 40, 50, 60, 70, 80, 90};
  EXPECT_EQ(RunOperation(OpType::POOL2D, params, {image}, {4}).buffers[0], Bytes({50, 60, 80, 90}));

  params.type = 1;  // the mean, not the maximum
  EXPECT_EQ(RunOperation(OpType::POOL2D, params, {image}, {4}).buffers[0], Bytes({30, 40, 60, 70}));

  // The result has another scale and zero point than the image: it is (mean - 10) / 2. The last
  // one, 30, is limited to 29.
  params.qFlag = 1;
  params.multiplierOut = 1 << 30;  // 1/2, with 31 fractional bits
  params.leftShift = 20;           // cancels shiftOut
  params.shiftOut = 20;
  params.zeroPtOutput = 0;
  params.reluMax = 29;
  EXPECT_EQ(RunOperation(OpType::POOL2D, params, {image}, {4}).buffers[0], Bytes({10, 15, 25, 29}));

  // No 8-bit type has such a zero point, and subtracting it from the bounds would overflow.
  params.zeroPtOutput = std::numeric_limits<int32_t>::min();
  EXPECT_NE(RunOperation(OpType::POOL2D, params, {image}, {4}).code, 0u);
  params.zeroPtOutput = 0;

  // A window that covers the whole image has no padding, whatever the offsets say. The mean of all
  // pixels is 50, so the result is (50 - 10) / 2.
  params.output = {1, 1, 1};
  params.stride = 1;
  EXPECT_EQ(RunOperation(OpType::POOL2D, params, {image}, {1}).buffers[0], Bytes({20}));
}

}  // namespace
}  // namespace quiren::host::xrp
