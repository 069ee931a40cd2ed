#include "proprietary/backends/zuna/v1/passes/Passes.h"
#include "qir/Graph.h"

namespace quiren::zuna::V1_X {
namespace {

// Returns whether the layer copies a part of an image without strides, and may be removed: volatile
// loads must stay.
bool IsRemovableCopy(const qir::LoadLayer& load) {
  const auto source = TryNormalizeTo4D(load.GetInput(0)->shape);
  const bool hasStrides = load.pitchMultiplier != NNMultiplier{};
  return !load.volatility && !hasStrides && source && (*source)[qir::Dimensions::N] == 1;
}

bool IsReadByRemovableCopy(const qir::InputLink& use) {
  const auto* load = use.user->As<qir::LoadLayer>();
  return load && IsRemovableCopy(*load);
}

}  // namespace

// Removes LoadLayers, which copy a part of an image, if only further LoadLayers read the copy.
// These can copy their parts from the image itself.
bool LoadFusionPass::Run(qir::Graph& graph) {
  for (auto position = graph.begin(); position != graph.end();) {
    qir::Layer& layer = *position++;
    const auto* load = layer.As<qir::LoadLayer>();
    if (!load || !IsRemovableCopy(*load)) continue;
    const qir::OpResult* copy = load->GetOutput();
    if (copy->uses.empty() || !llvm::all_of(copy->uses, IsReadByRemovableCopy)) continue;

    // Each of these loads now reads the image, from the sum of both offsets on. `use.Set` takes the
    // use out of the list, which this loop allows.
    for (qir::InputLink& use : copy->uses) {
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
