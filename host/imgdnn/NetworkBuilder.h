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
// Transpositions usually cost nothing. The library's interface expects images as NCHW, so callers
// transpose their NHWC images before and after operations such as convolutions. The kernels,
// however, compute images as NHWC. So `Transpose` moves no elements, but only remembers the new
// order of the dimensions. Elements are moved later, and only if an operation or an output of the
// network needs another order than the one they have.
class NetworkBuilder {
 public:
  // A tensor as the caller sees it: a value of the graph, with its dimensions in the caller's
  // order.
  struct Tensor {
    size_t value;                // the index of the value in the graph
    std::vector<int32_t> order;  // dimension i of the tensor is dimension order[i] of the value
    // The extents that the caller sees. Usually, shape[i] is the extent of the value's dimension
    // order[i]. But if `Broadcast` has repeated elements 5 times along this dimension, shape[i] is
    // 5, while the value has each element only once.
    kernels::Shape shape;
  };
  // Two numbers: the first one is for the height, and the second one for the width.
  using Pair = const uint32_t*;

  // The functions from `Input` to `Pad` add an input, a constant or an operation, and return its
  // result. They throw a Failure if that is impossible or not supported.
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
  Tensor Binary(Tensor a, Tensor b, kernels::Op op);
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

  // Returns the elements of `x` in the order in which they lie in memory. If `x` is the result of
  // `Transpose`, this is the order before the transposition, since `Transpose` moves no elements.
  // Throws a Failure unless `x` is an Int32 constant with `count` elements.
  std::span<const int32_t> ReadConstant(const Tensor& x, size_t count) const;

  // Returns the finished network, without operations that no output depends on. The data of its
  // constants belong to this builder.
  StoredNetwork Finish(std::span<const Tensor> inputs, std::span<const Tensor> outputs);

 private:
  // Returns the description of a value for the kernels.
  const kernels::Tensor& TensorOf(size_t value) const { return graph_.values[value].tensor; }
  bool IsConstant(size_t value) const {
    return graph_.values[value].role == kernels::Graph::Role::kConstant;
  }

  // All functions below that return a size_t return the index of a value in the graph.
  size_t AddValue(kernels::Type type, const kernels::Shape& shape, kernels::Graph::Role role);
  // Adds a constant of zeros. The caller may write to it.
  size_t AddConstant(kernels::Type type, const kernels::Shape& shape);
  // Checks an operation, and adds it. Computes it at once instead if all of its inputs are
  // constant.
  size_t Add(const kernels::Operation& operation, std::vector<size_t> inputs, kernels::Type type,
             const kernels::Shape& shape);
  // Adds an operation without any checks.
  size_t AddNode(const kernels::Operation& operation, std::vector<size_t> inputs,
                 kernels::Type type, const kernels::Shape& shape);
  // Adds an operation that has a filter and a bias. The bias consists of zeros, since the library's
  // interface has no biases: callers add a bias to the result by a separate sum. AddAsBias
  // replaces this sum, if it can, by a copy of the operation that has the caller's bias.
  size_t AddWithFilter(const kernels::Operation& operation, size_t x, size_t filter,
                       const kernels::Shape& shape);

  // Return a value of the graph that has the elements of `x`, with the dimensions in the order that
  // an operation needs. Dimension i of `x` becomes dimension order[i] of the value. If `x.value`
  // has another order, these functions add a transposition.
  //
  // If `Broadcast` has repeated the elements of `x`, `x.value` still has each element only once.
  // Only element-wise operations can use such a value. ToOrder accepts it, and the other functions
  // throw a Failure.
  size_t ToOrder(const Tensor& x, const std::vector<int32_t>& order);
  size_t ToOrderUnlessBroadcast(const Tensor& x, const std::vector<int32_t>& order);
  size_t TransposeToCallersOrder(const Tensor& x);  // in the order that the caller sees
  size_t ToNHWC(const Tensor& x);                   // for an image that the caller sees as NCHW
  // Returns the filter of a depthwise convolution in the layout that the kernel needs.
  size_t ToDepthwiseFilter(const Tensor& filter);

  // Brings the dimensions of `a` and `b` into the same order in the graph. If their orders differ,
  // transposes one of the two tensors.
  void MatchOrders(Tensor& a, Tensor& b);

  // Return a tensor for the caller that has the elements of `value`. Dimension i of the tensor is
  // dimension order[i] of `value`, or dimension i if there is no `order`.
  Tensor MakeTensor(size_t value, std::vector<int32_t> order) const;
  Tensor MakeTensor(size_t value) const;
  Tensor FromNHWC(size_t value) const;  // for an image that the caller sees as NCHW

  // Tries to add `bias` to `x` without a separate sum. If a convolution or matrix product computes
  // `x`, adds a copy of this operation with `bias` as its bias, and returns the copy's result.
  // Returns std::nullopt if that isn't possible, for example if the operation has a bias already.
  std::optional<size_t> AddAsBias(size_t x, size_t bias);

  kernels::Graph graph_;
  std::deque<std::vector<std::byte>> constants_;  // the data of the graph's constants
};

}  // namespace quiren::img
