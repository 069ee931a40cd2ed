#include <algorithm>

#include "qir/derivation/Rules.h"

// The extents of the results of layers that join, split, reshape, reorder, cut or pad tensors.

namespace quiren::qir::derivation {

using validation::IsPermutation;
using validation::WithoutAxis;

namespace {

bool HaveEqualRanks(InputExtents inputs) {
  return llvm::all_of(
      inputs, [&](const Dimensions& dims) { return dims.GetRank() == inputs[0].GetRank(); });
}

// Returns true if all extents are the same for all operands, except those along `axis`.
bool AreEqualWithoutAxis(InputExtents inputs, uint32_t axis) {
  const Dimensions expected = WithoutAxis(inputs[0], axis);
  return llvm::all_of(inputs,
                      [&](const Dimensions& dims) { return WithoutAxis(dims, axis) == expected; });
}

// Checks that no operand has a dynamic extent.
bool CheckNoneDynamic(const Layer& layer, InputExtents inputs) {
  return llvm::all_of(
      inputs, [&](const Dimensions& dims) { return CheckNotDynamic(layer, "input shape", dims); });
}

// Checks that the input has this axis, and that its extent there is known. `axisName` is what the
// error calls the axis.
bool CheckExtentIsKnown(const Layer& layer, const Dimensions& input, uint32_t axis,
                        std::string_view axisName = "axis") {
  return CheckGreater(layer, "input rank", input.GetRank(), axis, axisName) &&
         CheckNotDynamicAt(layer, "input dimensions", input, axis);
}

// Checks that there are operands, that their extents are known, and that these differ only along
// the axis at which the operands are joined.
bool CheckCanBeJoined(const ConcatLayer& layer, InputExtents inputs) {
  return CheckGreater(layer, "number of inputs", inputs.size(), 0) &&
         Require(HaveEqualRanks(inputs), "Inputs to concat should have the same ranks.") &&
         CheckNoneDynamic(layer, inputs) &&
         CheckSmaller(layer, "concat axis", layer.axis, inputs[0].GetRank(), "input rank") &&
         Require(AreEqualWithoutAxis(inputs, layer.axis),
                 "Inputs to concat should have the same dimensions except concat axis.");
}

// Checks that there are operands, and that all have the same extents.
bool CheckAreEqual(const PackLayer& layer, InputExtents inputs) {
  return CheckGreater(layer, "number of inputs", inputs.size(), 0) &&
         Require(HaveEqualRanks(inputs), "inputs to pack should have the same ranks.") &&
         Require(llvm::all_equal(inputs), "inputs to pack should have the same dimensions.");
}

// Returns whether the layer has a single result, which is the whole input, and whose extent along
// the axis isn't known before the inference.
bool IsWholeInput(const SplitLayer& layer) {
  if (layer.GetNumOutputs() != 1) return false;
  const Dimensions& result = layer.GetOutput()->shape;
  return layer.axis < result.GetRank() && result[layer.axis] == kDynamic;
}

// Checks that each result has a known extent along the axis at which the input is cut.
bool CheckResultsAreKnown(const SplitLayer& layer) {
  for (const OpResult& result : layer.GetOutputs()) {
    if (!CheckGreater(layer, "result rank", result.shape.GetRank(), layer.axis, "split axis") ||
        !CheckNotDynamicAt(layer, "result dimensions", result.shape, layer.axis)) {
      return false;
    }
  }
  return true;
}

// Checks that the results cover the whole input, which has `inputExtent` elements along the axis at
// which it is cut.
bool CheckResultsCoverInput(const SplitLayer& layer, uint32_t inputExtent) {
  int64_t sum = 0;
  for (const OpResult& result : layer.GetOutputs()) sum += result.shape[layer.axis];
  return CheckEqual(layer, "input dimensions[axis]", inputExtent, sum, "sum of split sizes");
}

// Returns how large the dynamic extent in `dims` must be for a tensor with `size` elements. Returns
// std::nullopt if there isn't exactly one dynamic extent, or if no extent gives this size.
std::optional<int64_t> DeriveDynamicExtent(const ReshapeLayer& layer, const Dimensions& dims,
                                           int64_t size) {
  if (!CheckEqual(layer, "number of output dynamic dimensions", llvm::count(dims, kDynamic), 1)) {
    return std::nullopt;
  }
  int64_t knownSize = 1;  // the product of the other extents
  for (const uint32_t extent : dims) {
    if (extent != kDynamic) knownSize = Multiply(knownSize, extent);
  }
  if (!CheckMultiple(layer, "size of input % size of un-dynamic dimensions of output", size,
                     knownSize)) {
    return std::nullopt;
  }
  return size / knownSize;
}

// Checks that `permutation` lists each axis of the input once.
bool CheckPermutation(const TransposeLayer& layer, llvm::ArrayRef<int32_t> permutation,
                      uint32_t inputRank) {
  return CheckHasValues(layer, "perm", permutation) &&
         CheckEqual(layer, "input rank", inputRank, permutation.size(), "perm size") &&
         (IsPermutation(permutation) ||
          Fail("{}: perm data is valid should be equal to true, got false != true.",
               layer.GetKindName()));
}

// Checks that neither operand is a scalar, that their extents are known, and that the input has the
// axis `layer.axis`.
bool CheckOperands(const GatherLayer& layer, const Dimensions& input, const Dimensions& indices) {
  return CheckGreater(layer, "input rank", input.GetRank(), 0) &&
         CheckGreater(layer, "indices rank", indices.GetRank(), 0) &&
         CheckNotDynamic(layer, "input shape", input) &&
         CheckNotDynamic(layer, "indices shape", indices) &&
         CheckGreater(layer, "input rank", input.GetRank(), layer.axis, "axis");
}

constexpr int32_t kToTheEnd = -1;  // the size of a slice that reaches to the end of the input

// Checks that there is a first element and a size for each axis of the input.
bool CheckHasValuesForAxes(const SliceLayer& layer, uint32_t inputRank,
                           llvm::ArrayRef<int32_t> begin, llvm::ArrayRef<int32_t> size) {
  return CheckHasValues(layer, "begin", begin) &&
         CheckEqual(layer, "input rank", inputRank, begin.size(), "begin size") &&
         CheckHasValues(layer, "slice size", size, begin.size());
}

// Checks that the slice begins within the input, along each axis.
bool CheckBeginsWithinInput(const SliceLayer& layer, const Dimensions& input,
                            llvm::ArrayRef<int32_t> begin) {
  for (size_t i = 0; i < input.size(); ++i) {
    if (!AtLeast(layer, "begin index", begin[i], 0) ||
        !CheckSmaller(layer, "begin index", begin[i], input[i], "input dimensions")) {
      return false;
    }
  }
  return true;
}

// Checks that the slice ends within the input, along each axis.
bool CheckEndsWithinInput(const SliceLayer& layer, const Dimensions& input,
                          llvm::ArrayRef<int32_t> begin, llvm::ArrayRef<int32_t> size) {
  for (size_t i = 0; i < input.size(); ++i) {
    if (size[i] == kToTheEnd) continue;
    const int64_t end = int64_t{begin[i]} + size[i];
    if (!AtLeast(layer, "slice size", size[i], 0) ||
        !AtLeast(layer, "input dimensions[i]", input[i], end, "begin[i] + sliceSize[i]")) {
      return false;
    }
  }
  return true;
}

// Checks that there is a first element and a stride for each axis of the input.
bool CheckHasValuesForAxes(const StridedSliceLayer& layer, uint32_t inputRank,
                           llvm::ArrayRef<int32_t> begin, llvm::ArrayRef<int32_t> stride) {
  return CheckHasValues(layer, "begin", begin) && CheckHasValues(layer, "stride", stride) &&
         CheckEqual(layer, "input rank", inputRank, begin.size(), "begin size") &&
         CheckEqual(layer, "input rank", inputRank, stride.size(), "stride size");
}

// Checks that the slice begins before the end of the input, along each axis.
bool CheckBeginsBeforeEnd(const StridedSliceLayer& layer, const Dimensions& input,
                          llvm::ArrayRef<int32_t> begin) {
  for (size_t i = 0; i < input.size(); ++i) {
    if (!CheckGreater(layer, "input dimensions", input[i], begin[i], "begin index")) return false;
  }
  return true;
}

}  // namespace

// Returns the extents of the result: the operands follow each other along `layer.axis`, so their
// extents along this axis are added. All other extents must be equal.
ResultExtents DeriveExtents(const ConcatLayer& layer, InputExtents inputs) {
  if (!CheckCanBeJoined(layer, inputs)) return std::nullopt;
  int64_t sum = 0;
  for (const Dimensions& input : inputs) sum += input[layer.axis];
  if (!CheckGreater(layer, "concatenated dims", sum, 0)) return std::nullopt;

  Extents out = ToExtents(inputs[0]);
  out[layer.axis] = sum;
  return MakeResults({out});
}

// Returns the extents of the result, which has a new axis: the operands, which are all equally
// large, follow each other along it.
ResultExtents DeriveExtents(const PackLayer& layer, InputExtents inputs) {
  if (!CheckAreEqual(layer, inputs) ||
      !AtLeast(layer, "input rank", inputs[0].GetRank(), layer.axis, "axis")) {
    return std::nullopt;
  }
  Extents out = ToExtents(inputs[0]);
  out.insert(out.begin() + layer.axis, inputs.size());
  return MakeResults({out});
}

// Returns the extents of the results. The input is cut along `layer.axis` into parts with the
// extent 1, and the results don't have this axis any more.
ResultExtents DeriveExtents(const UnpackLayer& layer, InputExtents inputs) {
  const Dimensions& input = inputs[0];
  const uint32_t numResults = layer.GetNumOutputs();
  if (!CheckExtentIsKnown(layer, input, layer.axis) ||
      !CheckEqual(layer, "input dimensions[axis]", input[layer.axis], numResults,
                  "number of results")) {
    return std::nullopt;
  }
  const Extents part = ToExtents(WithoutAxis(input, layer.axis));
  return llvm::SmallVector<Extents, 4>(numResults, part);
}

// Returns the extents of the results, which are parts of the input that follow each other along an
// axis. Their extents along this axis were fixed when the network was compiled, except if it is
// dynamic: then there can only be one result, the whole input.
ResultExtents DeriveExtents(const SplitLayer& layer, InputExtents inputs) {
  const Dimensions& input = inputs[0];
  const uint32_t axis = layer.axis;
  if (IsWholeInput(layer)) return {{ToExtents(input)}};

  const bool fits = CheckExtentIsKnown(layer, input, axis, "split axis") &&
                    CheckResultsAreKnown(layer) && CheckResultsCoverInput(layer, input[axis]);
  if (!fits) return std::nullopt;

  // Along `axis`, each result keeps the extent that is stored in it. Along all other axes, it has
  // the extents of the input.
  llvm::SmallVector<Extents, 4> results;
  for (const OpResult& result : layer.GetOutputs()) {
    Extents extents = ToExtents(input);
    extents[axis] = result.shape[axis];
    results.push_back(extents);
  }
  return results;
}

// Returns the extents that the result was compiled with. One of them may be dynamic: it becomes so
// large that the result has as many elements as the input.
ResultExtents DeriveExtents(const ReshapeLayer& layer, InputExtents inputs) {
  const Dimensions& input = inputs[0];
  const Dimensions& compiledResult = layer.GetOutput()->shape;
  if (!CheckNotDynamic(layer, "input shape", input)) return std::nullopt;
  const int64_t inputSize = CountElements(input);
  Extents out = ToExtents(compiledResult);

  // If the result has no dynamic extent, only check that it has as many elements as the input.
  if (!compiledResult.IsDynamic()) {
    const int64_t outputSize = CountElements(compiledResult);
    if (!CheckEqual(layer, "output size", outputSize, inputSize, "input size")) return std::nullopt;
    return MakeResults({out});
  }

  const auto derivedExtent = DeriveDynamicExtent(layer, compiledResult, inputSize);
  if (!derivedExtent) return std::nullopt;
  std::replace(out.begin(), out.end(), int64_t{kDynamic}, *derivedExtent);
  return MakeResults({out});
}

// Returns the extents of the result: its axis `i` is the axis `permutation[i]` of the input.
ResultExtents DeriveExtents(const TransposeLayer& layer, InputExtents inputs) {
  const Dimensions& input = inputs[0];
  const auto permutation = GetInt32Values(layer, kPermutation);
  if (!CheckNotDynamic(layer, "input shape", input) ||
      !CheckPermutation(layer, permutation, input.GetRank())) {
    return std::nullopt;
  }
  Extents out;
  for (const int32_t axis : permutation) out.push_back(input[static_cast<size_t>(axis)]);
  return MakeResults({out});
}

// Returns the extents of the result, which are those of the input: a ReverseLayer only reverses the
// order of elements along some axes.
ResultExtents DeriveExtents(const ReverseLayer& layer, InputExtents inputs) {
  const Dimensions& input = inputs[0];
  for (const int32_t axis : GetInt32Values(layer, kAxes)) {
    const bool isAxis = HasAxis(input.GetRank(), axis);
    if (!Require(isAxis, "axis should be in [-rank, rank).")) return std::nullopt;
  }
  return MakeResults({ToExtents(input)});
}

// Returns the extents of the result. For each index, the layer takes the part of the input that
// lies at this position of `layer.axis`. So the axes of the indices replace this axis.
ResultExtents DeriveExtents(const GatherLayer& layer, InputExtents inputs) {
  const Dimensions &input = inputs[0], &indices = inputs[kIndices];
  if (!CheckOperands(layer, input, indices)) return std::nullopt;
  Extents out = ToExtents(input);
  const auto position = out.erase(out.begin() + layer.axis);
  out.insert(position, indices.begin(), indices.end());
  return MakeResults({out});
}

// Returns the extents of the result, which are those of the input: a ChannelShuffleLayer only
// changes the order of elements along `layer.axis`.
ResultExtents DeriveExtents(const ChannelShuffleLayer& layer, InputExtents inputs) {
  const Dimensions& input = inputs[0];
  if (!CheckExtentIsKnown(layer, input, layer.axis) ||
      !CheckMultiple(layer, "input dimension[axis] % numGroups", input[layer.axis],
                     layer.numGroups)) {
    return std::nullopt;
  }
  return MakeResults({ToExtents(input)});
}

// Returns the extents of the result, a part of the input. Along the axis `i` it has `size[i]`
// elements from `begin[i]` on, or all up to the end if `size[i]` is -1.
ResultExtents DeriveExtents(const SliceLayer& layer, InputExtents inputs) {
  const Dimensions& input = inputs[0];
  const auto begin = GetInt32Values(layer, kBegin), size = GetInt32Values(layer, kSliceSize);
  const bool fits = CheckNotDynamic(layer, "input shape", input) &&
                    CheckHasValuesForAxes(layer, input.GetRank(), begin, size) &&
                    CheckBeginsWithinInput(layer, input, begin) &&
                    CheckEndsWithinInput(layer, input, begin, size);
  if (!fits) return std::nullopt;

  Extents out;
  for (size_t i = 0; i < input.size(); ++i) {
    const int64_t elementsToEnd = int64_t{input[i]} - begin[i];
    out.push_back(size[i] == kToTheEnd ? elementsToEnd : size[i]);
  }
  return MakeResults({out});
}

// Returns the extents of the result, a part of the input. Along the axis `i` the layer takes the
// element `begin[i]`, and from there on each one that is `stride[i]` further.
ResultExtents DeriveExtents(const StridedSliceLayer& layer, InputExtents inputs) {
  const Dimensions& input = inputs[0];
  const auto begin = GetInt32Values(layer, kBegin), stride = GetInt32Values(layer, kSliceStride);
  const bool fits = CheckHasValuesForAxes(layer, input.GetRank(), begin, stride) &&
                    CheckNoneNegative(layer, "begin index", begin) &&
                    CheckAllPositive(layer, "stride size", stride) &&
                    CheckNotDynamic(layer, "input shape", input) &&
                    CheckBeginsBeforeEnd(layer, input, begin);
  if (!fits) return std::nullopt;

  // Count the elements that the layer takes along each axis. For example, if `begin[i]` is 1 and
  // `stride[i]` is 4, it takes the elements 1, 5 and 9 of 10.
  Extents out;
  for (size_t i = 0; i < input.size(); ++i) {
    const int64_t lastPosition = int64_t{input[i]} - 1;
    out.push_back((lastPosition - begin[i]) / stride[i] + 1);
  }
  return MakeResults({out});
}

// Returns the extents of the result, which is the input with elements added along each axis.
ResultExtents DeriveExtents(const PadBase& layer, InputExtents inputs) {
  const Dimensions& input = inputs[0];
  const auto paddings = GetInt32Values(layer, kPaddings);  // two for each axis
  const bool fits =
      CheckNotDynamic(layer, "input shape", input) && CheckHasValues(layer, "paddings", paddings) &&
      CheckNoneNegative(layer, "number of pad", paddings) &&
      CheckEqual(layer, "input rank", input.GetRank(), paddings.size() / 2, "pad dimensions[0]");
  if (!fits) return std::nullopt;

  Extents out = ToExtents(input);
  for (size_t i = 0; i < out.size(); ++i) {
    const int64_t before = paddings[2 * i], behind = paddings[2 * i + 1];
    out[i] += before + behind;
  }
  return MakeResults({out});
}

}  // namespace quiren::qir::derivation
