#include "qir/serialization/OpOriginMap.h"

#include "qir/Layers.h"
#include "qir/serialization/BlockStreamWriter.h"
#include "qir/serialization/CompiledResult.h"

namespace quiren::platforms {

// Notes the origin of a layer that the command computes: the operation of the caller's model for
// which the layer was made. A profile can then name the operation that a command belongs to. For a
// composite, notes the origins of all layers in it.
void OpOriginMap::AddLayer(uint64_t command, const qir::Layer& layer) {
  if (const auto* composite = layer.As<qir::CompositeLayer>()) {
    for (const qir::Layer& member : composite->layers) AddLayer(command, member);
    return;
  }

  OpOrigin origin{qir::LayerOrigin::kUnknown, ""};
  if (layer.origin) origin = {layer.origin->operation, std::string(layer.origin->name)};

  // All custom operations of a model have the same origin name, so use the layer's own name.
  if (const auto* custom = layer.As<qir::CustomBase>()) origin.name = custom->opName;

  // A command can compute several layers of one operation. Note the operation only once.
  const auto isSame = [&](const OpOrigin& other) { return other.id == origin.id; };
  if (llvm::none_of(commands[command].origins, isSame)) Add(command, std::move(origin));
}

void WriteOpOriginSection(dla::CompiledResult& result, const OpOriginMap& origins) {
  if (result.HasSection(SectionRecord::kOpOrigins)) return;
  result.mRawSections.emplace_back(SectionRecord::kOpOrigins, ToBytes(origins));
}

}  // namespace quiren::platforms
