// The operations of the `zuna` dialect: ZUNA 3.0's engines, tensors in memory, and signals between
// the accelerator's cores.
//
// The engines have the names of the accelerator's commands:
//
//   SBLD  loads tensors into the share buffer, through which engines pass tensors to each other
//   CBLD  loads the input and the filter of a convolution into the convolution buffer
//   CFLD  loads tables of constants
//   CONV  computes convolutions
//   EWE   computes element-wise operations and activations
//   POOL  pools and resizes
//   TNPS  exchanges columns and channels
//   HSFL  keeps parts of a tile in memory for later tiles; it is called the shuffler
//   STE   stores results in memory
//
// An operation such as `zuna.SBLD_CFG` configures an engine. Most operations that use its result,
// such as `zuna.SBLD_ACT1`, each stand for one more command of this engine.

#ifndef MLIR_ZUNA_OPS
#define MLIR_ZUNA_OPS

include "qir/mlir/Constraints.td"
include "proprietary/backends/zuna/v3/dialect/Interfaces.td"

def ZUNA_Dialect : Dialect {
  let name = "zuna";
  let cppNamespace = "::mlir::zuna::V3_0";
  let usePropertiesForAttributes = 0;
}

class ZUNA_Op<string mnemonic, list<Trait> traits = []> : Op<ZUNA_Dialect, mnemonic, traits>;

//===-- Values and attributes --===//

// The type of a value that one engine passes to another inside of the accelerator.
class ZUNA_Node<string kind>
    : Type<CPred<"::mlir::zuna::V3_0::IsNode($_self, ::mlir::zuna::V3_0::NodeKind::" # kind # ")">,
           "ZUNA hardware node", "::mlir::zuna::V3_0::NodeType"> {
  string nodeKind = kind;
}
// A builder that doesn't take the type of the result, since the result can only be this node.
class NodeBuilder<ZUNA_Node node, dag parameters, string names>
    : OpBuilder<parameters, "build($_builder, $_state, "
                            "$_builder.getType<NodeType>(NodeKind::" # node.nodeKind # ")"
                            # names # ");">;

def ZUNA_SharedBuffer : ZUNA_Node<"SharedBuffer">;
def ZUNA_CfldCfgResult : ZUNA_Node<"CfldCfgResult">;
def ZUNA_CfldConvTablesResult : ZUNA_Node<"CfldConvTablesResult">;
def ZUNA_CfldActLutResult : ZUNA_Node<"CfldActLutResult">;
def ZUNA_CfldPreluResult : ZUNA_Node<"CfldPreluResult">;
def ZUNA_CbldCfgResult : ZUNA_Node<"CbldCfgResult">;
def ZUNA_CbldActResult : ZUNA_Node<"CbldActResult">;
def ZUNA_CbldWTResult : ZUNA_Node<"CbldWTResult">;
def ZUNA_CbldHistoryResult : ZUNA_Node<"CbldHistoryResult">;
def ZUNA_ConvResult : ZUNA_Node<"ConvResult">;
def ZUNA_CtrlResult : ZUNA_Node<"CtrlResult">;
def ZUNA_SbldCfgResult : ZUNA_Node<"SbldCfgResult">;
def ZUNA_SbldBLResult : ZUNA_Node<"SbldBLResult">;
def ZUNA_SbldHistoryResult : ZUNA_Node<"SbldHistoryResult">;
def ZUNA_EweInternalResult : ZUNA_Node<"EweInternalResult">;
def ZUNA_HsflCfgResult : ZUNA_Node<"HsflCfgResult">;
def ZUNA_HWSemaphoreResult : ZUNA_Node<"HWSemaphoreResult">;

def ZUNA_EWEAct1Type : AnyTypeOf<[ZUNA_ConvResult, ZUNA_EweInternalResult], "ZUNA_EWEAct1Type">;

class ZUNA_ModeAttr<string mode>
    : Attr<CPred<"::llvm::isa<::mlir::zuna::V3_0::" # mode # "Attr>($_self)">,
           "ZUNA " # mode # " attribute"> {
  let storageType = "::mlir::zuna::V3_0::" # mode # "Attr";
  let returnType = "::mlir::zuna::V3_0::" # mode;
  let convertFromStorage = "$_self.getValue()";
  let constBuilderCall = "::mlir::zuna::V3_0::" # mode # "Attr::get($_builder.getContext(), $0)";
}
def ZUNA_ActLutModeAttr : ZUNA_ModeAttr<"ActLutMode">;
def ZUNA_ConvModeAttr : ZUNA_ModeAttr<"ConvMode">;
def ZUNA_ConvWeightModeAttr : ZUNA_ModeAttr<"ConvWeightMode">;
def ZUNA_ActiModeAttr : ZUNA_ModeAttr<"ActiMode">;
def ZUNA_ElwModeAttr : ZUNA_ModeAttr<"ElwMode">;
def ZUNA_PoolModeAttr : ZUNA_ModeAttr<"PoolMode">;

