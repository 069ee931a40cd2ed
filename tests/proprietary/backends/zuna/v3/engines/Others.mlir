// Operations that the other modules of this folder lack: for parts of tiles that are kept, tables,
// and signals.

!tensor = !qir.shape<[1x8x8x16x!qir.asymmetric.UInt8], !qir.qscales<{5.000000e-01}>, !qir.qoffsets<{128}>>
!strip = !qir.shape<[1x8x2x16x!qir.UInt8]>
!wide = !qir.shape<[1x16x16x16x!qir.asymmetric.UInt8], !qir.qscales<{5.000000e-01}>, !qir.qoffsets<{128}>>
!reshaped = !qir.shape<[1x16x4x16x!qir.asymmetric.UInt8], !qir.qscales<{5.000000e-01}>, !qir.qoffsets<{128}>>
!table = !qir.shape<[16x!qir.Int32]>
!lut = !qir.shape<[256x!qir.Int32]>
!boxes = !qir.shape<[1x1x1x4x!qir.Float32]>
!filter = !qir.shape<[1x3x3x16x!qir.symmetric.Int8], !qir.qscales<{1.0, 2.0, 1.0, 2.0, 1.0, 2.0, 1.0, 2.0, 1.0, 2.0, 1.0, 2.0, 1.0, 2.0, 1.0, 2.0}>>
!uint8 = !qir.asymmetric.UInt8
!sb = !zuna.node.SharedBuffer
!ewe = !zuna.node.EweInternalResult
!sbldCfg = !zuna.node.SbldCfgResult
!cbldCfg = !zuna.node.CbldCfgResult
!cfldCfg = !zuna.node.CfldCfgResult
!hsflCfg = !zuna.node.HsflCfgResult
#one = #qir.size<height : 1, width : 1>
#two = #qir.size<height : 2, width : 2>
#around = #qir.padding<top : 1, right : 1, bottom : 1, left : 1>
#bytes = #qir.data<value_00>

