#include "tests/api/ways/Expectation.h"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>
#include <random>
#include <stdexcept>

#include "api/ModelTypes.h"
#include "api/mapping/ModelConverter.h"
#include "qir/Graph.h"
#include "tests/support/GraphRunner.h"

namespace quiren::test {
namespace {

// The largest rounding errors of floats, relative to the number that is rounded. Half precision has
// 11 significant bits. 32-bit floats have 24, but a result loses some of them if many numbers are
// added up, or if positions in an image are rounded first.
constexpr float kHalfError = 0x1p-10f, kFloatError = 0x1p-19f;
// Larger numbers are infinite in half precision, and smaller ones become 0.
constexpr float kLargestHalf = 65504, kSmallestHalf = 0x1p-24f;

// Returns the largest absolute value.
float FindLargest(const std::vector<float>& numbers) {
  float largest = 0;
  for (const float number : numbers) largest = std::max(largest, std::abs(number));
  return largest;
}

// Returns how far rounding can move an element of a layer's result. `largest` is the largest
// absolute value that is rounded.
float GetRoundingError(const qir::Shape& shape, float largest, bool isRelaxed) {
  if (shape.IsQuantized()) {
    // An 8-bit number can be off by one step, and a 16-bit number by more. Accelerators compute
    // some functions of quantised numbers in half precision.
    constexpr float kStepsOf16Bits = 64;
    const float steps = GetDataTypeSize(shape.type) == 2 ? kStepsOf16Bits : 1;
    return std::max(steps * shape.GetScale(), kHalfError * largest);
  }
  if (shape.type == qir::DataType::Int32) {
    constexpr float kLargestExact = 0x1p24f;  // the floats of GraphRunner hold all smaller integers
    return largest > kLargestExact ? INFINITY : 0;
  }
  if (!IsFloat(shape.type)) return 0;
  if (shape.type == qir::DataType::Float32 && !isRelaxed) return kFloatError * largest;
  if (largest > kLargestHalf) return INFINITY;
  return kHalfError * largest + kSmallestHalf;
}

// Returns whether the layer only copies elements to other places, which needs no rounding.
bool OnlyMovesElements(const qir::Layer& layer) {
  if (layer.Is<qir::ConcatLayer>()) {
    return llvm::all_of(layer.GetInputTensors(), [&](const qir::Tensor* input) {
      return HasSameQuantization(input->shape, layer.GetOutput()->shape);
    });
  }
  const bool keepsScale = layer.GetNumInputs() != 0 &&
                          HasSameQuantization(layer.GetInput(0)->shape, layer.GetOutput()->shape);
  return keepsScale &&
         layer.Is<qir::ReshapeLayer, qir::TransposeLayer, qir::SliceLayer, qir::StridedSliceLayer,
                  qir::SplitLayer, qir::PadLayer, qir::MirrorPadLayer, qir::GatherLayer,
                  qir::TileLayer, qir::DepthToSpaceLayer, qir::SpaceToDepthLayer,
                  qir::BatchToSpaceLayer, qir::SpaceToBatchLayer, qir::ReverseLayer,
                  qir::UnpackLayer, qir::ChannelShuffleLayer, qir::IdentityLayer>();
}

// Returns whether accelerators may compute different numbers because the network has
// - numbers of a quantised type without a scale,
// - a float that is NaN, or becomes infinite or 0 in half precision,
// - integers with a scale that aren't constant.
bool HasUnclearNumber(const Network& network) {
  return std::ranges::any_of(network.operands, [](const Operand& operand) {
    if (operand.model) return HasUnclearNumber(*operand.model);
    const OperandTypeInfo* info = FindOperandType(operand.type);
    const qir::DataType type = info ? info->dataType : qir::DataType::Invalid;
    const bool hasScale = operand.scale != 0 || !operand.channelScales.empty();
    if (qir::IsQuantized(type) && !hasScale) return true;
    if (operand.value.empty()) return type == qir::DataType::Int32 && hasScale;
    if (!IsFloat(type)) return false;
    return !std::ranges::all_of(Decode(operand, operand.value), [](float number) {
      const float size = std::abs(number);
      return size == 0 || (size >= kSmallestHalf && size <= kLargestHalf);
    });
  });
}

// Returns whether the layer is a convolution or an LSTM with such a large bias that its sums may
// overflow. The sums are integers, whose scale is that of the input times that of the weights. They
// have 32 bits if the input has 8-bit numbers, and more bits if it has 16-bit numbers.
bool SumsMayOverflow(const qir::Layer& layer, GraphRunner& runner) {
  if (!layer.Is<qir::ConvolutionBase, qir::QLSTMLayer>()) return false;
  if (GetDataTypeSize(layer.GetInput(0)->shape.type) != 1) return false;
  constexpr float kLargeBias = 0x1p26;
  const float scale = layer.GetInput(0)->shape.GetScale() * layer.GetInput(1)->shape.GetScale();
  return llvm::any_of(layer.GetInputTensors(), [&](const qir::Tensor* operand) {
    return operand->shape.type == qir::DataType::Int32Symmetric &&
           FindLargest(runner.Get(*operand)) > scale * kLargeBias;
  });
}

// Returns whether the layer is a convolution of quantised numbers whose bias lacks a scale. Some
// accelerators then suppose the scale that the bias should have.
bool LacksScaleOfBias(const qir::Layer& layer) {
  return layer.Is<qir::ConvolutionBase>() && layer.GetInput(0)->shape.IsQuantized() &&
         llvm::any_of(layer.GetInputTensors(), [](const qir::Tensor* operand) {
           return operand->shape.type == qir::DataType::Int32;
         });
}

// Returns whether the layer computes roots or quotients of numbers that rounding may turn into 0 or
// negative ones.
bool MayReadPole(const qir::Layer& layer, GraphRunner& runner) {
  const bool hasRoot = layer.Is<qir::SqrtLayer, qir::RSqrtLayer>();
  if (!hasRoot && !layer.Is<qir::ElementWiseDivLayer>()) return false;
  const qir::Tensor& operand = *layer.GetInput(hasRoot ? 0 : 1);
  const float margin = operand.shape.IsQuantized() ? 2 * operand.shape.GetScale() : kHalfError;
  return llvm::any_of(runner.Get(operand), [&](float number) {
    return (hasRoot ? number : std::abs(number)) <= margin;
  });
}

// Returns whether nothing is known about one of the layer's operands.
bool ReadsUndefined(const qir::Layer& layer, GraphRunner& runner) {
  return llvm::any_of(layer.GetInputTensors(), [&](const qir::Tensor* operand) {
    if (operand->IsInvalid()) return false;
    const std::vector<float>& numbers = runner.Get(*operand);
    return !numbers.empty() && llvm::all_of(numbers, [](float n) { return std::isnan(n); });
  });
}

// Returns whether the layer casts quantised numbers to another quantised type. What becomes of
// those that it can't hold depends on the accelerator.
bool CastsBetweenIntegers(const qir::Layer& layer) {
  return layer.Is<qir::CastLayer>() && layer.GetInput(0)->shape.IsQuantized() &&
         layer.GetOutput()->shape.IsQuantized();
}

}  // namespace

// Computes the graph that the library makes of the network, before any pass changes it.
class Expectation::ReferenceNetwork {
 public:
  ReferenceNetwork(const Network& network, const Buffers& buffers)
      : model_(MakeModel(network)), isRelaxed_(network.isRelaxed) {
    isValid_ = ConvertModel(*model_.get(), /*allowUnknown=*/false, context_.GetModule());
    for (size_t i = 0; i < buffers.size(); ++i) {
      inputs_.push_back(test::Decode(network.operands[network.inputs[i]], buffers[i]));
    }
  }

