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

// Returns false for tensors that no command can read or write, such as those of elements without a
// size. Networks can have them before they are legalised.
bool Describe(const qir::Shape& shape, TensorInfo& info) {
  const auto dims = qir::TryNormalizeTo4D(shape);
  if (!dims || GetElementByteSize(shape.type) == 0) return false;
  info = {shape.type, (*dims)[0], (*dims)[1], (*dims)[2], (*dims)[3]};
  return true;
}

TensorInfo Describe(const ci::CIShape& shape) {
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
  // The constant has a pair for each axis, and channels are the last one.
  return paddings.size() >= 2 && paddings.end()[-2] != 0 && paddings.end()[-1] != 0;
}

// The overloads of AddParameters copy the parameters of a layer that tiles depend on. They are for
// kinds or families of layers; this one is for kinds without such parameters. They return false if
// no command can run the layer, and if a parameter is 0 that the tile search divides by.
//
// The second argument matters only for a CropAndResizeLayer: the index of the command's box.
bool AddParameters(const qir::Layer&, uint32_t, MemberInfo&) { return true; }

bool AddParameters(const qir::Conv2DBase& layer, uint32_t, MemberInfo& member) {
  const Dimensions& filter = layer.GetInput(1)->shape;
  member.window = {filter[Dimensions::W], filter[Dimensions::H]};
  member.stride = layer.stride;
  member.dilation = layer.dilationRate;
  member.padding = layer.padding;
  if (layer.Is<qir::DepthwiseConv2DLayer>()) member.depthMultiplier = GetDepthMultiplier(layer);
  if (const auto* transposed = layer.As<qir::TransposeConv2DVariant>()) {
    member.inserted = transposed->deconvRate;
  }
  return Describe(layer.GetInput(1)->shape, member.filter) && layer.stride.width != 0 &&
         layer.stride.height != 0 && member.inserted.width + 1 != 0 &&
         member.inserted.height + 1 != 0;
}

bool AddParameters(const qir::FullyConnectedLayer& layer, uint32_t, MemberInfo& member) {
  const qir::Shape &filter = layer.GetInput(1)->shape, &output = layer.GetOutput()->shape;
  if (filter.GetRank() != 2) return false;
  member.window = {1, 1};
  member.filter = {filter.type, filter[0], 1, 1, filter[1]};
  const uint32_t rank = output.GetRank();
  member.output = {output.type, rank < 2 ? 1 : output[rank - 2], 1, 1, output.Back()};
  return true;
}

bool AddParameters(const qir::Pool2DBase& layer, uint32_t, MemberInfo& member) {
  member.window = layer.filterShape;
  member.stride = layer.stride;
  member.padding = layer.padding;
  member.isGlobalOnlyPool = IsGlobalOnlyPooling(layer, PoolWindowLimits);
  return layer.stride.width != 0 && layer.stride.height != 0;
}

bool AddParameters(const qir::BackendCustomLayer& layer, uint32_t, MemberInfo& member) {
  if (!IsCustomPoolingLayer(layer)) return false;
  member.window = CustomPooling::GetFilterShape(layer);
  member.stride = CustomPooling::GetStride(layer);
  member.padding = CustomPooling::GetPadding(layer);
  member.isGlobalOnlyPool = IsCustomPoolingWindowUnsupported(layer);
  return true;
}

bool AddParameters(const qir::ChannelWiseBase& layer, uint32_t, MemberInfo& member) {
  member.channelWiseClass = GetChannelWiseClass(layer);
  return true;
}

bool AddParameters(const qir::ElementWiseBase& layer, uint32_t, MemberInfo& member) {
  member.padsSecondChannels = HasPaddedChannels(*layer.GetSecondInput());
  return true;
}

bool AddBlock(uint32_t width, uint32_t height, MemberInfo& member) {
  member.block = {width, height};
  return width != 0 && height != 0;
}
bool AddParameters(const qir::DepthToSpaceLayer& layer, uint32_t, MemberInfo& member) {
  return AddBlock(layer.blockSize, layer.blockSize, member);
}
bool AddParameters(const qir::SpaceToDepthLayer& layer, uint32_t, MemberInfo& member) {
  return AddBlock(layer.blockSize, layer.blockSize, member);
}
bool AddParameters(const qir::SpaceToBatchLayer& layer, uint32_t, MemberInfo& member) {
  const auto block = qir::GetConstantValues<int32_t>(layer.GetInput(1));
  const auto paddings = qir::GetConstantValues<int32_t>(layer.GetInput(2));
  if (block.size() != 2 || paddings.size() != 4) return false;
  const auto getPadding = [&](size_t i) { return static_cast<uint32_t>(paddings[i]); };
  member.padding = {
      .top = getPadding(0), .right = getPadding(3), .bottom = getPadding(1), .left = getPadding(2)};
  return AddBlock(block[1], block[0], member);
}

