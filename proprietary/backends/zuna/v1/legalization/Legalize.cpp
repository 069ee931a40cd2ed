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

// Replaces layers by others that the accelerator can compute. There is a function for each kind of
// layer that may need this. It does nothing if the layer can stay. Most of these functions call a
// rewrite from zuna/legalization/.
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

  // Commands read the slopes as a vector, so this gives constant slopes a single axis.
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
    if (target >= TargetId::ZUNA_2_0) return;  // these have a command for it
    Tensor* x = layer.GetInput(0);
    Builder().Create<qir::ElementWiseMulLayer>(layer.GetOutput()->shape, {x, x});
  }

  // Puts a copy behind a reshape from many channels to few. Tensors of few channels can have
  // another layout. On ZUNA 1.5 and 1.7, a copy can change the layout, but a reshape can't.
  void VisitReshapeLayer(const qir::ReshapeLayer& layer) override {
    if (target > TargetId::ZUNA_1_7) return;
    const Tensor *input = layer.GetInput(0), *output = layer.GetOutput();
    const bool changesLayout =
        input->shape.Back() > kFewChannels && output->shape.Back() <= kFewChannels;
    if (!changesLayout) return;

    // Add no copy if `output` is an output of the graph that no other layer reads. Also add none if
    // all results of `root` are such outputs of the graph. `root` is the layer that Legalize
    // replaces: this reshape, or a layer whose replacement contains this reshape.
    const bool leavesGraph =
        IsOnlyGraphOutput(*output) || llvm::all_of(root.GetOutputs(), qir::IsOnlyGraphOutput);
    if (leavesGraph) return;

    // Add no copy if the first layer that reads the result already is one: a volatile load.
    if (!output->uses.empty()) {
      const auto* load = output->uses.begin()->user->As<qir::LoadLayer>();
      if (load && load->volatility) return;
    }

    qir::GraphBuilder builder = Builder();
    Copy(builder, Add<qir::ReshapeLayer>(builder, output->shape, layer.GetInput(0)));
  }

  // Computes a bilinear resize of 8-bit data in half precision if the result has a finer scale than
  // the input. In 8 bits, the accelerator would round the averages to the scale of the input. On
  // ZUNA 1.5, any other resize of a constant, or of an input of the graph, reads a copy of this
  // tensor.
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

  // Tensors with up to this many channels can have a special layout in memory, with less padding
  // behind each pixel.
  static constexpr uint32_t kFewChannels = 4;

  // Adds a copy that later passes don't remove.
  static Tensor* Copy(qir::GraphBuilder& builder, Tensor* tensor) {
    return Add<qir::LoadLayer>(builder, tensor->shape, tensor, NNTesseract{}, NNMultiplier{},
                               /*volatility=*/true);
  }

  // The second operand must have an element for each channel. If it is a constant with a
  // single element, this function repeats that element.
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

// Returns whether the accelerator has a command for the pool. The window of most pools must be
// small, or cover the whole image.
bool IsLegalPool(const qir::Pool2DBase& pool) {
  return pool.Is<qir::Recip2DSumLayer, qir::RecipSqrtOf2DMeanLayer>() ||
         IsSupportedGlobalPool2D(pool, V1_X::PoolWindowLimits) ||
         IsSupportedPool2DWindow(pool, V1_X::PoolWindowLimits);
}

// Returns whether the accelerator has a command for the layer, or needs none.
bool IsLegal(const Layer& layer) {
  using namespace qir;  // NOLINT: a list of its layers
  if (const auto* composite = layer.As<CompositeLayer>()) {
    return llvm::all_of(composite->layers, IsLegal);
  }
  if (const auto* custom = layer.As<BackendCustomLayer>()) return IsCustomPoolingLayer(*custom);
  if (const auto* pool = layer.As<Pool2DBase>()) return IsLegalPool(*pool);

  // These layers have no command, although the list below has their base classes, such as
  // ElementWiseBase.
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

// Returns layers that the accelerator has commands for, and that together compute the same as
// `layer`. Returns an expansion without layers if `layer` can stay as it is, and std::nullopt if
// the accelerator can't compute it.
std::optional<qir::Expansion> Legalize(qir::Context& context, Layer& layer,
                                       compiler::TargetId::Kind target,
                                       const CompilerOptions& options,
                                       const BufferQuestions& questions) {
  V1LegalizationVisitor visitor(context, target, options, questions, layer);
  qir::Expansion expansion = ExpandLayerRecursively(visitor, layer);
  if (visitor.hasFailed) return std::nullopt;

  const bool staysAsItIs = expansion.layers.empty();
  const bool isLegal = staysAsItIs ? IsLegal(layer) : llvm::all_of(expansion.layers, IsLegal);
  if (!isLegal) return std::nullopt;
  return expansion;
}

}  // namespace quiren::zuna::V1_X
