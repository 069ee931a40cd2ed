#pragma once

#include <optional>

#include "proprietary/backends/zuna/legalization/BufferQuestions.h"
#include "qir/Layers.h"

namespace quiren::zuna::V1_X {

struct TilingQuery {
  bool excludeSmallBlocks = false;  // no blocks of 4 channels or 1, but where blocks are rearranged
  bool skipPitches = true;          // for layers whose tensors have no place in memory yet
  std::optional<uint8_t> block = {};  // only blocks of this id

  bool operator==(const TilingQuery&) const = default;
};

// Whether every command that the layer becomes fits the buffers of ZUNA 1.5 to 2.1. Layers of
// callers' networks come here: what has no command at all gets a no.
bool TilingApiQuery(compiler::TargetId::Kind target, const CompilerOptions& options,
                    const qir::Layer& layer, const TilingQuery& query = {});

// Whether the accelerator rearranges the blocks of this layer itself.
bool SupportsSoftwareDepthToSpace(const CompilerOptions& options,
                                  const qir::DepthToSpaceLayer& layer);

// Both, for who rewrites layers. The options must outlive the answer.
BufferQuestions MakeBufferQuestions(compiler::TargetId::Kind target,
                                    const CompilerOptions& options);

}  // namespace quiren::zuna::V1_X
