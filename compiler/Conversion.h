#pragma once

#include <cstdint>
#include <optional>

#include "qir/Graph.h"
#include "qir/Parameters.h"

namespace quiren::compiler {

// How a tensor lies in the memory of a target, or of the caller.
struct TensorLayout {
  bool operator==(const TensorLayout&) const = default;

  qir::DataType type;
  qir::Pitch pitch;  // its extents with padding; zeros when they have no NHWC view
};

// From the strides of an object: C, W*C and H*W*C of its padded extents, or zeros without padding.
TensorLayout GetLayout(qir::DataType type, const qir::Dimensions& dims,
                       const qir::Dimensions& strides = {0, 0, 0});

// The link that joins the graph that writes a tensor to those that read it.
uint64_t MakeTransitLink(uint64_t tensorId);

// Adds to a graph an input that comes by one link, what turns it from one layout into the other,
// and an output that leaves by the second link, or else by that of the new tensor. Returns the
// output's link, or nothing, and logs an ERROR line, for a tensor without an NHWC view.
//
// A cast stands before the relayout, which alone tells how the cast's operand lies in memory. A
// target that runs conversions makes one layer of the two first: qir::CastRelayoutFusionPass.
std::optional<uint64_t> AddConversion(qir::Graph& graph, const qir::Dimensions& dims,
                                      uint64_t inputLink, const TensorLayout& from,
                                      const TensorLayout& to,
                                      std::optional<uint64_t> outputLink = {});

}  // namespace quiren::compiler
