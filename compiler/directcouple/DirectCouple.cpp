#include "compiler/directcouple/DirectCouple.h"

#include <llvm/ADT/StringRef.h>

#include "common/Log.h"

namespace quiren::compiler {

using qir::AnnotationValue;
using qir::Context;
using qir::Layer;

// Returns the modes in the option "direct-couple", by which a network can exchange tiles with the
// camera's image processor (ISP). The option is a list, such as "init,isp:smp:4". The value of a
// mode is the text behind its first colon, so that of "isp" is "smp:4".
std::map<DirectCoupleMode, std::string> ParseDirectCoupleModes(const CompilerOptions& options) {
  std::map<DirectCoupleMode, std::string> modes;
  const auto texts = options.parsed.Get<std::vector<std::string>>("direct-couple");
  if (!texts) return modes;
  for (const llvm::StringRef text : *texts) {
    const auto [key, value] = text.split(':');
    const DirectCoupleMode mode = key.equals_insensitive("init")  ? DirectCoupleMode::kInit
                                  : key.equals_insensitive("isp") ? DirectCoupleMode::kIsp
                                                                  : DirectCoupleMode::kOther;
    modes.emplace(mode, value.str());
  }
  return modes;
}

void SetAnnotation(Context& context, Layer& layer, std::string_view name,
                   const AnnotationValue* value) {
  layer.annotations.Set(context.InternString(name), value);
}

// Returns which tile the layer computes. The passes that cut the graph into tiles have left that on
// the layer, as a list of four numbers. Returns std::nullopt and logs an error if there is no such
// list.
std::optional<TileIndex> GetTileIndex(const Layer& layer) {
  const AnnotationValue* position = layer.annotations.Find("TileIndex");
  if (!position) {
    LogError("Layer {} lacks TileIndex meta data.", layer.GetKindName());
    return std::nullopt;
  }
  if (position->elements.size() != 4) {
    LogError("TileIndex should have 4 dimension information.");
    return std::nullopt;
  }
  const auto at = [&](size_t i) { return static_cast<int32_t>(position->elements[i]->integer); };
  return TileIndex{.batch = at(0), .row = at(1), .column = at(2), .channel = at(3)};
}

bool IsBranchStartLayer(const Layer& layer) {
  const AnnotationValue* mark = layer.annotations.Find("IsBranchStartLayer");
  return layer.Is<qir::SliceLayer>() && mark && mark->integer;
}

bool IsBranchJointLayer(const Layer& layer) {
  const AnnotationValue* mark = layer.annotations.Find("IsBranchJointLayer");
  return layer.Is<qir::ConcatLayer>() && mark && mark->integer;
}

std::vector<Layer*> NumberLayers(qir::Graph& graph) {
  std::vector<Layer*> layers;
  layers.reserve(graph.size());
  for (Layer& layer : graph) {
    SetAnnotation(graph.GetContext(), layer, "ISPPassGlobalLocationIndex", layers.size());
    layers.push_back(&layer);
  }
  return layers;
}

uint32_t GetLocation(const Layer& layer) {
  return layer.annotations.Find("ISPPassGlobalLocationIndex")->integer;
}

}  // namespace quiren::compiler
