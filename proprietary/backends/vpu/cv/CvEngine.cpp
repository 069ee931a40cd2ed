#include "proprietary/backends/vpu/cv/CvEngine.h"

#include <cstring>

#include "common/HwConfig.h"
#include "common/Log.h"

namespace quiren::vpu {
namespace {

// RecordOf<type>::Type is the parameter record of an operation.
template <CvOpType type>
struct RecordOf;
#define VPU_CV_OPERATION(number, name, Params) \
  template <>                                  \
  struct RecordOf<CvOpType::name> {            \
    using Type = Params;                       \
  };
#include "quiren/proprietary/vpu/CvOperations.def"

// The names of the operations, by CvOpType.
constexpr std::string_view kNames[] = {
#define VPU_CV_OPERATION(number, name, Params) #name,
#include "quiren/proprietary/vpu/CvOperations.def"
};

// A function of the type CvEngine::fill. Calls `fill`, which writes the parameter record of one
// operation, and copies that record into the command.
template <CvOpType type, bool (*fill)(const CvLayer&, typename RecordOf<type>::Type&)>
bool Fill(const CvLayer& layer, CvOperation& operation) {
  typename RecordOf<type>::Type params;
  static_assert(sizeof params <= sizeof operation.params);
  if constexpr (requires { params.structSize; }) params.structSize = sizeof params;
  if (!fill(layer, params)) return false;
  std::memcpy(operation.params, &params, sizeof params);
  return true;
}

}  // namespace

// Declares the functions that CvEngines.def names.
#define CV_ENGINE(name, checkTensors, checkParameters, fill, ...) \
  void checkTensors(CvChecks& checks);                            \
  void checkParameters(CvChecks& checks);                         \
  bool fill(const CvLayer& layer, RecordOf<CvOpType::name>::Type& params);
#include "proprietary/backends/vpu/cv/CvEngines.def"

namespace {

// Returns the engines of the operations on images. CvEngines.def has a row for each engine. A row
// ends with the names of the operation's mandatory parameters, which __VA_ARGS__ stands for.
const std::vector<CvEngine>& GetCvEngines() {
  // Never destroyed, since other threads may still compile while the process ends.
  static const auto& kEngines = *new std::vector<CvEngine>{
#define CV_ENGINE(name, checkTensors, checkParameters, fill, ...) \
  {CvOpType::name, checkTensors, checkParameters, Fill<CvOpType::name, fill>, {__VA_ARGS__}},
#include "proprietary/backends/vpu/cv/CvEngines.def"
  };
  return kEngines;
}

}  // namespace

// Returns the engine of the operation with this name, such as "qcv_Sobel": the functions that check
// the operation and make its parameter record. Returns nullptr, and logs an error, if the operation
// has no engine, or if this device's DSP can't run operations on images.
const CvEngine* FindCvEngine(std::string_view name) {
  if (!HwConfig::HasCvSupport()) {
    LogWarning("Skip CVEngineFactory initialization due to CV support is disabled");
  } else {
    for (const CvEngine& engine : GetCvEngines()) {
      if (kNames[static_cast<uint32_t>(engine.type)] == name) return &engine;
    }
  }
  LogError("CVEngineFactory: unsupported CV OP: {}", name);
  return nullptr;
}

// Returns whether the layer has all mandatory parameters of its operation. Logs an error for each
// that is missing.
bool HasMandatoryParams(const CvEngine& engine, const CvLayer& layer) {
  bool hasAll = true;
  for (const char* parameter : engine.mandatoryParameters) {
    if (layer.Has(parameter)) continue;
    LogError("{}: Missing mandatory parameter {}", layer.qirLayer.opName, parameter);
    hasAll = false;
  }
  return hasAll;
}

// Returns why the DSP can't run an operation on images, or an empty text if no check fails. `bank`
// is the size of the smaller bank of the DSP's memory.
std::string FindCvError(const qir::CVCommonLayer& layer, uint32_t bank) {
  const CvEngine* engine = FindCvEngine(layer.opName);
  const auto cvLayer = engine ? CvLayer::Read(layer, bank) : std::nullopt;
  if (!cvLayer) return fmt::format("Unimplemented CV OP {}", layer.opName);
  if (!HasMandatoryParams(*engine, *cvLayer)) return "Failed to verify CV json OP parameters. ";
  CvChecks checks(*cvLayer);
  engine->checkTensors(checks);
  if (checks.reasons.empty()) engine->checkParameters(checks);
  return checks.reasons;
}

}  // namespace quiren::vpu
