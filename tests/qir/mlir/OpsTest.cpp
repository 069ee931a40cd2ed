#include <gmock/gmock.h>
#include <mlir/IR/BuiltinOps.h>
#include <mlir/IR/Diagnostics.h>
#include <mlir/Parser/Parser.h>

#include "qir/mlir/Dialect.h"
#include "qir/mlir/Ops.h"

namespace mlir::qir {
namespace {

TEST(Ops, TheVerifierSaysWhatIsWrong) {
  const auto context = quiren::qir::MakeContext();
  std::string firstError;
  ScopedDiagnosticHandler handler(context.get(), [&](Diagnostic& diagnostic) {
    if (firstError.empty()) firstError = diagnostic.str();
  });
  // Returns the first error for an operation, or "" if it is valid. The operation can use the
  // values %x and %y, whose type T is a QIR shape, and %t, whose type is i8.
  const auto check = [&](const std::string& operation) {
    firstError.clear();
    const OwningOpRef<ModuleOp> module = parseSourceString<mlir::ModuleOp>(
        "!T = !qir.shape<[2x!qir.Float32]>\n%x = \"qir.const\"() : () -> !T\n"
        "%y = \"qir.const\"() : () -> !T\n%t = builtin.unrealized_conversion_cast to i8\n" +
            operation,
        context.get());
    return firstError;
  };

  // Most operations have an attribute, operand or result of a wrong type, or lack one.
  const std::pair<const char*, const char*> cases[] = {
      {R"("qir.SoftMaxLayer"(%x) : (!T) -> !T)", "'qir.SoftMaxLayer' op requires attribute 'axis'"},
      {R"("qir.SoftMaxLayer"(%x) {beta = 1.0 : f64, axis = 1 : ui32} : (!T) -> !T)",
       "'qir.SoftMaxLayer' op attribute 'beta' failed to satisfy constraint: 32-bit float "
       "attribute"},
      {R"("qir.ArgMinLayer"(%x) {axis = 1 : ui32} : (!T) -> !T)", ""},
      {R"("qir.ArgMinLayer"(%x) {axis = 1 : i32} : (!T) -> !T)",
       "'qir.ArgMinLayer' op attribute 'axis' failed to satisfy constraint: 32-bit unsigned "
       "integer attribute"},
      {R"("qir.DepthToSpaceLayer"(%x) {blockSize = 2 : ui32} : (!T) -> !T)",
       "'qir.DepthToSpaceLayer' op attribute 'blockSize' failed to satisfy constraint: 32-bit "
       "signed integer attribute"},
      {R"("qir.MeanLayer"(%x, %y) {keepDims = 1 : i32} : (!T, !T) -> !T)",
       "'qir.MeanLayer' op attribute 'keepDims' failed to satisfy constraint: bool attribute"},
      {R"("qir.Conv3DLayer"(%x, %x, %y) {stride = #qir.size<width : 1>, dilationRate, padding} )"
       R"(: (!T, !T, !T) -> !T)",
       "'qir.Conv3DLayer' op attribute 'stride' failed to satisfy constraint: QIR NNSize3D "
       "attribute"},
      {R"("qir.StoreLayer"(%x) {offsets = [], pitchMultipliers = []} : (!T) -> !T)", ""},
      {R"("qir.StoreLayer"(%x) {offsets = [#qir.size<width : 1>], pitchMultipliers} : (!T) -> !T)",
       "'qir.StoreLayer' op attribute 'offsets' failed to satisfy constraint: QIR NNTesseract "
       "array attribute"},
      {R"("qir.BackendCustomLayer"() {opName = "", vendorName = ""} : () -> ())", ""},
      {R"("qir.const"() {value = 1 : i8} : () -> !T)",
       "'qir.const' op attribute 'value' failed to satisfy constraint: QIR data attribute"},
      {R"("qir.ElementWiseAddLayer"(%x, %t) : (!T, i8) -> !T)",
       "'qir.ElementWiseAddLayer' op operand #1 must be QIR shape, but got 'i8'"},
      {R"("qir.ElementWiseAddLayer"(%x) : (!T) -> !T)",
       "'qir.ElementWiseAddLayer' op expected 2 operands, but found 1"},
      {R"("qir.SplitLayer"(%x) {axis = 0 : ui32, equalSize = true} : (!T) -> (!T, !T, i8))",
       "'qir.SplitLayer' op result #2 must be variadic of QIR shape, but got 'i8'"},
      {"qir.AbsLayer %x", "custom op 'qir.AbsLayer' has no custom assembly form"},
  };
  for (const auto& [operation, expected] : cases) {
    EXPECT_EQ(check(operation), expected) << operation;
  }
}

// The bytes of a constant can be in three kinds of attributes: a DataRefAttr refers to them, a
// DataCopyAttr has a copy, and a DataAttr has a buffer into which the caller writes them.
TEST(Ops, AConstantGivesItsBytesWhateverAttributeHoldsThem) {
  const auto context = quiren::qir::MakeContext();
  const auto type =
      ShapeType::get(context.get(), quiren::qir::Shape(quiren::qir::DataType::Int8, {2}));
  OpBuilder builder(context.get());
  OwningOpRef<ModuleOp> module = ModuleOp::create(builder.getUnknownLoc());
  builder.setInsertionPointToStart(module->getBody());
  // Returns the bytes of a constant with this attribute.
  const auto get = [&](BytesAttr value) {
    return builder.create<ConstOp>(builder.getUnknownLoc(), type, value).getValue();
  };

  const uint8_t bytes[] = {1, 2};
  const auto buffer = DataAttr::get(context.get(), 2);
  llvm::copy(bytes, buffer.getBuffer().begin());
  EXPECT_EQ(get(DataRefAttr::get(context.get(), bytes))->data(), bytes);
  EXPECT_THAT(*get(DataCopyAttr::get(context.get(), bytes)), testing::ElementsAre(1, 2));
  EXPECT_THAT(*get(buffer), testing::ElementsAre(1, 2));
  EXPECT_FALSE(get({}).has_value());  // a constant without an attribute
}

}  // namespace
}  // namespace mlir::qir
