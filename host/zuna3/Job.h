#pragma once

#include <memory>

#include "host/soc/Soc.h"

namespace quiren::host::zuna3 {

// Returns whether a sub-command for a ZUNA is for ZUNA 3.0, as its metadata tell.
bool IsForZuna3(const soc::SubCommand& command);

// Returns the job that executes the sub-command's stream. If its buffers are faulty, logs an error
// and returns nullptr.
std::unique_ptr<soc::Job> StartJob(const soc::SubCommand& command);

}  // namespace quiren::host::zuna3
