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
  // Adds a layer that joins two tensors of the shape {1, n, 2, 2} along axis 1.
  Tensor* Join(Tensor* a, Tensor* b) {
    const qir::Dimensions dims{1, a->shape[1] + b->shape[1], 2, 2};
    return Add<qir::ConcatLayer>({DataType::Float32, dims}, {a, b}, 1u);
  }
};

// Two layers join constants, and a third one joins their result with the input. Only this third
// layer can't be folded.
TEST_F(ConstantFoldingPassTest, FoldsAChainOfLayers) {
  const qir::Dimensions dims{1, 1, 2, 2};
  Tensor* joined = Join(Join(MakeFloats(dims), MakeFloats(dims)), MakeFloats(dims));
  AddOutput(Join(joined, AddInput(dims)));
  RunAndCompare(ConstantFoldingPass());
  EXPECT_EQ(Kinds(), "ConcatLayer");
  EXPECT_TRUE(graph.Verify());
}

// The result of the ReLU is constant. A multiplication reads it twice, and it is an output, too.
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
  Tensor* halfPrecisionWeights =
      context.CreateFilledConstant({DataType::Float16, dims}, /*value=*/3);
  Tensor* weights = Add<qir::CastLayer>({DataType::Float32, dims}, {halfPrecisionWeights});
  AddOutput(Add<qir::ElementWiseMulLayer>({AddInput(dims), weights}));
  RunAndCompare(ConstantFoldingPass());
  EXPECT_EQ(Kinds(), "ElementWiseMulLayer");
}

TEST_F(ConstantFoldingPassTest, KeepsStatesDynamicResultsAndSynchronisation) {
  // The result of an InitOnceLayer differs between the first inference and later ones.
  const qir::Shape state(DataType::Int8Asymmetric, {1, 1, 1, 4}, /*scale=*/0.5f, /*zeroPoint=*/0);
  Tensor* initial = context.CreateFilledConstant(state, /*value=*/3);
  AddOutput(Add<qir::InitOnceLayer>({initial, initial}));

  // Both operands of the FillLayer are constant, but its result has a dynamic extent.
  Tensor* dynamicResult =
      Add<qir::FillLayer>({DataType::Float32, {qir::kDynamic}}, {MakeInts({4}), MakeFloats({1})});
  AddOutput(dynamicResult);

  // A WaitLayer has no result that a constant could replace.
  builder.Create<qir::WaitLayer>({}, {});

  const std::string before = Kinds();
  ASSERT_TRUE(ConstantFoldingPass().Run(graph));
  EXPECT_EQ(Kinds(), before);
}

// The CPU only supports convolutions with a constant filter, but here a ReLU computes the filter.
// Once ConstantFoldingPass has made a constant of it, MergePadIntoUsersPass can let the convolution
// add the padding itself. So neither the ReLULayer nor the PadLayer is left.
TEST_F(ConstantFoldingPassTest, AConvolutionTakesOverPaddingOnceItsFilterIsFolded) {
  const qir::Dimensions imageDims{1, 4, 4, 1};
  // One row or column of padding on each side of the image.
  Tensor* padded = Add<qir::PadLayer>({DataType::Float32, {1, 6, 6, 1}},
                                      {AddInput(imageDims), MakePairs({0, 0, 1, 1, 1, 1, 0, 0})});
  Tensor* filter = Add<qir::ReLULayer>({MakeFloats({1, 3, 3, 1})});
  AddOutput(Add<qir::Conv2DLayer>({DataType::Float32, imageDims}, {padded, filter, MakeFloats({1})},
                                  /*stride=*/NNSize{1, 1}, NNPadding(),
                                  /*dilationRate=*/NNSize{1, 1}));
  CompilerOptions options;
  ASSERT_TRUE(options.AddTarget(TargetId::NEON));
  RunQirPasses(BuildQirPipeline(options), context.GetModule());
  EXPECT_EQ(Kinds(), "Conv2DLayer");
}

// To compute constants, the pass compiles and runs small networks. Normally, a runtime prints the
// profiler's reports when it is destroyed. The runtimes of these networks mustn't do so.
TEST_F(ConstantFoldingPassTest, PrintsNoProfileBeforeTheWholeCompilationEnds) {
  host::SetSystemProperty("debug.quiren.runtime.EnableProfiler", "true");
  util::Profiler::ReadSettings();
  AddOutput(Add<qir::ReLULayer>({MakeFloats({2, 2})}));
  host::TakeLogTexts();
  EXPECT_TRUE(ConstantFoldingPass().Run(graph));
  EXPECT_THAT(host::TakeLogTexts(), testing::IsEmpty());

  util::Profiler::PrintReports(/*inferences=*/1);
  EXPECT_THAT(host::TakeLogTexts(), testing::Contains(testing::HasSubstr("Compiler Status")));

  // Switch the profiler off again, for later tests.
  host::ResetSystemProperties();
  util::Profiler::ReadSettings();
}

// The network joins three constants, and then its input, to one long tensor. At level 0, it does
// all of this at each inference. At level 2, ConstantFoldingPass joins the constants beforehand.
TEST_F(ConstantFoldingPassTest, GivesTheSameNumbersAtEveryOptimizationLevel) {
  std::vector<std::vector<float>> outputs;  // one for each level
  for (const char* level : {"--opt=0", "--opt=2"}) {
    qir::Context fresh;
    qir::Graph& network = *fresh.GetModule().AddGraph();
    qir::GraphBuilder layers(network);
    const qir::Shape shape(DataType::Float32, {1, 1, 2, 2});
    // Adds a layer that appends `b` to `a`, along axis 1.
    const auto append = [&](Tensor* a, Tensor* b) {
      const qir::Dimensions dims{1, a->shape[1] + b->shape[1], 2, 2};
      const qir::Shape result(DataType::Float32, dims);
      return layers.Create<qir::ConcatLayer>(result, {a, b}, /*axis=*/1u)->GetOutput();
    };

    // Join constants with the numbers 1 to 4, 5 to 8, and 9 to 12.
    Tensor* joined = fresh.CreateConstant<float>(shape, {1, 2, 3, 4});
    for (const float start : {5.0f, 9.0f}) {
      const std::vector<float> values{start, start + 1, start + 2, start + 3};
      joined = append(joined, fresh.CreateConstant<float>(shape, values));
    }
    // Append the input. The result is the network's output.
    network.AddOutput(append(joined, network.AddInput(shape, {0, 0, true})), {0, 0, true});

    const std::vector<std::string> arguments = {"program", level};
    CompilerOptions options(*GlobalOptions().Parse(arguments));
    ASSERT_TRUE(options.AddTarget(TargetId::NEON));
    const auto runtime = Compile(fresh.GetModule(), options).runtime;
    ASSERT_TRUE(runtime && runtime->Prepare());

    // Run it with the numbers 13 to 16 as input, so that the output has the numbers 1 to 16.
    const std::vector<float> input{13, 14, 15, 16};
    std::vector<float>& output = outputs.emplace_back(16);
    ASSERT_TRUE(runtime->SetInferenceInput(0, input.data(), 4 * sizeof(float)));
    ASSERT_TRUE(runtime->SetInferenceOutput(0, output.data(), 16 * sizeof(float)));
    ASSERT_TRUE(runtime->Inference());
  }
  EXPECT_EQ(outputs[0], outputs[1]);
  EXPECT_EQ(outputs[0][15], 16);
}

}  // namespace
}  // namespace quiren::compiler
