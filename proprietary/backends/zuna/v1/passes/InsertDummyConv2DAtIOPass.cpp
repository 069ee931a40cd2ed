#include "proprietary/backends/zuna/ElementSize.h"
#include "proprietary/backends/zuna/legalization/DummyConvolution.h"
#include "proprietary/backends/zuna/v1/passes/Passes.h"
#include "qir/Graph.h"

namespace quiren::zuna::V1_X {
namespace {

using qir::Dimensions;
using qir::Tensor;

// Returns whether the tensor has so few channels that the gaps between its pixels would take more
// memory than the pixels, and whether a convolution can read it, or write it, without gaps.
bool IsNarrow(const Tensor& tensor, bool isInput) {
  const qir::Shape& shape = tensor.shape;
  const auto dims = TryNormalizeTo4D(shape);
  if (!dims || dims->IsDynamic() || IsFloat(shape.type)) return false;
  const uint32_t channels = (*dims)[Dimensions::C], width = (*dims)[Dimensions::W];
  if (isInput && (channels == 2 || GetElementByteSize(shape.type) == 2)) return false;
  if (channels != 1) return channels < 5;
  const bool hasEvenRows = (*dims)[Dimensions::N] % 2 == 0 || (*dims)[Dimensions::H] % 2 == 0;
  return hasEvenRows && width % 16 == 0 && (!isInput || width <= 1024);
}

// Returns whether the layer itself can read and write images without gaps.
bool NeedsNoGaps(const qir::Layer& layer) {
  return layer.Is<qir::Conv2DLayer, qir::DepthToSpaceLayer>();
}

}  // namespace

bool InsertDummyConv2DAtIOPass::Run(qir::Graph& graph) {
  qir::Context& context = graph.GetContext();
  // Inserts a dummy convolution that reads `tensor`. Returns nullptr when the accelerator can't run
  // it.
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

  for (qir::Input* input : graph.GetInputs()) {
    const auto needsGaps = [](const qir::InputLink& use) { return !NeedsNoGaps(*use.user); };
    if (!IsNarrow(*input, /*isInput=*/true) || !llvm::any_of(input->uses, needsGaps)) continue;
    if (qir::Layer* dummy = insertDummy(*input, graph.begin(), /*origin=*/nullptr)) {
      input->ReplaceUsesExcept(dummy->GetOutput(), dummy);
    }
  }
  for (qir::OutputLayer* output : graph.outputs) {
    Tensor& tensor = *output->GetInput(0);
    const qir::Layer* producer = tensor.GetProducer();
    if (!producer || NeedsNoGaps(*producer) || !IsNarrow(tensor, /*isInput=*/false)) continue;
    if (qir::Layer* dummy = insertDummy(tensor, PositionOf(output), producer->origin)) {
      output->SetInput(0, dummy->GetOutput());
    }
  }
  return true;
}

}  // namespace quiren::zuna::V1_X
