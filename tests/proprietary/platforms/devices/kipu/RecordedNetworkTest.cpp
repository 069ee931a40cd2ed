#include <filesystem>
#include <fstream>

#include "proprietary/backends/kipu/passes/Passes.h"
#include "proprietary/platforms/devices/kipu/PatternWrapper.h"
#include "tests/api/Surroundings.h"
#include "tests/support/KipuRuntime.h"
#include "tests/support/SecondProcess.h"
#include "tests/support/ZunaGraph.h"

namespace quiren::platforms::kipu_dev {
namespace {

using namespace quiren::kipu;  // NOLINT: all of it is about the KIPU

// Records a network for the KIPU, the chip's vector processor, without the compiler's tiling: a
// convolution and a sigmoid of 8-bit elements, each as a single tile. Before them, the image is
// copied to the middle of a larger buffer, whose border is the convolution's padding.
class RecordedNetworkTest : public testing::Test {
 protected:
  // Requests two buffers from the memory plan: one for the image with its border, and one for the
  // tensor between the two layers.
  struct AskForMemoryPass : qir::Pass {
    explicit AskForMemoryPass(RecordedNetworkTest& owner) : test(owner) {}
    bool Run(qir::Graph&) override {
      MemCtrl& memory = *qir::FindCompletedPass<CreateMemCtrlPass>(completedPasses)->memory;
      // Only the first layer, the convolution, uses the image of 10 x 10 pixels with 4 channels.
      test.bordered = memory.CreateMemoryRequest(10 * 10 * 4, /*first=*/0, /*last=*/0, kL1First,
                                                 kReadWrite, /*name=*/"", /*leadingShift=*/0);
      // The result of the convolution has 8 x 8 pixels with 8 channels. With -1, its memory is
      // reserved from the layer that computes it to the last one that reads it.
      test.between = memory.AddMemoryRequest(/*owner=*/0, 8 * 8 * 8, /*first=*/-1, /*last=*/-1,
                                             kL2First, kReadWrite, /*name=*/"", /*leadingShift=*/0);
      return true;
    }
    RecordedNetworkTest& test;
  };

  RecordedNetworkTest() {
    qir::Tensor* x = g.AddInput(qir::Dimensions{1, 8, 8, 4});
    x = g.Convolve<qir::Conv2DLayer>(x, 8, {.padding = {1, 1, 1, 1}});
    x = g.Add<qir::SigmoidLayer>(qir::Shape(g.type, x->shape, 1.0f / 256), {x});
    g.AddOutput(x);
  }

  // Returns a tile that is a whole tensor, in a buffer without padding.
  static TileBufferDesc MakeTile(Id handle, const Shape& shape) {
    TileBufferDesc tile;
    tile.handle = handle;
    tile.bufferShape = tile.pitch = tile.fullShape = shape;
    tile.dataOffset = tile.offset = Shape(shape.size(), 0);
    return tile;
  }

  // Records a command for copying or filling memory, which waits for the command that `wait`
  // belongs to. `code` is kCopyRect or kFill. Returns the event by which later commands can wait
  // for it.
  BatchEvent Add(uint32_t code, const void* command, const BatchEvent& wait) {
    ClBatchEvent *waits[] = {wait.get()}, *done = nullptr;
    EXPECT_EQ(clBatchCopyBufferAdvanceVYK(config->batch.get(), code, command, wait ? 1 : 0, waits,
                                          &done, nullptr),
              kSuccess);
    return Own(done);
  }

