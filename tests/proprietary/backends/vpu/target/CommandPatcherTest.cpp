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

class VpuCommandPatcherTest : public testing::Test {
 protected:
  VpuCommandPatcherTest() { host::TakeLogTexts(); }

  // Completes the command of a layer, written as for MakeLayer, for operands of these extents.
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
    options.bankFreeSpace = {101040, 104448};
    options.flags = VPUCompiledOptions::kBankContiguous;
    return PatchCommand(layer, command, map, options);
  }

  CommandRecord command;
};

TEST_F(VpuCommandPatcherTest, CompletesElementWiseLayers) {
  const auto patch = [&](uint32_t a, uint32_t b) {
    return Patch<ElementWiseAddLayer, ElementwiseParams>(
        "u8a[?,4,4,3] u8a[?,4,4,3] -> u8a[?,4,4,3]", {{a, 4, 4, 3}, {b, 4, 4, 3}});
  };
  ASSERT_TRUE(patch(1, 5));
  EXPECT_EQ(command.Get<ElementwiseParams>().batchA, 1u);
  EXPECT_EQ(command.Get<ElementwiseParams>().batchB, 5u);
  EXPECT_EQ(command.Get<ElementwiseParams>().batch, 5u);
  EXPECT_FALSE(patch(3, 5));
  EXPECT_THAT(host::TakeLogTexts(),
              Contains(HasSubstr("ElementWise: Two input batch sizes are not compatible.")));
  EXPECT_FALSE(patch(3, kDynamic));
  // The DSP has no such operation, but a stored network can name it.
  EXPECT_FALSE(Patch<ElementWiseRSubLayer>("u8a[?,4] u8a[?,4] -> u8a[?,4]", {{3, 4}, {5, 4}}));
}

TEST_F(VpuCommandPatcherTest, CompletesLayersForAnyNumberOfBoxes) {
  const auto transform = [&](uint32_t boxes) {
    return Patch<BboxTransformLayer>("u16a[?,4] u8a[?,12] i32[?] u16a[1,2] -> u16a[?,12]",
                                     {{boxes, 4}, {boxes, 12}, {boxes}},
                                     BoxTransformParams{.elemSize = 1});
  };
  EXPECT_TRUE(transform(128));
  EXPECT_EQ(command.Get<BoxTransformParams>().tot_num_rois, 128u);
  EXPECT_EQ(command.Get<BoxTransformParams>().num_classes, 3);
  EXPECT_FALSE(transform(129));
  EXPECT_THAT(host::TakeLogTexts(), Contains(HasSubstr("ROI number has to be within 128")));

  // The command has room for all results, or for as many as fit in memory. The parameters stay from
  // one call to the next, as they do between inferences.
  BoxNmsParams params{.numClasses = 2, .roiDims = 4, .elemSize = 1};
  const auto select = [&](uint32_t boxes) {
    const bool isPatched =
        Patch<BoxNmsLimitLayer>("u8a[?,2] u16a[?,8] i32[?] -> u8a[?] u16a[?,4] i32[?] i32[?]",
                                {{boxes, 2}, {boxes, 8}, {boxes}}, params);
    params = command.Get<BoxNmsParams>();
    return isPatched;
  };
  ASSERT_TRUE(select(100));
  EXPECT_EQ(params.outNumRois, 200u);
  ASSERT_TRUE(select(3500));
  EXPECT_EQ(params.totNumRois, 3500u);
  EXPECT_LT(params.outNumRois, 7000u);
  EXPECT_FALSE(select(4000));
  EXPECT_THAT(host::TakeLogTexts(),
              Contains(HasSubstr("The input rois number is larger than supported.")));
}

