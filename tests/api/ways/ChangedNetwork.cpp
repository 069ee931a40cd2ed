#include "tests/api/ways/ChangedNetwork.h"

#include <algorithm>
#include <cstring>
#include <random>

namespace quiren::test {
namespace {

// Makes random mistakes in a network, and in the models that its QUIREN_IF and QUIREN_WHILE
// operations run.
class MistakeMaker {
 public:
  explicit MistakeMaker(uint32_t seed) : random_(seed) {}

  void MakeMistake(Network& network) {
    // Kinds of mistakes that should be more frequent have several numbers.
    constexpr uint32_t kNumbers = 12;
    switch (Draw(kNumbers)) {
      case 0:
        return ChangeType(DrawOperand(network));
      case 1:
      case 2:
        return ChangeExtents(DrawOperand(network));
      case 3:
      case 4:
        return ChangeQuantisation(DrawOperand(network));
      case 5:
      case 6:
        return ChangeValue(DrawOperand(network));
      case 7:
        return TurnConstantIntoInput(network);
      case 8:
        network.isRelaxed = !network.isRelaxed;
        return;
      case 9:
        return ChangeOperationType(network);
      default:
        return ChangeInputs(network);
    }
  }

 private:
  // Returns a number from 0 to `count` - 1.
  uint32_t Draw(uint32_t count) { return random_() % count; }
  // Returns true in one of `count` cases.
  bool IsOneIn(uint32_t count) { return Draw(count) == 0; }
  // Returns an element of a vector or an array.
  template <typename List>
  auto& DrawFrom(List& list) {
    return list[Draw(std::size(list))];
  }

  // Returns an operand that an operation reads or computes, so that a mistake in it matters. If it
  // refers to a model, makes a mistake in the model, too.
  Operand& DrawOperand(Network& network) {
    if (network.operations.empty()) return DrawFrom(network.operands);
    Operation& operation = DrawFrom(network.operations);
    const bool isResult = operation.inputs.empty() || IsOneIn(4);
    Operand& operand = network.operands[DrawFrom(isResult ? operation.outputs : operation.inputs)];
    if (operand.model) {
      auto changed = std::make_shared<Network>(*operand.model);
      MakeMistake(*changed);
      operand.model = changed;
    }
    return operand;
  }

  // Gives a constant as many bytes as its type and extents need.
  static void ResizeValue(Operand& operand) {
    if (!operand.value.empty()) operand.value.resize(CountBytes(operand));
    LimitTruthValues(operand);
  }

  // Changes the bytes of constant truth values to 0 and 1, since callers must only pass these.
  static void LimitTruthValues(Operand& operand) {
    if (operand.type != QUIREN_BOOL && operand.type != QUIREN_TENSOR_BOOL8) return;
    for (uint8_t& byte : operand.value) byte &= 1;
  }

  void ChangeType(Operand& operand) {
    if (operand.model) return;
    if (operand.dims.empty()) {
      operand.type = Draw(2) ? QUIREN_FLOAT32 : QUIREN_INT32;
      return ResizeValue(operand);
    }
    constexpr int32_t kTypes[] = {
        QUIREN_TENSOR_FLOAT32,
        QUIREN_TENSOR_INT32,
        QUIREN_TENSOR_QUANT8_ASYMM,
        QUIREN_TENSOR_QUANT16_SYMM,
        QUIREN_TENSOR_FLOAT16,
        QUIREN_TENSOR_BOOL8,
        QUIREN_TENSOR_QUANT8_SYMM_PER_CHANNEL,
        QUIREN_TENSOR_QUANT16_ASYMM,
        QUIREN_TENSOR_QUANT8_SYMM,
        QUIREN_TENSOR_QUANT8_ASYMM_SIGNED,
    };
    operand.type = DrawFrom(kTypes);
    if (Draw(2)) operand.scale = operand.scale == 0 ? 0.25f : 0;
    ResizeValue(operand);
  }

  // Changes an extent, adds or removes a dimension, or exchanges two extents.
  void ChangeExtents(Operand& operand) {
    if (operand.model || operand.dims.empty()) return;
    const size_t axis = Draw(operand.dims.size());
    uint32_t& extent = operand.dims[axis];
    constexpr uint32_t kChanges = 6;
    switch (Draw(kChanges)) {
      case 0:
        ++extent;
        break;
      case 1:
        if (extent > 1) --extent;
        break;
      case 2:
        extent = 1;
        break;
      case 3:
        operand.dims.insert(operand.dims.begin() + axis, 1);
        break;
      case 4:
        if (operand.dims.size() > 1) operand.dims.erase(operand.dims.begin() + axis);
        break;
      default:
        std::swap(extent, DrawFrom(operand.dims));
        break;
    }
    ResizeValue(operand);
  }

