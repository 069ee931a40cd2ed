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

// Copies the type and the extents of a tensor to `info`. Returns false if no command can read or
// write the tensor, for example because its elements have no size. A network can have such tensors
// before it is legalised.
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

// Returns whether the tensor is the result of a PadLayer that adds channels at both ends.
bool HasPaddedChannels(const qir::Tensor& tensor) {
  const qir::Layer* producer = tensor.GetProducer();
  if (!producer || !producer->Is<qir::PadLayer>()) return false;
  const auto paddings = qir::GetConstantValues<int32_t>(producer->GetInput(1));
  // The constant has two numbers for each axis, and the channels are the last axis.
  return paddings.size() >= 2 && paddings.end()[-2] != 0 && paddings.end()[-1] != 0;
}

// The overloads of CopyLayerParameters copy those parameters of a layer on which its tiles depend.
// Each overload is for a kind or a family of layers. This one is for all kinds without such
// parameters. An overload returns false if no command can run the layer, or if the tile search
// would divide by a parameter that is 0.
//
// The second argument matters only for a CropAndResizeLayer: the index of the command's box.
bool CopyLayerParameters(const qir::Layer&, uint32_t /*box*/, MemberInfo&) { return true; }

// Returns whether no stride of the convolution is 0, since the search for tiles divides by the
// strides. A transposed convolution has further strides: the distances between the pixels of its
// input once zeros are inserted between them.
bool HasNonZeroStrides(const MemberInfo& convolution) {
  const auto& [strideX, strideY] = convolution.stride;
  const auto& [pixelDistanceX, pixelDistanceY] = convolution.GetTransposedStride();
  // A distance is the number of inserted zeros + 1. It wraps around to 0 if that number is
  // UINT32_MAX.
  return strideX != 0 && strideY != 0 && pixelDistanceX != 0 && pixelDistanceY != 0;
}

// Copies the parameters of a convolution to `member`. Returns false if a command can't read the
// filter, or if a stride is 0.
bool CopyLayerParameters(const qir::Conv2DBase& layer, uint32_t /*box*/, MemberInfo& member) {
  const qir::Shape& filter = layer.GetInput(kFilter)->shape;
  member.window = {filter[Dimensions::W], filter[Dimensions::H]};
  member.stride = layer.stride;
  member.dilation = layer.dilationRate;
  member.padding = layer.padding;
  if (layer.Is<qir::DepthwiseConv2DLayer>()) member.depthMultiplier = GetDepthMultiplier(layer);
  if (const auto* transposed = layer.As<qir::TransposeConv2DVariant>()) {
    member.inserted = transposed->deconvRate;  // columns and rows of zeros between input pixels
  }
  return CopyTypeAndExtents(filter, member.filter) && HasNonZeroStrides(member);
}

// Copies the extents of a fully connected layer's filter and output. Each element of the batch has
// a single pixel. Returns false unless the filter has two axes.
bool CopyLayerParameters(const qir::FullyConnectedLayer& layer, uint32_t /*box*/,
                         MemberInfo& member) {
  const qir::Shape &filter = layer.GetInput(kFilter)->shape, &output = layer.GetOutput()->shape;
  if (filter.GetRank() != 2) return false;
  member.window = {1, 1};
  member.filter = {filter.type, filter[0], 1, 1, filter[1]};
  const uint32_t rank = output.GetRank();
  member.output = {output.type, rank < 2 ? 1 : output[rank - 2], 1, 1, output.Back()};
  return true;
}

bool CopyLayerParameters(const qir::Pool2DBase& layer, uint32_t /*box*/, MemberInfo& member) {
  member.window = layer.filterShape;
  member.stride = layer.stride;
  member.padding = layer.padding;
  member.isGlobalOnlyPool = IsGlobalOnlyPooling(layer, PoolWindowLimits);
  return layer.stride.width != 0 && layer.stride.height != 0;
}

bool CopyLayerParameters(const qir::BackendCustomLayer& layer, uint32_t /*box*/,
                         MemberInfo& member) {
  if (!IsCustomPoolingLayer(layer)) return false;
  member.window = CustomPooling::GetFilterShape(layer);
  member.stride = CustomPooling::GetStride(layer);
  member.padding = CustomPooling::GetPadding(layer);
  member.isGlobalOnlyPool = IsCustomPoolingWindowUnsupported(layer);
  return true;
}

