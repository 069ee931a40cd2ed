#include "proprietary/backends/zuna/ElementSize.h"
#include "proprietary/backends/zuna/legalization/DummyConvolution.h"
#include "proprietary/backends/zuna/v1/passes/Passes.h"
#include "qir/Graph.h"

namespace quiren::zuna::V1_X {
namespace {

using qir::Dimensions;
using qir::Tensor;

// Returns whether this image has few channels, and a convolution can write it without gaps between
// its pixels.
bool CanWriteWithoutGaps(const Tensor& image) {
  const auto dims = TryNormalizeTo4D(image.shape);
  if (!dims || dims->IsDynamic() || IsFloat(image.shape.type)) return false;

  const uint32_t channels = (*dims)[Dimensions::C];
  if (channels != 1) return channels <= 4;
  // An image with a single channel needs an even number of rows, and a multiple of 16 columns.
  const uint32_t rows = (*dims)[Dimensions::N] * (*dims)[Dimensions::H];
  const uint32_t columns = (*dims)[Dimensions::W];
  return rows % 2 == 0 && columns % 16 == 0;
}

// Returns whether this image has few channels, and a convolution can read it without gaps between
// its pixels. The rules for reading are stricter than those for writing.
bool CanReadWithoutGaps(const Tensor& image) {
  if (!CanWriteWithoutGaps(image)) return false;
  if (GetElementByteSize(image.shape.type) == 2) return false;
  const Dimensions dims = NormalizeTo4D(image.shape);
  const uint32_t channels = dims[Dimensions::C], columns = dims[Dimensions::W];
  return channels == 1 ? columns <= 1024 : channels != 2;
}

// Returns whether the layer needs gaps between the pixels of images with few channels.
bool NeedsGaps(const qir::Layer& layer) {
  return !layer.Is<qir::Conv2DLayer, qir::DepthToSpaceLayer>();
}

// Returns whether a convolution should copy this input of the network, to add gaps between its
// pixels in memory. This is the case if a layer that reads the input needs such gaps, and a
// convolution can read the input without them.
bool NeedsCopyBehind(const qir::Input& input) {
  return CanReadWithoutGaps(input) &&
         llvm::any_of(input.uses, [](const qir::InputLink& use) { return NeedsGaps(*use.user); });
}

// Returns whether a convolution should copy this output of the network, to remove the gaps between
// its pixels in memory. This is the case if the layer that computes the output needs such gaps, and
// a convolution can write the output without them.
bool NeedsCopyBefore(const Tensor& output) {
  const qir::Layer* producer = output.GetProducer();
  return CanWriteWithoutGaps(output) && producer && NeedsGaps(*producer);
}

// Inserts a convolution that copies the image, by multiplying it by 1. Most layers need gaps
// between pixels with few channels, but the network's inputs and outputs should have none. The copy
// can add or remove these gaps. Returns nullptr, and inserts nothing, if the accelerator can't run
// the convolution.
qir::Layer* TryInsertCopy(DummyLayerPass& pass, qir::Graph& graph, Tensor& image,
                          qir::LayerList::iterator position) {
  const qir::Layer* producer = image.GetProducer();  // nullptr for an input of the network
  qir::LayerList newLayers;
  qir::GraphBuilder builder(graph.GetContext(), newLayers, producer ? producer->origin : nullptr);
  const Tensor* copy =
      CreateDummyConv2D(builder, image.shape, &image, GetCopyingWeight(image.shape));
  qir::Layer* convolution = copy->GetProducer();
  if (!pass.settings.FitsBuffers(*convolution)) return nullptr;

  graph.SpliceAll(position, newLayers);
  pass.dummies.insert(convolution);  // later passes may remove it again
  return convolution;
}

}  // namespace

// Lets images with few channels enter and leave the network without gaps between their pixels in
// memory. Most layers need these gaps, but plain convolutions don't. So this inserts convolutions
// that only copy, behind inputs of the network and before its outputs.
bool InsertDummyConv2DAtIOPass::Run(qir::Graph& graph) {
  for (qir::Input* input : graph.GetInputs()) {
    if (!NeedsCopyBehind(*input)) continue;
    qir::Layer* copy = TryInsertCopy(*this, graph, *input, graph.begin());
    if (copy) input->ReplaceUsesExcept(copy->GetOutput(), copy);
  }

  for (qir::OutputLayer* output : graph.outputs) {
    Tensor& result = *output->GetInput(0);
    if (!NeedsCopyBefore(result)) continue;
    qir::Layer* copy = TryInsertCopy(*this, graph, result, PositionOf(output));
    if (copy) output->SetInput(0, copy->GetOutput());
  }
  return true;
}

}  // namespace quiren::zuna::V1_X
