#pragma once

#include "compiler/graphite/TileBuilder.h"
#include "qir/passes/SupportQuery.h"

namespace quiren::compiler::graphite {

// Changes a graph so that it computes its supernodes in tiles. For each tile, it gets a copy of the
// supernode's layers that computes just this tile: a branch. Further layers put the tiles together
// again. All of them replace the original layers.
//
// Annotations tell the passes of direct couple and the backend of ZUNA 3.0 which layer belongs to
// which branch. That backend shares the branches among its cores.
class Graphian {
 public:
  // A supernode stays as it is if `isSupported` refuses the layers that would replace it. The
  // branches, one for each tile, are numbered from `nextBranch` on, which is raised accordingly.
  // `cutter` makes the layers that cut tensors.
  Graphian(qir::Graph& graph, const Tiler& tiler, const qir::SupportQuery& isSupported,
           int64_t& nextBranch, TileBuilder::Cutter cutter = TileBuilder::CutWithSlice);

  void Run(llvm::ArrayRef<TiledSuperNode> plans);

 private:
  // Carries out one plan. Returns the first and the last new layer, or two null pointers if the
  // supernode stays as it is.
  std::pair<qir::Layer*, qir::Layer*> Rebuild(const TiledSuperNode& plan);
  bool MayReplace(const SuperNode& node, const qir::Graph& newLayers) const;

  qir::Graph& graph_;
  const Tiler& tiler_;
  const qir::SupportQuery& isSupported_;
  int64_t& nextBranch_;
  const TileBuilder::Cutter cutter_;
};

}  // namespace quiren::compiler::graphite