def ZUNA_Conv3DInfo : Attr<CPred<"::llvm::isa<::mlir::zuna::V3_0::Conv3DInfo>($_self)">,
                           "DictionaryAttr with field(s): 'input_depth', 'filter_depth', "
                           "'pad_front', 'pad_back' (each field having its own constraints)"> {
  let storageType = "::mlir::zuna::V3_0::Conv3DInfo";
  let returnType = "::mlir::zuna::V3_0::Conv3DInfo";
  let convertFromStorage = "$_self";
}

//===-- Interfaces whose methods an operation defines itself --===//

def Encoding : DeclareOpInterfaceMethods<EncodingInterface>;
def TileStep : DeclareOpInterfaceMethods<TileStepInterface>;
def Dependency : DeclareOpInterfaceMethods<DependencyInterface>;
def BufferCMode : DeclareOpInterfaceMethods<BufferCModeInterface>;
class DramBuffer<list<string> methods> : DeclareOpInterfaceMethods<DramBufferInterface, methods>;
class TensorView<list<string> methods> : DeclareOpInterfaceMethods<TensorViewInterface, methods>;

//===-- Loaders --===//

// Configures a loader.
class ZUNA_ConfigurationOp<string mnemonic, ZUNA_Node configuration, list<Trait> traits>
    : ZUNA_Op<mnemonic, !listconcat([CfgProducerInterface], traits)> {
  let results = (outs configuration:$result);
  let builders = [NodeBuilder<configuration, (ins), "">];
}
// Loads a tensor from memory.
class ZUNA_LoaderOp<string mnemonic, ZUNA_Node configuration, ZUNA_Node loaded, list<Trait> traits>
    : ZUNA_Op<mnemonic, !listconcat([CfgConsumerInterface], traits)> {
  let arguments = (ins configuration:$cfg, QIR_Shape:$input);
  let results = (outs loaded:$result);
  let builders = [
    NodeBuilder<loaded, (ins "::mlir::Value":$cfg, "::mlir::Value":$input), ", cfg, input">
  ];
}
// Loads what the shuffler has kept of earlier tiles: the rows above a tile (TH, with `sizeH`) or
// the columns to the left of it (LH, with `sizeW`).
class ZUNA_HistoryLoaderOp<string mnemonic, ZUNA_Node configuration, ZUNA_Node loaded, dag size,
                           list<Trait> traits = []>
    : ZUNA_LoaderOp<mnemonic, configuration, loaded, traits> {
  let arguments = !con((ins configuration:$cfg, QIR_Shape:$input), size);
  let builders = [
    NodeBuilder<loaded, (ins "::mlir::Value":$cfg, "::mlir::Value":$input, "uint16_t":$size),
                ", cfg, input, size">
  ];
}

//===-- SBLD: into the share buffer --===//

def ZUNA_SbldCfgOp
    : ZUNA_ConfigurationOp<"SBLD_CFG", ZUNA_SbldCfgResult, [Dependency, Encoding, TileStep]>;
def ZUNA_SbldAct1Op : ZUNA_LoaderOp<"SBLD_ACT1", ZUNA_SbldCfgResult, ZUNA_SharedBuffer,
                                    [BufferCMode, TileStep]>;
def ZUNA_SbldAct2Op : ZUNA_LoaderOp<"SBLD_ACT2", ZUNA_SbldCfgResult, ZUNA_SharedBuffer,
                                    [BufferCMode, TileStep]> {
  let arguments = (ins ZUNA_SbldCfgResult:$cfg, QIR_Shape:$input,
                       OptionalAttr<UnitAttr>:$enableCBroadcast);
  let builders = [
    NodeBuilder<ZUNA_SharedBuffer, (ins "::mlir::Value":$cfg, "::mlir::Value":$input,
                                        CArg<"::mlir::UnitAttr", "{}">:$enableCBroadcast),
                ", cfg, input, enableCBroadcast">
  ];
  let hasCanonicalizer = 1;
}
class ZUNA_SbldHistoryOp<string mnemonic, dag size, list<Trait> traits = []>
    : ZUNA_HistoryLoaderOp<mnemonic, ZUNA_SbldCfgResult, ZUNA_SbldHistoryResult, size, traits>;
