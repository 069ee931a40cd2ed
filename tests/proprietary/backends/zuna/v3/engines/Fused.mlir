// A convolution, a sum of its result and a second tensor, and a pool, all in one flow. Only the
// last result leaves the chip.

!tensor = !qir.shape<[1x8x8x16x!qir.Float16]>
!pooled = !qir.shape<[1x4x4x16x!qir.Float16]>
!filter = !qir.shape<[16x1x1x16x!qir.Float16]>
!half = !qir.Float16
!sb = !zuna.node.SharedBuffer
!ewe = !zuna.node.EweInternalResult
#one = #qir.size<height : 1, width : 1>
#two = #qir.size<height : 2, width : 2>
#nothing = #qir.padding<top : 0, right : 0, bottom : 0, left : 0>

func.func @main() {
  %input = "zuna.input_tensor"() {iolink = #qir.iolink<frontend : 0>} : () -> !tensor
  %other = "zuna.input_tensor"() {iolink = #qir.iolink<frontend : 1>} : () -> !tensor
  %filter = "zuna.const_tensor"() {value = #qir.data<value_00>} : () -> !filter
  "zuna.br"() [^flow] : () -> ()

^flow:
  %cfg = "zuna.CBLD_CFG"() : () -> !zuna.node.CbldCfgResult
  %act = "zuna.CBLD_ACT"(%cfg, %input) {paddingValue = 0 : si16} : (!zuna.node.CbldCfgResult, !tensor) -> !zuna.node.CbldActResult
  %weight = "zuna.CBLD_WT"(%cfg, %filter) {weightMode = #zuna.ConvWeightMode_Wgt1OC} : (!zuna.node.CbldCfgResult, !filter) -> !zuna.node.CbldWTResult
  %conv = "zuna.CONV"(%act, %weight) {mode = #zuna.ConvMode_Conv, stride = #one, padding = #nothing, dilationRate = #one, resultType = !tensor, actShape = !tensor} : (!zuna.node.CbldActResult, !zuna.node.CbldWTResult) -> !zuna.node.ConvResult
  %convolved = "zuna.CONV_TO_SB"(%conv) {WSBufStartAddr = 0 : ui4, WSBufEndAddr = 3 : ui4, WSBufConsumers = 2 : ui8} : (!zuna.node.ConvResult) -> !sb
  %sbldCfg = "zuna.SBLD_CFG"() {WSBufStartAddr2 = 4 : ui4, WSBufEndAddr2 = 7 : ui4, WSBufConsumers2 = 2 : ui8} : () -> !zuna.node.SbldCfgResult
  %loaded = "zuna.SBLD_ACT2"(%sbldCfg, %other) : (!zuna.node.SbldCfgResult, !tensor) -> !sb
  %first = "zuna.SB_TO_EWE_ACT1"(%convolved) {RSBufStartAddr = 0 : ui4, RSBufEndAddr = 3 : ui4} : (!sb) -> !ewe
  %second = "zuna.SB_TO_EWE_ACT2"(%loaded) {RSBufStartAddr = 4 : ui4, RSBufEndAddr = 7 : ui4} : (!sb) -> !ewe
  %sum = "zuna.EWE_ELW"(%first, %second) {mode = #zuna.ElwMode_ELW_Add, resultDataType = !half, act1DataType = !half, act2DataType = !half} : (!ewe, !ewe) -> !ewe
  %added = "zuna.EWE_TO_SB"(%sum) {WSBufStartAddr = 8 : ui4, WSBufEndAddr = 15 : ui4, WSBufConsumers = 1 : ui8} : (!ewe) -> !sb
  %largest = "zuna.POOL"(%added) {mode = #zuna.PoolMode_Max, stride = #two, padding = #nothing, filterShape = #two, offset = 0 : i8, globalPooling = false, RSBufStartAddr = 8 : ui4, RSBufEndAddr = 15 : ui4, WSBufStartAddr = 0 : ui4, WSBufEndAddr = 3 : ui4, WSBufConsumers = 4 : ui8} : (!sb) -> !sb
  %result = "zuna.STE"(%largest) {RSBufStartAddr = 0 : ui4, RSBufEndAddr = 3 : ui4} : (!sb) -> !pooled
  "zuna.flow_indicator"()[^flow, ^end] {coreId = 0 : ui8, IsLastFlow, ActN = 1 : ui16, ActH = 8 : ui16, ActW = 8 : ui16, ActC = 16 : ui16, DataType = 3 : ui3, DataTcEn = 1 : ui1} : () -> ()

^end:
  return
}
