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

// Returns the name of an operation from the operand that describes it. The operand's value is:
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

// Returns nullptr if there is no mapping for the name.
const Mapping* FindMapping(std::string_view extensionName) {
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

}  // namespace

MapResult MapExtensionOperation(OperationMapper& mapper, const OperationRecord& operation) {
  const Extension* extension = mapper.model.FindExtensionOf(operation.type);
  if (!extension ||
      !std::ranges::count(extension->operationTypes, GetTypeWithinExtension(operation.type))) {
    LogError("Unknown extension type: {}", GetOperationName(operation.type));
    return MapResult::kNotTaken;
  }

  // The last input names the operation.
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

  // An operation of a vendor's own is called "name:device:vendor".
  const size_t firstColon = text.find(':');
  const size_t secondColon = firstColon == text.npos ? text.npos : text.find(':', firstColon + 1);
  if (secondColon == text.npos) return MapResult::kFailed;
  return MapNamedOperation(
      mapper, inputs, operation.outputs,
      {.name = text.substr(0, firstColon),
       .vendor = text.substr(secondColon + 1),
       .deviceName = text.substr(firstColon + 1, secondColon - firstColon - 1)});
}

MapResult MapNamedOperation(OperationMapper& mapper, llvm::ArrayRef<uint32_t> inputs,
                            llvm::ArrayRef<uint32_t> outputs, const OperationName& operation) {
  const auto& [name, vendor, deviceName] = operation;
  if (IsDebugging(kDebugCompilation)) LogInfo("MapExtension: {}/{}/{}", name, vendor, deviceName);
  // Unless a device is named, these two operations have a layer of their own.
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

  // If the last input is a constant, its bytes are the parameters of the operation.
  std::vector<uint8_t> parameters;
  if (!inputs.empty() && mapper.operands[inputs.back()].IsConstant()) {
    const OperandRecord& last = mapper.operands[inputs.back()];
    const auto* bytes = static_cast<const uint8_t*>(last.valuePointer);
    if (bytes) parameters.assign(bytes, bytes + last.valueLength);
    inputs = inputs.drop_back();
  }

  // The other inputs become tensors, also the scalars.
  std::vector<Tensor*> tensors;
  for (const uint32_t input : inputs) {
    const OperandRecord& operand = mapper.operands[input];
    Tensor* tensor = mapper.tensors[input];
    if (IsScalar(operand)) {
      const DataType type = FindOperandType(operand.type)->dataType;
      tensor = CreateConstant(context, MakeDefaultTensorType(type), operand);
    }
    if (tensor) tensors.push_back(tensor);
  }

  // Create the layer. Its kind depends on the name, which begins with "qcv_" for operations on
  // images, and on whether the named device is the DSP or ZUNA.
  const std::string_view target = deviceName.find("dsp") != deviceName.npos    ? "vpu"
                                  : deviceName.find("zuna") != deviceName.npos ? "zuna"
                                                                               : "common";
  const auto create = [&]<typename Layer>(std::type_identity<Layer>) -> qir::Layer* {
    return mapper.builder.Create<Layer>(resultShapes, tensors, std::string(name),
                                        std::string(vendor), std::string(target), parameters);
  };
  const Layer* layer = name.starts_with("qcv_") ? create(std::type_identity<CVCommonLayer>())
                       : target == "common"     ? create(std::type_identity<CommonCustomLayer>())
                                                : create(std::type_identity<BackendCustomLayer>());

  for (size_t i = 0; i < outputs.size(); ++i) {
    if (!mapper.SetResult(outputs[i], layer->GetOutput(i))) return MapResult::kFailed;
  }
  return MapResult::kMapped;
}

}  // namespace quiren
