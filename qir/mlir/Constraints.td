// Describes the types and attributes of the `qir` dialect to TableGen, so that operations of any
// dialect can use them. The texts appear in error messages when an operation has another type or
// attribute.

#ifndef MLIR_QIR_CONSTRAINTS
#define MLIR_QIR_CONSTRAINTS

include "mlir/IR/OpBase.td"

def QIR_Shape : Type<CPred<"::llvm::isa<::mlir::qir::ShapeType>($_self)">, "QIR shape",
                     "::mlir::qir::ShapeType">;

def QIR_ShapeTypeAttr : TypeAttrBase<"::mlir::qir::ShapeType", "QIR shape type attribute">;
def QIR_DataTypeAttr : TypeAttrBase<"::mlir::qir::DataTypeType", "QIR DataType attribute">;

// An attribute that holds a record of a layer's parameters. If it is called `stride`, the operation
// has `getStride()`, which returns the record, and `getStrideAttr()`, which returns the attribute.
class QIR_RecordAttr<string name, string record>
    : Attr<CPred<"::llvm::isa<::mlir::qir::" # name # "Attr>($_self)">, "QIR " # name # " attribute"> {
  let storageType = "::mlir::qir::" # name # "Attr";
  let returnType = "const " # record # "&";
  let convertFromStorage = "$_self.getRecord()";
  let constBuilderCall = "::mlir::qir::" # name # "Attr::get($_builder.getContext(), $0)";
}
def QIR_IOLinkAttr : QIR_RecordAttr<"IOLink", "::quiren::qir::IOLink">;
def QIR_PitchAttr : QIR_RecordAttr<"Pitch", "::quiren::qir::Pitch">;
def QIR_NNSizeAttr : QIR_RecordAttr<"NNSize", "::quiren::NNSize">;
def QIR_NNSize3DAttr : QIR_RecordAttr<"NNSize3D", "::quiren::NNSize3D">;
def QIR_NNTesseractAttr : QIR_RecordAttr<"NNTesseract", "::quiren::NNTesseract">;
def QIR_NNPaddingAttr : QIR_RecordAttr<"NNPadding", "::quiren::NNPadding">;
def QIR_NNPadding3DAttr : QIR_RecordAttr<"NNPadding3D", "::quiren::NNPadding3D">;
def QIR_NNMultiplierAttr : QIR_RecordAttr<"NNMultiplier", "::quiren::NNMultiplier">;

def QIR_NNTesseractArrayAttr
    : TypedArrayAttrBase<QIR_NNTesseractAttr, "QIR NNTesseract array attribute">;
def QIR_NNMultiplierArrayAttr
    : TypedArrayAttrBase<QIR_NNMultiplierAttr, "QIR NNMultiplier array attribute">;

// Other parameters have MLIR's own attributes, such as UI32Attr or StrAttr. Only its F32Attr is
// replaced by this one, whose accessor returns a float instead of an APFloat.
def QIR_F32Attr : FloatAttrBase<F32, "32-bit float attribute"> {
  let returnType = "float";
  let convertFromStorage = "$_self.getValue().convertToFloat()";
}

// The bytes of a constant, in any of the attributes that Attributes.h defines for that.
def QIR_DataAttr : Attr<CPred<"::llvm::isa<::mlir::qir::BytesAttr>($_self)">, "QIR data attribute"> {
  let storageType = "::mlir::qir::BytesAttr";
  let returnType = "::llvm::ArrayRef<uint8_t>";
  let convertFromStorage = "$_self.getBytes()";
}

#endif
