// Every operation once, with all of its operands and attributes.

!tensor = !qir.shape<[1x8x8x16x!qir.Int8]>
!int8 = !qir.Int8
#one = #qir.size<height : 1, width : 1>
#nothing = #qir.padding<top : 0, right : 0, bottom : 0, left : 0>
#start = #qir.tesseract<n : 0, height : 0, width : 0, channel : 0>
#each = #qir.multiplier<height : 1, width : 1, channel : 1>
#bytes = #qir.data<value_0102>

func.func @main() {
  // Constants
  %weight = "zuna.repack_weight"() {weight = #bytes, stride = #one, sparseValue = 1 : ui16, cTileSize = 2 : ui32, bankPitch = 3 : ui32} : () -> !tensor
  %constant = "zuna.const_tensor"() {value = #bytes} : () -> !tensor
  %add = "zuna.conv_add"() {mode = #zuna.ConvMode_Conv, bias = #bytes, weightType = !tensor, convInputType = !tensor, convOutputType = !tensor} : () -> !tensor
  %addConst = "zuna.conv_add_const"() {mode = #zuna.ConvMode_Dw, weight = #bytes, bias = #bytes, weightType = !tensor, convInputType = !tensor, convOutputType = !tensor} : () -> !tensor
  %mul = "zuna.conv_mul_const"() {mode = #zuna.ConvMode_Conv, weightType = !tensor} : () -> !tensor
  %rquMul = "zuna.conv_rqu_mul_const"() {convInputType = !tensor, weightType = !tensor, biasType = !tensor, convOutputType = !tensor} : () -> !tensor
  %rquShift = "zuna.conv_rqu_shift_const"() {convInputType = !tensor, weightType = !tensor, biasType = !tensor, convOutputType = !tensor} : () -> !tensor
  %lutConst = "zuna.act_lut_const"() {mode = #zuna.ActLutMode_Elu, inputType = !tensor, outputType = !tensor} : () -> !tensor
  %slopeMul = "zuna.prelu_mul_const"() {preluInputType = !tensor, alphaType = !tensor, alpha = #bytes, preluOutputType = !tensor} : () -> !tensor
  %slopeShift = "zuna.prelu_shift_const"() {preluInputType = !tensor, alphaType = !tensor, alpha = #bytes, preluOutputType = !tensor} : () -> !tensor

  // Tensors and their views
  %input = "zuna.input_tensor"() {iolink = #qir.iolink<frontend : 0>} : () -> !tensor
  %window = "zuna.tensor_load_view"(%input) {multiplier = #each, offsets = #start, HWTnps} : (!tensor) -> !tensor
  %reshaped = "zuna.reshape_load_view"(%window) {DelegateActualTensor} : (!tensor) -> !tensor
  "zuna.wake_up"(%input) : (!tensor) -> ()
  %semaphore = "zuna.wake_up"(%input) : (!tensor) -> !zuna.node.HWSemaphoreResult
  "zuna.wait"(%semaphore) {coreId = 1 : ui8} : (!zuna.node.HWSemaphoreResult) -> ()
  %control = "zuna.CAL_SF"(%input) {scalingFactor = 1 : ui32, layerStartLow = 2 : ui32, layerStartHigh = 3 : ui32, inputLen = 4 : ui32, outputLen = 5 : ui32, coreId = 0 : ui8} : (!tensor) -> !zuna.node.CtrlResult
  "zuna.br"() [^flow] : () -> ()

^flow:
  // Loaders
  %cbld = "zuna.CBLD_CFG"() : () -> !zuna.node.CbldCfgResult
  %concat = "zuna.fused_concat"(%input, %reshaped) : (!tensor, !tensor) -> !tensor
  %act = "zuna.CBLD_ACT"(%cbld, %concat) {paddingValue = -3 : si16} : (!zuna.node.CbldCfgResult, !tensor) -> !zuna.node.CbldActResult
  %filter = "zuna.CBLD_WT"(%cbld, %weight) {weightMode = #zuna.ConvWeightMode_WgtOC8, DelegateActualTensor} : (!zuna.node.CbldCfgResult, !tensor) -> !zuna.node.CbldWTResult
  %sbld = "zuna.SBLD_CFG"() : () -> !zuna.node.SbldCfgResult
  %act1 = "zuna.SBLD_ACT1"(%sbld, %input) : (!zuna.node.SbldCfgResult, !tensor) -> !zuna.node.SharedBuffer
  %act2 = "zuna.SBLD_ACT2"(%sbld, %constant) {enableCBroadcast} : (!zuna.node.SbldCfgResult, !tensor) -> !zuna.node.SharedBuffer
  %bilinear = "zuna.SBLD_BL"(%sbld, %control, %control) {operandSegmentSizes = array<i32: 1, 1, 1>, scaleFactorXFP = 0.5 : f64, scaleFactorYFP = 0.5 : f64, scaleLayerStartXLow = 1 : ui32, scaleLayerStartXHigh = 2 : ui32, scaleLayerStartYLow = 3 : ui32, scaleLayerStartYHigh = 4 : ui32, scaleFactorXInt = 5 : ui32, scaleFactorYInt = 6 : ui32, inputHW = #one, outputHW = #one, alignCorners = true, scaleFactorIDF = false} : (!zuna.node.SbldCfgResult, !zuna.node.CtrlResult, !zuna.node.CtrlResult) -> !zuna.node.SbldBLResult
  %cfld = "zuna.CFLD_CFG"() {oc = 16 : ui32, eweInputDataType = !int8, eweOutputDataType = !int8} : () -> !zuna.node.CfldCfgResult
  %tables = "zuna.cfld_conv_tables"(%cfld, %add, %mul, %rquMul, %rquShift) {operandSegmentSizes = array<i32: 1, 1, 1, 1, 1>} : (!zuna.node.CfldCfgResult, !tensor, !tensor, !tensor, !tensor) -> !zuna.node.CfldConvTablesResult
  %lut = "zuna.CFLD_ACT_LUT"(%cfld, %lutConst) : (!zuna.node.CfldCfgResult, !tensor) -> !zuna.node.CfldActLutResult
  %slope = "zuna.CFLD_PRELU"(%cfld, %slopeMul, %slopeShift) : (!zuna.node.CfldCfgResult, !tensor, !tensor) -> !zuna.node.CfldPreluResult
  %factors = "zuna.CFLD_BN"(%cfld, %constant) : (!zuna.node.CfldCfgResult, !tensor) -> !zuna.node.EweInternalResult

  // Parts of tiles that are kept
  %hsfl = "zuna.HSFL_CFG"(%act1) : (!zuna.node.SharedBuffer) -> !zuna.node.HsflCfgResult
  %right = "zuna.HSFL_R"(%hsfl) {sizeW = 1 : ui16, fifoSize = 2 : ui16} : (!zuna.node.HsflCfgResult) -> !tensor
  %rightSw = "zuna.HSFL_R_SW"(%hsfl) {sizeW = 1 : ui16, fifoSize = 2 : ui16} : (!zuna.node.HsflCfgResult) -> !tensor
  %bottom = "zuna.HSFL_B"(%hsfl) {sizeH = 1 : ui16, fifoSize = 2 : ui16} : (!zuna.node.HsflCfgResult) -> !tensor
  %bottomSw = "zuna.HSFL_B_SW"(%hsfl) {sizeH = 1 : ui16, fifoSize = 2 : ui16} : (!zuna.node.HsflCfgResult) -> !tensor
  %middle = "zuna.HSFL_M"(%hsfl) {firstTileStartW = 1 : ui16, firstTileStartH = 2 : ui16, firstTileEndW = 3 : ui16, firstTileEndH = 4 : ui16, startW = 5 : ui16, startH = 6 : ui16, endW = 7 : ui16, endH = 8 : ui16} : (!zuna.node.HsflCfgResult) -> !tensor
  %sbldTh = "zuna.SBLD_TH"(%sbld, %bottom) {sizeH = 1 : ui16} : (!zuna.node.SbldCfgResult, !tensor) -> !zuna.node.SbldHistoryResult
  %sbldThSw = "zuna.SBLD_TH_SW"(%sbld, %bottomSw) {sizeH = 1 : ui16} : (!zuna.node.SbldCfgResult, !tensor) -> !zuna.node.SbldHistoryResult
  %sbldLh = "zuna.SBLD_LH"(%sbld, %right) {sizeW = 1 : ui16} : (!zuna.node.SbldCfgResult, !tensor) -> !zuna.node.SbldHistoryResult
  %sbldLhSw = "zuna.SBLD_LH_SW"(%sbld, %rightSw) {sizeW = 1 : ui16} : (!zuna.node.SbldCfgResult, !tensor) -> !zuna.node.SbldHistoryResult
  %sbldMh = "zuna.SBLD_MH"(%sbld, %middle, %sbldTh, %sbldLh) : (!zuna.node.SbldCfgResult, !tensor, !zuna.node.SbldHistoryResult, !zuna.node.SbldHistoryResult) -> !zuna.node.SharedBuffer
  %cbldTh = "zuna.CBLD_TH"(%cbld, %bottom) {sizeH = 1 : ui16} : (!zuna.node.CbldCfgResult, !tensor) -> !zuna.node.CbldHistoryResult
  %cbldThSw = "zuna.CBLD_TH_SW"(%cbld, %bottomSw) {sizeH = 1 : ui16} : (!zuna.node.CbldCfgResult, !tensor) -> !zuna.node.CbldHistoryResult
  %cbldLh = "zuna.CBLD_LH"(%cbld, %right) {sizeW = 1 : ui16} : (!zuna.node.CbldCfgResult, !tensor) -> !zuna.node.CbldHistoryResult
  %cbldLhSw = "zuna.CBLD_LH_SW"(%cbld, %rightSw) {sizeW = 1 : ui16} : (!zuna.node.CbldCfgResult, !tensor) -> !zuna.node.CbldHistoryResult
  %fused = "zuna.CBLD_FUSE"(%cbld, %act1, %cbldTh, %cbldLh) {paddingValue = 0 : si16} : (!zuna.node.CbldCfgResult, !zuna.node.SharedBuffer, !zuna.node.CbldHistoryResult, !zuna.node.CbldHistoryResult) -> !zuna.node.CbldActResult

  // Engines
  %acts = "zuna.fused_cb_act"(%act, %fused) : (!zuna.node.CbldActResult, !zuna.node.CbldActResult) -> !zuna.node.CbldActResult
  %conv = "zuna.CONV"(%acts, %filter, %tables) {mode = #zuna.ConvMode_Conv3D, stride = #one, padding = #nothing, dilationRate = #one, conv3DInfo = {input_depth = 4 : ui4, filter_depth = 3 : ui4, pad_front = 1 : ui4, pad_back = 2 : ui4}, resultType = !tensor, actShape = !tensor} : (!zuna.node.CbldActResult, !zuna.node.CbldWTResult, !zuna.node.CfldConvTablesResult) -> !zuna.node.ConvResult
  %convolved = "zuna.CONV_TO_SB"(%conv) : (!zuna.node.ConvResult) -> !zuna.node.SharedBuffer
  %pooled = "zuna.POOL"(%convolved) {mode = #zuna.PoolMode_Max, stride = #one, padding = #nothing, filterShape = #one, offset = 0 : i8, globalPooling = false} : (!zuna.node.SharedBuffer) -> !zuna.node.SharedBuffer
  %resized = "zuna.RESIZE"(%pooled, %bilinear) {mode = #zuna.PoolMode_Bilinear} : (!zuna.node.SharedBuffer, !zuna.node.SbldBLResult) -> !zuna.node.SharedBuffer
  %turned = "zuna.TNPS"(%resized) : (!zuna.node.SharedBuffer) -> !zuna.node.SharedBuffer
  %first = "zuna.SB_TO_EWE_ACT1"(%turned) : (!zuna.node.SharedBuffer) -> !zuna.node.EweInternalResult
  %second = "zuna.SB_TO_EWE_ACT2"(%act2) : (!zuna.node.SharedBuffer) -> !zuna.node.EweInternalResult
  %sum = "zuna.EWE_ELW"(%first, %second) {mode = #zuna.ElwMode_ELW_Add, resultDataType = !int8, act1DataType = !int8, act2DataType = !int8} : (!zuna.node.EweInternalResult, !zuna.node.EweInternalResult) -> !zuna.node.EweInternalResult
  %active = "zuna.EWE_ACTI"(%sum, %lut, %slope) {operandSegmentSizes = array<i32: 1, 1, 1>, mode = #zuna.ActiMode_Prelu, resultDataType = !int8, act1DataType = !int8} : (!zuna.node.EweInternalResult, !zuna.node.CfldActLutResult, !zuna.node.CfldPreluResult) -> !zuna.node.EweInternalResult
  %done = "zuna.EWE_TO_SB"(%active) : (!zuna.node.EweInternalResult) -> !zuna.node.SharedBuffer

  // Back to memory
  %stored = "zuna.STE"(%done) : (!zuna.node.SharedBuffer) -> !tensor
  %storedReshaped = "zuna.STE_RESHAPE"(%done) {inputType = !tensor} : (!zuna.node.SharedBuffer) -> !tensor
  %part = "zuna.tensor_store_view"(%stored) {multiplier = #each, offsets = #start, HWTnps} : (!tensor) -> !tensor
  %single = "zuna.d2s_single_reshape_store_view"(%stored) {d2sBlockSize = 2 : ui32, d2sPitchC = 64 : ui32, d2sPitchW = 16 : ui32, DelegateActualTensor} : (!tensor) -> !tensor
  %multiple = "zuna.d2s_multiple_reshape_store_view"(%stored) {d2sBlockSize = 2 : ui32} : (!tensor) -> !tensor
  %spaceToDepth = "zuna.s2d_store_view"(%stored) {s2dReshapePitchW = 96 : ui32} : (!tensor) -> !tensor
  %interleaved = "zuna.tnps_conv_interleave"(%stored) {stride = #one} : (!tensor) -> !tensor
  %merged = "zuna.tensor_merge"(%part, %storedReshaped) : (!tensor, !tensor) -> !tensor
  "zuna.output_tensor"(%merged) {iolink = #qir.iolink<frontend : 0>, origShape = !tensor} : (!tensor) -> ()
  "zuna.flow_indicator"()[^flow, ^end] {coreId = 0 : ui8} : () -> ()

^end:
  return
}
