#pragma once

#include <cstdint>
#include <optional>

#include "qir/Graph.h"
#include "qir/Parameters.h"

namespace quiren::compiler {

// How a target, or the caller, stores a tensor.
struct TensorLayout {
  bool operator==(const TensorLayout&) const = default;

  qir::DataType type;

  // The width, height and channels with padding. Zeros for a tensor that can't be seen as a batch
  // of images (NHWC).
  qir::Pitch pitch;
};

// Returns the layout of a tensor. `strides` come from its memory object. They are zeros if the
// tensor isn't padded, else C, W*C and H*W*C, where W, H and C are the extents with padding.
TensorLayout GetLayout(qir::DataType type, const qir::Dimensions& dims,
                       const qir::Dimensions& strides = {0, 0, 0});

// Returns the link for a tensor that passes from one step to others. A link is a number that
// identifies an input or output of a graph. The tensor is an output of one step's graph and an
// input of the other steps' graphs, and has the same link in all of them.
uint64_t MakeTransitLink(uint64_t tensorId);

// Adds a conversion to `graph`: an input with the link `inputLink` and the layout `from`, layers
// that change the layout to `to`, and an output. The output has the link `outputLink`, by default a
// new one. Returns the output's link.
//
// The tensor must be one that can be seen as a batch of images (NHWC), and only the batch may be
// dynamic. Otherwise, logs an error and returns std::nullopt.
//
// If the element types differ, the graph has a CastLayer and behind it a RelayoutLayer. A CastLayer
// doesn't say how its operand is padded, only the RelayoutLayer does. So a target that runs
// conversions must run qir::CastRelayoutFusionPass on them, which makes one layer of the two.
std::optional<uint64_t> AddConversion(qir::Graph& graph, const qir::Dimensions& dims,
                                      uint64_t inputLink, const TensorLayout& from,
                                      const TensorLayout& to,
                                      std::optional<uint64_t> outputLink = {});

}  // namespace quiren::compiler
