#include "qir/derivation/Rules.h"

// The extents of the results of layers that join, split, reshape, reorder, cut or pad tensors.

namespace quiren::qir::derivation {

using validation::IsPermutation;
using validation::WithoutAxis;

// Returns the extents of the result: the operands follow each other along `layer.axis`, so their
// extents along this axis are added. All other extents must be equal.
ResultExtents DeriveExtents(const ConcatLayer& layer, InputExtents inputs) {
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

  // Add up the extents along the axis.
  out[layer.axis] = 0;
  for (const Dimensions& dims : inputs) out[layer.axis] += dims[layer.axis];
  if (!CheckGreater(layer, "concatenated dims", out[layer.axis], 0)) return std::nullopt;
  return MakeResults({out});
}

// Returns the extents of the result, which has a new axis: the operands, which are all equally
// large, follow each other along it.
ResultExtents DeriveExtents(const PackLayer& layer, InputExtents inputs) {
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

// Returns the extents of the results. The input is cut along `layer.axis` into parts with the
// extent 1, and the results don't have this axis any more.
ResultExtents DeriveExtents(const UnpackLayer& layer, InputExtents inputs) {
  const Dimensions& input = inputs[0];
  const bool fits = CheckGreater(layer, "input rank", input.GetRank(), layer.axis, "axis") &&
                    CheckNotDynamicAt(layer, "input dimensions", input, layer.axis) &&
                    CheckEqual(layer, "input dimensions[axis]", input[layer.axis],
                               layer.GetNumOutputs(), "number of results");
  if (!fits) return std::nullopt;
  return ResultExtents(std::in_place, layer.GetNumOutputs(),
                       ToExtents(WithoutAxis(input, layer.axis)));
}

// Returns the extents of the results, which are parts of the input that follow each other along an
// axis. Their extents along this axis were fixed when the network was compiled.
ResultExtents DeriveExtents(const SplitLayer& layer, InputExtents inputs) {
  const Dimensions& input = inputs[0];
  const uint32_t axis = layer.axis;
  if (!CheckGreater(layer, "input rank", input.GetRank(), axis, "split axis") ||
      !CheckNotDynamicAt(layer, "input dimensions", input, axis)) {
    return std::nullopt;
  }

  // Each result has the extents of the input, except along the axis. Together, the results must
  // cover the whole input.
  ResultExtents results = MakeResults({});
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

// Returns the extents that the result was compiled with. One of them may be dynamic: it becomes so
// large that the result has as many elements as the input.
ResultExtents DeriveExtents(const ReshapeLayer& layer, InputExtents inputs) {
  const Dimensions& input = inputs[0];
  if (!CheckNotDynamic(layer, "input shape", input)) return std::nullopt;
  const int64_t size = CountElements(input);
  Extents out = ToExtents(layer.GetOutput()->shape);

  // Without a dynamic extent, there is nothing to compute.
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

// Returns the extents of the result: its axis `i` is the axis `perm[i]` of the input.
ResultExtents DeriveExtents(const TransposeLayer& layer, InputExtents inputs) {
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

// Returns the extents of the result, which are those of the input: a ReverseLayer only reverses the
// order of elements along some axes.
ResultExtents DeriveExtents(const ReverseLayer& layer, InputExtents inputs) {
  const int64_t rank = inputs[0].GetRank();
  if (!Require(llvm::all_of(GetInt32Values(layer, kAxes),
                            [&](int32_t axis) { return -rank <= axis && axis < rank; }),
               "axis should be in [-rank, rank).")) {
    return std::nullopt;
  }
  return MakeResults({ToExtents(inputs[0])});
}

// Returns the extents of the result. For each index, the layer takes the part of the input that
// lies at this position of `layer.axis`. So the axes of the indices replace this axis.
ResultExtents DeriveExtents(const GatherLayer& layer, InputExtents inputs) {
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

// Returns the extents of the result, which are those of the input: a ChannelShuffleLayer only
// changes the order of elements along `layer.axis`.
ResultExtents DeriveExtents(const ChannelShuffleLayer& layer, InputExtents inputs) {
  const Dimensions& input = inputs[0];
  const bool fits =
      CheckGreater(layer, "input rank", input.GetRank(), layer.axis, "axis") &&
      CheckNotDynamicAt(layer, "input dimensions", input, layer.axis) &&
      CheckMultiple(layer, "input dimension[axis] % numGroups", input[layer.axis], layer.numGroups);
  if (!fits) return std::nullopt;
  return MakeResults({ToExtents(input)});
}

// Returns the extents of the result, a part of the input. Along the axis `i` it has `size[i]`
// elements from `begin[i]` on, or all that follow if `size[i]` is -1.
ResultExtents DeriveExtents(const SliceLayer& layer, InputExtents inputs) {
  const Dimensions& input = inputs[0];
  const auto begin = GetInt32Values(layer, kBegin), size = GetInt32Values(layer, kSliceSize);
  Extents out = ToExtents(input);
  if (!CheckNotDynamic(layer, "input shape", input) || !CheckHasValues(layer, "begin", begin) ||
      !CheckEqual(layer, "input rank", out.size(), begin.size(), "begin size") ||
      !CheckHasValues(layer, "slice size", size, begin.size())) {
    return std::nullopt;
  }

  // The part must begin within the input along each axis, and also end there.
  for (size_t i = 0; i < out.size(); ++i) {
    if (!AtLeast(layer, "begin index", begin[i], 0) ||
        !CheckSmaller(layer, "begin index", begin[i], out[i], "input dimensions")) {
      return std::nullopt;
    }
  }
  for (size_t i = 0; i < out.size(); ++i) {
    if (size[i] == -1) {
      out[i] -= begin[i];
      continue;
    }
    if (!AtLeast(layer, "slice size", size[i], 0) ||
        !AtLeast(layer, "input dimensions[i]", out[i], int64_t{begin[i]} + size[i],
                 "begin[i] + sliceSize[i]")) {
      return std::nullopt;
    }
    out[i] = size[i];
  }
  return MakeResults({out});
}

// Returns the extents of the result, a part of the input. Along the axis `i` the layer takes the
// element `begin[i]`, and from there on each one that is `stride[i]` further.
ResultExtents DeriveExtents(const StridedSliceLayer& layer, InputExtents inputs) {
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

    // One element lies at `begin[i]`, and another one after each whole stride up to the last
    // position.
    const int64_t lastPosition = out[i] - 1;
    out[i] = (lastPosition - begin[i]) / stride[i] + 1;
  }
  return MakeResults({out});
}

// Returns the extents of the result, which is the input with elements added along each axis.
ResultExtents DeriveExtents(const PadBase& layer, InputExtents inputs) {
  const Dimensions& input = inputs[0];
  const auto paddings = GetInt32Values(layer, kPaddings);
  Extents out = ToExtents(input);
  const bool fits =
      CheckNotDynamic(layer, "input shape", input) && CheckHasValues(layer, "paddings", paddings) &&
      llvm::all_of(paddings, [&](int32_t p) { return AtLeast(layer, "number of pad", p, 0); }) &&
      CheckEqual(layer, "input rank", out.size(), paddings.size() / 2, "pad dimensions[0]");
  if (!fits) return std::nullopt;
  for (size_t i = 0; i < out.size(); ++i) {
    const int64_t before = paddings[2 * i], behind = paddings[2 * i + 1];
    out[i] += before + behind;
  }
  return MakeResults({out});
}

}  // namespace quiren::qir::derivation
