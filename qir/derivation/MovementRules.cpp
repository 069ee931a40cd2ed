#include "qir/derivation/Rules.h"

namespace quiren::qir::derivation {

using validation::IsPermutation;
using validation::WithoutAxis;

Results Derive(const ConcatLayer& layer, Inputs inputs) {
  if (!CheckGreater(layer, "number of inputs", inputs.size(), 0)) return std::nullopt;
  Extents out = ToExtents(inputs[0]);
  const bool fits =
      Require(llvm::all_of(inputs, [&](const auto& dims) { return dims.GetRank() == out.size(); }),
              "Inputs to concat should have the same ranks.") &&
      llvm::all_of(inputs,
                   [&](const auto& dims) { return CheckNotDynamic(layer, "input shape", dims); }) &&
      CheckSmaller(layer, "concat axis", layer.axis, out.size(), "input rank") &&
      Require(llvm::all_of(inputs,
                           [&](const auto& dims) {
                             return WithoutAxis(dims, layer.axis) ==
                                    WithoutAxis(inputs[0], layer.axis);
                           }),
              "Inputs to concat should have the same dimensions except concat axis.");
  if (!fits) return std::nullopt;
  out[layer.axis] = 0;
  for (const Dimensions& dims : inputs) out[layer.axis] += dims[layer.axis];
  if (!CheckGreater(layer, "concatenated dims", out[layer.axis], 0)) return std::nullopt;
  return MakeResults({out});
}

Results Derive(const PackLayer& layer, Inputs inputs) {
  if (!CheckGreater(layer, "number of inputs", inputs.size(), 0)) return std::nullopt;
  Extents out = ToExtents(inputs[0]);
  const bool fits =
      Require(llvm::all_of(inputs, [&](const auto& dims) { return dims.GetRank() == out.size(); }),
              "inputs to pack should have the same ranks.") &&
      Require(llvm::all_of(inputs, [&](const auto& dims) { return dims == inputs[0]; }),
              "inputs to pack should have the same dimensions.") &&
      AtLeast(layer, "input rank", out.size(), layer.axis, "axis");
  if (!fits) return std::nullopt;
  out.insert(out.begin() + layer.axis, inputs.size());
  return MakeResults({out});
}

Results Derive(const UnpackLayer& layer, Inputs inputs) {
  const Dimensions& input = inputs[0];
  const bool fits = CheckGreater(layer, "input rank", input.GetRank(), layer.axis, "axis") &&
                    CheckNotDynamicAt(layer, "input dimensions", input, layer.axis) &&
                    CheckEqual(layer, "input dimensions[axis]", input[layer.axis],
                               layer.GetNumOutputs(), "number of results");
  if (!fits) return std::nullopt;
  return Results(std::in_place, layer.GetNumOutputs(), ToExtents(WithoutAxis(input, layer.axis)));
}

Results Derive(const SplitLayer& layer, Inputs inputs) {
  const Dimensions& input = inputs[0];
  const uint32_t axis = layer.axis;
  if (!CheckGreater(layer, "input rank", input.GetRank(), axis, "split axis") ||
      !CheckNotDynamicAt(layer, "input dimensions", input, axis)) {
    return std::nullopt;
  }
  Results results = MakeResults({});
  int64_t sum = 0;
  for (const OpResult& result : layer.GetOutputs()) {
    if (!CheckGreater(layer, "result rank", result.shape.GetRank(), axis, "split axis") ||
        !CheckNotDynamicAt(layer, "result dimensions", result.shape, axis)) {
      return std::nullopt;
    }
    results->push_back(ToExtents(input));
    results->back()[axis] = result.shape[axis];
    sum += result.shape[axis];
  }
  if (!CheckEqual(layer, "input dimensions[axis]", input[axis], sum, "sum of split sizes")) {
    return std::nullopt;
  }
  return results;
}

// The result has the extents that it was compiled with. One of them may be dynamic: it becomes so
// large that the result has as many elements as the input.
Results Derive(const ReshapeLayer& layer, Inputs inputs) {
  const Dimensions& input = inputs[0];
  if (!CheckNotDynamic(layer, "input shape", input)) return std::nullopt;
  const int64_t size = CountElements(input);
  Extents out = ToExtents(layer.GetOutput()->shape);
  const auto dynamicExtent = llvm::find(out, int64_t{kDynamic});
  if (dynamicExtent == out.end()) {
    const int64_t outSize = CountElements(layer.GetOutput()->shape);
    if (!CheckEqual(layer, "output size", outSize, size, "input size")) return std::nullopt;
    return MakeResults({out});
  }
  if (!CheckEqual(layer, "number of output dynamic dimensions", llvm::count(out, int64_t{kDynamic}),
                  1)) {
    return std::nullopt;
  }

  *dynamicExtent = 1;
  int64_t knownSize = 1;
  for (int64_t extent : out) knownSize = Multiply(knownSize, extent);
  if (!CheckMultiple(layer, "size of input % size of un-dynamic dimensions of output", size,
                     knownSize)) {
    return std::nullopt;
  }
  *dynamicExtent = size / knownSize;
  return MakeResults({out});
}

Results Derive(const TransposeLayer& layer, Inputs inputs) {
  const Dimensions& input = inputs[0];
  const auto perm = GetInt32Values(layer, kPermutation);
  const bool fits = CheckNotDynamic(layer, "input shape", input) &&
                    CheckHasValues(layer, "perm", perm) &&
                    CheckEqual(layer, "input rank", input.GetRank(), perm.size(), "perm size") &&
                    (IsPermutation(perm) ||
                     Fail("{}: perm data is valid should be equal to true, got false != true.",
                          layer.GetKindName()));
  if (!fits) return std::nullopt;
  Extents out;
  for (int32_t axis : perm) out.push_back(input[static_cast<size_t>(axis)]);
  return MakeResults({out});
}

Results Derive(const ReverseLayer& layer, Inputs inputs) {
  const int64_t rank = inputs[0].GetRank();
  if (!Require(llvm::all_of(GetInt32Values(layer, kAxes),
                            [&](int32_t axis) { return -rank <= axis && axis < rank; }),
               "axis should be in [-rank, rank).")) {
    return std::nullopt;
  }
  return MakeResults({ToExtents(inputs[0])});
}

// The axis from which elements are gathered is replaced by the axes of the indices.
Results Derive(const GatherLayer& layer, Inputs inputs) {
  const Dimensions &input = inputs[0], &indices = inputs[1];
  const bool fits = CheckGreater(layer, "input rank", input.GetRank(), 0) &&
                    CheckGreater(layer, "indices rank", indices.GetRank(), 0) &&
                    CheckNotDynamic(layer, "input shape", input) &&
                    CheckNotDynamic(layer, "indices shape", indices) &&
                    CheckGreater(layer, "input rank", input.GetRank(), layer.axis, "axis");
  if (!fits) return std::nullopt;
  Extents out = ToExtents(input);
  const auto position = out.erase(out.begin() + layer.axis);
  out.insert(position, indices.begin(), indices.end());
  return MakeResults({out});
}

Results Derive(const ChannelShuffleLayer& layer, Inputs inputs) {
  const Dimensions& input = inputs[0];
  const bool fits =
      CheckGreater(layer, "input rank", input.GetRank(), layer.axis, "axis") &&
      CheckNotDynamicAt(layer, "input dimensions", input, layer.axis) &&
      CheckMultiple(layer, "input dimension[axis] % numGroups", input[layer.axis], layer.numGroups);
  if (!fits) return std::nullopt;
  return MakeResults({ToExtents(input)});
}

Results Derive(const SliceLayer& layer, Inputs inputs) {
  const Dimensions& input = inputs[0];
  const auto begin = GetInt32Values(layer, kBegin), size = GetInt32Values(layer, kSliceSize);
  Extents out = ToExtents(input);
  if (!CheckNotDynamic(layer, "input shape", input) || !CheckHasValues(layer, "begin", begin) ||
      !CheckEqual(layer, "input rank", out.size(), begin.size(), "begin size") ||
      !CheckHasValues(layer, "slice size", size, begin.size())) {
    return std::nullopt;
  }
  for (size_t i = 0; i < out.size(); ++i) {
    if (!AtLeast(layer, "begin index", begin[i], 0) ||
        !CheckSmaller(layer, "begin index", begin[i], out[i], "input dimensions")) {
      return std::nullopt;
    }
  }
  for (size_t i = 0; i < out.size(); ++i) {
    const bool toEnd = size[i] == -1;
    if (!toEnd && (!AtLeast(layer, "slice size", size[i], 0) ||
                   !AtLeast(layer, "input dimensions[i]", out[i], int64_t{begin[i]} + size[i],
                            "begin[i] + sliceSize[i]"))) {
      return std::nullopt;
    }
    out[i] = toEnd ? out[i] - begin[i] : size[i];
  }
  return MakeResults({out});
}

Results Derive(const StridedSliceLayer& layer, Inputs inputs) {
  const Dimensions& input = inputs[0];
  const auto begin = GetInt32Values(layer, kBegin), stride = GetInt32Values(layer, kSliceStride);
  Extents out = ToExtents(input);
  const bool fits =
      CheckHasValues(layer, "begin", begin) && CheckHasValues(layer, "stride", stride) &&
      CheckEqual(layer, "input rank", out.size(), begin.size(), "begin size") &&
      CheckEqual(layer, "input rank", out.size(), stride.size(), "stride size") &&
      llvm::all_of(begin, [&](int32_t b) { return AtLeast(layer, "begin index", b, 0); }) &&
      llvm::all_of(stride, [&](int32_t s) { return CheckGreater(layer, "stride size", s, 0); }) &&
      CheckNotDynamic(layer, "input shape", input);
  if (!fits) return std::nullopt;
  for (size_t i = 0; i < out.size(); ++i) {
    if (!CheckGreater(layer, "input dimensions", out[i], begin[i], "begin index")) {
      return std::nullopt;
    }
    out[i] = (out[i] - begin[i] - 1) / stride[i] + 1;
  }
  return MakeResults({out});
}

Results Derive(const PadBase& layer, Inputs inputs) {
  const Dimensions& input = inputs[0];
  const auto paddings = GetInt32Values(layer, kPaddings);
  Extents out = ToExtents(input);
  const bool fits =
      CheckNotDynamic(layer, "input shape", input) && CheckHasValues(layer, "paddings", paddings) &&
      llvm::all_of(paddings, [&](int32_t p) { return AtLeast(layer, "number of pad", p, 0); }) &&
      CheckEqual(layer, "input rank", out.size(), paddings.size() / 2, "pad dimensions[0]");
  if (!fits) return std::nullopt;
  for (size_t i = 0; i < out.size(); ++i) {
    out[i] += int64_t{paddings[2 * i]} + paddings[2 * i + 1];
  }
  return MakeResults({out});
}

}  // namespace quiren::qir::derivation
