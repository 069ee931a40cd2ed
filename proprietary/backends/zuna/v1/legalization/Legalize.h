#pragma once

#include <optional>

#include "common/TargetId.h"
#include "proprietary/backends/zuna/legalization/BufferQuestions.h"
#include "qir/Rewrite.h"

namespace quiren {
struct CompilerOptions;
}

namespace quiren::zuna::V1_X {

// What the layer becomes on ZUNA 1.5 to 2.1: no layers when it runs as it is, nothing when it can't
// run. New layers, tensors and constants belong to `context`; the layer itself isn't touched.
std::optional<qir::Expansion> Legalize(qir::Context& context, qir::Layer& layer,
                                       compiler::TargetId::Kind target,
                                       const CompilerOptions& options,
                                       const BufferQuestions& questions);

}  // namespace quiren::zuna::V1_X
