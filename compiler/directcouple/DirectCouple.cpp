#include "compiler/directcouple/DirectCouple.h"

#include <llvm/ADT/StringRef.h>

#include "common/Log.h"

namespace quiren::compiler {

using qir::AnnotationValue;
using qir::Context;
using qir::Layer;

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

void SetNote(Context& context, Layer& layer, std::string_view name, const AnnotationValue* value) {
  layer.annotations.Set(context.InternString(name), value);
}

std::optional<TileIndex> GetTileIndex(const Layer& layer) {
  const AnnotationValue* note = layer.annotations.Find("TileIndex");
  if (!note) {
    LogError("Layer {} lacks TileIndex meta data.", layer.GetKindName());
    return std::nullopt;
  }
  if (note->elements.size() != 4) {
    LogError("TileIndex should have 4 dimension information.");
    return std::nullopt;
  }
  const auto at = [&](size_t i) { return static_cast<int32_t>(note->elements[i]->integer); };
  return TileIndex{.batch = at(0), .row = at(1), .column = at(2), .channel = at(3)};
}

bool IsBranchStartLayer(const Layer& layer) {
  const AnnotationValue* note = layer.annotations.Find("IsBranchStartLayer");
  return layer.Is<qir::SliceLayer>() && note && note->integer;
}

bool IsBranchJointLayer(const Layer& layer) {
  const AnnotationValue* note = layer.annotations.Find("IsBranchJointLayer");
  return layer.Is<qir::ConcatLayer>() && note && note->integer;
}

std::vector<Layer*> NumberLayers(qir::Graph& graph) {
  std::vector<Layer*> layers;
  layers.reserve(graph.size());
  for (Layer& layer : graph) {
    SetNote(graph.GetContext(), layer, "ISPPassGlobalLocationIndex", layers.size());
    layers.push_back(&layer);
  }
  return layers;
}

uint32_t GetLocation(const Layer& layer) {
  return layer.annotations.Find("ISPPassGlobalLocationIndex")->integer;
}

}  // namespace quiren::compiler
