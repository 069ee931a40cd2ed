#pragma once

#include "proprietary/backends/zuna/v1/ci/CommandInfo.h"
#include "proprietary/backends/zuna/v1/ci/TileLayerInfo.h"
#include "proprietary/backends/zuna/v1/weights/PackedFilters.h"
#include "quiren/proprietary/zuna1/CommandRecord.h"

namespace quiren::zuna::V1_X {

// Writes the commands of a list, which must have their tiles and pitches, but for the addresses
// that the loader fills in. False, and an ERROR line, for a layer that no stage runs and for a
// value that its field can't hold.
bool EncodeCommands(const ci::CommandInfoList& commands, const PackedFilters& filters,
                    llvm::MutableArrayRef<zuna1::CommandRecord> records);

}  // namespace quiren::zuna::V1_X
