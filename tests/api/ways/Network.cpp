/*
 * Turns networks held as plain data into models of the C interface, and edits, prints and fills
 * them. MakeModel adds the operands in the order of their indexes and then the operations, so an
 * index means the same in a Network and in its model. RemoveOperation keeps the lists of inputs
 * and outputs consistent without renumbering operands. Encode and Decode convert between real
 * numbers and stored bytes, and share DispatchElement to find the C++ type; MakeInputs and Print
 * build on them.
 */
#include "tests/api/ways/Network.h"

#include <fmt/ranges.h>

#include <algorithm>
#include <cmath>
#include <cstring>
#include <limits>
#include <random>

#include "api/ModelTypes.h"
#include "qir/Float16.h"

namespace quiren::test {
namespace {

qir::DataType GetBaseType(const Operand& operand) {
  return BaseType(FindOperandType(operand.type)->dataType);
}

// Calls `function` with a value of the C++ type that holds an element of the operand. Elements in
// half precision are uint16_t.
template <typename F>
void DispatchElement(const Operand& operand, F function) {
  // The value passed only carries its type. Float16 shares uint16_t with UInt16, so a function
  // that must tell them apart asks GetBaseType again. Booleans end up in the default case.
  switch (GetBaseType(operand)) {
    case qir::DataType::Float32:
      return function(float());
    case qir::DataType::Int32:
      return function(int32_t());
    case qir::DataType::UInt32:
      return function(uint32_t());
    case qir::DataType::Int16:
      return function(int16_t());
    case qir::DataType::Float16:
    case qir::DataType::UInt16:
      return function(uint16_t());
    case qir::DataType::Int8:
      return function(int8_t());
    default:
      return function(uint8_t());
  }
}

// Returns whether the operand's type has a zero point. For other types, the library ignores it.
bool HasZeroPoint(const Operand& operand) {
  return IsAsymmetric(FindOperandType(operand.type)->dataType);
}

// Returns the scale of element `i`, or 1 if the operand has none.
float GetScale(const Operand& operand, size_t i) {
  if (operand.channelScales.empty()) return operand.scale == 0 ? 1 : operand.scale;
  size_t stride = 1;  // from one channel to the next, in elements
  // With dims of 2x3x4 and channelDim 1, the stride is 4. Element 17 then belongs to channel 17 /
  // 4 % 3 = 1.
  for (size_t axis = operand.channelDim + 1; axis < operand.dims.size(); ++axis) {
    stride *= operand.dims[axis];
  }
  return operand.channelScales[i / stride % operand.channelScales.size()];
}

// Returns the value of the operand that names an operation of the general-operation extension:
// the length of a text that isn't used, the length of the name, and the name.
std::vector<uint8_t> EncodeName(const std::string& name) {
  std::vector<uint8_t> value = {0};
  const auto length = static_cast<uint32_t>(name.size());
  // Least significant byte first. VYKEXT_SQUARE has 13 characters, so its value is 0, then 13, 0,
  // 0, 0, then the name: 18 bytes.
  for (int byte = 0; byte < 4; ++byte) value.push_back(length >> 8 * byte);
  value.insert(value.end(), name.begin(), name.end());
  return value;
}

// Returns a pointer to the elements of `list` for the C interface. The interface refuses nullptr
// even if the list is empty, so the pointer then leads to a number that isn't read.
const uint32_t* GetAddress(const std::vector<uint32_t>& list) {
  // Static, so that the address stays valid after the return.
  static constexpr uint32_t kUnread = 0;
  return list.empty() ? &kUnread : list.data();
}

// Adds operand `index` and its value. The model of a QUIREN_SUBGRAPH is added to `model.parts`.
void AddOperand(Model& model, uint32_t index, const Operand& operand) {
  const QuirenOperandType type = MakeOperandType(operand);
  QuirenModel_addOperand(model.get(), &type);
  if (operand.model) {
    // The parent refers to this model, so `parts` keeps it alive. The shared pointer also keeps
    // its address fixed while the vector grows.
    model.parts.push_back(std::make_shared<Model>(MakeModel(*operand.model)));
    QuirenModel_setOperandValueFromModel(model.get(), index, model.parts.back()->get());
  }
  if (!operand.channelScales.empty()) {
    const QuirenSymmPerChannelQuantParams scales = {
        operand.channelDim, static_cast<uint32_t>(operand.channelScales.size()),
        operand.channelScales.data()};
    QuirenModel_setOperandSymmPerChannelQuantParams(model.get(), index, &scales);
  }
  if (!operand.value.empty()) {
    QuirenModel_setOperandValue(model.get(), index, operand.value.data(), operand.value.size());
  }
}

// Adds an operation of the general-operation extension. Its last input is a new operand with its
// name, which gets the index `operandCount`.
void AddExtensionOperation(QuirenModel* model, const Operation& operation, uint32_t operandCount) {
  constexpr uint16_t kNameType = 256, kOperationType = 0;  // within the extension
  int32_t nameType = 0, operationType = 0;
  QuirenModel_getExtensionOperandType(model, QUIREN_GENERAL_OPERATION_EXTENSION, kNameType,
                                      &nameType);
  QuirenModel_getExtensionOperationType(model, QUIREN_GENERAL_OPERATION_EXTENSION, kOperationType,
                                        &operationType);

  const std::vector<uint8_t> name = EncodeName(operation.name);
  const uint32_t length = name.size();
  const QuirenOperandType type = {nameType, /*dimensionCount=*/1, &length, 0, 0};
  // The new operand takes the next free index, so `operandCount` must equal the number of operands
  // added so far.
  QuirenModel_addOperand(model, &type);
  QuirenModel_setOperandValue(model, operandCount, name.data(), name.size());

  // A copy, because the name is an input of the model only and not of the Network.
  std::vector<uint32_t> inputs = operation.inputs;
  inputs.push_back(operandCount);
  QuirenModel_addOperation(model, operationType, inputs.size(), inputs.data(),
                           operation.outputs.size(), operation.outputs.data());
}

// Removes the inputs that no operation reads, unless they are also outputs.
void RemoveUnreadInputs(Network& network) {
  std::erase_if(network.inputs, [&](uint32_t input) {
    return std::ranges::count(network.outputs, input) == 0 && !IsRead(network, input);
  });
}

// Returns an operand as a readable text, such as " x3:TF32[1,8]". Returns only the number of a
// constant scalar.
std::string PrintOperand(const Network& network, uint32_t index) {
  const Operand& operand = network.operands[index];
  if (operand.dims.empty() && !operand.value.empty()) {
    return fmt::format(" {}", Decode(operand, operand.value)[0]);
  }
  const OperandTypeInfo* type = FindOperandType(operand.type);
  std::string text = fmt::format(" {}{}:{}[{}]", operand.IsConstant() ? 'c' : 'x', index,
                                 type ? type->dumpName : "?", fmt::join(operand.dims, ","));
  if (operand.scale != 0) text += fmt::format("*{:.4g}", operand.scale);
  if (operand.zeroPoint != 0) text += fmt::format("@{}", operand.zeroPoint);
  if (operand.model) text += " {\n" + operand.model->Print() + "}";
  constexpr size_t kMostPrinted = 8;  // larger constants are printed without their numbers
  if (!operand.value.empty() && CountElements(operand) <= kMostPrinted) {
    text += fmt::format("={}", Decode(operand, operand.value));
  }
  return text;
}

}  // namespace

QuirenOperandType MakeOperandType(const Operand& operand) {
  return {operand.type, static_cast<uint32_t>(operand.dims.size()), operand.dims.data(),
          operand.scale, operand.zeroPoint};
}

Model MakeModel(const Network& network) {
  QuirenModel* model = nullptr;
  QuirenModel_create(&model);
  Model result = {ModelPtr(model), {}};
  // Operands go first, so that the names of extension operations come after them. With 10 operands
  // and two such operations, the names get 10 and 11, and no index of the network shifts.
  for (uint32_t i = 0; i < network.operands.size(); ++i) {
    AddOperand(result, i, network.operands[i]);
  }

  uint32_t operandCount = network.operands.size();
  for (const Operation& operation : network.operations) {
    const std::vector<uint32_t>& inputs = operation.inputs;
    const std::vector<uint32_t>& outputs = operation.outputs;
    if (operation.type != Operation::kExtension) {
      QuirenModel_addOperation(model, operation.type, inputs.size(), GetAddress(inputs),
                               outputs.size(), GetAddress(outputs));
    } else if (operation.vendor.empty()) {
      AddExtensionOperation(model, operation, operandCount++);
    } else {
      QuirenModel_addOperationExtension(model, operation.name.c_str(), operation.vendor.c_str(),
                                        /*device=*/nullptr, inputs.size(), GetAddress(inputs),
                                        outputs.size(), GetAddress(outputs));
    }
  }

  QuirenModel_identifyInputsAndOutputs(model, network.inputs.size(), GetAddress(network.inputs),
                                       network.outputs.size(), GetAddress(network.outputs));
  QuirenModel_relaxComputationFloat32toFloat16(model, network.isRelaxed);
  QuirenModel_finish(model);
  return result;
}

// Network outputs don't count as reads here, which is why RemoveUnreadInputs checks them on its
// own.
bool IsRead(const Network& network, uint32_t operand) {
  return std::ranges::any_of(network.operations, [&](const Operation& operation) {
    return std::ranges::count(operation.inputs, operand) != 0;
  });
}

void RemoveUnreadModels(Network& network) {
  for (uint32_t i = 0; i < network.operands.size(); ++i) {
    // The operand itself stays, since erasing it would shift the indexes of those behind it.
    if (!IsRead(network, i)) network.operands[i].model = nullptr;
  }
}

Network RemoveOperation(Network network, size_t index) {
  // Copied, because the erasure moves or destroys the element.
  const Operation operation = network.operations[index];
  network.operations.erase(network.operations.begin() + index);
  for (const uint32_t output : operation.outputs) {
    std::erase(network.outputs, output);
    network.inputs.push_back(output);
  }
  // A network with operations keeps an output. Take A, which computes 1, and B, which computes 2
  // from 1, with 2 as the output. Without B the list is empty, so 1 becomes the output. Operand 2
  // was made an input above, and is dropped again below, because nothing reads it.
  if (network.outputs.empty() && !network.operations.empty()) {
    network.outputs = network.operations.back().outputs;
  }
  // Comes after the outputs are settled, since an input that is also an output stays. This also
  // drops inputs that only the removed operation read.
  RemoveUnreadInputs(network);
  RemoveUnreadModels(network);
  return network;
}

std::vector<uint32_t> Join(std::initializer_list<std::vector<uint32_t>> lists) {
  std::vector<uint32_t> joined;
  for (const auto& list : lists) joined.insert(joined.end(), list.begin(), list.end());
  return joined;
}

size_t CountElements(const Operand& operand) {
  // No dimensions give 1, and a dimension of 0 gives 0.
  size_t count = 1;
  for (const uint32_t extent : operand.dims) count *= extent;
  return count;
}
size_t CountBytes(const Operand& operand) {
  const OperandTypeInfo& type = *FindOperandType(operand.type);
  // A type that isn't a tensor counts as one element, whatever `dims` holds.
  return (type.isTensor ? CountElements(operand) : 1) * type.elementSize;
}

std::vector<uint8_t> Encode(const Operand& operand, const std::vector<float>& numbers) {
  const int32_t zeroPoint = HasZeroPoint(operand) ? operand.zeroPoint : 0;
  std::vector<uint8_t> bytes;
  DispatchElement(operand, [&]<typename T>(T) {
    bytes.resize(numbers.size() * sizeof(T));
    for (size_t i = 0; i < numbers.size(); ++i) {
      T element;
      if constexpr (std::is_same_v<T, float>) {
        element = numbers[i];
      } else if (GetBaseType(operand) == qir::DataType::Float16) {
        element = Float16::FromFloat(numbers[i]);
      } else if (GetBaseType(operand) == qir::DataType::Boolean) {
        // Only numbers above 0 are true, so a range such as -1 to 1 yields both truth values.
        element = numbers[i] > 0;
      } else {
        // With scale 0.5 and zero point 10, 3.2 is stored as round(6.4) + 10 = 16, which Decode
        // turns into 3. In uint8_t, 200 would be 410 and is clamped to 255. The clamp works in
        // double, which holds the limits of int32_t exactly, unlike float.
        const double stored = std::round(numbers[i] / GetScale(operand, i)) + zeroPoint;
        element = static_cast<T>(std::clamp<double>(stored, std::numeric_limits<T>::lowest(),
                                                    std::numeric_limits<T>::max()));
      }
      // The bytes needn't be aligned for T, hence a copy instead of a cast pointer.
      std::memcpy(&bytes[i * sizeof(T)], &element, sizeof(T));
    }
  });
  return bytes;
}

std::vector<float> Decode(const Operand& operand, const std::vector<uint8_t>& bytes) {
  const int32_t zeroPoint = HasZeroPoint(operand) ? operand.zeroPoint : 0;
  std::vector<float> numbers;
  DispatchElement(operand, [&]<typename T>(T) {
    // Bytes that don't fill a whole element at the end are ignored.
    numbers.resize(bytes.size() / sizeof(T));
    for (size_t i = 0; i < numbers.size(); ++i) {
      T element;
      std::memcpy(&element, &bytes[i * sizeof(T)], sizeof(T));
      if (std::is_same_v<T, float>) {
        numbers[i] = element;
      } else if (GetBaseType(operand) == qir::DataType::Boolean) {
        numbers[i] = element != 0;
      } else if (GetBaseType(operand) == qir::DataType::Float16) {
        numbers[i] = Float16::ToFloat(element);
      } else {
        // A float has 24 significant bits, so integers beyond 16777216 may be rounded.
        numbers[i] = GetScale(operand, i) * (static_cast<float>(element) - zeroPoint);
      }
    }
  });
  return numbers;
}

Buffers MakeInputs(const Network& network, uint32_t seed) {
  Buffers inputs;
  // One generator serves all inputs in order, so the numbers of an input also depend on the sizes
  // of those before it.
  std::mt19937 random(seed);
  for (const uint32_t input : network.inputs) {
    const Operand& operand = network.operands[input];
    std::vector<float> numbers(CountElements(operand));
    // Draw multiples of 1/64. A narrow range may have none, and then gets the next one above.
    constexpr int kStepsPerUnit = 64;
    // From 0.001 to 0.01, the bounds in steps are 1 and 0. The maximum raises `high` to 1, so
    // every number is 1/64, and the modulus below stays at least 1.
    const int low = std::ceil(operand.low * kStepsPerUnit);
    const int high = std::max<int>(low, std::floor(operand.high * kStepsPerUnit));
    for (float& number : numbers) {
      // The default range of -1 to 1 gives -64 to 64, so 129 choices. Up to a magnitude of 32,
      // such multiples are exact even in half precision.
      const int steps = low + static_cast<int>(random() % (high - low + 1));
      number = static_cast<float>(steps) / kStepsPerUnit;
    }
    inputs.push_back(Encode(operand, numbers));
  }
  return inputs;
}

std::string Network::Print() const {
  std::string text;
  for (const Operation& operation : operations) {
    text += operation.name.empty() ? GetOperationName(operation.type) : operation.name;
    for (const uint32_t input : operation.inputs) text += PrintOperand(*this, input);
    text += " ->";
    for (const uint32_t output : operation.outputs) text += PrintOperand(*this, output);
    text += '\n';
  }
  return text + fmt::format("inputs {}, outputs {}{}{}\n", fmt::join(inputs, " "),
                            fmt::join(outputs, " "), isRelaxed ? "" : ", not relaxed",
                            hasMistakes ? ", with mistakes" : "");
}

}  // namespace quiren::test
