#pragma once

#include <unistd.h>

#include <cstdio>
#include <fstream>

#include "common/HwConfig.h"
#include "compiler/Compiler.h"
#include "qir/serialization/CompiledResult.h"
#include "runtime/Device.h"
#include "runtime/Runtime.h"
#include "tests/support/GraphTest.h"

namespace quiren::test {

// Graphs that one accelerator runs all of, from the compiler to the results. Compared with the
// plain kernels.
class AcceleratorTest : public GraphTest {
 protected:
  using TargetId = compiler::TargetId;
  using Values = GraphRunner::Values;

  explicit AcceleratorTest(TargetId::Kind kind) : kind_(kind) {}

  // Registers a backend on a machine with these devices.
  static void RegisterOn(const char* devices, void (*registerBackend)()) {
    const std::string path = testing::TempDir() + "devices-" + std::to_string(getpid()) + ".json";
    std::ofstream(path) << devices;
    setenv("QUIREN_HOST_DEVICES", path.c_str(), 1);
    HwConfig::LoadDeviceConfiguration();
    registerBackend();
    unsetenv("QUIREN_HOST_DEVICES");
    std::remove(path.c_str());
  }

  CompilerOptions MakeOptions(std::vector<std::string> arguments = {}) const {
    arguments.insert(arguments.begin(), "program");
    CompilerOptions options(*GlobalOptions().Parse(arguments));
    options.targets = {kind_};
    return options;
  }

  compiler::CompileStatus Compile(std::vector<std::string> arguments = {}) {
    const CompilerOptions options = MakeOptions(std::move(arguments));
    std::ostringstream report;
    return compiler::Compile(compiler::BuildQirPipeline(options), context.GetModule(), options,
                             *runtime, report);
  }

  const dla::CompiledResult& GetResult() const {
    const auto& results = runtime->GetCompiledNetwork()->GetFirstGraph().mCompiledResults;
    EXPECT_EQ(results.size(), 1u);
    EXPECT_EQ(results.front()->GetTargetKind(), kind_);
    return *results.front();
  }

  // On the inputs that `expected` was computed from.
  std::vector<Values> Infer(const std::vector<Values>& expected) {
    std::vector<Values> inputs = GraphRunner::MakeInputs(graph), outputs;
    for (uint32_t i = 0; i < inputs.size(); ++i) {
      EXPECT_TRUE(
          runtime->SetInferenceInput(i, inputs[i].data(), inputs[i].size() * sizeof(float)));
    }
    for (const Values& values : expected) {
      Values& output = outputs.emplace_back(values.size());
      EXPECT_TRUE(runtime->SetInferenceOutput(outputs.size() - 1, output.data(),
                                              output.size() * sizeof(float)));
    }
    EXPECT_TRUE(runtime->Inference());
    return outputs;
  }

  // Compiles, runs, stores, restores and runs once more.
  void ExpectSameNumbers(float tolerance = 1e-5f, std::vector<std::string> arguments = {}) {
    const std::vector<Values> expected = GraphRunner::Run(graph);
    const auto check = [&] {
      const std::vector<Values> outputs = Infer(expected);
      for (size_t i = 0; i < expected.size(); ++i) {
        EXPECT_THAT(outputs[i], testing::Pointwise(testing::FloatNear(tolerance), expected[i]));
      }
    };
    ASSERT_EQ(Compile(std::move(arguments)), compiler::CompileStatus::kSuccess);
    std::vector<uint8_t> stored;
    ASSERT_TRUE(runtime->WriteCompiledNetwork(stored));
    ASSERT_TRUE(runtime->Prepare());
    check();
    runtime = Runtime::CreateDefault();
    ASSERT_TRUE(runtime->RestoreCompiledNetwork(stored));
    check();
  }

  template <typename T, typename... Parameters>
  qir::Tensor* AddConvolution(qir::Tensor* input, const qir::Dimensions& filter,
                              const qir::Dimensions& output, Parameters... parameters) {
    return Add<T>({qir::DataType::Float32, output},
                  {input, MakeFloats(filter), MakeFloats({output.Back()})}, parameters...);
  }

  std::unique_ptr<Runtime> runtime = Runtime::CreateDefault();

 private:
  TargetId::Kind kind_;
};

}  // namespace quiren::test
