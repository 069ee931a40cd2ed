#pragma once

#include <gmock/gmock.h>

#include <string>

#include "proprietary/backends/zuna/v1/ci/LowerQirToCommandInfoPass.h"
#include "proprietary/backends/zuna/v1/ci/TileLayerInfo.h"
#include "tests/support/LayerText.h"

namespace quiren::test {

// A base for tests of the tile search for ZUNA 1.5 to 2.1. It makes layers from text, as
// LayerText.h describes it, and returns what the tile search is told about their commands:
//
//   Info info = Describe(Make<qir::ReLULayer>("u8a[1,8,8,16] -> u8a[1,8,8,16]"));
class TileTest : public testing::Test {
 protected:
  using Info = zuna::V1_X::tile::TileLayerInfo;

  template <typename T>
  T& Make(const std::string& text) {
    return *MakeLayer<T>(builder, text);
  }
  // Adds a layer to the end of those that one command runs.
  template <typename T>
  T& Append(qir::CompositeLayer& composite, const std::string& text) {
    T& layer = Make<T>(text);
    composite.layers.MoveBefore(composite.layers.end(), graph, &layer);
    return layer;
  }

  // Returns the description of the first command that the layer becomes, or std::nullopt if the
  // layer becomes none, or if there are no tiles for it.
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