def ZUNA_SbldThOp : ZUNA_SbldHistoryOp<"SBLD_TH", (ins UI16Attr:$sizeH), [Dependency]>;
def ZUNA_SbldThSwOp : ZUNA_SbldHistoryOp<"SBLD_TH_SW", (ins UI16Attr:$sizeH)>;
def ZUNA_SbldLhOp : ZUNA_SbldHistoryOp<"SBLD_LH", (ins UI16Attr:$sizeW), [Dependency]>;
def ZUNA_SbldLhSwOp : ZUNA_SbldHistoryOp<"SBLD_LH_SW", (ins UI16Attr:$sizeW)>;
// Loads the tensor that a `zuna.HSFL_M` has kept.
def ZUNA_SbldMhOp : ZUNA_Op<"SBLD_MH", [CfgConsumerInterface, Dependency]> {
  let arguments = (ins ZUNA_SbldCfgResult:$cfg, QIR_Shape:$input,
                       Variadic<ZUNA_SbldHistoryResult>:$history);
  let results = (outs ZUNA_SharedBuffer:$result);
  let builders = [
    NodeBuilder<ZUNA_SharedBuffer, (ins "::mlir::Value":$cfg, "::mlir::Value":$input,
                                        "::mlir::ValueRange":$history), ", cfg, input, history">
  ];
}
// Tells a `zuna.RESIZE` which pixels of its input to read. Column c of the result comes from column
// start + c * scale. Starts and scales are fixed-point numbers in 2^-23 of a column or row. With
// `scaleFactorIDF`, the integers are the numbers of registers instead, which `ctrlX` and `ctrlY`
// compute when the network runs.
def ZUNA_SbldBlOp : ZUNA_Op<"SBLD_BL", [CfgConsumerInterface, AttrSizedOperandSegments]> {
  let arguments = (ins ZUNA_SbldCfgResult:$cfg,
    F64Attr:$scaleFactorXFP, F64Attr:$scaleFactorYFP,
    UI32Attr:$scaleLayerStartXLow, UI32Attr:$scaleLayerStartXHigh,
    UI32Attr:$scaleLayerStartYLow, UI32Attr:$scaleLayerStartYHigh,
    UI32Attr:$scaleFactorXInt, UI32Attr:$scaleFactorYInt,
    QIR_NNSizeAttr:$inputHW, QIR_NNSizeAttr:$outputHW,
    BoolAttr:$alignCorners, BoolAttr:$scaleFactorIDF,
    Optional<ZUNA_CtrlResult>:$ctrlX, Optional<ZUNA_CtrlResult>:$ctrlY);
  let results = (outs ZUNA_SbldBLResult:$result);
  let builders = [
    NodeBuilder<ZUNA_SbldBLResult, (ins "::mlir::Value":$cfg,
      "::mlir::FloatAttr":$scaleFactorXFP, "::mlir::FloatAttr":$scaleFactorYFP,
      "::mlir::IntegerAttr":$scaleLayerStartXLow, "::mlir::IntegerAttr":$scaleLayerStartXHigh,
      "::mlir::IntegerAttr":$scaleLayerStartYLow, "::mlir::IntegerAttr":$scaleLayerStartYHigh,
      "::mlir::IntegerAttr":$scaleFactorXInt, "::mlir::IntegerAttr":$scaleFactorYInt,
      "::mlir::qir::NNSizeAttr":$inputHW, "::mlir::qir::NNSizeAttr":$outputHW,
      "::mlir::BoolAttr":$alignCorners, "::mlir::BoolAttr":$scaleFactorIDF,
      CArg<"::mlir::Value", "{}">:$ctrlX, CArg<"::mlir::Value", "{}">:$ctrlY),
      ", cfg, scaleFactorXFP, scaleFactorYFP, scaleLayerStartXLow, scaleLayerStartXHigh,"
      "scaleLayerStartYLow, scaleLayerStartYHigh, scaleFactorXInt, scaleFactorYInt, inputHW,"
      "outputHW, alignCorners, scaleFactorIDF, ctrlX, ctrlY">
  ];
}

//===-- CBLD: into the convolution buffer --===//

def ZUNA_CbldCfgOp : ZUNA_ConfigurationOp<"CBLD_CFG", ZUNA_CbldCfgResult, [Encoding, TileStep]>;
def ZUNA_CbldActOp : ZUNA_LoaderOp<"CBLD_ACT", ZUNA_CbldCfgResult, ZUNA_CbldActResult,
                                   [Dependency, BufferCMode, TileStep]> {
  let arguments = (ins ZUNA_CbldCfgResult:$cfg, QIR_Shape:$input, SI16Attr:$paddingValue);
  // Pads with the zero point of the input.
  let builders = [OpBuilder<(ins "::mlir::Value":$cfg, "::mlir::Value":$input)>];
}
def ZUNA_CbldWtOp : ZUNA_LoaderOp<"CBLD_WT", ZUNA_CbldCfgResult, ZUNA_CbldWTResult,
    [DramBufferInterface, TensorView<["getSource", "isViewOf", "applyViewTransform"]>, Dependency,
     TileStep]> {
  let arguments = (ins ZUNA_CbldCfgResult:$cfg, QIR_Shape:$input,
                       ZUNA_ConvWeightModeAttr:$weightMode,
                       OptionalAttr<UnitAttr>:$DelegateActualTensor);
  let builders = [
    NodeBuilder<ZUNA_CbldWTResult, (ins "::mlir::Value":$cfg, "::mlir::Value":$input,
                                        "::mlir::zuna::V3_0::ConvWeightModeAttr":$weightMode),
                ", cfg, input, weightMode, nullptr">
  ];
  let hasCanonicalizer = 1;
}
class ZUNA_CbldHistoryOp<string mnemonic, dag size, list<Trait> traits = []>
    : ZUNA_HistoryLoaderOp<mnemonic, ZUNA_CbldCfgResult, ZUNA_CbldHistoryResult, size, traits>;
