#include "proprietary/backends/zuna/v1/ci/TileLayerInfo.h"

#include <algorithm>

#include "proprietary/backends/zuna/ElementSize.h"
#include "proprietary/backends/zuna/InputMapper.h"
#include "proprietary/backends/zuna/Pooling.h"
#include "proprietary/backends/zuna/Transpose.h"
#include "proprietary/backends/zuna/v1/ci/CommandInfo.h"
#include "proprietary/backends/zuna/v1/ci/LowerQirToCommandInfoPass.h"
#include "qir/LayerQueries.h"

namespace quiren::zuna::V1_X {

namespace tile {
namespace {

using qir::Dimensions;

constexpr uint32_t kFilter = 1;  // which operand of a convolution or fully connected layer it is

// Copies the type and the extents of a tensor to `info`. Returns false for tensors that no command
// can read or write, such as those of elements without a size. Networks can have them before they
// are legalised.
bool CopyTypeAndExtents(const qir::Shape& shape, TensorInfo& info) {
  const auto dims = qir::TryNormalizeTo4D(shape);
  if (!dims || GetElementByteSize(shape.type) == 0) return false;
  info = {shape.type, (*dims)[0], (*dims)[1], (*dims)[2], (*dims)[3]};
  return true;
}

TensorInfo MakeTensorInfo(const ci::CIShape& shape) {
  return {shape.type, shape.n, shape.h, shape.w, shape.c};
}

uint8_t GetChannelWiseClass(const qir::ChannelWiseBase& layer) {
  if (!ci::IsConstantChannelWise(layer)) return 2;
  return layer.Is<qir::ChannelWiseAddLayer>() ? 1 : layer.Is<qir::ChannelWiseMulLayer>() ? 2 : 3;
}

// Returns whether a PadLayer has added channels before and behind those of the tensor.
bool HasPaddedChannels(const qir::Tensor& tensor) {
  const qir::Layer* producer = tensor.GetProducer();
  if (!producer || !producer->Is<qir::PadLayer>()) return false;
  const auto paddings = qir::GetConstantValues<int32_t>(producer->GetInput(1));
  // The constant has two numbers for each axis, and the channels are the last axis.
  return paddings.size() >= 2 && paddings.end()[-2] != 0 && paddings.end()[-1] != 0;
}

// The overloads of CopyLayerParameters copy the parameters of a layer that tiles depend on. Each
// overload is for a kind or a family of layers. This one is for all kinds without such parameters.
// They return false if no command can run the layer, and if a parameter by which the tile search
// divides is 0.
//
// The second argument matters only for a CropAndResizeLayer: the index of the command's box.
bool CopyLayerParameters(const qir::Layer&, uint32_t, MemberInfo&) { return true; }

// Copies the parameters of a convolution that the search for tiles needs to `member`, which
// describes the layer by plain values. Returns false for filters that a command can't read, and for
// strides of 0, by which the search would divide.
bool CopyLayerParameters(const qir::Conv2DBase& layer, uint32_t, MemberInfo& member) {
  const qir::Shape& filter = layer.GetInput(kFilter)->shape;
  member.window = {filter[Dimensions::W], filter[Dimensions::H]};
  member.stride = layer.stride;
  member.dilation = layer.dilationRate;
  member.padding = layer.padding;
  if (layer.Is<qir::DepthwiseConv2DLayer>()) member.depthMultiplier = GetDepthMultiplier(layer);
  if (const auto* transposed = layer.As<qir::TransposeConv2DVariant>()) {
    member.inserted = transposed->deconvRate;
  }

  // A transposed convolution inserts zeros between the pixels of its input. The distance from one
  // pixel to the next is `inserted` + 1. The search divides by it, too, and it can wrap around to
  // 0.
  return CopyTypeAndExtents(filter, member.filter) && layer.stride.width != 0 &&
         layer.stride.height != 0 && member.inserted.width + 1 != 0 &&
         member.inserted.height + 1 != 0;
}

// Copies the extents of a fully connected layer's filter and output. An element of the batch counts
// as one pixel. Returns false unless the filter has two axes.
bool CopyLayerParameters(const qir::FullyConnectedLayer& layer, uint32_t, MemberInfo& member) {
  const qir::Shape &filter = layer.GetInput(kFilter)->shape, &output = layer.GetOutput()->shape;
  if (filter.GetRank() != 2) return false;
  member.window = {1, 1};
  member.filter = {filter.type, filter[0], 1, 1, filter[1]};
  const uint32_t rank = output.GetRank();
  member.output = {output.type, rank < 2 ? 1 : output[rank - 2], 1, 1, output.Back()};
  return true;
}

bool CopyLayerParameters(const qir::Pool2DBase& layer, uint32_t, MemberInfo& member) {
  member.window = layer.filterShape;
  member.stride = layer.stride;
  member.padding = layer.padding;
  member.isGlobalOnlyPool = IsGlobalOnlyPooling(layer, PoolWindowLimits);
  return layer.stride.width != 0 && layer.stride.height != 0;
}

bool CopyLayerParameters(const qir::BackendCustomLayer& layer, uint32_t, MemberInfo& member) {
  if (!IsCustomPoolingLayer(layer)) return false;
  member.window = CustomPooling::GetFilterShape(layer);
  member.stride = CustomPooling::GetStride(layer);
  member.padding = CustomPooling::GetPadding(layer);
  member.isGlobalOnlyPool = IsCustomPoolingWindowUnsupported(layer);
  return true;
}

bool CopyLayerParameters(const qir::ChannelWiseBase& layer, uint32_t, MemberInfo& member) {
  member.channelWiseClass = GetChannelWiseClass(layer);
  return true;
}

bool CopyLayerParameters(const qir::ElementWiseBase& layer, uint32_t, MemberInfo& member) {
  member.padsSecondChannels = HasPaddedChannels(*layer.GetSecondInput());
  return true;
}

bool AddBlock(uint32_t width, uint32_t height, MemberInfo& member) {
  member.block = {width, height};
  return width != 0 && height != 0;
}
bool CopyLayerParameters(const qir::DepthToSpaceLayer& layer, uint32_t, MemberInfo& member) {
  return AddBlock(layer.blockSize, layer.blockSize, member);
}
bool CopyLayerParameters(const qir::SpaceToDepthLayer& layer, uint32_t, MemberInfo& member) {
  return AddBlock(layer.blockSize, layer.blockSize, member);
}

// Copies the extents of the blocks that the layer moves into the batch, and its padding.
bool CopyLayerParameters(const qir::SpaceToBatchLayer& layer, uint32_t, MemberInfo& member) {
  const auto block = qir::GetConstantValues<int32_t>(layer.GetInput(1));
  const auto paddings = qir::GetConstantValues<int32_t>(layer.GetInput(2));
  if (block.size() != 2 || paddings.size() != 4) return false;
  const auto getPadding = [&](size_t i) { return static_cast<uint32_t>(paddings[i]); };
  member.padding = {
      .top = getPadding(0), .right = getPadding(3), .bottom = getPadding(1), .left = getPadding(2)};
  return AddBlock(block[1], block[0], member);
}

bool CopyLayerParameters(const qir::TransposeLayer& layer, uint32_t, MemberInfo& member) {
  const auto code = GetPermutationCode(layer);
  // There is no code for a permutation that moves the batch. It counts as one that moves nothing.
  member.transposeCode = code.value_or(0);
  return true;
}

bool CopyLayerParameters(const qir::ResizeLayer& layer, uint32_t, MemberInfo& member) {
  member.alignCorners = layer.alignCorners;
  return true;
}

// Copies the sizes of boxes to `member`, for the search that cuts a command into tiles. The layer
// crops boxes out of images and resizes them, with a command for each box. `box` is the index of
// the command's own box. The search also needs the largest height and width of all boxes. Returns
// false if there is no such box.
bool CopyLayerParameters(const qir::CropAndResizeLayer& layer, uint32_t box, MemberInfo& member) {
  constexpr uint32_t kBoxes = 1;  // operand: four numbers for each box: y1, x1, y2, x2
  const auto corners = qir::GetConstantValues<float>(layer.GetInput(kBoxes));
  const size_t boxes = corners.size() / 4;
  if (box >= boxes) return false;

  // Sizes are fractions of the image's height and width.
  const auto getHeight = [&](size_t i) { return corners[4 * i + 2] - corners[4 * i]; };
  const auto getWidth = [&](size_t i) { return corners[4 * i + 3] - corners[4 * i + 1]; };
  member.boxHeight = member.highestBox = getHeight(box);
  member.boxWidth = member.widestBox = getWidth(box);
  for (size_t i = 0; i < boxes; ++i) {
    member.highestBox = std::max(member.highestBox, getHeight(i));
    member.widestBox = std::max(member.widestBox, getWidth(i));
  }
  return true;
}

// Returns whether the layer is of a kind that can have tiles. The list also has layers that
// legalisation replaces, since passes ask about tiles before that.
bool CanHaveTiles(const qir::Layer& layer) {
  using namespace qir;  // NOLINT: thirty kinds
  return layer.Is<ActivationBase, ChannelWiseBase, ElementWiseBase, UnaryMathBase, Conv2DLayer,
                  DepthwiseConv2DLayer, TransposeConv2DVariant, FullyConnectedLayer, Pool2DBase,
                  BackendCustomLayer, ResizeBase, TransposeLayer, BatchToSpaceLayer,
                  DepthToSpaceLayer, SpaceToBatchLayer, SpaceToDepthLayer, ConcatLayer, LoadLayer,
                  StoreLayer, ReshapeLayer, CastLayer>();
}

// Adds a description of the layer to `info` or, if it is a CompositeLayer, of all its members.
// Returns false if no command can run one of them. `boxIndex` only matters for a layer that crops
// several boxes out of an image: it says for which of them the command is.
bool AddMembers(const qir::Layer& layer, uint32_t boxIndex, TileLayerInfo& info) {
  if (const auto* composite = layer.As<qir::CompositeLayer>()) {
    return std::all_of(
        composite->layers.begin(), composite->layers.end(),
        [&](const qir::Layer& member) { return AddMembers(member, boxIndex, info); });
  }
  const auto inputs = InputMapper::GetInputs(layer);
  if (!CanHaveTiles(layer) || inputs.empty() || !inputs[0]) return false;

  // Dispatch calls the overload of CopyLayerParameters for the layer's own kind.
  MemberInfo& member = info.members.emplace_back();
  member.kind = layer.GetKind();
  return CopyTypeAndExtents(inputs[0]->shape, member.input) &&
         CopyTypeAndExtents(layer.GetOutput()->shape, member.output) &&
         qir::Dispatch(layer,
                       [&](const auto& it) { return CopyLayerParameters(it, boxIndex, member); });
}

// Returns whether commands can hold the extents, for which they have 16 bits each. The batch may be
// dynamic, and the channels of an input can be more.
bool HasValidExtents(const TensorInfo& tensor, bool isOutput) {
  const auto isValid = [](uint32_t extent) { return 1 <= extent && extent <= UINT16_MAX; };
  return (isValid(tensor.n) || tensor.n == qir::kDynamic) && isValid(tensor.h) &&
         isValid(tensor.w) &&
         (isOutput ? isValid(tensor.c) : tensor.c != 0 && tensor.c != qir::kDynamic);
}

}  // namespace

// Returns a description of the command by plain values, for the search that cuts it into tiles.
// Returns std::nullopt if the accelerator can't run its layers, or if it has extents that don't fit
// into a command.
std::optional<TileLayerInfo> MakeTileLayerInfo(const ci::CommandInfo& command) {
  TileLayerInfo info;
  if (!AddMembers(*command.layer, command.boxIndex, info) || info.members.empty()) return {};
  info.input = MakeTensorInfo(command.inputShape);
  info.output = MakeTensorInfo(command.outputShape);

  // The command must be able to hold the extents that it reads and writes, and those of its layers,
  // which can be larger. If it reshapes its result, this also goes for the new extents.
  const bool canRead = HasValidExtents(info.input, /*isOutput=*/false) &&
                       HasValidExtents(info.first().input, /*isOutput=*/false);
  const bool canWrite = HasValidExtents(info.output, /*isOutput=*/true) &&
                        HasValidExtents(info.last().output, /*isOutput=*/true);
  if (!canRead || !canWrite) return {};
  const ci::CIShape& reshaped = command.reshapeShape;
  const bool isReshape = reshaped.type != qir::DataType::Invalid;
  if (isReshape && !HasValidExtents(MakeTensorInfo(reshaped), /*isOutput=*/true)) return {};

  info.traits = GetLayerTraits(*command.layer);

  // Most reads begin at a multiple of 16 bytes, so the command may also read some channels and
  // columns that lie before the first one it needs.
  const ci::TensorView &input = command.input(), &second = command.second();
  info.hasSecondInput = static_cast<bool>(second);
  info.leadingChannels = input.leadingChannels;
  info.leadingColumns = input.leadingColumns;
  info.secondLeadingColumns = second.leadingColumns;

  // How far the pixels lie apart in memory isn't known before the pass CalculatePitch.
  if (input.pitch && command.output().pitch && (!second || second.pitch)) {
    info.inputPitch = input.pitch->c;
    info.secondPitch = second ? second.pitch->c : 0;
    info.outputPitch = command.output().pitch->c;
  }
  return info;
}

}  // namespace tile
}  // namespace quiren::zuna::V1_X
