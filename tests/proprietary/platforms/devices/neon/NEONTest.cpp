#include <cmath>
#include <sstream>

#include "compiler/Compiler.h"
#include "host/platform/LogRecords.h"
#include "proprietary/platforms/devices/neon/Register.h"
#include "proprietary/platforms/devices/qvm/Register.h"
#include "qir/serialization/CompiledResult.h"
#include "runtime/Runtime.h"
#include "tests/support/GraphTest.h"

namespace quiren::neon {
namespace {

using namespace qir;
using compiler::TargetId;
using Values = test::GraphRunner::Values;

// Real numbers to the elements of a tensor, and back.
std::vector<uint8_t> Store(const Shape& shape, const Values& values) {
  std::vector<uint8_t> bytes(shape.GetByteSize());
  for (size_t i = 0; i < values.size(); ++i) {
    if (shape.type == DataType::Float32) {
      std::memcpy(&bytes[4 * i], &values[i], 4);
    } else {
      bytes[i] = std::lround(values[i] / shape.GetScale()) + shape.GetZeroPoint();
    }
  }
  return bytes;
}
Values Load(const Shape& shape, const std::vector<uint8_t>& bytes) {
  Values values(shape.GetNumElements());
  for (size_t i = 0; i < values.size(); ++i) {
    if (shape.type == DataType::Float32) {
      std::memcpy(&values[i], &bytes[4 * i], 4);
    } else {
      const bool isSigned = BaseType(shape.type) == DataType::Int8;
      const int32_t value = isSigned ? static_cast<int8_t>(bytes[i]) : bytes[i];
      values[i] = shape.GetScale() * (value - shape.GetZeroPoint());
    }
  }
  return values;
}

// Networks that go all the way: compiled, loaded, run by the driver library, and compared with the
// plain kernels.
class NEONTest : public test::GraphTest {
 protected:
  static void SetUpTestSuite() {
    qvm::Register();
    Register();
  }
  void SetUp() override { host::TakeLogRecords(); }

  bool Compile(std::vector<std::string> arguments = {}) {
    arguments.insert(arguments.begin(), "test");
    CompilerOptions options(*GlobalOptions().Parse(arguments));
    EXPECT_TRUE(options.AddTarget(TargetId::NEON));
    std::ostringstream report;
    return compiler::Compile(compiler::BuildQirPipeline(options), context.GetModule(), options,
                             *runtime, report) == compiler::CompileStatus::kSuccess &&
           runtime->Prepare();
  }

  std::vector<Values> Infer(const std::vector<Values>& inputs) {
    std::vector<std::vector<uint8_t>> in, out;
    for (size_t i = 0; i < inputs.size(); ++i) {
      in.push_back(Store(inputShapes[i], inputs[i]));
      EXPECT_TRUE(runtime->SetInferenceInput(i, in[i].data(), in[i].size()));
    }
    for (size_t i = 0; i < outputShapes.size(); ++i) {
      out.emplace_back(outputShapes[i].GetByteSize());
      EXPECT_TRUE(runtime->SetInferenceOutput(i, out[i].data(), out[i].size()));
    }
    EXPECT_TRUE(runtime->Inference());
    std::vector<Values> values;
    for (size_t i = 0; i < out.size(); ++i) values.push_back(Load(outputShapes[i], out[i]));
    return values;
  }

  void RememberShapes() {
    for (const Input* input : graph.inputs) inputShapes.push_back(input->shape);
    for (const OutputLayer* output : graph.outputs) {
      outputShapes.push_back(output->GetInput(0)->shape);
    }
  }

  // The driver must give what the plain kernels give, to `tolerance`.
  void CompileAndCompare(float tolerance, std::vector<std::string> arguments = {}) {
    const auto inputs = test::GraphRunner::MakeInputs(graph);
    const auto expected = test::GraphRunner::Run(graph);
    RememberShapes();
    ASSERT_TRUE(Compile(std::move(arguments)));
    const auto results = Infer(inputs);
    ASSERT_EQ(results.size(), expected.size());
    for (size_t i = 0; i < results.size(); ++i) {
      EXPECT_THAT(results[i], testing::Pointwise(testing::FloatNear(tolerance), expected[i]));
    }
  }

  // 3x3 convolution, ReLU, 2x2 pool, fully connected, softmax.
  void BuildClassifier() {
    Tensor* x = AddInput({1, 8, 8, 1});
    x = Add<Conv2DLayer>({DataType::Float32, {1, 8, 8, 4}},
                         {x, MakeFloats({4, 3, 3, 1}), MakeFloats({4})}, NNSize{1, 1},
                         NNPadding{1, 1, 1, 1}, NNSize{1, 1});
    x = Add<ReLULayer>({x});
    x = Add<MaxPool2DLayer>({DataType::Float32, {1, 4, 4, 4}}, {x}, NNSize{2, 2}, NNSize{2, 2},
                            NNPadding());
    x = Add<FullyConnectedLayer>({DataType::Float32, {1, 10}},
                                 {x, MakeFloats({10, 64}), MakeFloats({10})});
    AddOutput(Add<SoftMaxLayer>({x}, 1.0f, 1u));
  }

  std::unique_ptr<Runtime> runtime = Runtime::CreateDefault();
  std::vector<Shape> inputShapes, outputShapes;
};

TEST_F(NEONTest, ClassifiesInFloat) {
  BuildClassifier();
  CompileAndCompare(1e-5f);
}

TEST_F(NEONTest, ClassifiesInHalfPrecision) {
  BuildClassifier();
  CompileAndCompare(5e-3f, {"--relax-fp32"});
}

TEST_F(NEONTest, InnerTensorsMayBeOutputs) {
  Tensor* x = AddInput({1, 4, 4, 2});
  x = Add<Conv2DLayer>({DataType::Float32, {1, 4, 4, 3}},
                       {x, MakeFloats({3, 1, 1, 2}), MakeFloats({3})}, NNSize{1, 1}, NNPadding(),
                       NNSize{1, 1});
  AddOutput(x);
  AddOutput(Add<ReLULayer>({x}));
  CompileAndCompare(1e-5f);
}

}  // namespace
}  // namespace quiren::neon