def ZUNA_CbldThOp : ZUNA_CbldHistoryOp<"CBLD_TH", (ins UI16Attr:$sizeH), [Dependency]>;
def ZUNA_CbldThSwOp : ZUNA_CbldHistoryOp<"CBLD_TH_SW", (ins UI16Attr:$sizeH)>;
def ZUNA_CbldLhOp : ZUNA_CbldHistoryOp<"CBLD_LH", (ins UI16Attr:$sizeW), [Dependency]>;
def ZUNA_CbldLhSwOp : ZUNA_CbldHistoryOp<"CBLD_LH_SW", (ins UI16Attr:$sizeW)>;
// Takes the input of a convolution from the share buffer, not from memory.
def ZUNA_CbldFuseOp : ZUNA_Op<"CBLD_FUSE", [CfgConsumerInterface, BufferCMode]> {
  let arguments = (ins ZUNA_CbldCfgResult:$cfg, ZUNA_SharedBuffer:$input,
                       Variadic<ZUNA_CbldHistoryResult>:$history, SI16Attr:$paddingValue);
  let results = (outs ZUNA_CbldActResult:$result);
  let builders = [
    NodeBuilder<ZUNA_CbldActResult, (ins "::mlir::Value":$cfg, "::mlir::Value":$input,
                                         "::mlir::ValueRange":$history, "int16_t":$paddingValue),
                ", cfg, input, history, paddingValue">
  ];
}

//===-- CFLD: tables of constants --===//

def ZUNA_CfldCfgOp : ZUNA_ConfigurationOp<"CFLD_CFG", ZUNA_CfldCfgResult, [Encoding, TileStep]> {
  let arguments = (ins UI32Attr:$oc, OptionalAttr<TypeAttr>:$eweInputDataType,
                       OptionalAttr<TypeAttr>:$eweOutputDataType);
  let builders = [
    OpBuilder<(ins "::mlir::IntegerAttr":$oc, CArg<"::mlir::Type", "{}">:$eweInputDataType,
                   CArg<"::mlir::Type", "{}">:$eweOutputDataType)>
  ];
}
// The lookup table of an activation.
def ZUNA_CfldActLutOp : ZUNA_LoaderOp<"CFLD_ACT_LUT", ZUNA_CfldCfgResult, ZUNA_CfldActLutResult,
                                      [Dependency]>;
// The second operand of an element-wise operation, with one value for each channel.
def ZUNA_CfldBnOp : ZUNA_LoaderOp<"CFLD_BN", ZUNA_CfldCfgResult, ZUNA_EweInternalResult,
                                  [Dependency, BufferCMode, TileStep]>;
// The slopes of a PReLU: integers have a multiplier and a shift for each channel.
def ZUNA_CfldPreluOp : ZUNA_Op<"CFLD_PRELU", [CfgConsumerInterface, Dependency, TileStep]> {
  let arguments = (ins ZUNA_CfldCfgResult:$cfg, QIR_Shape:$mul, Optional<QIR_Shape>:$shift);
  let results = (outs ZUNA_CfldPreluResult:$result);
  let builders = [
    NodeBuilder<ZUNA_CfldPreluResult, (ins "::mlir::Value":$cfg, "::mlir::Value":$mul,
                                           CArg<"::mlir::Value", "{}">:$shift), ", cfg, mul, shift">
  ];
}
// The tables of a convolution, with one value for each output: `add` has addends such as the bias,
// `mul` the zero points of the filter, `rquMul` and `rquShift` rescale the sums.
def ZUNA_CfldConvTablesOp : ZUNA_Op<"cfld_conv_tables",
    [CfgConsumerInterface, Dependency, TileStep, AttrSizedOperandSegments]> {
  let arguments = (ins ZUNA_CfldCfgResult:$cfg, Optional<QIR_Shape>:$add, Optional<QIR_Shape>:$mul,
                       Optional<QIR_Shape>:$rquMul, Optional<QIR_Shape>:$rquShift);
  let results = (outs ZUNA_CfldConvTablesResult:$result);
  let builders = [
    NodeBuilder<ZUNA_CfldConvTablesResult, (ins "::mlir::Value":$cfg, "::mlir::Value":$add,
      "::mlir::Value":$mul, "::mlir::Value":$rquMul, "::mlir::Value":$rquShift),
      ", cfg, add, mul, rquMul, rquShift">
  ];
}

//===-- Engines --===//

// An operation with a single operand: passes a value from one engine to another, or changes it.
class ZUNA_MoveOp<string mnemonic, ZUNA_Node from, ZUNA_Node to, list<Trait> traits>
    : ZUNA_Op<mnemonic, traits> {
  let arguments = (ins from:$input);
  let results = (outs to:$result);
  let builders = [NodeBuilder<to, (ins "::mlir::Value":$input), ", input">];
}

def ZUNA_ConvOp : ZUNA_Op<"CONV", [Dependency, Encoding]> {
  let arguments = (ins ZUNA_CbldActResult:$act, ZUNA_CbldWTResult:$weight,
    Optional<ZUNA_CfldConvTablesResult>:$tables, ZUNA_ConvModeAttr:$mode, QIR_NNSizeAttr:$stride,
    QIR_NNPaddingAttr:$padding, QIR_NNSizeAttr:$dilationRate,
    OptionalAttr<ZUNA_Conv3DInfo>:$conv3DInfo, QIR_ShapeTypeAttr:$resultType,
    QIR_ShapeTypeAttr:$actShape);
  let results = (outs ZUNA_ConvResult:$result);
  let builders = [
    NodeBuilder<ZUNA_ConvResult, (ins "::mlir::Value":$act, "::mlir::Value":$weight,
      "::mlir::Value":$tables, "::mlir::zuna::V3_0::ConvModeAttr":$mode,
      "::mlir::qir::NNSizeAttr":$stride, "::mlir::qir::NNPaddingAttr":$padding,
      "::mlir::qir::NNSizeAttr":$dilationRate, "::mlir::zuna::V3_0::Conv3DInfo":$conv3DInfo,
      "::mlir::TypeAttr":$resultType, "::mlir::TypeAttr":$actShape),
      ", act, weight, tables, mode, stride, padding, dilationRate, conv3DInfo, resultType,"
      "actShape">
  ];
}
def ZUNA_ConvToSbOp
    : ZUNA_MoveOp<"CONV_TO_SB", ZUNA_ConvResult, ZUNA_SharedBuffer, [BufferCMode, TileStep]>;

