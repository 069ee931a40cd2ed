#include "api/Registrations.h"
#include "host/platform/Properties.h"
#include "host/soc/Soc.h"
#include "proprietary/platforms/devices/zuna/ZUNADevice.h"
#include "qir/GraphBuilder.h"
#include "qir/serialization/BlockStreamWriter.h"
#include "qir/serialization/GraphSerializer.h"
#include "quiren/proprietary/zuna1/CommandRecord.h"
#include "runtime/BufferAllocation.h"
#include "tests/api/Surroundings.h"
#include "tests/runtime/RuntimeFixture.h"

namespace quiren::test {
namespace {

using platforms::zuna_linux::ZUNALoadedSections;
using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using zuna1::CommandRecord;
using zuna1::Field;

// Runs on a machine with one version of ZUNA, an accelerator for neural networks.
class ZUNADeviceTest : public RuntimeTest {
 protected:
  explicit ZUNADeviceTest(const char* version = "2000000")
      : machine_(std::string(R"({"global": {"kolvex_present": true, "kolvex_version": 2000000},
                                 "devices": {"ZUNA": {"version": )") +
                 version + "}}}") {
    RegisterAll();
  }

 private:
  const Machine machine_;
};

// A compiled result for ZUNA has sections with extra data, each with a number for its kind: 2000
// for a bandwidth, 2001 for a schedule for several cores, 2002 for parameters of the target, and
// 3000 for parameters of a direct couple. Damaged sections are ignored.
TEST_F(ZUNADeviceTest, ReadsItsSections) {
  runtime = Runtime::CreateDefault();
  Device* device = runtime->GetOrCreateDevice(TargetId::ZUNA_2_0);
  ASSERT_TRUE(device);
  const auto load = [&](std::vector<SectionRecord> sections) {
    return std::unique_ptr<ZUNALoadedSections>(
        static_cast<ZUNALoadedSections*>(device->DeserializeTargetData(sections).release()));
  };

  // Each value is stored behind its length. The record has 8 bytes, and in it the number 40 * 256
  // has 4. The second section lacks its last byte.
  const std::vector<uint8_t> bandwidth = {8, 0, 0, 0, 4, 0, 0, 0, 0, 40, 0, 0};
  EXPECT_EQ(load({{2000, bandwidth}})->mBandwidth->mValue, 40 * 256u);
  EXPECT_FALSE(load({{2000, {bandwidth.begin(), bandwidth.end() - 1}}})->mBandwidth);

  // Two kinds of sections have the same format. The device doesn't know sections of the kind 5.
  const zuna::DirectCoupleInfo info = {{{1, 7}}, {{1, 2}}, {{3, ""}, {4, "text"}}};
  std::vector<uint8_t> bytes = ToBytes(info);
  const auto all = load({{2002, bytes}, {3000, bytes}, {5, bytes}});
  EXPECT_EQ(all->mTargetParameters->mTexts, info.mTexts);
  EXPECT_EQ(all->mDirectCouple->mWords, info.mWords);

  // Of two sections of the same kind, the last one counts, even if it is damaged.
  bytes.pop_back();
  EXPECT_FALSE(load({{3000, ToBytes(info)}, {3000, bytes}})->mDirectCouple);

  const zuna::MultiCoreSchedule schedule = {.tensorTransfers = {{{1, {2, 3}}}},
                                            .placementProperties = {{4, 5}},
                                            .dependencyRows = {"ab"},
                                            .wordLists = {{6}, {}},
                                            .splitPoints = {7, 8}};
  const auto read = load({{2001, ToBytes(schedule)}})->mSchedule;
  EXPECT_EQ(read->tensorTransfers.mTransfers.at(1).mBytesWritten, 3u);
  EXPECT_EQ(read->splitPoints, schedule.splitPoints);
  // There are 19 values, each behind a length of 4 bytes. 9 of them are lists, maps or texts, which
  // also have a count of 8 bytes. The numbers and the text themselves have 56 bytes.
  EXPECT_EQ(ToBytes(schedule).size(), 19 * 4 + 9 * 8 + 56u);
}

// The numbers of tiles into which ZUNA cuts each image of a batch, along each axis.
constexpr uint32_t kTilesX = 2, kTilesY = 3, kTilesC = 4;

// Replaces the simulator of ZUNA. It adds 1 to each element of a batch, whose size is in the
// command. An image has four elements.
struct BatchSimulator : host::soc::Simulator {
  struct Work : host::soc::Job {
    explicit Work(const host::soc::SubCommand& subCommand) : command(subCommand) {}
    // Fails if not all fields of the command agree with the size of the batch.
    State Run() override {
      const auto& record = reinterpret_cast<const CommandRecord&>(*command.buffers[1].data());
      const uint32_t batch = record.Get(Field::outputBatches);
      const uint32_t size = 16 * batch;  // four elements of 4 bytes for each image
      // TestNetwork puts the address of the output first, and then that of the input.
      const auto* input = reinterpret_cast<int32_t*>(command.memory.At(record.words[2], size));
      auto* output = reinterpret_cast<int32_t*>(command.memory.At(record.words[0], size));
      if (!input || !output || record.Get(Field::inputBatches) != batch ||
          record.Get(Field::tilesN) != batch ||
          record.Get(Field::tiles) != kTilesX * kTilesY * kTilesC * batch) {
        return State::kFailed;
      }
      for (uint32_t i = 0; i < 4 * batch; ++i) output[i] = input[i] + 1;
      return State::kDone;
    }
    const host::soc::SubCommand& command;
  };
  std::unique_ptr<host::soc::Job> Start(const host::soc::SubCommand& command) override {
    return std::make_unique<Work>(command);
  }
};

// Another device that can run a dynamic batch.
struct DynamicDevice : TestDevice {
  using TestDevice::TestDevice;
  bool FitDynamicShape(dla::CompiledResult& result) override {
    const auto getSize = [](const dla::MemoryObject& object) {
      return object.GetRuntimeType().GetByteSize64();
    };
    if (!result.FitIOShapes() || !EnlargeDynamicBuffers(result, GetMemoryManager(), getSize))
      return false;
    MapDeviceMemory(result);
    return true;
  }
};

const qir::Dimensions kDims = {qir::kDynamic, 4};  // a dynamic batch of images with four elements

// Adds the graph that a compiled result was made from, which the device needs for the dimensions of
// tensors.
void AttachGraph(dla::CompiledResult& result) {
  const auto& [inputs, outputs] = result.mIOOpndToTensorMap;
  qir::Context context;
  qir::Graph& graph = *context.GetModule().AddGraph();
  const qir::Shape shape(qir::DataType::Int32, kDims);
  for (const auto& [link, entries] : inputs) {
    const uint32_t position = graph.inputs.size();
    graph.AddInput(shape, qir::IOLink(position, 0, true))->SetId(entries[0].mId);
  }
  qir::Tensor* sum =
      qir::GraphBuilder(graph).Create<qir::ReLULayer>(shape, {graph.inputs[0]})->GetOutput();
  sum->SetId(outputs.begin()->second[0].mId);
  graph.AddOutput(sum, qir::IOLink(0, 0, true));
  ASSERT_TRUE(qir::SerializeGraph(result, graph));
}

// Adds a compiled result with a dynamic batch for ZUNA. The command only reads the first input.
void AddDynamic(TestNetwork& network, const std::vector<uint64_t>& inputs, uint64_t output,
                const CommandRecord& command) {
  std::vector<TestNetwork::Operand> operands;
  for (uint64_t input : inputs) operands.push_back({input, kDims});
  dla::CompiledResult& result = network.Add(TargetId::ZUNA_2_0, operands, {{output, kDims}});
  dla::CodeInfo& code = result.mCodeInfoTable[0];
  result.GetCodeBuffer(0).targetSize = sizeof(command);
  result.mStaticData[code.mCodeObjId] = {reinterpret_cast<const uint8_t*>(&command),
                                         sizeof(command)};

  // Keep the bindings of the output and of the first input: where the command has their addresses.
  code.mBindings.mBindings.resize(2);
  for (dla::Binding& binding : code.mBindings.mBindings) {
    binding = dla::Binding(binding.mOffset, binding.mObjId, dla::Binding::k32Bits);
  }
  AttachGraph(result);
}

// Before each inference, the device writes the number of images into ZUNA's commands, and enlarges
// buffers that are too small.
TEST_F(ZUNADeviceTest, FitsCommandsAndBuffersToTheBatch) {
  TestDevice::Register<DynamicDevice>(TargetId::QVM);
  BatchSimulator simulator;
  host::soc::SetSimulator(host::soc::AcceleratorType::kZuna, &simulator);
  CommandRecord command;
  ASSERT_TRUE(command.Set(Field::tilesX, kTilesX) && command.Set(Field::tilesY, kTilesY) &&
              command.Set(Field::tilesC, kTilesC));

  // Transit(0) is a tensor that one result passes to another.
  TestNetwork network;
  AddDynamic(network, {0}, Transit(0), command);
  AddDynamic(network, {Transit(0)}, Transit(1), command);
  // ZUNA must wait for this result of another device, although its command only reads Transit(1).
  AttachGraph(network.Add(TargetId::QVM, {{Transit(1), kDims}}, {{Transit(2), kDims}}));
  AddDynamic(network, {Transit(1), Transit(2)}, 0, command);
  // This result also reads Transit(0), but with a larger buffer than the other reader.
  AddDynamic(network, {Transit(0)}, 1, command);
  (*network).GetFirstGraph().mCompiledResults[4]->mMemoryMap.mBufferMap[1].targetSize = 1 << 20;
  Load(network);

  // Each command adds 1. Three commands lead from the input to output 0, and two to output 1.
  for (const uint32_t batch : {1, 3, 255, 3}) {
    const Vector input(4 * batch, batch);
    Vector output(4 * batch), second(4 * batch);
    ASSERT_TRUE(runtime->SetInferenceInputShape(0, {batch, 4}) && BindInput(0, input) &&
                BindOutput(0, output) && BindOutput(1, second) && runtime->Inference());
    EXPECT_EQ(output, Vector(4 * batch, batch + 3));
    EXPECT_EQ(second, Vector(4 * batch, batch + 2));
    EXPECT_EQ(*runtime->GetInferenceOutputShape(0), (qir::Dimensions{batch, 4}));
  }

  // The command has 8 bits for the number of images.
  const Vector large(4 * 256);
  ASSERT_TRUE(runtime->SetInferenceInputShape(0, {256, 4}) && BindInput(0, large));
  EXPECT_FALSE(runtime->Inference());
  EXPECT_THAT(host::TakeLogTexts(), Contains("ERROR: ZUNA can't run a batch of 256"));
  host::soc::SetSimulator(host::soc::AcceleratorType::kZuna, nullptr);
}

// With the first generation of Kolvex, the driver system for accelerators, ZUNA can't work without
// the device KOLVEX_1_0. At first, this device can't be created.
TEST_F(ZUNADeviceTest, NeedsTheDeviceOfKolvexesFirstGeneration) {
  const Machine machine(R"({"global": {"kolvex_present": true, "kolvex_version": 1000000},
                            "devices": {"ZUNA": {"version": 2000000}}})");
  RegisterDeviceFactory(TargetId::KOLVEX_1_0, [](Runtime&) { return nullptr; });
  runtime = Runtime::CreateDefault();
  EXPECT_EQ(runtime->GetOrCreateDevice(TargetId::ZUNA_2_0), nullptr);

  TestDevice::Register(TargetId::KOLVEX_1_0);
  runtime = Runtime::CreateDefault();
  Device* device = runtime->GetOrCreateDevice(TargetId::ZUNA_2_0);
  ASSERT_TRUE(device);
  EXPECT_TRUE(runtime->HasDevice(TargetId::KOLVEX_1_0));
  EXPECT_FALSE(runtime->HasDevice(TargetId::KOLVEX_2_0));
}

struct ZUNA30Test : ZUNADeviceTest {
  ZUNA30Test() : ZUNADeviceTest("3000000") {}
};

// The simulated driver logs the sizes of a command's buffers: for metadata, ZUNA's answer and the
// code. In the second round, operations are profiled. Then there are three more buffers for ZUNA's
// performance counters: for their settings, a header, and up to 500 records.
TEST_F(ZUNA30Test, CountsIfOperationsAreProfiled) {
  const Variable logsCommands("QUIREN_HOST_COMMANDS", "1");
  for (const char* buffers : {"buffers 32 16 16", "buffers 32 16 16 36 8 28008"}) {
    TestNetwork network;
    network.Add(TargetId::ZUNA_3_0, {{0}}, {{0}});
    Load(network);
    EXPECT_THAT(host::TakeLogTexts().front(), testing::EndsWith(buffers));
    host::SetSystemProperty("debug.quiren.runtime.PerOpProfile", "true");
  }
  host::ResetSystemProperties();
}

}  // namespace
}  // namespace quiren::test
