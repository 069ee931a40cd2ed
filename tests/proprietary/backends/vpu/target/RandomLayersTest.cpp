#include "tests/proprietary/backends/vpu/target/RandomLayers.h"

// Random layers that compute; and a few that only run in half precision or together with others.

namespace quiren::vpu {
namespace {

using namespace qir;
using compiler::TargetId;
using test::Dice;
using test::GetExtentsText;
using test::GetUInt8Text;
using test::kExact;
using test::kOneStep;
using test::MakeVpuLayer;
using test::RandomVpuLayer;
using test::VpuLayer;

// A random window that slides over an image, with its stride and the padding of the image.
struct Window {
  explicit Window(Dice& dice)
      : size{dice.Roll(1, 9), dice.Roll(1, 9)}, stride(1 << dice.Roll(0, 2)) {
    const auto pad = [&](uint32_t extent) { return dice.Roll(0, extent - 1); };
    padding = {pad(size.height), pad(size.width), pad(size.height), pad(size.width)};
  }
  // Returns the extents of the result. They are 0 if not even one window fits.
  Dimensions Apply(const Dimensions& in, uint32_t channels) const {
    const auto count = [&](uint32_t whole, uint32_t extent) {
      return whole < extent ? 0 : (whole - extent) / stride + 1;
    };
    return {in[0], count(in[1] + padding.top + padding.bottom, size.height),
            count(in[2] + padding.left + padding.right, size.width), channels};
  }

