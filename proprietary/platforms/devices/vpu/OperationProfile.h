#pragma once

#include <cstdint>
#include <span>

#include "qir/serialization/OpOriginMap.h"
#include "quiren/proprietary/vpu/CommandRecord.h"

namespace quiren::platforms::vpu {

// Tells the profiler how long each operation of a run took. The driver only measures the whole run,
// which took `milliseconds`. That time is divided in proportion to the cycles that the DSP has
// counted for each operation.
//
// `status` is what the DSP has written in that run: an xrp::Outcome and the cycles, or nothing.
// `command` is the number of the driver's command. `origins` can be null.
void ReportOperations(std::span<const uint8_t> status,
                      std::span<const quiren::vpu::CommandRecord> commands, uint64_t command,
                      double milliseconds, const OpOriginMap* origins);

}  // namespace quiren::platforms::vpu
