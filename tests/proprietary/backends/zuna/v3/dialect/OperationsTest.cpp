#include <mlir/AsmParser/AsmParser.h>

#include <fstream>
#include <sstream>

#include "tests/support/ZunaModule.h"

namespace quiren::test {
namespace {

using mlir::ModuleOp;
using mlir::OwningOpRef;
using testing::HasSubstr;

// Operations.mlir has an example of each operation of the dialect.
TEST(ZunaOperations, AllCanBePrintedAndReadAgain) {
  std::ostringstream text;
  text << std::ifstream(QUIREN_TEST_DATA "/Operations.mlir").rdbuf();
  ZunaModules modules;
  OwningOpRef<ModuleOp> module = modules.Read(text.str());
  ASSERT_TRUE(module) << modules.errors;
  const std::string printed = ToText(*module);
  OwningOpRef<ModuleOp> again = modules.Read(printed);
  ASSERT_TRUE(again) << modules.errors;
  EXPECT_EQ(ToText(*again), printed);

  // If this fails, add an example of the named operation to Operations.mlir.
  for (mlir::RegisteredOperationName name : modules.context->getRegisteredOperations()) {
    if (name.getDialectNamespace() != "zuna") continue;
    EXPECT_THAT(text.str(), HasSubstr("\"" + name.getStringRef().str() + "\"("));
  }
}

// Each case is the text of an operation that isn't valid, and a part of the error that MLIR reports
// for it.
TEST(ZunaOperations, ErrorsSayWhatIsWrong) {
  struct {
    const char *text, *error;
  } const cases[] = {
      // The name of a type must begin with "node.".
      {R"("zuna.CBLD_CFG"() : () -> !zuna.buffer)", "expected vaild ZUNA Node, got: buffer"},
      {R"("zuna.SBLD_TH"(%sbld, %tensor) : (!zuna.node.SbldCfgResult, !tensor)
              -> !zuna.node.SbldHistoryResult)",
       "'zuna.SBLD_TH' op requires attribute 'sizeH'"},
      {R"("zuna.SBLD_TH"(%sbld, %tensor) {sizeH = 1 : i16} : (!zuna.node.SbldCfgResult, !tensor)
              -> !zuna.node.SbldHistoryResult)",
       "'zuna.SBLD_TH' op attribute 'sizeH' failed to satisfy constraint: 16-bit unsigned integer "
       "attribute"},
      // The operand configures another engine, CFLD instead of SBLD.
      {R"("zuna.SBLD_ACT1"(%cfld, %tensor) : (!zuna.node.CfldCfgResult, !tensor)
              -> !zuna.node.SharedBuffer)",
       "operand #0 must be ZUNA hardware node, but got '!zuna.node.CfldCfgResult'"},
      // STE stores a tensor in memory, so its result must be a tensor.
      {R"("zuna.STE"(%buffer) : (!zuna.node.SharedBuffer) -> !zuna.node.SharedBuffer)",
       "result #0 must be QIR shape, but got '!zuna.node.SharedBuffer'"},
      // The element-wise engine can't read the share buffer without an SB_TO_EWE_ACT1.
      {R"("zuna.EWE_ELW"(%buffer) {mode = #zuna.ElwMode_ELW_Abs, resultDataType = !qir.Int8,
              act1DataType = !qir.Int8} : (!zuna.node.SharedBuffer)
              -> !zuna.node.EweInternalResult)",
       "operand #0 must be ZUNA_EWEAct1Type, but got '!zuna.node.SharedBuffer'"},
      // By operandSegmentSizes, the second parameter, a table, gets two operands.
      {R"("zuna.cfld_conv_tables"(%cfld, %tensor, %tensor) {
              operandSegmentSizes = array<i32: 1, 2, 0, 0, 0>}
              : (!zuna.node.CfldCfgResult, !tensor, !tensor) -> !zuna.node.CfldConvTablesResult)",
       "operand group starting at #1 requires 0 or 1 element, but found 2"},
      {R"("zuna.act_lut_const"() {mode = #zuna.ConvMode_Conv, inputType = !tensor,
              outputType = !tensor} : () -> !tensor)",
       "failed to satisfy constraint: ZUNA ActLutMode attribute"},
      // `pad_back` has the type i4 instead of ui4.
      {R"("zuna.CONV"(%buffer, %buffer) {mode = #zuna.ConvMode_Conv3D, stride = #qir.size<width : 1>,
              padding = #qir.padding<top : 1>, dilationRate = #qir.size<width : 1>,
              resultType = !tensor, actShape = !tensor, conv3DInfo = {input_depth = 4 : ui4,
              filter_depth = 3 : ui4, pad_front = 1 : ui4, pad_back = 2 : i4}}
              : (!zuna.node.SharedBuffer, !zuna.node.SharedBuffer) -> !zuna.node.ConvResult)",
       "'zuna.CONV' op attribute 'conv3DInfo' failed to satisfy constraint: DictionaryAttr with "
       "field(s): 'input_depth', 'filter_depth', 'pad_front', 'pad_back' (each field having its "
       "own constraints)"},
      // There is no mode "avg", only "Avg". The dialect has no message for that, so the test only
      // expects that the text can't be read.
      {R"("zuna.RESIZE"(%buffer) {mode = #zuna.PoolMode_avg} : (!zuna.node.SharedBuffer)
              -> !zuna.node.SharedBuffer)",
       ""},
  };
  for (const auto& [text, error] : cases) {
    ZunaModules modules;
    EXPECT_FALSE(modules.Read(std::string(R"(
!tensor = !qir.shape<[1x8x8x16x!qir.Int8]>
func.func private @test(%tensor: !tensor, %sbld: !zuna.node.SbldCfgResult,
                   %cfld: !zuna.node.CfldCfgResult, %buffer: !zuna.node.SharedBuffer) {
  %result = )") + text + "\n  return\n}"))
        << text;
    EXPECT_THAT(modules.errors, HasSubstr(error));
  }
}

// In a module's text, kinds of types and modes of operations are names, not numbers.
TEST(ZunaOperations, KindsAndModesHaveNamesInText) {
  ZunaModules modules;
  mlir::MLIRContext* context = modules.context.get();
  const auto semaphore = NodeType::get(context, NodeKind::HWSemaphoreResult);
  EXPECT_EQ(static_cast<uint32_t>(semaphore.getKind()), 17);  // its number in Modes.def
  EXPECT_EQ(mlir::parseType("!zuna.node.HWSemaphoreResult", context), semaphore);
  EXPECT_EQ(mlir::parseAttribute("#zuna.ConvWeightMode_WgtDW", context),
            ConvWeightModeAttr::get(context, ConvWeightMode::WgtDW));
  // ActLutMode has no value 0, so the name is missing.
  std::string text;
  llvm::raw_string_ostream(text) << ActLutModeAttr::get(context, ActLutMode());
  EXPECT_EQ(text, "#zuna.ActLutMode_");
}

// C++ code can create operations without naming all of their attributes and operands. Most numbers
// below are 1 because their values don't matter here.
TEST(ZunaOperations, BuildersFillInWhatTheirCallerLeavesOut) {
  ZunaModules modules;
  mlir::MLIRContext* context = modules.context.get();
  OwningOpRef<ModuleOp> module = ModuleOp::create(mlir::UnknownLoc::get(context));
  auto builder = mlir::OpBuilder::atBlockBegin(module->getBody());
  // Adds an operation to the module. The first argument only tells its class.
  const auto create = [&]<typename Op>(Op, auto&&... args) {
    return builder.create<Op>(builder.getUnknownLoc(), args...);
  };
  const auto tensor = mlir::qir::ShapeType::get(
      context,
      qir::Shape(qir::DataType::Int8Asymmetric, {1, 8, 8, 16}, /*scale=*/0.5f, /*zeroPoint=*/-3));
  auto input = create(InputTensorOp(), tensor, mlir::qir::IOLinkAttr::get(context, {}));

  // The input of a convolution is padded with its zero point.
  EXPECT_EQ(create(CbldActOp(), create(CbldCfgOp()), input).getPaddingValue(), -3);
  // A reshape gets the attribute by which it owns the buffer of its input.
  EXPECT_TRUE(create(ReshapeLoadViewOp(), tensor, input).getDelegateActualTensor());

  // CAL_SF computes the scale of a resize when the network runs. The builder adds the id of a core.
  const auto number =
      builder.getIntegerAttr(builder.getIntegerType(/*width=*/32, /*isSigned=*/false), 1);
  auto control = create(CalSfOp(), number, number, number, input, number, number);
  EXPECT_TRUE(control.getCoreIdAttr());

  // SBLD_BL has two optional operands at its end. The first one is left out here, and the second
  // one must not take its place.
  const auto f64 = builder.getF64FloatAttr(1);
  const auto size = mlir::qir::NNSizeAttr::get(context, {1, 1});
  const auto yes = builder.getBoolAttr(true);
  auto resize =
      create(SbldBlOp(), create(SbldCfgOp()), f64, f64, number, number, number, number, number,
             number, size, size, yes, yes, /*ctrlX=*/mlir::Value(), /*ctrlY=*/control);
  EXPECT_FALSE(resize.getCtrlX());
  EXPECT_EQ(resize.getCtrlY(), control.getResult());

  // An element-wise operation with a single operand has neither a second one nor its type.
  auto absolute = create(EweElwOp(), ElwModeAttr::get(context, ElwMode::ELW_Abs),
                         mlir::qir::DataTypeType::get(context, qir::DataType::Int8),
                         create(SbToEweAct1Op(), create(SbldAct1Op(), create(SbldCfgOp()), input)),
                         mlir::qir::DataTypeType::get(context, qir::DataType::Int8));
  EXPECT_FALSE(absolute.getAct2() || absolute.getAct2DataTypeAttr());

  EXPECT_TRUE(mlir::succeeded(mlir::verify(*module))) << modules.errors;
}

}  // namespace
}  // namespace quiren::test
