#include <gmock/gmock.h>
#include <mlir/Dialect/Func/IR/FuncOps.h>
#include <mlir/IR/Verifier.h>
#include <mlir/Parser/Parser.h>

#include <fstream>
#include <sstream>

#include "host/platform/LogRecords.h"
#include "qir/Rewrite.h"
#include "qir/mlir/Dialect.h"
#include "qir/mlir/MLIRImportVisitor.h"
#include "qir/mlir/Ops.h"
#include "tests/support/EveryLayer.h"
#include "tests/support/GraphTest.h"

namespace quiren::qir {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

class ImportTest : public test::GraphTest {
 protected:
  // Returns the module as text, or "" if there is none or it isn't valid.
  static std::string Print(mlir::OwningOpRef<mlir::ModuleOp> module) {
    std::string text;
    llvm::raw_string_ostream stream(text);
    if (module && mlir::succeeded(mlir::verify(*module))) module->print(stream);
    return text;
  }
  std::string Import() { return Print(ImportModule(*mlirContext, graph)); }

  static void Annotate(Context& context, AnnotationList& annotations, const char* key,
                       const AnnotationValue* value) {
    annotations.Set(context.InternString(key), value);
  }

  std::unique_ptr<mlir::MLIRContext> mlirContext = MakeContext();
};

// A convolution with annotations, and an IfLayer that applies a ReLU or a tanh to its result.
TEST_F(ImportTest, GivesTheTextOfASmallNetwork) {
  Tensor* x = AddInput({DataType::UInt8Asymmetric, {1, 4, 4, 2}, 0.5f, 128});
  Tensor* flag = AddInput({DataType::Boolean, {1}});
  const std::vector<uint8_t> weights(2, 7);
  Constant* filter =
      context.CreateConstant<uint8_t>({DataType::UInt8Asymmetric, {1, 1, 1, 2}, 0.25f, 3}, weights);
  Constant* bias = context.CreateConstant<int32_t>({DataType::Int32Symmetric, {1}, 0.125f}, {-2});
  const Shape result(DataType::UInt8Asymmetric, {1, 4, 4, 1}, 1.5f, 0);
  // Returns a new graph with a single layer, whose class `kind` holds.
  const auto makeBranch = [&](auto kind) {
    Graph* branch = context.GetModule().AddGraph();
    const IOLink link(/*position=*/0, /*linkId=*/1, /*frontend=*/false);
    Tensor* value = branch->AddInput(result, link);
    GraphBuilder inner(*branch);
    auto* layer = inner.Create<typename decltype(kind)::type>(result, {value});
    branch->AddOutput(layer->GetOutput(), link);
    return branch;
  };

  builder.origin = context.CreateOrigin(12, "conv_3");
  auto* conv = builder.Create<Conv2DLayer>(result, {x, filter, bias}, NNSize{1, 1},
                                           NNPadding{0, 0, 0, 0}, NNSize{1, 1});
  Annotate(context, conv->annotations, "HSEID",
           context.CreateAnnotation(AnnotationKind::UInt32, 7));
  Annotate(context, conv->GetOutput()->annotations, "Factor", context.CreateAnnotation(0.5));
  auto* choice = builder.Create<IfLayer>(result, {flag, conv->GetOutput()});
  choice->subgraphs.first.Set(makeBranch(std::type_identity<ReLULayer>()));
  choice->subgraphs.second.Set(makeBranch(std::type_identity<TanhLayer>()));
  AddOutput(choice->GetOutput());

  std::ostringstream expected;
  expected << std::ifstream(QUIREN_TEST_DATA "/SmallNetwork.mlir").rdbuf();
  EXPECT_EQ(Import(), expected.str());
}

// Annotations of a graph, an input, a layer and a result become attributes. Only those that name a
// target are left out, also from a list.
TEST_F(ImportTest, ImportsAnnotations) {
  Tensor* x = AddInput({1});
  const AnnotationValue* target = context.CreateAnnotation(AnnotationKind::Target, 1);
  const AnnotationValue* byte = context.CreateAnnotation(AnnotationKind::UInt8, 255);
  Annotate(context, graph.annotations, "Long", context.CreateAnnotation(AnnotationKind::Int64, -1));
  Annotate(context, graph.inputs[0]->annotations, "Yes", context.CreateBoolAnnotation());
  auto* split = builder.Create<SplitLayer>({x->shape, x->shape}, {x}, /*axis=*/0u,
                                           /*equalSize=*/true);
  Annotate(context, split->annotations, "Target", target);
  Annotate(context, split->GetOutput(1)->annotations, "List",
           context.CreateAnnotation({target, byte}));
  AddOutput(split->GetOutput(1));

  const std::string text = Import();
  EXPECT_THAT(text, HasSubstr("QIR.Meta.Long = -1 : si64"));
  EXPECT_THAT(text, HasSubstr("QIR.Meta.Yes = true"));
  EXPECT_THAT(text, HasSubstr("QIR.ResultMeta.1.List = [255 : ui8]"));
  EXPECT_THAT(text, Not(HasSubstr("Target")));
}

// When a layer first needs a constant, this becomes an operation in front of all others. The layers
// need `a` before `b`, so `b` comes to stand first.
TEST_F(ImportTest, PutsTheLatestConstantFirst) {
  Tensor* x = AddInput({1});
  Constant* a = MakeFloats({1});
  Constant* b = MakeFloats({1});
  for (Constant* constant : {a, b, a}) AddOutput(Add<ElementWiseAddLayer>({x, constant}));

  auto module = ImportModule(*mlirContext, graph);
  ASSERT_TRUE(module);
  std::vector<const void*> constants;
  auto function = mlir::cast<mlir::func::FuncOp>(module->getBody()->front());
  for (mlir::Operation& operation : function.getOps()) {
    auto constant = mlir::dyn_cast<mlir::qir::ConstOp>(operation);
    if (!constant) break;
    constants.push_back(constant.getValue()->data());
  }
  EXPECT_THAT(constants, ElementsAre(b->data, a->data));
}

// The main graph reads a constant, and so does `branch`, which a loop runs both as its condition
// and as its body.
TEST_F(ImportTest, GivesEachFunctionItsOwnConstants) {
  Tensor* x = AddInput({1});
  Constant* shared = MakeFloats({1});
  Graph* branch = context.GetModule().AddGraph();
  const IOLink link(/*position=*/0, /*linkId=*/1, /*frontend=*/false);
  Tensor* value = branch->AddInput(x->shape, link);
  GraphBuilder inner(*branch);
  auto* add = inner.Create<ElementWiseAddLayer>(x->shape, {value, shared});
  branch->AddOutput(add->GetOutput(), link);
  Tensor* sum = Add<ElementWiseAddLayer>({x, shared});
  auto* loop = builder.Create<WhileLayer>(x->shape, {sum});
  loop->subgraphs.first.Set(branch);
  loop->subgraphs.second.Set(branch);
  AddOutput(loop->GetOutput());

  const std::string text = Import();
  EXPECT_THAT(text, HasSubstr("{body = @cond1, cond = @cond1}"));
  const auto count = [&](const char* word) { return llvm::StringRef(text).count(word); };
  EXPECT_EQ(count("qir.const"), 2);    // one in each function
  EXPECT_EQ(count("func.func @"), 2);  // the main graph and `branch`, which is imported only once
}

// A TransposeConv2DVariant inserts zeros between the pixels of its input: `deconvRate` tells how
// many, here 1 along the width and 2 along the height. In MLIR, this is a stride of 2 and 3. The
// layer's own parameter `stride`, here 5, is left out.
TEST_F(ImportTest, ImportsTheRateOfATransposeConv2DVariantAsItsStride) {
  Tensor* x = AddInput({1, 4, 4, 1});
  Tensor* y = Add<TransposeConv2DVariant>({x, x, x}, /*stride=*/NNSize{5, 5}, NNPadding{},
                                          /*dilationRate=*/NNSize{1, 1},
                                          /*deconvRate=*/NNSize{.width = 1, .height = 2});
  AddOutput(y);
  EXPECT_THAT(Import(), HasSubstr("stride = #qir.size<height : 3, width : 2>"));
}

// Each time, an addition reads a tensor that can't be imported: an operand that is left out, a
// variable, a constant without data, or a result within a composite.
TEST_F(ImportTest, RefusesATensorThatHasNoValueInTheModule) {
  Tensor* x = AddInput({2});
  Constant* constant = MakeFloats({2});
  // Expects that the import fails and logs `text` if an addition reads `operand`.
  const auto fails = [&](Tensor* operand, const char* text) {
    Layer* layer = Add<ElementWiseAddLayer>({x, operand})->GetProducer();
    host::TakeLogTexts();
    EXPECT_EQ(Import(), "");
    EXPECT_THAT(host::TakeLogTexts(), ElementsAre(HasSubstr(text)));
    graph.Erase(layer);
  };
  fails(nullptr, "Import tensor 'Invalid' isn't implemented");
  fails(builder.GetPlaceholder(), "Import tensor 'Invalid' isn't implemented");
  fails(context.CreateVariable({DataType::Float32, {2}}),
        "Import tensor 'Variable' isn't implemented");
  constant->data = nullptr;
  fails(constant, "Import tensor 'Constant' isn't implemented");

  Tensor* inside = Add<ReLULayer>({x});
  SpliceLayers(*builder.Create<CompositeLayer>({}, {}), *inside->GetProducer(), 1);
  fails(inside, "Import tensor 'OpResult' isn't implemented");
}

// Each operand that isn't constant becomes an argument, even if two are the same tensor.
TEST_F(ImportTest, ImportsASingleLayer) {
  Tensor* x = AddInput({2});
  Tensor* sum = Add<ElementWiseAddLayer>({x, x});
  Tensor* scaled = Add<ElementWiseMulLayer>({sum, MakeFloats({2})});
  const auto import = [&](Tensor* result) {
    return Print(ImportLayer(*mlirContext, *result->GetProducer()));
  };
  EXPECT_EQ(import(sum), R"(module @qir.module {
  func.func @layer(%arg0: !qir.shape<[2x!qir.Float32]>, %arg1: !qir.shape<[2x!qir.Float32]>) {
    %0 = "qir.ElementWiseAddLayer"(%arg0, %arg1) : (!qir.shape<[2x!qir.Float32]>, )"
                         R"(!qir.shape<[2x!qir.Float32]>) -> !qir.shape<[2x!qir.Float32]>
    return
  }
}
)");
  // The argument stands for `sum`, and %0 is the constant.
  EXPECT_THAT(import(scaled), HasSubstr("\"qir.ElementWiseMulLayer\"(%arg0, %0)"));
  // A CommonCustomLayer has no operation, so there is nothing to import.
  EXPECT_EQ(import(builder.Create<CommonCustomLayer>(x->shape, {x})->GetOutput()), "");
}

// MLIR's parser must read the text of the module, and the result must be printed as the same text.
// Two of the layers here have no operation, and are left out.
TEST_F(ImportTest, EveryLayerBecomesAnOperationThatTheParserReads) {
  test::AddEveryLayer(graph, *AddInput({1, 2, 4, 8}));
  const std::string text = Import();
  ASSERT_NE(text, "");
  EXPECT_EQ(Print(mlir::parseSourceString<mlir::ModuleOp>(text, mlirContext.get())), text);
  for (const Layer& layer : graph) {
    const std::string name = layer.GetKindName();
    const bool hasOperation = name != "CommonCustomLayer" && name != "CVCommonLayer";
    EXPECT_EQ(llvm::StringRef(text).contains("\"qir." + name + "\""), hasOperation) << name;
  }
}

}  // namespace
}  // namespace quiren::qir
