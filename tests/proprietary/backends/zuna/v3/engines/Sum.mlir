// a + b, where b has the larger scale, so that it becomes the first operand.

!a = !qir.shape<[1x8x8x16x!qir.asymmetric.Int8], !qir.qscales<{2.500000e-01}>, !qir.qoffsets<{3}>>
!b = !qir.shape<[1x8x8x16x!qir.asymmetric.Int8], !qir.qscales<{1.000000e+00}>, !qir.qoffsets<{-4}>>
!output = !qir.shape<[1x8x8x16x!qir.asymmetric.Int8], !qir.qscales<{1.000000e+00}>, !qir.qoffsets<{5}>>
!int8 = !qir.asymmetric.Int8
!sb = !zuna.node.SharedBuffer
!ewe = !zuna.node.EweInternalResult

func.func @main() {
  %a = "zuna.input_tensor"() {iolink = #qir.iolink<frontend : 0>} : () -> !a
  %b = "zuna.input_tensor"() {iolink = #qir.iolink<frontend : 1>} : () -> !b
  "zuna.br"() [^sum] : () -> ()

^sum:
  %cfg = "zuna.SBLD_CFG"() {WSBufStartAddr1 = 0 : ui4, WSBufEndAddr1 = 1 : ui4, WSBufConsumers1 = 2 : ui8, WSBufStartAddr2 = 2 : ui4, WSBufEndAddr2 = 3 : ui4, WSBufConsumers2 = 2 : ui8} : () -> !zuna.node.SbldCfgResult
  %loadedA = "zuna.SBLD_ACT1"(%cfg, %a) : (!zuna.node.SbldCfgResult, !a) -> !sb
  %loadedB = "zuna.SBLD_ACT2"(%cfg, %b) : (!zuna.node.SbldCfgResult, !b) -> !sb
  %first = "zuna.SB_TO_EWE_ACT1"(%loadedA) {RSBufStartAddr = 0 : ui4, RSBufEndAddr = 1 : ui4} : (!sb) -> !ewe
  %second = "zuna.SB_TO_EWE_ACT2"(%loadedB) {RSBufStartAddr = 2 : ui4, RSBufEndAddr = 3 : ui4} : (!sb) -> !ewe
  %sum = "zuna.EWE_ELW"(%first, %second) {mode = #zuna.ElwMode_ELW_Add, resultDataType = !int8, act1DataType = !int8, act2DataType = !int8, realMultiplier1 = 0.25 : f32, realMultiplier2 = 1.0 : f32, input1Offset = 3 : si32, input2Offset = -4 : si32, outputOffset = 5 : si32} : (!ewe, !ewe) -> !ewe
  %stored = "zuna.EWE_TO_SB"(%sum) {WSBufStartAddr = 4 : ui4, WSBufEndAddr = 15 : ui4, WSBufConsumers = 4 : ui8} : (!ewe) -> !sb
  %result = "zuna.STE"(%stored) {RSBufStartAddr = 4 : ui4, RSBufEndAddr = 15 : ui4} : (!sb) -> !output
  "zuna.flow_indicator"()[^sum, ^end] {coreId = 0 : ui8, IsLastFlow, ActN = 1 : ui16, ActH = 8 : ui16, ActW = 8 : ui16, ActC = 16 : ui16, DataType = 2 : ui3, DataTcEn = 1 : ui1} : () -> ()

^end:
  return
}
