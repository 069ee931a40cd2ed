#pragma once

#include "proprietary/backends/zuna/legalization/DummyConvolution.h"
#include "proprietary/backends/zuna/legalization/ElementWise.h"
#include "proprietary/backends/zuna/legalization/HalfPrecision.h"
#include "proprietary/backends/zuna/legalization/Normalization.h"
#include "proprietary/backends/zuna/legalization/Pool.h"
#include "proprietary/backends/zuna/legalization/Rearrangement.h"

namespace quiren::zuna {

// The rewrites that all generations share. Each generation derives a visitor of its own.
class LegalizationVisitor : public Rewriter {
 public:
  using Rewriter::Rewriter;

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
  REWRITE(Pack)
  REWRITE(Quantize)
  REWRITE(Reverse)
  REWRITE(SoftMax)
  REWRITE(SpaceToBatch)
  REWRITE(Split)
  REWRITE(Tile)
  REWRITE(Unpack)
#undef REWRITE

  // As two steps: no 8-bit quantisation holds what comes in between.
  void VisitRSqrtLayer(const qir::RSqrtLayer& layer) override {
    if (ComputeInHalves(*this, layer, 1)) return;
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
