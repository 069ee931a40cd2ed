#include <set>
#include <sstream>

#include "qir/Dump.h"
#include "qir/LayerQueries.h"
#include "qir/validation/Checks.h"
#include "qir/validation/Rules.h"

// The rules for layers that join, split, reshape, reorder or repeat tensors.

namespace quiren::qir::validation {
namespace {

bool CheckTypesMatch(const Shape& input, const Shape& output) {
  return Require(IsTypeCompatible(input, output), kOutputTypeDiffers);
}

// Returns true if `out` has the extents of `input` in the order of `permutation`, as far as they
// are known. The permutation must hold each axis of `input` once.
bool HasPermutedExtents(const Dimensions& out, const Dimensions& input,
                        llvm::ArrayRef<int32_t> permutation) {
  Dimensions permuted;
  for (int32_t axis : permutation) permuted.push_back(input[static_cast<size_t>(axis)]);
  return MayBeEqual(permuted, out);
}

// Returns true if `axes` names no axis twice. For a tensor of rank 2, -1 and 1 are the same axis.
bool AreAxesDifferent(int64_t rank, llvm::ArrayRef<int32_t> axes) {
  std::set<int64_t> seen;
  return llvm::all_of(
      axes, [&](int64_t axis) { return seen.insert(axis < 0 ? axis + rank : axis).second; });
}

}  // namespace

// Checks a layer whose operands follow each other in the result, along `layer.axis`.
bool Check(const ConcatLayer& layer) {
  const Shape& out = OutputShape(layer);
  if (!CheckHasInputs(layer) || !Require(out.GetRank() != 0, kOutputRank) ||
      !Require(layer.axis < out.GetRank(), "Axis should be less than input/output rank.")) {
    return false;
  }

  // Add up the extents of the operands along the axis. All their other extents must be those of the
  // result, but that is checked only until a tensor with a dynamic extent is found.
  bool known = !layer.HasDynamicOutput();  // whether all extents so far are known
  uint64_t sum = 0;                        // of the operands' extents along the axis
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

// Checks a layer whose result has a new axis, along which its operands follow each other. The
// operands must all have the same extents.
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

  // The other axes of the result, in front of the new one and behind it, must be those of the
  // operands.
  for (uint32_t i = 0; i < input.GetRank(); ++i) {
    const uint32_t j = i < layer.axis ? i : i + 1;
    if (out[j] != input[i]) {
      return Fail("The dimensions except packed axis should be the same i: {} -> {} j: {} -> {}", i,
                  input[i], j, out[j]);
    }
  }
  return true;
}

// Checks a layer that cuts its input along an axis into parts with the extent 1. The results don't
// have this axis any more.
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
                 "The dimensions except unpacked axis should be the same") &&
         Require(layer.GetNumOutputs() <= input[layer.axis], "There are too many results");
}

bool Check(const SplitLayer& layer) {
  return CheckHasOutputs(layer) &&
         Require(layer.axis < InputShape(layer).GetRank(), "Axis should be less than input rank") &&
         llvm::all_of(layer.GetOutputs(), [&](const OpResult& result) {
           return CheckTypesMatch(InputShape(layer), result.shape) &&
                  Require(!layer.equalSize || result.shape.dims() == OutputShape(layer).dims(),
                          "Tensor should be split into equal size") &&
                  CheckSameQuantization(InputShape(layer), result.shape);
         });
}

// Checks a layer whose result has the elements of the input, but other extents.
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

// Checks a layer that changes the order of the axes: axis i of the result is the axis
// `permutation[i]` of the input. The permutation is a constant operand.
bool Check(const TransposeLayer& layer) {
  const Shape &input = InputShape(layer), &out = OutputShape(layer);
  const uint32_t rank = input.GetRank();
  if (!CheckOutputTypeMatchesInput(layer) ||
      !CheckInt32Vector(InputShape(layer, kPermutation), rank,
                        "The permutation should be 1-D tensor.",
                        "The permutation type should be int32.",
                        "The permutation size should be equal to input rank.") ||
      !CheckHasValues(layer, kPermutation, rank)) {
    return false;
  }

  const auto permutation = GetInt32Values(layer, kPermutation);
  return Require(IsPermutation(permutation), "Given permutation is invalid") &&
         Require(out.GetRank() == rank, kOutputRank) &&
         Require(HasPermutedExtents(out, input, permutation), kOutputShapeDiffers) &&
         CheckSameQuantization(input, out);
}

// Checks a layer that repeats its input `multiples[i]` times along each axis i.
bool Check(const TileLayer& layer) {
  const Shape &input = InputShape(layer), &out = OutputShape(layer);
  if (!CheckOutputTypeMatchesInput(layer) ||
      !CheckInt32Vector(InputShape(layer, kMultiples), input.GetRank(),
                        "Multiples is a 1-D tensor.", "Type of multiples should be int32.",
                        "Invalid multiples size.") ||
      !CheckSameQuantization(input, out)) {
    return false;
  }

  // If the multiples aren't constant, the extents of the result can't be checked.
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

// Checks a layer whose result has the same value everywhere. Operand 0 holds the extents of the
// result, and operand 1 the value.
bool Check(const FillLayer& layer) {
  return CheckInt32Vector(InputShape(layer), OutputShape(layer).GetRank(),
                          "Rank of the dims should be 1.", "Type of the dims should be int32.",
                          "Dims size should be equal to the rank of output shape.") &&
         Require(InputShape(layer, 1).GetNumElements64() == 1, "Value should be a scalar.") &&
         CheckOutputTypeMatchesInput(layer, 1);
}

// Checks a layer that reverses the order of elements along some axes. A negative axis counts from
// the end. An axis mustn't be reversed twice: that would be the old order, but is surely a mistake.
bool Check(const ReverseLayer& layer) {
  const int64_t rank = InputShape(layer).GetRank();
  return CheckOutputTypeMatchesInput(layer) &&
         Require(InputShape(layer, kAxes).GetRank() == 1, "The axis should be a 1-D tensor.") &&
         Require(InputShape(layer, kAxes).type == DataType::Int32,
                 "The axis type should be int32.") &&
         CheckHasValues(layer, kAxes, 1) &&
         Require(llvm::all_of(GetInt32Values(layer, kAxes),
                              [&](int32_t axis) { return HasAxis(rank, axis); }),
                 "Axis should be in the range [-rank(input), rank(input)).") &&
         Require(AreAxesDifferent(rank, GetInt32Values(layer, kAxes)),
                 "No axis should be given twice.");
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
