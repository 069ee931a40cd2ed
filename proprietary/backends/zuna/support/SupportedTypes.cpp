#include "proprietary/backends/zuna/support/SupportedTypes.h"

#include <array>

#include "common/Log.h"
#include "qir/Layers.h"

namespace quiren::zuna {
namespace {

using compiler::TargetId;
using qir::DataType;
using enum qir::LayerKind;

// The kinds that every ZUNA generation supports with all of its element types.
constexpr qir::LayerKind kEverywhere[] = {
    ReLULayer,
    ReLU1Layer,
    ReLU6Layer,
    SigmoidLayer,
    TanhLayer,
    ClipLayer,
    EluLayer,
    PReluLayer,
    HardSwishLayer,
    BatchToSpaceLayer,
    ChannelWiseAddLayer,
    ChannelWiseMulLayer,
    ConcatLayer,
    Conv2DLayer,
    DepthwiseConv2DLayer,
    GroupConv2DLayer,
    TransposeConv2DLayer,
    Conv3DLayer,
    FullyConnectedLayer,
    DepthToSpaceLayer,
    ElementWiseAddLayer,
    ElementWiseDivLayer,
    ElementWiseMaxLayer,
    ElementWiseMinLayer,
    ElementWiseMulLayer,
    ElementWiseRSubLayer,
    ElementWiseSubLayer,
    SquaredDifferenceLayer,
    DequantizeLayer,
    MirrorPadLayer,
    PadLayer,
    AvgPool2DLayer,
    MaxPool2DLayer,
    MinPool2DLayer,
    AvgPool3DLayer,
    MaxPool3DLayer,
    MinPool3DLayer,
    PowLayer,
    QLSTMLayer,
    QuantizeLayer,
    StoreLayer,
    ReduceMaxLayer,
    ReduceMinLayer,
    MeanLayer,
    SumLayer,
    RequantizeLayer,
    ReshapeLayer,
    ReverseLayer,
    CropAndResizeLayer,
    ResizeLayer,
    AbsLayer,
    NegLayer,
    SquareLayer,
    SliceLayer,
    StridedSliceLayer,
    CastLayer,
    SpaceToBatchLayer,
    SpaceToDepthLayer,
    SplitLayer,
    TileLayer,
    TransposeLayer,
    PackLayer,
    UnpackLayer,
    OutputLayer,
};
// The layers that every generation runs for integers, and none runs for floats.
constexpr qir::LayerKind kOnlyIntegers[] = {L2Pool2DLayer, L2Pool3DLayer};
constexpr qir::LayerKind kSinceZuna20[] = {
    SoftMaxLayer, InstanceNormLayer, LayerNormLayer, ExpLayer, RecipLayer, RSqrtLayer, SqrtLayer,
};
constexpr qir::LayerKind kSinceZuna30[] = {WaitLayer, WakeLayer};

// For each kind of layer, a mask of the element types that it supports. GetTypeMask returns the bit
// of a type.
using TypeMasks = std::array<uint64_t, qir::kNumLayerKinds>;

// Returns which element types each kind of layer can have on this target, as a mask with a bit for
// each type.
constexpr TypeMasks MakeTypeMasks(TargetId::Kind target) {
  uint64_t integers = GetTypeMask(DataType::Int8Symmetric) | GetTypeMask(DataType::Int16Symmetric) |
                      GetTypeMask(DataType::UInt8Asymmetric);
  if (target != TargetId::ZUNA_1_5) integers |= GetTypeMask(DataType::Int8Asymmetric);
  const uint64_t all = integers | GetTypeMask(DataType::Float16);

  TypeMasks masks{};  // kinds that aren't set here are rejected
  const auto setTypes = [&](auto& kinds, uint64_t types) {
    for (qir::LayerKind kind : kinds) masks[static_cast<size_t>(kind)] = types;
  };

  setTypes(kEverywhere, all);
  setTypes(kOnlyIntegers, integers);
  if (target >= TargetId::ZUNA_2_0) setTypes(kSinceZuna20, all);
  if (target >= TargetId::ZUNA_3_0) setTypes(kSinceZuna30, all);
  return masks;
}

template <TargetId::Kind target>
constexpr TypeMasks kTypeMasks = MakeTypeMasks(target);

constexpr compiler::SupportOverview kTables[] = {
    {"ZUNA1.5 Supported NN Operation Overview", TargetId::ZUNA_1_5, kTypeMasks<TargetId::ZUNA_1_5>},
    {"ZUNA1.7 Supported NN Operation Overview", TargetId::ZUNA_1_7, kTypeMasks<TargetId::ZUNA_1_7>},
    {"ZUNA2.0 Supported NN Operation Overview", TargetId::ZUNA_2_0, kTypeMasks<TargetId::ZUNA_2_0>},
    {"ZUNA2.1 Supported NN Operation Overview", TargetId::ZUNA_2_1, kTypeMasks<TargetId::ZUNA_2_1>},
    {"ZUNA3.0 Supported NN Operation Overview", TargetId::ZUNA_3_0, kTypeMasks<TargetId::ZUNA_3_0>},
};

}  // namespace

const compiler::SupportOverview& GetOperationSupportTable(TargetId::Kind target) {
  for (const compiler::SupportOverview& table : kTables) {
    if (table.target == target) return table;
  }
  LogFatal("unsupported target");
}

}  // namespace quiren::zuna
