#pragma once

#include "common/Log.h"
#include "proprietary/backends/zuna/v1/ci/CommandInfo.h"
#include "proprietary/backends/zuna/v1/ci/TileEncodeConfig.h"
#include "proprietary/backends/zuna/v1/ci/TileLayerInfo.h"
#include "quiren/proprietary/zuna1/CommandRecord.h"

// What the encoders of a command work with. Each writes the fields of a stage.

namespace quiren::zuna::V1_X {

class CommandWriter {
 public:
  using Field = zuna1::Field;

  CommandWriter(compiler::TargetId::Kind compiledFor, const ci::CommandInfo& encoded,
                zuna1::CommandRecord& written)
      : target(compiledFor), command(encoded), record(written) {}

  // Numbers and enumerators.
  template <typename T>
  void Set(Field field, T value) {
    if (record.Set(field, static_cast<int64_t>(value))) return;
    Fail(fmt::format("{} can't hold {}", InfoOf(field).name, static_cast<int64_t>(value)));
  }
  void SetZeroPoint(Field field, int32_t zeroPoint) { record.SetLowBits(field, zeroPoint); }
  bool Has(Field field) const { return record.Get(field) != 0; }

  void Fail(std::string_view reason) {
    LogError("{}: {}", command.layer->GetKindName(), reason);
    isSound = false;
  }

  const tile::TileEncodeConfig& tiles() const { return command.tiling->current(); }

  const compiler::TargetId::Kind target;
  const ci::CommandInfo& command;
  zuna1::CommandRecord& record;
  bool isSound = true;
};

}  // namespace quiren::zuna::V1_X
