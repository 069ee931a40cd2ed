#include "api/mapping/ExtensionOperations.h"

#include <algorithm>
#include <cstring>
#include <map>

#include "api/Extensions.h"
#include "api/InterfaceFrame.h"
#include "api/ModelTypes.h"
#include "api/mapping/Mapping.h"
#include "api/mapping/OperandTensor.h"

namespace quiren {
namespace {

using namespace qir;

// Reads the name of an operation that was added through an extension. It is in the value of the
// operand `descriptor`:
//
//   one byte, the length of a text that isn't used; the text;
//   four bytes, the length of the name; the name.
//
// Returns an empty text if the value is too short for these lengths.
std::string_view ReadOperationName(const OperandRecord& descriptor) {
  std::string_view rest(static_cast<const char*>(descriptor.valuePointer),
                        descriptor.valuePointer ? descriptor.valueLength : 0);
  if (rest.empty()) return {};
  const size_t lengthOffset = 1 + static_cast<uint8_t>(rest[0]);
  uint32_t length;
  if (rest.size() < lengthOffset + sizeof(length)) return {};
  std::memcpy(&length, rest.data() + lengthOffset, sizeof(length));
  rest.remove_prefix(lengthOffset + sizeof(length));
  return length <= rest.size() ? rest.substr(0, length) : std::string_view();
}

// Returns the mapping, which creates the layers, for an operation with this name in the
// general-operation extension. Returns nullptr if there is none.
const Mapping* FindMapping(std::string_view extensionName) {
  // The first call makes a table of the mappings, sorted by name.
  static const auto table = [] {
    std::map<std::string_view, const Mapping*> mappings;
    for (const auto family : GetMappingFamilies()) {
      for (const Mapping& mapping : family) mappings.emplace(mapping.extensionName, &mapping);
    }
    mappings.erase("");  // the mappings that have no name in the extension
    return mappings;
  }();
  const auto entry = table.find(extensionName);
  return entry == table.end() ? nullptr : entry->second;
}

MapResult ApplyMapping(OperationMapper& mapper, const Mapping& mapping,
                       llvm::ArrayRef<uint32_t> inputs, llvm::ArrayRef<uint32_t> outputs) {
  if (outputs.empty()) return MapResult::kFailed;
  Operation op(mapper, mapping.name, inputs, outputs);
  mapping.map(op);
  return op.Finish();
}

bool IsScalar(const OperandRecord& operand) {
  const OperandTypeInfo* info = FindOperandType(operand.type);
  return info && !info->isTensor;
}

// If the last input is a constant, removes it from `inputs` and returns its bytes. They are the
// parameters of an operation that a vendor defines.
std::vector<uint8_t> TakeParameters(const OperationMapper& mapper,
                                    llvm::ArrayRef<uint32_t>& inputs) {
  std::vector<uint8_t> parameters;
  if (inputs.empty() || !mapper.operands[inputs.back()].IsConstant()) return parameters;

  const OperandRecord& last = mapper.operands[inputs.back()];
  const auto* bytes = static_cast<const uint8_t*>(last.valuePointer);
  if (bytes) parameters.assign(bytes, bytes + last.valueLength);
  inputs = inputs.drop_back();
  return parameters;
}

// Returns the tensors of the inputs. Scalars have none yet, so creates constants for them. Leaves
// out inputs that have no tensor.
std::vector<Tensor*> GetInputTensors(OperationMapper& mapper, llvm::ArrayRef<uint32_t> inputs) {
  std::vector<Tensor*> tensors;
  for (const uint32_t input : inputs) {
    const OperandRecord& operand = mapper.operands[input];
    Tensor* tensor = mapper.tensors[input];
    if (IsScalar(operand)) {
      const DataType type = FindOperandType(operand.type)->dataType;
      tensor = CreateConstant(mapper.builder.context, MakeDefaultTensorType(type), operand);
    }
    if (tensor) tensors.push_back(tensor);
  }
  return tensors;
}

// Creates the layer for an operation that a vendor defines. The kind of the layer depends on the
// name, which begins with "qcv_" for operations on images, and on whether the named device is the
// DSP or ZUNA.
const Layer* CreateNamedLayer(GraphBuilder& builder, const OperationName& operation,
                              const std::vector<Shape>& resultShapes,
                              const std::vector<Tensor*>& tensors,
                              const std::vector<uint8_t>& parameters) {
  const auto& [name, vendor, deviceName] = operation;
  std::string target = "common";
  if (deviceName.find("dsp") != deviceName.npos) {
    target = "vpu";
  } else if (deviceName.find("zuna") != deviceName.npos) {
    target = "zuna";
  }

  if (name.starts_with("qcv_")) {
    return builder.Create<CVCommonLayer>(resultShapes, tensors, std::string(name),
                                         std::string(vendor), target, parameters);
  }
  if (target == "common") {
    return builder.Create<CommonCustomLayer>(resultShapes, tensors, std::string(name),
                                             std::string(vendor), target, parameters);
  }
  return builder.Create<BackendCustomLayer>(resultShapes, tensors, std::string(name),
                                            std::string(vendor), target, parameters);
}

}  // namespace

// Converts an operation that the caller has added through an extension into layers. The operation's
// last input is a text that says which operation it is, such as "VYKEXT_CONV_2D".
MapResult MapExtensionOperation(OperationMapper& mapper, const OperationRecord& operation) {
  const Extension* extension = mapper.model.FindExtensionOf(operation.type);
  if (!extension ||
      !std::ranges::count(extension->operationTypes, GetTypeWithinExtension(operation.type))) {
    LogError("Unknown extension type: {}", GetOperationName(operation.type));
    return MapResult::kNotTaken;
  }

  // Take the name from the last input.
  llvm::ArrayRef<uint32_t> inputs = operation.inputs;
  if (inputs.empty() || !IsExtensionType(mapper.operands[inputs.back()].type)) {
    LogError("Not oem operation");
    return MapResult::kNotTaken;
  }
  const std::string_view text = ReadOperationName(mapper.operands[inputs.back()]);
  inputs = inputs.drop_back();
  if (IsDebugging(kDebugCompilation)) LogInfo("argString: {}", text);
  if (const Mapping* mapping = FindMapping(text)) {
    return ApplyMapping(mapper, *mapping, inputs, operation.outputs);
  }

  // The extension has no operation of this name. If a vendor defines it, the text has the form
  // "name:device:vendor".
  const size_t firstColon = text.find(':');
  const size_t secondColon = firstColon == text.npos ? text.npos : text.find(':', firstColon + 1);
  if (secondColon == text.npos) return MapResult::kFailed;
  return MapNamedOperation(
      mapper, inputs, operation.outputs,
      {.name = text.substr(0, firstColon),
       .vendor = text.substr(secondColon + 1),
       .deviceName = text.substr(firstColon + 1, secondColon - firstColon - 1)});
}

// Converts an operation that a vendor defines into a custom layer. Which backend can run the layer
// depends on the names of the operation, its vendor and its device.
MapResult MapNamedOperation(OperationMapper& mapper, llvm::ArrayRef<uint32_t> inputs,
                            llvm::ArrayRef<uint32_t> outputs, const OperationName& operation) {
  const auto& [name, vendor, deviceName] = operation;
  if (IsDebugging(kDebugCompilation)) LogInfo("MapExtension: {}/{}/{}", name, vendor, deviceName);
  // Unless a device is named, these two names stand for an operation that has a mapping.
  if (deviceName.empty() && (name == "VYK_REQUANTIZE" || name == "requantizevyk")) {
    return ApplyMapping(mapper, *FindMapping(name), inputs, outputs);
  }

  Context& context = mapper.builder.context;
  std::vector<Shape> resultShapes;
  for (const uint32_t output : outputs) {
    resultShapes.push_back(ConvertOperandType(context, mapper.operands[output]));
    if (resultShapes.back().type == DataType::Invalid) {
      LogError("MapCustom does not support invalid shape.");
      return MapResult::kNotTaken;
    }
  }

  // Create the layer, and make its results those of the operation.
  const std::vector<uint8_t> parameters = TakeParameters(mapper, inputs);
  const std::vector<Tensor*> tensors = GetInputTensors(mapper, inputs);
  const Layer* layer =
      CreateNamedLayer(mapper.builder, operation, resultShapes, tensors, parameters);
  for (size_t i = 0; i < outputs.size(); ++i) {
    if (!mapper.SetResult(outputs[i], layer->GetOutput(i))) return MapResult::kFailed;
  }
  return MapResult::kMapped;
}

}  // namespace quiren
