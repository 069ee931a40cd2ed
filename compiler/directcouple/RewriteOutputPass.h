#pragma once

#include <map>
#include <utility>
#include <vector>

#include "compiler/directcouple/DirectCouple.h"

namespace quiren::compiler {

// Lets every tile leave the graph by itself as soon as it is ready: takes out the layers that put
// the tiles together, gives each tile an output of its own, with the conversion to raw sensor data
// that the whole picture had, and orders the layers tile by tile. A graph with one branch stays as
// it is.
class RewriteOutputPass {
 public:
  explicit RewriteOutputPass(DirectCouple& couple)
      : couple_(couple), graph_(couple.graph), context_(couple.context) {}

  bool Run();

 private:
  struct Tile {
    std::vector<qir::Layer*> layers;
    qir::Layer* tail = nullptr;  // computes what leaves the graph
  };

  uint32_t MarkTails();
  // Whether the layer works on the tiles together.
  bool IsAssembly(const qir::Layer& layer) const;
  bool SortIntoTiles();
  bool CheckTails(uint32_t expected);
  bool CheckExtents() const;
  bool CheckTile(std::pair<int32_t, int32_t> position, bool lastColumn, bool lastRow) const;
  void SeparateTiles();
  qir::Tensor* ConvertToBayer(qir::Layer& tail) const;
  qir::Shape GetOutputShape(const qir::Layer& tail) const;

  DirectCouple& couple_;
  qir::Graph& graph_;
  qir::Context& context_;
  const qir::RGBToBayerLayer* bayer_ = nullptr;        // of the whole picture, if it has one
  std::vector<qir::Layer*> assembly_;                  // what puts the tiles together
  std::map<std::pair<int32_t, int32_t>, Tile> tiles_;  // by column, then row
};

}  // namespace quiren::compiler
