#include "api/mapping/ExtensionOperations.h"

#include <algorithm>
#include <cstring>
#include <map>
#include <optional>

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
  // The first call makes a table of the mappings, sorted by name. The table is never destroyed,
  // since other threads may still compile while the process ends.
  static const auto& table = *new auto([] {
    std::map<std::string_view, const Mapping*> mappings;
    for (const auto family : GetMappingFamilies()) {
      for (const Mapping& mapping : family) mappings.emplace(mapping.extensionName, &mapping);
    }
    mappings.erase("");  // the mappings that have no name in the extension
    return mappings;
  }());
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

// Returns the types and dimensions of an operation's results, or std::nullopt if a type
// is invalid.
std::optional<std::vector<Shape>> GetResultShapes(OperationMapper& mapper,
                                                  llvm::ArrayRef<uint32_t> outputs) {
  std::vector<Shape> shapes;
  for (const uint32_t output : outputs) {
    shapes.push_back(ConvertOperandType(mapper.builder.context, mapper.operands[output]));
    if (shapes.back().type == DataType::Invalid) return std::nullopt;
  }
  return shapes;
}

std::vector<uint8_t> GetBytes(const OperandRecord& constant) {
  const auto* bytes = static_cast<const uint8_t*>(constant.valuePointer);
  return bytes ? std::vector<uint8_t>(bytes, bytes + constant.valueLength) : std::vector<uint8_t>();
}

// Returns the tensors of the inputs. If a scalar has no tensor yet, this function creates a
// constant for it. Other inputs without a tensor are left out.
std::vector<Tensor*> GetInputTensors(OperationMapper& mapper, llvm::ArrayRef<uint32_t> inputs) {
  std::vector<Tensor*> tensors;
  for (const uint32_t input : inputs) {
    const OperandRecord& operand = mapper.operands[input];
    Tensor* tensor = mapper.tensors[input];
    if (!tensor && IsScalar(operand)) {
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

// Returns whether an extension defines the operation's type. The caller can also get codes for
// types that no extension defines, see ModelBuilder::GetExtensionType.
bool HasKnownType(const ModelBuilder& model, const OperationRecord& operation) {
  const Extension* extension = model.FindExtensionOf(operation.type);
  return extension &&
         std::ranges::count(extension->operationTypes, GetTypeWithinExtension(operation.type)) != 0;
}

// Splits a text of the form "name:device:vendor", which describes an operation that a vendor
// defines. Returns std::nullopt if the text has fewer than two colons.
std::optional<OperationName> ParseVendorOperation(std::string_view text) {
  const size_t firstColon = text.find(':');
  if (firstColon == text.npos) return std::nullopt;
  const size_t secondColon = text.find(':', firstColon + 1);
  if (secondColon == text.npos) return std::nullopt;
  return OperationName{.name = text.substr(0, firstColon),
                       .vendor = text.substr(secondColon + 1),
                       .deviceName = text.substr(firstColon + 1, secondColon - firstColon - 1)};
}

}  // namespace

// Converts an operation that the caller has added through an extension into layers. The operation's
// last input is a text that says which operation it is, such as "VYKEXT_CONV_2D". Returns false if
// the operation can't be converted.
bool MapExtensionOperation(OperationMapper& mapper, const OperationRecord& operation) {
  if (!HasKnownType(mapper.model, operation)) {
    LogError("Unknown extension type: {}", GetOperationName(operation.type));
    return false;
  }

  // The last input must be the text that says which operation this is. The text has a type that an
  // extension defines, so an input of an ordinary type can't be the text.
  llvm::ArrayRef<uint32_t> inputs = operation.inputs;
  if (inputs.empty() || !IsExtensionType(mapper.operands[inputs.back()].type)) {
    LogError("Not oem operation");
    return false;
  }
  const std::string_view text = ReadOperationName(mapper.operands[inputs.back()]);
  inputs = inputs.drop_back();
  if (IsDebugging(kDebugCompilation)) LogInfo("argString: {}", text);

  // The text is either the name of an operation that we know, or describes one of a vendor.
  MapResult result = MapResult::kFailed;
  if (const Mapping* mapping = FindMapping(text)) {
    result = ApplyMapping(mapper, *mapping, inputs, operation.outputs);
  } else if (const std::optional<OperationName> vendorOperation = ParseVendorOperation(text)) {
    result = MapNamedOperation(mapper, inputs, operation.outputs, *vendorOperation);
  }
  return result == MapResult::kMapped;
}

// Converts an operation that a vendor defines, normally into a custom layer. Which backend can run
// this layer depends on the names of the operation, its vendor and its device.
MapResult MapNamedOperation(OperationMapper& mapper, llvm::ArrayRef<uint32_t> inputs,
                            llvm::ArrayRef<uint32_t> outputs, const OperationName& operation) {
  const auto& [name, vendor, deviceName] = operation;
  if (IsDebugging(kDebugCompilation)) LogInfo("MapExtension: {}/{}/{}", name, vendor, deviceName);

  // There is a layer for requantising a tensor. Use it unless the caller has named a device.
  const bool isRequantization = name == "VYK_REQUANTIZE" || name == "requantizevyk";
  if (isRequantization && deviceName.empty()) {
    return ApplyMapping(mapper, *FindMapping(name), inputs, outputs);
  }

  const std::optional<std::vector<Shape>> resultShapes = GetResultShapes(mapper, outputs);
  if (!resultShapes) {
    LogError("MapCustom does not support invalid shape.");
    return MapResult::kNotTaken;
  }

  // If the last input is a constant, its bytes are the parameters of the layer. The layer reads the
  // other inputs as tensors.
  std::vector<uint8_t> parameters;
  if (!inputs.empty() && mapper.operands[inputs.back()].IsConstant()) {
    parameters = GetBytes(mapper.operands[inputs.back()]);
    inputs = inputs.drop_back();
  }
  const std::vector<Tensor*> tensors = GetInputTensors(mapper, inputs);
  for (const uint32_t input : inputs) {
    if (!mapper.tensors[input]) mapper.leftOut.push_back(input);
  }

  // Create the layer, and make its results those of the operation.
  const Layer* layer =
      CreateNamedLayer(mapper.builder, operation, *resultShapes, tensors, parameters);
  for (size_t i = 0; i < outputs.size(); ++i) {
    if (!mapper.SetResult(outputs[i], layer->GetOutput(i))) return MapResult::kFailed;
  }
  return MapResult::kMapped;
}

}  // namespace quiren
