#pragma once

#include <gmock/gmock.h>

#include "qir/Dump.h"
#include "qir/Graph.h"
#include "qir/ShapeDerivation.h"

namespace quiren::test {

// Expects each result to have the extents that follow from its layer's operands and parameters.
// That finds a wrong padding below or on the right, which accelerators use, but which doesn't
// change the numbers of the plain kernels.
inline void ExpectDerivedExtents(const qir::Graph& graph) {
  for (const qir::Layer& layer : graph) {
    if (layer.Is<qir::OutputLayer>()) continue;
    const auto derived = qir::DeriveOutputShapes(layer);
    // DeriveOutputShapes refuses negative axes, which count from the end. Some random graphs have
    // a MeanLayer with the axis -1, whose extents therefore can't be checked.
    if (!derived && layer.Is<qir::MeanLayer>()) continue;
    ASSERT_TRUE(derived) << qir::GetLayerLabel(layer);
    for (uint32_t i = 0; i < derived->size(); ++i) {
      EXPECT_EQ((*derived)[i], layer.GetOutput(i)->shape.dims()) << qir::GetLayerLabel(layer);
    }
  }
}

}  // namespace quiren::test
