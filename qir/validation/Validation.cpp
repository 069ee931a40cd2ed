#include "qir/Validation.h"

#include "qir/Dump.h"
#include "qir/LayerQueries.h"
#include "qir/validation/Checks.h"
#include "qir/validation/Rules.h"

namespace quiren::qir {
namespace {

// Checks that the layer has as many operands and results as its kind has in LayerKinds.def, and
// that no operand is nullptr, unless the kind has optional operands. The rules, passes and backends
// rely on that.
bool CheckLinks(const Layer& layer) {
  if (!HasExpectedLinks(layer)) {
    return validation::Fail("Unexpected number of inputs or results: {} and {}",
                            layer.GetNumInputs(), layer.GetNumOutputs());
  }
  // Accept missing operands of a composite here. They belong to its first layer, and ValidateLayer
  // checks that layer by itself.
  const bool mayLeaveOut = MayLeaveOutInputs(layer) || layer.Is<CompositeLayer>();
  return validation::Require(mayLeaveOut || !llvm::is_contained(layer.GetInputTensors(), nullptr),
                             "An input is missing");
}

}  // namespace

bool validation::Check(const CompositeLayer& layer) {
  bool valid = true;
  for (const Layer& part : layer.layers) valid &= ValidateLayer(part);
  return valid;
}

// Returns true if the layer follows the rules for its kind. Otherwise logs an error with its name.
// Most rules have already logged the cause by then.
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
