#pragma once

#include <initializer_list>
#include <optional>
#include <span>
#include <unordered_map>
#include <vector>

#include "proprietary/backends/img/ImgdnnBindings.h"
#include "qir/Graph.h"

namespace quiren::img {

// Builds an imgdnn network from a graph, and compiles it.
class IMGDnn {
 public:
  // What becomes of a kind of layer.
  struct Conversion {
    qir::LayerKind kind;
    bool takesInt32;  // as well as floats
    Handle (IMGDnn::*add)(const qir::Layer& layer);
  };
  // Null for a kind that the library can't compute.
  static const Conversion* FindConversion(qir::LayerKind kind);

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
  static const Conversion kConversions[];

  bool Declare(const qir::Tensor& tensor);
  bool Compile();

  // These answer with the handle of a result.
  template <int32_t lower, int32_t upper = lower>  // without an upper bound where both are the same
  Handle AddReLU(const qir::Layer& layer);
  template <UnaryOperation operation>
  Handle AddUnary(const qir::Layer& layer);
  template <BinaryOperation operation>
  Handle AddBinary(const qir::Layer& layer);
  template <PoolOperation operation>
  Handle AddPool(const qir::Layer& layer);
  Handle AddConv2D(const qir::Layer& layer);
  Handle AddDepthwiseConv2D(const qir::Layer& layer);
  Handle AddFullyConnected(const qir::Layer& layer);
  Handle AddConcat(const qir::Layer& layer);
  Handle AddMean(const qir::Layer& layer);
  Handle AddResize(const qir::Layer& layer);
  Handle AddDepthToSpace(const qir::Layer& layer);
  Handle AddSpaceToDepth(const qir::Layer& layer);
  Handle AddBatchToSpace(const qir::Layer& layer);
  Handle AddSpaceToBatch(const qir::Layer& layer);
  Handle AddPad(const qir::Layer& layer);
  Handle AddStridedSlice(const qir::Layer& layer);
  Handle AddSoftMax(const qir::Layer& layer);
  Handle AddReshape(const qir::Layer& layer);
  Handle AddDequantize(const qir::Layer& layer);
  Handle AddTranspose(const qir::Layer& layer);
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
  NetworkBinary binary_ = {};
  std::unordered_map<uint64_t, Handle> handles_;  // by tensor id
  std::vector<const qir::Tensor*> inputs_, outputs_;
};

}  // namespace quiren::img
