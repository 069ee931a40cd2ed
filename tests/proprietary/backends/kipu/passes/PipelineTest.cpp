#include <filesystem>
#include <fstream>
#include <regex>

#include "host/platform/LogRecords.h"
#include "host/platform/Properties.h"
#include "proprietary/backends/kipu/passes/Passes.h"
#include "proprietary/backends/kipu/platform/Buffers.h"
#include "tests/support/KipuRuntime.h"
#include "tests/support/ZunaGraph.h"

namespace quiren::kipu {
namespace {

using platforms::kipu_dev::KIPUMemoryMgr;
using testing::ElementsAre;
using testing::HasSubstr;

// Lets a function of the test request memory. Takes the place of BuildTileJobPass, which would cut
// the network into tiles and request memory for them.
struct AskForMemoryPass : qir::Pass {
  explicit AskForMemoryPass(std::function<void(MemCtrl&)> function) : ask(std::move(function)) {}
  bool Run(qir::Graph&) override {
    ask(*qir::FindCompletedPass<CreateMemCtrlPass>(completedPasses)->memory);
    return true;
  }
  std::function<void(MemCtrl&)> ask;
};

// Requests memory for each tensor that passes from one layer to another. It is needed from the
// layer that computes the tensor to the last one that reads it.
void AskForTensors(MemCtrl& memory) {
  const NetworkInfo& network = memory.GetNetwork();
  for (uint32_t layer = 0; layer < network.GetLayerCount(); ++layer) {
    for (const Id id : network.GetLayerOutputs(layer)) {
      if (!network.IsIntermediate(id)) continue;
      memory.AddMemoryRequest(layer, network.GetTensor(id)->shape.GetByteSize(), /*first=*/-1,
                              /*last=*/-1, kL1First, kReadWrite, "T" + std::to_string(layer),
                              /*leadingShift=*/layer == 1 ? 16 : 0);
    }
  }
}

class KipuPipelineTest : public testing::Test {
 protected:
  KipuPipelineTest() {
    EXPECT_TRUE(operations.Load("libkipuop_vyk_nn.vyk.so"));
    EXPECT_TRUE(config);
  }
  ~KipuPipelineTest() override { host::ResetSystemProperties(); }

  // Runs the passes that compile the graph, up to the one that creates buffers for memory requests.
  // `ask` makes these requests.
  qir::PassRunResult Run(const std::function<void(MemCtrl&)>& ask) {
    qir::PassPipeline first, pipeline;
    first.Add<OperationFusionPass>(operations);
    EXPECT_TRUE(qir::PassManager::Run(first, g.graph).ok);
    pipeline.Add<ParseQirNetworkPass>();
    pipeline.Add<CreateMemCtrlPass>(*config);
    pipeline.Add<CreateKipuOpPass>(operations);
    pipeline.Add<NetworkDeepFusionPass>();
    pipeline.Add<AskForMemoryPass>(ask);
    pipeline.Add<RunMemoryPlanPass>(options, *config, manager);
    return qir::PassManager::Run(pipeline, g.graph);
  }

  // Adds a quantised network that classifies images.
  void AddNetwork() {
    using namespace qir;  // NOLINT: all of it is about layers
    const auto name = [&](uint32_t operation, const char* text) {
      g.builder.origin = g.context.CreateOrigin(operation, text);
    };
    Tensor* x = g.AddInput(Dimensions{1, 8, 8, 3});
    name(0, "convolution");
    x = g.Convolve<Conv2DLayer>(x, 8, {.stride = {2, 2}, .padding = {0, 1, 1, 0}});
    x = g.Add<ReLU6Layer>({x});
    name(1, "pool");
    x = g.Pool<MaxPool2DLayer>(x, {.height = 2, .width = 2, .stride = {2, 2}});
    name(2, "reshape");
    x = g.Add<ReshapeLayer>(qir::Shape(x->shape.type, {1, 32}, x->shape.quant), {x});
    name(3, "fully connected");
    Tensor* weights = g.MakeConstant({10, 32});
    x = g.Add<FullyConnectedLayer>(g.Type({1, 10}, 6), {x, weights, g.MakeBias(x, weights, 10)});
    name(4, "softmax");
    x = g.Add<SoftMaxLayer>(qir::Shape(x->shape.type, x->shape, 1.0f / 256), {x}, 1.0f, 1u);
    g.AddOutput(x);
  }