  void ChangeQuantisation(Operand& operand) {
    constexpr float kFactors[] = {0, 0.5f, 2, -1, 0.001f, 1000};
    if (Draw(2)) {
      operand.scale *= DrawFrom(kFactors);
    } else {
      constexpr int32_t kZeroPoints[] = {0, 1, -1, 127, 128, 255, 256, -128, 1 << 20};
      operand.zeroPoint = DrawFrom(kZeroPoints);
    }
  }

  // Replaces an element of a constant by an unusual number.
  void ChangeValue(Operand& operand) {
    if (operand.value.empty()) return;
    const size_t size = CountBytes({operand.type});
    uint8_t* element = &operand.value[Draw(operand.value.size() / size) * size];
    int32_t value;
    if (operand.type == QUIREN_FLOAT32 || operand.type == QUIREN_TENSOR_FLOAT32) {
      constexpr float kNumbers[] = {0, -1, 0.5f, 3, -100, 1e30f, INFINITY, NAN};
      std::memcpy(&value, &DrawFrom(kNumbers), sizeof value);
    } else {
      constexpr int32_t kNumbers[] = {0, 1, 2, 3, 4, 7, -1, -2, 100, 65536, INT32_MAX, INT32_MIN};
      value = DrawFrom(kNumbers);
    }
    std::memcpy(element, &value, size);
    LimitTruthValues(operand);
  }

  // Returns whether an operation warps an image by the operand. That fails for some matrices, such
  // as one of zeros.
  static bool IsMatrixOfWarp(const Network& network, uint32_t operand) {
    return std::ranges::any_of(network.operations, [&](const Operation& operation) {
      return operation.name.starts_with("qcv_Warp") &&
             std::ranges::count(operation.inputs, operand) != 0;
    });
  }

  void TurnConstantIntoInput(Network& network) {
    const uint32_t index = Draw(network.operands.size());
    if (network.operands[index].value.empty() || IsMatrixOfWarp(network, index)) return;
    network.operands[index].value.clear();
    network.inputs.push_back(index);
  }

  void ChangeOperationType(Network& network) {
    if (network.operations.empty()) return;
    constexpr uint32_t kTypes = QUIREN_RANK + 1;  // QUIREN_RANK is the last type
    Operation& operation = DrawFrom(network.operations);
    operation.type = Draw(kTypes);
    // Only operations of an extension have these.
    operation.name.clear();
    operation.vendor.clear();
  }

  // Removes, adds or replaces an input of an operation, or exchanges two inputs.
  void ChangeInputs(Network& network) {
    if (network.operations.empty()) return;
    std::vector<uint32_t>& inputs = DrawFrom(network.operations).inputs;
    if (inputs.empty()) return;
    constexpr uint32_t kChanges = 4;
    switch (Draw(kChanges)) {
      case 0:
        inputs.erase(inputs.begin() + Draw(inputs.size()));
        break;
      case 1:
        inputs.push_back(Draw(network.operands.size()));
        break;
      case 2:
        DrawFrom(inputs) = Draw(network.operands.size());
        break;
      default:
        std::swap(DrawFrom(inputs), DrawFrom(inputs));
        break;
    }
  }

  std::mt19937 random_;
};

}  // namespace

// The accelerator writes a byte for each point to the second result of an optical flow. If mistakes
// have made this result larger, the bytes behind can be any. So takes the result of `correct`.
static void RestoreOpticalFlows(const Network& correct, Network& network) {
  for (const Operation& operation : network.operations) {
    if (operation.name != "qcv_CalcOpticalFlowPyrLK") continue;
    const uint32_t found = operation.outputs[1];
    network.operands[found] = correct.operands[found];
  }
}

Network MakeMistakes(Network network, uint32_t seed) {
  const Network correct = network;
  MistakeMaker maker(seed);
  constexpr uint32_t kMostMistakes = 3;
  const uint32_t count = 1 + seed % kMostMistakes;
  for (uint32_t i = 0; i < count; ++i) maker.MakeMistake(network);
  RestoreOpticalFlows(correct, network);
  // The library may ignore a mistake in an operation whose results nobody reads.
  for (size_t i = network.operations.size(); i-- > 0;) {
    const bool isUsed = std::ranges::any_of(network.operations[i].outputs, [&](uint32_t output) {
      return IsRead(network, output) || std::ranges::count(network.outputs, output) != 0;
    });
    if (!isUsed) network = RemoveOperation(std::move(network), i);
  }
  RemoveUnreadModels(network);
  network.hasMistakes = true;
  return network;
}

}  // namespace quiren::test
