module @qir.module {
  func.func @graph0(%arg0: !qir.shape<[1x4x4x2x!qir.asymmetric.UInt8], !qir.qscales<{5.000000e-01}>, !qir.qoffsets<{128}>> {qir.link = #qir.iolink<frontend : 0>}, %arg1: !qir.shape<[1x!qir.Boolean]> {qir.link = #qir.iolink<frontend : 1>}) {
    %0 = "qir.const"() {value = #qir.data<value_FEFFFFFF>} : () -> !qir.shape<[1x!qir.symmetric.Int32], !qir.qscales<{1.250000e-01}>>
    %1 = "qir.const"() {value = #qir.data<value_0707>} : () -> !qir.shape<[1x1x1x2x!qir.asymmetric.UInt8], !qir.qscales<{2.500000e-01}>, !qir.qoffsets<{3}>>
    %2 = "qir.Conv2DLayer"(%arg0, %1, %0) {QIR.Meta.HSEID = 7 : ui32, QIR.ResultMeta.0.Factor = 5.000000e-01 : f64, dilationRate = #qir.size<height : 1, width : 1>, padding = #qir.padding<top : 0, right : 0, bottom : 0, left : 0>, stride = #qir.size<height : 1, width : 1>} : (!qir.shape<[1x4x4x2x!qir.asymmetric.UInt8], !qir.qscales<{5.000000e-01}>, !qir.qoffsets<{128}>>, !qir.shape<[1x1x1x2x!qir.asymmetric.UInt8], !qir.qscales<{2.500000e-01}>, !qir.qoffsets<{3}>>, !qir.shape<[1x!qir.symmetric.Int32], !qir.qscales<{1.250000e-01}>>) -> !qir.shape<[1x4x4x1x!qir.asymmetric.UInt8], !qir.qscales<{1.500000e+00}>, !qir.qoffsets<{0}>>
    %3 = "qir.IfLayer"(%arg1, %2) {else = @else2, then = @then1} : (!qir.shape<[1x!qir.Boolean]>, !qir.shape<[1x4x4x1x!qir.asymmetric.UInt8], !qir.qscales<{1.500000e+00}>, !qir.qoffsets<{0}>>) -> !qir.shape<[1x4x4x1x!qir.asymmetric.UInt8], !qir.qscales<{1.500000e+00}>, !qir.qoffsets<{0}>>
    "qir.OutputLayer"(%3) {link = #qir.iolink<frontend : 0>} : (!qir.shape<[1x4x4x1x!qir.asymmetric.UInt8], !qir.qscales<{1.500000e+00}>, !qir.qoffsets<{0}>>) -> ()
    return
  }
  func.func @then1(%arg0: !qir.shape<[1x4x4x1x!qir.asymmetric.UInt8], !qir.qscales<{1.500000e+00}>, !qir.qoffsets<{0}>> {qir.link = #qir.iolink<internal : 4294967296>}) {
    %0 = "qir.ReLULayer"(%arg0) : (!qir.shape<[1x4x4x1x!qir.asymmetric.UInt8], !qir.qscales<{1.500000e+00}>, !qir.qoffsets<{0}>>) -> !qir.shape<[1x4x4x1x!qir.asymmetric.UInt8], !qir.qscales<{1.500000e+00}>, !qir.qoffsets<{0}>>
    "qir.OutputLayer"(%0) {link = #qir.iolink<internal : 4294967296>} : (!qir.shape<[1x4x4x1x!qir.asymmetric.UInt8], !qir.qscales<{1.500000e+00}>, !qir.qoffsets<{0}>>) -> ()
    return
  }
  func.func @else2(%arg0: !qir.shape<[1x4x4x1x!qir.asymmetric.UInt8], !qir.qscales<{1.500000e+00}>, !qir.qoffsets<{0}>> {qir.link = #qir.iolink<internal : 4294967296>}) {
    %0 = "qir.TanhLayer"(%arg0) : (!qir.shape<[1x4x4x1x!qir.asymmetric.UInt8], !qir.qscales<{1.500000e+00}>, !qir.qoffsets<{0}>>) -> !qir.shape<[1x4x4x1x!qir.asymmetric.UInt8], !qir.qscales<{1.500000e+00}>, !qir.qoffsets<{0}>>
    "qir.OutputLayer"(%0) {link = #qir.iolink<internal : 4294967296>} : (!qir.shape<[1x4x4x1x!qir.asymmetric.UInt8], !qir.qscales<{1.500000e+00}>, !qir.qoffsets<{0}>>) -> ()
    return
  }
}
