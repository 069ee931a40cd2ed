#pragma once

#include <compare>
#include <map>
#include <vector>

#include "compiler/directcouple/DirectCouple.h"

namespace quiren::compiler {

// Gives every tile an output of its own, so that tiles can leave the graph before all are ready.
// Removes the layers that join the tiles to one image, and orders the others tile by tile. If the
// whole image was converted to raw sensor data (Bayer), each tile is converted by itself instead. A
// graph with a single tile stays as it is.
class RewriteOutputPass {
 public:
  explicit RewriteOutputPass(DirectCouple& couple)
      : couple_(couple), graph_(couple.graph), context_(couple.context) {}

  bool Run();

 private:
  struct TilePosition {
    int32_t column;
    int32_t row;
    auto operator<=>(const TilePosition&) const = default;
  };
  struct Tile {
    std::vector<qir::Layer*> layers;
    qir::Layer* tail = nullptr;  // the last layer, which computes the finished tile
  };

  uint32_t MarkTails();
  // Returns whether the layer joins tiles, or converts the whole image to raw sensor data.
  static bool WorksOnWholeImage(const qir::Layer& layer);
  bool SortIntoTiles();
  bool AssignTailsToTiles(uint32_t numJoinedTiles);
  bool CheckResultsOfTiles() const;
  bool CheckSizesOfTiles() const;
  void LogWrongSize(TilePosition position, const char* expectation) const;
  void SeparateTiles();
  qir::OutputLayer* AddOutputOfTile(uint32_t number, qir::Tensor* result);
  qir::Tensor* ConvertToBayer(qir::Layer& tail) const;

  DirectCouple& couple_;
  qir::Graph& graph_;
  qir::Context& context_;
  const qir::RGBToBayerLayer* bayer_ = nullptr;  // converts the whole image; can be missing
  std::vector<qir::Layer*> wholeImageLayers_;    // see WorksOnWholeImage
  std::map<TilePosition, Tile> tiles_;           // column by column
};

}  // namespace quiren::compiler