// A `zuna.fused_concat` has two tensors that a convolution shall read as if their channels were
// concatenated. The pass DLF turns it into a `zuna.fused_cb_act`, where one of the tensors comes
// from the share buffer. If that isn't possible, it concatenates them in memory.
def ZUNA_FusedCbActOp : ZUNA_Op<"fused_cb_act", [BufferCMode]> {
  let arguments = (ins ZUNA_CbldActResult:$first, ZUNA_CbldActResult:$second);
  let results = (outs ZUNA_CbldActResult:$result);
  let builders = [
    NodeBuilder<ZUNA_CbldActResult, (ins "::mlir::Value":$first, "::mlir::Value":$second),
                ", first, second">
  ];
}
def ZUNA_FusedConcatOp : ZUNA_Op<"fused_concat"> {
  let arguments = (ins QIR_Shape:$first, QIR_Shape:$second);
  let results = (outs QIR_Shape:$result);
}

def ZUNA_PoolOp : ZUNA_Op<"POOL", [Encoding, BufferCMode, TileStep]> {
  let arguments = (ins ZUNA_SharedBuffer:$input, ZUNA_PoolModeAttr:$mode, QIR_NNSizeAttr:$stride,
                       QIR_NNPaddingAttr:$padding, QIR_NNSizeAttr:$filterShape, I8Attr:$offset,
                       BoolAttr:$globalPooling);
  let results = (outs ZUNA_SharedBuffer:$result);
  let builders = [
    NodeBuilder<ZUNA_SharedBuffer, (ins "::mlir::Value":$input,
      "::mlir::zuna::V3_0::PoolModeAttr":$mode, "::mlir::qir::NNSizeAttr":$stride,
      "::mlir::qir::NNPaddingAttr":$padding, "::mlir::qir::NNSizeAttr":$filterShape,
      "::mlir::IntegerAttr":$offset, "::mlir::BoolAttr":$globalPooling),
      ", input, mode, stride, padding, filterShape, offset, globalPooling">
  ];
}
def ZUNA_ResizeOp : ZUNA_Op<"RESIZE", [Encoding, BufferCMode, TileStep]> {
  let arguments = (ins ZUNA_SharedBuffer:$input, Optional<ZUNA_SbldBLResult>:$bilinear,
                       ZUNA_PoolModeAttr:$mode);
  let results = (outs ZUNA_SharedBuffer:$result);
  let builders = [
    NodeBuilder<ZUNA_SharedBuffer, (ins "::mlir::Value":$input, "::mlir::Value":$bilinear,
                                        "::mlir::zuna::V3_0::PoolModeAttr":$mode),
                ", input, bilinear, mode">
  ];
}

// One pass of the element-wise engine begins with `zuna.SB_TO_EWE_ACT1` and ends with
// `zuna.EWE_TO_SB`. In between it has an operation (`zuna.EWE_ELW`), an activation
// (`zuna.EWE_ACTI`) or both.
def ZUNA_EweElwOp : ZUNA_Op<"EWE_ELW", [Dependency, BufferCMode, TileStep]> {
  let arguments = (ins ZUNA_EWEAct1Type:$act1, Optional<ZUNA_EweInternalResult>:$act2,
                       ZUNA_ElwModeAttr:$mode, QIR_DataTypeAttr:$resultDataType,
                       QIR_DataTypeAttr:$act1DataType,
                       OptionalAttr<QIR_DataTypeAttr>:$act2DataType);
  let results = (outs ZUNA_EweInternalResult:$result);
  let builders = [
    OpBuilder<(ins "::mlir::zuna::V3_0::ElwModeAttr":$mode, "::mlir::Type":$resultDataType,
                   "::mlir::Value":$act1, "::mlir::Type":$act1DataType,
                   CArg<"::mlir::Value", "{}">:$act2, CArg<"::mlir::Type", "{}">:$act2DataType)>
  ];
}
def ZUNA_EweActiOp
    : ZUNA_Op<"EWE_ACTI", [Dependency, BufferCMode, TileStep, AttrSizedOperandSegments]> {
  let arguments = (ins ZUNA_EWEAct1Type:$act1, Optional<ZUNA_CfldActLutResult>:$lut,
                       Optional<ZUNA_CfldPreluResult>:$slope, ZUNA_ActiModeAttr:$mode,
                       QIR_DataTypeAttr:$resultDataType, QIR_DataTypeAttr:$act1DataType);
  let results = (outs ZUNA_EweInternalResult:$result);
  let builders = [
    NodeBuilder<ZUNA_EweInternalResult, (ins "::mlir::Value":$act1, "::mlir::Value":$lut,
      "::mlir::Value":$slope, "::mlir::zuna::V3_0::ActiModeAttr":$mode,
      "::mlir::TypeAttr":$resultDataType, "::mlir::TypeAttr":$act1DataType),
      ", act1, lut, slope, mode, resultDataType, act1DataType">
  ];
}
def ZUNA_EweToSbOp : ZUNA_MoveOp<"EWE_TO_SB", ZUNA_EweInternalResult, ZUNA_SharedBuffer,
                                 [Encoding, BufferCMode, TileStep]>;
