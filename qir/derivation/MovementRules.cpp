#include "qir/derivation/Rules.h"

namespace quiren::qir::derivation {

using validation::IsPermutation;
using validation::WithoutAxis;

Results Derive(const ConcatLayer& layer, Inputs in) {
  if (!Greater(layer, "number of inputs", in.size(), 0)) return std::nullopt;
  Extents out = Wide(in[0]);
  const bool fits =
      Require(llvm::all_of(in, [&](const auto& dims) { return dims.GetRank() == out.size(); }),
              "Inputs to concat should have the same ranks.") &&
      llvm::all_of(in, [&](const auto& dims) { return Fixed(layer, "input shape", dims); }) &&
      Smaller(layer, "concat axis", layer.axis, out.size(), "input rank") &&
      Require(llvm::all_of(in,
                           [&](const auto& dims) {
                             return WithoutAxis(dims, layer.axis) == WithoutAxis(in[0], layer.axis);
                           }),
              "Inputs to concat should have the same dimensions except concat axis.");
  if (!fits) return std::nullopt;
  out[layer.axis] = 0;
  for (const Dimensions& dims : in) out[layer.axis] += dims[layer.axis];
  if (!Greater(layer, "concatenated dims", out[layer.axis], 0)) return std::nullopt;
  return Answer({out});
}

Results Derive(const PackLayer& layer, Inputs in) {
  if (!Greater(layer, "number of inputs", in.size(), 0)) return std::nullopt;
  Extents out = Wide(in[0]);
  const bool fits =
      Require(llvm::all_of(in, [&](const auto& dims) { return dims.GetRank() == out.size(); }),
              "inputs to pack should have the same ranks.") &&
      Require(llvm::all_of(in, [&](const auto& dims) { return dims == in[0]; }),
              "inputs to pack should have the same dimensions.") &&
      AtLeast(layer, "input rank", out.size(), layer.axis, "axis");
  if (!fits) return std::nullopt;
  out.insert(out.begin() + layer.axis, in.size());
  return Answer({out});
}

Results Derive(const UnpackLayer& layer, Inputs in) {
  const Dimensions& input = in[0];
  const bool fits = Greater(layer, "input rank", input.GetRank(), layer.axis, "axis") &&
                    FixedAt(layer, "input dimensions", input, layer.axis) &&
                    Equal(layer, "input dimensions[axis]", input[layer.axis], layer.GetNumOutputs(),
                          "number of results");
  if (!fits) return std::nullopt;
  return Results(std::in_place, layer.GetNumOutputs(), Wide(WithoutAxis(input, layer.axis)));
}

Results Derive(const SplitLayer& layer, Inputs in) {
  const uint32_t axis = layer.axis;
  if (!Greater(layer, "input rank", in[0].GetRank(), axis, "split axis") ||
      !FixedAt(layer, "input dimensions", in[0], axis)) {
    return std::nullopt;
  }
  Results results = Answer({});
  int64_t sum = 0;
  for (const OpResult& result : layer.GetOutputs()) {
    if (!Greater(layer, "result rank", result.shape.GetRank(), axis, "split axis") ||
        !FixedAt(layer, "result dimensions", result.shape, axis)) {
      return std::nullopt;
    }
    results->push_back(Wide(in[0]));
    results->back()[axis] = result.shape[axis];
    sum += result.shape[axis];
  }
  if (!Equal(layer, "input dimensions[axis]", in[0][axis], sum, "sum of split sizes")) {
    return std::nullopt;
  }
  return results;
}

// One extent that was unknown when the network was compiled takes what the others leave.
Results Derive(const ReshapeLayer& layer, Inputs in) {
  if (!Fixed(layer, "input shape", in[0])) return std::nullopt;
  const int64_t size = CountElements(in[0]);
  Extents out = Wide(layer.GetOutput()->shape);
  const auto unknown = llvm::find(out, int64_t{kDynamic});
  if (unknown == out.end()) {
    const int64_t outSize = CountElements(layer.GetOutput()->shape);
    if (!Equal(layer, "output size", outSize, size, "input size")) return std::nullopt;
    return Answer({out});
  }
  if (!Equal(layer, "number of output dynamic dimensions", llvm::count(out, int64_t{kDynamic}),
             1)) {
    return std::nullopt;
  }
  *unknown = 1;
  int64_t known = 1;
  for (int64_t extent : out) known = Multiply(known, extent);
  if (!Multiple(layer, "size of input % size of un-dynamic dimensions of output", size, known)) {
    return std::nullopt;
  }
  *unknown = size / known;
  return Answer({out});
}

Results Derive(const TransposeLayer& layer, Inputs in) {
  const auto perm = GetValues(layer, 1);
  const bool fits = Fixed(layer, "input shape", in[0]) && HasValues(layer, "perm", perm) &&
                    Equal(layer, "input rank", in[0].GetRank(), perm.size(), "perm size") &&
                    (IsPermutation(perm) ||
                     Fail("{}: perm data is valid should be equal to true, got false != true.",
                          layer.GetKindName()));
  if (!fits) return std::nullopt;
  Extents out;
  for (int32_t axis : perm) out.push_back(in[0][static_cast<size_t>(axis)]);
  return Answer({out});
}

Results Derive(const ReverseLayer& layer, Inputs in) {
  const int64_t rank = in[0].GetRank();
  if (!Require(llvm::all_of(GetValues(layer, 1),
                            [&](int32_t axis) { return -rank <= axis && axis < rank; }),
               "axis should be in [-rank, rank).")) {
    return std::nullopt;
  }
  return Answer({Wide(in[0])});
}

Results Derive(const GatherLayer& layer, Inputs in) {
  const Dimensions &input = in[0], &indices = in[1];
  const bool fits = Greater(layer, "input rank", input.GetRank(), 0) &&
                    Greater(layer, "indices rank", indices.GetRank(), 0) &&
                    Fixed(layer, "input shape", input) && Fixed(layer, "indices shape", indices) &&
                    Greater(layer, "input rank", input.GetRank(), layer.axis, "axis");
  if (!fits) return std::nullopt;
  Extents out = Wide(input);
  const auto position = out.erase(out.begin() + layer.axis);
  out.insert(position, indices.begin(), indices.end());
  return Answer({out});
}

Results Derive(const ChannelShuffleLayer& layer, Inputs in) {
  const bool fits =
      Greater(layer, "input rank", in[0].GetRank(), layer.axis, "axis") &&
      FixedAt(layer, "input dimensions", in[0], layer.axis) &&
      Multiple(layer, "input dimension[axis] % numGroups", in[0][layer.axis], layer.numGroups);
  if (!fits) return std::nullopt;
  return Answer({Wide(in[0])});
}

Results Derive(const SliceLayer& layer, Inputs in) {
  const auto begin = GetValues(layer, 1), size = GetValues(layer, 2);
  Extents out = Wide(in[0]);
  if (!Fixed(layer, "input shape", in[0]) || !HasValues(layer, "begin", begin) ||
      !Equal(layer, "input rank", out.size(), begin.size(), "begin size") ||
      !HasValues(layer, "slice size", size, begin.size())) {
    return std::nullopt;
  }
  for (size_t i = 0; i < out.size(); ++i) {
    if (!AtLeast(layer, "begin index", begin[i], 0) ||
        !Smaller(layer, "begin index", begin[i], out[i], "input dimensions")) {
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
  return Answer({out});
}

Results Derive(const StridedSliceLayer& layer, Inputs in) {
  const auto begin = GetValues(layer, 1), stride = GetValues(layer, 2);
  Extents out = Wide(in[0]);
  const bool fits =
      HasValues(layer, "begin", begin) && HasValues(layer, "stride", stride) &&
      Equal(layer, "input rank", out.size(), begin.size(), "begin size") &&
      Equal(layer, "input rank", out.size(), stride.size(), "stride size") &&
      llvm::all_of(begin, [&](int32_t b) { return AtLeast(layer, "begin index", b, 0); }) &&
      llvm::all_of(stride, [&](int32_t s) { return Greater(layer, "stride size", s, 0); }) &&
      Fixed(layer, "input shape", in[0]);
  if (!fits) return std::nullopt;
  for (size_t i = 0; i < out.size(); ++i) {
    if (!Greater(layer, "input dimensions", out[i], begin[i], "begin index")) return std::nullopt;
    out[i] = (out[i] - begin[i] - 1) / stride[i] + 1;
  }
  return Answer({out});
}

Results Derive(const PadBase& layer, Inputs in) {
  const auto paddings = GetValues(layer, 1);
  Extents out = Wide(in[0]);
  const bool fits =
      Fixed(layer, "input shape", in[0]) && HasValues(layer, "paddings", paddings) &&
      llvm::all_of(paddings, [&](int32_t p) { return AtLeast(layer, "number of pad", p, 0); }) &&
      Equal(layer, "input rank", out.size(), paddings.size() / 2, "pad dimensions[0]");
  if (!fits) return std::nullopt;
  for (size_t i = 0; i < out.size(); ++i) {
    out[i] += int64_t{paddings[2 * i]} + paddings[2 * i + 1];
  }
  return Answer({out});
}

}  // namespace quiren::qir::derivation