// The parameters stay from one call to the next, as they do between inferences. Each call must
// replace the number of boxes.
TEST_F(VpuCommandPatcherTest, CompletesHeatmapsForAnyNumberOfBoxes) {
  HeatmapParams params{.input = {5, 9, 9, 0}, .output = {2, 5, 0, 1}, .elemSize = 1};
  for (const uint32_t boxes : {3, 8, 2}) {
    ASSERT_TRUE(Patch<HeatmapMaxKeyLayer>("u8a[?,9,9,5] u16a[?,4] -> u8a[?,5] u16a[?,5,2]",
                                          {{boxes, 9, 9, 5}, {boxes, 4}}, params));
    params = command.Get<HeatmapParams>();
    EXPECT_EQ(params.input, (Dims4{5, 9, 9, boxes}));
    EXPECT_EQ(params.output, (Dims4{2, 5, boxes, 1}));
    EXPECT_EQ(params.inTile, (Dims4{5, 9, 9, boxes}));
  }
  EXPECT_TRUE(Patch<HeatmapMaxKeyLayer>("u8a u16a[?,4] -> u8a[?,5] u16a[?,5,2]", {{}, {3, 4}}));
}

TEST_F(VpuCommandPatcherTest, CompletesSoftMax) {
  const auto patch = [&](uint16_t flags) {
    const SoftmaxParams params{
        .input = {5, 1, 1}, .outTile = {5, 1, 1}, .batch = 1, .batchCount = 3, .batchFlags = flags};
    EXPECT_TRUE(Patch<SoftMaxLayer>("u8a[?,5] -> u8a[?,5]", {{7, 5}}, params));
    return command.Get<SoftmaxParams>();
  };
  EXPECT_EQ(patch(1).batch, 21u);
  EXPECT_EQ(patch(1).doubleBuf, 1);
  EXPECT_EQ(patch(0).batch, 1u);
  EXPECT_EQ(patch(0).doubleBuf, 0);
}

TEST_F(VpuCommandPatcherTest, CompletesConversions) {
  command.opType = OpType::REQUANT;
  ASSERT_TRUE(Patch<RequantizeLayer>("u8a[?,4] -> u8a[?,4]", {{6, 4}}, RequantParams()));
  EXPECT_EQ(command.Get<RequantParams>().tile, (Dims3{4, 6, 1}));
  command.opType = OpType::TYPECONVERT;
  ASSERT_TRUE(Patch<RequantizeLayer>("u8a[?,4] -> i8a[?,4]", {{6, 4}}, TypeConvertParams()));
  EXPECT_EQ(command.Get<TypeConvertParams>().tileShape, 24u);
  DequantizeParams params{.outEleSize = 2};
  EXPECT_FALSE(Patch<DequantizeLayer>("u8a[?,4] -> f16[?,4]", {{6, 4}}, params));
  params.dramSize[0] = params.dramSize[1] = 1024;
  ASSERT_TRUE(Patch<DequantizeLayer>("u8a[?,4] -> f16[?,4]", {{6, 4}}, params));
  EXPECT_EQ(command.Get<DequantizeParams>().TotOutSize, 48u);
}

TEST_F(VpuCommandPatcherTest, CompletesRoiAlignForAnyNumberOfRegions) {
  const auto patch = [&](const RoiAlignParams& params) {
    return Patch<RoiAlignLayer>("u8a[1,9,9,5] u16a[?,4] i32[?] -> u8a[?,7,7,5]",
                                {{1, 9, 9, 5}, {6, 4}, {6}}, params);
  };
  RoiAlignParams params{.input = {5, 9, 9}, .output = {5, 7, 7, 0}, .outTile = {3, 7, 7, 8}};
  // The tile has room for more boxes, and stays.
  ASSERT_TRUE(patch(params));
  EXPECT_EQ(command.Get<RoiAlignParams>().outTile, (Dims4{3, 7, 7, 6}));
  EXPECT_EQ(command.Get<RoiAlignParams>().output, (Dims4{5, 7, 7, 6}));
  params.outTile = {3, 7, 7, 1};
  EXPECT_FALSE(patch(params));  // elements of no size
  params.elemSize = 1;
  ASSERT_TRUE(patch(params));
  EXPECT_EQ(command.Get<RoiAlignParams>().outTile, (Dims4{5, 7, 7, 6}));
}

TEST_F(VpuCommandPatcherTest, RefusesOtherLayers) {
  EXPECT_FALSE(Patch<ReLULayer>("u8a[?] -> u8a[?]", {{6}}));
  EXPECT_THAT(host::TakeLogTexts(), Contains(HasSubstr("unimplemented ReLULayer")));
}

}  // namespace
}  // namespace quiren::vpu
