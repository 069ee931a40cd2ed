// Three flows whose engines wait for each other. The first flow computes factors, the second one a
// filter. The third one multiplies the input by the factors, applies a slope to negative values,
// and convolves the result with the filter, tile by tile from top to bottom.

!tensor = !qir.shape<[1x8x8x16x!qir.Float16]>
!pixel = !qir.shape<[1x1x1x16x!qir.Float16]>
!filter = !qir.shape<[16x1x1x16x!qir.Float16]>
!strip = !qir.shape<[1x2x8x16x!qir.Float16]>
!table = !qir.shape<[16x!qir.Float16]>
!addends = !qir.shape<[16x!qir.Float32]>
!half = !qir.Float16
!sb = !zuna.node.SharedBuffer
!ewe = !zuna.node.EweInternalResult
!sbldCfg = !zuna.node.SbldCfgResult
!cbldCfg = !zuna.node.CbldCfgResult
!cfldCfg = !zuna.node.CfldCfgResult
#one = #qir.size<height : 1, width : 1>
#nothing = #qir.padding<top : 0, right : 0, bottom : 0, left : 0>
#bytes = #qir.data<value_00>

func.func @main() {
  %input = "zuna.input_tensor"() {iolink = #qir.iolink<frontend : 0>} : () -> !tensor
  %weights = "zuna.input_tensor"() {iolink = #qir.iolink<frontend : 1>} : () -> !filter
  %slopes = "zuna.prelu_mul_const"() {preluInputType = !tensor, alphaType = !table, alpha = #bytes, preluOutputType = !tensor} : () -> !table
  %addends = "zuna.conv_add"() {mode = #zuna.ConvMode_Conv, bias = #bytes, weightType = !filter, convInputType = !tensor, convOutputType = !tensor} : () -> !addends
  "zuna.br"() [^factors] : () -> ()

^factors:
  %cfg = "zuna.SBLD_CFG"() : () -> !sbldCfg
  %image = "zuna.SBLD_ACT1"(%cfg, %input) : (!sbldCfg, !tensor) -> !sb
  %mean = "zuna.POOL"(%image) {mode = #zuna.PoolMode_Avg, stride = #one, padding = #nothing, filterShape = #qir.size<height : 8, width : 8>, offset = 0 : i8, globalPooling = true, PoolFp16Subamt = 3 : ui5, PoolFp16Lsh = 5 : ui5} : (!sb) -> !sb
  %factors = "zuna.STE"(%mean) : (!sb) -> !pixel
  "zuna.flow_indicator"()[^factors, ^copy] {coreId = 0 : ui8} : () -> ()

^copy:
  %cfg2 = "zuna.SBLD_CFG"() : () -> !sbldCfg
  %loaded = "zuna.SBLD_ACT1"(%cfg2, %weights) : (!sbldCfg, !filter) -> !sb
  %filter = "zuna.STE"(%loaded) : (!sb) -> !filter
  "zuna.flow_indicator"()[^copy, ^convolve] {coreId = 0 : ui8} : () -> ()

^convolve:
  %tables = "zuna.CFLD_CFG"() {oc = 16 : ui32} : () -> !cfldCfg
  %scales = "zuna.CFLD_BN"(%tables, %factors) : (!cfldCfg, !pixel) -> !ewe
  %slope = "zuna.CFLD_PRELU"(%tables, %slopes) : (!cfldCfg, !table) -> !zuna.node.CfldPreluResult
  %more = "zuna.CFLD_CFG"() {oc = 16 : ui32} : () -> !cfldCfg
  %sums = "zuna.cfld_conv_tables"(%more, %addends) {operandSegmentSizes = array<i32: 1, 1, 0, 0, 0>} : (!cfldCfg, !addends) -> !zuna.node.CfldConvTablesResult
  %cfg3 = "zuna.SBLD_CFG"() : () -> !sbldCfg
  %again = "zuna.SBLD_ACT1"(%cfg3, %input) : (!sbldCfg, !tensor) -> !sb
  %act = "zuna.SB_TO_EWE_ACT1"(%again) : (!sb) -> !ewe
  %scaled = "zuna.EWE_ELW"(%act, %scales) {mode = #zuna.ElwMode_ELW_Mul, resultDataType = !half, act1DataType = !half, act2DataType = !half} : (!ewe, !ewe) -> !ewe
  %bent = "zuna.EWE_ACTI"(%scaled, %slope) {operandSegmentSizes = array<i32: 1, 0, 1>, mode = #zuna.ActiMode_Prelu, resultDataType = !half, act1DataType = !half} : (!ewe, !zuna.node.CfldPreluResult) -> !ewe
  %active = "zuna.EWE_TO_SB"(%bent) : (!ewe) -> !sb
  %hsfl = "zuna.HSFL_CFG"(%active) : (!sb) -> !zuna.node.HsflCfgResult
  %bottom = "zuna.HSFL_B"(%hsfl) {sizeH = 2 : ui16, fifoSize = 6 : ui16} : (!zuna.node.HsflCfgResult) -> !strip
  %above = "zuna.SBLD_TH"(%cfg3, %bottom) {sizeH = 2 : ui16} : (!sbldCfg, !strip) -> !zuna.node.SbldHistoryResult
  %cbldCfg = "zuna.CBLD_CFG"() : () -> !cbldCfg
  %top = "zuna.CBLD_TH"(%cbldCfg, %bottom) {sizeH = 2 : ui16} : (!cbldCfg, !strip) -> !zuna.node.CbldHistoryResult
  %whole = "zuna.CBLD_FUSE"(%cbldCfg, %active, %top) {paddingValue = 0 : si16} : (!cbldCfg, !sb, !zuna.node.CbldHistoryResult) -> !zuna.node.CbldActResult
  %weight = "zuna.CBLD_WT"(%cbldCfg, %filter) {weightMode = #zuna.ConvWeightMode_WgtDynamicConv} : (!cbldCfg, !filter) -> !zuna.node.CbldWTResult
  %conv = "zuna.CONV"(%whole, %weight, %sums) {mode = #zuna.ConvMode_Conv, stride = #one, padding = #nothing, dilationRate = #one, resultType = !tensor, actShape = !tensor} : (!zuna.node.CbldActResult, !zuna.node.CbldWTResult, !zuna.node.CfldConvTablesResult) -> !zuna.node.ConvResult
  %stored = "zuna.CONV_TO_SB"(%conv) : (!zuna.node.ConvResult) -> !sb
  %result = "zuna.STE"(%stored) : (!sb) -> !tensor
  %reshaped = "zuna.STE_RESHAPE"(%stored) {inputType = !tensor} : (!sb) -> !qir.shape<[1x16x4x16x!qir.Float16]>
  "zuna.flow_indicator"()[^convolve, ^end] {coreId = 0 : ui8, IsLastFlow, TileWalkerMode = 1 : ui4} : () -> ()

^end:
  return
}
