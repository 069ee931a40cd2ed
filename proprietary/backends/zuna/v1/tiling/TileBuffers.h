#pragma once

#include "proprietary/backends/zuna/v1/ConvolutionBuffer.h"
#include "proprietary/backends/zuna/v1/ci/TileEncodeConfig.h"
#include "proprietary/backends/zuna/v1/ci/TileLayerInfo.h"

// Whether tiles fit the three buffers on the chip: the convolution buffer, the share buffer and the
// configuration buffer, which holds a command's constants.

namespace quiren::zuna::V1_X::tile {

// What a command with these tiles puts into the convolution buffer.
CBCtx MakeCBCtx(const TileLayerInfo& info, const TileEncodeConfig& config);

// Writes into the record what lies where, and in which work modes. False when one of the buffers is
// too small; the record is spoilt then. It must have tiles, blocks, counts and both walk modes.
bool AllocateBuffers(compiler::TargetId::Kind target, const TileLayerInfo& info,
                     TileEncodeConfig& config);
// Likewise for two commands of which the first hands its tiles to the second.
bool AllocateFusedBuffers(compiler::TargetId::Kind target, const TileLayerInfo& producer,
                          TileEncodeConfig& producerConfig, const TileLayerInfo& consumer,
                          TileEncodeConfig& consumerConfig);

// Quick looks beforehand, at one command or at two. False: the buffer can hold neither these tiles
// nor larger ones, as long as the same sides are cut.
bool MayFitConvolutionBuffer(compiler::TargetId::Kind target,
                             llvm::ArrayRef<TileLayerInfo> commands,
                             llvm::ArrayRef<TileEncodeConfig> configs);
bool MayFitConfigurationBuffer(llvm::ArrayRef<TileLayerInfo> commands,
                               llvm::ArrayRef<TileEncodeConfig> configs);

}  // namespace quiren::zuna::V1_X::tile
