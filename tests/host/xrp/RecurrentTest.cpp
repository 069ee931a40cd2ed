// Runs quantised LSTM cells on the simulated VPU, a DSP for images. Their inputs and weights are
// random. The results are compared with the formulas in double precision.

#include <random>

#include "tests/host/xrp/Cases.h"

namespace quiren::host::xrp {
namespace {

double Sigmoid(double x) { return 1 / (1 + std::exp(-x)); }

constexpr int kInputs = 5, kUnits = 4, kBatch = 2;

// The gates of an LSTM, in the order in which records have their weights. kUpdateGate computes the
// update of the cell state. The others tell how much is used of this update (kInputGate), of the
// old state (kForgetGate), and of the new state for the result (kOutputGate).
enum Gate { kInputGate, kForgetGate, kUpdateGate, kOutputGate, kGates };

// Random numbers for each input slot of a record, as doubles and in the form that the DSP gets.
class Operands {
 public:
  explicit Operands(size_t count) : numbers(count), buffers(count) {}

  // Fills a slot with integers of type T from `low` to `high`.
  template <class T>
  void Fill(size_t slot, size_t count, int low, int high) {
    std::vector<T> stored(count);
    for (T& number : stored) number = std::uniform_int_distribution(low, high)(random_);
    numbers[slot].assign(stored.begin(), stored.end());
    buffers[slot] = ToBytes(stored);
  }

  // A row of the matrix in a slot, and the zero point of its numbers.
  struct Row {
    size_t slot, index;
    int zeroPoint = 0;
  };
  // Returns the dot product of two rows of `count` numbers, after their zero points are subtracted.
  double Dot(const Row& a, const Row& b, size_t count) {
    double sum = 0;
    for (size_t i = 0; i < count; ++i) {
      sum += (numbers[a.slot][a.index * count + i] - a.zeroPoint) *
             (numbers[b.slot][b.index * count + i] - b.zeroPoint);
    }
    return sum;
  }

  std::vector<std::vector<double>> numbers;
  std::vector<Bytes> buffers;

