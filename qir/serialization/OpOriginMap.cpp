#include "qir/serialization/OpOriginMap.h"

#include "qir/Layers.h"
#include "qir/serialization/BlockStreamWriter.h"
#include "qir/serialization/CompiledResult.h"

namespace quiren::platforms {
namespace {

// Returns the name of the operation for which the layer was made, or "" if there is none.
std::string GetOperationName(const qir::Layer& layer) {
  // All custom operations of a model have the same origin name, so use the layer's own name.
  if (const auto* custom = layer.As<qir::CustomBase>()) return custom->opName;
  return layer.origin ? std::string(layer.origin->name) : "";
}

}  // namespace

// Notes the origin of a layer that the command computes: the operation of the caller's model for
// which the layer was made. A profile can then name the operation that a command belongs to. For a
// composite, notes the origins of all layers in it.
void OpOriginMap::AddLayer(uint64_t command, const qir::Layer& layer) {
  if (const auto* composite = layer.As<qir::CompositeLayer>()) {
    for (const qir::Layer& member : composite->layers) AddLayer(command, member);
    return;
  }

  // A command can compute several layers of one operation. Their origins have the same id, so note
  // each id only once.
  const uint32_t id = layer.origin ? layer.origin->operation : qir::LayerOrigin::kUnknown;
  for (const OpOrigin& noted : commands[command].origins) {
    if (noted.id == id) return;
  }
  Add(command, {id, GetOperationName(layer)});
}

void WriteOpOriginSection(dla::CompiledResult& result, const OpOriginMap& origins) {
  if (result.HasSection(SectionRecord::kOpOrigins)) return;
  result.mRawSections.emplace_back(SectionRecord::kOpOrigins, ToBytes(origins));
}

}  // namespace quiren::platforms