def ZUNA_SbToEweAct1Op : ZUNA_MoveOp<"SB_TO_EWE_ACT1", ZUNA_SharedBuffer, ZUNA_EweInternalResult,
                                     [BufferCMode, TileStep]>;
def ZUNA_SbToEweAct2Op : ZUNA_MoveOp<"SB_TO_EWE_ACT2", ZUNA_SharedBuffer, ZUNA_EweInternalResult,
                                     [BufferCMode, TileStep]>;

def ZUNA_TnpsOp : ZUNA_MoveOp<"TNPS", ZUNA_SharedBuffer, ZUNA_SharedBuffer,
                              [Encoding, BufferCMode, TileStep]>;

// Stores a tensor in memory. `zuna.STE_RESHAPE` also gives it another shape.
class ZUNA_StoreOp<string mnemonic>
    : ZUNA_Op<mnemonic, [Encoding, DramBufferInterface, Dependency, HSESyncInterface, BufferCMode,
                         TileStep]> {
  let arguments = (ins ZUNA_SharedBuffer:$input);
  let results = (outs QIR_Shape:$result);
}
def ZUNA_SteOp : ZUNA_StoreOp<"STE">;
def ZUNA_SteReshapeOp : ZUNA_StoreOp<"STE_RESHAPE"> {
  let arguments = (ins ZUNA_SharedBuffer:$input, QIR_ShapeTypeAttr:$inputType);
  let builders = [
    OpBuilder<(ins "::mlir::Type":$result, "::mlir::Value":$input, "::mlir::Type":$inputType),
              "build($_builder, $_state, result, input, ::mlir::TypeAttr::get(inputType));">
  ];
}

// The shuffler keeps the right edge (HSFL_R) or the bottom edge (HSFL_B) of each tile for later
// tiles, or the part of a tensor that a later operation of the same flow reads (HSFL_M).
def ZUNA_HsflCfgOp : ZUNA_MoveOp<"HSFL_CFG", ZUNA_SharedBuffer, ZUNA_HsflCfgResult,
                                 [CfgProducerInterface, Encoding, BufferCMode]>;
class ZUNA_HsflOp<string mnemonic, dag part, list<Trait> traits = []>
    : ZUNA_Op<mnemonic, !listconcat([CfgConsumerInterface], traits)> {
  let arguments = !con((ins ZUNA_HsflCfgResult:$cfg), part);
  let results = (outs QIR_Shape:$result);
}
class ZUNA_HistoryOp<string mnemonic, dag part>
    : ZUNA_HsflOp<mnemonic, part, [DramBufferInterface, Dependency]> {
  let extraClassDeclaration = "uint32_t getBufferCMode() { return kDefaultCMode; }";
}
def ZUNA_HsflROp : ZUNA_HistoryOp<"HSFL_R", (ins UI16Attr:$sizeW, UI16Attr:$fifoSize)>;
def ZUNA_HsflBOp : ZUNA_HistoryOp<"HSFL_B", (ins UI16Attr:$sizeH, UI16Attr:$fifoSize)>;
def ZUNA_HsflMOp : ZUNA_HistoryOp<"HSFL_M",
    (ins UI16Attr:$firstTileStartW, UI16Attr:$firstTileStartH, UI16Attr:$firstTileEndW,
         UI16Attr:$firstTileEndH, UI16Attr:$startW, UI16Attr:$startH, UI16Attr:$endW,
         UI16Attr:$endH)>;
// No encoder supports these two operations.
def ZUNA_HsflRSwOp : ZUNA_HsflOp<"HSFL_R_SW", (ins UI16Attr:$sizeW, UI16Attr:$fifoSize)>;
def ZUNA_HsflBSwOp : ZUNA_HsflOp<"HSFL_B_SW", (ins UI16Attr:$sizeH, UI16Attr:$fifoSize)>;

//===-- Tensors in memory --===//

def ZUNA_InputTensorOp
    : ZUNA_Op<"input_tensor", [DramBuffer<["getIOPitches"]>, TensorViewInterface]> {
  let arguments = (ins QIR_IOLinkAttr:$iolink);
  let results = (outs QIR_Shape:$result);
  let extraClassDeclaration = "MemoryKind getMemoryKind() { return MemoryKind::kInput; }";
}
def ZUNA_OutputTensorOp : ZUNA_Op<"output_tensor",
    [DramBuffer<["getIOPitches"]>, TensorView<["getSource", "isViewOf"]>]> {
  let arguments = (ins QIR_Shape:$input, QIR_IOLinkAttr:$iolink, QIR_ShapeTypeAttr:$origShape);
  let extraClassDeclaration = "MemoryKind getMemoryKind() { return MemoryKind::kOutput; }";
  let hasCanonicalizer = 1;
}

