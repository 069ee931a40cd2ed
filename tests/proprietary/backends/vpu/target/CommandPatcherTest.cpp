#include <gmock/gmock.h>

#include "host/platform/LogRecords.h"
#include "proprietary/backends/vpu/target/CommandPatcher.h"
#include "qir/serialization/MemoryMap.h"
#include "tests/support/LayerText.h"

namespace quiren::vpu {
namespace {

using namespace qir;
using testing::Contains;
using testing::HasSubstr;

// PatchCommand() completes the command of a layer that was compiled with a dynamic extent, written
// as "?" here, once an inference gives the real extent. Dims3 and Dims4 have the order channels,
// width, height and batch.
class VpuCommandPatcherTest : public testing::Test {
 protected:
  VpuCommandPatcherTest() { host::TakeLogTexts(); }

  // Calls PatchCommand() for a layer, and returns whether it succeeds. `text` describes the layer,
  // as in LayerText.h. `operands` has the extents of its operands in this inference. `params` are
  // the parameters that the compiler has written into the command. The completed ones are in
  // `command`.
  template <typename Layer, typename Params = NoParams>
  bool Patch(const std::string& text, const std::vector<Dimensions>& operands,
             const Params& params = {}) {
    Context context;
    GraphBuilder builder(*context.GetModule().AddGraph());
    const Layer& layer = *test::MakeLayer<Layer>(builder, text);
    dla::MemoryMap map;
    for (uint32_t i = 0; i < operands.size(); ++i) {
      dla::MemoryObject object;
      object.objId = layer.GetInput(i)->GetId();
      object.objRuntimeDimensions = operands[i];
      map.mObjectMap.push_back(object);
    }
    command.Set(params);
    VPUCompiledOptions options;
    options.bankFreeSpace = {101040, 104448};  // bytes in the DSP's two memory banks
    options.flags = VPUCompiledOptions::kBankContiguous;
    return PatchCommand(layer, command, map, options);
  }

