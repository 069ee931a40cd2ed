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

// A tensor in its NHWC view. An open batch is kDynamic.
struct TensorInfo {
  qir::DataType type = qir::DataType::Invalid;
  uint32_t n = 0, h = 0, w = 0, c = 0;

  bool operator==(const TensorInfo&) const = default;
};

// One of the layers that run in a command. What a kind doesn't have stays as it is here.
struct MemberInfo {
  template <typename... T>
  bool Is() const {
    return qir::IsA<T...>(kind);
  }
  bool IsPool() const { return Is<qir::Pool2DBase, qir::BackendCustomLayer>(); }

  qir::LayerKind kind = qir::LayerKind::NopLayer;
  TensorInfo input;   // of the first operand that is data
  TensorInfo output;  // a fully connected layer's batch is n, whatever its rank
  // A filter with n outputs and c inputs; a fully connected layer's is 1 x 1.
  TensorInfo filter;
  NNSize window;  // of a convolution or a pool
  NNSize stride = {1, 1};
  NNSize dilation = {1, 1};
  NNSize inserted;  // columns and rows of zeros between two of a transposed convolution's input
  NNPadding padding;
  uint32_t depthMultiplier = 0;  // of a depthwise convolution
  NNSize block;                  // of layers that rearrange blocks
  uint8_t transposeCode = 0;     // TransposeStep
  bool isGlobalOnlyPool = false;

  // Element-wise: the second operand has room before and behind its channels, made by a PadLayer.
  bool padsSecondChannels = false;
  // Channel-wise: 1 adds a constant, 3 multiplies with one and adds another, 2 is all the rest.
  uint8_t channelWiseClass = 0;

  // Resize. Of a crop: how much of the picture it takes, and the most that any box of its layer
  // does.
  bool alignCorners = false;
  float boxWidth = 0, boxHeight = 0;
  float widestBox = 0, highestBox = 0;

  bool operator==(const MemberInfo&) const = default;
};

// All that the tiles of a command depend on, as a plain value. Whoever looks for tiles reads this
// alone, neither graph nor context: equal values have equal tiles.
struct TileLayerInfo {
  const MemberInfo& first() const { return members.front(); }
  const MemberInfo& last() const { return members.back(); }
  // The first member that is of this kind or family, or null.
  template <typename... T>
  const MemberInfo* Find() const {
    for (const MemberInfo& member : members) {
      if (member.Is<T...>()) return &member;
    }
    return nullptr;
  }
  const MemberInfo* FindConvolution() const { return Find<qir::ConvolutionBase>(); }

  llvm::SmallVector<MemberInfo, 3> members;  // in the order in which they run, at least one
  LayerTraits traits;                        // of all members
  TensorInfo input;                          // what the command reads and writes, which can be less
  TensorInfo output;                         // than the layer does. An open batch counts as 1

  bool hasSecondInput = false;
  // The reads begin so many channels and columns early.
  uint8_t invalidC = 0;
  uint8_t invalidX = 0;
  uint8_t secondInvalidX = 0;
  // Channels from one pixel to the next in memory; 0 as long as not all of them are known.
  uint32_t inputPitch = 0;
  uint32_t secondPitch = 0;
  uint32_t outputPitch = 0;

  bool operator==(const TileLayerInfo&) const = default;
};

// Nothing for layers that have no command, and for extents that none can have: unknown ones, 0, and
// those above 65,535.
std::optional<TileLayerInfo> MakeTileLayerInfo(const ci::CommandInfo& command);

}  // namespace tile
}  // namespace quiren::zuna::V1_X
