#include "proprietary/backends/kipu/NetworkInfo.h"

#include <algorithm>
#include <nlohmann/json.hpp>
#include <utility>

#include "common/Log.h"

namespace quiren::kipu {

NetworkInfo::NetworkInfo(const qir::Graph& graph) {
  for (const qir::Layer& layer : graph) {
    if (layer.Is<qir::OutputLayer>()) continue;
    if (!layer.Is<qir::WaitLayer, qir::WakeLayer>()) {
      AddLayer(layer);
    } else if (const qir::AnnotationValue* id = layer.annotations.Find("HSEID")) {
      (layer.Is<qir::WaitLayer>() ? waits_ : wakes_).push_back(static_cast<uint32_t>(id->integer));
    }
  }
  for (const auto& [id, entry] : tensors_) {
    const auto width = static_cast<int32_t>(entry.customWidth);
    const Shape& shape = entry.shape;
    if (width == 0 || (shape.size() != 2 && shape.size() != 3) || width >= shape[1]) continue;
    (narrowed_[id] = shape)[1] = width;
  }
}

void NetworkInfo::AddLayer(const qir::Layer& layer) {
  const int32_t index = layers_.size();
  indices_.emplace(&layer, index);
  LayerEntry& entry = layers_.emplace_back();
  entry.layer = &layer;
  // Those whose inputs and outputs of the graph can be wider than their rows.
  const auto* custom = layer.Is<qir::CommonCustomLayer, qir::CVCommonLayer>()
                           ? layer.As<qir::CustomBase>()
                           : nullptr;

  uint32_t graphInputs = 0;
  for (const qir::InputLink& link : layer.GetInputs()) {
    const qir::Tensor* tensor = link.Get();
    if (!tensor || tensor->IsInvalid()) continue;
    TensorEntry& operand = AddTensor(*tensor);
    if (tensor->IsConstant()) {
      operand.lastUser = index;
      // An operation on pictures reads this one from its description alone.
      if (layer.Is<qir::CVCommonLayer>() && &link == &layer.GetInputs().back()) continue;
      operand.isConstant = true;
    }
    if (tensor->IsInput()) {
      const uint32_t width = custom ? GetCustomIOWidth(*custom, true, graphInputs++) : 0;
      const uint32_t others = operand.isGraphInput ? operand.customWidth : width;
      operand.customWidth = width == 0 || others == 0 ? 0 : std::max(width, others);
      operand.isGraphInput = true;
    }
    entry.inputs.push_back(tensor->GetId());
  }

  uint32_t graphOutputs = 0;
  for (const qir::OpResult& tensor : layer.GetOutputs()) {
    TensorEntry& result = AddTensor(tensor);
    result.producer = index;
    if (tensor.IsGraphOutput()) {
      result.isGraphOutput = true;
      if (custom) result.customWidth = GetCustomIOWidth(*custom, false, graphOutputs);
      ++graphOutputs;
    }
    entry.outputs.push_back(tensor.GetId());
  }
}

NetworkInfo::TensorEntry& NetworkInfo::AddTensor(const qir::Tensor& tensor) {
  TensorEntry& entry = tensors_[tensor.GetId()];
  if (!entry.tensor) {
    entry.tensor = &tensor;
    entry.shape = MakeShape(tensor.shape);
  }
  return entry;
}

bool NetworkInfo::AddProprietaryConst(int32_t layer, Id id, uint32_t size) {
  if (!GetLayer(layer)) {
    LogError("Add op proprietary const tensor failed! Layer index ({}) not found!", layer);
    return false;
  }
  const auto [entry, isNew] = tensors_.try_emplace(id);
  if (!isNew) {
    LogError("Add op proprietary const tensor failed! Tensor ID ({}) is existed!", id);
    return false;
  }
  entry->second.shape = {static_cast<int32_t>(size)};
  entry->second.lastUser = layer;
  entry->second.isConstant = true;
  layers_[layer].inputs.push_back(id);
  layers_[layer].proprietaryConsts.push_back(id);
  return true;
}

const NetworkInfo::LayerEntry& NetworkInfo::FindLayer(int32_t index) const {
  static const LayerEntry none;
  return static_cast<uint32_t>(index) < layers_.size() ? layers_[index] : none;
}
const NetworkInfo::TensorEntry& NetworkInfo::FindTensor(Id id) const {
  static const TensorEntry none;
  const auto found = tensors_.find(id);
  return found == tensors_.end() ? none : found->second;
}

const qir::Layer* NetworkInfo::GetLayer(int32_t index) const { return FindLayer(index).layer; }
int32_t NetworkInfo::GetLayerIndex(const qir::Layer* layer) const {
  const auto found = indices_.find(layer);
  return found == indices_.end() ? -1 : found->second;
}
const std::vector<Id>& NetworkInfo::GetLayerInputs(int32_t index) const {
  return FindLayer(index).inputs;
}
const std::vector<Id>& NetworkInfo::GetLayerOutputs(int32_t index) const {
  return FindLayer(index).outputs;
}
const std::vector<Id>& NetworkInfo::GetProprietaryConsts(int32_t index) const {
  return FindLayer(index).proprietaryConsts;
}

const qir::Tensor* NetworkInfo::GetTensor(Id id) const { return FindTensor(id).tensor; }
const Shape& NetworkInfo::GetShape(Id id) const { return FindTensor(id).shape; }
bool NetworkInfo::IsGraphInput(Id id) const { return FindTensor(id).isGraphInput; }
bool NetworkInfo::IsGraphOutput(Id id) const { return FindTensor(id).isGraphOutput; }
bool NetworkInfo::IsConstant(Id id) const { return FindTensor(id).isConstant; }
bool NetworkInfo::IsProprietaryConst(Id id) const {
  const TensorEntry& entry = FindTensor(id);
  return entry.isConstant && !entry.tensor;
}
bool NetworkInfo::IsIntermediate(Id id) const {
  const TensorEntry& entry = FindTensor(id);
  return !entry.isGraphInput && !entry.isGraphOutput && !entry.isConstant;
}
int32_t NetworkInfo::GetProducer(Id id) const { return FindTensor(id).producer; }
int32_t NetworkInfo::GetOwnerLayer(Id id) const {
  return IsConstant(id) ? FindTensor(id).lastUser : GetProducer(id);
}
const Shape& NetworkInfo::GetFullShape(Id id) const {
  const auto found = narrowed_.find(id);
  return found == narrowed_.end() ? GetShape(id) : found->second;
}

uint32_t GetCustomIOWidth(const qir::CustomBase& layer, bool isInput, uint32_t position) {
  // A caller's bytes: text, perhaps without a NUL.
  const std::vector<uint8_t>& data = layer.customData;
  const std::string text(data.begin(), std::find(data.begin(), data.end(), 0));
  const auto parameters = nlohmann::json::parse(text, nullptr, false);
  if (!parameters.is_object()) return 0;

  const std::string prefix = isInput ? "src" : "dst";
  std::vector<std::string> keys = {prefix + std::to_string(position + 1) + "_width", "width"};
  if (position == 0) keys.insert(keys.begin(), prefix + "_width");
  for (const std::string& key : keys) {
    const auto found = parameters.find(key);
    if (found == parameters.end() || !found->is_number_unsigned()) continue;
    const uint64_t width = found->get<uint64_t>();
    return std::in_range<int32_t>(width) ? width : 0;  // no row is longer
  }
  return 0;
}

KipuQuantInfo MakeQuantInfo(const qir::Shape& type) {
  if (!type.IsQuantized()) return {};
  if (!type.IsPerChannelQuantized()) return {false, {type.GetScale()}, {type.GetZeroPoint()}};
  return {true, type.quant.GetScales().vec(), type.quant.GetZeroPoints().vec()};
}

Shape MakeShape(const qir::Dimensions& dimensions) {
  if (dimensions.empty()) return {1};
  return Shape(dimensions.begin(), dimensions.end());
}

std::string GetReportName(const qir::Layer& layer) {
  if (const auto* custom = layer.As<qir::CustomBase>()) return custom->opName;
  if (layer.Is<qir::UnknownLayer>()) return layer.GetKindName();
  return layer.origin ? std::string(layer.origin->name) : "";
}

}  // namespace quiren::kipu
