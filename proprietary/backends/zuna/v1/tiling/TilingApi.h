#pragma once

#include <optional>

#include "proprietary/backends/zuna/legalization/BufferQuestions.h"
#include "qir/Layers.h"

namespace quiren::zuna::V1_X {

// Which tiles the search may find.
struct TilingQuery {
  // Leaves out the blocks W16H8C4 and W32H16C1. Has no effect on commands that begin with a
  // DepthToSpaceLayer, a SpaceToDepthLayer or a SpaceToBatchLayer.
  bool excludeWideBlocks = false;
  // Doesn't test whether blocks suit the pitches of the tensors. It isn't known yet how the tensors
  // of a layer will lie in memory.
  bool skipPitches = true;
  std::optional<uint8_t> block = {};  // if set, only this Block::Id counts

  bool operator==(const TilingQuery&) const = default;
};

// Returns whether `target` can run the layer: there must be commands that compute it, and each
// command must have tiles that fit the accelerator's buffers. Always returns true for a PadLayer:
// it has no command, but other layers do the padding.
bool TilingApiQuery(compiler::TargetId::Kind target, const CompilerOptions& options,
                    const qir::Layer& layer, const TilingQuery& query = {});

// Returns whether the accelerator has a command for this layer, in spite of the word "Software" in
// the name. If there is none, loads and a store must replace the layer.
bool SupportsSoftwareDepthToSpace(const CompilerOptions& options,
                                  const qir::DepthToSpaceLayer& layer);

// Returns two functions that call TilingApiQuery and SupportsSoftwareDepthToSpace. The rewrites
// that all versions of ZUNA share get them as an argument. `options` must outlive the result.
BufferQuestions MakeBufferQuestions(compiler::TargetId::Kind target,
                                    const CompilerOptions& options);

}  // namespace quiren::zuna::V1_X
