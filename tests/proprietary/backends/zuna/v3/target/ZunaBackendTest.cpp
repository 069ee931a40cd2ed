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

// Returns the configuration of a phone with this number of ZUNA 3.0's cores, and a CPU.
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
  const test::Machine machine_{DescribeMachine(/*cores=*/2)};
};

// Returns how many parts of the network were compiled for this target.
size_t CountResults(Runtime& runtime, TargetId::Kind target) {
  return llvm::count_if(runtime.GetCompiledNetwork()->GetFirstGraph().mCompiledResults,
                        [=](const auto& result) { return result->GetTargetKind() == target; });
}

// Compiles MobileNet V1 and V2, stores them, and loads them with another runtime. ZUNA must take
// everything but the softmax in one piece. Also checks how many cores get a program.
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
        EXPECT_LE(CountResults(*compiled, TargetId::NEON), 1u);  // the softmax

        std::vector<uint8_t> stored;
        ASSERT_TRUE(compiled->WriteCompiledNetwork(stored));
        host::TakeLogTexts();  // forget earlier texts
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

// An empty network for ZUNA 3.0, to which tests add layers.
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

// Besides its commands, a compiled network has sections: data for the device, each with a tag that
// says what it holds. Sections.h and SectionRecord.h list the tags. Stored networks contain them,
// so they must stay as they are.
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
  EXPECT_THAT(getTags(*result), ElementsAre(/*kBandwidthSection*/ 2000,
                                            /*kTargetParametersSection*/ 2002,
                                            /*kDirectCoupleSection*/ 3000));
  // The first section has the memory bandwidth for which the network was compiled: by default,
  // 10240 (0x2800) MB/s. It consists of three 32-bit numbers: how many bytes follow (8), how many
  // of them the only field has (4), and the bandwidth.
  EXPECT_THAT(result->mRawSections[0].mData, ElementsAre(8, 0, 0, 0, 4, 0, 0, 0, 0, 0x28, 0, 0));

  // With debug information, one more section tells which operations the commands compute.
  AddBranches(debugged, 1);
  CompilerOptions options;
  options.debugInfo = true;
  const auto other = CompileAlone(debugged, *runtime, options);
  ASSERT_TRUE(other);
  EXPECT_THAT(getTags(*other), ElementsAre(2000, 2002, /*kOpOrigins*/ 1, 3000));
}

// Compiles six convolutions that could run on six cores. The result has a program for each core
// that is used: as many as the option `zunaCores` (`given`) says, but at most five, with a warning.
// Layers of a pack (see DirectCouple.h) run on one core, whatever the option says.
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
    EXPECT_EQ(host::TakeLogTexts().size(), given > 5 ? 1u : 0u);  // the warning
  }
}

// Networks are compiled and stored on a machine with two cores, and restored on one with a single
// core. That must fail for the network that was compiled for two cores.
TEST_F(ZunaBackendTest, RefusesAStoredNetworkThatNeedsMoreCores) {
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
  const test::Machine other(DescribeMachine(/*cores=*/1));
  EXPECT_TRUE(Runtime::CreateDefault()->RestoreCompiledNetwork(forOne));
  host::TakeLogTexts();
  EXPECT_FALSE(Runtime::CreateDefault()->RestoreCompiledNetwork(forTwo));
  EXPECT_THAT(host::TakeLogTexts(),
              Contains("WARNING: ZUNA_3_0 device cannot execute its CompiledResult due to the 2 "
                       "cores that it needs, where there are 1"));
}

