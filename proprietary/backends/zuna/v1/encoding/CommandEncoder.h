#pragma once

#include "proprietary/backends/zuna/v1/ci/CommandInfo.h"
#include "proprietary/backends/zuna/v1/ci/TileLayerInfo.h"
#include "proprietary/backends/zuna/v1/weights/PackedFilters.h"
#include "quiren/proprietary/zuna1/CommandRecord.h"

namespace quiren::zuna::V1_X {

// Writes the record of each command, all but the addresses, which the loader fills in. The commands
// must have their tiles and pitches. Logs an ERROR and returns false if the accelerator can't
// compute one of the layers, or if a field can't hold a value.
bool EncodeCommands(const ci::CommandInfoList& commands, const PackedFilters& filters,
                    llvm::MutableArrayRef<zuna1::CommandRecord> records);

}  // namespace quiren::zuna::V1_X