// Load views: the result lies in the memory of the input. A `zuna.tensor_load_view` is a window of
// the input, which begins at `offsets`. `multiplier` leaves out rows, columns or images, and
// `HWTnps` exchanges rows and columns.
def ZUNA_TensorLoadViewOp
    : ZUNA_Op<"tensor_load_view", [TensorView<["getSource", "applyViewTransform"]>]> {
  let arguments = (ins QIR_Shape:$input, QIR_NNMultiplierAttr:$multiplier,
                       QIR_NNTesseractAttr:$offsets, OptionalAttr<UnitAttr>:$HWTnps);
  let results = (outs QIR_Shape:$result);
  let hasCanonicalizer = 1;
}
def ZUNA_ReshapeLoadViewOp : ZUNA_Op<"reshape_load_view",
    [DramBufferInterface, TensorView<["getSource", "isViewOf", "applyViewTransform"]>]> {
  let arguments = (ins QIR_Shape:$input, OptionalAttr<UnitAttr>:$DelegateActualTensor);
  let results = (outs QIR_Shape:$result);
  let builders = [
    OpBuilder<(ins "::mlir::Type":$result, "::mlir::Value":$input),
              "build($_builder, $_state, result, input, $_builder.getUnitAttr());">
  ];
  let hasCanonicalizer = 1;
}

// Store views: the operation owns the memory of its result, and the input becomes a part of the
// result or is written there in another order.
class ZUNA_StoreViewOp<string mnemonic, dag transform>
    : ZUNA_Op<mnemonic, [DramBufferInterface, TensorView<["isViewOf", "applyViewTransform"]>]> {
  let arguments = !con((ins QIR_Shape:$input), transform);
  let results = (outs QIR_Shape:$result);
}
def ZUNA_TensorStoreViewOp : ZUNA_StoreViewOp<"tensor_store_view",
    (ins QIR_NNMultiplierAttr:$multiplier, QIR_NNTesseractAttr:$offsets,
         OptionalAttr<UnitAttr>:$HWTnps)> {
  let builders = [
    OpBuilder<(ins "::mlir::Type":$result, "::mlir::Value":$input,
                   "::mlir::qir::NNMultiplierAttr":$multiplier,
                   "::mlir::qir::NNTesseractAttr":$offsets),
              "build($_builder, $_state, result, input, multiplier, offsets, nullptr);">
  ];
  let hasCanonicalizer = 1;
}
// Depth to space, for a whole image (single) and for one row of blocks (multiple).
def ZUNA_D2sSingleReshapeStoreViewOp : ZUNA_StoreViewOp<"d2s_single_reshape_store_view",
    (ins UI32Attr:$d2sBlockSize, UI32Attr:$d2sPitchC, UI32Attr:$d2sPitchW,
         OptionalAttr<UnitAttr>:$DelegateActualTensor)> {
  let hasCanonicalizer = 1;
}
def ZUNA_D2sMultipleReshapeStoreViewOp
    : ZUNA_StoreViewOp<"d2s_multiple_reshape_store_view", (ins UI32Attr:$d2sBlockSize)>;
// Space to depth.
def ZUNA_S2dStoreViewOp : ZUNA_StoreViewOp<"s2d_store_view", (ins UI32Attr:$s2dReshapePitchW)>;
// Puts the parts of a transposed or dilated convolution together: neighbouring pixels of a part are
// `stride` pixels apart in the result.
def ZUNA_TnpsConvInterleaveOp
    : ZUNA_StoreViewOp<"tnps_conv_interleave", (ins QIR_NNSizeAttr:$stride)>;
// The tensor that consists of several store views.
def ZUNA_TensorMergeOp : ZUNA_Op<"tensor_merge",
    [DramBufferInterface, TensorView<["isViewOf", "applyViewTransform"]>]> {
  let arguments = (ins Variadic<QIR_Shape>:$inputs);
  let results = (outs QIR_Shape:$result);
}

//===-- Constants --===//

class ZUNA_ConstantOp<string mnemonic, list<string> methods, dag contents>
    : ZUNA_Op<mnemonic, [DramBuffer<!listconcat(["getConstantData"], methods)>,
                         TensorViewInterface]> {
  let arguments = contents;
  let results = (outs QIR_Shape:$result);
  let extraClassDeclaration = "MemoryKind getMemoryKind() { return MemoryKind::kConstant; }";
}
def ZUNA_ConstTensorOp : ZUNA_ConstantOp<"const_tensor", [], (ins QIR_DataAttr:$value)>;

// A constant that an engine reads in a layout of its own, without rows and columns. Its contents
// are computed from the attributes when the compiled network gets its memory.
class ZUNA_TableOp<string mnemonic, dag contents>
    : ZUNA_ConstantOp<mnemonic, ["getBufferSize"], contents> {
  let extraClassDeclaration = [{
    MemoryKind getMemoryKind() { return MemoryKind::kConstant; }
    void getBufferPitch(BufferPitch& pitch) { InitTablePitch(pitch, getResult(), getBufferSize()); }
  }];
}
def ZUNA_RepackWeightOp : ZUNA_TableOp<"repack_weight",
    (ins QIR_DataAttr:$weight, QIR_NNSizeAttr:$stride, OptionalAttr<UI16Attr>:$sparseValue,
         OptionalAttr<UI32Attr>:$cTileSize, OptionalAttr<UI32Attr>:$bankPitch)>;