  // Returns the recorded network as a pattern: the form in which it can be stored, and run later.
  std::vector<uint8_t> Record() {
    // Run the passes that choose the KIPU's operations and plan its memory.
    KipuOpRegistrationTable registrations;
    EXPECT_TRUE(registrations.Load("libkipuop_vyk_nn.vyk.so"));
    KIPUMemoryMgr manager(nullptr, nullptr);
    const CompilerOptions options;
    qir::PassPipeline pipeline;
    pipeline.Add<ParseQirNetworkPass>();
    pipeline.Add<CreateMemCtrlPass>(*config);
    pipeline.Add<CreateKipuOpPass>(registrations);
    pipeline.Add<NetworkDeepFusionPass>();
    pipeline.Add<AskForMemoryPass>(*this);
    pipeline.Add<RunMemoryPlanPass>(options, *config, manager);
    const qir::PassRunResult result = qir::PassManager::Run(pipeline, g.graph);
    EXPECT_TRUE(result.ok);
    if (!result.ok) return {};
    MemCtrl& memory = *qir::FindCompletedPass<CreateMemCtrlPass>(result.completed)->memory;
    auto& operations = qir::FindCompletedPass<CreateKipuOpPass>(result.completed)->operations;
    const dla::MemoryMap& map =
        qir::FindCompletedPass<RunMemoryPlanPass>(result.completed)->memoryMap;
    for (const dla::BufferRecord& buffer : map.mBufferMap) {
      names[static_cast<uint32_t>(buffer.bufferType)] = *manager.FindBufferName(buffer.handle);
    }

    // Fill the buffer of 10 x 10 pixels, and copy the image of 8 x 8 pixels to its middle. Each
    // pixel has 4 bytes. A region begins with its bytes per row and its number of rows. An origin
    // begins with the offset in a row, in bytes, and the number of the row.
    const uint32_t whole[4] = {10 * 4, 10, 1, 1}, part[4] = {8 * 4, 8, 1, 1}, zeros[4] = {},
                   middle[4] = {4, 1, 0, 0};
    const auto getBuffer = [&](Id id) { return memory.GetMemoryObject(id, 0).buffer.get(); };
    const auto border = static_cast<uint8_t>(operations[0].tiling.padValue);
    FillCommand fill;
    fill.mode = FillCommand::kByElement;
    fill.buffer = getBuffer(bordered);
    fill.origin = zeros;
    fill.region = whole;
    fill.rowPitch = 10 * 4;
    fill.slicePitch = fill.thirdPitch = 10 * 10 * 4;
    fill.pattern = &border;
    fill.patternSize = 1;
    CopyRectCommand copy;
    copy.source = getBuffer(g.graph.inputs[0]->GetId());
    copy.target = getBuffer(bordered);
    copy.sourceOrigin = zeros;
    copy.targetOrigin = middle;
    copy.region = part;
    copy.sourceRowPitch = 8 * 4;
    copy.sourceSlicePitch = 8 * 8 * 4;
    copy.targetRowPitch = 10 * 4;
    copy.targetSlicePitch = 10 * 10 * 4;
    std::vector<BatchEvent> done = {Add(kCopyRect, &copy, Add(kFill, &fill, nullptr))};

    // Run the convolution, then the sigmoid.
    const NetworkInfo& network = memory.GetNetwork();
    for (uint32_t layer = 0; layer < 2; ++layer) {
      KernelTiles tiles;
      std::vector<Shape> extents;
      for (const Id id : network.GetLayerInputs(layer)) {
        tiles.inputs.push_back(MakeTile(id, network.GetShape(id)));
      }
      const Id result = network.GetLayerOutputs(layer)[0];
      tiles.outputs.push_back(MakeTile(layer == 0 ? between : result, network.GetShape(result)));
      if (layer == 0) {
        // The convolution reads the image with its border, instead of the network's input.
        TileBufferDesc& image = tiles.inputs[0];
        image.handle = bordered;
        image.bufferShape = image.pitch = {1, 10, 10, 4};
        image.padding = {{0, 0}, {1, 1}, {1, 1}, {0, 0}};
        image.padEnable = true;
      } else {
        tiles.inputs[0].handle = between;
      }
      tiles.tileIndexes = {0};
      tiles.tileCounts = {1};
      for (const TileBufferDesc& input : tiles.inputs) extents.push_back(input.pitch);
      tiles.inputTensors = network.GetLayerInputs(layer);
      tiles.outputTensors = network.GetLayerOutputs(layer);
      Operation& operation = *operations[layer].operation;
      operation.SetInputShapes(extents);
      std::vector<BatchEvent> next;
      EXPECT_TRUE(operation.EmitCommands(config->GetRuntimeContext(), done, next, tiles));
      done = std::move(next);
    }
    return test::FinishPattern(*config);
  }

