#pragma once

#include <llvm/ADT/SmallVector.h>

#include <optional>

#include "common/TargetId.h"
#include "proprietary/backends/zuna/LayerTraits.h"
#include "qir/Layers.h"

namespace quiren::zuna::V1_X {

namespace ci {
struct CommandInfo;
}

namespace tile {

// The type and the NHWC extents of a tensor. A dynamic batch is qir::kDynamic.
struct TensorInfo {
  qir::DataType type = qir::DataType::Invalid;
  uint32_t n = 0, h = 0, w = 0, c = 0;

  bool operator==(const TensorInfo&) const = default;
};

// One of the layers that run in a command, with the parameters that tiles depend on. Parameters
// that its kind doesn't have keep their default value.
struct MemberInfo {
  template <typename... T>
  bool Is() const {
    return qir::IsA<T...>(kind);
  }
  bool IsPool() const { return Is<qir::Pool2DBase, qir::BackendCustomLayer>(); }
  // Returns the stride of a transposed convolution, and 1 for other layers. The stride is the
  // distance between neighbouring input pixels after zeros are inserted: 3 if there are 2 zeros
  // between them.
  NNSize GetTransposedStride() const { return {inserted.width + 1, inserted.height + 1}; }

  qir::LayerKind kind = qir::LayerKind::NopLayer;
  TensorInfo input;   // the first operand that is data
  TensorInfo output;  // of a fully connected layer, n is the tensor's last extent but one
  // The filter of a convolution: n is the number of output channels, c that of input channels. For
  // a depthwise convolution, n is 1, and c the number of output channels. The filter of a fully
  // connected layer has one row and one column.
  TensorInfo filter;
  NNSize window;  // of a convolution or a pool, and 1x1 for a fully connected layer
  NNSize stride = {1, 1};
  NNSize dilation = {1, 1};
  NNSize inserted;  // transposed convolution: columns and rows of zeros between two input values
  NNPadding padding;
  uint32_t depthMultiplier = 0;   // depthwise convolution: results for each input channel
  NNSize block;                   // of layers that move blocks between space and channels or batch
  uint8_t transposeCode = 0;      // a sum of TransposeStep
  bool isGlobalOnlyPool = false;  // whether the engine can only pool this in its global mode

  // Element-wise layers: whether the second operand is the result of a PadLayer that adds channels
  // both before and behind those of its input.
  bool padsSecondChannels = false;
  // Channel-wise layers: 1 if the layer adds a constant, 3 if it multiplies by a constant and adds
  // another one, and 2 for all others.
  uint8_t channelWiseClass = 0;

  // For layers that resize an image. A CropAndResizeLayer has a command for each box that it cuts
  // out: `boxWidth` and `boxHeight` say which fractions of the image's width and height this
  // command's box takes. `widestBox` and `highestBox` are their maximum for all boxes of the layer.
  bool alignCorners = false;
  float boxWidth = 0, boxHeight = 0;
  float widestBox = 0, highestBox = 0;

  bool operator==(const MemberInfo&) const = default;
};

// All that the tile search knows about a command. The search never reads the graph, so commands
// with equal TileLayerInfos get equal tiles if the TilingSettings are equal, too. This allows the
// functions of Tiling.h to remember the tiles of earlier commands.
struct TileLayerInfo {
  const MemberInfo& first() const { return members.front(); }
  const MemberInfo& last() const { return members.back(); }
  // Returns the first member that is of this kind or family, or nullptr.
  template <typename... T>
  const MemberInfo* Find() const {
    for (const MemberInfo& member : members) {
      if (member.Is<T...>()) return &member;
    }
    return nullptr;
  }
  const MemberInfo* FindConvolution() const { return Find<qir::ConvolutionBase>(); }

  llvm::SmallVector<MemberInfo, 3> members;  // in the order in which they run, at least one
  LayerTraits traits;                        // of all members together

  // What the command reads and writes, before a reshape of its result. This can differ from the
  // layer's tensors, for example if the layer has several commands. A dynamic batch counts as 1.
  TensorInfo input;
  TensorInfo output;

  bool hasSecondInput = false;
  // Channels and columns that the command reads before the first element it needs, see TensorView.
  uint8_t leadingChannels = 0;
  uint8_t leadingColumns = 0;
  uint8_t secondLeadingColumns = 0;
  // Elements from one pixel to the next in memory. All are 0 until the pitches of all operands are
  // known.
  uint32_t inputPitch = 0;
  uint32_t secondPitch = 0;
  uint32_t outputPitch = 0;

  bool operator==(const TileLayerInfo&) const = default;
};

// Returns std::nullopt if no command can run the layer, or if an extent doesn't fit into a command.
// Extents must be from 1 to 65,535. There are two exceptions: the batch may be dynamic, and an
// input may have more channels.
std::optional<TileLayerInfo> MakeTileLayerInfo(const ci::CommandInfo& command);

}  // namespace tile
}  // namespace quiren::zuna::V1_X
