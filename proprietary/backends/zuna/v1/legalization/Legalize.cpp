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

// Has functions that put other layers in the place of a layer, one for each kind of layer that may
// need it. A function does nothing if the layer can stay. Most rewrites are those of all
// generations, in zuna/legalization/.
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

  // Makes a vector of the slopes, with one for each channel, as commands read them.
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

  // Puts a copy behind a reshape from many channels to few. ZUNA 1.5 and 1.7 store tensors of few
  // channels in another layout. A reshape can't change the layout, but a copy can. Results that
  // only leave the graph get no copy.
  void VisitReshapeLayer(const qir::ReshapeLayer& layer) override {
    const Tensor *input = layer.GetInput(0), *output = layer.GetOutput();
    if (target > TargetId::ZUNA_1_7 || input->shape.Back() <= kFewChannels ||
        output->shape.Back() > kFewChannels || IsOnlyGraphOutput(*output) ||
        llvm::all_of(root.GetOutputs(), qir::IsOnlyGraphOutput)) {
      return;
    }

    if (!output->uses.empty()) {  // the copy may be there already
      const auto* load = output->uses.begin()->user->As<qir::LoadLayer>();
      if (load && load->volatility) return;
    }

    qir::GraphBuilder builder = Builder();
    Copy(builder, Add<qir::ReshapeLayer>(builder, output->shape, layer.GetInput(0)));
  }

  // Puts a copy before some resizes: on ZUNA 1.5, inputs of the network and constants are copied
  // before they are resized. A resize whose averages the type of its input can't hold is replaced
  // by other layers.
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

  // Up to this number of channels, tensors have a layout of their own.
  static constexpr uint32_t kFewChannels = 4;

  // Adds a copy that later passes don't remove.
  static Tensor* Copy(qir::GraphBuilder& builder, Tensor* tensor) {
    return Add<qir::LoadLayer>(builder, tensor->shape, tensor, NNTesseract{}, NNMultiplier{},
                               /*volatility=*/true);
  }

  // The second operand must have an element for each channel. If it is a constant with fewer, such
  // as a single one, this repeats them.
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

// Returns whether the accelerator has a command for the layer, or needs none. Layers without a
// command must be replaced by others. A CompositeLayer holds several layers, which a single command
// computes.
bool IsLegal(const Layer& layer) {
  using namespace qir;  // NOLINT: a list of its layers
  if (const auto* composite = layer.As<CompositeLayer>()) {
    return llvm::all_of(composite->layers, IsLegal);
  }

  if (const auto* custom = layer.As<BackendCustomLayer>()) return IsCustomPoolingLayer(*custom);

  if (const auto* pool = layer.As<Pool2DBase>()) {
    // The window of most pools must be small, or cover the whole image.
    return layer.Is<Recip2DSumLayer, RecipSqrtOf2DMeanLayer>() ||
           IsSupportedGlobalPool2D(*pool, V1_X::PoolWindowLimits) ||
           IsSupportedPool2DWindow(*pool, V1_X::PoolWindowLimits);
  }

  // These kinds have no command, but belong to families in the list below, such as ElementWiseBase.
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

// Finds layers that the accelerator has commands for, and that compute the same as `layer`. Returns
// an expansion without layers if `layer` has a command itself, and std::nullopt if it can't be
// computed.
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