  // Returns whether the library accepts the network.
  bool IsValid() const { return isValid_; }
  const qir::Graph& GetGraph() { return *context_.GetModule().GetMainGraph(); }

  // Returns the outputs. Throws if GraphRunner can't compute a layer.
  Numbers Compute(Errors errors) {
    rounds_ = errors != Errors::kNone;
    hasErrors_ = errors == Errors::kRandom;
    return Compute(GetGraph(), rounds_ ? RoundInputs() : inputs_);
  }

 private:
  // Rounds a tensor's numbers to those that an accelerator can hold. If the network is relaxed, it
  // may hold Float32 in half precision. Different numbers can become equal, which matters to
  // operations such as an EQUAL or an ARGMAX.
  void Round(qir::Shape shape, std::vector<float>& numbers) const {
    if (shape.type == qir::DataType::Float32 && isRelaxed_) shape.type = qir::DataType::Float16;
    GraphRunner::Round(shape, numbers);
  }
  // Returns the inputs with rounded floats. Quantised inputs are multiples of their scales already.
  Numbers RoundInputs() {
    Numbers rounded = inputs_;
    for (size_t i = 0; i < rounded.size(); ++i) {
      const qir::Shape& shape = GetGraph().inputs[i]->shape;
      if (IsFloat(shape.type)) Round(shape, rounded[i]);
    }
    return rounded;
  }
  void RoundResults(const qir::Layer& layer, GraphRunner& runner) const {
    for (const qir::OpResult& result : layer.GetOutputs()) Round(result.shape, runner.Get(result));
  }

