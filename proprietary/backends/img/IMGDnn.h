#pragma once

#include <initializer_list>
#include <optional>
#include <span>
#include <unordered_map>
#include <vector>

#include "proprietary/backends/img/ImgdnnBindings.h"
#include "qir/Graph.h"

namespace quiren::img {

// Compiles a graph with the GPU vendor's library, libIMGDNN.so.
class IMGDnn {
 public:
  // How a kind of layer becomes operations of the library.
  struct Conversion {
    qir::LayerKind kind;
    bool takesInt32;  // besides floats
    // Adds the operations to the network and returns the handle of the output. On failure, returns
    // 0 or sets `error_`.
    Handle (IMGDnn::*add)(const qir::Layer& layer);
  };
  // Returns nullptr for a kind that this class can't convert.
  static const Conversion* FindConversion(qir::LayerKind kind);

  // Despite its name, `relaxFp32ToFp16` raises the precision: if it is true, Conv2DLayers and
  // FullyConnectedLayers with half-precision data are computed in single precision.
  explicit IMGDnn(bool relaxFp32ToFp16) : relaxFp32ToFp16_(relaxFp32ToFp16) {}
  ~IMGDnn();

  // Compiles the graph. May only be called once. Returns false and logs an error on failure.
  bool Build(const qir::Graph& graph);

  // Return the inputs and outputs in the order in which the compiled network expects them.
  const std::vector<const qir::Tensor*>& GetInputs() const { return inputs_; }
  const std::vector<const qir::Tensor*>& GetOutputs() const { return outputs_; }
  std::span<const uint8_t> GetBinary() const {
    return {static_cast<const uint8_t*>(binary_.data), binary_.size};
  }

 private:
  static const Conversion kConversions[];

  // Add tensors and operations to the network. Return false and log an error on failure.
  bool AddInputsAndConstants(const qir::Graph& graph);
  bool AddInputOrConstant(const qir::Tensor& tensor);
  bool AddLayer(const qir::Layer& layer);
  // Lets the library compile the network. Returns false and logs an error on failure.
  bool Compile();

  // Each of these functions adds the operations for one or several kinds of layers, and returns the
  // handle of the layer's output. On failure, it returns 0 or sets `error_`.

  // The output has no upper bound if `upper` equals `lower`.
  template <int32_t lower, int32_t upper = lower>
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
  // Adds a DepthToSpaceLayer or a SpaceToDepthLayer with `entry`, a function of the library.
  template <typename Entry>
  Handle AddDepthSpace(const qir::Layer& layer, Entry* entry, int32_t blockSize);

  // Returns 0 if the tensor isn't in the network yet.
  Handle GetHandle(const qir::Tensor& tensor) const;
  Handle GetInput(const qir::Layer& layer, uint32_t i) const {
    return GetHandle(*layer.GetInput(i));
  }
  Handle Cast(Handle input, qir::DataType from, qir::DataType to);
  // Returns the type in which a Conv2DLayer or a FullyConnectedLayer with data of `type` is
  // computed.
  qir::DataType GetComputeType(qir::DataType type) const;
  Handle CastInputToComputeType(const qir::Layer& layer, uint32_t i);
  // Casts a result from the compute type to the type of the layer's output.
  Handle CastToOutputType(const qir::Layer& layer, Handle result);
  // Adds the bias of a convolution, its third input, to `image`, which has the layout NCHW.
  Handle AddImageBias(const qir::Layer& layer, Handle image);
  Handle Reshape(Handle input, const qir::Shape& shape);
  Handle Transpose(Handle input, std::initializer_list<int32_t> permutation);
  // Graphs have images with the layout NHWC, but the library computes with NCHW.
  Handle ToNchw(Handle input) { return Transpose(input, {0, 3, 1, 2}); }
  Handle ToNhwc(Handle input) { return Transpose(input, {0, 2, 3, 1}); }

  // Calls `entry`, a function of the library that adds an operation to the network, and returns the
  // handle of the new tensor. If an earlier call has failed, adds nothing and returns 0.
  template <typename Entry, typename... Args>
  Handle AddToNetwork(Entry* entry, Args... args);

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