  // Runs the pattern, and compares its output with that of the same layers in the interpreter.
  void ExpectRightNumbers(const std::vector<uint8_t>& pattern) {
    const auto player = KIPUPlayer::Open(nullptr);
    const auto engine = KIPUEngineBinding::Open(nullptr);
    const auto wrapper =
        PatternWrapper::Create(*player, engine, pattern.data(), pattern.size(), names);
    ASSERT_TRUE(wrapper);

    // Quantise the input for the KIPU: the interpreter gets it as floats.
    constexpr uint32_t kInputSize = 8 * 8 * 4, kOutputSize = 8 * 8 * 8;
    const auto input = KIPUMemory::Allocate(engine, kInputSize),
               output = KIPUMemory::Allocate(engine, kOutputSize);
    const qir::Shape& type = g.graph.inputs[0]->shape;
    const auto numbers = test::GraphRunner::MakeInputs(g.graph)[0];
    for (size_t i = 0; i < numbers.size(); ++i) {
      input->GetHost()[i] = std::lround(numbers[i] / type.GetScale()) + type.GetZeroPoint();
    }

    // Run the pattern. In `names`, 1 is the input and 2 the output.
    ASSERT_TRUE(wrapper->SetIOBuffer(1, *input) && wrapper->SetIOBuffer(2, *output));
    ASSERT_TRUE(input->Flush() && wrapper->Play() && output->Invalidate());
    std::vector<float> results(output->GetHost(), output->GetHost() + kOutputSize);
    for (float& result : results) result /= 256;  // the sigmoid's scale is 1 / 256
    EXPECT_EQ(results, test::GraphRunner::Run(g.graph)[0]);
  }

  test::ZunaGraph g{qir::DataType::UInt8Asymmetric, compiler::TargetId::ZUNA_2_0};
  const std::optional<KIPURuntimeConfig> config = KIPURuntimeConfig::Create(test::OpenKipu(), 0);
  Id bordered = 0, between = 0;           // the buffers that AskForMemoryPass has requested
  std::map<uint32_t, std::string> names;  // of the input (1) and the output (2)
};

// The environment variable that tells the second process in which file the pattern is.
constexpr char kPattern[] = "QUIREN_TEST_PATTERN";

// Records the network, and runs it both here and in a second process, which reads the pattern from
// a file. Both must get the numbers of the interpreter.
TEST_F(RecordedNetworkTest, APatternRunsInAnotherProcess) {
  const std::vector<uint8_t> pattern = Record();
  const std::string path = testing::TempDir() + "kipu-pattern-" + std::to_string(getpid());
  std::ofstream(path, std::ios::binary)
      .write(reinterpret_cast<const char*>(pattern.data()), pattern.size());
  ExpectRightNumbers(pattern);
  const test::Variable file(kPattern, path.c_str());
  EXPECT_TRUE(test::PassInSecondProcess("RecordedNetworkTest.DISABLED*"));
  std::filesystem::remove(path);
}

// Runs in the process that the test above starts. If the network is recorded there again, that must
// give the same bytes as in the first process.
TEST_F(RecordedNetworkTest, DISABLED_StoredPattern) {
  std::ifstream file(std::getenv(kPattern), std::ios::binary);
  const std::vector<uint8_t> stored{std::istreambuf_iterator<char>(file), {}};
  EXPECT_EQ(Record(), stored);
  ExpectRightNumbers(stored);
}

}  // namespace
}  // namespace quiren::platforms::kipu_dev
