#pragma once

#include "host/zuna3/Tiles.h"

namespace quiren::host::zuna3 {

// Checks the signals that the engines of a core give each other within a batch. All engines work at
// the same time, so an engine gives a signal when it has loaded a table or kept a part of a tile.
// The engine that reads the table or the part waits for this signal. Throws CommandError if
// - an engine reads a table or a kept part without waiting for the signal,
// - an engine gives a signal for which none waits, or waits for one that none gives.
void CheckEngineSignals(std::span<const Step> batch);

}  // namespace quiren::host::zuna3
