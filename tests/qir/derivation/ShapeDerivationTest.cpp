#include <fmt/ranges.h>
#include <gmock/gmock.h>

#include "host/platform/LogRecords.h"
#include "qir/ShapeDerivation.h"
#include "tests/support/LayerText.h"

namespace quiren::qir {
namespace {

// Returns the extents of the results as text, or what is logged if they can't be derived.
std::string DeriveText(const Layer& layer, const std::vector<Dimensions>& inputs) {
  host::TakeLogTexts();
  const auto shapes = DeriveOutputShapes(layer, inputs);
  if (!shapes) return fmt::format("{}", fmt::join(host::TakeLogTexts(), "\n"));
  return fmt::format("{}", fmt::join(*shapes, " "));
}

// Does the same for a layer that `text` describes: its operands, "->", and its results. "f32[?,3]"
// is a tensor with a dynamic extent, "i32{2,0}" a constant, and "_" an operand that is left out;
// see LayerText.h. `set` sets the layer's parameters.
//
// The results in `text` are those that the layer was compiled with. Few layers derive anything from
// them, so they needn't agree with the derived ones.
template <typename T>
std::string Derive(const std::string& text, const std::function<void(T&)>& set = {}) {
  Context context;
  GraphBuilder builder(*context.GetModule().AddGraph());
  T* layer = test::MakeLayer<T>(builder, text);
  if (set) set(*layer);
  std::vector<Dimensions> inputs;
  for (const Tensor* input : layer->GetInputTensors()) {
    inputs.push_back(input ? input->shape.dims() : Dimensions());
  }
  return DeriveText(*layer, inputs);
}

// clang-format off

// The extents behind "->" don't matter here: none of these layers uses them.
TEST(ShapeDerivation, DerivesTheResultsOfElementWiseLayers) {
  EXPECT_EQ(Derive<AbsLayer>("f32[?,3] -> f32[?,3]"), "<? x 3>");
  EXPECT_EQ(Derive<PReluLayer>("f32[2,3] f32[3] -> f32[?,3]"), "<2 x 3>");
  EXPECT_EQ(Derive<TileLayer>("f32[2] i32{2} -> f32[4]"), "ERROR: TileLayer shape derivation is not supported.");
  EXPECT_EQ(Derive<ElementWiseAddLayer>("f32[1,4] f32[3,4] -> f32[3,4]"), "<3 x 4>");
  EXPECT_EQ(Derive<ElementWiseAddLayer>("f32[1,4] f32[2,3,1] -> f32[?]"), "<2 x 3 x 4>");
  EXPECT_EQ(Derive<ElementWiseAddLayer>("f32[2,3] f32[4,3] -> f32[2,3]"),
            "ERROR: ElementWiseAddLayer: Dimensions of input1 and input2 should be compatible.");
  EXPECT_EQ(Derive<ChannelWiseMulLayer>("f32[1,2,2,8] f32[1,1,1,8] -> f32[1,2,2,8]"), "<1 x 2 x 2 x 8>");
  EXPECT_EQ(Derive<ChannelWiseMulLayer>("f32[1,8] f32[2,8] -> f32[1,8]"), "ERROR: input 2 rank should be 0 or 1");
  EXPECT_EQ(Derive<ChannelWiseMulAddLayer>("f32[1,8] f32[8] f32[1,8] -> f32[1,8]"), "<1 x 8>");
  EXPECT_EQ(Derive<SelectLayer>("f32[2] f32[2] bool[3] -> f32[2]"),
            "ERROR: dimensions of input 1 and condition should be the same.");
}

// The extents behind "->" don't matter here: none of these layers uses them.
TEST(ShapeDerivation, DerivesTheResultsOfReductions) {
  EXPECT_EQ(Derive<ArgMaxLayer>("f32[2,3,4] -> i32[2,3]", [](auto& l) { l.axis = 1; }), "<2 x 4>");
  EXPECT_EQ(Derive<ArgMaxLayer>("f32[2,3,4] -> i32[2,3]", [](auto& l) { l.axis = 3; }),
            "ERROR: ArgMaxLayer: input rank should be greater than axis, got 3 <= 3.");
  EXPECT_EQ(Derive<SumLayer>("f32[2,3,4] i32{1} -> f32[2,4]"), "<2 x 4>");
  EXPECT_EQ(Derive<SumLayer>("f32[2,3,4] i32{1,0} -> f32[2,4]", [](auto& l) { l.keepDims = true; }), "<1 x 1 x 4>");
  EXPECT_EQ(Derive<SumLayer>("f32[2,3,4] i32{-1} -> f32[2,3]"),
            "ERROR: SumLayer: axis and input shape doesn't match.");
  // The constant is the number of elements to find, and the second result holds their positions.
  EXPECT_EQ(Derive<TopKLayer>("f32[2,9] i32{3} -> f32[2,3] i32[2,3]"), "<2 x 3> <2 x 3>");
  // The factors (gamma) belong to the last axis, but there are 3 for its 4 elements.
  EXPECT_EQ(Derive<LayerNormLayer>("f32[2,3,4] f32[3] f32[3] -> f32[2,3,4]", [](auto& l) { l.beginParamsAxis = -1; }),
            "ERROR: LayerNormLayer: gamma dimensions[i] should be equal to "
            "input dimensions[beginParamsAxis + i], got 3 != 4.");
}

// The extents behind "->" don't matter here: none of these layers uses them.
TEST(ShapeDerivation, DerivesTheResultsOfConvolutions) {
  // The operands are the input, the filters and the bias. Filters have the extents {output channels,
  // height, width, input channels}, but those of a DepthwiseConv2DLayer have the output channels last.
  // With `plain`, a filter of 3 x 3 taps keeps the height and width.
  const auto plain = [](Conv2DBase& l) { l.stride = l.dilationRate = {1, 1}, l.padding = {1, 1, 1, 1}; };
  EXPECT_EQ(Derive<Conv2DLayer>("f32[?,32,32,3] f32[16,3,3,3] f32[16] -> f32[?,32,32,16]", plain),
            "<? x 32 x 32 x 16>");
  EXPECT_EQ(Derive<Conv2DLayer>("f32[32,32,3] f32[16,3,3,3] f32[16] -> f32[?,32,32,16]", plain),
            "ERROR: Conv2DLayer: input rank should be equal to 4, got 3 != 4.");
  // Without `plain`, the stride is 0.
  EXPECT_EQ(Derive<Conv2DLayer>("f32[1,32,32,3] f32[16,3,3,3] f32[16] -> f32[?,32,32,16]"),
            "ERROR: Conv2DLayer: stride should be greater than 0, got 0 <= 0.");
  EXPECT_EQ(Derive<DepthwiseConv2DLayer>("f32[1,8,8,2] f32[1,3,3,4] f32[4] -> f32[1,8,8,4]", plain), "<1 x 8 x 8 x 4>");
  // Filters for 2 of the 4 channels make two groups. These can't share 3 filters evenly.
  EXPECT_EQ(Derive<GroupConv2DLayer>("f32[1,8,8,4] f32[3,3,3,2] f32[3] -> f32[1,8,8,3]", plain),
            "ERROR: GroupConv2DLayer: weight output channel % numGroups should be equal to 0, got 1 != 0.");
  EXPECT_EQ(Derive<GroupConv2DLayer>("f32[1,8,8,4] f32[3,3,3,0] f32[3] -> f32[1,8,8,3]", plain),
            "ERROR: GroupConv2DLayer: input channel % weight channel divides by 0.");
  // Along the height, the last of 4 windows begins at row 3 * 2 of the result and has 3 rows.
  EXPECT_EQ(Derive<TransposeConv2DLayer>("f32[1,4,5,1] f32[1,3,2,1] f32[1] -> f32[1,9,10,1]",
                                         [](auto& l) { l.stride = {2, 2}, l.dilationRate = {1, 1}; }),
            "<1 x 9 x 10 x 1>");
  // `deconvRate` inserts a zero between the pixels. So 4 rows become 7, on which a window of 3 rows
  // has 5 positions.
  EXPECT_EQ(Derive<TransposeConv2DVariant>("f32[1,4,4,1] f32[1,3,3,1] f32[1] -> f32[1,5,5,1]",
                                           [](auto& l) { l.stride = {1, 1}, l.deconvRate = {1, 1}; }),
            "<1 x 5 x 5 x 1>");
  EXPECT_EQ(Derive<Conv3DLayer>("f32[1,4,8,8,4] f32[6,1,3,3,2] f32[6] -> f32[1,4,6,6,6]",
                                [](auto& l) { l.stride = l.dilationRate = {1, 1, 1}; }),
            "<1 x 4 x 6 x 6 x 6>");

  // Pools 5 rows in windows that are `window` rows high and begin 2 rows apart. A window of 6 rows is
  // too large by less than this stride, so it still counts as having one position.
  const auto pool = [](uint32_t window) {
    return [=](MaxPool2DLayer& l) {
      l.filterShape = {.width = 1, .height = window}, l.stride = {.width = 1, .height = 2};
    };
  };
  EXPECT_EQ(Derive<MaxPool2DLayer>("f32[1,5,5,1] -> f32", pool(3)), "<1 x 2 x 5 x 1>");
  EXPECT_EQ(Derive<MaxPool2DLayer>("f32[1,5,5,1] -> f32", pool(6)), "<1 x 1 x 5 x 1>");
  EXPECT_EQ(Derive<MaxPool2DLayer>("f32[1,5,5,1] -> f32", pool(9)),
            "ERROR: MaxPool2DLayer: output height should be greater than 0, got -1 <= 0.");
  EXPECT_EQ(Derive<MaxPool2DLayer>("f32[1,?,5,1] -> f32", pool(3)),
            "ERROR: MaxPool2DLayer: input height[1] should not be dynamic.");

  // The input's 24 elements are cut into rows of 12, as long as those of the weights. Rows of 5 don't
  // fit.
  EXPECT_EQ(Derive<FullyConnectedLayer>("f32[2,3,4] f32[10,12] f32[10] -> f32[?,10]"), "<2 x 10>");
  EXPECT_EQ(Derive<FullyConnectedLayer>("f32[2,3,4] f32[10,5] f32[10] -> f32[?,10]"),
            "ERROR: FullyConnectedLayer: input size % weight in-channel should be equal to 0, got 4 != 0.");
  // `adj_x` transposes the matrices of the first operand from 4 x 3 to 3 x 4.
  EXPECT_EQ(Derive<BatchMatMulLayer>("f32[2,4,3] f32[2,4,5] -> f32[2,3,5]", [](auto& l) { l.adj_x = true; }),
            "<2 x 3 x 5>");
}

// Only two of these layers use the extents behind "->": a SplitLayer keeps those along its axis, and a
// ReshapeLayer all but a dynamic one.
TEST(ShapeDerivation, DerivesTheResultsOfLayersThatMoveElements) {
  const auto axis1 = [](auto& l) { l.axis = 1; };
  EXPECT_EQ(Derive<ConcatLayer>("f32[1,2,3] f32[1,4,3] -> f32[1,6,3]", axis1), "<1 x 6 x 3>");
  EXPECT_EQ(Derive<ConcatLayer>("f32[1,2,3] f32[1,4,2] -> f32[1,6,3]", axis1),
            "ERROR: Inputs to concat should have the same dimensions except concat axis.");
  EXPECT_EQ(Derive<PackLayer>("f32[2,5]x3 -> f32[2,3,5]", axis1), "<2 x 3 x 5>");
  EXPECT_EQ(Derive<UnpackLayer>("f32[2,2] -> f32[?]x2", axis1), "<2> <2>");
  EXPECT_EQ(Derive<UnpackLayer>("f32[2,3] -> f32[?]x2", axis1),
            "ERROR: UnpackLayer: input dimensions[axis] should be equal to number of results, got 3 != 2.");
  EXPECT_EQ(Derive<SplitLayer>("f32[2,5] -> f32[?,2] f32[?,3]", axis1), "<2 x 2> <2 x 3>");
  EXPECT_EQ(Derive<SplitLayer>("f32[2,5] -> f32[2,?]", axis1), "<2 x 5>");

  // The dynamic extent becomes 24 / 6, since the input has 24 elements.
  EXPECT_EQ(Derive<ReshapeLayer>("f32[2,3,4] -> f32[?,6]"), "<4 x 6>");
  EXPECT_EQ(Derive<ReshapeLayer>("f32[2,3,4] -> f32[5,?]"),
            "ERROR: ReshapeLayer: size of input % size of un-dynamic dimensions of output should be equal to 0, "
            "got 4 != 0.");
  EXPECT_EQ(Derive<ReshapeLayer>("f32[2,3,4] -> f32[?,?]"),
            "ERROR: ReshapeLayer: number of output dynamic dimensions should be equal to 1, got 2 != 1.");

  EXPECT_EQ(Derive<TransposeLayer>("f32[2,3,4] i32{0,2,1} -> f32[2,4,3]"), "<2 x 4 x 3>");
  EXPECT_EQ(Derive<TransposeLayer>("f32[2,3,4] i32{0,1,1} -> f32[2,4,3]"),
            "ERROR: TransposeLayer: perm data is valid should be equal to true, got false != true.");
  EXPECT_EQ(Derive<TransposeLayer>("f32[2,3] i32[2] -> f32[3,2]"),
            "ERROR: TransposeLayer: shape derivation without const perm is unsupported.");
  EXPECT_EQ(Derive<ReverseLayer>("f32[2,3] i32[1] -> f32[2,3]"), "<2 x 3>");
  EXPECT_EQ(Derive<ReverseLayer>("f32[2,3] i32{2} -> f32[2,3]"), "ERROR: axis should be in [-rank, rank).");
  // The extents of the indices replace the axis 1.
  EXPECT_EQ(Derive<GatherLayer>("f32[2,9,4] i32[3,5] -> f32[2,3,5,4]", axis1), "<2 x 3 x 5 x 4>");

  // The constants of a SliceLayer are the first element and the number of elements along each axis.
  // -1 stands for all up to the end.
  EXPECT_EQ(Derive<SliceLayer>("f32[4,5] i32{1,0} i32{-1,3} -> f32[3,3]"), "<3 x 3>");
  EXPECT_EQ(Derive<SliceLayer>("f32[4,5] i32{1,0} i32{4,3} -> f32[3,3]"),
            "ERROR: SliceLayer: input dimensions[i] should be greater than or equal to begin[i] + sliceSize[i], "
            "got 4 < 5.");
  // Here they are the first element and the stride: the slice has the elements 1, 4 and 7 of 10, and
  // also 10 of 11.
  EXPECT_EQ(Derive<StridedSliceLayer>("f32[10] i32{1} i32{3} -> f32[3]"), "<3>");
  EXPECT_EQ(Derive<StridedSliceLayer>("f32[11] i32{1} i32{3} -> f32[4]"), "<4>");
  EXPECT_EQ(Derive<StridedSliceLayer>("f32[10] i32{10} i32{3} -> f32[3]"),
            "ERROR: StridedSliceLayer: input dimensions should be greater than begin index, got 10 <= 10.");
  // The paddings are pairs: 1 row before the input and none behind it, then 2 and 3 columns.
  EXPECT_EQ(Derive<PadLayer>("f32[4,5] i32[2,2]{1,0,2,3} -> f32[5,10]"), "<5 x 10>");
}

// Only a LoadLayer uses the extents behind "->": it keeps all but the batch.
TEST(ShapeDerivation, DerivesTheResultsOfLayersThatMoveBlocksOrChangeMemoryLayouts) {
  const auto block2 = [](auto& l) { l.blockSize = 2; };

  // The constants are the height and width of a block, and the rows and columns to remove at the top,
  // bottom, left and right. A SpaceToBatchLayer adds rows and columns instead.
  EXPECT_EQ(Derive<BatchToSpaceLayer>("f32[8,2,3,5] i32{2,2} i32[2,2]{0,0,0,1} -> f32[2,4,5,5]"), "<2 x 4 x 5 x 5>");
  EXPECT_EQ(Derive<BatchToSpaceLayer>("f32[8,2,3,5] i32{2,2} i32[2,2]{2,2,0,0} -> f32[2,4,5,5]"),
            "ERROR: BatchToSpaceLayer: dimensions[1] should be greater than crops[0] + crops[1], got 4 <= 4.");
  EXPECT_EQ(Derive<SpaceToBatchLayer>("f32[2,4,5,?] i32{2,2} i32[2,2]{0,0,0,1} -> f32[8,2,3,5]"), "<8 x 2 x 3 x ?>");
  EXPECT_EQ(Derive<SpaceToBatchLayer>("f32[2,4,5,5] i32[2] i32[2,2] -> f32[8,2,3,5]"),
            "ERROR: SpaceToBatchLayer: shape derivation without const block size is unsupported.");

  EXPECT_EQ(Derive<SpaceToDepthLayer>("f32[1,4,6,3] -> f32[1,2,3,12]", block2), "<1 x 2 x 3 x 12>");
  EXPECT_EQ(Derive<SpaceToDepthLayer>("f32[1,5,6,3] -> f32[1,2,3,12]", block2),
            "ERROR: SpaceToDepthLayer: input dimensions[1] % blockSize should be equal to 0, got 1 != 0.");
  EXPECT_EQ(Derive<DepthToSpaceLayer>("f32[1,2,3,12] -> f32[1,4,6,3]", block2), "<1 x 4 x 6 x 3>");
  EXPECT_EQ(Derive<DepthToSpaceLayer>("f32[1,2147483648,3,12] -> f32[1,4,6,3]", block2),
            "ERROR: DepthToSpaceLayer: output extent 4294967296 is out of range.");
  EXPECT_EQ(Derive<BayerToRGBLayer>("raw[1,4,8,1] -> f16[1,2,4,4]"), "<1 x 2 x 4 x 4>");
  EXPECT_EQ(Derive<LoadLayer>("f32[2,4,4,4] -> f32[?,2,2,3]"), "<2 x 2 x 2 x 3>");

  // The second image begins at column 2 of the result, behind the first one.
  EXPECT_EQ(Derive<StoreLayer>("f32[1,2,2,3]x2 -> f32[1,2,4,3]",
                               [](auto& l) { l.offsets = {{}, {0, 0, 2, 0}}, l.pitchMultipliers.resize(2); }),
            "<1 x 2 x 4 x 3>");
  // The multipliers are steps, with misleading names: `height` from image to image, `width` from row to
  // row, and `channel` from pixel to pixel. Three images with the step 2 need 2 * 2 + 1 = 5, and so on.
  EXPECT_EQ(Derive<StoreLayer>("f32[3,3,3,3] -> f32[5,7,9,3]",
                               [](auto& l) { l.offsets = {{}}, l.pitchMultipliers = {{.width = 3, .height = 2, .channel = 4}}; }),
            "<5 x 7 x 9 x 3>");
  // The output's memory has room for 2 of the 3 channels.
  EXPECT_EQ(Derive<RelayoutLayer>("f32[1,4,4,3] -> f32[1,4,4,3]",
                                  [](auto& l) { l.inputPitch = {4, 4, 3}, l.outputPitch = {4, 4, 2}; }),
            "ERROR: Dimensions should be less than or equal to pitches");
}

// Only two of these layers use the extents behind "->": a RoiAlignLayer keeps the height and width, and
// a ResizeLayer the factors by which they grow.
TEST(ShapeDerivation, DerivesTheResultsOfDetectionsResizesAndRecurrentLayers) {
  // How many boxes are left is known only when the network runs.
  EXPECT_EQ(Derive<BoxNmsLimitLayer>("f32[9,2] f32[9,8] i32[9] -> f32[?] f32[?,4] i32[?] i32[?]"),
            "<?> <? x 4> <?> <?>");
  EXPECT_EQ(Derive<BboxTransformLayer>("f32[5,4] f32[5,8] i32[5] f32[1,2] -> f32[5,8]"), "<5 x 8>");
  EXPECT_EQ(Derive<HeatmapMaxKeyLayer>("f32[2,9,9,17] f32[2,4] -> f32[2,17] f32[2,17,2]"), "<2 x 17> <2 x 17 x 2>");
  EXPECT_EQ(Derive<RoiAlignLayer>("f32[1,8,8,3] f32[5,4] i32[5] -> f32[?,?,2,3]"),
            "ERROR: RoiAlignLayer: output dimensions[i][1] should not be dynamic.");

  // The layer stores by what factor it scales. The quotient of two extents isn't exact:
  // 7 * (29 / 7.0) is more than 29, but mustn't be rounded up to 30.
  EXPECT_EQ(Derive<ResizeLayer>("f32[1,7,5,3] -> f32[1,29,8,3]"), "<1 x 29 x 8 x 3>");
  // 5 * 1.5 = 7.5 is rounded up.
  EXPECT_EQ(Derive<ResizeLayer>("f32[1,5,5,3] -> f32[1,5,5,3]", [](auto& l) { l.heightScaling = 1.5; }),
            "<1 x 8 x 5 x 3>");
  EXPECT_EQ(Derive<ResizeLayer>("f32[1,5,5,3] -> f32[1,?,5,3]"),
            "ERROR: Height Scaling should not be dynamic for shape derivation.");

  // An LSTM with a batch of 2, 8 features, 16 units and an output of 4 numbers. Its first result is a
  // scratch buffer with 3 * 16 numbers for each element of the batch. The weights for the input gate,
  // operand 1, may be left out.
  const std::string rest = " f32[16,8]x3 _ f32[16,4]x3 _x4 f32[16]x3 _x2 f32[2,4] f32[2,16] f32x2 _x4"
                           " -> f32[2,48] f32[2,4] f32[2,16] f32[2,4]";
  EXPECT_EQ(Derive<LSTMLayer>("f32[2,8] f32[16,8]" + rest), "<2 x 48> <2 x 4> <2 x 16> <2 x 4>");
  EXPECT_EQ(Derive<LSTMLayer>("f32[2,8] _" + rest), "<2 x 48> <2 x 4> <2 x 16> <2 x 4>");
}

// clang-format on

// A composite is a group of layers, and its operands are those of the first one: here `x`, which
// gets the extents {2, 3}. Any other tensor from outside keeps the extents that are stored in it.
// So there is an error once a layer also reads `elsewhere`, whose stored batch is dynamic.
TEST(ShapeDerivation, LayersInACompositeGetTheExtentsOfItsOperands) {
  Context context;
  GraphBuilder builder(*context.GetModule().AddGraph());
  const Shape stored(DataType::Float32, {kDynamic, 3});
  Tensor* x = context.CreateTensor(stored);
  Tensor* bias = context.CreateTensor({DataType::Float32, {3}});
  Tensor* elsewhere = context.CreateTensor(stored);
  LayerPtr<CompositeLayer> composite = context.CreateLayer<CompositeLayer>({}, {});
  GraphBuilder parts(context, composite->layers);
  auto* relu = parts.Create<ReLULayer>(stored, {x});
  auto* add = parts.Create<ElementWiseAddLayer>(stored, {relu->GetOutput(), bias});
  parts.Create<ElementWiseAddLayer>(stored, {add->GetOutput(), x});
  EXPECT_EQ(DeriveText(*composite, {{2, 3}}), "<2 x 3>");

  parts.Create<ElementWiseAddLayer>(stored, {add->GetOutput(), elsewhere});
  EXPECT_EQ(DeriveText(*composite, {{2, 3}}),
            "ERROR: CompositeLayer: operand shape should not be dynamic.");
}

// An addition has two operands, but the extents of only one are given.
TEST(ShapeDerivation, NeedsTheExtentsOfEveryOperand) {
  Context context;
  GraphBuilder builder(*context.GetModule().AddGraph());
  auto* add = test::MakeLayer<ElementWiseAddLayer>(builder, "f32[2] f32[2] -> f32[2]");
  EXPECT_EQ(DeriveText(*add, {{2}}),
            "ERROR: ElementWiseAddLayer: unexpected number of inputs or results.");
}

}  // namespace
}  // namespace quiren::qir
