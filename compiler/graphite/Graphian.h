#pragma once

#include "compiler/graphite/TileBuilder.h"
#include "qir/passes/SupportQuery.h"

namespace quiren::compiler::graphite {

// Rebuilds a graph as planned: for each tile of a supernode come all of its layers once more, then
// layers that put the results together. Leaves notes for the passes of direct couple and for the
// backend of ZUNA 3.0.
class Graphian {
 public:
  // A supernode stays as it was when `isSupported` refuses what it would become. Tiles are numbered
  // from `nextBranch` on.
  Graphian(qir::Graph& graph, const Tiler& tiler, const qir::SupportQuery& isSupported,
           int64_t& nextBranch, TileBuilder::Cutter cutter = TileBuilder::CutWithSlice);

  void Run(llvm::ArrayRef<TiledSuperNode> plans);

 private:
  // Answers the first and the last layer that it made, or null.
  std::pair<qir::Layer*, qir::Layer*> Rebuild(const TiledSuperNode& plan);

  qir::Graph& graph_;
  const Tiler& tiler_;
  const qir::SupportQuery& isSupported_;
  int64_t& nextBranch_;
  const TileBuilder::Cutter cutter_;
};

}  // namespace quiren::compiler::graphite