bool CopyLayerParameters(const qir::ChannelWiseBase& layer, uint32_t /*box*/, MemberInfo& member) {
  member.channelWiseClass = GetChannelWiseClass(layer);
  return true;
}

bool CopyLayerParameters(const qir::ElementWiseBase& layer, uint32_t /*box*/, MemberInfo& member) {
  member.padsSecondChannels = HasPaddedChannels(*layer.GetSecondInput());
  return true;
}

bool AddBlock(uint32_t width, uint32_t height, MemberInfo& member) {
  member.block = {width, height};
  return width != 0 && height != 0;
}
bool CopyLayerParameters(const qir::DepthToSpaceLayer& layer, uint32_t /*box*/,
                         MemberInfo& member) {
  return AddBlock(layer.blockSize, layer.blockSize, member);
}
bool CopyLayerParameters(const qir::SpaceToDepthLayer& layer, uint32_t /*box*/,
                         MemberInfo& member) {
  return AddBlock(layer.blockSize, layer.blockSize, member);
}

// A SpaceToBatchLayer moves blocks of pixels into the batch. Copies the width and height of these
// blocks, and the layer's padding, to `member`.
bool CopyLayerParameters(const qir::SpaceToBatchLayer& layer, uint32_t /*box*/,
                         MemberInfo& member) {
  const auto block = qir::GetConstantValues<int32_t>(layer.GetInput(1));
  const auto paddings = qir::GetConstantValues<int32_t>(layer.GetInput(2));
  if (block.size() != 2 || paddings.size() != 4) return false;
  const auto getPadding = [&](size_t i) { return static_cast<uint32_t>(paddings[i]); };
  member.padding = {
      .top = getPadding(0), .right = getPadding(3), .bottom = getPadding(1), .left = getPadding(2)};
  return AddBlock(block[1], block[0], member);
}

bool CopyLayerParameters(const qir::TransposeLayer& layer, uint32_t /*box*/, MemberInfo& member) {
  const auto code = GetPermutationCode(layer);
  // Normally, `code` has a value here: LowerLayer refuses a TransposeLayer whose permutation has no
  // code, for example because it moves the batch.
  member.transposeCode = code.value_or(0);
  return true;
}

bool CopyLayerParameters(const qir::ResizeLayer& layer, uint32_t /*box*/, MemberInfo& member) {
  member.alignCorners = layer.alignCorners;
  return true;
}

// Copies the height and width of the command's own box, with the index `box`, and the largest
// height and width of all boxes that the layer crops. Returns false if there is no such box.
bool CopyLayerParameters(const qir::CropAndResizeLayer& layer, uint32_t box, MemberInfo& member) {
  constexpr uint32_t kBoxes = 1;  // operand: four numbers for each box: y1, x1, y2, x2
  const auto corners = qir::GetConstantValues<float>(layer.GetInput(kBoxes));
  const size_t boxes = corners.size() / 4;
  if (box >= boxes) return false;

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
  using namespace qir;  // NOLINT: many of its layers
  return layer.Is<ActivationBase, ChannelWiseBase, ElementWiseBase, UnaryMathBase, Conv2DLayer,
                  DepthwiseConv2DLayer, TransposeConv2DVariant, FullyConnectedLayer, Pool2DBase,
                  BackendCustomLayer, ResizeBase, TransposeLayer, BatchToSpaceLayer,
                  DepthToSpaceLayer, SpaceToBatchLayer, SpaceToDepthLayer, ConcatLayer, LoadLayer,
                  StoreLayer, ReshapeLayer, CastLayer>();
}

