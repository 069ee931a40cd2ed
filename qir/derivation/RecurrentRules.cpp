#include "qir/derivation/Rules.h"

namespace quiren::qir::derivation {
namespace {

struct InputSizes {
  int64_t batch, units;
};

std::optional<InputSizes> GetSizes(const Layer& layer, Inputs in) {
  // Networks that couple input and forget gate have no weights for the input gate.
  const bool coupled = in[1].empty();
  const Dimensions &input = in[0], &weight = coupled ? in[2] : in[1];
  const std::string name = coupled ? "Input2ForgetWeight" : "Input2InputWeight";
  const bool fits = HasRank(layer, input, 2) && HasRank(layer, weight, 2, name + " rank") &&
                    Fixed(layer, "input shape", input) && Fixed(layer, name + " shape", weight) &&
                    Equal(layer, "input shape[1]", input[1], weight[1], name + " shape[1]");
  if (!fits) return std::nullopt;
  return InputSizes{input[0], weight[0]};
}

bool CheckOutputWeight(const Layer& layer, const Dimensions& weight) {
  return HasRank(layer, weight, 2, "Recurrent2OutputWeight rank") &&
         Fixed(layer, "Recurrent2OutputWeight shape", weight);
}

}  // namespace

Results Derive(const LSTMLayer& layer, Inputs in) {
  const auto sizes = GetSizes(layer, in);
  if (!sizes || !CheckOutputWeight(layer, in[8])) return std::nullopt;
  const auto [batch, units] = *sizes;
  const int64_t output = in[8][1];
  return Answer({{batch, 3 * units}, {batch, output}, {batch, units}, {batch, output}});
}

Results Derive(const QLSTMLayer& layer, Inputs in) {
  const auto sizes = GetSizes(layer, in);
  if (!sizes) return std::nullopt;
  return Answer({{sizes->batch, sizes->units}, {sizes->batch, sizes->units}});
}

Results Derive(const QLSTMV2Layer& layer, Inputs in) {
  const auto sizes = GetSizes(layer, in);
  if (!sizes || !CheckOutputWeight(layer, in[8])) return std::nullopt;
  const auto [batch, units] = *sizes;
  const int64_t output = in[8][1];
  return Answer({{batch, output}, {batch, units}, {batch, output}});
}

}  // namespace quiren::qir::derivation