  Numbers Compute(const qir::Graph& graph, const Numbers& inputs) {
    GraphRunner runner =
        hasErrors_ ? GraphRunner(GraphRunner::Functions::kInLines, GraphRunner::Pixels::kJustBefore)
                   : GraphRunner();
    for (size_t i = 0; i < graph.inputs.size(); ++i) runner.Set(*graph.inputs[i], inputs.at(i));
    for (const qir::Layer& layer : graph) {
      if (layer.GetNumOutputs() == 0) continue;
      if (layer.Is<qir::CustomBase>()) {
        throw std::invalid_argument("only vendors know what their operations compute");
      }
      if (const auto* controlFlow = layer.As<qir::ControlFlowBase>()) {
        const Numbers results = ComputeControlFlow(*controlFlow, runner);
        for (uint32_t i = 0; i < layer.GetNumOutputs(); ++i) {
          runner.Set(*layer.GetOutput(i), results.at(i));
        }
        continue;
      }
      // Where several pixels are the largest, accelerators choose different ones.
      if (hasErrors_ && layer.Is<qir::HeatmapMaxKeyLayer>()) {
        AddErrors(runner.Get(*layer.GetInput(0)), kHalfError);
      }
      // A normalisation subtracts a rounded mean, and divides by a deviation that can be tiny.
      if (hasErrors_ && layer.Is<qir::InstanceNormLayer>()) {
        const qir::Shape& shape = layer.GetInput(0)->shape;
        std::vector<float>& input = runner.Get(*layer.GetInput(0));
        const float error = GetRoundingError(shape, FindLargest(input), isRelaxed_);
        if (IsFloat(shape.type)) AddErrors(input, error);
      }
      runner.Compute(layer);
      if (layer.Is<qir::CastLayer, qir::ElementWiseDivLayer>()) RoundToIntegers(layer, runner);
      if (hasErrors_ && !OnlyMovesElements(layer)) AddErrors(layer, runner);
      if (rounds_) RoundResults(layer, runner);
      // Any output is right if the result isn't defined, such as a sum after an overflow. Unlike
      // infinity, NaN stays what it is if a later layer cuts off large numbers.
      const bool isUndefined =
          hasErrors_ && (SumsMayOverflow(layer, runner) || LacksScaleOfBias(layer) ||
                         CastsBetweenIntegers(layer) || MayReadPole(layer, runner) ||
                         ReadsUndefined(layer, runner));
      if (isUndefined) {
        for (const qir::OpResult& result : layer.GetOutputs()) {
          std::ranges::fill(runner.Get(result), NAN);
        }
      }
    }
    Numbers outputs;
    for (const qir::OutputLayer* output : graph.outputs) {
      outputs.push_back(runner.Get(*output->GetInput(0)));
    }
    return outputs;
  }

