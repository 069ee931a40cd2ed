#include "proprietary/backends/zuna/ElementSize.h"
#include "proprietary/backends/zuna/legalization/DummyConvolution.h"
#include "proprietary/backends/zuna/v1/passes/Passes.h"
#include "qir/Graph.h"

namespace quiren::zuna::V1_X {
namespace {

using qir::Dimensions;
using qir::Tensor;

// Returns whether a convolution can read (`isInput`) or write (otherwise) this image without gaps
// between its pixels. That is only possible for images of few channels, and depends on their
// number.
bool CanBeGapless(const Tensor& tensor, bool isInput) {
  const qir::Shape& shape = tensor.shape;
  const auto dims = TryNormalizeTo4D(shape);
  if (!dims || dims->IsDynamic() || IsFloat(shape.type)) return false;
  const uint32_t channels = (*dims)[Dimensions::C], width = (*dims)[Dimensions::W];
  if (isInput && (channels == 2 || GetElementByteSize(shape.type) == 2)) return false;

  // An image with a single channel must also have suitable extents.
  if (channels != 1) return channels < 5;
  const bool hasEvenRows = (*dims)[Dimensions::N] % 2 == 0 || (*dims)[Dimensions::H] % 2 == 0;
  return hasEvenRows && width % 16 == 0 && (!isInput || width <= 1024);
}

// Returns whether the layer needs gaps between the pixels of images with few channels.
bool NeedsGaps(const qir::Layer& layer) {
  return !layer.Is<qir::Conv2DLayer, qir::DepthToSpaceLayer>();
}

// Returns whether this input of the network can do without gaps, but a layer that reads it can't.
bool NeedsConvolutionBehind(const qir::Input& input) {
  return CanBeGapless(input, /*isInput=*/true) &&
         llvm::any_of(input.uses, [](const qir::InputLink& use) { return NeedsGaps(*use.user); });
}

// Returns whether this output of the network can do without gaps, but the layer that computes it
// can't.
bool NeedsConvolutionBefore(const Tensor& output) {
  const qir::Layer* producer = output.GetProducer();
  return CanBeGapless(output, /*isInput=*/false) && producer && NeedsGaps(*producer);
}

}  // namespace

// Lets inputs and outputs of the network lie in memory without gaps between their pixels. Most
// layers need such gaps in images with few channels, but convolutions don't. So this inserts a
// dummy, a convolution that multiplies by 1, between an input or output and a layer that needs
// gaps.
bool InsertDummyConv2DAtIOPass::Run(qir::Graph& graph) {
  qir::Context& context = graph.GetContext();

  // Inserts a convolution that copies `tensor` before `position`. Returns nullptr, and inserts
  // nothing, if the accelerator can't run it.
  const auto insertDummy = [&](Tensor& tensor, qir::LayerList::iterator position,
                               const qir::LayerOrigin* origin) -> qir::Layer* {
    qir::LayerList candidate;
    qir::GraphBuilder builder(context, candidate, origin);
    CreateDummyConv2D(builder, tensor.shape, &tensor, GetCopyingWeight(tensor.shape));
    qir::Layer& layer = candidate.back();
    if (!settings.questions.fitsBuffers(layer)) return nullptr;

    graph.SpliceAll(position, candidate);
    dummies.insert(&layer);
    return &layer;
  };

  // Behind an input: all layers that read the input read the dummy's result instead.
  for (qir::Input* input : graph.GetInputs()) {
    if (!NeedsConvolutionBehind(*input)) continue;
    if (qir::Layer* dummy = insertDummy(*input, graph.begin(), /*origin=*/nullptr)) {
      input->ReplaceUsesExcept(dummy->GetOutput(), dummy);
    }
  }

  // Before an output: the output becomes the dummy's result.
  for (qir::OutputLayer* output : graph.outputs) {
    Tensor& tensor = *output->GetInput(0);
    if (!NeedsConvolutionBefore(tensor)) continue;
    if (qir::Layer* dummy = insertDummy(tensor, PositionOf(output), tensor.GetProducer()->origin)) {
      output->SetInput(0, dummy->GetOutput());
    }
  }
  return true;
}

}  // namespace quiren::zuna::V1_X
