#pragma once

#include <deque>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "host/imgdnn/StoredNetwork.h"
#include "quiren/proprietary/img/Imgdnn.h"

namespace quiren::img {

// Builds a network while its caller adds one operation after the other. An operation whose inputs
// are all constant is computed at once, and its result becomes a constant.
//
// Transpositions are almost free. The library's interface expects images as NCHW, so callers
// transpose their NHWC images before and after each operation. But the kernels compute NHWC. So
// `Transpose` moves no elements, it only notes a new order of the dimensions. Elements move later,
// if an operation needs another order than the one they have.
class NetworkBuilder {
 public:
  // A tensor as the caller sees it: a value of the graph, with its dimensions in another order.
  struct Tensor {
    size_t value;                // its index in the graph
    std::vector<int32_t> order;  // dimension i of the tensor is dimension order[i] of the value
    // The extents for the caller. They differ from those of the value in a dimension that
    // `Broadcast` has inserted: there the value has an extent of 1, and its elements repeat.
    kernels::Shape shape;
  };
  // Two numbers: one for the height or the rows, and one for the width or the columns.
  using Pair = const uint32_t*;

  // Each function from `Input` to `Pad` stands for an input, a constant or an operation, and
  // returns its result.
  Tensor Input(const TensorDescriptor& descriptor);
  Tensor Constant(const TensorDescriptor& descriptor, const void* data);
  Tensor Reshape(const Tensor& x, const TensorDescriptor& descriptor);
  Tensor Transpose(const Tensor& x, const int32_t* permutation);
  Tensor Cast(const Tensor& x, TensorType type);
  Tensor Broadcast(const Tensor& x, uint32_t axis, uint32_t size);
  Tensor SubTensor(const Tensor& x, const int32_t* start, const int32_t* end,
                   const int32_t* stride);
  Tensor Concat(std::span<const Tensor> inputs, uint32_t axis);
  Tensor Unary(const Tensor& x, kernels::Op op);
  Tensor Binary(const Tensor& a, const Tensor& b, kernels::Op op);
  Tensor MatMul(const Tensor& a, const Tensor& b);
  Tensor Convolution(const Tensor& x, const Tensor& filter, Pair strides, Pair before, Pair behind,
                     Pair dilations);
  Tensor DepthConvolution(const Tensor& x, const Tensor& filter, Pair strides, Pair before,
                          Pair behind, Pair dilations);
  Tensor Pool(const Tensor& x, kernels::Op op, Pair window, Pair strides, Pair before, Pair behind);
  Tensor Mean(const Tensor& x, std::span<const int32_t> axes);
  Tensor Softmax(const Tensor& x, float beta, uint32_t axis);
  // `op` is kDepthToSpace, kSpaceToDepth, kBatchToSpace or kSpaceToBatch. `height` and `width` are
  // the extents of a block.
  Tensor Blocks(const Tensor& x, kernels::Op op, uint32_t height, uint32_t width,
                const kernels::Padding& padding = {});
  Tensor Resize(const Tensor& x, kernels::Op op, uint32_t height, uint32_t width);
  Tensor Pad(const Tensor& x, const int32_t* before, const int32_t* behind);

  // Returns the elements of a constant, which must have `count` of them.
  std::span<const int32_t> ReadConstant(const Tensor& x, size_t count) const;

  // Returns the part of the network that the outputs depend on. Its constants belong to this
  // builder.
  StoredNetwork Finish(std::span<const Tensor> inputs, std::span<const Tensor> outputs);

 private:
  const kernels::Tensor& At(size_t value) const { return graph_.values[value].tensor; }
  bool IsConstant(size_t value) const {
    return graph_.values[value].role == kernels::Graph::Role::kConstant;
  }

  // All functions below that return a size_t return the index of a value in the graph.
  size_t AddValue(kernels::Type type, const kernels::Shape& shape, kernels::Graph::Role role);
  // Adds a constant of zeros. The caller may write to it.
  size_t AddConstant(kernels::Type type, const kernels::Shape& shape);
  // Checks an operation and adds it, or computes it at once if all inputs are constant.
  size_t Add(const kernels::Operation& operation, std::vector<size_t> inputs, kernels::Type type,
             const kernels::Shape& shape);
  // Adds an operation without any checks.
  size_t AddNode(const kernels::Operation& operation, std::vector<size_t> inputs,
                 kernels::Type type, const kernels::Shape& shape);
  // Adds an operation that has a filter and a bias. The bias consists of zeros; see AddAsBias.
  size_t AddFilter(const kernels::Operation& operation, size_t x, size_t filter,
                   const kernels::Shape& shape);

  // Return a value whose elements lie in the order that an operation needs, and add a transposition
  // if they don't yet. Dimension order[i] of the value is dimension i of `x`. `Arrange` is for
  // element-wise operations: a dimension that `Broadcast` has inserted keeps an extent of 1. The
  // others refuse tensors with such a dimension.
  size_t Arrange(const Tensor& x, const std::vector<int32_t>& order);
  size_t ArrangeWhole(const Tensor& x, const std::vector<int32_t>& order);
  size_t ArrangePlainly(const Tensor& x);  // in the order that the caller sees
  size_t ArrangeImage(const Tensor& x);    // as NHWC, if the caller sees NCHW

  // The other way round, return a value as a tensor for the caller.
  Tensor View(size_t value, std::vector<int32_t> order) const;
  Tensor PlainView(size_t value) const;
  Tensor ImageView(size_t value) const;

  // Adds x + bias. If an operation with a filter computes `x`, and has no bias yet, a copy of this
  // operation with the bias does it. Returns std::nullopt if that isn't possible.
  std::optional<size_t> AddAsBias(size_t x, size_t bias);

  kernels::Graph graph_;
  std::deque<std::vector<std::byte>> constants_;  // the data of the graph's constants
};

}  // namespace quiren::img
