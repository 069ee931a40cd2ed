#pragma once

#include <memory>

#include "host/soc/Soc.h"

namespace quiren::host::zuna3 {

// Whether the metadata of a sub-command says that it is for ZUNA 3.0.
bool IsForZuna3(const soc::SubCommand& command);

// Null, and a line in the log: refused.
std::unique_ptr<soc::Job> StartJob(const soc::SubCommand& command);

}  // namespace quiren::host::zuna3
