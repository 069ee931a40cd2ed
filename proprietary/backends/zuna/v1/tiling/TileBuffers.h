#pragma once

#include "proprietary/backends/zuna/v1/ConvolutionBuffer.h"
#include "proprietary/backends/zuna/v1/ci/TileEncodeConfig.h"
#include "proprietary/backends/zuna/v1/ci/TileLayerInfo.h"

// Tests whether tiles fit the three buffers on the chip, and places their data there:
//
// - the convolution buffer, from which a convolution reads its input and its filter
// - the share buffer, through which the engines of a command hand on their results
// - the configuration buffer, which holds a command's constants

namespace quiren::zuna::V1_X::tile {

// Describes what a command with these tiles puts into the convolution buffer.
CBCtx MakeCBCtx(const TileLayerInfo& info, const TileEncodeConfig& config);

// Places the data of a command, and sets its places and work modes in `config`. All other members
// of `config` must already be set. Returns false if some of the data has no place in its buffer.
// `config` is unusable then.
bool AllocateBuffers(compiler::TargetId::Kind target, const TileLayerInfo& info,
                     TileEncodeConfig& config);
// Places the data of two fused commands, and sets the places and work modes in both configurations.
// `producer` hands each tile of its result to `consumer`.
bool AllocateFusedBuffers(compiler::TargetId::Kind target, const TileLayerInfo& producer,
                          TileEncodeConfig& producerConfig, const TileLayerInfo& consumer,
                          TileEncodeConfig& consumerConfig);

// Quick tests for the tiles of one command, or of two fused ones. If a test returns false, these
// tiles are too large for the buffer. Larger tiles are then too large as well if they cut the
// result along the same axes. For example, if 4 of 16 rows are too large, so are 8 rows. But all 16
// rows may fit the convolution buffer, since there is no next tile to load.
bool MayFitConvolutionBuffer(compiler::TargetId::Kind target,
                             llvm::ArrayRef<TileLayerInfo> commands,
                             llvm::ArrayRef<TileEncodeConfig> configs);
bool MayFitConfigurationBuffer(llvm::ArrayRef<TileLayerInfo> commands,
                               llvm::ArrayRef<TileEncodeConfig> configs);

}  // namespace quiren::zuna::V1_X::tile
