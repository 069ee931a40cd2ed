#include "proprietary/backends/kipu/NetworkInfo.h"

#include <algorithm>
#include <nlohmann/json.hpp>
#include <utility>

#include "common/Log.h"

namespace quiren::kipu {

// Returns the shape of an image without the columns behind the first `width` ones. Returns
// std::nullopt if it has no such columns, or if `shape` isn't that of an image. Images have the
// dimensions HW or HWC.
static std::optional<Shape> NarrowImage(const Shape& shape, int32_t width) {
  constexpr size_t kWidth = 1;
  const bool isImage = shape.size() == 2 || shape.size() == 3;
  if (!isImage || shape[kWidth] <= width) return std::nullopt;
  Shape narrowed = shape;
  narrowed[kWidth] = width;
  return narrowed;
}

// Appends the id of the hardware semaphore that a WaitLayer or a WakeLayer has, if any.
static void AppendSemaphore(const qir::Layer& layer, std::vector<uint32_t>& semaphores) {
  const qir::AnnotationValue* id = layer.annotations.Find("HSEID");
  if (id) semaphores.push_back(static_cast<uint32_t>(id->integer));
}

// Collects what is known about the layers of the graph, their tensors, and the hardware semaphores
// that the graph waits for or sends.
NetworkInfo::NetworkInfo(const qir::Graph& graph) {
  for (const qir::Layer& layer : graph) {
    if (layer.Is<qir::WaitLayer>()) {
      AppendSemaphore(layer, waits_);
    } else if (layer.Is<qir::WakeLayer>()) {
      AppendSemaphore(layer, wakes_);
    } else if (!layer.Is<qir::OutputLayer>()) {
      AddLayer(layer);
    }
  }

  // Custom layers can say that only the first `dataWidth` columns of an image hold data.
  for (const auto& [id, tensor] : tensors_) {
    if (tensor.dataWidth == 0) continue;
    std::optional<Shape> narrowed =
        NarrowImage(tensor.shape, static_cast<int32_t>(tensor.dataWidth));
    if (narrowed) narrowedShapes_.emplace(id, std::move(*narrowed));
  }
}

// Gives the layer the next index, and collects what is known about its inputs and outputs.
void NetworkInfo::AddLayer(const qir::Layer& layer) {
  const int32_t index = layers_.size();
  indices_.emplace(&layer, index);
  layers_.emplace_back().layer = &layer;
  AddInputs(index);
  MarkGraphInputs(layer);
  AddOutputs(index);
}

// Returns whether `operand` is the last one of an operation for image processing, and constant. The
// operation finds this operand in its description (KipuOpDesc), and gets no tiles for it.
static bool IsPartOfDescription(const qir::Layer& layer, const qir::InputLink& operand) {
  const bool isLast = &operand == &layer.GetInputs().back();
  return layer.Is<qir::CVCommonLayer>() && isLast && operand.Get()->IsConstant();
}

// Collects the inputs of the layer with this index.
void NetworkInfo::AddInputs(int32_t index) {
  const qir::Layer& layer = *layers_[index].layer;
  for (const qir::InputLink& link : layer.GetInputs()) {
    const qir::Tensor* tensor = link.Get();
    const bool isLeftOut = !tensor || tensor->IsInvalid();  // only possible for an optional input
    if (isLeftOut) continue;

    TensorEntry& operand = AddTensor(*tensor);
    if (tensor->IsConstant()) operand.lastUser = index;
    // An output of the graph keeps all of its columns if a layer reads it, too.
    if (operand.isGraphOutput) operand.dataWidth = 0;

    // An operation can get a constant directly, in its description. Such a constant needs no
    // buffer, and `inputs` and `isConstant` are only for tensors with a buffer.
    if (IsPartOfDescription(layer, link)) continue;
    layers_[index].inputs.push_back(tensor->GetId());
    operand.isConstant = tensor->IsConstant();
  }
}

// Returns how many columns of a graph input or output the layer uses, or 0 for all columns.
// `position` is the index of this input among the graph inputs that the layer reads, or of this
// output among the graph outputs that the layer computes.
static uint32_t GetDataWidth(const qir::Layer& layer, bool isInput, uint32_t position) {
  // RemoveUnusedColumns also asks a BackendCustomLayer for its width, but this function doesn't.
  const bool canHaveWidth = layer.Is<qir::CommonCustomLayer, qir::CVCommonLayer>();
  return canHaveWidth ? GetCustomIOWidth(*layer.As<qir::CustomBase>(), isInput, position) : 0;
}

// Returns how many columns of an image are needed if one layer reads `a` columns and another one
// `b`. 0 stands for all columns.
static uint32_t CombineWidths(uint32_t a, uint32_t b) {
  const bool readsAllColumns = a == 0 || b == 0;
  return readsAllColumns ? 0 : std::max(a, b);
}

// Marks the graph inputs that the layer reads, and finds out how many of their columns hold data:
// the last columns of an image can be unused.
void NetworkInfo::MarkGraphInputs(const qir::Layer& layer) {
  uint32_t position = 0;  // among the graph inputs that the layer reads
  for (const qir::Tensor* tensor : layer.GetInputTensors()) {
    if (!tensor || !tensor->IsInput()) continue;
    const uint32_t width = GetDataWidth(layer, /*isInput=*/true, position);
    ++position;

    // If the input has been read before, keep all columns that any of its readers needs.
    TensorEntry& input = AddTensor(*tensor);
    const bool wasReadBefore = input.isGraphInput;
    input.dataWidth = wasReadBefore ? CombineWidths(input.dataWidth, width) : width;
    input.isGraphInput = true;
  }
}

// Collects the outputs of the layer with this index.
void NetworkInfo::AddOutputs(int32_t index) {
  const qir::Layer& layer = *layers_[index].layer;
  uint32_t position = 0;  // among the graph outputs that the layer computes
  for (const qir::OpResult& tensor : layer.GetOutputs()) {
    layers_[index].outputs.push_back(tensor.GetId());
    TensorEntry& result = AddTensor(tensor);
    result.producer = index;
    if (tensor.IsGraphOutput()) {
      result.isGraphOutput = true;
      // The last columns of an image can be unused.
      result.dataWidth = GetDataWidth(layer, /*isInput=*/false, position);
      ++position;
    }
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

// Adds a proprietary constant of `size` bytes, which the layer's operation has made for itself. The
// constant becomes the last input of the layer. Returns false and logs the reason if there is no
// such layer, or if the id is in use.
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

  // The graph has no tensor for this constant, so it counts as a list of bytes.
  entry->second.shape = {static_cast<int32_t>(size)};
  entry->second.lastUser = layer;
  entry->second.isConstant = true;
  layers_[layer].inputs.push_back(id);
  layers_[layer].proprietaryConsts.push_back(id);
  return true;
}

// FindLayer and FindTensor return `none` if there is no such entry. These two static objects are
// never destroyed, since other threads may still compile while the process ends.
const NetworkInfo::LayerEntry& NetworkInfo::FindLayer(int32_t index) const {
  static const LayerEntry& none = *new LayerEntry;
  return static_cast<uint32_t>(index) < layers_.size() ? layers_[index] : none;
}
const NetworkInfo::TensorEntry& NetworkInfo::FindTensor(Id id) const {
  static const TensorEntry& none = *new TensorEntry;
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
  const auto found = narrowedShapes_.find(id);
  return found == narrowedShapes_.end() ? GetShape(id) : found->second;
}

// Returns how many columns of an image are data, according to the parameters of the custom layer
// that reads or writes it. Returns 0 if they don't tell. `position` selects the parameter: 1, for
// example, stands for "src2_width" of an input, or "dst2_width" of an output.
uint32_t GetCustomIOWidth(const qir::CustomBase& layer, bool isInput, uint32_t position) {
  // The application provides the data. It should be JSON, with or without a NUL at the end.
  const std::vector<uint8_t>& data = layer.customData;
  const std::string text(data.begin(), std::find(data.begin(), data.end(), 0));
  const auto parameters = nlohmann::json::parse(text, nullptr, /*allow_exceptions=*/false);
  if (!parameters.is_object()) return 0;

  // Try the possible names of the width in this order: "src_width", "src1_width" and "width" for
  // position 0, "src2_width" and "width" for position 1. Outputs have "dst", not "src".
  const std::string prefix = isInput ? "src" : "dst";
  std::vector<std::string> keys = {prefix + std::to_string(position + 1) + "_width", "width"};
  if (position == 0) keys.insert(keys.begin(), prefix + "_width");
  for (const std::string& key : keys) {
    const auto found = parameters.find(key);
    if (found == parameters.end() || !found->is_number_unsigned()) continue;
    const uint64_t width = found->get<uint64_t>();
    return std::in_range<int32_t>(width) ? width : 0;  // no row has more than 2^31 - 1 elements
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
