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

// Requests memory, in place of the pass that cuts the network into tiles.
struct AskForMemoryPass : qir::Pass {
  explicit AskForMemoryPass(std::function<void(MemCtrl&)> function) : ask(std::move(function)) {}
  bool Run(qir::Graph&) override {
    ask(*qir::FindCompletedPass<CreateMemCtrlPass>(completedPasses)->memory);
    return true;
  }
  std::function<void(MemCtrl&)> ask;
};

// Requests memory for each tensor between two layers.
void AskForTensors(MemCtrl& memory) {
  const NetworkInfo& network = memory.GetNetwork();
  for (uint32_t layer = 0; layer < network.GetLayerCount(); ++layer) {
    for (const Id id : network.GetLayerOutputs(layer)) {
      if (!network.IsIntermediate(id)) continue;
      memory.AddMemoryRequest(layer, network.GetTensor(id)->shape.GetByteSize(), -1, -1, kL1First,
                              kReadWrite, "T" + std::to_string(layer), layer == 1 ? 16 : 0);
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

  // A quantised network that tells images apart.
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
  const std::optional<KIPURuntimeConfig> config = KIPURuntimeConfig::Create(test::OpenKipu(), 0);
  KIPUMemoryMgr manager{nullptr, nullptr};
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
  const std::string folder = testing::TempDir() + "kipu-pipeline-" + std::to_string(getpid()) + "/";
  std::filesystem::create_directory(folder);
  host::SetSystemProperty("debug.quiren.kipu.KIPUDumpDebugInfo", "1");
  host::SetSystemProperty("debug.quiren.kipu.KIPULogTmpPath", folder);
  AddNetwork();
  {
    const qir::PassRunResult result = Run(AskForTensors);
    ASSERT_TRUE(result.ok);
    EXPECT_EQ(g.Kinds(),
              "CompositeLayer MaxPool2DLayer ReshapeLayer FullyConnectedLayer "
              "SoftMaxLayer");
    std::ostringstream text, expected;
    text << std::ifstream(folder + "layer_info.csv").rdbuf()
         << ReadWithoutIds(folder + "kipu_dump_mem_info.csv");
    expected << std::ifstream(QUIREN_TEST_DATA "/Network.txt").rdbuf();
    EXPECT_EQ(text.str(), expected.str());
    std::filesystem::remove_all(folder);

    // Each constant has its bytes.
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
    EXPECT_EQ(constants, 4);

    const dla::MemoryMap& map =
        qir::FindCompletedPass<RunMemoryPlanPass>(result.completed)->memoryMap;
    ASSERT_EQ(map.mBufferMap.size(), 2);
    EXPECT_THAT(manager.FindBufferName(map.mBufferMap[0].handle).value(), HasSubstr("GI_"));
    EXPECT_THAT(manager.FindBufferName(map.mBufferMap[1].handle).value(), HasSubstr("GO_"));
    EXPECT_EQ(map.GetBufferOfObject(g.graph.inputs[0]->GetId()).targetSize, 192);
  }
  EXPECT_EQ(manager.CountDeviceBuffers(), 0);
}

TEST_F(KipuPipelineTest, ARequestWithoutAPlaceFailsTheCompilation) {
  AddNetwork();
  const auto ask = [&](uint32_t type, uint32_t size) {
    return Run([&](MemCtrl& memory) {
             memory.CreateMemoryRequest(size, 0, 1, type, kReadWrite, "", 0);
           })
        .ok;
  };
  EXPECT_TRUE(ask(kL2Only, config->l2Capacity));
  host::TakeLogRecords();
  EXPECT_FALSE(ask(kL2Only, config->l2Capacity + 1));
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
      ids.push_back(memory.CreateMemoryRequest(1024, layer, layer, kDramOnly, kReadWrite, "x", 8));
    }
  });
  ASSERT_TRUE(result.ok);
  MemCtrl& memory = *qir::FindCompletedPass<CreateMemCtrlPass>(result.completed)->memory;
  const MemoryObject whole = memory.GetMemoryObject(ids[0], 0);
  const std::string name = GetParentName(whole);
  EXPECT_EQ(GetBufferName(whole), name + "_0_x");
  EXPECT_EQ(GetBufferName(memory.GetMemoryObject(ids[1], 0)), name + "_1_x");
  for (const char* number : {"0", "1"}) {
    const MemoryObject part = memory.GetMemoryObject(ids[0], 256);
    EXPECT_EQ(part.size, 768);
    EXPECT_EQ(GetBufferOffset(part.buffer), 264);
    EXPECT_EQ(GetParentName(part), name);
    EXPECT_EQ(GetBufferName(part), name + "_0_x_s100_r" + number);
  }
  EXPECT_FALSE(memory.GetMemoryObject(ids[0], 1024).buffer);
}

TEST_F(KipuPipelineTest, ALayerWithoutAnOperationFailsTheCompilation) {
  g.AddOutput(g.Add<qir::ReLULayer>({g.AddInput(qir::Dimensions{1, 4})}));
  g.AddOutput(g.Add<qir::ClipLayer>({g.AddInput(qir::Dimensions{1, 4})}, 1.0f, 0.0f));
  host::TakeLogRecords();
  EXPECT_FALSE(Run([](MemCtrl&) {}).ok);
  EXPECT_THAT(host::TakeLogTexts(),
              ElementsAre("ERROR: the KIPU has no operation for layer 1, ClipLayer",
                          "ERROR: Fail to run CreateKipuOpPass"));
}

TEST_F(KipuPipelineTest, ActivationsThatChangeTheScaleStayLayers) {
  qir::Tensor* x = g.AddInput(qir::Dimensions{1, 8, 8, 4});
  const test::ZunaGraph::Window window = {.height = 1, .width = 1};
  x = g.Convolve<qir::Conv2DLayer>(x, 4, window);
  x = g.Add<qir::ReLULayer>(g.Type(x->shape, 0.5f), {x});  // another scale
  x = g.Convolve<qir::Conv2DLayer>(x, 4, window);
  g.AddOutput(x);  // read twice
  x = g.Add<qir::ReLULayer>({x});
  x = g.Convolve<qir::Conv2DLayer>(x, 4, window);
  g.AddOutput(g.Add<qir::ReLULayer>({x}));
  ASSERT_TRUE(OperationFusionPass(operations).Run(g.graph));
  EXPECT_EQ(g.Kinds(), "Conv2DLayer ReLULayer Conv2DLayer ReLULayer CompositeLayer");
}

}  // namespace
}  // namespace quiren::kipu
