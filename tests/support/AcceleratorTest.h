#pragma once

#include <unistd.h>

#include <cstdio>
#include <fstream>

#include "common/HwConfig.h"
#include "common/Log.h"
#include "compiler/Compiler.h"
#include "compiler/TargetRegistry.h"
#include "qir/serialization/CompiledResult.h"
#include "runtime/Device.h"
#include "runtime/HostDeviceMemoryManager.h"
#include "runtime/Runtime.h"
#include "tests/support/GraphTest.h"
#include "tests/support/NetworkExample.h"

namespace quiren::test {

// Expects `device` to refuse `result` if its output lies in a buffer of inputs, which can be the
// caller's memory, or in a buffer of code, which would then run. A damaged stored network can have
// such an output.
inline void ExpectThatOnlyOutputsAreWritten(Device& device, dla::CompiledResult& result) {
  const uint64_t output = result.mIOOpndToTensorMap.mOutputMap.begin()->second[0].mId;
  dla::BufferType& type = result.mMemoryMap.GetBufferOfObject(output).bufferType;
  const dla::BufferType original = type;
  for (const dla::BufferType other : {dla::BufferType::kInput, dla::BufferType::kCode}) {
    type = other;
    EXPECT_FALSE(device.PreprocessCompiledResult(result)) << static_cast<int>(other);
  }
  // With the original type, the device accepts the result. So it was the type that it refused.
  type = original;
  EXPECT_TRUE(device.PreprocessCompiledResult(result));
}

// A base for tests of an accelerator's backend and its device. The test adds layers to `graph`.
// ExpectSameNumbers compiles and runs them, and compares the results with the plain kernels:
//
//   TEST_F(GPUTargetTest, Negates) {
//     AddOutput(Add<qir::NegLayer>({AddInput({1, 4, 4, 8})}));
//     ExpectSameNumbers();
//   }
class AcceleratorTest : public GraphTest {
 protected:
  using TargetId = compiler::TargetId;
  using Values = GraphRunner::Values;

  explicit AcceleratorTest(TargetId::Kind kind) : kind_(kind) {}

  // Calls `registerBackend` on a machine with these devices, which are written as in the machine's
  // configuration: R"({"devices": {"GPU": {}}})".
  static void RegisterOn(const char* devices, void (*registerBackend)()) {
    const std::string path = testing::TempDir() + "devices-" + std::to_string(getpid()) + ".json";
    std::ofstream(path) << devices;
    setenv("QUIREN_HOST_DEVICES", path.c_str(), 1);
    HwConfig::LoadDeviceConfiguration();
    registerBackend();
    unsetenv("QUIREN_HOST_DEVICES");
    std::remove(path.c_str());
  }

  // Returns options for the accelerator alone. `arguments` are written as in a command line:
  // "--opt=1".
  CompilerOptions MakeOptions(std::vector<std::string> arguments = {}) const {
    arguments.insert(arguments.begin(), "program");
    CompilerOptions options(*GlobalOptions().Parse(arguments));
    options.targets = {kind_};
    return options;
  }

  // Compiles `graph` into `runtime`. Logs the reasons if the accelerator can't run all layers.
  compiler::CompileStatus Compile(std::vector<std::string> arguments = {}) {
    const CompilerOptions options = MakeOptions(std::move(arguments));
    const auto target = TargetRegistry::Get().CreateTarget(options, kind_);
    if (!target) {
      ADD_FAILURE() << "there is no " << TargetId::KindName(kind_)
                    << ": its stand-in in host/ is missing, or the test's devices don't list it";
      return compiler::CompileStatus::kNoExecPlan;
    }
    const auto status = compiler::Compile(context.GetModule(), options, *runtime);
    if (status == compiler::CompileStatus::kNoExecPlan) {
      for (const std::string& reason : target->GetUnsupportedReasons(graph)) LogError("{}", reason);
    }
    return status;
  }

  // Returns what the backend has made of `graph`: a single result, since no other backend takes
  // part.
  const dla::CompiledResult& GetResult() const {
    const auto& results = runtime->GetCompiledNetwork()->GetFirstGraph().mCompiledResults;
    EXPECT_EQ(results.size(), 1u);
    EXPECT_EQ(results.front()->GetTargetKind(), kind_);
    return *results.front();
  }

  // Returns the outputs that the accelerator computes from the example's inputs.
  std::vector<Values> Infer(const NetworkExample& example) {
    const auto values = example.Infer(*runtime);
    EXPECT_TRUE(values);
    return values.value_or(std::vector<Values>());
  }

  // Compiles and runs `graph`, then restores the stored network and runs that, too. Expects the
  // numbers of the plain kernels both times, give or take `tolerance`. `arguments` are those of
  // MakeOptions.
  void ExpectSameNumbers(float tolerance = 1e-5f, std::vector<std::string> arguments = {}) {
    const NetworkExample example(graph);
    const auto runAndCompare = [&] {
      const std::vector<Values> outputs = Infer(example);
      for (size_t i = 0; i < outputs.size(); ++i) {
        EXPECT_THAT(outputs[i],
                    testing::Pointwise(testing::FloatNear(tolerance), example.outputs[i]));
      }
    };

    // Run the network as it was compiled.
    ASSERT_EQ(Compile(std::move(arguments)), compiler::CompileStatus::kSuccess);
    std::vector<uint8_t> stored;
    ASSERT_TRUE(runtime->WriteCompiledNetwork(stored));
    ASSERT_TRUE(runtime->Prepare());
    runAndCompare();

    // Run the stored network in a new runtime.
    runtime = Runtime::CreateDefault();
    ASSERT_TRUE(runtime->RestoreCompiledNetwork(stored));
    runAndCompare();

    // Damage each compiled result, and expect its device to notice that.
    for (const auto& result : runtime->GetCompiledNetwork()->GetFirstGraph().mCompiledResults) {
      Device& device = runtime->GetDevice(result->GetTargetKind());
      // Devices with memory of their own aren't checked: only they know what their code writes.
      if (dynamic_cast<HostDeviceMemoryManager*>(&device.GetMemoryManager())) {
        ExpectThatOnlyOutputsAreWritten(device, *result);
      }
    }
  }