  // Returns the results of an If or While layer.
  Numbers ComputeControlFlow(const qir::ControlFlowBase& layer, GraphRunner& runner) {
    Numbers inputs;
    for (const qir::InputLink& link : layer.GetInputs()) inputs.push_back(runner.Get(*link.Get()));
    const qir::Graph& first = *layer.subgraphs.first.Get();
    const qir::Graph& second = *layer.subgraphs.second.Get();
    if (layer.Is<qir::IfLayer>()) {
      const bool condition = inputs[0].at(0) != 0;
      inputs.erase(inputs.begin());
      return Compute(condition ? first : second, inputs);
    }
    // The first graph of a loop is its condition, and the second one its body. The results of the
    // body replace the first inputs of the next round.
    constexpr int kMostRounds = 100;
    for (int round = 0; Compute(first, inputs).at(0).at(0) != 0; ++round) {
      if (round == kMostRounds) throw std::invalid_argument("a loop doesn't end");
      std::ranges::copy(Compute(second, inputs), inputs.begin());
    }
    return inputs;
  }

  // Rounds the result of a cast or a division if it has integers, since GraphRunner leaves their
  // fractions. A cast rounds towards 0, and a division down.
  void RoundToIntegers(const qir::Layer& layer, GraphRunner& runner) {
    const qir::Tensor& result = *layer.GetOutput();
    if (result.shape.type != qir::DataType::Int32) return;
    // Because of rounding, a float that should be 7 can be a bit smaller, and become 6.
    const bool hasErrors = hasErrors_ && IsFloat(layer.GetInput(0)->shape.type);
    for (float& number : runner.Get(result)) {
      if (hasErrors) number *= random_() % 2 ? 1 + kFloatError : 1 - kFloatError;
      number = layer.Is<qir::CastLayer>() ? std::trunc(number) : std::floor(number);
    }
  }

  // Returns the largest absolute value that an accelerator may round while it computes `numbers`, a
  // result of the layer.
  float FindLargestRounded(const qir::Layer& layer, const std::vector<float>& numbers,
                           GraphRunner& runner) {
    if (layer.GetNumInputs() == 0 || layer.GetInput(0)->IsInvalid()) return FindLargest(numbers);
    // The numbers of the input can be larger than the result. For example, an accelerator computes
    // a mean dimension by dimension.
    const std::vector<float>& input = runner.Get(*layer.GetInput(0));
    float largest = std::max(FindLargest(input), FindLargest(numbers));
    // A sum can be larger before the last dimension is added up.
    if (layer.Is<qir::SumLayer>() && !numbers.empty()) {
      const float addends = input.size() / numbers.size();
      largest = std::max(largest, FindLargest(input) * std::sqrt(addends));
    }
    // A normalisation also multiplies the error of the mean that it subtracts.
    if (layer.Is<qir::InstanceNormLayer>()) {
      largest *= std::max(1.0f, FindLargest(runner.Get(*layer.GetInput(1))));
    }
    return largest;
  }

  // Adds a random rounding error to each element of the layer's results.
  void AddErrors(const qir::Layer& layer, GraphRunner& runner) {
    for (const qir::OpResult& result : layer.GetOutputs()) {
      std::vector<float>& numbers = runner.Get(result);
      const float largest = FindLargestRounded(layer, numbers, runner);
      float error = GetRoundingError(result.shape, largest, isRelaxed_);
      // A resize also rounds the positions of its pixels, which matters where neighbours differ.
      constexpr float kMostPositionErrors = 8;
      if (layer.Is<qir::ResizeBase>()) error *= kMostPositionErrors;
      // Means and resized images are first rounded to multiples of the input's scale.
      if (layer.Is<qir::MeanLayer, qir::Pool2DBase, qir::Pool3DBase, qir::ResizeBase>() &&
          layer.GetInput(0)->shape.IsQuantized()) {
        error += layer.GetInput(0)->shape.GetScale();
      }
      AddErrors(numbers, error);
    }
  }
  // Adds a random error to each number. `error` is the largest one. Half of the time, all numbers
  // get the same: their errors can have one cause, such as a rounded mean, and add up in a sum.
  void AddErrors(std::vector<float>& numbers, float error) {
    const auto draw = [&] {
      constexpr int kSteps = 1000;  // between no error and the largest one
      const int steps = static_cast<int>(random_() % (2 * kSteps + 1)) - kSteps;
      return error * steps / kSteps;
    };
    const bool areEqual = random_() % 2 == 0;
    const float common = draw();
    for (float& number : numbers) number += areEqual ? common : draw();
  }

