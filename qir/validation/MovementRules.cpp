#include <sstream>

#include "qir/Dump.h"
#include "qir/LayerQueries.h"
#include "qir/validation/Checks.h"
#include "qir/validation/Rules.h"

namespace quiren::qir::validation {
namespace {

bool CheckTypesMatch(const Shape& input, const Shape& output) {
  return Require(IsTypeCompatible(input, output), kOutputTypeDiffers);
}

}  // namespace

bool Check(const ConcatLayer& layer) {
  const Shape& out = OutputShape(layer);
  if (!CheckHasInputs(layer) || !Require(out.GetRank() != 0, kOutputRank) ||
      !Require(layer.axis < out.GetRank(), "Axis should be less than input/output rank.")) {
    return false;
  }
  bool known = !layer.HasDynamicOutput();  // whether all extents so far are known
  uint64_t sum = 0;
  for (const InputLink& link : layer.GetInputs()) {
    const Shape& input = link.Get()->shape;
    known = known && !input.IsDynamic();
    if (!CheckTypesMatch(input, out) ||
        !Require(input.GetRank() == out.GetRank(), kOutputShapeDiffers) ||
        !Require(!known || WithoutAxis(input, layer.axis) == WithoutAxis(out, layer.axis),
                 "The dimensions except axis should be the same.")) {
      return false;
    }
    sum += input[layer.axis];
  }
  return Require(!known || sum == out[layer.axis],
                 "The size of the axis dimension mismatch for input and output.");
}

bool Check(const PackLayer& layer) {
  if (!CheckHasInputs(layer)) return false;
  const Shape &input = InputShape(layer), &out = OutputShape(layer);
  if (!Require(out.GetRank() == input.GetRank() + 1, kOutputRank)) return false;
  for (const InputLink& link : layer.GetInputs()) {
    const Shape& other = link.Get()->shape;
    if (!CheckTypesMatch(other, out) || !CheckSameQuantization(other, out) ||
        !Require(other.dims() == input.dims(), kInputShapesDiffer)) {
      return false;
    }
  }
  if (!Require(layer.axis < out.GetRank(), "Axis should be less than output rank")) return false;

  // The result has the axes of the inputs, and the new one between them.
  for (uint32_t i = 0; i < input.GetRank(); ++i) {
    const uint32_t j = i < layer.axis ? i : i + 1;
    if (out[j] != input[i]) {
      return Fail("The dimensions except packed axis should be the same i: {} -> {} j: {} -> {}", i,
                  input[i], j, out[j]);
    }
  }
  return true;
}

bool Check(const UnpackLayer& layer) {
  if (!CheckHasOutputs(layer)) return false;
  const Shape &input = InputShape(layer), &out = OutputShape(layer);
  if (!Require(input.GetRank() == out.GetRank() + 1, kOutputRank)) return false;
  for (const OpResult& result : layer.GetOutputs()) {
    if (!CheckTypesMatch(input, result.shape) || !CheckSameQuantization(input, result.shape) ||
        !Require(result.shape.dims() == out.dims(),
                 "Output dimensions should be equal to each other")) {
      return false;
    }
  }
  return Require(layer.axis < input.GetRank(), "Axis should be less than input rank") &&
         Require(WithoutAxis(input, layer.axis) == out.dims(),
                 "The dimensions except unpacked axis should be the same");
}

bool Check(const SplitLayer& layer) {
  return CheckHasOutputs(layer) && llvm::all_of(layer.GetOutputs(), [&](const OpResult& result) {
           return CheckTypesMatch(InputShape(layer), result.shape) &&
                  Require(!layer.equalSize || result.shape.dims() == OutputShape(layer).dims(),
                          "Tensor should be split into equal size") &&
                  CheckSameQuantization(InputShape(layer), result.shape);
         });
}

bool Check(const ReshapeLayer& layer) {
  const Shape &input = InputShape(layer), &out = OutputShape(layer);
  if (!CheckOutputTypeMatchesInput(layer)) return false;
  if (!out.IsDynamic() && !input.IsDynamic() &&
      input.GetNumElements64() != out.GetNumElements64()) {
    std::ostringstream text;
    PrintLayerAttributes(text, layer);
    return Fail("The size of input and output shapes must be the same.{}", text.str());
  }
  return CheckSameQuantization(input, out);
}

bool Check(const TransposeLayer& layer) {
  const Dimensions &input = InputShape(layer), &out = OutputShape(layer);
  const uint32_t rank = input.GetRank();
  // Returns true if the result has the input's extents in the order of the permutation.
  const auto isPermuted = [&] {
    Dimensions permuted;
    for (int32_t axis : GetInt32Values(layer, kPermutation)) {
      permuted.push_back(input[static_cast<size_t>(axis)]);
    }
    return MayBeEqual(permuted, out);
  };
  return CheckOutputTypeMatchesInput(layer) &&
         CheckInt32Vector(InputShape(layer, kPermutation), rank,
                          "The permutation should be 1-D tensor.",
                          "The permutation type should be int32.",
                          "The permutation size should be equal to input rank.") &&
         CheckHasValues(layer, kPermutation, rank) &&
         Require(IsPermutation(GetInt32Values(layer, kPermutation)),
                 "Given permutation is invalid") &&
         Require(out.GetRank() == rank, kOutputRank) &&
         Require(isPermuted(), kOutputShapeDiffers) &&
         CheckSameQuantization(InputShape(layer), OutputShape(layer));
}

bool Check(const TileLayer& layer) {
  const Shape &input = InputShape(layer), &out = OutputShape(layer);
  if (!CheckOutputTypeMatchesInput(layer) ||
      !CheckInt32Vector(InputShape(layer, kMultiples), input.GetRank(),
                        "Multiples is a 1-D tensor.", "Type of multiples should be int32.",
                        "Invalid multiples size.") ||
      !CheckSameQuantization(input, out)) {
    return false;
  }
  if (!AsConstant(layer.GetInput(kMultiples))) return true;
  if (!CheckHasValues(layer, kMultiples, input.GetRank()) ||
      !Require(out.GetRank() == input.GetRank(), kOutputRank)) {
    return false;
  }
  const auto multiples = GetInt32Values(layer, kMultiples);
  for (uint32_t i = 0; i < out.GetRank(); ++i) {
    if (!Require(multiples[i] >= 1, "multiples should be positive") ||
        !Require(uint64_t{input[i]} * multiples[i] == out[i],
                 "Output shape should be equal to input shape * multiples")) {
      return false;
    }
  }
  return true;
}

// Operand 0 holds the extents of the result, and operand 1 the value of its elements.
bool Check(const FillLayer& layer) {
  return CheckInt32Vector(InputShape(layer), OutputShape(layer).GetRank(),
                          "Rank of the dims should be 1.", "Type of the dims should be int32.",
                          "Dims size should be equal to the rank of output shape.") &&
         Require(InputShape(layer, 1).GetNumElements64() == 1, "Value should be a scalar.") &&
         CheckOutputTypeMatchesInput(layer, 1);
}

bool Check(const ReverseLayer& layer) {
  const int64_t rank = InputShape(layer).GetRank();
  return CheckOutputTypeMatchesInput(layer) &&
         Require(InputShape(layer, kAxes).GetRank() == 1, "The axis should be a 1-D tensor.") &&
         Require(InputShape(layer, kAxes).type == DataType::Int32,
                 "The axis type should be int32.") &&
         CheckHasValues(layer, kAxes, 1) &&
         Require(llvm::all_of(GetInt32Values(layer, kAxes),
                              [&](int32_t axis) { return -rank <= axis && axis < rank; }),
                 "Axis should be in the range [-rank(input), rank(input)).");
}

bool Check(const GatherLayer& layer) {
  return CheckOutputTypeMatchesInput(layer) &&
         Require(InputShape(layer, kIndices).type == DataType::Int32,
                 "The data type of indices should be Int32.");
}

bool Check(const ChannelShuffleLayer& layer) {
  return Require(InputShape(layer) == OutputShape(layer),
                 "Input shape should be equal to output shape.") &&
         Require(layer.axis < OutputShape(layer).GetRank() &&
                     IsMultiple(OutputShape(layer)[layer.axis], layer.numGroups),
                 "The size of output's axis dimension must be the multiple of groups' number.");
}

}  // namespace quiren::qir::validation
