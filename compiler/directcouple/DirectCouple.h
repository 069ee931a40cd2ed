#pragma once

#include <llvm/ADT/iterator_range.h>

#include <map>
#include <optional>
#include <string>
#include <vector>

#include "common/Log.h"
#include "compiler/CompilerOptions.h"
#include "qir/Graph.h"
#include "qir/passes/ExecutionHints.h"

// With direct couple, a network exchanges tiles with the camera's image processor while both work;
// see README.md. Several passes prepare a graph for that. They share what is in this file: the
// option that asks for direct couple, the annotations that the passes read and write, and the graph
// that they work on.

namespace quiren::compiler {

enum class DirectCoupleMode : uint8_t {
  kOther,
  kInit,  // keeps ISPPass from running, even if kIsp is given, too
  kIsp,   // couples the network with the image processor; ISPPass reads the value
};
// Returns the modes in the option "direct-couple", each with its value: "isp:smp:4" is the mode
// kIsp with the value "smp:4". If a mode is given twice, its first value counts.
std::map<DirectCoupleMode, std::string> ParseDirectCoupleModes(const CompilerOptions& options);

// The position of a tile in the grid that an image was cut into, counted in tiles.
struct TileIndex {
  int32_t batch = 0, row = 0, column = 0, channel = 0;
};
// Returns the tile that the layer computes, from its annotation "TileIndex". Returns std::nullopt
// and logs an error if the layer has no such annotation with four numbers.
std::optional<TileIndex> GetTileIndex(const qir::Layer& layer);

// Return whether the layer is a SliceLayer that begins a branch, and whether it is a ConcatLayer
// that joins the results of branches. A branch consists of the layers that compute one tile.
// compiler/graphite/, which cuts graphs into tiles, has marked these layers.
bool IsBranchStartLayer(const qir::Layer& layer);
bool IsBranchJointLayer(const qir::Layer& layer);

// Annotates every layer with its position in the graph, and returns the layers by position.
// GetLocation reads this annotation, so number the layers again when the graph has changed.
std::vector<qir::Layer*> NumberLayers(qir::Graph& graph);
uint32_t GetLocation(const qir::Layer& layer);

// Adds an annotation to the layer, or replaces the one that has this name. If `value` is nullptr,
// removes it.
void SetAnnotation(qir::Context& context, qir::Layer& layer, std::string_view name,
                   const qir::AnnotationValue* value);
inline void SetAnnotation(qir::Context& context, qir::Layer& layer, std::string_view name,
                          uint32_t value) {
  SetAnnotation(context, layer, name, context.CreateAnnotation(qir::AnnotationKind::UInt32, value));
}

// The graph that the passes prepare for direct couple, and what they have decided about it.
struct DirectCouple {
  explicit DirectCouple(qir::Graph& coupledGraph)
      : graph(coupledGraph), context(graph.GetContext()), begin(graph.end()) {}

  // Returns the layers of the part that exchanges tiles with the camera's image processor: all
  // layers from `begin` on.
  auto GetInterval() const { return llvm::make_range(begin, graph.end()); }

  qir::Graph& graph;
  qir::Context& context;
  qir::LayerList::iterator begin;  // of the interval, which reaches to the end of the graph
  uint32_t coreNum = 1;  // cores of ZUNA; core i computes the tile rows i, i + coreNum, ...

  // The numbers of each target's execution groups. A group is a core of ZUNA or a direction of
  // EDMA: its layers run one after the other, at the same time as those of other groups.
  std::map<TargetId::Kind, std::vector<uint8_t>> groups;
  qir::ExecutionHintMap hints;  // the targets and execution groups of the interval's layers
  uint32_t packCounter = 0;     // how many intervals have been marked as a pack
};

// Logs an error and returns false. When a function of a pass fails, the functions that called it
// mostly add a line to the log as well.
template <typename... Args>
bool Fail(fmt::format_string<Args...> format, Args&&... args) {
  LogError(format, std::forward<Args>(args)...);
  return false;
}

}  // namespace quiren::compiler
