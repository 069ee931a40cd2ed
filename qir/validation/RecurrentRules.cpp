#include "qir/validation/Checks.h"
#include "qir/validation/Rules.h"

namespace quiren::qir::validation {
namespace {

constexpr float kActivationScale = 0x1p-7f;
constexpr float kCellStateScale = 0x1p-11f;

bool HasActivationQuantization(const Shape& shape) {
  return shape.GetZeroPoint() == 128 && shape.GetScale() == kActivationScale;
}

bool CheckPlain(const Shape& shape, DataType type, std::initializer_list<uint32_t> ranks,
                const char* typeWarning, const char* rankWarning) {
  return Require(shape.type == type, typeWarning) &&
         Require(llvm::is_contained(ranks, shape.GetRank()), rankWarning);
}
bool CheckInput(const Shape& shape, DataType type, std::initializer_list<uint32_t> ranks) {
  return CheckPlain(shape, type, ranks, kInputType, kInputRank);
}
bool CheckOutput(const Shape& shape, DataType type, std::initializer_list<uint32_t> ranks) {
  return CheckPlain(shape, type, ranks, kOutputType, kOutputRank);
}

bool IsLeftOut(const Tensor* tensor) { return !tensor || tensor->IsInvalid(); }

// Operands and results of QLSTMV2Layer, with the names that messages call them by.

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
  static constexpr struct {
    uint8_t rank;
    bool optional = false;
  } kOperands[LSTMLayer::kNumInputs] = {
      {2},                                        // input
      {2, true}, {2},       {2},       {2},       // input to input, forget, cell and output gate
      {2, true}, {2},       {2},       {2},       // recurrent to the same
      {1, true}, {1, true}, {1, true},            // cell to input, forget and output gate
      {1, true}, {1},       {1},       {1},       // biases of the gates
      {2, true}, {1, true},                       // projection: weights, bias
      {2},       {2},                             // output state, cell state
      {0},       {0},                             // clips of cell and projection
      {1, true}, {1, true}, {1, true}, {1, true}  // normalisation of the gates
  };
  constexpr uint32_t kCellClip = 20, kProjectionClip = 21;
  const DataType type = In(layer).type;
  const bool isCommonFloat = type == DataType::Float16 || type == DataType::Float32;
  for (uint32_t i = 0; i < layer.GetNumInputs(); ++i) {
    const Shape& operand = In(layer, i);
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

bool Check(const QLSTMLayer& layer) {
  constexpr auto kActivation = DataType::UInt8Asymmetric, kCellState = DataType::Int16Symmetric;
  const Shape &input = In(layer), &previousCell = In(layer, 13), &previousOutput = In(layer, 14);
  if (!CheckInput(input, kActivation, {2, 4}) ||
      !Require(input.GetZeroPoint() == 128, "Invalid input offset.") ||
      !Require(input.GetScale() == kActivationScale, "Invalid input scale.")) {
    return false;
  }
  for (uint32_t weight = 1; weight <= 8; ++weight) {
    if (!CheckInput(In(layer, weight), DataType::UInt8Asymmetric, {2})) return false;
  }
  for (uint32_t bias = 9; bias <= 12; ++bias) {
    if (!CheckInput(In(layer, bias), DataType::Int32Symmetric, {1})) return false;
  }
  return CheckInput(previousCell, kCellState, {2, 4}) &&
         previousCell.GetScale() == kCellStateScale &&
         CheckInput(previousOutput, kActivation, {2, 4}) &&
         HasActivationQuantization(previousOutput) &&
         Require(Out(layer, 1).IsQuantized(), kOutputType) &&
         CheckOutput(Out(layer, 0), kCellState, {2, 4}) &&
         Out(layer, 0).GetScale() == kCellStateScale &&
         CheckOutput(Out(layer, 1), kActivation, {2, 4}) &&
         HasActivationQuantization(Out(layer, 1));
}

bool Check(const QLSTMV2Layer& layer) {
  const auto input = [&](uint32_t i) { return layer.GetInput(i); };
  return CheckQLSTMActivation(In(layer, 0), "Input") &&
         CheckQLSTMActivation(In(layer, 18), "PrevOutput") &&
         CheckQLSTMCellState(In(layer, 19), "PrevCellState") &&
         CheckQLSTMActivation(Out(layer, 0), "OutputState") &&
         CheckQLSTMCellState(Out(layer, 1), "OutputCellState") &&
         CheckQLSTMActivation(Out(layer, 2), "Output") &&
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
