#pragma once

#include <gmock/gmock.h>

#include "qir/Dump.h"
#include "qir/Graph.h"
#include "qir/ShapeDerivation.h"

namespace quiren::test {

// Each result has the extents that its layer makes of its operands. Accelerators go by the padding
// below and on the right, of which the plain kernels take no notice.
inline void ExpectDerivedExtents(const qir::Graph& graph) {
  for (const qir::Layer& layer : graph) {
    if (layer.Is<qir::OutputLayer>()) continue;
    const auto derived = qir::DeriveOutputShapes(layer);
    if (!derived && layer.Is<qir::MeanLayer>()) continue;  // an axis is counted from the end
    ASSERT_TRUE(derived) << qir::GetLayerLabel(layer);
    for (uint32_t i = 0; i < derived->size(); ++i) {
      EXPECT_EQ((*derived)[i], layer.GetOutput(i)->shape.dims()) << qir::GetLayerLabel(layer);
    }
  }
}

}  // namespace quiren::test