// If there are no tiles for a layer, the backend must log an error and return nullptr. The window
// of this pool has 8 rows, and lies within the 40 rows of padding above the image. But a tile must
// not consist of padding alone. The backend would say that it doesn't support the layer, but
// CompileAlone doesn't ask.
TEST_F(ZunaBackendTest, FailsForALayerWithoutTiles) {
  Network network;
  qir::Tensor* x = network.AddInput({1, 8, 8, 16});
  const NNSize window{8, 8}, stride{1, 1};
  const NNPadding padding{.top = 40, .right = 0, .bottom = 40, .left = 0};
  network.AddOutput(
      network.Add<qir::AvgPool2DLayer>(network.Type({1, 1, 1, 16}), {x}, window, stride, padding));
  const auto runtime = Runtime::CreateDefault();
  host::TakeLogTexts();
  EXPECT_EQ(CompileAlone(network, *runtime), nullptr);
  EXPECT_THAT(host::TakeLogTexts(), Contains("ERROR: Failed to fuse selected flows."));
}

// The planner can cut a resize into parts. An annotation of a part tells how far apart its pixels
// are in the image. This part makes 4 rows from 22. If these are 5.5 rows apart, it fits into the
// share buffer. If they are 6.7 rows apart, it doesn't, and must be refused. The result has finer
// steps than the 8-bit image, so other layers take the place of the resize. They must keep the
// annotation.
TEST_F(ZunaBackendTest, RefusesAPartOfAResizeThatDoesNotFit) {
  for (const double rows : {5.5, 6.7}) {
    Network network;
    qir::Tensor* part = network.Add<qir::ResizeLayer>(
        network.Type({1, 4, 8, 8}, /*range=*/0.5), {network.AddInput({1, 22, 8, 8})},
        qir::ResizeMode::kBilinear, /*alignCorners=*/false, /*halfPixelCenters=*/false);
    network.AddOutput(part);
    // The part begins at column 0 and row 0. Its pixels are 1 column and `rows` rows apart.
    const qir::AnnotationValue* numbers[] = {
        network.context.CreateAnnotation(0.), network.context.CreateAnnotation(0.),
        network.context.CreateAnnotation(1.), network.context.CreateAnnotation(rows)};
    part->GetProducer()->annotations.Set(network.context.InternString(qir::kResizeParameter),
                                         network.context.CreateAnnotation(numbers));
    EXPECT_THAT(ZunaBackend(network.target, {}).GetSupportedOperations(network.graph),
                ElementsAre(rows == 5.5, /*the output*/ true));
  }
}

// Compiles and stores the same network in two processes. Memory that they allocate is filled with
// different bytes. If the stored networks differ, they contain memory that was never written.
TEST_F(ZunaBackendTest, StoresTheSameBytesEveryTime) {
  const auto store = [&] {
    Network network;
    AddMobileNetV1(network, /*size=*/64, /*channels=*/16);
    CompilerOptions options;
    options.optimizationLevel = 3;
    options.zunaCores = 3;
    std::vector<uint8_t> stored;
    const auto runtime = Compile(network.context.GetModule(), options);
    if (runtime) runtime->WriteCompiledNetwork(stored);
    return stored;
  };
  const std::string first = test::MakeInSecondProcess(/*filling=*/0x55, store);
  EXPECT_FALSE(first.empty());
  EXPECT_TRUE(first == test::MakeInSecondProcess(/*filling=*/0xAA, store));
}

// If two readers of a tensor need it in buffers of different kinds, the compiler must add a copy.
// In the first network, the filter of a convolution is also an output. In the second one, two
// layers want different channel modes for the same image. The channel mode of a buffer tells how
// much memory a pixel takes there.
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
    image.AddOutput(image.Add<qir::ResizeLayer>(third, {gray}, qir::ResizeMode::kBilinear,
                                                /*alignCorners=*/false,
                                                /*halfPixelCenters=*/false));
    host::TakeLogTexts();
    EXPECT_TRUE(CompileAlone(image, *runtime, options));
    // The four flows are the ReLU, the sum, the resize and a copy of `gray`. Levels 0 and 1 don't
    // look at the readers of a tensor when they choose its mode.
    if (options.optimizationLevel < 2) continue;
    EXPECT_THAT(host::TakeLogTexts(), ElementsAre("INFO: 1 of 4 flows only copy tensors"));
  }
}

}  // namespace
}  // namespace quiren::zuna::V3_0
