#pragma once

#include <string_view>

#include "qir/Layer.h"

namespace quiren {

// Whether the layer gives its results the extents that the model states. Otherwise a line in the
// log, which begins with the name, says what doesn't fit.
bool HasStatedExtents(std::string_view name, const qir::Layer& layer);

}  // namespace quiren