def ZUNA_ConvAddOp : ZUNA_TableOp<"conv_add",
    (ins ZUNA_ConvModeAttr:$mode, QIR_DataAttr:$bias, QIR_ShapeTypeAttr:$weightType,
         QIR_ShapeTypeAttr:$convInputType, QIR_ShapeTypeAttr:$convOutputType)>;
def ZUNA_ConvAddConstOp : ZUNA_TableOp<"conv_add_const",
    (ins ZUNA_ConvModeAttr:$mode, QIR_DataAttr:$weight, QIR_DataAttr:$bias,
         QIR_ShapeTypeAttr:$weightType, QIR_ShapeTypeAttr:$convInputType,
         QIR_ShapeTypeAttr:$convOutputType)>;
def ZUNA_ConvMulConstOp : ZUNA_TableOp<"conv_mul_const",
    (ins ZUNA_ConvModeAttr:$mode, QIR_ShapeTypeAttr:$weightType)>;
defvar RequantTypes = (ins QIR_ShapeTypeAttr:$convInputType, QIR_ShapeTypeAttr:$weightType,
                           QIR_ShapeTypeAttr:$biasType, QIR_ShapeTypeAttr:$convOutputType);
def ZUNA_ConvRquMulConstOp : ZUNA_TableOp<"conv_rqu_mul_const", RequantTypes>;
def ZUNA_ConvRquShiftConstOp : ZUNA_TableOp<"conv_rqu_shift_const", RequantTypes>;
def ZUNA_ActLutConstOp : ZUNA_TableOp<"act_lut_const",
    (ins ZUNA_ActLutModeAttr:$mode, QIR_ShapeTypeAttr:$inputType, QIR_ShapeTypeAttr:$outputType)>;
defvar PreluSlopes = (ins QIR_ShapeTypeAttr:$preluInputType, QIR_ShapeTypeAttr:$alphaType,
                          QIR_DataAttr:$alpha, QIR_ShapeTypeAttr:$preluOutputType);
def ZUNA_PreluMulConstOp : ZUNA_TableOp<"prelu_mul_const", PreluSlopes>;
def ZUNA_PreluShiftConstOp : ZUNA_TableOp<"prelu_shift_const", PreluSlopes>;

//===-- Control --===//

// Ends a block that isn't a flow. `cf.br` would do the same, but its dialect also loads the dialect
// `arith` into every context, which takes time.
def ZUNA_BranchOp : ZUNA_Op<"br", [Terminator]> {
  let successors = (successor AnySuccessor:$dest);
}
// Ends a flow: a block whose operations run together on one core, as one batch of commands.
def ZUNA_FlowIndicatorOp : ZUNA_Op<"flow_indicator", [TileStep, Dependency, Terminator]> {
  let arguments = (ins UI8Attr:$coreId);
  let successors = (successor AnySuccessor:$self, AnySuccessor:$next);
}
// Gives a signal to other cores, or to another accelerator, when `input` has been stored. A
// `zuna.wait` stops its core until all its signals have come.
def ZUNA_WakeUpOp : ZUNA_Op<"wake_up"> {
  let arguments = (ins QIR_Shape:$input);
  let results = (outs Optional<ZUNA_HWSemaphoreResult>:$result);
}
def ZUNA_WaitOp : ZUNA_Op<"wait", [Encoding, CtrlOpEncodingInterface]> {
  let arguments = (ins Variadic<ZUNA_HWSemaphoreResult>:$inputs,
                       DefaultValuedAttr<UI8Attr, "0">:$coreId);
}
// Computes the scale and the start of a resize when the network runs. The first three attributes
// are the numbers of the registers that get the results. `input` has the edges of the resized box.
def ZUNA_CalSfOp : ZUNA_Op<"CAL_SF", [Encoding, CtrlOpEncodingInterface]> {
  let arguments = (ins UI32Attr:$scalingFactor, UI32Attr:$layerStartLow, UI32Attr:$layerStartHigh,
                       QIR_Shape:$input, UI32Attr:$inputLen, UI32Attr:$outputLen,
                       DefaultValuedAttr<UI8Attr, "0">:$coreId);
  let results = (outs ZUNA_CtrlResult:$result);
  let builders = [
    NodeBuilder<ZUNA_CtrlResult, (ins "::mlir::IntegerAttr":$scalingFactor,
      "::mlir::IntegerAttr":$layerStartLow, "::mlir::IntegerAttr":$layerStartHigh,
      "::mlir::Value":$input, "::mlir::IntegerAttr":$inputLen, "::mlir::IntegerAttr":$outputLen),
      ", scalingFactor, layerStartLow, layerStartHigh, input, inputLen, outputLen,"
      "$_builder.getIntegerAttr($_builder.getIntegerType(8, false), 0)">
  ];
}

#endif
