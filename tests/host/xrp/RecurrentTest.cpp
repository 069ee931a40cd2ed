// Runs quantised LSTM cells on the simulated VPU, a DSP for images. Their inputs and weights are
// random. The results are compared with the formulas in double precision.

#include <random>

#include "tests/host/xrp/Cases.h"

namespace quiren::host::xrp {
namespace {

double Sigmoid(double x) { return 1 / (1 + std::exp(-x)); }

constexpr int kInputs = 5, kUnits = 4, kBatch = 2;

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

  // Returns the dot product of a row of slot `a` and a row of slot `b`, after their zero points are
  // subtracted. Rows have `count` numbers.
  double Dot(size_t a, size_t rowA, int zeroA, size_t b, size_t rowB, int zeroB, size_t count) {
    double sum = 0;
    for (size_t i = 0; i < count; ++i) {
      sum += (numbers[a][rowA * count + i] - zeroA) * (numbers[b][rowB * count + i] - zeroB);
    }
    return sum;
  }

  std::vector<std::vector<double>> numbers;
  std::vector<Bytes> buffers;

 private:
  std::mt19937 random_{1};
};

// Compares an output with unrounded numbers.
template <class T>
void ExpectNear(const Outputs& outputs, size_t slot, const std::vector<double>& expected) {
  ASSERT_EQ(outputs.code, 0u);
  std::vector<double> numbers;
  for (T number : outputs.Get<T>(slot)) numbers.push_back(number);
  EXPECT_THAT(numbers, testing::Pointwise(testing::DoubleNear(0.51), expected));
}

TEST(Recurrent, Quantized16BitLstmFollowsItsFormula) {
  // The slots: 0 input, 1 to 4 weights for it, 5 to 8 weights for the previous output, 9 to 12
  // biases, 13 cell state, 14 previous output. Gates are in the order input, forget, cell, output.
  Operands operands(15);
  operands.Fill<uint8_t>(0, kBatch * kInputs, 0, 255);
  for (int gate = 0; gate < 4; ++gate) {
    operands.Fill<uint8_t>(1 + gate, kUnits * kInputs, 0, 255);
    operands.Fill<uint8_t>(5 + gate, kUnits * kUnits, 0, 255);
    operands.Fill<int32_t>(9 + gate, kUnits, -10000, 10000);
  }
  operands.Fill<int16_t>(13, kBatch * kUnits, -4000, 4000);
  operands.Fill<uint8_t>(14, kBatch * kUnits, 0, 255);
  const Factor factor(0.3);  // biases have a scale of 0.3 / 4096
  vpu::LstmParams params{.input = {kInputs, 1, 1, kBatch},
                         .output = {kUnits, 1, 1, kBatch},
                         .tile = kTile4,
                         .zeroPtWeights = 120,
                         .accMultiplier = static_cast<uint32_t>(factor.multiplier),
                         .accShift = factor.GetLeftShift()};
  std::vector<double> cells, results;
  for (int i = 0; i < kBatch * kUnits; ++i) {
    const auto getGate = [&](int gate) {
      return (operands.Dot(0, i / kUnits, 128, 1 + gate, i % kUnits, 120, kInputs) +
              operands.Dot(14, i / kUnits, 128, 5 + gate, i % kUnits, 120, kUnits) +
              operands.numbers[9 + gate][i % kUnits]) *
             0.3 / 4096;
    };
    const double cell = Sigmoid(getGate(1)) * operands.numbers[13][i] / 2048 +
                        Sigmoid(getGate(0)) * std::tanh(getGate(2));
    cells.push_back(cell * 2048);
    results.push_back(128 + 128 * Sigmoid(getGate(3)) * std::tanh(cell));
  }
  const auto run = [&] {
    return RunOperation(OpType::QUANT16LSTM, params, operands.buffers,
                        {2 * kBatch * kUnits, kBatch * kUnits});
  };
  ExpectNear<int16_t>(run(), 0, cells);
  ExpectNear<uint8_t>(run(), 1, results);
  params.output.d = 1 << 20;
  EXPECT_EQ(run().code, kOutsideOfBuffer);
}

// The optional parts of an LSTM.
struct Variant {
  const char* name;
  bool isCoupled;     // the input gate is 1 - the forget gate
  bool hasPeepholes;  // gates also read the cell state
  bool isNormalised;  // the sums of a gate are normalised
  bool isProjected;   // a matrix maps the units to fewer outputs
};

class FullyQuantizedLstm : public testing::TestWithParam<Variant> {};

TEST_P(FullyQuantizedLstm, FollowsItsFormula) {
  const Variant& variant = GetParam();
  const int outputs = variant.isProjected ? 3 : kUnits;
  constexpr int kInputZero = 3, kStateZero = -7, kHiddenZero = 11, kCellShift = -11;
  constexpr double kInput = 0.7, kRecurrent = 0.4, kPeephole = 0.05, kNorm = 1.0 / 20000;
  constexpr double kHiddenStep = 1.0 / 100, kProjection = 0.004;
  // The slots: 0 input, 1 to 4 weights for it, 5 to 8 weights for the previous output, 9 to 11
  // weights for the cell state, 12 to 15 biases, 16 and 17 weights and biases of the projection, 18
  // previous output, 19 cell state, 20 to 23 weights of the normalisation. Gates are in the order
  // input, forget, cell, output.
  Operands operands(24);
  operands.Fill<int8_t>(0, kBatch * kInputs, -128, 127);
  operands.Fill<int8_t>(18, kBatch * outputs, -128, 127);
  operands.Fill<int16_t>(19, kBatch * kUnits, -4000, 4000);
  for (int gate = variant.isCoupled; gate < 4; ++gate) {
    operands.Fill<int8_t>(1 + gate, kUnits * kInputs, -128, 127);
    operands.Fill<int8_t>(5 + gate, kUnits * outputs, -128, 127);
    if (variant.isNormalised) operands.Fill<int16_t>(20 + gate, kUnits, -30000, 30000);
    const int bias = variant.isNormalised ? 1 << 24 : 1 << 12;
    operands.Fill<int32_t>(12 + gate, kUnits, -bias, bias);
  }
  for (int i = variant.isCoupled; i < 3 && variant.hasPeepholes; ++i) {
    operands.Fill<int16_t>(9 + i, kUnits, -32768, 32767);
  }
  vpu::QuantLstmParams params{.batch = kBatch,
                              .inputSize = kInputs,
                              .outputSize = static_cast<uint32_t>(outputs),
                              .numUnits = kUnits,
                              .prevOutStateZeroPoint = kStateZero,
                              .inputZeroPoint = kInputZero,
                              .hiddenStateZeroPoint = kHiddenZero,
                              .cellShift = kCellShift,
                              .useCifg = variant.isCoupled,
                              .usePeephole = uint8_t(variant.hasPeepholes ? 7 : 0),
                              .useLayerNorm = uint8_t(variant.isNormalised ? 15 : 0),
                              .useProjection = variant.isProjected};
  // Each gate has its own factors: those above, divided by 1 for the first gate, 2 for the second,
  // and so on.
#define SET(name, factor)                              \
  params.name##Multiplier = Factor(factor).multiplier; \
  params.name##Shift = Factor(factor).GetLeftShift()
  SET(inputToInput, kInput);
  SET(inputToForget, kInput / 2);
  SET(inputToCell, kInput / 3);
  SET(inputToOutput, kInput / 4);
  SET(recurrentToInput, kRecurrent);
  SET(recurrentToForget, kRecurrent / 2);
  SET(recurrentToCell, kRecurrent / 3);
  SET(recurrentToOutput, kRecurrent / 4);
  SET(cellToInput, kPeephole / 1000);
  SET(cellToForget, kPeephole / 2000);
  SET(cellToOutput, kPeephole / 4000);
  SET(inputLayerNorm, kNorm);
  SET(forgetLayerNorm, kNorm / 2);
  SET(cellLayerNorm, kNorm / 3);
  SET(outputLayerNorm, kNorm / 4);
  SET(hiddenState, std::ldexp(1 / kHiddenStep, -30));
  SET(projection, kProjection);
#undef SET
  if (variant.isProjected) {
    operands.Fill<int8_t>(16, outputs * kUnits, -128, 127);
    operands.Fill<int32_t>(17, outputs, -2000, 2000);
    params.quantizedCellClip = 2000;
    params.quantizedProjectionClip = 90;
  }

  // Compute the formula.
  std::vector<double> cells, results;
  for (int batch = 0; batch < kBatch; ++batch) {
    // Returns the sums of a gate for all units, before its sigmoid or tanh.
    const auto getGate = [&](int gate, const std::vector<double>& cell) {
      const double part = 1.0 / (gate + 1);
      std::vector<double> sums;
      for (int i = 0; i < kUnits; ++i) {
        const double bias = variant.isNormalised ? 0 : operands.numbers[12 + gate][i];
        sums.push_back(
            (operands.Dot(0, batch, kInputZero, 1 + gate, i, 0, kInputs) + bias) * kInput * part +
            operands.Dot(18, batch, kStateZero, 5 + gate, i, 0, outputs) * kRecurrent * part);
        if (variant.hasPeepholes && gate != 2) {
          sums[i] += operands.numbers[9 + std::min(gate, 2)][i] * cell[i] * kPeephole / 1000 * part;
        }
      }
      double mean = 0, variance = 0;
      for (double sum : sums) mean += sum / kUnits;
      for (double sum : sums) variance += (sum - mean) * (sum - mean) / kUnits;
      for (int i = 0; i < kUnits; ++i) {
        sums[i] = variant.isNormalised
                      ? ((sums[i] - mean) / std::sqrt(variance) * operands.numbers[20 + gate][i] +
                         operands.numbers[12 + gate][i] / 1024) *
                            kNorm * part
                      : sums[i] / 4096;
      }
      return sums;
    };
    const double* old = &operands.numbers[19][batch * kUnits];
    std::vector<double> cell(old, old + kUnits), hidden;
    const std::vector<double> forget = getGate(1, cell), update = getGate(2, cell);
    const std::vector<double> input = variant.isCoupled ? forget : getGate(0, cell);
    for (int i = 0; i < kUnits; ++i) {
      const double taken = variant.isCoupled ? 1 - Sigmoid(forget[i]) : Sigmoid(input[i]);
      cell[i] =
          Sigmoid(forget[i]) * cell[i] + taken * std::ldexp(std::tanh(update[i]), -kCellShift);
      if (variant.isProjected) cell[i] = std::clamp(cell[i], -2000.0, 2000.0);
    }
    const std::vector<double> output = getGate(3, cell);
    for (int i = 0; i < kUnits; ++i) {
      hidden.push_back(Sigmoid(output[i]) * std::tanh(std::ldexp(cell[i], kCellShift)) /
                       kHiddenStep);
    }
    cells.insert(cells.end(), cell.begin(), cell.end());
    for (int i = 0; i < outputs; ++i) {
      double result = hidden[i], zero = kHiddenZero;
      if (variant.isProjected) {
        result = operands.numbers[17][i];
        for (int k = 0; k < kUnits; ++k) result += hidden[k] * operands.numbers[16][i * kUnits + k];
        result = std::clamp(result * kProjection, -90.0, 90.0);
        zero = kStateZero;
      }
      results.push_back(result + zero);
    }
  }
  // The last output only has room for intermediate results.
  const size_t room = 9 * kBatch * kUnits + 36 * kUnits, size = kBatch * outputs;
  const Outputs found = RunOperation(OpType::QUANTLSTM, params, operands.buffers,
                                     {size, 2 * kBatch * kUnits, size, room});
  ExpectNear<int8_t>(found, 0, results);
  ExpectNear<int16_t>(found, 1, cells);
  ExpectNear<int8_t>(found, 2, results);
}

INSTANTIATE_TEST_SUITE_P(Recurrent, FullyQuantizedLstm,
                         testing::Values(Variant{"Plain", false, false, false, false},
                                         Variant{"Coupled", true, true, false, false},
                                         Variant{"Normalised", false, false, true, false},
                                         Variant{"Everything", false, true, true, true}),
                         [](const auto& info) { return info.param.name; });

}  // namespace
}  // namespace quiren::host::xrp
