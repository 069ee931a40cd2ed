#include "qir/derivation/Rules.h"

namespace quiren::qir::derivation {
namespace {

// Positions of operands. The last one is only read for LSTMLayer and QLSTMV2Layer.
constexpr uint32_t kInput2InputWeight = 1, kInput2ForgetWeight = 2, kRecurrent2OutputWeight = 8;

struct InputSizes {
  int64_t batch;
  int64_t units;  // the size of the cell state
};

// Returns the batch size and the number of units of an LSTM. Returns std::nullopt if its input and
// its weights don't fit together, or if one of their extents is dynamic. The input has the extents
// {batch, features}, and the weights for the input have {units, features}.
std::optional<InputSizes> GetSizes(const Layer& layer, InputExtents inputs) {
  // An LSTM that couples the input gate with the forget gate has no weights for the input gate.
  const bool coupled = inputs[kInput2InputWeight].empty();
  const Dimensions& input = inputs[0];
  const Dimensions& weight = inputs[coupled ? kInput2ForgetWeight : kInput2InputWeight];
  const std::string name = coupled ? "Input2ForgetWeight" : "Input2InputWeight";
  const bool fits = CheckRank(layer, input, 2) && CheckRank(layer, weight, 2, name + " rank") &&
                    CheckNotDynamic(layer, "input shape", input) &&
                    CheckNotDynamic(layer, name + " shape", weight) &&
                    CheckEqual(layer, "input shape[1]", input[1], weight[1], name + " shape[1]");
  if (!fits) return std::nullopt;
  return InputSizes{/*batch=*/input[0], /*units=*/weight[0]};
}

// Checks that the weights by which the previous output goes into the output gate are a matrix with
// known extents. The callers take the size of the output from the second extent.
bool CheckOutputWeight(const Layer& layer, const Dimensions& weight) {
  return CheckRank(layer, weight, 2, "Recurrent2OutputWeight rank") &&
         CheckNotDynamic(layer, "Recurrent2OutputWeight shape", weight);
}

}  // namespace

// The results are a scratch buffer, the new output state, the new cell state and the output.
ResultExtents DeriveExtents(const LSTMLayer& layer, InputExtents inputs) {
  const auto sizes = GetSizes(layer, inputs);
  const Dimensions& outputWeight = inputs[kRecurrent2OutputWeight];
  if (!sizes || !CheckOutputWeight(layer, outputWeight)) return std::nullopt;
  const auto [batch, units] = *sizes;
  const int64_t output = outputWeight[1];
  return MakeResults({{batch, 3 * units}, {batch, output}, {batch, units}, {batch, output}});
}

// The results are the new cell state and the output.
ResultExtents DeriveExtents(const QLSTMLayer& layer, InputExtents inputs) {
  const auto sizes = GetSizes(layer, inputs);
  if (!sizes) return std::nullopt;
  return MakeResults({{sizes->batch, sizes->units}, {sizes->batch, sizes->units}});
}

// The results are the new output state, the new cell state and the output.
ResultExtents DeriveExtents(const QLSTMV2Layer& layer, InputExtents inputs) {
  const auto sizes = GetSizes(layer, inputs);
  const Dimensions& outputWeight = inputs[kRecurrent2OutputWeight];
  if (!sizes || !CheckOutputWeight(layer, outputWeight)) return std::nullopt;
  const auto [batch, units] = *sizes;
  const int64_t output = outputWeight[1];
  return MakeResults({{batch, output}, {batch, units}, {batch, output}});
}

}  // namespace quiren::qir::derivation