  NNSize size;
  uint32_t stride;
  NNPadding padding;
};

// Makes a pool with a random window. Tries again if the window is larger than the image.
template <typename T>
VpuLayer RollPool(Dice& dice) {
  const Window window(dice);
  const Dimensions in = dice.RollExtents(4), out = window.Apply(in, in[3]);
  if (out.GetNumElements() == 0) return RollPool<T>(dice);
  // With a single window along an axis, any stride will do that leaves no room for another one.
  const auto [top, right, bottom, left] = window.padding;
  NNSize stride{window.stride, window.stride};
  if (out[1] == 1) stride.height = in[1] + top + bottom - window.size.height + dice.Roll(1, 8);
  if (out[2] == 1) stride.width = in[2] + left + right - window.size.width + dice.Roll(1, 8);
  return MakeVpuLayer<T>(GetUInt8Text(in, dice.RollQuantisation()) + " -> " +
                             GetUInt8Text(out, dice.RollQuantisation()),
                         kOneStep, [=](T& layer) {
                           layer.filterShape = window.size;
                           layer.stride = stride;
                           layer.padding = window.padding;
                         });
}

// Makes a layer that computes element by element from two operands. Along some axes, one of them
// has an extent of 1 and is repeated.
template <typename T>
VpuLayer RollTwoOperands(Dice& dice) {
  const Dimensions out = dice.RollExtents(dice.Roll(1, 4));
  Dimensions in[2] = {out, out};
  for (uint32_t i = 0; i < out.GetRank(); ++i) {
    if (dice.Roll(0, 3) == 0) in[dice.Roll(0, 1)][i] = 1;
  }
  const QuantInfo first = dice.RollQuantisation();
  QuantInfo second = dice.RollQuantisation();
  if constexpr (std::is_base_of_v<ComparisonBase, T>) {
    if (dice.Roll(0, 3) == 0) {
      return MakeVpuLayer<T>("bool" + GetExtentsText(in[0]) + " bool" + GetExtentsText(in[1]) +
                                 " -> bool" + GetExtentsText(out),
                             kExact);
    }
    // The second scale is the first one times a power of two. With other scales, rounding would
    // decide whether two numbers are equal.
    second = QuantInfo(std::ldexp(first.GetScale(), dice.Roll(0, 6)), second.GetZeroPoint());
    return MakeVpuLayer<T>(GetUInt8Text(in[0], first) + " " + GetUInt8Text(in[1], second) +
                               " -> bool" + GetExtentsText(out),
                           kExact);
  }
  const QuantInfo result = dice.RollQuantisation();
  return MakeVpuLayer<T>(GetUInt8Text(in[0], first) + " " + GetUInt8Text(in[1], second) + " -> " +
                         GetUInt8Text(out, result));
}

// Makes a softmax along a random axis. The DSP always gives its result the scale 1 / 256.
VpuLayer RollSoftMax(Dice& dice) {
  const Dimensions extents = dice.RollExtents(dice.Roll(1, 4));
  const uint32_t axis = dice.Roll(0, extents.GetRank() - 1);
  return MakeVpuLayer<SoftMaxLayer>(
      GetUInt8Text(extents, dice.RollQuantisation()) + " -> " +
          GetUInt8Text(extents, QuantInfo(1.0f / 256)),
      kOneStep, [=](SoftMaxLayer& layer) { layer.axis = axis, layer.beta = 1; });
}

// Makes a layer that joins up to six tensors along a random axis.
VpuLayer RollConcat(Dice& dice) {
  Dimensions out = dice.RollExtents(dice.Roll(1, 4));
  const uint32_t axis = dice.Roll(0, out.GetRank() - 1), count = dice.Roll(1, 6);
  const QuantInfo quantisation = dice.RollQuantisation();
  std::string text;
  uint32_t sum = 0;
  for (uint32_t i = 0; i < count; ++i) {
    sum += out[axis] = dice.Roll(1, 30);
    text += GetUInt8Text(out, dice.Roll(0, 1) ? quantisation : dice.RollQuantisation()) + " ";
  }
  out[axis] = sum;
  return MakeVpuLayer<ConcatLayer>(text + "-> " + GetUInt8Text(out, quantisation), kOneStep,
                                   [=](ConcatLayer& layer) { layer.axis = axis; });
}

// Makes a layer that reduces a random set of axes. Axes are counted from the first or, as
// negative numbers, from the last one.
template <typename T>
VpuLayer RollReduction(Dice& dice) {
  const Dimensions in = dice.RollExtents(dice.Roll(1, 4));
  const int32_t rank = in.GetRank();
  const uint32_t axisBits = dice.Roll(1, (1 << rank) - 1);  // bit i stands for axis i
  const bool keepsDims = dice.Roll(0, 1);
  std::string axes;
  Dimensions out;
  for (int32_t i = 0; i < rank; ++i) {
    if (axisBits >> i & 1) {
      axes += (axes.empty() ? "" : ",") + std::to_string(dice.Roll(0, 1) ? i : i - rank);
      if (keepsDims) out.push_back(1);
    } else {
      out.push_back(in[i]);
    }
  }
  const QuantInfo inQuant = dice.RollQuantisation(), outQuant = dice.RollQuantisation();
  return MakeVpuLayer<T>(
      GetUInt8Text(in, inQuant) + " i32{" + axes + "} -> " + GetUInt8Text(out, outQuant), kOneStep,
      [=](T& layer) { layer.keepDims = keepsDims; });
}

// Makes a layer that normalises a random axis. The DSP always gives its result the scale 1 / 128
// and the zero point 128.
VpuLayer RollL2Norm(Dice& dice) {
  const Dimensions extents = dice.RollExtents(dice.Roll(1, 4));
  const uint32_t axis = dice.Roll(0, extents.GetRank() - 1);
  return MakeVpuLayer<L2NormLayer>(GetUInt8Text(extents, dice.RollQuantisation()) + " i32{" +
                                   std::to_string(axis) + "} -> " +
                                   GetUInt8Text(extents, QuantInfo(1.0f / 128, 128)));
}

// Makes an ArgMaxLayer or an ArgMinLayer, which finds the position of the largest or the smallest
// element along a random axis.
template <typename T>
VpuLayer RollArgMinMax(Dice& dice) {
  const Dimensions in = dice.RollExtents(dice.Roll(1, 4));
  const uint32_t axis = dice.Roll(0, in.GetRank() - 1);
  Dimensions out;
  for (uint32_t i = 0; i < in.GetRank(); ++i) {
    if (i != axis) out.push_back(in[i]);
  }
  return MakeVpuLayer<T>(
      GetUInt8Text(in, dice.RollQuantisation()) + " -> i32" + GetExtentsText(out), kExact,
      [=](T& layer) { layer.axis = axis; });
}

// Makes a layer that adds up to five elements before and behind each axis, with or without a
// value for them.
VpuLayer RollPad(Dice& dice) {
  const Dimensions in = dice.RollExtents(dice.Roll(1, 4));
  Dimensions out = in;
  std::string paddings;
  for (uint32_t i = 0; i < in.GetRank(); ++i) {
    const uint32_t before = dice.Roll(0, 5), after = dice.Roll(0, 5);
    out[i] += before + after;
    paddings += fmt::format("{}{},{}", i ? "," : "", before, after);
  }
  const QuantInfo quantisation = dice.RollQuantisation();
  // The last operand is the value of the added elements: none, or the 8-bit number 77 with the
  // tensor's scale and zero point. GetUInt8Text({}, ...) begins with "u8a[]", which is cut off.
  return MakeVpuLayer<PadLayer>(
      fmt::format("{} i32[{},2]{{{}}} {} -> {}", GetUInt8Text(in, quantisation), in.GetRank(),
                  paddings,
                  dice.Roll(0, 1) ? "_" : "u8a{77}" + GetUInt8Text({}, quantisation).substr(5),
                  GetUInt8Text(out, quantisation)),
      kExact);
}

VpuLayer RollShuffle(Dice& dice) {
  Dimensions extents = dice.RollExtents(dice.Roll(1, 4));
  const uint32_t axis = dice.Roll(0, extents.GetRank() - 1), groups = dice.Roll(1, 5);
  extents[axis] = groups * dice.Roll(1, 12);
  const std::string type = GetUInt8Text(extents, dice.RollQuantisation());
  return MakeVpuLayer<ChannelShuffleLayer>(
      type + " -> " + type, kExact,
      [=](ChannelShuffleLayer& layer) { layer.axis = axis, layer.numGroups = groups; });
}

// Makes a layer that joins several images of the batch to a larger one, in which each block has a
// pixel of each of these images.
VpuLayer RollBatchToSpace(Dice& dice) {
  Dimensions in = dice.RollExtents(4);
  const uint32_t height = dice.Roll(1, 3), width = dice.Roll(1, 3);
  const Dimensions out = {in[0], in[1] * height, in[2] * width, in[3]};
  in[0] *= height * width;
  const QuantInfo quantisation = dice.RollQuantisation();
  return MakeVpuLayer<BatchToSpaceLayer>(
      fmt::format("{} i32{{{},{}}} i32[2,2]{{0,0,0,0}} -> {}", GetUInt8Text(in, quantisation),
                  height, width, GetUInt8Text(out, quantisation)),
      kExact);
}

VpuLayer RollRequantize(Dice& dice) {
  const Dimensions extents = dice.RollExtents(dice.Roll(1, 4));
  return MakeVpuLayer<RequantizeLayer>(GetUInt8Text(extents, dice.RollQuantisation()) + " -> " +
                                       GetUInt8Text(extents, dice.RollQuantisation()));
}

// Makes a SquareLayer, a SqrtLayer or an RSqrtLayer.
template <typename T>
VpuLayer RollPower(Dice& dice) {
  const Dimensions extents = dice.RollExtents(dice.Roll(1, 5));
  QuantInfo quantisation = dice.RollQuantisation();
  // Negative numbers have no root, so the zero point is 0.
  if (!std::is_same_v<T, SquareLayer>) quantisation = QuantInfo(quantisation.GetScale());
  return MakeVpuLayer<T>(GetUInt8Text(extents, quantisation) + " -> " +
                         GetUInt8Text(extents, dice.RollQuantisation()));
}

// Makes a layer such as a SigmoidLayer, which computes a function of each element.
template <typename T>
VpuLayer RollFunction(Dice& dice) {
  const Dimensions extents = dice.RollExtents(dice.Roll(1, 4));
  // The DSP always gives the result of a sigmoid or a tanh this scale and zero point.
  const QuantInfo result = std::is_same_v<T, SigmoidLayer> ? QuantInfo(1.0f / 256)
                           : std::is_same_v<T, TanhLayer>  ? QuantInfo(1.0f / 128, 128)
                                                           : dice.RollQuantisation();
  return MakeVpuLayer<T>(GetUInt8Text(extents, dice.RollQuantisation()) + " -> " +
                         GetUInt8Text(extents, result));
}

constexpr RandomVpuLayer kKinds[] = {
    {"Sigmoid", RollFunction<SigmoidLayer>},
    {"Tanh", RollFunction<TanhLayer>},
    {"HardSwish", RollFunction<HardSwishLayer>},
    {"AvgPool2D", RollPool<AvgPool2DLayer>},
    {"MaxPool2D", RollPool<MaxPool2DLayer>},
    {"Add", RollTwoOperands<ElementWiseAddLayer>},
    {"Sub", RollTwoOperands<ElementWiseSubLayer>},
    {"Mul", RollTwoOperands<ElementWiseMulLayer>},
    {"Max", RollTwoOperands<ElementWiseMaxLayer>},
    {"Min", RollTwoOperands<ElementWiseMinLayer>},
    {"Less", RollTwoOperands<LessLayer>},
    {"LessEqual", RollTwoOperands<LessEqualLayer>},
    {"Greater", RollTwoOperands<GreaterLayer>},
    {"GreaterEqual", RollTwoOperands<GreaterEqualLayer>},
    {"Equal", RollTwoOperands<EqualLayer>},
    {"NotEqual", RollTwoOperands<NotEqualLayer>},
    {"Square", RollPower<SquareLayer>},
    {"Sqrt", RollPower<SqrtLayer>},
    {"RSqrt", RollPower<RSqrtLayer>},
    {"SoftMax", RollSoftMax},
    {"L2Norm", RollL2Norm},
    {"Mean", RollReduction<MeanLayer>},
    {"Sum", RollReduction<SumLayer>},
    {"ReduceMax", RollReduction<ReduceMaxLayer>},
    {"ReduceMin", RollReduction<ReduceMinLayer>},
    {"ArgMax", RollArgMinMax<ArgMaxLayer>},
    {"ArgMin", RollArgMinMax<ArgMinLayer>},
    {"Concat", RollConcat},
    {"Pad", RollPad},
    {"ChannelShuffle", RollShuffle},
    {"BatchToSpace", RollBatchToSpace},
    {"Requantize", RollRequantize},
};

class VpuRandomLayersTest : public testing::TestWithParam<RandomVpuLayer> {};

// Makes random layers of one kind, as RandomVpuLayer::ExpectRuns() explains.
TEST_P(VpuRandomLayersTest, SupportedLayersGiveRightNumbers) { GetParam().ExpectRuns(); }

INSTANTIATE_TEST_SUITE_P(, VpuRandomLayersTest, testing::ValuesIn(kKinds),
                         [](const auto& info) { return info.param.name; });

// A reshape, a softmax and another reshape become one command, whose operand and result have other
// extents than the softmax itself.
TEST(VpuCompositesTest, SoftMaxBetweenReshapesGivesRightNumbers) {
  const auto makeShape = [](const Dimensions& extents, float scale, int32_t zeroPoint) {
    return Shape(DataType::UInt8Asymmetric, extents, scale, zeroPoint);
  };
  for (const uint32_t axis : {0, 1}) {
    test::VpuNetwork network(TargetId::VPU);
    Tensor* x = network.AddInput(makeShape({3, 4, 5}, 0.1f, 100));
    x = network.builder.Create<ReshapeLayer>(makeShape({12, 5}, 0.1f, 100), x)->GetOutput();
    const Shape scores = makeShape({12, 5}, 1.0f / 256, 0);
    x = network.builder.Create<SoftMaxLayer>(scores, x, 1.0f, axis)->GetOutput();
    const Shape flat = makeShape({60}, 1.0f / 256, 0);
    network.AddOutput(network.builder.Create<ReshapeLayer>(flat, x)->GetOutput());

    EXPECT_EQ(network.GetReasons(), "");  // the DSP supports all layers
    const auto steps = network.RunAndCompare();
    ASSERT_TRUE(steps);
    EXPECT_LE(*steps, 1);  // the largest difference, in steps of the result's scale
  }
}

// Constants are written as the bits of Float16.
TEST(VpuHalfPrecisionTest, LayersGiveRightNumbers) {
  const auto axes = [](int32_t normAxis, int32_t paramsAxis) {
    return [=](LayerNormLayer& layer) {
      layer.beginNormAxis = normAxis, layer.beginParamsAxis = paramsAxis;
    };
  };
  // The factors for the normalised channels are 1, 2 and 0.5, and the summands 0, 1 and -1.
  const std::string norm = "f16[2,5,7,3] f16{15360,16384,14336} f16{0,15360,48128} -> f16[2,5,7,3]";
  test::ExpectVpuRuns(
      {
          MakeVpuLayer<ElementWiseAddLayer>("f16[2,5,7,3] f16[5,7,1] -> f16[2,5,7,3]"),
          MakeVpuLayer<ElementWiseMulLayer>("f16[7,3] f16[2,5,7,3] -> f16[2,5,7,3]"),
          // The divisors are 1, 2 and 4.
          MakeVpuLayer<ElementWiseDivLayer>("f16[5,3] f16{15360,16384,17408} -> f16[5,3]"),
          MakeVpuLayer<SquareLayer>("f16[2,5,7,3] -> f16[2,5,7,3]"),
          // The exponent is 2.
          MakeVpuLayer<PowLayer>("f16[5,3] f16{16384} -> f16[5,3]"),
          // The next four layers may be off by two units in the last place.
          MakeVpuLayer<SoftMaxLayer>("f16[7,33] -> f16[7,33]", /*steps=*/2,
                                     [](SoftMaxLayer& layer) { layer.beta = 1, layer.axis = 1; }),
          MakeVpuLayer<InstanceNormLayer>(norm, /*steps=*/2,
                                          [](InstanceNormLayer& layer) { layer.epsilon = 0.01f; }),
          // The first of these normalises each pixel by itself, the second one each image.
          MakeVpuLayer<LayerNormLayer>(norm, /*steps=*/2, axes(-1, -1)),
          MakeVpuLayer<LayerNormLayer>(norm, /*steps=*/2, axes(-3, -1)),
          MakeVpuLayer<QuantizeLayer>("f16[2,5,7,3] -> u8a[2,5,7,3]*0.1+100"),
          MakeVpuLayer<DequantizeLayer>("u8a[2,5,7,3]*0.1+100 -> f16[2,5,7,3]"),
      },
      TargetId::VPU_FPU);
}

// Computes x^0.5 in two ways, and x^-0.5. Negative numbers have no roots, so the inputs are squared
// first.
TEST(VpuHalfPrecisionTest, RootsGiveRightNumbers) {
  test::VpuNetwork network(TargetId::VPU_FPU);
  const Shape shape(DataType::Float16, {2, 5, 7, 3});
  const auto create = [&]<typename T>(std::type_identity<T>, llvm::ArrayRef<Tensor*> inputs) {
    return network.builder.Create<T>(shape, inputs)->GetOutput();
  };
  Tensor* x = create(std::type_identity<SquareLayer>(), {network.AddInput(shape)});
  const uint16_t half = 0x3800;  // 0.5 as the bits of Float16
  Tensor* exponent = network.context.CreateConstant<uint16_t>({DataType::Float16, {1}}, half);
  network.AddOutput(create(std::type_identity<SqrtLayer>(), {x}));
  network.AddOutput(create(std::type_identity<RSqrtLayer>(), {x}));
  network.AddOutput(create(std::type_identity<PowLayer>(), {x, exponent}));

  EXPECT_EQ(network.GetReasons(), "");  // the DSP supports all layers
  const auto steps = network.RunAndCompare();
  ASSERT_TRUE(steps);
  EXPECT_LE(*steps, 1);  // the largest difference, in units of the last place
}

}  // namespace
}  // namespace quiren::vpu