  CommandRecord command;
};

TEST_F(VpuCommandPatcherTest, CompletesElementWiseLayersIfTheBatchesMatch) {
  const auto patch = [&](uint32_t batchA, uint32_t batchB) {
    return Patch<ElementWiseAddLayer, ElementwiseParams>(
        "u8a[?,4,4,3] u8a[?,4,4,3] -> u8a[?,4,4,3]", {{batchA, 4, 4, 3}, {batchB, 4, 4, 3}});
  };

  // A single image is added to each image of the other operand.
  ASSERT_TRUE(patch(1, 5));
  EXPECT_EQ(command.Get<ElementwiseParams>().batchA, 1u);
  EXPECT_EQ(command.Get<ElementwiseParams>().batchB, 5u);
  EXPECT_EQ(command.Get<ElementwiseParams>().batch, 5u);

  // Batches other than 1 must be the same, and none may be unknown.
  EXPECT_FALSE(patch(3, 5));
  EXPECT_THAT(host::TakeLogTexts(),
              Contains(HasSubstr("ElementWise: Two input batch sizes are not compatible.")));
  EXPECT_FALSE(patch(3, kDynamic));

  // The DSP has no operation for this layer, but a stored network can name it. The layer is refused
  // because its batches differ.
  EXPECT_FALSE(Patch<ElementWiseRSubLayer>("u8a[?,4] u8a[?,4] -> u8a[?,4]", {{3, 4}, {5, 4}}));
}

TEST_F(VpuCommandPatcherTest, CompletesBoxLayersUnlessThereAreTooManyBoxes) {
  // A BboxTransformLayer moves and resizes each box. The DSP can do that with up to 128 boxes.
  const auto transform = [&](uint32_t boxes) {
    return Patch<BboxTransformLayer>("u16a[?,4] u8a[?,12] i32[?] u16a[1,2] -> u16a[?,12]",
                                     {{boxes, 4}, {boxes, 12}, {boxes}},
                                     BoxTransformParams{.elemSize = 1});
  };
  EXPECT_TRUE(transform(128));
  EXPECT_EQ(command.Get<BoxTransformParams>().tot_num_rois, 128u);
  EXPECT_EQ(command.Get<BoxTransformParams>().num_classes, 3);  // 12 numbers, 4 for each class
  EXPECT_FALSE(transform(129));
  EXPECT_THAT(host::TakeLogTexts(), Contains(HasSubstr("ROI number has to be within 128")));

  // A BoxNmsLimitLayer selects the best boxes. There is a box for each region and each of the two
  // classes. `params` keeps its values from one call to the next, as the command does between
  // inferences.
  BoxNmsParams params{.numClasses = 2, .roiDims = 4, .elemSize = 1};
  const auto select = [&](uint32_t regions) {
    const bool isPatched =
        Patch<BoxNmsLimitLayer>("u8a[?,2] u16a[?,8] i32[?] -> u8a[?] u16a[?,4] i32[?] i32[?]",
                                {{regions, 2}, {regions, 8}, {regions}}, params);
    params = command.Get<BoxNmsParams>();
    return isPatched;
  };

  // `outNumRois` is the number of selected boxes that the DSP's memory has room for. With 100
  // regions, this is all 2 * 100 boxes.
  ASSERT_TRUE(select(100));
  EXPECT_EQ(params.outNumRois, 200u);

  // With 3500 regions, all boxes still fit as operands, but there is less room for selected ones.
  ASSERT_TRUE(select(3500));
  EXPECT_EQ(params.totNumRois, 3500u);
  EXPECT_LT(params.outNumRois, 2 * 3500u);

  // 4000 regions are more than the DSP's memory is estimated to hold.
  EXPECT_FALSE(select(4000));
  EXPECT_THAT(host::TakeLogTexts(),
              Contains(HasSubstr("The input rois number is larger than supported.")));
}

// A HeatmapMaxKeyLayer finds the highest points of heat maps: here, five maps of 9 x 9 elements for
// each box. `params` keeps its values from one call to the next, as the command does between
// inferences. Each call must replace the number of boxes.
TEST_F(VpuCommandPatcherTest, CompletesHeatmapsForAnyNumberOfBoxes) {
  // The number of boxes is still 0: it is the batch of the input, and the height of the output.
  HeatmapParams params{.input = {5, 9, 9, 0}, .output = {2, 5, 0, 1}, .elemSize = 1};
  for (const uint32_t boxes : {3, 8, 2}) {
    ASSERT_TRUE(Patch<HeatmapMaxKeyLayer>("u8a[?,9,9,5] u16a[?,4] -> u8a[?,5] u16a[?,5,2]",
                                          {{boxes, 9, 9, 5}, {boxes, 4}}, params));
    params = command.Get<HeatmapParams>();
    EXPECT_EQ(params.input, (Dims4{5, 9, 9, boxes}));
    EXPECT_EQ(params.output, (Dims4{2, 5, boxes, 1}));
    EXPECT_EQ(params.inTile, (Dims4{5, 9, 9, boxes}));  // all maps fit into one tile
  }

  // These heat maps have no dynamic extent, so there is nothing to complete.
  EXPECT_TRUE(Patch<HeatmapMaxKeyLayer>("u8a u16a[?,4] -> u8a[?,5] u16a[?,5,2]", {{}, {3, 4}}));
}

// The compiler has counted three images for a batch of 1 (`batchCount`). The batch of this
// inference is 7.
TEST_F(VpuCommandPatcherTest, CompletesTheBatchOfSoftMaxOnlyIfItIsDynamic) {
  constexpr uint16_t kHasDynamicBatch = 1;
  const auto patch = [&](uint16_t flags) {
    const SoftmaxParams params{
        .input = {5, 1, 1}, .outTile = {5, 1, 1}, .batch = 1, .batchCount = 3, .batchFlags = flags};
    EXPECT_TRUE(Patch<SoftMaxLayer>("u8a[?,5] -> u8a[?,5]", {{7, 5}}, params));
    return command.Get<SoftmaxParams>();
  };

  // Several images need a second buffer.
  EXPECT_EQ(patch(kHasDynamicBatch).batch, 3 * 7u);
  EXPECT_EQ(patch(kHasDynamicBatch).doubleBuf, 1);

  // Without the flag, the command keeps its batch of 1.
  EXPECT_EQ(patch(0).batch, 1u);
  EXPECT_EQ(patch(0).doubleBuf, 0);
}

// Each layer converts 6 x 4 elements. The compiler didn't know the 6.
TEST_F(VpuCommandPatcherTest, CompletesConversions) {
  // A conversion to another scale or zero point.
  command.opType = OpType::REQUANT;
  ASSERT_TRUE(Patch<RequantizeLayer>("u8a[?,4] -> u8a[?,4]", {{6, 4}}, RequantParams()));
  EXPECT_EQ(command.Get<RequantParams>().tile, (Dims3{4, 6, 1}));

  // A conversion from UInt8 to Int8. Its tile is a number of elements.
  command.opType = OpType::TYPECONVERT;
  ASSERT_TRUE(Patch<RequantizeLayer>("u8a[?,4] -> i8a[?,4]", {{6, 4}}, TypeConvertParams()));
  EXPECT_EQ(command.Get<TypeConvertParams>().tileShape, 6 * 4u);

  // A conversion to half precision. The command itself has the sizes of the DSP's memory banks
  // (`dramSize`). While they are 0, no tile fits.
  DequantizeParams params{.outEleSize = 2};
  EXPECT_FALSE(Patch<DequantizeLayer>("u8a[?,4] -> f16[?,4]", {{6, 4}}, params));
  params.dramSize[0] = params.dramSize[1] = 1024;
  ASSERT_TRUE(Patch<DequantizeLayer>("u8a[?,4] -> f16[?,4]", {{6, 4}}, params));
  EXPECT_EQ(command.Get<DequantizeParams>().TotOutSize, 6 * 4 * 2u);  // bytes
}

// A RoiAlignLayer makes a feature map of 7 x 7 pixels for each box. This inference has 6 boxes.
TEST_F(VpuCommandPatcherTest, CompletesRoiAlignForTheNumberOfBoxes) {
  const auto patch = [&](const RoiAlignParams& params) {
    return Patch<RoiAlignLayer>("u8a[1,9,9,5] u16a[?,4] i32[?] -> u8a[?,7,7,5]",
                                {{1, 9, 9, 5}, {6, 4}, {6}}, params);
  };
  RoiAlignParams params{.input = {5, 9, 9}, .output = {5, 7, 7, 0}, .outTile = {3, 7, 7, 8}};

  // The compiler has planned a tile with 3 of the 5 channels for 8 boxes. It is only reduced to 6
  // boxes.
  ASSERT_TRUE(patch(params));
  EXPECT_EQ(command.Get<RoiAlignParams>().outTile, (Dims4{3, 7, 7, 6}));
  EXPECT_EQ(command.Get<RoiAlignParams>().output, (Dims4{5, 7, 7, 6}));

  // A tile for one box is too small, so a new one is planned. That fails if the size of an element
  // is 0. With a size of 1, all channels fit into the new tile.
  params.outTile = {3, 7, 7, 1};
  EXPECT_FALSE(patch(params));
  params.elemSize = 1;
  ASSERT_TRUE(patch(params));
  EXPECT_EQ(command.Get<RoiAlignParams>().outTile, (Dims4{5, 7, 7, 6}));
}

// PatchCommand() can complete the commands of certain kinds of layers only. ReLU isn't among them.
TEST_F(VpuCommandPatcherTest, RefusesLayersThatItCannotComplete) {
  EXPECT_FALSE(Patch<ReLULayer>("u8a[?] -> u8a[?]", {{6}}));
  EXPECT_THAT(host::TakeLogTexts(), Contains(HasSubstr("unimplemented ReLULayer")));
}

}  // namespace
}  // namespace quiren::vpu
