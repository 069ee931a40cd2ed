#include "qir/validation/Checks.h"
#include "qir/validation/Rules.h"

// The rules for LSTMs, layers that remember something from step to step: their cell state and their
// last output are operands of the next step.

namespace quiren::qir::validation {
namespace {

// QLSTMLayer has a fixed quantisation. Its 8-bit inputs and outputs stand for numbers from -1 to 1,
// and its 16-bit cell state for numbers from -16 to 16.
constexpr float kActivationScale = 0x1p-7f;
constexpr int32_t kActivationZeroPoint = 128;
constexpr float kCellStateScale = 0x1p-11f;

// Data of a QLSTMLayer has the axes N and C, or four axes.
constexpr std::initializer_list<uint32_t> kDataRanks = {2, 4};

bool HasActivationQuantization(const Shape& shape) {
  return shape.GetZeroPoint() == kActivationZeroPoint && shape.GetScale() == kActivationScale;
}

// Checks the type of an operand or a result, and that its rank is one of `ranks`.
bool CheckTypeAndRank(const Shape& shape, DataType type, std::initializer_list<uint32_t> ranks,
                      const char* typeWarning, const char* rankWarning) {
  return Require(shape.type == type, typeWarning) &&
         Require(llvm::is_contained(ranks, shape.GetRank()), rankWarning);
}
bool CheckInput(const Shape& shape, DataType type, std::initializer_list<uint32_t> ranks) {
  return CheckTypeAndRank(shape, type, ranks, kInputType, kInputRank);
}
bool CheckOutput(const Shape& shape, DataType type, std::initializer_list<uint32_t> ranks) {
  return CheckTypeAndRank(shape, type, ranks, kOutputType, kOutputRank);
}

bool IsLeftOut(const Tensor* tensor) { return !tensor || tensor->IsInvalid(); }

// The functions below check operands and results of QLSTMV2Layer. `name` is for the warnings.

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

}  // namespace

// Checks an LSTM. Only some of its many operands are required: without the others, it lacks the
// input gate or the projection, for example.
bool Check(const LSTMLayer& layer) {
  // The operands by position. Four in a row are for the input, forget, cell and output gate.
  static constexpr struct {
    uint8_t rank;
    bool optional = false;
  } kOperands[LSTMLayer::kNumInputs] = {
      {2},                                   // 0: input
      {2, true}, {2},       {2},       {2},  // 1 to 4: weights for the input
      {2, true}, {2},       {2},       {2},  // 5 to 8: weights for the previous output
      {1, true}, {1, true}, {1, true},       // 9 to 11: weights for the cell state; no cell gate
      {1, true}, {1},       {1},       {1},  // 12 to 15: biases
      {2, true}, {1, true},                  // 16, 17: weights and bias of the projection
      {2},       {2},                        // 18, 19: previous output, previous cell state
      {0},       {0},                        // 20, 21: limits for cell state and projection
      {1, true}, {1, true}, {1, true}, {1, true}  // 22 to 25: weights of the layer normalisation
  };
  constexpr uint32_t kCellClip = 20, kProjectionClip = 21;  // the limits

  // Compare each operand with the table.
  const DataType type = InputShape(layer).type;
  const bool isCommonFloat = type == DataType::Float16 || type == DataType::Float32;
  for (uint32_t i = 0; i < layer.GetNumInputs(); ++i) {
    const Shape& operand = InputShape(layer, i);
    if (kOperands[i].optional && operand.type == DataType::Invalid) continue;
    // If the input is Float16 or Float32, the limits must have the same type.
    const bool isClip = i == kCellClip || i == kProjectionClip;
    if (!Require(!isClip || !isCommonFloat || operand.type == type, kInputType) ||
        !Require(operand.GetRank() == kOperands[i].rank, kInputRank)) {
      return false;
    }
  }
  return llvm::all_of(layer.GetOutputs(), [](const OpResult& result) {
    return Require(result.shape.GetRank() == 2, kOutputRank);
  });
}

// Checks an LSTM that computes with integers. Its input, its output and its cell state have a fixed
// quantisation.
bool Check(const QLSTMLayer& layer) {
  constexpr uint32_t kFirstWeight = 1, kFirstBias = 9, kPreviousCell = 13, kPreviousOutput = 14;
  constexpr auto kActivation = DataType::UInt8Asymmetric, kCellState = DataType::Int16Symmetric;
  const Shape &input = InputShape(layer), &previousCell = InputShape(layer, kPreviousCell),
              &previousOutput = InputShape(layer, kPreviousOutput);
  if (!CheckInput(input, kActivation, kDataRanks) ||
      !Require(input.GetZeroPoint() == kActivationZeroPoint, "Invalid input offset.") ||
      !Require(input.GetScale() == kActivationScale, "Invalid input scale.")) {
    return false;
  }

  // Weights are 8-bit matrices, and biases are vectors of 32-bit numbers.
  for (uint32_t weight = kFirstWeight; weight < kFirstBias; ++weight) {
    if (!CheckInput(InputShape(layer, weight), DataType::UInt8Asymmetric, {2})) return false;
  }
  for (uint32_t bias = kFirstBias; bias < kPreviousCell; ++bias) {
    if (!CheckInput(InputShape(layer, bias), DataType::Int32Symmetric, {1})) return false;
  }

  // The previous cell state and output must have the fixed quantisation, and so must the new ones.
  // A wrong type or rank is logged, but a wrong scale or zero point isn't.
  const Shape &cell = OutputShape(layer, 0), &output = OutputShape(layer, 1);
  return CheckInput(previousCell, kCellState, kDataRanks) &&
         previousCell.GetScale() == kCellStateScale &&
         CheckInput(previousOutput, kActivation, kDataRanks) &&
         HasActivationQuantization(previousOutput) && Require(output.IsQuantized(), kOutputType) &&
         CheckOutput(cell, kCellState, kDataRanks) && cell.GetScale() == kCellStateScale &&
         CheckOutput(output, kActivation, kDataRanks) && HasActivationQuantization(output);
}

// Checks an LSTM that computes with integers, and has more operands than a QLSTMLayer. The order of
// the checks decides which warning is logged for a layer with several mistakes.
bool Check(const QLSTMV2Layer& layer) {
  using namespace qlstm;  // NOLINT: positions of the operands and results
  const auto input = [&](uint32_t i) { return layer.GetInput(i); };
  return CheckQLSTMActivation(InputShape(layer, kInput), "Input") &&
         CheckQLSTMActivation(InputShape(layer, kOutputState), "PrevOutput") &&
         CheckQLSTMCellState(InputShape(layer, kCellState), "PrevCellState") &&
         CheckQLSTMActivation(OutputShape(layer, kNewOutputState), "OutputState") &&
         CheckQLSTMCellState(OutputShape(layer, kNewCellState), "OutputCellState") &&
         CheckQLSTMActivation(OutputShape(layer, kOutput), "Output") &&
         CheckQLSTMWeight(input(kInputWeights + kForgetGate), "Input2ForgetWeight") &&
         CheckQLSTMWeight(input(kInputWeights + kCellGate), "Input2CellWeight") &&
         CheckQLSTMWeight(input(kInputWeights + kOutputGate), "Input2OutputWeight") &&
         CheckQLSTMWeight(input(kRecurrentWeights + kForgetGate), "Recurrent2ForgetWeight") &&
         CheckQLSTMWeight(input(kRecurrentWeights + kCellGate), "Recurrent2CellWeight") &&
         CheckQLSTMWeight(input(kRecurrentWeights + kOutputGate), "Recurrent2OutputWeight") &&
         CheckQLSTMWeight(input(kInputWeights + kInputGate), "Input2InputWeight") &&
         CheckQLSTMWeight(input(kRecurrentWeights + kInputGate), "Recurrent2InputWeight") &&
         CheckQLSTMWeight(input(kProjectionWeights), "ProjectionWeight") &&
         CheckQLSTMInt16Vector(input(kCell2InputWeight), "Cell2InputWeight") &&
         CheckQLSTMInt16Vector(input(kCell2ForgetWeight), "Cell2ForgetWeight") &&
         CheckQLSTMInt16Vector(input(kCell2OutputWeight), "Cell2OutputWeight") &&
         CheckQLSTMBias(input(kBiases + kForgetGate), "ForgetGateBias") &&
         CheckQLSTMBias(input(kBiases + kCellGate), "CellGateBias") &&
         CheckQLSTMBias(input(kBiases + kOutputGate), "OutputGateBias") &&
         CheckQLSTMBias(input(kBiases + kInputGate), "InputGateBias") &&
         CheckQLSTMBias(input(kProjectionBias), "ProjectionBias") &&
         CheckQLSTMInt16Vector(input(kNormWeights + kInputGate), "InNormWeight") &&
         CheckQLSTMInt16Vector(input(kNormWeights + kForgetGate), "ForgetNormWeight") &&
         CheckQLSTMInt16Vector(input(kNormWeights + kCellGate), "CellNormWeight") &&
         CheckQLSTMInt16Vector(input(kNormWeights + kOutputGate), "OutNormWeight");
}

}  // namespace quiren::qir::validation
