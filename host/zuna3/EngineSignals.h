#pragma once

#include "host/zuna3/Tiles.h"

namespace quiren::host::zuna3 {

// Checks the signals that the engines of a core give each other within a batch. An engine gives one
// when it has loaded a table, or kept a part of a tile, and the engine that needs it takes the
// signal. Throws CommandError if an engine doesn't wait for what it needs, or if a signal is given
// and not taken, or the other way round.
void CheckSignals(std::span<const Step> batch);

}  // namespace quiren::host::zuna3
