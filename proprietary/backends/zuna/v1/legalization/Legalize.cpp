#include "proprietary/backends/zuna/v1/legalization/Legalize.h"

#include "proprietary/backends/zuna/Pooling.h"
#include "proprietary/backends/zuna/legalization/Constants.h"
#include "proprietary/backends/zuna/legalization/Convolution.h"
#include "proprietary/backends/zuna/legalization/LegalizationVisitor.h"
#include "proprietary/backends/zuna/legalization/Recurrent.h"
#include "proprietary/backends/zuna/legalization/TransposedConvolution.h"
#include "qir/LayerQueries.h"

namespace quiren::zuna::V1_X {
namespace {

using qir::Layer;
using qir::Tensor;

// ZUNA 1.5 to 2.1.
class V1LegalizationVisitor : public LegalizationVisitor {
 public:
  using LegalizationVisitor::LegalizationVisitor;

#define REWRITE(name) \
  void Visit##name##Layer(const qir::name##Layer& layer) override { Rewrite##name(*this, layer); }
  REWRITE(Conv2D)
  REWRITE(DepthToSpace)
  REWRITE(DepthwiseConv2D)
  REWRITE(FullyConnected)
  REWRITE(GroupConv2D)
  REWRITE(Mean)
  REWRITE(QLSTM)
  REWRITE(Requantize)
  REWRITE(Slice)
  REWRITE(SpaceToDepth)
  REWRITE(StridedSlice)
  REWRITE(Transpose)
  REWRITE(TransposeConv2D)
#undef REWRITE

  void VisitTransposeConv2DVariant(const qir::TransposeConv2DVariant& layer) override {
    RewriteTransposeConv2DVariant(*this, layer);
  }

  // Its slopes are a vector.
  void VisitPReluLayer(const qir::PReluLayer& layer) override {
    const qir::Constant* slopes = AsConstant(layer.GetInput(1));
    if (!slopes || slopes->shape.GetRank() == 1) return;
    const uint32_t channels = slopes->shape.Back();
    if (slopes->shape.GetNumElements() != channels) return Fail("it has more slopes than channels");
    qir::Constant* vector =
        context.CreateConstant({slopes->shape.type, {channels}, slopes->shape.quant}, slopes->data);
    Builder().Create<qir::PReluLayer>(layer.GetOutput()->shape, {layer.GetInput(0), vector});
  }

  void VisitChannelWiseAddLayer(const qir::ChannelWiseAddLayer& layer) override {
    ExpandOperand(layer);
  }
  void VisitChannelWiseMulLayer(const qir::ChannelWiseMulLayer& layer) override {
    ExpandOperand(layer);
  }

  void VisitSquareLayer(const qir::SquareLayer& layer) override {
    if (target >= TargetId::ZUNA_2_0) return;
    Tensor* x = layer.GetInput(0);
    Builder().Create<qir::ElementWiseMulLayer>(layer.GetOutput()->shape, {x, x});
  }

  // A reshape can't narrow the blocks in which channels are kept, but a copy behind it can.
  void VisitReshapeLayer(const qir::ReshapeLayer& layer) override {
    const Tensor *input = layer.GetInput(0), *output = layer.GetOutput();
    if (target > TargetId::ZUNA_1_7 || input->shape.Back() <= kNarrowBlock ||
        output->shape.Back() > kNarrowBlock || IsOnlyGraphOutput(*output) ||
        llvm::all_of(root.GetOutputs(), qir::IsOnlyGraphOutput)) {
      return;
    }
    if (!output->uses.empty()) {
      const auto* load = output->uses.begin()->user->As<qir::LoadLayer>();
      if (load && load->volatility) return;
    }
    qir::GraphBuilder builder = Builder();
    Copy(builder, Add<qir::ReshapeLayer>(builder, output->shape, layer.GetInput(0)));
  }

  // This generation resizes only what a command has written.
  void VisitResizeLayer(const qir::ResizeLayer& layer) override {
    if (AveragesBeyondInput(layer)) return VisitResizeBase(layer);
    Tensor* input = layer.GetInput(0);
    if (target != TargetId::ZUNA_1_5 || !(input->IsConstant() || input->IsInput())) return;
    qir::GraphBuilder builder = Builder();
    builder.Create<qir::ResizeLayer>(layer.GetOutput()->shape, Copy(builder, input), layer.mode,
                                     layer.alignCorners, layer.halfPixelCenters);
  }

 private:
  using TargetId = compiler::TargetId;

  // Up to so many channels are kept in blocks of their own.
  static constexpr uint32_t kNarrowBlock = 4;

  // One that later passes keep.
  static Tensor* Copy(qir::GraphBuilder& builder, Tensor* tensor) {
    return Add<qir::LoadLayer>(builder, tensor->shape, tensor, NNTesseract{}, NNMultiplier{}, true);
  }

  // A single constant becomes one for each channel.
  template <typename T>
  void ExpandOperand(const T& layer) {
    const qir::Constant* operand = AsConstant(layer.GetInput(1));
    const uint32_t channels = layer.GetInput(0)->shape.Back();
    if (!operand || operand->shape.GetNumElements() == channels) return;
    qir::Constant* expanded =
        ExpandConstant(context, {operand->shape.type, {channels}, operand->shape.quant}, *operand);
    if (expanded) Builder().Create<T>(layer.GetOutput()->shape, {layer.GetInput(0), expanded});
  }
};

// There is a command for it, or it needs none.
bool IsLegal(const Layer& layer) {
  using namespace qir;  // NOLINT: a list of its layers
  if (const auto* composite = layer.As<CompositeLayer>()) {
    return llvm::all_of(composite->layers, IsLegal);
  }
  if (const auto* custom = layer.As<BackendCustomLayer>()) return IsCustomPoolingLayer(*custom);
  if (const auto* pool = layer.As<Pool2DBase>()) {
    return layer.Is<Recip2DSumLayer, RecipSqrtOf2DMeanLayer>() ||
           IsSupportedGlobalPool2D(*pool, V1_X::PoolWindowLimits) ||
           IsSupportedPool2DWindow(*pool, V1_X::PoolWindowLimits);
  }
  if (layer.Is<SoftMaxLayer, LogSoftMaxLayer, ElementWiseDivLayer, SquaredDifferenceLayer,
               GroupConv2DLayer, TransposeConv2DLayer>()) {
    return false;
  }
  return layer.Is<ActivationBase, ChannelWiseBase, ElementWiseBase, Conv2DBase, FullyConnectedLayer,
                  ResizeBase, AbsLayer, ExpLayer, NegLayer, RecipLayer, SqrtLayer, SquareLayer,
                  CastLayer, ConcatLayer, DepthToSpaceLayer, LoadLayer, OutputLayer, ReshapeLayer,
                  StoreLayer, TransposeLayer>();
}

}  // namespace

std::optional<qir::Expansion> Legalize(qir::Context& context, Layer& layer,
                                       compiler::TargetId::Kind target,
                                       const CompilerOptions& options,
                                       const BufferQuestions& questions) {
  V1LegalizationVisitor visitor(context, target, options, questions, layer);
  qir::Expansion expansion = ExpandLayerRecursively(visitor, layer);
  const bool isLegal =
      expansion.layers.empty() ? IsLegal(layer) : llvm::all_of(expansion.layers, IsLegal);
  if (visitor.hasFailed || !isLegal) return std::nullopt;
  return expansion;
}

}  // namespace quiren::zuna::V1_X