bool AddParameters(const qir::TransposeLayer& layer, uint32_t, MemberInfo& member) {
  const auto code = GetPermutationCode(layer);
  // There is no code for a permutation that moves the batch. It exchanges no axes within a tile.
  member.transposeCode = code.value_or(0);
  return true;
}

bool AddParameters(const qir::ResizeLayer& layer, uint32_t, MemberInfo& member) {
  member.alignCorners = layer.alignCorners;
  return true;
}

bool AddParameters(const qir::CropAndResizeLayer& layer, uint32_t box, MemberInfo& member) {
  const auto corners = qir::GetConstantValues<float>(layer.GetInput(1));  // y1, x1, y2, x2 of each
  if (box >= corners.size() / 4) return false;
  const auto getHeight = [&](size_t i) { return corners[4 * i + 2] - corners[4 * i]; };
  const auto getWidth = [&](size_t i) { return corners[4 * i + 3] - corners[4 * i + 1]; };
  member.boxHeight = member.highestBox = getHeight(box);
  member.boxWidth = member.widestBox = getWidth(box);
  for (size_t i = 0; i < corners.size() / 4; ++i) {
    member.highestBox = std::max(member.highestBox, getHeight(i));
    member.widestBox = std::max(member.widestBox, getWidth(i));
  }
  return true;
}

// Returns whether a command can run the layer, or would if legalisation kept it: passes also ask
// about tiles before the graph is legalised.
bool CanHaveTiles(const qir::Layer& layer) {
  using namespace qir;  // NOLINT: thirty kinds
  return layer.Is<ActivationBase, ChannelWiseBase, ElementWiseBase, UnaryMathBase, Conv2DLayer,
                  DepthwiseConv2DLayer, TransposeConv2DVariant, FullyConnectedLayer, Pool2DBase,
                  BackendCustomLayer, ResizeBase, TransposeLayer, BatchToSpaceLayer,
                  DepthToSpaceLayer, SpaceToBatchLayer, SpaceToDepthLayer, ConcatLayer, LoadLayer,
                  StoreLayer, ReshapeLayer, CastLayer>();
}

// Adds the layer or, if it is a CompositeLayer, all of its members. Returns false if no command can
// run one of them.
bool AddMembers(const qir::Layer& layer, uint32_t box, TileLayerInfo& info) {
  if (const auto* composite = layer.As<qir::CompositeLayer>()) {
    return std::all_of(composite->layers.begin(), composite->layers.end(),
                       [&](const qir::Layer& member) { return AddMembers(member, box, info); });
  }
  const auto inputs = InputMapper::GetInputs(layer);
  if (!CanHaveTiles(layer) || inputs.empty() || !inputs[0]) return false;
  MemberInfo& member = info.members.emplace_back();
  member.kind = layer.GetKind();
  return Describe(inputs[0]->shape, member.input) &&
         Describe(layer.GetOutput()->shape, member.output) &&
         qir::Dispatch(layer, [&](const auto& it) { return AddParameters(it, box, member); });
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

std::optional<TileLayerInfo> MakeTileLayerInfo(const ci::CommandInfo& command) {
  TileLayerInfo info;
  if (!AddMembers(*command.layer, command.boxIndex, info) || info.members.empty()) return {};
  info.input = Describe(command.inputShape);
  info.output = Describe(command.outputShape);
  const ci::CIShape& reshaped = command.reshapeShape;
  const bool isReshape = reshaped.type != qir::DataType::Invalid;
  if ((isReshape && !HasValidExtents(Describe(reshaped), /*isOutput=*/true)) ||
      !HasValidExtents(info.input, /*isOutput=*/false) ||
      !HasValidExtents(info.first().input, /*isOutput=*/false) ||
      !HasValidExtents(info.output, /*isOutput=*/true) ||
      !HasValidExtents(info.last().output, /*isOutput=*/true)) {
    return {};
  }
  info.traits = GetLayerTraits(*command.layer);

  const ci::TensorView &input = command.input(), &second = command.second();
  info.hasSecondInput = static_cast<bool>(second);
  info.invalidC = input.invalidC;
  info.invalidX = input.invalidX;
  info.secondInvalidX = second.invalidX;
  if (input.pitch && command.output().pitch && (!second || second.pitch)) {
    info.inputPitch = input.pitch->c;
    info.secondPitch = second ? second.pitch->c : 0;
    info.outputPitch = command.output().pitch->c;
  }
  return info;
}

}  // namespace tile
}  // namespace quiren::zuna::V1_X
