// The interfaces of the `zuna` operations. Through them, stages of the compiler use an operation
// without knowing its kind: the encoder, for example, calls `encode` of all that have this method.

#ifndef MLIR_ZUNA_INTERFACES
#define MLIR_ZUNA_INTERFACES

include "mlir/IR/OpBase.td"

class ZUNA_Interface<string name, string text, list<InterfaceMethod> ownMethods = []>
    : OpInterface<name> {
  let cppNamespace = "::mlir::zuna::V3_0";
  let description = text;
  let methods = ownMethods;
}

// Each operation with the interface must define the method.
class RequiredMethod<string type, string name, dag arguments, string text>
    : InterfaceMethod<text, type, name, arguments>;
// `body` is the method of all operations that don't define their own.
class MethodWithDefault<string type, string name, dag arguments, string text, code body>
    : InterfaceMethod<text, type, name, arguments, [{}], body>;
// Only some operations define the method. A call for any other operation ends the process.
class OptionalMethod<string type, string name, dag arguments, string text>
    : MethodWithDefault<type, name, arguments, text, [{
        ::mlir::zuna::V3_0::detail::FailMissingMethod($_op, __func__);
      }]>;

def EncodingInterface
    : ZUNA_Interface<"EncodingInterface", "An operation that becomes commands", [
  RequiredMethod<"::mlir::LogicalResult", "encode",
                 (ins "::quiren::zuna::V3_0::CmdStreamAssembler&":$assembler),
                 "Appends the operation's commands to the program of a core. Before it fails, it "
                 "reports an error on the operation.">
]>;

def CtrlOpEncodingInterface
    : ZUNA_Interface<"CtrlOpEncodingInterface",
                     "An operation that becomes commands, and can stand outside of a flow", [
  MethodWithDefault<"uint8_t", "getCoreId", (ins),
                    "Returns the core that executes the commands if they belong to no flow.",
                    [{ return $_op.getCoreId(); }]>
]>;

def TileStepInterface
    : ZUNA_Interface<"TileStepInterface", "An operation that is computed tile by tile", [
  RequiredMethod<"::mlir::LogicalResult", "pushTileStep",
                 (ins "::quiren::zuna::V3_0::FlowTiles&":$tiles),
                 "Describes the operation to the tile search, as a part of the step that was added "
                 "last. Fails if the operation can't be computed together with the others.">
]>;

def DependencyInterface
    : ZUNA_Interface<"DependencyInterface",
                     "An operation that waits for other engines, or that they wait for", [
  RequiredMethod<"void", "analyzeDependency",
                 (ins "::mlir::zuna::V3_0::DependencyAnalysis&":$analysis),
                 "Tells the analysis what the operation makes and reads. Called once for each "
                 "operation, in the order of a flow.">
]>;

def BufferCModeInterface
    : ZUNA_Interface<"BufferCModeInterface",
                     "An operation that cares where in a line of 16 bytes its tensors begin", [
  RequiredMethod<"bool", "handleBufferCModeRequirement",
                 (ins "::mlir::zuna::V3_0::BufferAnalysis&":$analysis),
                 "Tells the analysis where tensors must begin. Returns whether it has asked for a "
                 "copy of one of them.">
]>;

def HSESyncInterface
    : ZUNA_Interface<"HSESyncInterface",
                     "An operation that writes results for which other cores can wait">;

def CfgProducerInterface
    : ZUNA_Interface<"CfgProducerInterface", "An operation that configures an engine", [
  MethodWithDefault<"::llvm::SmallVector<::mlir::Operation*, 4>", "getCfgConsumers", (ins),
                    "Returns the operations of this engine, in the order of their block.",
                    [{ return ::mlir::zuna::V3_0::detail::GetCfgConsumers($_op); }]>
]>;

def CfgConsumerInterface
    : ZUNA_Interface<"CfgConsumerInterface",
                     "An operation of an engine that another operation configures", [
  MethodWithDefault<"::mlir::Operation*", "getCfgOp", (ins),
                    "Returns the operation that configures the engine, or null.",
                    [{ return $_op->getOperand(0).getDefiningOp(); }]>
]>;

def DramBufferInterface
    : ZUNA_Interface<"DramBufferInterface", "An operation that owns a buffer in memory", [
  MethodWithDefault<"uint32_t", "getBufferCMode", (ins),
                    "Returns the buffer's channel mode (see BufferPitch.h).",
                    [{ return ::mlir::zuna::V3_0::detail::GetBufferCMode($_op); }]>,
  MethodWithDefault<"uint64_t", "getBufferSize", (ins), "Returns the buffer's size in bytes.",
                    [{ return ::mlir::zuna::V3_0::detail::GetBufferSize($_op); }]>,
  OptionalMethod<"::quiren::dla::ObjectFiller", "getConstantData", (ins),
                 "Returns a function that writes the contents of a constant, or an empty function "
                 "if the constant has an unsupported type.">,
  MethodWithDefault<"void", "getBufferPitch", (ins "::mlir::zuna::V3_0::BufferPitch&":$pitch),
                    "Describes where the buffer's elements lie. `pitch.kind` must be set before.",
                    [{ ::mlir::zuna::V3_0::detail::GetBufferPitch($_op, pitch); }]>,
  MethodWithDefault<"::mlir::zuna::V3_0::MemoryKind", "getMemoryKind", (ins),
                    "Returns what the buffer is for.",
                    [{ return ::mlir::zuna::V3_0::MemoryKind::kTemporary; }]>,
  OptionalMethod<"::quiren::qir::Dimensions", "getIOPitches", (ins),
                 "Returns the pitches with which the network's caller sees an input or output.">
]>;

def TensorViewInterface
    : ZUNA_Interface<"TensorViewInterface",
                     "An operation that tells where a tensor lies in memory", [
  MethodWithDefault<"::mlir::Value", "getSource", (ins),
                    "Returns the tensor in whose memory the viewed tensor lies. This can be the "
                    "viewed tensor itself.",
                    [{ return $_op->getResult(0); }]>,
  MethodWithDefault<"bool", "isViewOf", (ins "::mlir::Value":$value),
                    "Returns whether the operation tells where `value` lies: the viewed tensor is "
                    "its result, or an input.",
                    [{ return value == $_op->getResult(0); }]>,
  OptionalMethod<"void", "applyViewTransform", (ins "::mlir::zuna::V3_0::BufferPitch&":$pitch),
                 "Changes `pitch`, which describes the source, to describe the viewed tensor.">
]>;

#endif
