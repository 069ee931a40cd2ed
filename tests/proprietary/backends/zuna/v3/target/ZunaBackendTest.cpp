#include <gmock/gmock.h>

#include "api/Registrations.h"
#include "bench/MobileNetGraph.h"
#include "compiler/Compiler.h"
#include "host/platform/LogRecords.h"
#include "proprietary/backends/zuna/v3/target/ZunaBackend.h"
#include "qir/serialization/CompiledResult.h"
#include "runtime/Runtime.h"
#include "tests/api/Surroundings.h"
#include "tests/support/SecondProcess.h"
#include "tests/support/ZunaNetworks.h"

namespace quiren::zuna::V3_0 {
namespace {

using compiler::TargetId;
using testing::Contains;
using testing::ElementsAre;

std::string DescribeMachine(int cores) {
  return fmt::format(R"({{
      "global": {{"kolvex_present": true, "kolvex_version": 2000000}},
      "devices": {{"NEON": {{"version": 1000000}},
                   "ZUNA": {{"version": 3000000, "amount": {}}}}}}})",
                     cores);
}

class ZunaBackendTest : public testing::Test {
 protected:
  ZunaBackendTest() { RegisterAll(); }

  // Compiles for ZUNA 3.0, and for the CPU what ZUNA doesn't take.
  std::unique_ptr<Runtime> Compile(qir::Module& module, CompilerOptions options) {
    options.targets = {TargetId::ZUNA_3_0, TargetId::NEON};
    return compiler::Compile(module, options).runtime;
  }

 private:
  const test::Machine machine_{DescribeMachine(2)};
};

// Returns how many parts of the network were compiled for this target.
size_t CountResults(Runtime& runtime, TargetId::Kind target) {
  return llvm::count_if(runtime.GetCompiledNetwork()->GetFirstGraph().mCompiledResults,
                        [=](const auto& result) { return result->GetTargetKind() == target; });
}

// The networks are compiled, stored, and loaded by another runtime. Only the softmax may be left to
// the CPU.
TEST_F(ZunaBackendTest, RunsMobileNetsButForTheSoftmax) {
  const test::Variable logsCommands("QUIREN_HOST_COMMANDS", "1");
  const auto v1 = bench::MobileNetV1(), v2 = bench::MobileNetV2();
  for (const auto* layers : {&v1, &v2}) {
    for (const auto type : {qir::DataType::UInt8Asymmetric, qir::DataType::Float32}) {
      for (uint8_t cores = 1; cores <= 2; ++cores) {
        bench::MobileNetGraph network(*layers, type);
        CompilerOptions options;
        options.relaxFp32 = true;
        options.zunaCores = cores;
        const auto compiled = Compile(network.context.GetModule(), options);
        ASSERT_TRUE(compiled);
        EXPECT_EQ(CountResults(*compiled, TargetId::ZUNA_3_0), 1u);
        EXPECT_LE(CountResults(*compiled, TargetId::NEON), 1u);

        std::vector<uint8_t> stored;
        ASSERT_TRUE(compiled->WriteCompiledNetwork(stored));
        host::TakeLogTexts();
        ASSERT_TRUE(Runtime::CreateDefault()->RestoreCompiledNetwork(stored));
        // Each core that has a program gives a line in the log. The flows of the first network are
        // a chain in 8 bits, which stays on one core.
        const bool isChain = layers == &v1 && type == qir::DataType::UInt8Asymmetric;
        const auto log = host::TakeLogTexts();
        EXPECT_EQ(llvm::count_if(log,
                                 [](const std::string& line) {
                                   return line.find("type 2, parameters") != std::string::npos;
                                 }),
                  isChain ? 1 : cores);
      }
    }
  }
}

struct Network : test::ZunaGraph {
  explicit Network(qir::DataType type = qir::DataType::UInt8Asymmetric)
      : ZunaGraph(type, TargetId::ZUNA_3_0) {}
};

// Adds convolutions that don't depend on each other, so that each can run on a core of its own.
void AddBranches(Network& network, int count) {
  for (int i = 0; i < count; ++i) {
    qir::Tensor* x = network.AddInput({1, 8, 8, 16});
    network.AddOutput(network.Convolve<qir::Conv2DLayer>(x, 16, {}));
  }
}

// Compiles with the backend alone, without asking it which layers it supports. Returns null if that
// fails.
std::unique_ptr<dla::CompiledResult> CompileAlone(Network& network, Runtime& runtime,
                                                  const CompilerOptions& options = {}) {
  return ZunaBackend(network.target, options)
      .Compile(network.graph, *runtime.GetOrCreateDevice(network.target))
      .TakeResult();
}

// Besides its commands, a compiled network has sections of bytes, each with a number that says what
// it holds. With debug information, there is one more.
TEST_F(ZunaBackendTest, KeepsItsSettingsInSections) {
  const auto runtime = Runtime::CreateDefault();
  const auto getTags = [](const dla::CompiledResult& result) {
    std::vector<uint32_t> tags;
    for (const SectionRecord& section : result.mRawSections) tags.push_back(section.GetTag());
    return tags;
  };
  Network network, debugged;
  AddBranches(network, 1);
  const auto result = CompileAlone(network, *runtime);
  ASSERT_TRUE(result);
  EXPECT_THAT(getTags(*result), ElementsAre(2000, 2002, 3000));
  EXPECT_THAT(result->mRawSections[0].mData, ElementsAre(8, 0, 0, 0, 4, 0, 0, 0, 0, 0x28, 0, 0));

  AddBranches(debugged, 1);
  CompilerOptions options;
  options.debugInfo = true;
  const auto other = CompileAlone(debugged, *runtime, options);
  ASSERT_TRUE(other);
  EXPECT_THAT(getTags(*other), ElementsAre(2000, 2002, 1, 3000));
}

