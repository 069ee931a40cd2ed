/*
 * Expands one layer into layers that ZUNA 1.5 to 2.1 has commands for. Legalize lets the visitor
 * rewrite the layer through ExpandLayerRecursively, and then checks the outcome with HasCommand. A
 * rewrite may decline by adding no layers, so this last check decides whether the original layer
 * can stay.
 */
#include "proprietary/backends/zuna/legalization/Legalize.h"

#include "proprietary/backends/zuna/Pooling.h"
#include "proprietary/backends/zuna/legalization/LegalizationVisitor.h"

namespace quiren::zuna {
namespace {

using qir::Layer;
using qir::Tensor;

// ZUNA 1.5 to 2.1.
class V1LegalizationVisitor : public LegalizationVisitor {
 public:
  using LegalizationVisitor::LegalizationVisitor;

#define REWRITE(name) \
  void Visit##name##Layer(const qir::name##Layer& layer) override { Rewrite##name(*this, layer); }
  REWRITE(DepthToSpace)
  REWRITE(Slice)
  REWRITE(SpaceToDepth)
  REWRITE(StridedSlice)
  REWRITE(Transpose)
#undef REWRITE

  void VisitSquareLayer(const qir::SquareLayer& layer) override {
    // From ZUNA 2.0 on the layer stays, and HasCommand accepts it. Earlier targets compute x * x
    // instead.
    if (target >= compiler::TargetId::ZUNA_2_0) return;
    Tensor* x = layer.GetInput(0);
    Builder().Create<qir::ElementWiseMulLayer>(layer.GetOutput()->shape, {x, x});
  }
};

// There is a command for it, or it needs none.
bool HasCommand(const Layer& layer) {
  if (const auto* composite = layer.As<qir::CompositeLayer>()) {
    // One inner layer without a command is enough to refuse the whole composite, at any depth of
    // nesting.
    return llvm::all_of(composite->layers, HasCommand);
  }
  if (const auto* custom = layer.As<qir::BackendCustomLayer>())
    return IsCustomPoolingLayer(*custom);
  // This test must come before the list below: a kind named here is refused even if its base class
  // is accepted there.
  if (layer.Is<qir::LogSoftMaxLayer, qir::SoftMaxLayer, qir::ElementWiseDivLayer,
               qir::SquaredDifferenceLayer, qir::GroupConv2DLayer, qir::TransposeConv2DLayer>()) {
    return false;
  }
  return layer.Is<qir::ActivationBase, qir::ChannelWiseBase, qir::ElementWiseBase, qir::Conv2DBase,
                  qir::FullyConnectedLayer, qir::Pool2DBase, qir::ResizeBase, qir::ExpLayer,
                  qir::RecipLayer, qir::SqrtLayer, qir::AbsLayer, qir::NegLayer, qir::SquareLayer,
                  qir::TransposeLayer, qir::ConcatLayer, qir::DepthToSpaceLayer, qir::LoadLayer,
                  qir::StoreLayer, qir::ReshapeLayer, qir::CastLayer, qir::SpaceToBatchLayer,
                  qir::SpaceToDepthLayer, qir::OutputLayer>();
}

}  // namespace

std::optional<qir::Expansion> Legalize(qir::Context& context, Layer& layer,
                                       compiler::TargetId::Kind target,
                                       const CompilerOptions& options,
                                       const BufferQuestions& questions) {
  V1LegalizationVisitor visitor(context, target, options, questions, layer);
  qir::Expansion expansion = ExpandLayerRecursively(visitor, layer);
  // Without new layers, the original must have a command itself. Otherwise only the new layers
  // count. A failure that the visitor recorded overrules both.
  const bool stays = expansion.layers.empty();
  if (visitor.hasFailed ||
      !(stays ? HasCommand(layer) : llvm::all_of(expansion.layers, HasCommand)))
    return std::nullopt;
  return expansion;
}

}  // namespace quiren::zuna
