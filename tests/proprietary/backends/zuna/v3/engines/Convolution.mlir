// A convolution of 1 x 4 x 4 x 16 by 16 filters of 3 x 3, whose result is stored. Then the same one
// again, with a ReLU that takes the result directly from the convolution engine.

!input = !qir.shape<[1x4x4x16x!qir.symmetric.Int8], !qir.qscales<{6.250000e-02}>>
!filter = !qir.shape<[16x3x3x16x!qir.symmetric.Int8], !qir.qscales<{3.125000e-02}>>
!output = !qir.shape<[1x4x4x16x!qir.symmetric.Int8], !qir.qscales<{1.250000e-01}>>
!addends = !qir.shape<[16x!qir.Int32]>
!int8 = !qir.symmetric.Int8
#one = #qir.size<height : 1, width : 1>
#padding = #qir.padding<top : 1, right : 1, bottom : 1, left : 1>
#bytes = #qir.data<value_00>

func.func @main() {
  %input = "zuna.input_tensor"() {iolink = #qir.iolink<frontend : 0>} : () -> !input
  %filter = "zuna.const_tensor"() {value = #bytes} : () -> !filter
  %addends = "zuna.conv_add_const"() {mode = #zuna.ConvMode_Conv, weight = #bytes, bias = #bytes, weightType = !filter, convInputType = !input, convOutputType = !output} : () -> !addends
  "zuna.br"() [^convolution] : () -> ()

^convolution:
  %tablesCfg = "zuna.CFLD_CFG"() {oc = 16 : ui32} : () -> !zuna.node.CfldCfgResult
  %tables = "zuna.cfld_conv_tables"(%tablesCfg, %addends) {operandSegmentSizes = array<i32: 1, 1, 0, 0, 0>} : (!zuna.node.CfldCfgResult, !addends) -> !zuna.node.CfldConvTablesResult
  %cfg = "zuna.CBLD_CFG"() : () -> !zuna.node.CbldCfgResult
  %act = "zuna.CBLD_ACT"(%cfg, %input) {paddingValue = 0 : si16} : (!zuna.node.CbldCfgResult, !input) -> !zuna.node.CbldActResult
  %weight = "zuna.CBLD_WT"(%cfg, %filter) {weightMode = #zuna.ConvWeightMode_Wgt1OC} : (!zuna.node.CbldCfgResult, !filter) -> !zuna.node.CbldWTResult
  %conv = "zuna.CONV"(%act, %weight, %tables) {mode = #zuna.ConvMode_Conv, stride = #one, padding = #padding, dilationRate = #one, resultType = !output, actShape = !input} : (!zuna.node.CbldActResult, !zuna.node.CbldWTResult, !zuna.node.CfldConvTablesResult) -> !zuna.node.ConvResult
  %sb = "zuna.CONV_TO_SB"(%conv) {WSBufStartAddr = 0 : ui4, WSBufEndAddr = 7 : ui4, WSBufConsumers = 4 : ui8} : (!zuna.node.ConvResult) -> !zuna.node.SharedBuffer
  %result = "zuna.STE"(%sb) {RSBufStartAddr = 0 : ui4, RSBufEndAddr = 7 : ui4} : (!zuna.node.SharedBuffer) -> !output
  "zuna.flow_indicator"()[^convolution, ^relu] {coreId = 0 : ui8, ActN = 1 : ui16, ActH = 4 : ui16, ActW = 4 : ui16, ActC = 16 : ui16, DataTcEn = 1 : ui1} : () -> ()

^relu:
  %cfg2 = "zuna.CBLD_CFG"() : () -> !zuna.node.CbldCfgResult
  %act2 = "zuna.CBLD_ACT"(%cfg2, %input) {paddingValue = 0 : si16} : (!zuna.node.CbldCfgResult, !input) -> !zuna.node.CbldActResult
  %weight2 = "zuna.CBLD_WT"(%cfg2, %filter) {weightMode = #zuna.ConvWeightMode_Wgt1OC} : (!zuna.node.CbldCfgResult, !filter) -> !zuna.node.CbldWTResult
  %conv2 = "zuna.CONV"(%act2, %weight2) {mode = #zuna.ConvMode_Conv, stride = #one, padding = #padding, dilationRate = #one, resultType = !output, actShape = !input} : (!zuna.node.CbldActResult, !zuna.node.CbldWTResult) -> !zuna.node.ConvResult
  %sb2 = "zuna.CONV_TO_SB"(%conv2) {IsDirectLink} : (!zuna.node.ConvResult) -> !zuna.node.SharedBuffer
  %ewe = "zuna.SB_TO_EWE_ACT1"(%sb2) {RSBufStartAddr = 0 : ui4, RSBufEndAddr = 15 : ui4} : (!zuna.node.SharedBuffer) -> !zuna.node.EweInternalResult
  %relu = "zuna.EWE_ACTI"(%ewe) {operandSegmentSizes = array<i32: 1, 0, 0>, mode = #zuna.ActiMode_Relu, resultDataType = !int8, act1DataType = !int8, realMax = 15.875 : f32, realMin = 0.0 : f32, realMultiplier1 = 1.0 : f32, input1Offset = 0 : si32, outputOffset = 0 : si32, input1Scale = 0.125 : f32, EnableActRqu} : (!zuna.node.EweInternalResult) -> !zuna.node.EweInternalResult
  %sb3 = "zuna.EWE_TO_SB"(%relu) {WSBufStartAddr = 0 : ui4, WSBufEndAddr = 15 : ui4, WSBufConsumers = 4 : ui8} : (!zuna.node.EweInternalResult) -> !zuna.node.SharedBuffer
  %result2 = "zuna.STE"(%sb3) {RSBufStartAddr = 0 : ui4, RSBufEndAddr = 15 : ui4} : (!zuna.node.SharedBuffer) -> !output
  "zuna.flow_indicator"()[^relu, ^end] {coreId = 0 : ui8, IsLastFlow, ActN = 1 : ui16, ActH = 4 : ui16, ActW = 4 : ui16, ActC = 16 : ui16, DataTcEn = 1 : ui1} : () -> ()

^end:
  return
}