  struct Graph : test::ZunaGraph {
    Graph() : ZunaGraph(qir::DataType::UInt8Asymmetric, compiler::TargetId::ZUNA_2_0) {}
    using ZunaGraph::builder;
  } g;
  CompilerOptions options;
  KipuOpRegistrationTable operations;
  const std::optional<KIPURuntimeConfig> config =
      KIPURuntimeConfig::Create(test::OpenKipu(), /*reservedL1=*/0);
  KIPUMemoryMgr manager{/*settings=*/nullptr, /*engine=*/nullptr};
};

// Reads a file, and replaces the ids of tensors and requests with "#", because they differ from run
// to run.
std::string ReadWithoutIds(const std::string& path) {
  std::ostringstream text;
  text << std::ifstream(path).rdbuf();
  const std::string withoutHandles =
      std::regex_replace(text.str(), std::regex(R"(\n\d+,)"), "\n#,");
  return std::regex_replace(withoutHandles, std::regex(R"(,(T\d),\d+,\d+,)"), ",$1,#,#,");
}

TEST_F(KipuPipelineTest, ANetworkBecomesOperationsWithAPlaceInMemory) {
  // Let the passes write files for developers, which list the layers and the buffers.
  const std::string folder = testing::TempDir() + "kipu-pipeline-" + std::to_string(getpid()) + "/";
  std::filesystem::create_directory(folder);
  host::SetSystemProperty("debug.quiren.kipu.KIPUDumpDebugInfo", "1");
  host::SetSystemProperty("debug.quiren.kipu.KIPULogTmpPath", folder);

  AddNetwork();
  {
    const qir::PassRunResult result = Run(AskForTensors);
    ASSERT_TRUE(result.ok);
    // The CompositeLayer is the convolution with its ReLU6.
    EXPECT_EQ(g.Kinds(),
              "CompositeLayer MaxPool2DLayer ReshapeLayer FullyConnectedLayer "
              "SoftMaxLayer");

    // Network.txt has the expected text of both files.
    std::ostringstream text, expected;
    text << std::ifstream(folder + "layer_info.csv").rdbuf()
         << ReadWithoutIds(folder + "kipu_dump_mem_info.csv");
    expected << std::ifstream(QUIREN_TEST_DATA "/Network.txt").rdbuf();
    EXPECT_EQ(text.str(), expected.str());
    std::filesystem::remove_all(folder);

    // The buffer of each constant has the constant's bytes.
    MemCtrl& memory = *qir::FindCompletedPass<CreateMemCtrlPass>(result.completed)->memory;
    const NetworkInfo& network = memory.GetNetwork();
    uint32_t constants = 0;
    for (uint32_t layer = 0; layer < network.GetLayerCount(); ++layer) {
      for (const Id id : network.GetLayerInputs(layer)) {
        const qir::Constant* constant = AsConstant(network.GetTensor(id));
        if (!constant) continue;
        ++constants;
        const Buffer buffer = memory.GetMemoryObject(id, 0).buffer;
        void* mapped = MapCLBuffer(*config, buffer, constant->size);
        ASSERT_TRUE(mapped);
        EXPECT_EQ(std::memcmp(mapped, constant->data, constant->size), 0);
        EXPECT_TRUE(UnMapCLBuffer(*config, buffer, mapped));
      }
    }
    // The convolution and the fully connected layer have weights and a bias each.
    EXPECT_EQ(constants, 4);

    // The memory map has the buffers of the graph's input (GI_) and output (GO_).
    const dla::MemoryMap& map =
        qir::FindCompletedPass<RunMemoryPlanPass>(result.completed)->memoryMap;
    ASSERT_EQ(map.mBufferMap.size(), 2);
    EXPECT_THAT(manager.FindBufferName(map.mBufferMap[0].handle).value(), HasSubstr("GI_"));
    EXPECT_THAT(manager.FindBufferName(map.mBufferMap[1].handle).value(), HasSubstr("GO_"));
    EXPECT_EQ(map.GetBufferOfObject(g.graph.inputs[0]->GetId()).targetSize, 8 * 8 * 3);
  }
  // The passes in `result` owned the buffers, and are destroyed now.
  EXPECT_EQ(manager.CountDeviceBuffers(), 0);
}

TEST_F(KipuPipelineTest, ARequestWithoutAPlaceFailsTheCompilation) {
  AddNetwork();
  const auto compileWithRequest = [&](uint32_t type, uint32_t size) {
    return Run([&](MemCtrl& memory) {
             memory.CreateMemoryRequest(size, /*first=*/0, /*last=*/1, type, kReadWrite,
                                        /*name=*/"", /*leadingShift=*/0);
           })
        .ok;
  };
  EXPECT_TRUE(compileWithRequest(kL2Only, config->l2Capacity));

  host::TakeLogRecords();  // forgets earlier lines
  EXPECT_FALSE(compileWithRequest(kL2Only, config->l2Capacity + 1));
  EXPECT_THAT(host::TakeLogTexts()[0],
              HasSubstr("ERROR: RunMemoryPlan() fail to found buffer for tensor:"));
  EXPECT_EQ(manager.CountDeviceBuffers(), 0);
}

TEST_F(KipuPipelineTest, RequestsInTheSameBufferArePartsOfIt) {
  AddNetwork();
  std::vector<Id> ids;
  const qir::PassRunResult result = Run([&](MemCtrl& memory) {
    // These requests aren't needed at the same time, so they share a buffer.
    for (const int32_t layer : {0, 1}) {
      ids.push_back(memory.CreateMemoryRequest(/*size=*/1024, layer, layer, kDramOnly, kReadWrite,
                                               "x", /*leadingShift=*/8));
    }
  });
  ASSERT_TRUE(result.ok);
  MemCtrl& memory = *qir::FindCompletedPass<CreateMemCtrlPass>(result.completed)->memory;

  // Each request has a part of the shared buffer, whose name is `name`.
  const MemoryObject firstRequest = memory.GetMemoryObject(ids[0], /*offset=*/0);
  const std::string name = GetParentName(firstRequest);
  EXPECT_EQ(GetBufferName(firstRequest), name + "_0_x");
  EXPECT_EQ(GetBufferName(memory.GetMemoryObject(ids[1], /*offset=*/0)), name + "_1_x");

  // With an offset, GetMemoryObject() makes a new part each time, from there to the end of the
  // request. The part's name has the offset in hexadecimal (s100), and a number (r0, r1).
  for (const char* number : {"0", "1"}) {
    const MemoryObject part = memory.GetMemoryObject(ids[0], /*offset=*/256);
    EXPECT_EQ(part.size, 1024 - 256);
    EXPECT_EQ(GetBufferOffset(part.buffer), 8 + 256);  // in the shared buffer
    EXPECT_EQ(GetParentName(part), name);
    EXPECT_EQ(GetBufferName(part), name + "_0_x_s100_r" + number);
  }
  EXPECT_FALSE(memory.GetMemoryObject(ids[0], /*offset=*/1024).buffer);  // the request ends there
}

TEST_F(KipuPipelineTest, ALayerWithoutAnOperationFailsTheCompilation) {
  g.AddOutput(g.Add<qir::ReLULayer>({g.AddInput(qir::Dimensions{1, 4})}));
  g.AddOutput(
      g.Add<qir::ClipLayer>({g.AddInput(qir::Dimensions{1, 4})}, /*ceiling=*/1.0f, /*floor=*/0.0f));
  host::TakeLogRecords();  // forgets earlier lines
  EXPECT_FALSE(Run([](MemCtrl&) {}).ok);
  EXPECT_THAT(host::TakeLogTexts(),
              ElementsAre("ERROR: the KIPU has no operation for layer 1, ClipLayer",
                          "ERROR: Fail to run CreateKipuOpPass"));
}

// A convolution and the ReLU behind it become a CompositeLayer if one operation can compute both.
// Only the last of these three ReLUs can be fused like that.
TEST_F(KipuPipelineTest, FusesOnlyActivationsWithTheSameScaleAndNoOtherReader) {
  qir::Tensor* x = g.AddInput(qir::Dimensions{1, 8, 8, 4});
  const test::ZunaGraph::Window window = {.height = 1, .width = 1};

  x = g.Convolve<qir::Conv2DLayer>(x, /*channels=*/4, window);
  // The result of this ReLU has another scale than that of the convolution.
  x = g.Add<qir::ReLULayer>(g.Type(x->shape, /*range=*/0.5f), {x});

  x = g.Convolve<qir::Conv2DLayer>(x, /*channels=*/4, window);
  g.AddOutput(x);  // so the ReLU below isn't the only reader of the convolution's result
  x = g.Add<qir::ReLULayer>({x});

  x = g.Convolve<qir::Conv2DLayer>(x, /*channels=*/4, window);
  g.AddOutput(g.Add<qir::ReLULayer>({x}));

  ASSERT_TRUE(OperationFusionPass(operations).Run(g.graph));
  EXPECT_EQ(g.Kinds(), "Conv2DLayer ReLULayer Conv2DLayer ReLULayer CompositeLayer");
}

}  // namespace
}  // namespace quiren::kipu
