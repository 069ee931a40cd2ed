#pragma once

#include <string_view>

#include "qir/Layer.h"

namespace quiren {

// Returns false, and logs an error, if the dimensions that a model states for an operation's
// results contradict those that `layer`, which was created for the operation, computes from its
// inputs. Returns true if they can't be compared yet, or are checked elsewhere. `name` is the
// operation's name in the log.
bool HasStatedExtents(std::string_view name, const qir::Layer& layer);

}  // namespace quiren
