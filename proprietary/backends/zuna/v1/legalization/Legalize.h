#pragma once

#include <optional>

#include "common/TargetId.h"
#include "proprietary/backends/zuna/legalization/BufferQuestions.h"
#include "qir/Rewrite.h"

namespace quiren {
struct CompilerOptions;
}

namespace quiren::zuna::V1_X {

// Returns layers that ZUNA 1.5 to 2.1 have commands for, and that compute the same as `layer`.
// Returns an empty list if `layer` can stay as it is, and std::nullopt if it can't run. New
// layers, tensors and constants belong to `context`. The layer itself stays as it is.
std::optional<qir::Expansion> Legalize(qir::Context& context, qir::Layer& layer,
                                       compiler::TargetId::Kind target,
                                       const CompilerOptions& options,
                                       const BufferQuestions& questions);

}  // namespace quiren::zuna::V1_X