// `given` is the option. A network that is packed with others runs on one core, whatever it says.
TEST_F(ZunaBackendTest, UsesUpToFiveCores) {
  const auto runtime = Runtime::CreateDefault();
  for (const auto& [given, used, isPacked] :
       {std::tuple(0, 1, false), {3, 3, false}, {9, 5, false}, {3, 1, true}}) {
    Network network;
    AddBranches(network, 6);
    if (isPacked) {
      network.graph.begin()->annotations.Set(
          network.context.InternString("packId"),
          network.context.CreateAnnotation(qir::AnnotationKind::UInt32, 7));
    }
    CompilerOptions options;
    options.zunaCores = given;
    host::TakeLogTexts();
    const auto result = CompileAlone(network, *runtime, options);
    ASSERT_TRUE(result);
    EXPECT_EQ(result->mCodeInfoTable.size(), static_cast<size_t>(used));
    EXPECT_EQ(host::TakeLogTexts().size(), given > 5 ? 1u : 0u);
  }
}

// A network that was compiled for two cores is restored on a machine that has only one.
TEST_F(ZunaBackendTest, NeedsTheCoresThatItCompiledFor) {
  const auto store = [&](uint8_t cores) {
    Network network;
    AddBranches(network, 2);
    CompilerOptions options;
    options.zunaCores = cores;
    std::vector<uint8_t> stored;
    const auto compiled = Compile(network.context.GetModule(), options);
    EXPECT_TRUE(compiled && compiled->WriteCompiledNetwork(stored));
    return stored;
  };
  const std::vector<uint8_t> forOne = store(1), forTwo = store(2);
  const test::Machine other(DescribeMachine(1));
  EXPECT_TRUE(Runtime::CreateDefault()->RestoreCompiledNetwork(forOne));
  host::TakeLogTexts();
  EXPECT_FALSE(Runtime::CreateDefault()->RestoreCompiledNetwork(forTwo));
  EXPECT_THAT(host::TakeLogTexts(),
              Contains("WARNING: ZUNA_3_0 device cannot execute its CompiledResult due to the 2 "
                       "cores that it needs, where there are 1"));
}

// No command has room for so much padding. The backend would say that it doesn't support the layer,
// but this test doesn't ask.
TEST_F(ZunaBackendTest, FailsForALayerThatNoCommandCanHold) {
  Network network;
  qir::Tensor* x = network.AddInput({1, 8, 8, 16});
  network.AddOutput(network.Add<qir::AvgPool2DLayer>(network.Type({1, 1, 1, 16}), {x}, NNSize{8, 8},
                                                     NNSize{1, 1}, NNPadding{40, 0, 40, 0}));
  const auto runtime = Runtime::CreateDefault();
  host::TakeLogTexts();
  EXPECT_EQ(CompileAlone(network, *runtime), nullptr);
  EXPECT_THAT(host::TakeLogTexts(), Contains("ERROR: Failed to fuse selected flows."));
}

// Fresh memory holds other bytes in the second process, which must not get into the result.
TEST_F(ZunaBackendTest, StoresTheSameBytesEveryTime) {
  const auto store = [&] {
    Network network;
    AddMobileNetV1(network, 64, 16);
    CompilerOptions options;
    options.optimizationLevel = 3;
    options.zunaCores = 3;
    std::vector<uint8_t> stored;
    const auto runtime = Compile(network.context.GetModule(), options);
    if (runtime) runtime->WriteCompiledNetwork(stored);
    return stored;
  };
  const std::string first = test::MakeInSecondProcess(0x55, store);
  EXPECT_FALSE(first.empty());
  EXPECT_TRUE(first == test::MakeInSecondProcess(0xAA, store));
}

// In the first network, the filter of a convolution is also an output. In the second one, two
// layers want different channel modes for the same image.
TEST_F(ZunaBackendTest, CopiesTensorsThatLayersWantInDifferentBuffers) {
  const auto runtime = Runtime::CreateDefault();
  for (const char* level : {"--opt=0", "--opt=1", "--opt=2", "--opt=3"}) {
    const std::string arguments[] = {"test", level, "--report-dummy-dma"};
    const CompilerOptions options(*GlobalOptions().Parse(arguments));
    Network weights;
    qir::Tensor* x = weights.AddInput({1, 8, 8, 16});
    qir::Tensor* filter = weights.Add<qir::ReLULayer>({weights.AddInput({16, 1, 1, 16})});
    weights.AddOutput(filter);
    weights.AddOutput(
        weights.Convolve<qir::Conv2DLayer>(x, filter, weights.MakeBias(x, filter, 16), {}));
    EXPECT_TRUE(CompileAlone(weights, *runtime, options));

    Network image;
    qir::Tensor* gray = image.Add<qir::ReLULayer>({image.AddInput({1, 24, 24, 1})});
    qir::Tensor* colours = image.AddInput({1, 24, 24, 16});
    image.AddOutput(image.Add<qir::ElementWiseAddLayer>(colours->shape, {colours, gray}));
    qir::Shape third = gray->shape;
    third[1] = 8;
    image.AddOutput(
        image.Add<qir::ResizeLayer>(third, {gray}, qir::ResizeMode::kBilinear, false, false));
    host::TakeLogTexts();
    EXPECT_TRUE(CompileAlone(image, *runtime, options));
    // Lower levels don't look at the readers of a tensor when they choose its mode.
    if (options.optimizationLevel < 2) continue;
    EXPECT_THAT(host::TakeLogTexts(), ElementsAre("INFO: 1 of 4 flows only copy tensors"));
  }
}

}  // namespace
}  // namespace quiren::zuna::V3_0
