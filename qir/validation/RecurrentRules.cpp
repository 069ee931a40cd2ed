#include <cmath>

#include "qir/validation/Checks.h"
#include "qir/validation/Rules.h"

// The rules for LSTMs, layers that remember something from step to step: their cell state and their
// last output are operands of the next step.

namespace quiren::qir::validation {
namespace {

// The data of a QLSTMLayer has a fixed quantisation, but its weights don't. The 8-bit input and
// output stand for numbers from -1 to 1, and the 16-bit cell state for numbers from -16 to 16.
constexpr float kActivationScale = 0x1p-7f;
constexpr int32_t kActivationZeroPoint = 128;
constexpr float kCellStateScale = 0x1p-11f;

// Data of a QLSTMLayer has the axes N and C, or four axes.
constexpr std::initializer_list<uint32_t> kDataRanks = {2, 4};

// The warnings for a tensor with a wrong type, and for one with a wrong rank.
struct Warnings {
  const char* wrongType;
  const char* wrongRank;
};
constexpr Warnings kInputWarnings = {kInputType, kInputRank};
constexpr Warnings kOutputWarnings = {kOutputType, kOutputRank};

// Checks the type of an operand or a result, and that its rank is one of `ranks`.
bool CheckTypeAndRank(const Shape& shape, DataType type, std::initializer_list<uint32_t> ranks,
                      const Warnings& warnings) {
  return Require(shape.type == type, warnings.wrongType) &&
         Require(llvm::is_contained(ranks, shape.GetRank()), warnings.wrongRank);
}

// Check an output or a cell state of a QLSTMLayer, including its fixed quantisation. A wrong scale
// or zero point isn't logged.
bool CheckFixedOutput(const Shape& shape, const Warnings& warnings) {
  return CheckTypeAndRank(shape, DataType::UInt8Asymmetric, kDataRanks, warnings) &&
         shape.GetZeroPoint() == kActivationZeroPoint && shape.GetScale() == kActivationScale;
}
bool CheckFixedCellState(const Shape& shape, const Warnings& warnings) {
  return CheckTypeAndRank(shape, DataType::Int16Symmetric, kDataRanks, warnings) &&
         shape.GetScale() == kCellStateScale;
}

// Returns true if a bias with the scale `scale` can be added to products with the scale `expected`.
// Callers may have rounded it.
bool IsCloseTo(float expected, float scale) {
  constexpr float kTolerance = 0.01f;
  return std::abs(scale - expected) <= kTolerance * expected;
}

// Checks the weights and the biases of a QLSTMLayer. Each gate adds its bias to products of the
// input and the gate's weights.
bool CheckWeightsAndBiases(const QLSTMLayer& layer) {
  constexpr uint32_t kFirstWeight = 1, kFirstBias = 9, kEnd = 13;
  for (uint32_t i = kFirstWeight; i < kFirstBias; ++i) {
    const Shape& matrix = InputShape(layer, i);
    if (!CheckTypeAndRank(matrix, DataType::UInt8Asymmetric, {2}, kInputWarnings)) return false;
  }
  for (uint32_t i = kFirstBias; i < kEnd; ++i) {
    const Shape& vector = InputShape(layer, i);
    if (!CheckTypeAndRank(vector, DataType::Int32Symmetric, {1}, kInputWarnings)) return false;
    const float weightScale = InputShape(layer, kFirstWeight + i - kFirstBias).GetScale();
    if (!Require(IsCloseTo(InputShape(layer).GetScale() * weightScale, vector.GetScale()),
                 "Bias scale should be close to input_scale * weight_scale.")) {
      return false;
    }
  }
  return true;
}

bool IsLeftOut(const Tensor* tensor) { return !tensor || tensor->IsInvalid(); }

// The functions CheckQLSTM... check operands and results of a QLSTMV2Layer, not of a QLSTMLayer.
// `name` is for the warnings.

bool CheckQLSTMRank(const Shape& shape, uint32_t rank, const char* name) {
  return shape.GetRank() == rank || Fail("{} rank should be equal to {}.", name, rank);
}
bool CheckQLSTMQuantized(const Shape& shape, const char* name) {
  return CheckQLSTMRank(shape, 2, name) &&
         (shape.IsQuantized() || Fail("{} must be quantized.", name));
}

bool CheckQLSTMActivation(const Shape& shape, const char* name) {
  return CheckQLSTMQuantized(shape, name) &&
         (shape.type == DataType::Int8Asymmetric || shape.type == DataType::UInt8Asymmetric ||
          Fail("{} should be Asymm I8 or U8.", name));
}

bool CheckQLSTMCellState(const Shape& shape, const char* name) {
  if (!CheckQLSTMQuantized(shape, name)) return false;
  if (shape.type != DataType::Int16Symmetric) return Fail("{} should be Symm I16.", name);
  if (shape.GetScale() != kCellStateScale) {
    LogWarning("{} scale = {:g}, it should be {:g}", name, shape.GetScale(), kCellStateScale);
  }
  return true;
}

bool CheckQLSTMWeight(const Tensor* tensor, const char* name) {
  return IsLeftOut(tensor) ||
         (CheckQLSTMRank(tensor->shape, 2, name) &&
          ((tensor->shape.IsQuantized() && BaseType(tensor->shape.type) == DataType::Int8) ||
           Fail("{} should be I8.", name)));
}

bool CheckQLSTMInt16Vector(const Tensor* tensor, const char* name) {
  return IsLeftOut(tensor) ||
         (CheckQLSTMRank(tensor->shape, 1, name) &&
          (tensor->shape.type == DataType::Int16Symmetric || Fail("{} should be Symm I16.", name)));
}

bool CheckQLSTMBias(const Tensor* tensor, const char* name) {
  return IsLeftOut(tensor) ||
         (CheckQLSTMRank(tensor->shape, 1, name) &&
          (BaseType(tensor->shape.type) == DataType::Int32 || Fail("{} should be Int32.", name)));
}

// An operand of a QLSTMV2Layer, and its name in the warnings.
struct NamedOperand {
  uint32_t position;
  const char* name;
};

using namespace qlstm;  // NOLINT: positions of the operands and results of a QLSTMV2Layer

// The operands are in the order in which they are checked. It decides which warning is logged for a
// layer with several mistakes.
constexpr NamedOperand kNamedWeights[] = {
    {kInputWeights + kForgetGate, "Input2ForgetWeight"},
    {kInputWeights + kCellGate, "Input2CellWeight"},
    {kInputWeights + kOutputGate, "Input2OutputWeight"},
    {kRecurrentWeights + kForgetGate, "Recurrent2ForgetWeight"},
    {kRecurrentWeights + kCellGate, "Recurrent2CellWeight"},
    {kRecurrentWeights + kOutputGate, "Recurrent2OutputWeight"},
    {kInputWeights + kInputGate, "Input2InputWeight"},
    {kRecurrentWeights + kInputGate, "Recurrent2InputWeight"},
    {kProjectionWeights, "ProjectionWeight"},
};
constexpr NamedOperand kNamedCellWeights[] = {
    {kCell2InputWeight, "Cell2InputWeight"},
    {kCell2ForgetWeight, "Cell2ForgetWeight"},
    {kCell2OutputWeight, "Cell2OutputWeight"},
};
constexpr NamedOperand kNamedBiases[] = {
    {kBiases + kForgetGate, "ForgetGateBias"}, {kBiases + kCellGate, "CellGateBias"},
    {kBiases + kOutputGate, "OutputGateBias"}, {kBiases + kInputGate, "InputGateBias"},
    {kProjectionBias, "ProjectionBias"},
};
constexpr NamedOperand kNamedNormWeights[] = {
    {kNormWeights + kInputGate, "InNormWeight"},
    {kNormWeights + kForgetGate, "ForgetNormWeight"},
    {kNormWeights + kCellGate, "CellNormWeight"},
    {kNormWeights + kOutputGate, "OutNormWeight"},
};

// Checks each of these operands with the function `check`.
bool CheckEach(const QLSTMV2Layer& layer, llvm::ArrayRef<NamedOperand> operands,
               bool (*check)(const Tensor* tensor, const char* name)) {
  return llvm::all_of(operands, [&](const NamedOperand& operand) {
    return check(layer.GetInput(operand.position), operand.name);
  });
}

// Operands of an LSTMLayer that follow each other and have the same rules.
struct OperandGroup {
  uint32_t first, last;  // their positions
  uint32_t rank;
  bool isOptional = false;
  bool isLimit = false;  // limits the values of the cell state or the projection
};

// All operands of an LSTMLayer, in their order.
constexpr OperandGroup kLSTMOperands[] = {
    {.first = 0, .last = 0, .rank = 2},  // input

    // Weights for the input: first those of the input gate, then those of the other three gates
    {.first = 1, .last = 1, .rank = 2, .isOptional = true},
    {.first = 2, .last = 4, .rank = 2},
    // Weights for the previous output: first those of the input gate, then those of the other three
    // gates
    {.first = 5, .last = 5, .rank = 2, .isOptional = true},
    {.first = 6, .last = 8, .rank = 2},
    // Weights for the cell state
    {.first = 9, .last = 11, .rank = 1, .isOptional = true},

    // Biases
    {.first = 12, .last = 12, .rank = 1, .isOptional = true},
    {.first = 13, .last = 15, .rank = 1},

    // Weights and bias of the projection
    {.first = 16, .last = 16, .rank = 2, .isOptional = true},
    {.first = 17, .last = 17, .rank = 1, .isOptional = true},

    {.first = 18, .last = 19, .rank = 2},                     // previous output and cell state
    {.first = 20, .last = 21, .rank = 0, .isLimit = true},    // for cell state and projection
    {.first = 22, .last = 25, .rank = 1, .isOptional = true}  // weights of the normalisation
};

// Checks the type of a limit. If the LSTM's input is Float16 or Float32, the limit must have the
// same type.
bool CheckLimitType(DataType limit, DataType input) {
  const bool needsSameType = input == DataType::Float16 || input == DataType::Float32;
  return Require(!needsSameType || limit == input, kInputType);
}

}  // namespace

// Checks an LSTM. `kLSTMOperands` tells which rank each operand must have, and whether it is
// optional.
bool Check(const LSTMLayer& layer) {
  for (const OperandGroup& group : kLSTMOperands) {
    for (uint32_t i = group.first; i <= group.last; ++i) {
      const Shape& operand = InputShape(layer, i);
      const bool isLeftOut = operand.type == DataType::Invalid;
      if (isLeftOut && group.isOptional) continue;

      // Two operands limit the values of the cell state and of the projection.
      if (group.isLimit && !CheckLimitType(operand.type, InputShape(layer).type)) return false;
      if (!Require(operand.GetRank() == group.rank, kInputRank)) return false;
    }
  }
  for (const OpResult& result : layer.GetOutputs()) {
    if (!Require(result.shape.GetRank() == 2, kOutputRank)) return false;
  }
  return true;
}

// Checks an LSTM that computes with integers. Its input, its output and its cell state have a fixed
// quantisation.
bool Check(const QLSTMLayer& layer) {
  const Shape& input = InputShape(layer);
  if (!CheckTypeAndRank(input, DataType::UInt8Asymmetric, kDataRanks, kInputWarnings) ||
      !Require(input.GetZeroPoint() == kActivationZeroPoint, "Invalid input offset.") ||
      !Require(input.GetScale() == kActivationScale, "Invalid input scale.") ||
      !CheckWeightsAndBiases(layer)) {
    return false;
  }

  // The layer reads the cell state and the output of the previous step.
  constexpr uint32_t kPreviousCell = 13, kPreviousOutput = 14;
  if (!CheckFixedCellState(InputShape(layer, kPreviousCell), kInputWarnings) ||
      !CheckFixedOutput(InputShape(layer, kPreviousOutput), kInputWarnings)) {
    return false;
  }

  // The layer computes the cell state and the output of the current step. If the output isn't
  // quantised, that is logged before any mistake in the cell state.
  const Shape &cell = OutputShape(layer, 0), &output = OutputShape(layer, 1);
  return Require(output.IsQuantized(), kOutputType) && CheckFixedCellState(cell, kOutputWarnings) &&
         CheckFixedOutput(output, kOutputWarnings);
}

// Checks an LSTM that computes with integers, and has more operands than a QLSTMLayer. CheckEach
// goes through its weights and biases, and skips those that are left out.
bool Check(const QLSTMV2Layer& layer) {
  return CheckQLSTMActivation(InputShape(layer, kInput), "Input") &&
         CheckQLSTMActivation(InputShape(layer, kOutputState), "PrevOutput") &&
         CheckQLSTMCellState(InputShape(layer, kCellState), "PrevCellState") &&
         CheckQLSTMActivation(OutputShape(layer, kNewOutputState), "OutputState") &&
         CheckQLSTMCellState(OutputShape(layer, kNewCellState), "OutputCellState") &&
         CheckQLSTMActivation(OutputShape(layer, kOutput), "Output") &&
         CheckEach(layer, kNamedWeights, CheckQLSTMWeight) &&
         CheckEach(layer, kNamedCellWeights, CheckQLSTMInt16Vector) &&
         CheckEach(layer, kNamedBiases, CheckQLSTMBias) &&
         CheckEach(layer, kNamedNormWeights, CheckQLSTMInt16Vector);
}

}  // namespace quiren::qir::validation
