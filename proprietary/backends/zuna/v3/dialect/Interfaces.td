// What stages of the compiler ask operations for without knowing their kind.

#ifndef MLIR_ZUNA_INTERFACES
#define MLIR_ZUNA_INTERFACES

include "mlir/IR/OpBase.td"

class ZUNA_Interface<string name, string text, list<InterfaceMethod> ownMethods = []>
    : OpInterface<name> {
  let cppNamespace = "::mlir::zuna::V3_0";
  let description = text;
  let methods = ownMethods;
}

// Operations must have the method themselves.
class OwnMethod<string type, string name, dag arguments, string text>
    : InterfaceMethod<text, type, name, arguments>;
// Operations without the method get this one.
class SharedMethod<string type, string name, dag arguments, string text, code body>
    : InterfaceMethod<text, type, name, arguments, [{}], body>;
// Nobody calls the method of operations that haven't got it.
class OptionalMethod<string type, string name, dag arguments, string text>
    : SharedMethod<type, name, arguments, text, [{
        ::mlir::zuna::V3_0::detail::FailMissingMethod($_op, __func__);
      }]>;

def EncodingInterface : ZUNA_Interface<"EncodingInterface", "Emits commands", [
  OwnMethod<"::mlir::LogicalResult", "encode",
            (ins "::quiren::zuna::V3_0::CmdStreamAssembler&":$assembler),
            "Appends the commands; a failure has been reported on the operation.">
]>;

def CtrlOpEncodingInterface
    : ZUNA_Interface<"CtrlOpEncodingInterface", "Emits commands outside of a flow", [
  SharedMethod<"uint8_t", "getCoreId", (ins), "The core that executes them.",
               [{ return $_op.getCoreId(); }]>
]>;

def TileStepInterface : ZUNA_Interface<"TileStepInterface", "Is computed in tiles", [
  OwnMethod<"::mlir::LogicalResult", "pushTileStep",
            (ins "::quiren::zuna::V3_0::FlowTiles&":$tiles),
            "Adds the operation to the step that is being built, or fails when it can't join.">
]>;

def DependencyInterface
    : ZUNA_Interface<"DependencyInterface", "Waits for other engines, or they for it", [
  OwnMethod<"void", "analyzeDependency", (ins "::mlir::zuna::V3_0::DependencyAnalysis&":$analysis),
            "Called once for each operation, in the order of a flow.">
]>;

def BufferCModeInterface
    : ZUNA_Interface<"BufferCModeInterface", "Cares how tensors in memory group their channels", [
  OwnMethod<"bool", "handleBufferCModeRequirement",
            (ins "::mlir::zuna::V3_0::BufferAnalysis&":$analysis),
            "Records what the operation needs, and whether that changed anything.">
]>;

def HSESyncInterface
    : ZUNA_Interface<"HSESyncInterface", "Writes results for which other cores can wait">;

def CfgProducerInterface : ZUNA_Interface<"CfgProducerInterface", "Configures an engine", [
  SharedMethod<"::llvm::SmallVector<::mlir::Operation*, 4>", "getCfgConsumers", (ins),
               "The operations that it configures, in the order of their block.",
               [{ return ::mlir::zuna::V3_0::detail::GetCfgConsumers($_op); }]>
]>;

def CfgConsumerInterface
    : ZUNA_Interface<"CfgConsumerInterface", "Is configured by another operation", [
  SharedMethod<"::mlir::Operation*", "getCfgOp", (ins), "That one, or null.",
               [{ return $_op->getOperand(0).getDefiningOp(); }]>
]>;

def DramBufferInterface : ZUNA_Interface<"DramBufferInterface", "Owns a buffer in memory", [
  SharedMethod<"uint32_t", "getBufferCMode", (ins), "How it groups channels.",
               [{ return ::mlir::zuna::V3_0::detail::GetBufferCMode($_op); }]>,
  SharedMethod<"uint64_t", "getBufferSize", (ins), "Its bytes.",
               [{ return ::mlir::zuna::V3_0::detail::GetBufferSize($_op); }]>,
  OptionalMethod<"::quiren::dla::ObjectFiller", "getConstantData", (ins),
                 "Writes the contents of a constant.">,
  SharedMethod<"void", "getBufferPitch", (ins "::mlir::zuna::V3_0::BufferPitch&":$pitch),
               "Where its elements lie. The kind of the record must be set before.",
               [{ ::mlir::zuna::V3_0::detail::GetBufferPitch($_op, pitch); }]>,
  SharedMethod<"::mlir::zuna::V3_0::MemoryKind", "getMemoryKind", (ins), "What it is for.",
               [{ return ::mlir::zuna::V3_0::MemoryKind::kTemporary; }]>,
  OptionalMethod<"::quiren::qir::Dimensions", "getIOPitches", (ins),
                 "The pitches with which the network's caller sees an input or output.">
]>;

def TensorViewInterface
    : ZUNA_Interface<"TensorViewInterface", "Tells where a tensor lies in memory", [
  SharedMethod<"::mlir::Value", "getSource", (ins),
               "The value one step nearer to the owner of the memory; its own one for an owner.",
               [{ return $_op->getResult(0); }]>,
  SharedMethod<"bool", "isViewOf", (ins "::mlir::Value":$value),
               "Whether the operation tells where the value lies.",
               [{ return value == $_op->getResult(0); }]>,
  OptionalMethod<"void", "applyViewTransform", (ins "::mlir::zuna::V3_0::BufferPitch&":$pitch),
                 "Turns what describes the source into what describes the value.">
]>;

#endif
