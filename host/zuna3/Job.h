#pragma once

#include <memory>

#include "host/soc/Soc.h"

namespace quiren::host::zuna3 {

// Returns whether a sub-command for a ZUNA is for ZUNA 3.0, as the size of its metadata tells.
bool IsForZuna3(const soc::SubCommand& command);

// Returns a job that executes a sub-command. Must only be called if IsForZuna3(command) is true. If
// a buffer of the sub-command is missing or faulty, logs an error and returns nullptr.
std::unique_ptr<soc::Job> CreateJob(const soc::SubCommand& command);

}  // namespace quiren::host::zuna3
