#include "host/platform/LogRecords.h"
#include "proprietary/backends/zuna/v1/ci/LowerQirToCommandInfoPass.h"
#include "qir/Rewrite.h"
#include "tests/support/CommandText.h"
#include "tests/support/GraphTest.h"
#include "tests/support/LayerText.h"

namespace quiren::zuna::V1_X::ci {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

// Tests which commands the layers become on ZUNA 1.5 to 2.1. The expected texts have a line for
// each command: its layer, what it reads, "->", and what it writes. CommandText.h explains words
// such as `from` and `step`.
class LoweringTest : public test::GraphTest {
 protected:
  // Returns the commands of a layer as text, or "none" if no command can compute the layer. `text`
  // describes the layer as LayerText.h explains it: its operands, "->", and its result. Constants
  // have braces. `configure` can set the layer's parameters.
  template <typename T, typename F = void (*)(T&)>
  std::string Lower(const std::string& text, F configure = [](T&) {}) {
    T* layer = test::MakeLayer<T>(builder, text);
    configure(*layer);
    return Lower(*layer);
  }
  std::string Lower(qir::Layer& layer) {
    CommandInfoList list(compiler::TargetId::ZUNA_2_0);
    return LowerLayer(layer, list) ? "\n" + test::ToText(list) : "none";
  }

