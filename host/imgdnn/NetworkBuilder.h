#pragma once

#include <deque>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "host/imgdnn/StoredNetwork.h"
#include "quiren/proprietary/img/Imgdnn.h"

namespace quiren::img {

// A network while its caller adds one operation after the other. What depends on constants alone is
// computed at once.
//
// Callers wrap their NHWC images in transpositions, since the library computes NCHW, and the
// kernels compute NHWC again. So a transposition only notes the order of the dimensions; elements
// move when an operation needs them in another one, which hardly any does.
class NetworkBuilder {
 public:
  struct Tensor {
    size_t value;                // in the graph
    std::vector<int32_t> order;  // dimension i is dimension order[i] of the value
    // The extent of the value is 1 along a dimension that was inserted, whatever it is here.
    kernels::Shape shape;
  };
  // (height, width), or what goes before or behind an image's rows and columns.
  using Pair = const uint32_t*;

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
  // kDepthToSpace and its like.
  Tensor Blocks(const Tensor& x, kernels::Op op, uint32_t height, uint32_t width,
                const kernels::Padding& padding = {});
  Tensor Resize(const Tensor& x, kernels::Op op, uint32_t height, uint32_t width);
  Tensor Pad(const Tensor& x, const int32_t* before, const int32_t* behind);

  // The elements of a constant.
  std::span<const int32_t> ReadConstant(const Tensor& x, size_t count) const;

  // What the outputs need, and nothing else. The graph's constants stay here.
  StoredNetwork Finish(std::span<const Tensor> inputs, std::span<const Tensor> outputs);

 private:
  const kernels::Tensor& At(size_t value) const { return graph_.values[value].tensor; }
  bool IsConstant(size_t value) const {
    return graph_.values[value].role == kernels::Graph::Role::kConstant;
  }

  // These answer with values.
  size_t AddValue(kernels::Type type, const kernels::Shape& shape, kernels::Graph::Role role);
  size_t AddConstant(kernels::Type type, const kernels::Shape& shape);  // of zeros
  size_t Add(const kernels::Operation& operation, std::vector<size_t> inputs, kernels::Type type,
             const kernels::Shape& shape);
  size_t AddNode(const kernels::Operation& operation, std::vector<size_t> inputs,
                 kernels::Type type, const kernels::Shape& shape);
  // An operation with a filter, and without a bias.
  size_t AddFilter(const kernels::Operation& operation, size_t x, size_t filter,
                   const kernels::Shape& shape);
  // The tensor with its dimensions in that order. `Arrange` leaves those that repeat at 1.
  size_t Arrange(const Tensor& x, const std::vector<int32_t>& order);
  size_t ArrangeWhole(const Tensor& x, const std::vector<int32_t>& order);
  size_t ArrangePlainly(const Tensor& x);
  size_t ArrangeImage(const Tensor& x);

  Tensor View(size_t value, std::vector<int32_t> order) const;
  Tensor PlainView(size_t value) const;
  Tensor ImageView(size_t value) const;
  // The sum as a result of the operation that computes `x`, if that takes a bias.
  std::optional<size_t> AddAsBias(size_t x, size_t bias);

  kernels::Graph graph_;
  std::deque<std::vector<std::byte>> constants_;
};

}  // namespace quiren::img
