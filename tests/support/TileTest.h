#pragma once

#include <gmock/gmock.h>

#include <string>

#include "proprietary/backends/zuna/v1/ci/LowerQirToCommandInfoPass.h"
#include "proprietary/backends/zuna/v1/ci/TileLayerInfo.h"
#include "tests/support/LayerText.h"

namespace quiren::test {

// Layers from lines of text, as LayerText.h reads them, and their commands as the tile search sees
// them.
class TileTest : public testing::Test {
 protected:
  using Info = zuna::V1_X::tile::TileLayerInfo;

  template <typename T>
  T& Make(const std::string& text) {
    return *MakeLayer<T>(builder, text);
  }
  // Puts a layer behind those that a command has already.
  template <typename T>
  T& Append(qir::CompositeLayer& composite, const std::string& text) {
    T& layer = Make<T>(text);
    composite.layers.MoveBefore(composite.layers.end(), graph, &layer);
    return layer;
  }

  // Of the first command that the layer becomes. Empty when there are no tiles for it.
  std::optional<Info> TryDescribe(const qir::Layer& layer) {
    zuna::V1_X::ci::CommandInfoList list(compiler::TargetId::ZUNA_2_0);
    if (!zuna::V1_X::ci::LowerLayer(const_cast<qir::Layer&>(layer), list)) return std::nullopt;
    return zuna::V1_X::tile::MakeTileLayerInfo(*list.begin());
  }
  Info Describe(const qir::Layer& layer) { return TryDescribe(layer).value(); }

  qir::Context context;
  qir::Graph& graph = *context.GetModule().AddGraph();
  qir::GraphBuilder builder{graph};
};

}  // namespace quiren::test