// Adds a description of the layer to `info.members`, or one for each layer of a CompositeLayer.
// Returns false if no command can run one of these layers.
//
// A CropAndResizeLayer cuts several boxes out of images, and has a command for each box. `boxIndex`
// says which of them the command computes. It doesn't matter for other layers.
bool AddLayers(const qir::Layer& layer, uint32_t boxIndex, TileLayerInfo& info) {
  if (const auto* composite = layer.As<qir::CompositeLayer>()) {
    return llvm::all_of(composite->layers,
                        [&](const qir::Layer& part) { return AddLayers(part, boxIndex, info); });
  }
  const auto inputs = InputMapper::GetInputs(layer);
  if (!CanHaveTiles(layer) || inputs.empty() || !inputs[0]) return false;

  MemberInfo& member = info.members.emplace_back();
  member.kind = layer.GetKind();
  if (!CopyTypeAndExtents(inputs[0]->shape, member.input)) return false;
  if (!CopyTypeAndExtents(layer.GetOutput()->shape, member.output)) return false;
  // Call the function for the layer's own kind.
  return qir::Dispatch(layer,
                       [&](const auto& it) { return CopyLayerParameters(it, boxIndex, member); });
}

// Returns whether a command can hold the extents, which must be from 1 to 65,535. There are two
// exceptions: the batch may be dynamic, and an input may have more channels.
bool HasValidExtents(const TensorInfo& tensor, bool isOutput) {
  const auto isValid = [](uint32_t extent) { return 1 <= extent && extent <= UINT16_MAX; };
  return (isValid(tensor.n) || tensor.n == qir::kDynamic) && isValid(tensor.h) &&
         isValid(tensor.w) &&
         (isOutput ? isValid(tensor.c) : tensor.c != 0 && tensor.c != qir::kDynamic);
}

// Returns whether a command can hold all extents that it needs. If the command reshapes its result,
// `reshaped` has the new extents.
bool HasValidExtents(const TileLayerInfo& info, const ci::CIShape& reshaped) {
  const bool canRead = HasValidExtents(info.input, /*isOutput=*/false) &&
                       HasValidExtents(info.first().input, /*isOutput=*/false);
  const bool canWrite = HasValidExtents(info.output, /*isOutput=*/true) &&
                        HasValidExtents(info.last().output, /*isOutput=*/true);
  const bool isReshape = reshaped.type != qir::DataType::Invalid;
  const bool canReshape =
      !isReshape || HasValidExtents(MakeTensorInfo(reshaped), /*isOutput=*/true);
  return canRead && canWrite && canReshape;
}

// Copies the distance between neighbouring pixels in memory for each tensor of the command. Does
// nothing as long as one of these distances isn't known.
void CopyPitches(const ci::CommandInfo& command, TileLayerInfo& info) {
  const ci::TensorView &input = command.input(), &second = command.second();
  const ci::TensorView& output = command.output();
  const bool areKnown = input.pitch && output.pitch && (!second || second.pitch);
  if (!areKnown) return;
  info.inputPitch = input.pitch->c;
  info.secondPitch = second ? second.pitch->c : 0;
  info.outputPitch = output.pitch->c;
}

// Copies how many channels and columns the command reads before the first element that it needs.
// The command reads these since reads should begin at a multiple of 16 bytes.
void CopyLeadingElements(const ci::CommandInfo& command, TileLayerInfo& info) {
  info.leadingChannels = command.input().leadingChannels;
  info.leadingColumns = command.input().leadingColumns;
  info.secondLeadingColumns = command.second().leadingColumns;
}

}  // namespace

// Returns all that the search for tiles needs to know about the command. Returns std::nullopt if
// the accelerator can't run its layers, or if it has extents that don't fit into a command.
std::optional<TileLayerInfo> MakeTileLayerInfo(const ci::CommandInfo& command) {
  TileLayerInfo info;
  const bool canRunLayers = AddLayers(*command.layer, command.boxIndex, info);
  if (!canRunLayers || info.members.empty()) return std::nullopt;

  info.input = MakeTensorInfo(command.inputShape);
  info.output = MakeTensorInfo(command.outputShape);
  if (!HasValidExtents(info, command.reshapeShape)) return std::nullopt;

  info.traits = GetLayerTraits(*command.layer);
  info.hasSecondInput = static_cast<bool>(command.second());
  CopyLeadingElements(command, info);
  CopyPitches(command, info);
  return info;
}

}  // namespace tile
}  // namespace quiren::zuna::V1_X
