#pragma once

#include <string_view>

#include "qir/Layer.h"

namespace quiren {

// Checks `layer`, which was created for an operation of a model. Returns false, and logs an error,
// if its inputs don't fit together, or if the dimensions that the model states for its results
// contradict those that the layer computes. Returns true if these can't be compared yet, or are
// checked elsewhere. `name` is the operation's name in the log.
bool HasStatedExtents(std::string_view name, const qir::Layer& layer);

}  // namespace quiren
