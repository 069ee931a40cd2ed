#include "qir/validation/Checks.h"
#include "qir/validation/Rules.h"

namespace quiren::qir::validation {
namespace {

// QLSTMLayer has a fixed quantisation. Its 8-bit inputs and outputs stand for numbers from -1 to 1,
// and its 16-bit cell state for numbers from -16 to 16.
constexpr float kActivationScale = 0x1p-7f;
constexpr int32_t kActivationZeroPoint = 128;
constexpr float kCellStateScale = 0x1p-11f;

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

// The next functions check operands and results of QLSTMV2Layer. `name` is for the warnings.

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

bool Check(const LSTMLayer& layer) {
  // Where there are four operands in a row, they are for the input, forget, cell and output gate.
  static constexpr struct {
    uint8_t rank;
    bool optional = false;
  } kOperands[LSTMLayer::kNumInputs] = {
      {2},                                        // input
      {2, true}, {2},       {2},       {2},       // weights for the input
      {2, true}, {2},       {2},       {2},       // weights for the previous output
      {1, true}, {1, true}, {1, true},            // weights for the cell state; no cell gate
      {1, true}, {1},       {1},       {1},       // biases
      {2, true}, {1, true},                       // weights and bias of the projection
      {2},       {2},                             // previous output, previous cell state
      {0},       {0},                             // limits for cell state and projection
      {1, true}, {1, true}, {1, true}, {1, true}  // weights of the layer normalisation
  };
  constexpr uint32_t kCellClip = 20, kProjectionClip = 21;  // the limits
  const DataType type = InputShape(layer).type;
  const bool isCommonFloat = type == DataType::Float16 || type == DataType::Float32;
  for (uint32_t i = 0; i < layer.GetNumInputs(); ++i) {
    const Shape& operand = InputShape(layer, i);
    if (kOperands[i].optional && operand.type == DataType::Invalid) continue;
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

// Operands 1 to 8 are weights, 9 to 12 biases, 13 is the previous cell state and 14 the previous
// output.
bool Check(const QLSTMLayer& layer) {
  constexpr auto kActivation = DataType::UInt8Asymmetric, kCellState = DataType::Int16Symmetric;
  const Shape &input = InputShape(layer), &previousCell = InputShape(layer, 13),
              &previousOutput = InputShape(layer, 14);
  if (!CheckInput(input, kActivation, {2, 4}) ||
      !Require(input.GetZeroPoint() == kActivationZeroPoint, "Invalid input offset.") ||
      !Require(input.GetScale() == kActivationScale, "Invalid input scale.")) {
    return false;
  }
  for (uint32_t weight = 1; weight <= 8; ++weight) {
    if (!CheckInput(InputShape(layer, weight), DataType::UInt8Asymmetric, {2})) return false;
  }
  for (uint32_t bias = 9; bias <= 12; ++bias) {
    if (!CheckInput(InputShape(layer, bias), DataType::Int32Symmetric, {1})) return false;
  }
  return CheckInput(previousCell, kCellState, {2, 4}) &&
         previousCell.GetScale() == kCellStateScale &&
         CheckInput(previousOutput, kActivation, {2, 4}) &&
         HasActivationQuantization(previousOutput) &&
         Require(OutputShape(layer, 1).IsQuantized(), kOutputType) &&
         CheckOutput(OutputShape(layer, 0), kCellState, {2, 4}) &&
         OutputShape(layer, 0).GetScale() == kCellStateScale &&
         CheckOutput(OutputShape(layer, 1), kActivation, {2, 4}) &&
         HasActivationQuantization(OutputShape(layer, 1));
}

bool Check(const QLSTMV2Layer& layer) {
  const auto input = [&](uint32_t i) { return layer.GetInput(i); };
  return CheckQLSTMActivation(InputShape(layer, 0), "Input") &&
         CheckQLSTMActivation(InputShape(layer, 18), "PrevOutput") &&
         CheckQLSTMCellState(InputShape(layer, 19), "PrevCellState") &&
         CheckQLSTMActivation(OutputShape(layer, 0), "OutputState") &&
         CheckQLSTMCellState(OutputShape(layer, 1), "OutputCellState") &&
         CheckQLSTMActivation(OutputShape(layer, 2), "Output") &&
         CheckQLSTMWeight(input(2), "Input2ForgetWeight") &&
         CheckQLSTMWeight(input(3), "Input2CellWeight") &&
         CheckQLSTMWeight(input(4), "Input2OutputWeight") &&
         CheckQLSTMWeight(input(6), "Recurrent2ForgetWeight") &&
         CheckQLSTMWeight(input(7), "Recurrent2CellWeight") &&
         CheckQLSTMWeight(input(8), "Recurrent2OutputWeight") &&
         CheckQLSTMWeight(input(1), "Input2InputWeight") &&
         CheckQLSTMWeight(input(5), "Recurrent2InputWeight") &&
         CheckQLSTMWeight(input(16), "ProjectionWeight") &&
         CheckQLSTMInt16Vector(input(9), "Cell2InputWeight") &&
         CheckQLSTMInt16Vector(input(10), "Cell2ForgetWeight") &&
         CheckQLSTMInt16Vector(input(11), "Cell2OutputWeight") &&
         CheckQLSTMBias(input(13), "ForgetGateBias") && CheckQLSTMBias(input(14), "CellGateBias") &&
         CheckQLSTMBias(input(15), "OutputGateBias") &&
         CheckQLSTMBias(input(12), "InputGateBias") &&
         CheckQLSTMBias(input(17), "ProjectionBias") &&
         CheckQLSTMInt16Vector(input(20), "InNormWeight") &&
         CheckQLSTMInt16Vector(input(21), "ForgetNormWeight") &&
         CheckQLSTMInt16Vector(input(22), "CellNormWeight") &&
         CheckQLSTMInt16Vector(input(23), "OutNormWeight");
}

}  // namespace quiren::qir::validation
