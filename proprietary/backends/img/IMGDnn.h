#pragma once

#include <initializer_list>
#include <optional>
#include <span>
#include <unordered_map>
#include <vector>

#include "proprietary/backends/img/ImgdnnBindings.h"
#include "qir/Graph.h"

namespace quiren::img {

// How the library calls the type. Nothing for one that it doesn't know.
std::optional<TensorType> GetTensorType(const qir::Shape& shape);

// Builds an imgdnn network from a graph, and compiles it.
class IMGDnn {
 public:
  // With `relaxFp32ToFp16`, half-precision convolutions and matrix products are computed in single
  // precision.
  explicit IMGDnn(bool relaxFp32ToFp16) : relaxFp32ToFp16_(relaxFp32ToFp16) {}
  ~IMGDnn();

  // Once. False, and a line in the log, when the library fails.
  bool Build(const qir::Graph& graph);

  // In the order that the compiled network has them in.
  const std::vector<const qir::Tensor*>& GetInputs() const { return inputs_; }
  const std::vector<const qir::Tensor*>& GetOutputs() const { return outputs_; }
  std::span<const uint8_t> GetBinary() const {
    return {static_cast<const uint8_t*>(binary_.data), binary_.size};
  }

 private:
  bool Declare(const qir::Tensor& tensor);
  bool Compile();

  // These answer with the handle of a result.
  Handle Convert(const qir::Layer& layer);
  Handle AddReLU(const qir::Layer& layer, float lower, std::optional<float> upper);
  Handle AddUnary(const qir::Layer& layer, UnaryOperation operation);
  Handle AddBinary(const qir::TwoOperandLayer& layer, BinaryOperation operation);
  Handle AddPool(const qir::Pool2DBase& layer, PoolOperation operation);
  Handle AddConv2D(const qir::Conv2DLayer& layer);
  Handle AddDepthwiseConv2D(const qir::DepthwiseConv2DLayer& layer);
  Handle AddFullyConnected(const qir::FullyConnectedLayer& layer);
  Handle AddConcat(const qir::ConcatLayer& layer);
  Handle AddMean(const qir::MeanLayer& layer);
  Handle AddResize(const qir::ResizeLayer& layer);
  Handle AddPad(const qir::PadLayer& layer);
  Handle AddStridedSlice(const qir::StridedSliceLayer& layer);
  // Depth to space, or the other way round.
  template <typename Entry>
  Handle AddBlocks(const qir::Layer& layer, Entry* entry, int32_t blockSize);

  Handle GetHandle(const qir::Tensor& tensor) const;
  Handle GetInput(const qir::Layer& layer, uint32_t i) const {
    return GetHandle(*layer.GetInput(i));
  }
  Handle Cast(Handle input, qir::DataType from, qir::DataType to);
  // What half-precision data is computed in.
  qir::DataType GetWideType(qir::DataType type) const;
  Handle GetWideInput(const qir::Layer& layer, uint32_t i);
  // The result in the type that the layer declares.
  Handle Narrow(const qir::Layer& layer, Handle result);
  // To an image that is still NCHW.
  Handle AddImageBias(const qir::Layer& layer, Handle image);
  Handle Reshape(Handle input, const qir::Shape& shape);
  Handle Transpose(Handle input, std::initializer_list<int32_t> permutation);
  // Images come as NHWC; the library computes them as NCHW.
  Handle ToNchw(Handle input) { return Transpose(input, {0, 3, 1, 2}); }
  Handle ToNhwc(Handle input) { return Transpose(input, {0, 2, 3, 1}); }

  // Calls an entry that adds something to the network. After a failure nothing is added any more.
  template <typename Entry, typename... Args>
  Handle Add(Entry* entry, Args... args);

  const ImgdnnBindings& library_ = ImgdnnBindings::Get();
  const ImgdnnContext context_;
  const bool relaxFp32ToFp16_;
  Error error_ = Error::kSuccess;
  ImgdnnHandle network_;
  NetworkBinary binary_;
  std::unordered_map<uint64_t, Handle> handles_;  // by tensor id
  std::vector<const qir::Tensor*> inputs_, outputs_;
};

}  // namespace quiren::img