 private:
  std::mt19937 random_{1};
};

// Compares an output with unrounded numbers. The DSP rounds its results, so they may differ by 0.5,
// and a little more for rounding errors.
template <class T>
void ExpectNear(const Outputs& outputs, size_t slot, const std::vector<double>& expected) {
  ASSERT_EQ(outputs.code, 0u);
  std::vector<double> numbers;
  for (T number : outputs.Get<T>(slot)) numbers.push_back(number);
  EXPECT_THAT(numbers, testing::Pointwise(testing::DoubleNear(0.51), expected));
}

// Runs one time step of an LSTM with 8-bit weights and a 16-bit cell state. At the end, checks that
// the DSP refuses a record with more units than the buffers have room for.
TEST(Recurrent, Quantized16BitLstmFollowsItsFormulaAndStaysInItsBuffers) {
  // The slots of the inputs. Where each gate has a slot, this is the first of four.
  enum : size_t {
    kInput = 0,
    kInputWeights = 1,
    kRecurrentWeights = 5,  // for the previous output
    kBiases = 9,
    kCellState = 13,
    kPreviousOutput = 14,
    kSlots = 15,
  };
  Operands operands(kSlots);
  operands.Fill<uint8_t>(kInput, kBatch * kInputs, 0, 255);
  for (int gate = 0; gate < kGates; ++gate) {
    operands.Fill<uint8_t>(kInputWeights + gate, kUnits * kInputs, 0, 255);
    operands.Fill<uint8_t>(kRecurrentWeights + gate, kUnits * kUnits, 0, 255);
    operands.Fill<int32_t>(kBiases + gate, kUnits, -10000, 10000);
  }
  operands.Fill<int16_t>(kCellState, kBatch * kUnits, -4000, 4000);
  operands.Fill<uint8_t>(kPreviousOutput, kBatch * kUnits, 0, 255);

  constexpr int kWeightZero = 120;
  const Factor factor(0.3);  // biases have a scale of 0.3 / 4096
  vpu::LstmParams params{.input = {kInputs, 1, 1, kBatch},
                         .output = {kUnits, 1, 1, kBatch},
                         .zeroPtWeights = kWeightZero,
                         .accMultiplier = static_cast<uint32_t>(factor.multiplier),
                         .accShift = factor.GetLeftShift()};

  // Compute the formula. The operation always has these scales and zero points: the input and the
  // output have 1/128 and 128, and the cell state has 1/2048 and 0.
  constexpr int kZero = 128, kCellSteps = 2048;
  std::vector<double> cells, results;
  for (int i = 0; i < kBatch * kUnits; ++i) {
    const size_t batch = i / kUnits, unit = i % kUnits;
    // Returns the sum of a gate, before its sigmoid or tanh.
    const auto getGate = [&](int gate) {
      return (operands.Dot({kInput, batch, kZero}, {kInputWeights + gate, unit, kWeightZero},
                           kInputs) +
              operands.Dot({kPreviousOutput, batch, kZero},
                           {kRecurrentWeights + gate, unit, kWeightZero}, kUnits) +
              operands.numbers[kBiases + gate][unit]) *
             0.3 / 4096;
    };
    const double oldCell = operands.numbers[kCellState][i] / kCellSteps;
    const double cell = Sigmoid(getGate(kForgetGate)) * oldCell +
                        Sigmoid(getGate(kInputGate)) * std::tanh(getGate(kUpdateGate));
    cells.push_back(cell * kCellSteps);
    results.push_back(kZero + 128 * Sigmoid(getGate(kOutputGate)) * std::tanh(cell));
  }

  // The outputs are the new cell state, with two bytes for each number, and the result.
  const auto run = [&] {
    return RunOperation(OpType::QUANT16LSTM, params, operands.buffers,
                        {2 * kBatch * kUnits, kBatch * kUnits});
  };
  ExpectNear<int16_t>(run(), 0, cells);
  ExpectNear<uint8_t>(run(), 1, results);

  params.output.d = 1 << 20;  // units
  EXPECT_EQ(run().code, kOutsideOfBuffer);
}

// The optional parts of an LSTM.
struct Variant {
  const char* name;
  bool isCoupled = false;     // the input gate is 1 - the forget gate
  bool hasPeepholes = false;  // gates also read the cell state
  bool isNormalised = false;  // the sums of a gate are normalised
  bool isProjected = false;   // a matrix maps the units to fewer outputs
};

class FullyQuantizedLstm : public testing::TestWithParam<Variant> {};

// Runs one time step of an LSTM whose weights and states are all quantised, with and without its
// optional parts.
TEST_P(FullyQuantizedLstm, FollowsItsFormula) {
  const Variant& variant = GetParam();
  const int outputs = variant.isProjected ? 3 : kUnits;

  // kStateZero is the zero point of the previous output, and of a result with a projection.
  // kHiddenZero is that of a result without a projection.
  constexpr int kInputZero = 3, kStateZero = -7, kHiddenZero = 11;
  constexpr int kCellShift = -11;  // the cell state has a scale of 2^-11
  // The factors of the record. In a real network, they follow from the scales of its tensors.
  constexpr double kInputFactor = 0.7, kRecurrentFactor = 0.4, kPeepholeFactor = 0.05 / 1000;
  constexpr double kNormFactor = 1.0 / 20000, kProjectionFactor = 0.004;
  constexpr double kHiddenScale = 1.0 / 100;             // of the units' results
  constexpr int kCellClip = 2000, kProjectionClip = 90;  // only set with a projection

  // The slots of the inputs. Where each gate has a slot, this is the first of them.
  enum : size_t {
    kInput = 0,
    kInputWeights = 1,
    kRecurrentWeights = 5,  // for the previous output
    kPeepholeWeights = 9,   // for the cell state; kUpdateGate has none, so there are three slots
    kBiases = 12,
    kProjectionWeights = 16,
    kProjectionBiases = 17,
    kPreviousOutput = 18,
    kCellState = 19,
    kNormWeights = 20,
    kSlots = 24,
  };
  Operands operands(kSlots);
  operands.Fill<int8_t>(kInput, kBatch * kInputs, -128, 127);
  operands.Fill<int8_t>(kPreviousOutput, kBatch * outputs, -128, 127);
  operands.Fill<int16_t>(kCellState, kBatch * kUnits, -4000, 4000);
  // If the input gate is coupled to the forget gate, it has no weights of its own.
  for (int gate = variant.isCoupled; gate < kGates; ++gate) {
    operands.Fill<int8_t>(kInputWeights + gate, kUnits * kInputs, -128, 127);
    operands.Fill<int8_t>(kRecurrentWeights + gate, kUnits * outputs, -128, 127);
    if (variant.isNormalised) operands.Fill<int16_t>(kNormWeights + gate, kUnits, -30000, 30000);
    const int bias = variant.isNormalised ? 1 << 24 : 1 << 12;
    operands.Fill<int32_t>(kBiases + gate, kUnits, -bias, bias);
  }
  for (int i = variant.isCoupled; i < 3 && variant.hasPeepholes; ++i) {
    operands.Fill<int16_t>(kPeepholeWeights + i, kUnits, -32768, 32767);
  }

  vpu::QuantLstmParams params{.batch = kBatch,
                              .inputSize = kInputs,
                              .outputSize = static_cast<uint32_t>(outputs),
                              .numUnits = kUnits,
                              .computeBiasnumUnits = kUnits,
                              .computeBiasOutTileSize = static_cast<uint32_t>(outputs),
                              .computeProjectionBatch = kBatch,
                              .computeProjectionOutput = static_cast<uint32_t>(outputs),
                              .computeStateBatch = kBatch,
                              .computeGateBatch = kBatch,
                              .computeGatenumUnits = kUnits,
                              .prevOutStateZeroPoint = kStateZero,
                              .inputZeroPoint = kInputZero,
                              .hiddenStateZeroPoint = kHiddenZero,
                              .cellShift = kCellShift,
                              .useCifg = variant.isCoupled,
                              .usePeephole = uint8_t(variant.hasPeepholes ? 0b111 : 0),
                              .useLayerNorm = uint8_t(variant.isNormalised ? 0b1111 : 0),
                              .useProjection = variant.isProjected};

  // Each gate has its own factors: those above, divided by 1 for the first gate, 2 for the second,
  // and so on. So the test fails if the DSP mixes up two gates.
#define SET(name, factor)                              \
  params.name##Multiplier = Factor(factor).multiplier; \
  params.name##Shift = Factor(factor).GetLeftShift()
  SET(inputToInput, kInputFactor);
  SET(inputToForget, kInputFactor / 2);
  SET(inputToCell, kInputFactor / 3);
  SET(inputToOutput, kInputFactor / 4);
  SET(recurrentToInput, kRecurrentFactor);
  SET(recurrentToForget, kRecurrentFactor / 2);
  SET(recurrentToCell, kRecurrentFactor / 3);
  SET(recurrentToOutput, kRecurrentFactor / 4);
  SET(cellToInput, kPeepholeFactor);
  SET(cellToForget, kPeepholeFactor / 2);
  SET(cellToOutput, kPeepholeFactor / 4);
  SET(inputLayerNorm, kNormFactor);
  SET(forgetLayerNorm, kNormFactor / 2);
  SET(cellLayerNorm, kNormFactor / 3);
  SET(outputLayerNorm, kNormFactor / 4);
  // In the DSP, the result of a unit is a number with 30 fractional bits.
  SET(hiddenState, std::ldexp(1 / kHiddenScale, -30));
  SET(projection, kProjectionFactor);
#undef SET
  if (variant.isProjected) {
    operands.Fill<int8_t>(kProjectionWeights, outputs * kUnits, -128, 127);
    operands.Fill<int32_t>(kProjectionBiases, outputs, -2000, 2000);
    params.quantizedCellClip = kCellClip;
    params.quantizedProjectionClip = kProjectionClip;
  }

  // Compute the formula.
  std::vector<double> cells, results;
  for (size_t batch = 0; batch < kBatch; ++batch) {
    // Returns the sums of a gate for all units, before its sigmoid or tanh.
    const auto getGate = [&](int gate, const std::vector<double>& cell) {
      const double part = 1.0 / (gate + 1);  // of the factors, as above
      std::vector<double> sums;
      for (size_t i = 0; i < kUnits; ++i) {
        const double bias = variant.isNormalised ? 0 : operands.numbers[kBiases + gate][i];
        const double inputSum =
            operands.Dot({kInput, batch, kInputZero}, {kInputWeights + gate, i}, kInputs);
        const double recurrentSum = operands.Dot({kPreviousOutput, batch, kStateZero},
                                                 {kRecurrentWeights + gate, i}, outputs);
        sums.push_back((inputSum + bias) * kInputFactor * part +
                       recurrentSum * kRecurrentFactor * part);
        if (variant.hasPeepholes && gate != kUpdateGate) {
          const size_t slot = kPeepholeWeights + std::min(gate, 2);
          sums[i] += operands.numbers[slot][i] * cell[i] * kPeepholeFactor * part;
        }
      }
      if (!variant.isNormalised) {
        for (double& sum : sums) sum /= 4096;  // the sums have a scale of 1/4096
        return sums;
      }

      // Normalise the sums of all units: subtract their mean, and divide by their standard
      // deviation. Then multiply by a weight and add the bias, which has 10 more fractional bits.
      double mean = 0, variance = 0;
      for (double sum : sums) mean += sum / kUnits;
      for (double sum : sums) variance += (sum - mean) * (sum - mean) / kUnits;
      for (size_t i = 0; i < kUnits; ++i) {
        const double normalised = (sums[i] - mean) / std::sqrt(variance);
        sums[i] = (normalised * operands.numbers[kNormWeights + gate][i] +
                   operands.numbers[kBiases + gate][i] / 1024) *
                  kNormFactor * part;
      }
      return sums;
    };

    // Compute the new cell state: a part of the old one, and a part of the update.
    const double* old = &operands.numbers[kCellState][batch * kUnits];
    std::vector<double> cell(old, old + kUnits);
    const std::vector<double> forget = getGate(kForgetGate, cell),
                              update = getGate(kUpdateGate, cell);
    const std::vector<double> input = variant.isCoupled ? forget : getGate(kInputGate, cell);
    for (int i = 0; i < kUnits; ++i) {
      const double updatePart = variant.isCoupled ? 1 - Sigmoid(forget[i]) : Sigmoid(input[i]);
      cell[i] =
          Sigmoid(forget[i]) * cell[i] + updatePart * std::ldexp(std::tanh(update[i]), -kCellShift);
      if (variant.isProjected) cell[i] = std::clamp<double>(cell[i], -kCellClip, kCellClip);
    }
    cells.insert(cells.end(), cell.begin(), cell.end());

    // Compute the results of the units. The output gate already reads the new cell state.
    const std::vector<double> output = getGate(kOutputGate, cell);
    std::vector<double> hidden;
    for (int i = 0; i < kUnits; ++i) {
      hidden.push_back(Sigmoid(output[i]) * std::tanh(std::ldexp(cell[i], kCellShift)) /
                       kHiddenScale);
    }

    // Project them, or take them as they are.
    for (int i = 0; i < outputs; ++i) {
      double result = hidden[i], zero = kHiddenZero;
      if (variant.isProjected) {
        result = operands.numbers[kProjectionBiases][i];
        for (int k = 0; k < kUnits; ++k) {
          result += hidden[k] * operands.numbers[kProjectionWeights][i * kUnits + k];
        }
        result = std::clamp<double>(result * kProjectionFactor, -kProjectionClip, kProjectionClip);
        zero = kStateZero;
      }
      results.push_back(result + zero);
    }
  }

  // The outputs are the result, the cell state with two bytes for each number, and the result
  // again. The last output is memory for intermediate results, of the size that the DSP asks for.
  const size_t room = 9 * kBatch * kUnits + 36 * kUnits, size = kBatch * outputs;
  const Outputs found = RunOperation(OpType::QUANTLSTM, params, operands.buffers,
                                     {size, 2 * kBatch * kUnits, size, room});
  ExpectNear<int8_t>(found, 0, results);
  ExpectNear<int16_t>(found, 1, cells);
  ExpectNear<int8_t>(found, 2, results);
}

INSTANTIATE_TEST_SUITE_P(Recurrent, FullyQuantizedLstm,
                         testing::Values(Variant{.name = "Plain"},
                                         Variant{.name = "CoupledWithPeepholes",
                                                 .isCoupled = true,
                                                 .hasPeepholes = true},
                                         Variant{.name = "Normalised", .isNormalised = true},
                                         Variant{.name = "AllButCoupled",
                                                 .hasPeepholes = true,
                                                 .isNormalised = true,
                                                 .isProjected = true}),
                         [](const auto& info) { return info.param.name; });

}  // namespace
}  // namespace quiren::host::xrp