  // Adds a convolution of class T with a constant filter and bias. `filter` and `output` are the
  // extents of the filter and of the result. For `parameters`, see the layer in LayerKinds.def.
  template <typename T, typename... Parameters>
  qir::Tensor* AddConvolution(qir::Tensor* input, const qir::Dimensions& filter,
                              const qir::Dimensions& output, Parameters... parameters) {
    return Add<T>({qir::DataType::Float32, output},
                  {input, MakeFloats(filter), MakeFloats({output.Back()})}, parameters...);
  }

  // Adds layers that the GPU, the IMG and the KIPU all support. They read `x`, which must have the
  // extents [4, 4, 6, 8]: 4 images of 4 rows, 6 columns and 8 channels. Each result becomes an
  // output.
  void AddCommonLayers(qir::Tensor* x) {
    using namespace qir;
    const auto floats = [](const Dimensions& dims) { return Shape(DataType::Float32, dims); };
    AddOutput(Add<ReLULayer>({x}));
    AddOutput(Add<ReLU1Layer>({x}));
    AddOutput(Add<SigmoidLayer>({x}));
    AddOutput(Add<TanhLayer>({x}));
    AddOutput(Add<PReluLayer>({x, MakeFloats({8})}));
    AddOutput(Add<SoftMaxLayer>({x}, /*beta=*/2.0f, /*axis=*/1u));

    // Where the second operand is smaller than `x`, it is broadcast: [8] has a value for each
    // channel, and [6, 1] one for each column.
    AddOutput(Add<ElementWiseAddLayer>({x, MakeFloats({8})}));
    AddOutput(Add<ElementWiseSubLayer>({x, MakeFloats({6, 1})}));
    AddOutput(Add<ElementWiseMulLayer>({x, x}));
    AddOutput(Add<ElementWiseDivLayer>({x, MakeFloats({4, 1, 1, 8})}));
    AddOutput(Add<ElementWiseMaxLayer>({x, MakeFloats({8})}));
    AddOutput(Add<ElementWiseMinLayer>({x, MakeFloats({1})}));

    // The parameters of a pool are its window, stride and padding.
    AddOutput(Add<AvgPool2DLayer>({x}, NNSize{3, 3}, NNSize{1, 1}, NNPadding{1, 1, 1, 1}));
    AddOutput(Add<L2Pool2DLayer>(floats({4, 2, 5, 8}), {x}, NNSize{2, 2},
                                 NNSize{.width = 1, .height = 2}, NNPadding{}));

    AddOutput(Add<ConcatLayer>(floats({4, 4, 18, 8}), {x, x, x}, /*axis=*/2u));
    AddOutput(Add<ReshapeLayer>(floats({8, 96}), {x}));
    AddOutput(Add<TransposeLayer>(floats({6, 4, 8, 4}), {x, MakeInts({2, 0, 3, 1})}));

    // A negative axis counts from the end: -1 stands for the channels, and -2 for the columns.
    AddOutput(Add<MeanLayer>(floats({4, 8}), {x, MakeInts({1, -2})}, /*keepDims=*/false));
    AddOutput(Add<MeanLayer>(floats({4, 1, 6, 1}), {x, MakeInts({-1, 1})}, /*keepDims=*/true));

    AddOutput(Add<ResizeLayer>(floats({4, 7, 9, 8}), {x}, ResizeMode::kBilinear,
                               /*alignCorners=*/false, /*halfPixelCenters=*/false));
    AddOutput(Add<ResizeLayer>(floats({4, 2, 9, 8}), {x}, ResizeMode::kNearest,
                               /*alignCorners=*/false, /*halfPixelCenters=*/false));
    AddOutput(Add<DepthToSpaceLayer>(floats({4, 8, 12, 2}), {x}, /*blockSize=*/2));
    AddOutput(Add<SpaceToDepthLayer>(floats({4, 2, 3, 32}), {x}, /*blockSize=*/2));

    // Add 1 row above and 2 below the image, and 1 column on its right.
    AddOutput(Add<PadLayer>(floats({4, 7, 7, 8}), {x, MakePairs({0, 0, 1, 2, 0, 1, 0, 0})}));
    // Take the elements from [0, 3, 1, 2] on. The rows are taken in reverse order, and every second
    // column and every fifth channel.
    AddOutput(Add<StridedSliceLayer>(floats({4, 3, 3, 2}),
                                     {x, MakeInts({0, 3, 1, 2}), MakeInts({1, -1, 2, 5})}));
    // The constants are the height and width of a block, and how many rows and columns to remove
    // from the result or to add to the input.
    AddOutput(Add<BatchToSpaceLayer>(floats({1, 8, 12, 8}),
                                     {x, MakeInts({2, 2}), MakePairs({0, 0, 0, 0})}));
    AddOutput(Add<SpaceToBatchLayer>(floats({8, 5, 4, 8}),
                                     {x, MakeInts({1, 2}), MakePairs({1, 0, 0, 2})}));
  }

  std::unique_ptr<Runtime> runtime = Runtime::CreateDefault();

 private:
  TargetId::Kind kind_;
};

}  // namespace quiren::test
