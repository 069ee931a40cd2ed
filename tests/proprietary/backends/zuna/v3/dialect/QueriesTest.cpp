#include "tests/support/ZunaModule.h"

namespace quiren::test {
namespace {

using mlir::ModuleOp;
using mlir::OwningOpRef;

// A flow with a convolution that reads two tensors as one. Its result is multiplied by a factor for
// each channel and goes through an ELU, which has a table and slopes.
constexpr const char* kConvolution = R"(
!tensor = !qir.shape<[1x8x8x16x!qir.Int8]>
!channels = !qir.shape<[1x1x4x16x!qir.Int8]>
!int8 = !qir.Int8
#each = #qir.multiplier<height : 1, width : 1, channel : 1>
func.func @test() {
  %weight = "zuna.const_tensor"() {value = #qir.data<value_>} : () -> !tensor
  %bias = "zuna.const_tensor"() {value = #qir.data<value_>} : () -> !tensor
  %input = "zuna.input_tensor"() {iolink = #qir.iolink<frontend : 0>} : () -> !tensor
  "zuna.br"() [^flow] : () -> ()
^flow:
  %cbld = "zuna.CBLD_CFG"() : () -> !zuna.node.CbldCfgResult
  %left = "zuna.CBLD_ACT"(%cbld, %input) {paddingValue = 0 : si16} : (!zuna.node.CbldCfgResult, !tensor) -> !zuna.node.CbldActResult
  %right = "zuna.CBLD_ACT"(%cbld, %input) {paddingValue = 0 : si16} : (!zuna.node.CbldCfgResult, !tensor) -> !zuna.node.CbldActResult
  %both = "zuna.fused_cb_act"(%left, %right) : (!zuna.node.CbldActResult, !zuna.node.CbldActResult) -> !zuna.node.CbldActResult
  %filter = "zuna.CBLD_WT"(%cbld, %weight) {weightMode = #zuna.ConvWeightMode_Wgt2OC} : (!zuna.node.CbldCfgResult, !tensor) -> !zuna.node.CbldWTResult
  %cfld = "zuna.CFLD_CFG"() {oc = 16 : ui32} : () -> !zuna.node.CfldCfgResult
  %tables = "zuna.cfld_conv_tables"(%cfld, %bias) {operandSegmentSizes = array<i32: 1, 1, 0, 0, 0>} : (!zuna.node.CfldCfgResult, !tensor) -> !zuna.node.CfldConvTablesResult
  %conv = "zuna.CONV"(%both, %filter, %tables) {mode = #zuna.ConvMode_TnpsConv, stride = #qir.size<height : 2, width : 2>, padding = #qir.padding<top : 1>, dilationRate = #qir.size<height : 1, width : 2>, conv3DInfo = {input_depth = 4 : ui4, filter_depth = 3 : ui4, pad_front = 1 : ui4, pad_back = 2 : ui4}, resultType = !tensor, actShape = !tensor} : (!zuna.node.CbldActResult, !zuna.node.CbldWTResult, !zuna.node.CfldConvTablesResult) -> !zuna.node.ConvResult

  %table = "zuna.const_tensor"() {value = #qir.data<value_>} : () -> !channels
  %part = "zuna.tensor_load_view"(%table) {multiplier = #each, offsets = #qir.tesseract<width : 2>} : (!channels) -> !qir.shape<[1x1x1x16x!qir.Int8]>
  %factors = "zuna.CFLD_BN"(%cfld, %part) : (!zuna.node.CfldCfgResult, !qir.shape<[1x1x1x16x!qir.Int8]>) -> !zuna.node.EweInternalResult
  %scaled = "zuna.EWE_ELW"(%conv, %factors) {mode = #zuna.ElwMode_BN_Mul, resultDataType = !int8, act1DataType = !int8} : (!zuna.node.ConvResult, !zuna.node.EweInternalResult) -> !zuna.node.EweInternalResult
  %lutConst = "zuna.act_lut_const"() {mode = #zuna.ActLutMode_Elu, inputType = !tensor, outputType = !tensor} : () -> !tensor
  %lut = "zuna.CFLD_ACT_LUT"(%cfld, %lutConst) : (!zuna.node.CfldCfgResult, !tensor) -> !zuna.node.CfldActLutResult
  %slope = "zuna.CFLD_PRELU"(%cfld, %part) : (!zuna.node.CfldCfgResult, !qir.shape<[1x1x1x16x!qir.Int8]>) -> !zuna.node.CfldPreluResult
  %active = "zuna.EWE_ACTI"(%scaled, %lut, %slope) {operandSegmentSizes = array<i32: 1, 1, 1>, mode = #zuna.ActiMode_Elu, resultDataType = !int8, act1DataType = !int8, alpha = 0.5 : f32} : (!zuna.node.EweInternalResult, !zuna.node.CfldActLutResult, !zuna.node.CfldPreluResult) -> !zuna.node.EweInternalResult
  %done = "zuna.EWE_TO_SB"(%active) : (!zuna.node.EweInternalResult) -> !zuna.node.SharedBuffer
  "zuna.flow_indicator"()[^flow, ^end] {coreId = 1 : ui8} : () -> ()
^end:
  "zuna.wake_up"(%input) : (!tensor) -> ()
  return
}
)";

class ZunaQueries : public testing::Test {
 protected:
  void SetUp() override { ASSERT_TRUE(module_) << modules_.errors; }
  template <typename Op>
  Op Get() {
    return Find<Op>(*module_);
  }

  ZunaModules modules_;
  OwningOpRef<ModuleOp> module_ = modules_.Read(kConvolution);
};

// From each operation that loads something for a convolution, and from the constants in its tables,
// GetConvolution finds this convolution.
TEST_F(ZunaQueries, LoadersAndTablesKnowTheirConvolution) {
  const ConvOp convolution = Get<ConvOp>();
  for (mlir::Operation* op : {Get<CbldActOp>().getOperation(), Get<CbldWtOp>().getOperation(),
                              Get<CfldConvTablesOp>().getOperation()}) {
    EXPECT_EQ(GetConvolution(op), convolution);
  }
  for (const mlir::Value table : Get<CfldConvTablesOp>()->getOperands().drop_front()) {
    EXPECT_EQ(GetConvolution(table.getDefiningOp()), convolution);
  }
  // CFLD_BN loads the factors, which the element-wise engine reads, not the convolution.
  EXPECT_FALSE(GetConvolution(Get<CfldBnOp>()));
  // The convolution has a stride of 2, but it is a transposed one, whose stride counts as 1 here.
  EXPECT_EQ(GetConsumerStride(Get<CbldWtOp>()), (NNSize{1, 1}));
}

TEST_F(ZunaQueries, TellThePropertiesOfAConvolution) {
  ConvOp convolution = Get<ConvOp>();
  EXPECT_EQ(GetInputDepth(convolution), 4);
  EXPECT_EQ(GetFilterDepth(convolution), 3);
  EXPECT_EQ(GetDepthPadding(convolution), 0x0201);  // 1 in front, 2 behind
  EXPECT_TRUE(IsDilated(convolution));
  EXPECT_TRUE(IsActFromFusion(convolution));  // it reads two tensors as one
  EXPECT_EQ(GetProducerWeightMode(convolution), ConvWeightMode::Wgt2OC);
  EXPECT_FALSE(IsWeightNonConstant(Get<CbldWtOp>()));
}

// In one pass, the element-wise engine multiplies by factors (EWE_ELW) and applies the ELU
// (EWE_ACTI). CFLD_BN loads the factors, CFLD_PRELU the slopes of the ELU, and EWE_TO_SB ends the
// pass. From one of these operations, the functions find others of the same pass.
TEST_F(ZunaQueries, FindTheNeighboursOfAnElementWiseOperation) {
  EXPECT_EQ(FindActivationPrelu(Get<CfldBnOp>()), Get<CfldPreluOp>());
  EXPECT_EQ(FindElementwiseBatchNorm(Get<CfldPreluOp>()), Get<CfldBnOp>());
  EXPECT_EQ(FindEwePair(Get<EweToSbOp>()), std::make_pair(Get<EweActiOp>(), Get<EweElwOp>()));
  // The element-wise engine takes its input from the convolution, not from the share buffer.
  EXPECT_FALSE(FindSbToEweAct1(Get<EweToSbOp>()));
  EXPECT_EQ(GetActivationAlpha(Get<ActLutConstOp>()), 0.5f);
}

// The factors are pixel 2 of a constant with 16 channels, so the two pixels before them have 2 * 16
// elements.
TEST_F(ZunaQueries, FindTheFactorsWithinTheirConstant) {
  EXPECT_EQ(GetInputPitch(Get<CfldBnOp>()).base, 2 * 16);
}

TEST_F(ZunaQueries, ListUsersInTheOrderOfTheFunction) {
  // MLIR itself lists the newest user first.
  EXPECT_TRUE(isa<WakeUpOp>(*Get<InputTensorOp>()->user_begin()));
  EXPECT_EQ(GetFirstUser(Get<InputTensorOp>()), Get<CbldActOp>());
  // Three loaders use this configuration: two for the parts of the input, and one for the filter.
  const auto loaders = Get<CbldCfgOp>().getCfgConsumers();
  ASSERT_EQ(loaders.size(), 3);
  EXPECT_EQ(loaders[0], Get<CbldActOp>());
  EXPECT_EQ(loaders[2], Get<CbldWtOp>());
}

TEST_F(ZunaQueries, TellTheCoreOfAFlow) {
  EXPECT_EQ(GetCoreId(Get<ConvOp>()), 1);
  EXPECT_DEATH(GetCoreId(Get<WakeUpOp>()), "should not be encoded");  // belongs to no flow
}

}  // namespace
}  // namespace quiren::test
