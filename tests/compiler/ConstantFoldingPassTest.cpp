#include <gmock/gmock.h>

#include "common/Log.h"
#include "common/Profiler.h"
#include "compiler/Compiler.h"
#include "compiler/ConstantFoldingPass.h"
#include "host/platform/LogRecords.h"
#include "host/platform/Properties.h"
#include "runtime/Runtime.h"
#include "tests/support/GraphTest.h"

namespace quiren::compiler {
namespace {

using qir::DataType;
using qir::Tensor;

// The pass computes constants with the backends that this machine has.
class ConstantFoldingPassTest : public test::GraphTest {
 protected:
  Tensor* Join(Tensor* a, Tensor* b) {
    const qir::Dimensions dims{1, a->shape[1] + b->shape[1], 2, 2};
    return Add<qir::ConcatLayer>({DataType::Float32, dims}, {a, b}, 1u);
  }
};

TEST_F(ConstantFoldingPassTest, FoldsAChainOfLayers) {
  const qir::Dimensions dims{1, 1, 2, 2};
  Tensor* joined = Join(Join(MakeFloats(dims), MakeFloats(dims)), MakeFloats(dims));
  AddOutput(Join(joined, AddInput(dims)));
  RunAndCompare(ConstantFoldingPass());
  EXPECT_EQ(Kinds(), "ConcatLayer");
  EXPECT_TRUE(graph.Verify());
}

TEST_F(ConstantFoldingPassTest, FoldsALayerWithSeveralReaders) {
  Tensor* constant = Add<qir::ReLULayer>({MakeFloats({1, 2, 2, 3})});
  Tensor* product = Add<qir::ElementWiseMulLayer>({constant, constant});
  AddOutput(Add<qir::ElementWiseAddLayer>({AddInput(product->shape.dims()), product}));
  AddOutput(constant);
  RunAndCompare(ConstantFoldingPass(), 1e-6f);
  EXPECT_EQ(Kinds(), "ElementWiseAddLayer");
}

TEST_F(ConstantFoldingPassTest, FoldsTheCastOfHalfPrecisionWeights) {
  const qir::Dimensions dims{2, 3};
  Tensor* halfPrecisionWeights = context.CreateFilledConstant({DataType::Float16, dims}, 3);
  Tensor* weights = Add<qir::CastLayer>({DataType::Float32, dims}, {halfPrecisionWeights});
  AddOutput(Add<qir::ElementWiseMulLayer>({AddInput(dims), weights}));
  RunAndCompare(ConstantFoldingPass());
  EXPECT_EQ(Kinds(), "ElementWiseMulLayer");
}

TEST_F(ConstantFoldingPassTest, KeepsStatesDynamicResultsAndSynchronisation) {
  const qir::Shape state(DataType::Int8Asymmetric, {1, 1, 1, 4}, 0.5f, 0);
  Tensor* initial = context.CreateFilledConstant(state, 3);
  AddOutput(Add<qir::InitOnceLayer>({initial, initial}));
  Tensor* dynamicResult =
      Add<qir::FillLayer>({DataType::Float32, {qir::kDynamic}}, {MakeInts({4}), MakeFloats({1})});
  AddOutput(dynamicResult);
  builder.Create<qir::WaitLayer>({}, {});
  const std::string before = Kinds();
  ASSERT_TRUE(ConstantFoldingPass().Run(graph));
  EXPECT_EQ(Kinds(), before);
}

TEST_F(ConstantFoldingPassTest, AConvolutionTakesOverPaddingOnceItsFilterIsFolded) {
  const qir::Dimensions imageDims{1, 4, 4, 1};
  Tensor* padded = Add<qir::PadLayer>({DataType::Float32, {1, 6, 6, 1}},
                                      {AddInput(imageDims), MakePairs({0, 0, 1, 1, 1, 1, 0, 0})});
  Tensor* filter = Add<qir::ReLULayer>({MakeFloats({1, 3, 3, 1})});
  AddOutput(Add<qir::Conv2DLayer>({DataType::Float32, imageDims}, {padded, filter, MakeFloats({1})},
                                  NNSize{1, 1}, NNPadding(), NNSize{1, 1}));
  CompilerOptions options;
  ASSERT_TRUE(options.AddTarget(TargetId::NEON));
  RunQirPasses(BuildQirPipeline(options), context.GetModule());
  EXPECT_EQ(Kinds(), "Conv2DLayer");
}

TEST_F(ConstantFoldingPassTest, PrintsNoProfileBeforeTheWholeCompilationEnds) {
  host::SetSystemProperty("debug.quiren.runtime.EnableProfiler", "true");
  util::Profiler::ReadSettings();
  AddOutput(Add<qir::ReLULayer>({MakeFloats({2, 2})}));
  host::TakeLogTexts();
  EXPECT_TRUE(ConstantFoldingPass().Run(graph));
  EXPECT_THAT(host::TakeLogTexts(), testing::IsEmpty());
  util::Profiler::PrintReports(1);
  EXPECT_THAT(host::TakeLogTexts(), testing::Contains(testing::HasSubstr("Compiler Status")));
  host::ResetSystemProperties();
  util::Profiler::ReadSettings();
}

// At level 0, the runtime joins the constants.
TEST_F(ConstantFoldingPassTest, GivesTheSameNumbersAtEveryOptimizationLevel) {
  std::vector<std::vector<float>> outputs;
  for (const char* level : {"--opt=0", "--opt=2"}) {
    qir::Context fresh;
    qir::Graph& network = *fresh.GetModule().AddGraph();
    qir::GraphBuilder layers(network);
    const qir::Shape shape(DataType::Float32, {1, 1, 2, 2});
    const auto join = [&](Tensor* a, Tensor* b) {
      const qir::Dimensions dims{1, a->shape[1] + b->shape[1], 2, 2};
      const qir::Shape joined(DataType::Float32, dims);
      return layers.Create<qir::ConcatLayer>(joined, {a, b}, 1u)->GetOutput();
    };
    Tensor* joined = fresh.CreateConstant<float>(shape, {1, 2, 3, 4});
    for (const float start : {5.0f, 9.0f}) {
      const std::vector<float> values{start, start + 1, start + 2, start + 3};
      joined = join(joined, fresh.CreateConstant<float>(shape, values));
    }
    network.AddOutput(join(joined, network.AddInput(shape, {0, 0, true})), {0, 0, true});

    const std::vector<std::string> arguments = {"program", level};
    CompilerOptions options(*GlobalOptions().Parse(arguments));
    ASSERT_TRUE(options.AddTarget(TargetId::NEON));
    const auto runtime = Compile(fresh.GetModule(), options).runtime;
    ASSERT_TRUE(runtime && runtime->Prepare());
    const std::vector<float> input{13, 14, 15, 16};
    std::vector<float>& output = outputs.emplace_back(16);
    ASSERT_TRUE(runtime->SetInferenceInput(0, input.data(), 16));
    ASSERT_TRUE(runtime->SetInferenceOutput(0, output.data(), 64));
    ASSERT_TRUE(runtime->Inference());
  }
  EXPECT_EQ(outputs[0], outputs[1]);
  EXPECT_EQ(outputs[0][15], 16);
}

}  // namespace
}  // namespace quiren::compiler
