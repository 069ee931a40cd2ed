#pragma once

#include "proprietary/backends/zuna/Requantization.h"
#include "proprietary/backends/zuna/legalization/DummyConvolution.h"
#include "proprietary/backends/zuna/legalization/ElementWise.h"
#include "proprietary/backends/zuna/legalization/HalfPrecision.h"
#include "proprietary/backends/zuna/legalization/Normalization.h"
#include "proprietary/backends/zuna/legalization/Padding.h"
#include "proprietary/backends/zuna/legalization/Pool.h"
#include "proprietary/backends/zuna/legalization/Power.h"
#include "proprietary/backends/zuna/legalization/Rearrangement.h"
#include "proprietary/backends/zuna/legalization/Reduction.h"
#include "qir/Numbers.h"

namespace quiren::zuna {

// Calls the rewrites that all ZUNA generations share. The visitor of ZUNA 1.5 to 2.1 and that of
// ZUNA 3.0 derive from this one, and add their own rewrites.
class LegalizationVisitor : public Rewriter {
 public:
  using Rewriter::Rewriter;

  // Computes a function in half precision if its first operand or its result has floats, and
  // another of its tensors is quantised. Half precision ends at 65504. If a quantised result can be
  // larger, the operands are multiplied by factors that keep it in range if possible.
  void Visit(const qir::Layer& layer) override {
    const bool isFunction =
        layer.Is<qir::ActivationBase, qir::ChannelWiseBase, qir::ElementWiseBase,
                 qir::UnaryMathBase, qir::PowLayer, qir::SumLayer>();
    const auto isFloat = [](const qir::Tensor* tensor) { return IsFloat(tensor->shape.type); };
    if (isFunction && (isFloat(layer.GetInput(0)) || isFloat(layer.GetOutput())) &&
        ComputeInHalfPrecision(*this, layer)) {
      return;
    }
    Rewriter::Visit(layer);
  }

#define REWRITE(name) \
  void Visit##name##Layer(const qir::name##Layer& layer) override { Rewrite##name(*this, layer); }
  REWRITE(AvgPool2D)
  REWRITE(AvgPool3D)
  REWRITE(BatchToSpace)
  REWRITE(Dequantize)
  REWRITE(InstanceNorm)
  REWRITE(L2Pool2D)
  REWRITE(L2Pool3D)
  REWRITE(LayerNorm)
  REWRITE(MaxPool2D)
  REWRITE(MaxPool3D)
  REWRITE(MinPool2D)
  REWRITE(MinPool3D)
  REWRITE(MirrorPad)
  REWRITE(Pack)
  REWRITE(Pad)
  REWRITE(Pow)
  REWRITE(Quantize)
  REWRITE(ReduceMax)
  REWRITE(ReduceMin)
  REWRITE(Reverse)
  REWRITE(SoftMax)
  REWRITE(SpaceToBatch)
  REWRITE(Split)
  REWRITE(Sum)
  REWRITE(Tile)
  REWRITE(Unpack)
#undef REWRITE

  void VisitReLU1Layer(const qir::ReLU1Layer& layer) override { RewriteClamp(*this, layer, -1, 1); }
  void VisitReLU6Layer(const qir::ReLU6Layer& layer) override { RewriteClamp(*this, layer, 0, 6); }
  void VisitClipLayer(const qir::ClipLayer& layer) override {
    RewriteClamp(*this, layer, layer.floor, layer.ceiling);
  }

  // The accelerator has a command for quantised operands only. For floats, other layers compute
  // relu6(x + 3) / 6 * x.
  void VisitHardSwishLayer(const qir::HardSwishLayer& layer) override {
    qir::Tensor* x = layer.GetInput(0);
    if (x->shape.IsQuantized()) return;
    const auto makeConstant = [&](float value) {
      return WriteNumbers(context, {x->shape.type, {1}}, value);
    };
    if (!makeConstant(3)) return Fail(fmt::format("Invalid data type: {}", x->shape.type));
    qir::GraphBuilder builder = Builder();
    qir::Tensor* y = Add<qir::ElementWiseAddLayer>(builder, x->shape, {x, makeConstant(3)});
    y = Add<qir::ReLU6Layer>(builder, x->shape, y);
    y = Add<qir::ElementWiseMulLayer>(builder, x->shape, {y, makeConstant(1.0f / 6)});
    builder.Create<qir::ElementWiseMulLayer>(layer.GetOutput()->shape, {y, x});
  }

  void VisitResizeBase(const qir::ResizeBase& layer) override {
    if (AveragesBeyondInput(layer)) ComputeInHalfPrecision(*this, layer);
  }

  // Replaces 1 / sqrt(x) by a root and a reciprocal. If the layer is quantised, both are computed
  // in half precision, since the reciprocal of a rounded root would be imprecise.
  void VisitRSqrtLayer(const qir::RSqrtLayer& layer) override {
    if (ComputeInHalfPrecision(*this, layer)) return;
    const qir::Shape& result = layer.GetOutput()->shape;
    qir::GraphBuilder builder = Builder();
    auto* root = builder.Create<qir::SqrtLayer>(result, layer.GetInput(0));
    builder.Create<qir::RecipLayer>(result, root->GetOutput());
  }

  void VisitElementWiseBase(const qir::ElementWiseBase& layer) override {
    RewriteElementWise(*this, layer);
  }
};

}  // namespace quiren::zuna
