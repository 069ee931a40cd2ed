// The means of windows of 3 x 3 pixels, and the mean of the whole image.

!input = !qir.shape<[1x9x9x16x!qir.asymmetric.UInt8], !qir.qscales<{5.000000e-01}>, !qir.qoffsets<{128}>>
!output = !qir.shape<[1x4x4x16x!qir.asymmetric.UInt8], !qir.qscales<{5.000000e-01}>, !qir.qoffsets<{128}>>
!pixel = !qir.shape<[1x1x1x16x!qir.asymmetric.UInt8], !qir.qscales<{5.000000e-01}>, !qir.qoffsets<{128}>>
!sb = !zuna.node.SharedBuffer
#nothing = #qir.padding<top : 0, right : 0, bottom : 0, left : 0>

func.func @main() {
  %input = "zuna.input_tensor"() {iolink = #qir.iolink<frontend : 0>} : () -> !input
  "zuna.br"() [^windows] : () -> ()

^windows:
  %cfg = "zuna.SBLD_CFG"() {WSBufStartAddr1 = 0 : ui4, WSBufEndAddr1 = 3 : ui4, WSBufConsumers1 = 1 : ui8} : () -> !zuna.node.SbldCfgResult
  %loaded = "zuna.SBLD_ACT1"(%cfg, %input) : (!zuna.node.SbldCfgResult, !input) -> !sb
  %mean = "zuna.POOL"(%loaded) {mode = #zuna.PoolMode_Avg, stride = #qir.size<height : 2, width : 2>, padding = #nothing, filterShape = #qir.size<height : 3, width : 3>, offset = -128 : i8, globalPooling = false, RSBufStartAddr = 0 : ui4, RSBufEndAddr = 3 : ui4, WSBufStartAddr = 4 : ui4, WSBufEndAddr = 15 : ui4, WSBufConsumers = 4 : ui8} : (!sb) -> !sb
  %result = "zuna.STE"(%mean) {RSBufStartAddr = 4 : ui4, RSBufEndAddr = 15 : ui4} : (!sb) -> !output
  "zuna.flow_indicator"()[^windows, ^whole] {coreId = 0 : ui8, ActN = 1 : ui16, ActH = 9 : ui16, ActW = 9 : ui16, ActC = 16 : ui16, DataType = 2 : ui3} : () -> ()

^whole:
  %cfg2 = "zuna.SBLD_CFG"() {WSBufStartAddr1 = 0 : ui4, WSBufEndAddr1 = 3 : ui4, WSBufConsumers1 = 1 : ui8} : () -> !zuna.node.SbldCfgResult
  %loaded2 = "zuna.SBLD_ACT1"(%cfg2, %input) : (!zuna.node.SbldCfgResult, !input) -> !sb
  %mean2 = "zuna.POOL"(%loaded2) {mode = #zuna.PoolMode_Avg, stride = #qir.size<height : 1, width : 1>, padding = #nothing, filterShape = #qir.size<height : 9, width : 9>, offset = -128 : i8, globalPooling = true, PoolRecip_31_0 = 848388608 : ui32, PoolRecip_35_32 = 0 : ui4, RSBufStartAddr = 0 : ui4, RSBufEndAddr = 3 : ui4, WSBufStartAddr = 4 : ui4, WSBufEndAddr = 15 : ui4, WSBufConsumers = 4 : ui8} : (!sb) -> !sb
  %result2 = "zuna.STE"(%mean2) {RSBufStartAddr = 4 : ui4, RSBufEndAddr = 15 : ui4} : (!sb) -> !pixel
  "zuna.flow_indicator"()[^whole, ^end] {coreId = 0 : ui8, IsLastFlow, ActN = 1 : ui16, ActH = 9 : ui16, ActW = 9 : ui16, ActC = 16 : ui16, DataType = 2 : ui3} : () -> ()

^end:
  return
}