  CommandInfoList commands{compiler::TargetId::ZUNA_2_0};
};

TEST_F(LoweringTest, MostLayersAreOneCommand) {
  // A dynamic batch, written as "?", counts as 1.
  EXPECT_EQ(Lower<qir::ReLULayer>("f16[?,8,9,16] -> f16[?,8,9,16]"), R"(
ReLULayer 1x8x9x16 -> 1x8x9x16
)");
  EXPECT_EQ(Lower<qir::ElementWiseAddLayer>("f16[3,5] f16[3,5] -> f16[3,5]"), R"(
ElementWiseAddLayer 1x1x3x5 second -> 1x1x3x5
)");
  // The factors for the channels are a second operand, unless they are constant.
  EXPECT_EQ(Lower<qir::ChannelWiseMulLayer>("f16[1,2,2,8] f16[8] -> f16[1,2,2,8]"), R"(
ChannelWiseMulLayer 1x2x2x8 second -> 1x2x2x8
)");
  EXPECT_EQ(Lower<qir::ChannelWiseMulLayer>("f32[1,2,2,2] f32{1,2} -> f32[1,2,2,2]"), R"(
ChannelWiseMulLayer 1x2x2x2 -> 1x2x2x2
)");
  // Here, the filter of the convolution isn't constant, but that of the fully connected layer is.
  EXPECT_EQ(Lower<qir::Conv2DLayer>("f16[1,2,2,4] f16[8,1,1,4] f16[8] -> f16[1,2,2,8]"), R"(
Conv2DLayer 1x2x2x4 weight -> 1x2x2x8
)");
  EXPECT_EQ(Lower<qir::FullyConnectedLayer>("i8s[2,2,3] i8s[1,6]{1,2,3,4,5,6} _ -> i8s[2,1]"), R"(
FullyConnectedLayer 2x1x1x6 -> 2x1x1x1
)");
  // 70,000 rows are more than the 65,535 that a command can have. They become 0, and the compiler
  // later refuses such a command.
  EXPECT_EQ(
      Lower<qir::ElementWiseAddLayer>("f16[1,70000,2,1] f16[1,70000,2,1] -> f16[1,70000,2,1]"),
      R"(
ElementWiseAddLayer 1x0x2x1 second -> 1x0x2x1
)");
}

TEST_F(LoweringTest, LayersThatMoveDataHaveACommandForEachPart) {
  // A concatenation has a command for each operand, which writes behind those before it.
  EXPECT_EQ(Lower<qir::ConcatLayer>("f16[1,4,4,8] f16[1,4,4,16] f16[1,4,4,8] -> f16[1,4,4,32]",
                                    [](auto& concat) { concat.axis = 3; }),
            R"(
ConcatLayer 1x4x4x8 -> 1x4x4x8
ConcatLayer 1x4x4x16 -> 1x4x4x16 from 0,0,0,8
ConcatLayer 1x4x4x8 -> 1x4x4x8 from 0,0,0,24
)");
  EXPECT_EQ(Lower<qir::ConcatLayer>("f16[2,5] f16[1,5] -> f16[3,5]"), R"(
ConcatLayer 1x1x2x5 -> 1x1x2x5
ConcatLayer 1x1x1x5 -> 1x1x1x5 from 0,0,2,0
)");

  // A load copies a part of its operand: here, every second row, and the columns from right to
  // left.
  EXPECT_EQ(Lower<qir::LoadLayer>("f16[1,8,8,4] -> f16[1,3,4,4]",
                                  [](auto& load) {
                                    load.offset = {0, 1, 2, 0};
                                    load.pitchMultiplier = {2, 1, -1};
                                  }),
            R"(
LoadLayer 1x3x4x4 from 0,1,2,0 step 2,1,-1 -> 1x3x4x4
)");

  // This store writes its two operands to alternating rows.
  EXPECT_EQ(Lower<qir::StoreLayer>("f16[1,2,4,4] f16[1,2,4,4] -> f16[1,4,4,4]",
                                   [](auto& store) {
                                     store.offsets = {{}, {0, 1, 0, 0}};
                                     store.pitchMultipliers = {{2, 1, 1}, {2, 1, 1}};
                                   }),
            R"(
StoreLayer 1x2x4x4 -> 1x2x4x4 step 2,1,1
StoreLayer 1x2x4x4 -> 1x2x4x4 from 0,1,0,0 step 2,1,1
)");

  // The next two layers have a command for each row of a block. Their blocks have 2 rows.
  EXPECT_EQ(Lower<qir::SpaceToDepthLayer>("f16[1,4,6,3] -> f16[1,2,3,12]",
                                          [](auto& layer) { layer.blockSize = 2; }),
            R"(
SpaceToDepthLayer 1x2x6x3 step 2,1,1 -> 1x2x3x6
SpaceToDepthLayer 1x2x6x3 from 0,1,0,0 step 2,1,1 -> 1x2x3x6 from 0,0,0,6
)");
  EXPECT_EQ(
      Lower<qir::SpaceToBatchLayer>("f16[1,4,6,8] i32{2,3} i32[2,2]{0,0,0,0} -> f16[6,2,2,8]"),
      R"(
SpaceToBatchLayer 1x2x6x8 step 2,1,1 -> 3x2x2x8
SpaceToBatchLayer 1x2x6x8 from 0,1,0,0 step 2,1,1 -> 3x2x2x8 from 3,0,0,0
)");
}

// A command can exchange rows and columns while it reads, and while it writes. In the text, that is
// `transposed` before or behind the arrow. The text doesn't show whether columns and channels are
// exchanged in between.
TEST_F(LoweringTest, TransposesHaveACommandForEvery255Images) {
  // 255 images are the most that a command can compute: 600 = 255 + 255 + 90.
  EXPECT_EQ(Lower<qir::TransposeLayer>("f16[600,2,3,4] i32{0,2,1,3} -> f16[600,3,2,4]"), R"(
TransposeLayer 255x2x3x4 transposed -> 255x3x2x4
TransposeLayer 255x2x3x4 from 255,0,0,0 transposed -> 255x3x2x4 from 255,0,0,0
TransposeLayer 90x2x3x4 from 510,0,0,0 transposed -> 90x3x2x4 from 510,0,0,0
)");

  // Few images need only one command, whichever exchanges it makes.
  EXPECT_EQ(Lower<qir::TransposeLayer>("f16[2,3,4] i32{1,2,0} -> f16[3,4,2]"), R"(
TransposeLayer 1x2x3x4 transposed -> 1x3x4x2
)");
  EXPECT_EQ(Lower<qir::TransposeLayer>("f16[1,2,3,4] i32{0,3,1,2} -> f16[1,4,2,3]"), R"(
TransposeLayer 1x2x3x4 -> 1x4x2x3 transposed
)");
}

// A command can't change the number of images. If a reshape does, the command takes the rows of all
// images as those of a single one. The text has the new extents behind `as`.
TEST_F(LoweringTest, ReshapesTakeAllImagesAsOneWhenTheBatchChanges) {
  EXPECT_EQ(Lower<qir::ReshapeLayer>("f16[1,4,4,8] -> f16[1,8,2,8]"), R"(
ReshapeLayer 1x4x4x8 -> 1x4x4x8 as 1x8x2x8
)");
  EXPECT_EQ(Lower<qir::ReshapeLayer>("f16[4,3,2,8] -> f16[2,3,4,8]"), R"(
ReshapeLayer 1x12x2x8 -> 1x12x2x8 as 1x6x4x8
)");
  // This reshape keeps the number of images, but a command can only count 255.
  EXPECT_EQ(Lower<qir::ReshapeLayer>("f16[300,1,1,16] -> f16[300,16,1,1]"), R"(
ReshapeLayer 1x300x1x16 -> 1x300x1x16 as 1x4800x1x1
)");
  // A dynamic batch counts as 1.
  EXPECT_EQ(Lower<qir::ReshapeLayer>("f16[?,4,4,8] -> f16[?,128]"), R"(
ReshapeLayer 1x4x4x8 -> 1x4x4x8 as 1x1x1x128
)");
}

// A CropAndResizeLayer cuts boxes out of images. The command for a box begins to read at the box's
// top left corner.
TEST_F(LoweringTest, CropsHaveACommandForEachBox) {
  qir::Tensor* images = AddInput({2, 9, 17, 4});
  // The top, left, bottom and right edge of each box. 0 is the first row or column, and 1 the last.
  // The second box begins at row 0.26 * (9 - 1), rounded down to 2, and column 0.5 * (17 - 1) = 8.
  const float boxes[] = {0, 0, 1, 1, /*second box:*/ 0.26f, 0.5f, 0.8f, 1};
  qir::Tensor* crops = Add<qir::CropAndResizeLayer>(
      {qir::DataType::Float32, {2, 3, 3, 4}},
      {images, context.CreateConstant<float>({qir::DataType::Float32, {2, 4}}, boxes),
       /*image of each box:*/ MakeInts({1, 0})});
  EXPECT_EQ(Lower(*crops->GetProducer()), R"(
CropAndResizeLayer 1x9x17x4 from 1,0,0,0 -> 1x3x3x4
CropAndResizeLayer 1x9x17x4 from 0,2,8,0 -> 1x3x3x4 from 1,0,0,0 box 1
)");
}

// One command runs all layers of a composite: here, a convolution of `x`, and the addition of `y`.
TEST_F(LoweringTest, ACompositeReadsTheOperandsOfAllItsMembers) {
  const qir::Shape shape(qir::DataType::Float16, {1, 4, 4, 16});
  qir::Tensor *x = AddInput(shape), *y = AddInput(shape);
  qir::Tensor* weights = AddInput({qir::DataType::Float16, {16, 1, 1, 16}});
  qir::Tensor* convolved = Add<qir::Conv2DLayer>({x, weights, MakeFloats({16})}, NNSize{1, 1},
                                                 NNPadding{}, NNSize{1, 1});
  qir::Tensor* sum = Add<qir::ElementWiseAddLayer>({convolved, y});
  auto* composite = builder.Insert(context.CreateLayer<qir::CompositeLayer>({}, {}));
  SpliceLayers(*composite, *convolved->GetProducer(), /*count=*/2);

  ASSERT_TRUE(LowerLayer(*composite, commands));
  const CommandInfo& command = *commands.begin();
  EXPECT_EQ(command.input().tensor, x);
  EXPECT_EQ(command.second().tensor, y);
  EXPECT_EQ(command.weight().tensor, weights);
  EXPECT_EQ(command.output().tensor, sum);
  EXPECT_THAT(commands.WeightUsersOf(*weights), ElementsAre(&command));
}

TEST_F(LoweringTest, TheListFindsTheReadersAndWritersOfATensor) {
  qir::Tensor *x = AddInput({1, 4, 4, 16}), *y = Add<qir::ReLULayer>({x});
  qir::Tensor* z = Add<qir::ElementWiseMulLayer>({y, y});
  AddOutput(z);

  // Each of the two layers becomes a command.
  LowerQirToCommandInfoPass pass(compiler::TargetId::ZUNA_2_0);
  ASSERT_TRUE(pass.Run(graph));
  CommandInfoList& list = pass.commands;
  ASSERT_EQ(list.size(), 2);
  CommandInfo &first = *list.begin(), &second = *++list.begin();
  EXPECT_THAT(list.ReadersOf(*y), ElementsAre(&second));
  EXPECT_THAT(list.WritersOf(*y), ElementsAre(&first));

  // Let the first command write the result of the second one, and erase the second one. The list
  // must then no longer name it as a reader.
  first.output().tensor = z;
  list.AddWriter(first);
  EXPECT_TRUE(list.Erase(second) == list.end());
  EXPECT_THAT(list.WritersOf(*z), ElementsAre(&first));
  EXPECT_THAT(list.ReadersOf(*y), IsEmpty());
  list.Erase(first);
  EXPECT_THAT(list.WritersOf(*y), IsEmpty());
  EXPECT_TRUE(list.empty());
}

// If no command can compute a layer, the compilation must fail with an error in the log. The
// process must go on.
TEST_F(LoweringTest, LayersWithoutACommandAreRefused) {
  // A transpose that moves the batch, and one whose order isn't constant.
  EXPECT_EQ(Lower<qir::TransposeLayer>("f16[2,3,1,1] i32{1,0,2,3} -> f16[3,2,1,1]"), "none");
  EXPECT_EQ(Lower<qir::TransposeLayer>("f16[2,3,1,1] i32[4] -> f16[2,3,1,1]"), "none");
  // A concatenation of tensors with five axes: a command has four.
  EXPECT_EQ(Lower<qir::ConcatLayer>("f16[1,1,1,1,2] f16[1,1,1,1,2] -> f16[1,1,1,1,4]",
                                    [](auto& concat) { concat.axis = 4; }),
            "none");
  // A layer without operands and results.
  EXPECT_EQ(Lower<qir::NopLayer>(" -> "), "none");

  // In a whole graph, the error names the layer. The order of this transpose isn't constant,
  // either.
  host::TakeLogTexts();  // discards the messages so far
  Add<qir::TransposeLayer>({AddInput({2, 3, 4, 5}), AddInput({4})});
  EXPECT_FALSE(LowerQirToCommandInfoPass(compiler::TargetId::ZUNA_2_0).Run(graph));
  EXPECT_THAT(host::TakeLogTexts(),
              ElementsAre(testing::StartsWith("ERROR: No command computes TransposeLayer")));
}

}  // namespace
}  // namespace quiren::zuna::V1_X::ci
