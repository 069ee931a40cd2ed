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

// What the passes of direct couple share: how it is asked for, the notes that they find and leave
// on layers, and the graph that they work on.

namespace quiren::compiler {

enum class DirectCoupleMode : uint8_t {
  kOther,
  kInit,  // the graph is prepared elsewhere
  kIsp,   // the image processor takes part; the value says how, see ISPPass
};
// From the option "direct-couple": "isp:smp:4" is the mode kIsp with the value "smp:4". The first
// value of a mode holds.
std::map<DirectCoupleMode, std::string> ParseDirectCoupleModes(const CompilerOptions& options);

// Where a tile lies in the picture that it was cut from.
struct TileIndex {
  int32_t batch = 0, row = 0, column = 0, channel = 0;
};
// Nothing, and an ERROR line, when the layer has none.
std::optional<TileIndex> GetTileIndex(const qir::Layer& layer);

// Whether the planner has marked the layer as the first of a tile's branch, or as one that puts the
// tiles together again. Only slices begin a branch, only concatenations join them.
bool IsBranchStartLayer(const qir::Layer& layer);
bool IsBranchJointLayer(const qir::Layer& layer);

// Notes its position on every layer. Answers the layers by position.
std::vector<qir::Layer*> NumberLayers(qir::Graph& graph);
uint32_t GetLocation(const qir::Layer& layer);

void SetNote(qir::Context& context, qir::Layer& layer, std::string_view name,
             const qir::AnnotationValue* value);
inline void SetNote(qir::Context& context, qir::Layer& layer, std::string_view name,
                    uint32_t value) {
  SetNote(context, layer, name, context.CreateAnnotation(qir::AnnotationKind::UInt32, value));
}

// A graph on its way to direct couple. From `begin` to its end it is made of tiles.
struct DirectCouple {
  explicit DirectCouple(qir::Graph& coupledGraph)
      : graph(coupledGraph), context(graph.GetContext()), begin(graph.end()) {}

  auto GetInterval() const { return llvm::make_range(begin, graph.end()); }

  qir::Graph& graph;
  qir::Context& context;
  qir::LayerList::iterator begin;
  uint32_t coreNum = 1;                                   // tile rows go to the cores in turn
  std::map<TargetId::Kind, std::vector<uint8_t>> groups;  // execution groups of each target
  qir::ExecutionHintMap hints;                            // what runs where
  uint32_t packCounter = 0;
};

// Logs why a step failed. Each step adds a line to that of the step inside it.
template <typename... Args>
bool Fail(fmt::format_string<Args...> format, Args&&... args) {
  LogError(format, std::forward<Args>(args)...);
  return false;
}

}  // namespace quiren::compiler