  const Model model_;
  qir::Context context_;
  const bool isRelaxed_;
  bool isValid_;
  Numbers inputs_;
  bool rounds_ = false;     // whether numbers are rounded to those that an accelerator can hold
  bool hasErrors_ = false;  // whether results also have random errors
  std::mt19937 random_{1};
};

Expectation::Expectation(const Network& network, const Buffers& inputs)
    : network_(network), referenceNetwork_(std::make_unique<ReferenceNetwork>(network, inputs)) {
  if (!referenceNetwork_->IsValid() || HasUnclearNumber(network)) return;
  try {
    reference_ = referenceNetwork_->Compute(Errors::kNone);
  } catch (const std::exception&) {  // GraphRunner lacks an operation
    return;
  }
  // In half precision, even elements that are only moved can be rounded. Quantised ones keep their
  // integers, but the scales of an input and an output may differ by a rounding error.
  const auto& outputs = referenceNetwork_->GetGraph().outputs;
  for (size_t i = 0; i < reference_.size(); ++i) {
    const qir::Shape& shape = outputs[i]->GetInput(0)->shape;
    const float largest = FindLargest(reference_[i]);
    tolerances_.push_back(shape.IsQuantized()
                              ? kFloatError * largest
                              : GetRoundingError(shape, largest, network.isRelaxed));
  }
  constexpr int kFirstRuns = 4;
  MeasureErrors(Errors::kRounding, /*runs=*/1);
  MeasureErrors(Errors::kRandom, kFirstRuns);
}

Expectation::~Expectation() = default;

void Expectation::MeasureErrors(Errors errors, int runs) {
  for (; runs != 0; --runs) {
    Numbers moved;
    try {
      moved = referenceNetwork_->Compute(errors);
    } catch (const std::exception&) {  // because of the errors, a loop doesn't end
      std::ranges::fill(tolerances_, INFINITY);
      return;
    }
    for (size_t i = 0; i < moved.size(); ++i) {
      for (size_t j = 0; j < moved[i].size(); ++j) {
        const float distance = std::abs(moved[i][j] - reference_[i][j]);
        // If an element isn't a finite number, any output is right.
        tolerances_[i] = std::isfinite(distance) ? std::max(tolerances_[i], distance) : INFINITY;
      }
    }
  }
}

Expectation::Numbers Expectation::Decode(const Buffers& outputs) const {
  Numbers numbers;
  for (size_t i = 0; i < outputs.size(); ++i) {
    numbers.push_back(test::Decode(network_.operands[network_.outputs[i]], outputs[i]));
  }
  return numbers;
}

std::string Expectation::Compare(const Buffers& outputs) {
  return CompareNumbers(Decode(outputs), reference_);
}
std::string Expectation::Compare(const Buffers& outputs, const Buffers& others) {
  return CompareNumbers(Decode(outputs), Decode(others));
}

std::string Expectation::CompareNumbers(const Numbers& numbers, const Numbers& others) {
  const std::string difference = FindDifference(numbers, others);
  if (difference.empty()) return {};
  // An operation such as a comparison can turn a small error into a large one, but rarely does. Try
  // many more random errors before the difference counts.
  constexpr int kMoreRuns = 300;
  MeasureErrors(Errors::kRandom, kMoreRuns);
  return FindDifference(numbers, others);
}

std::string Expectation::FindDifference(const Numbers& numbers, const Numbers& others) const {
  for (size_t i = 0; i < numbers.size(); ++i) {
    // Real rounding errors can add up more than the random ones have.
    constexpr float kMargin = 3;
    const float allowed = kMargin * tolerances_[i];
    for (size_t j = 0; j < numbers[i].size(); ++j) {
      const float number = numbers[i][j], other = others[i][j];
      if (number == other || std::abs(number - other) <= allowed || std::isinf(allowed)) continue;
      return fmt::format("output {} has {} at {}, not {} (rounding explains {})", i, number, j,
                         other, allowed);
    }
  }
  return {};
}

}  // namespace quiren::test
