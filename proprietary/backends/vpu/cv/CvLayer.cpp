#include "proprietary/backends/vpu/cv/CvLayer.h"

#include <algorithm>
#include <limits>
#include <nlohmann/json.hpp>

#include "common/Arithmetic.h"
#include "common/Log.h"

namespace quiren::vpu {

// Reads the parameters of an operation, which the layer stores as the text of a JSON object.
// Returns std::nullopt, and logs an error, if there is no text or if it isn't valid JSON.
std::optional<CvLayer> CvLayer::Read(const qir::CVCommonLayer& layer, uint32_t bank) {
  const auto& bytes = layer.customData;
  if (bytes.empty()) {
    LogError("InitJson: empty custom op data storage");
    return std::nullopt;
  }
  CvLayer result(layer, bank);

  // The text ends at the first zero byte. If there is none, it ends where the data ends.
  const std::string text(bytes.begin(), std::find(bytes.begin(), bytes.end(), 0));
  try {
    const auto parameters = nlohmann::json::parse(text);
    if (!parameters.is_object()) return result;  // without any parameters
    // Keeps each parameter both as a number and as a boolean. The number is 0 if the parameter
    // isn't a number, and the boolean is false if it isn't a boolean.
    for (const auto& [name, value] : parameters.items()) {
      result.values_[name] = {value.is_number() ? value.get<double>() : 0,
                              value.is_boolean() && value.get<bool>()};
    }
  } catch (const nlohmann::json::exception& error) {
    LogError("{}: json parameters parsing error: {}", layer.opName, error.what());
    return std::nullopt;
  }
  return result;
}

int64_t CvLayer::operator[](const std::string& parameter) const {
  return SaturatingCast<int32_t>(Get(parameter).number);
}

float CvLayer::GetFloat(const std::string& parameter) const {
  constexpr double kLargest = std::numeric_limits<float>::max();
  return static_cast<float>(std::clamp(GetDouble(parameter), -kLargest, kLargest));
}

const qir::Shape* CvLayer::GetInput(uint32_t i) const {
  const qir::Tensor* tensor = i < qirLayer.GetNumInputs() ? qirLayer.GetInput(i) : nullptr;
  return tensor && !tensor->IsInvalid() ? &tensor->shape : nullptr;
}

const qir::Shape* CvLayer::GetOutput(uint32_t i) const {
  return i < qirLayer.GetNumOutputs() ? &qirLayer.GetOutput(i)->shape : nullptr;
}

CvLayer::Value CvLayer::Get(const std::string& parameter) const {
  const auto value = values_.find(parameter);
  return value == values_.end() ? Value() : value->second;
}

}  // namespace quiren::vpu