func.func @main() {
  %input = "zuna.input_tensor"() {iolink = #qir.iolink<frontend : 0>} : () -> !tensor
  %boxes = "zuna.input_tensor"() {iolink = #qir.iolink<frontend : 1>} : () -> !boxes
  %lutTable = "zuna.act_lut_const"() {mode = #zuna.ActLutMode_Sigmoid, inputType = !tensor, outputType = !tensor} : () -> !lut
  %factors = "zuna.const_tensor"() {value = #bytes} : () -> !table
  %filter = "zuna.const_tensor"() {value = #bytes} : () -> !filter
  %addends = "zuna.conv_add_const"() {mode = #zuna.ConvMode_Dw, weight = #bytes, bias = #bytes, weightType = !filter, convInputType = !tensor, convOutputType = !tensor} : () -> !table
  %zeros = "zuna.conv_mul_const"() {mode = #zuna.ConvMode_Dw, weightType = !filter} : () -> !table
  %multipliers = "zuna.conv_rqu_mul_const"() {convInputType = !tensor, weightType = !filter, biasType = !table, convOutputType = !tensor} : () -> !table
  %shifts = "zuna.conv_rqu_shift_const"() {convInputType = !tensor, weightType = !filter, biasType = !table, convOutputType = !tensor} : () -> !table
  "zuna.wait"() {coreId = 0 : ui8, hseId = 5 : ui8} : () -> ()
  %places = "zuna.CAL_SF"(%boxes) {scalingFactor = 1 : ui32, layerStartLow = 2 : ui32, layerStartHigh = 3 : ui32, inputLen = 8 : ui32, outputLen = 16 : ui32, coreId = 0 : ui8} : (!boxes) -> !zuna.node.CtrlResult
  "zuna.br"() [^keep] : () -> ()

// The convolution reads the result of a sigmoid, and what was kept of earlier tiles of it: columns
// on the left, and rows above.
^keep:
  %tables = "zuna.CFLD_CFG"() {oc = 16 : ui32, eweInputDataType = !uint8, eweOutputDataType = !uint8} : () -> !cfldCfg
  %lut = "zuna.CFLD_ACT_LUT"(%tables, %lutTable) {LutSel0 = 0 : ui1, LutSel1 = 1 : ui1} : (!cfldCfg, !lut) -> !zuna.node.CfldActLutResult
  %more = "zuna.CFLD_CFG"() {oc = 16 : ui32, PingPongMode} : () -> !cfldCfg
  %constants = "zuna.cfld_conv_tables"(%more, %addends, %zeros, %multipliers, %shifts) {operandSegmentSizes = array<i32: 1, 1, 1, 1, 1>, SramPtr0 = 3 : ui7, SramPtr1 = 4 : ui7} : (!cfldCfg, !table, !table, !table, !table) -> !zuna.node.CfldConvTablesResult
  %sbldCfg = "zuna.SBLD_CFG"() {WSBufEndAddr1 = 3 : ui4, WSBufConsumers1 = 2 : ui8, Blk0 = 2 : ui4} : () -> !sbldCfg
  %loaded = "zuna.SBLD_ACT1"(%sbldCfg, %input) : (!sbldCfg, !tensor) -> !sb
  %act = "zuna.SB_TO_EWE_ACT1"(%loaded) {RSBufEndAddr = 3 : ui4} : (!sb) -> !ewe
  %sigmoid = "zuna.EWE_ACTI"(%act, %lut) {operandSegmentSizes = array<i32: 1, 1, 0>, mode = #zuna.ActiMode_Sigmoid, resultDataType = !uint8, act1DataType = !uint8} : (!ewe, !zuna.node.CfldActLutResult) -> !ewe
  %active = "zuna.EWE_TO_SB"(%sigmoid) {WSBufStartAddr = 4 : ui4, WSBufEndAddr = 7 : ui4, WSBufConsumers = 40 : ui8} : (!ewe) -> !sb
  %hsfl = "zuna.HSFL_CFG"(%active) {RSBufStartAddr = 4 : ui4, RSBufEndAddr = 7 : ui4, sbld_hsfl_r_Count = 3 : ui4} : (!sb) -> !hsflCfg
  %right = "zuna.HSFL_R"(%hsfl) {sizeW = 2 : ui16, fifoSize = 4 : ui16} : (!hsflCfg) -> !strip
  %bottom = "zuna.HSFL_B"(%hsfl) {sizeH = 2 : ui16, fifoSize = 6 : ui16, FifoInitOffset = 9 : ui16} : (!hsflCfg) -> !strip
  %middle = "zuna.HSFL_M"(%hsfl) {firstTileStartW = 1 : ui16, firstTileStartH = 2 : ui16, firstTileEndW = 3 : ui16, firstTileEndH = 4 : ui16, startW = 5 : ui16, startH = 6 : ui16, endW = 7 : ui16, endH = 8 : ui16} : (!hsflCfg) -> !tensor
  %cbldCfg = "zuna.CBLD_CFG"() {ActWorkMode = 4 : ui3, WgtWorkMode = 2 : ui3, Wait_hsfl_r_cbld = 1 : ui1} : () -> !cbldCfg
  %left = "zuna.CBLD_LH"(%cbldCfg, %right) {sizeW = 1 : ui16} : (!cbldCfg, !strip) -> !zuna.node.CbldHistoryResult
  %top = "zuna.CBLD_TH"(%cbldCfg, %bottom) {sizeH = 1 : ui16} : (!cbldCfg, !strip) -> !zuna.node.CbldHistoryResult
  %whole = "zuna.CBLD_FUSE"(%cbldCfg, %active, %left, %top) {paddingValue = -128 : si16, RSBufStartAddr = 4 : ui4, RSBufEndAddr = 7 : ui4} : (!cbldCfg, !sb, !zuna.node.CbldHistoryResult, !zuna.node.CbldHistoryResult) -> !zuna.node.CbldActResult
  %weight = "zuna.CBLD_WT"(%cbldCfg, %filter) {weightMode = #zuna.ConvWeightMode_WgtDW, WgtEarlyStart} : (!cbldCfg, !filter) -> !zuna.node.CbldWTResult
  %conv = "zuna.CONV"(%whole, %weight, %constants) {mode = #zuna.ConvMode_Dw, DwMultiplier = 1 : ui8, stride = #one, padding = #around, dilationRate = #one, resultType = !tensor, actShape = !tensor, ActWorkMode = 4 : ui3, WgtWorkMode = 2 : ui3, Act0Start = 8 : ui12, Wt0Start = 64 : ui12, TileIC = 16 : ui16, Blk0 = 1 : ui4, Blk17 = 5 : ui4} : (!zuna.node.CbldActResult, !zuna.node.CbldWTResult, !zuna.node.CfldConvTablesResult) -> !zuna.node.ConvResult
  %sums = "zuna.CONV_TO_SB"(%conv) {WSBufStartAddr = 8 : ui4, WSBufEndAddr = 15 : ui4, WSBufConsumers = 16 : ui8} : (!zuna.node.ConvResult) -> !sb
  %turned = "zuna.TNPS"(%sums) {RSBufStartAddr = 8 : ui4, RSBufEndAddr = 15 : ui4, WSBufStartAddr = 0 : ui4, WSBufEndAddr = 7 : ui4, WSBufConsumers = 4 : ui8} : (!sb) -> !sb
  %result = "zuna.STE_RESHAPE"(%turned) {inputType = !tensor, RSBufEndAddr = 7 : ui4} : (!sb) -> !reshaped
  %signal = "zuna.wake_up"(%result) {hseId = 5 : ui8} : (!reshaped) -> !zuna.node.HWSemaphoreResult
  %signal2 = "zuna.wake_up"(%result) : (!reshaped) -> !zuna.node.HWSemaphoreResult
  "zuna.flow_indicator"()[^keep, ^resize] {coreId = 0 : ui8, UseLutReload, TileWalkerMode = 2 : ui4} : () -> ()

^resize:
  %resizeCfg = "zuna.SBLD_CFG"() {WSBufEndAddr1 = 3 : ui4, WSBufConsumers1 = 1 : ui8} : () -> !sbldCfg
  %image = "zuna.SBLD_ACT1"(%resizeCfg, %input) : (!sbldCfg, !tensor) -> !sb
  %leftOfImage = "zuna.SBLD_LH"(%resizeCfg, %right) {sizeW = 2 : ui16, SliceTop = 1 : ui16, SliceBottom = 3 : ui16} : (!sbldCfg, !strip) -> !zuna.node.SbldHistoryResult
  %aboveImage = "zuna.SBLD_TH"(%resizeCfg, %bottom) {sizeH = 2 : ui16, SliceLeft = 4 : ui16, SliceRight = 5 : ui16} : (!sbldCfg, !strip) -> !zuna.node.SbldHistoryResult
  %kept = "zuna.SBLD_MH"(%resizeCfg, %middle) : (!sbldCfg, !tensor) -> !sb
  %bilinear = "zuna.SBLD_BL"(%resizeCfg, %places) {operandSegmentSizes = array<i32: 1, 1, 0>, scaleFactorXFP = 0.5 : f64, scaleFactorYFP = 0.5 : f64, scaleLayerStartXLow = 1 : ui32, scaleLayerStartXHigh = 3 : ui32, scaleLayerStartYLow = 4 : ui32, scaleLayerStartYHigh = 2 : ui32, scaleFactorXInt = 5 : ui32, scaleFactorYInt = 6 : ui32, inputHW = #qir.size<height : 8, width : 8>, outputHW = #qir.size<height : 16, width : 16>, alignCorners = false, scaleFactorIDF = true} : (!sbldCfg, !zuna.node.CtrlResult) -> !zuna.node.SbldBLResult
  %resized = "zuna.RESIZE"(%image, %bilinear) {mode = #zuna.PoolMode_Bilinear, RSBufEndAddr = 3 : ui4, WSBufStartAddr = 4 : ui4, WSBufEndAddr = 7 : ui4, WSBufConsumers = 1 : ui8} : (!sb, !zuna.node.SbldBLResult) -> !sb
  %again = "zuna.RESIZE"(%resized) {mode = #zuna.PoolMode_NearestFloor, scaleFactorX = 0.5 : f64, scaleFactorY = 0.0 : f64, outputExtendW = 1 : ui16, RSBufStartAddr = 4 : ui4, RSBufEndAddr = 7 : ui4, WSBufStartAddr = 8 : ui4, WSBufEndAddr = 15 : ui4, WSBufConsumers = 4 : ui8} : (!sb) -> !sb
  %large = "zuna.STE"(%again) {RSBufStartAddr = 8 : ui4, RSBufEndAddr = 15 : ui4} : (!sb) -> !wide
  "zuna.flow_indicator"()[^resize, ^end] {coreId = 0 : ui8, IsLastFlow} : () -> ()

^end:
  return
}
