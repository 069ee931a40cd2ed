#pragma once

#include <cstdint>
#include <span>

#include "qir/serialization/OpOriginMap.h"
#include "quiren/proprietary/vpu/CommandRecord.h"

namespace quiren::platforms::vpu {

// Tells the profiler how long each operation of a run took. The driver only measures the whole run,
// which took `milliseconds`. That time is divided in proportion to the cycles that the DSP has
// counted for each operation. If `status` has no cycles, only the whole run is reported. If all
// cycles are 0, nothing is reported.
//
// `status` is what the DSP has written in that run: an xrp::Outcome and the cycles. It is empty if
// the CPU can't read them. `commandId` is the number of the driver's command. `origins` tells which
// operations of the model each record in `operations` was made for, and can be nullptr.
void ReportOperations(std::span<const uint8_t> status,
                      std::span<const quiren::vpu::CommandRecord> operations, uint64_t commandId,
                      double milliseconds, const OpOriginMap* origins);

}  // namespace quiren::platforms::vpu
