#include "proprietary/backends/zuna/v1/passes/Passes.h"
#include "qir/Graph.h"

namespace quiren::zuna::V1_X {
namespace {

// Returns whether the layer only copies a part of one image. Other LoadLayers copy with strides or
// from several images, or are volatile, which means that they must stay.
bool IsPlainCopy(const qir::LoadLayer& load) {
  const auto source = TryNormalizeTo4D(load.GetInput(0)->shape);
  const bool hasStrides = load.pitchMultiplier != NNMultiplier{};
  return !load.volatility && !hasStrides && source && (*source)[qir::Dimensions::N] == 1;
}

bool IsReadByPlainCopy(const qir::InputLink& use) {
  const auto* load = use.user->As<qir::LoadLayer>();
  return load && IsPlainCopy(*load);
}

NNTesseract Add(const NNTesseract& a, const NNTesseract& b) {
  return {a.n + b.n, a.h + b.h, a.w + b.w, a.c + b.c};
}

}  // namespace

// Removes a LoadLayer that copies a part of an image, if only further LoadLayers read the copy:
// they can read the image itself. All of them must be plain copies, see IsPlainCopy.
bool LoadFusionPass::Run(qir::Graph& graph) {
  for (auto position = graph.begin(); position != graph.end();) {
    qir::Layer& layer = *position++;
    const auto* load = layer.As<qir::LoadLayer>();
    if (!load || !IsPlainCopy(*load)) continue;
    qir::OpResult* copy = load->GetOutput();
    if (copy->uses.empty() || !llvm::all_of(copy->uses, IsReadByPlainCopy)) continue;

    for (const qir::InputLink& use : copy->uses) {
      auto* reader = use.user->As<qir::LoadLayer>();
      // Until now, `offset` has counted from the start of the copy. From now on, it counts from the
      // start of the image.
      reader->offset = Add(reader->offset, load->offset);
    }
    copy->ReplaceAllUsesWith(load->GetInput(0));
    graph.Erase(&layer);
  }
  return true;
}

}  // namespace quiren::zuna::V1_X
