#pragma once

#include <cstdint>
#include <span>

#include "qir/serialization/OpOriginMap.h"
#include "quiren/proprietary/vpu/CommandRecord.h"

namespace quiren::platforms::vpu {

// Shares the time of a run out over the operations, by the cycles that the DSP has counted.
// `status` begins with an Outcome, or is empty. Null stands for no origins.
void ReportOperations(std::span<const uint8_t> status,
                      std::span<const quiren::vpu::CommandRecord> commands, uint64_t command,
                      double milliseconds, const OpOriginMap* origins);

}  // namespace quiren::platforms::vpu
