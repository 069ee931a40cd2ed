#include "proprietary/backends/zuna/v1/passes/Passes.h"
#include "qir/Graph.h"

namespace quiren::zuna::V1_X {
namespace {

// Returns whether the layer only copies a part of an image: without strides, and not to force a
// copy.
bool IsPlain(const qir::LoadLayer& load) {
  const auto source = TryNormalizeTo4D(load.GetInput(0)->shape);
  return !load.volatility && load.pitchMultiplier == NNMultiplier{} && source &&
         (*source)[qir::Dimensions::N] == 1;
}

bool IsPlainLoad(const qir::InputLink& use) {
  const auto* load = use.user->As<qir::LoadLayer>();
  return load && IsPlain(*load);
}

}  // namespace

bool LoadFusionPass::Run(qir::Graph& graph) {
  for (auto position = graph.begin(); position != graph.end();) {
    qir::Layer& layer = *position++;
    const auto* load = layer.As<qir::LoadLayer>();
    if (!load || !IsPlain(*load)) continue;
    const qir::OpResult* output = load->GetOutput();
    if (output->uses.empty() || !llvm::all_of(output->uses, IsPlainLoad)) continue;
    for (qir::InputLink& use : output->uses) {
      NNTesseract& offset = use.user->As<qir::LoadLayer>()->offset;
      offset.n += load->offset.n;
      offset.h += load->offset.h;
      offset.w += load->offset.w;
      offset.c += load->offset.c;
      use.Set(load->GetInput(0));
    }
    graph.Erase(&layer);
  }
  return true;
}

}  // namespace quiren::zuna::V1_X
