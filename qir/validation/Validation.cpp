#include "qir/Validation.h"

#include "qir/Dump.h"
#include "qir/validation/Checks.h"
#include "qir/validation/Rules.h"

namespace quiren::qir {
namespace {

// So that the rules, and all who come after them, may count on what the catalogue says.
bool CheckLinks(const Layer& layer) {
  static constexpr struct {
    uint32_t inputs, results;
  } kCounts[] = {
#define LAYER(id, name, family, inputs, results, params) {inputs, results},
#include "qir/LayerKinds.def"
  };
  if (layer.Is<CompositeLayer>()) return true;
  const auto expected = kCounts[static_cast<uint16_t>(layer.GetKind())];
  const bool countsFit =
      (expected.inputs == kAnyNumber || expected.inputs == layer.GetNumInputs()) &&
      (expected.results == kAnyNumber || expected.results == layer.GetNumOutputs());
  if (!countsFit) {
    return validation::Fail("Unexpected number of inputs or results: {} and {}",
                            layer.GetNumInputs(), layer.GetNumOutputs());
  }
  const bool mayLeaveOut = layer.Is<PadLayer, LSTMLayer, QLSTMV2Layer, CustomBase>();
  return validation::Require(mayLeaveOut || !llvm::is_contained(layer.GetInputTensors(), nullptr),
                             "An input is missing");
}

}  // namespace

bool validation::Check(const CompositeLayer& layer) {
  bool valid = true;
  for (const Layer& part : layer.layers) valid &= ValidateLayer(part);
  return valid;
}

bool ValidateLayer(const Layer& layer) {
  const bool valid = CheckLinks(layer) && Dispatch(layer, [](const auto& concrete) {
                       return validation::Check(concrete);
                     });
  if (!valid) {
    LogError("Invalid {}: check the messages above for the cause of the error",
             GetLayerLabel(layer));
  }
  return valid;
}

}  // namespace quiren::qir
