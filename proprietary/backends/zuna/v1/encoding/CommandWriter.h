#pragma once

#include "common/Log.h"
#include "proprietary/backends/zuna/v1/ci/CommandInfo.h"
#include "proprietary/backends/zuna/v1/ci/TileEncodeConfig.h"
#include "proprietary/backends/zuna/v1/ci/TileLayerInfo.h"
#include "quiren/proprietary/zuna1/CommandRecord.h"

namespace quiren::zuna::V1_X {

// Writes the fields of one command's record. Each encoder of Encoders.h gets the command's writer,
// and writes some of the fields.
class CommandWriter {
 public:
  using Field = zuna1::Field;

  CommandWriter(compiler::TargetId::Kind compiledFor, const ci::CommandInfo& encoded,
                zuna1::CommandRecord& written)
      : target(compiledFor), command(encoded), record(written) {}

  // Writes a number or an enumerator, or reports that the field can't hold it.
  template <typename T>
  void Set(Field field, T value) {
    if (record.Set(field, static_cast<int64_t>(value))) return;
    Fail(fmt::format("{} can't hold {}", InfoOf(field).name, static_cast<int64_t>(value)));
  }
  // Writes the lowest bits of the zero point, as many as fit. A negative one is in two's
  // complement.
  void SetZeroPoint(Field field, int32_t zeroPoint) { record.SetLowBits(field, zeroPoint); }
  // Returns whether the field has been set to another value than 0.
  bool Has(Field field) const { return record.Get(field) != 0; }

  void Fail(std::string_view reason) {
    LogError("{}: {}", command.layer->GetKindName(), reason);
    isSound = false;
  }

  const tile::TileEncodeConfig& tiles() const { return command.tiling->current(); }

  // Returns the layers that the command computes, in their order.
  llvm::SmallVector<const qir::Layer*, 4> GetLayers() const {
    const auto* composite = command.layer->As<qir::CompositeLayer>();
    if (!composite) return {command.layer};
    llvm::SmallVector<const qir::Layer*, 4> layers;
    for (const qir::Layer& member : composite->layers) layers.push_back(&member);
    return layers;
  }

  const compiler::TargetId::Kind target;
  const ci::CommandInfo& command;
  zuna1::CommandRecord& record;
  bool isSound = true;  // false once an error was reported
};

}  // namespace quiren::zuna::V1_X
