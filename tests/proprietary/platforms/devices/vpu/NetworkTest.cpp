// Runs networks on the simulated VPU, a DSP for images, with both generations of its driver
// library. A VPUNetwork computes y = |relu(x) - 100|, where relu limits x to the range from 10 to
// 130.

#include <gmock/gmock.h>
#include <sys/mman.h>

#include <atomic>
#include <fstream>
#include <thread>

#include "api/Registrations.h"
#include "common/FileDescriptor.h"
#include "common/Profiler.h"
#include "host/platform/LogRecords.h"
#include "host/platform/Properties.h"
#include "qir/GraphBuilder.h"
#include "qir/serialization/GraphSerializer.h"
#include "runtime/DeviceFactory.h"
#include "tests/api/Surroundings.h"
#include "tests/proprietary/platforms/devices/vpu/FaultyDriver.h"
#include "tests/proprietary/platforms/devices/vpu/VPUNetwork.h"
#include "tests/support/SecondProcess.h"

namespace quiren::test {
namespace {

using compiler::TargetId;
using testing::Contains;
using testing::HasSubstr;

struct Generation {
  // Returns the configuration of a machine with this generation of the VPU.
  std::string GetMachine() const {
    const std::string kolvex = R"("global": {"kolvex_present": true, "kolvex_version": 2000000}, )";
    return fmt::format(
        R"({{{}"devices": {{"VPU": {{"version": {}, "attributes": {{"microp-support": {}}}}}}}}})",
        number == 3 || isFolded ? kolvex : "", number * 1000000, isFolded);
  }

  const char* name;
  int number;
  bool isFolded;  // whether Kolvex's kernel driver runs the VPU, instead of the VPU's own library
};
constexpr Generation kSecond = {"Second", 2, false}, kThird = {"Third", 3, false};

// The first command limits x = 5, 50 and 200 to 10, 50 and 130. So y is 90, 50 and 30.
const Bytes kInput = [] {
  Bytes input(VPUNetwork::kSize, 5);
  input[1] = 50;
  input.back() = 200;
  return input;
}();
const Bytes kOutput = [] {
  Bytes output(VPUNetwork::kSize, 90);
  output[1] = 50;
  output.back() = 30;
  return output;
}();

class VPUNetworkTest : public testing::TestWithParam<Generation> {
 protected:
  VPUNetworkTest() : machine_(GetParam().GetMachine()) {
    RegisterAll();
    driverFaults = {};
    host::TakeLogTexts();
  }

  // From now on, calls of the VPU's driver library fail as `driverFaults` says. `patcher` adapts
  // commands to dynamic dimensions.
  void UseFaultyDriver(platforms::vpu::LayerPatcher patcher = {}) {
    RegisterDeviceFactory(TargetId::VPU, [patcher](Runtime& created) {
      return CreateFaultyVPUDevice(created, patcher);
    });
  }

  static bool Load(Runtime& runtime, std::unique_ptr<dla::CompiledNetwork> network) {
    // The second generation of the VPU doesn't need Kolvex, but other accelerators would create it.
    if (HwConfig::IsKolvexV2()) runtime.GetOrCreateDevice(TargetId::KOLVEX_2_0);
    return runtime.SetCompiledNetwork(std::move(network)) && runtime.Prepare();
  }
  bool Load(std::unique_ptr<dla::CompiledNetwork> network) {
    runtime = Runtime::CreateDefault();
    return Load(*runtime, std::move(network));
  }
  bool Load(VPUNetwork& network) { return Load(network.Make()); }

  static bool Run(Runtime& runtime, const Bytes& input, Bytes& output) {
    return runtime.SetInferenceInput(0, input.data(), input.size()) &&
           runtime.SetInferenceOutput(0, output.data(), output.size()) && runtime.Inference();
  }
  bool Run(const Bytes& input, Bytes& output) { return Run(*runtime, input, output); }
  Bytes Run(const Bytes& input) {
    Bytes output(VPUNetwork::kSize);
    EXPECT_TRUE(Run(input, output));
    return output;
  }

  static constexpr char kStoredNetwork[] = "QUIREN_TEST_NETWORK";

  std::unique_ptr<Runtime> runtime;

 private:
  const Machine machine_;
};

// Tests what only happens if the VPU's own library runs it, not Kolvex's kernel driver.
class VPUDeviceTest : public VPUNetworkTest {
 protected:
  ~VPUDeviceTest() override {
    host::ResetSystemProperties();
    util::Profiler::ReadSettings();
  }
};

std::string GetName(const testing::TestParamInfo<Generation>& info) { return info.param.name; }
INSTANTIATE_TEST_SUITE_P(Generations, VPUNetworkTest,
                         testing::Values(kSecond, kThird, Generation{"SecondInCommand", 2, true},
                                         Generation{"ThirdInCommand", 3, true}),
                         GetName);
INSTANTIATE_TEST_SUITE_P(Generations, VPUDeviceTest, testing::Values(kSecond, kThird), GetName);

TEST_P(VPUNetworkTest, Runs) {
  VPUNetwork network;
  ASSERT_TRUE(Load(network));
  for (int i = 0; i < 3; ++i) EXPECT_EQ(Run(kInput), kOutput);

  // If Kolvex's kernel driver runs the VPU, the runtime has folded the VPU's result into one for
  // Kolvex.
  const auto& result = *runtime->GetCompiledNetwork()->GetFirstGraph().mCompiledResults[0];
  EXPECT_EQ(result.GetTargetKind() == TargetId::KOLVEX_2_0, GetParam().isFolded);
}

// A file of shared memory with a network's input and output. The DSP can use it without a copy.
struct Shared {
  Shared() : file(memfd_create("operands", MFD_CLOEXEC)) {
    EXPECT_EQ(ftruncate(file.Get(), kSize), 0);
    memory = static_cast<uint8_t*>(
        mmap(nullptr, kSize, PROT_READ | PROT_WRITE, MAP_SHARED, file.Get(), 0));
  }
  ~Shared() { munmap(memory, kSize); }

  // Runs an inference in the file, with the input at `inputOffset`. Returns whether it succeeds.
  bool Run(Runtime& runtime, uint32_t inputOffset = 0) {
    const uint32_t outputOffset = inputOffset + kDistance;
    const IoBufferDescriptor input = {
        .length = VPUNetwork::kSize, .fd = file.Get(), .offset = inputOffset};
    const IoBufferDescriptor output = {
        .length = VPUNetwork::kSize, .fd = file.Get(), .offset = outputOffset};
    return runtime.SetInferenceInput(0, memory + inputOffset, VPUNetwork::kSize, &input) &&
           runtime.SetInferenceOutput(0, memory + outputOffset, VPUNetwork::kSize, &output) &&
           runtime.Inference();
  }
  Bytes GetOutput(uint32_t inputOffset = 0) const {
    const uint8_t* output = memory + inputOffset + kDistance;
    return Bytes(output, output + VPUNetwork::kSize);
  }

  static constexpr size_t kSize = 8192;
  static constexpr uint32_t kDistance = 4096;  // from the input to the output, in bytes
  util::FileDescriptor file;
  uint8_t* memory;
};

// `driverFaults.calls` shows when the memory of a file is synchronised with the CPU's cache: once
// for each direction when it is bound, and for the output after the run.
TEST_P(VPUNetworkTest, WorksInFilesAndInPlainMemory) {
  UseFaultyDriver();
  VPUNetwork network;
  ASSERT_TRUE(Load(network));
  Shared shared;
  const std::string run = GetParam().isFolded ? "" : "run ";  // Kolvex's driver isn't recorded
  driverFaults.calls.clear();
  for (int i = 0; i < 2; ++i) {
    std::ranges::copy(kInput, shared.memory);
    ASSERT_TRUE(shared.Run(*runtime));
    EXPECT_EQ(shared.GetOutput(), kOutput);
    EXPECT_EQ(std::exchange(driverFaults.calls, ""), "write read " + run + "read ");

    // An inference in plain memory doesn't touch the file, which keeps its 77s, and synchronises
    // nothing.
    std::fill_n(shared.memory, Shared::kSize, 77);
    EXPECT_EQ(Run(kInput), kOutput);
    EXPECT_EQ(shared.GetOutput(), Bytes(VPUNetwork::kSize, 77));
    EXPECT_EQ(shared.memory[0], 77);
    EXPECT_EQ(std::exchange(driverFaults.calls, ""), run);
  }

  // The DSP can't work at the offset 2, which isn't a multiple of 16. So the data is copied, and
  // nothing is synchronised.
  std::ranges::copy(kInput, shared.memory + 2);
  ASSERT_TRUE(shared.Run(*runtime, /*inputOffset=*/2));
  EXPECT_EQ(shared.GetOutput(/*inputOffset=*/2), kOutput);
  EXPECT_EQ(std::exchange(driverFaults.calls, ""), run);

  // An inference fails if the file's memory can't be synchronised.
  driverFaults.failingSyncs = 1;
  EXPECT_FALSE(shared.Run(*runtime));

  // If the file isn't open, the inference uses the caller's pointers. No open file has the number
  // 1000. Inferences in the open file still work in between.
  const IoBufferDescriptor closed = {.length = VPUNetwork::kSize, .fd = 1000};
  for (int i = 0; i < 2; ++i) {
    Bytes output(VPUNetwork::kSize);
    ASSERT_TRUE(runtime->SetInferenceInput(0, kInput.data(), kInput.size(), &closed) &&
                runtime->SetInferenceOutput(0, output.data(), output.size(), &closed) &&
                runtime->Inference());
    EXPECT_EQ(output, kOutput);
    std::ranges::copy(kInput, shared.memory);
    ASSERT_TRUE(shared.Run(*runtime));
  }
}

TEST_P(VPUNetworkTest, RunsOnUpToTwoCores) {
  VPUNetwork network;
  network.cores = 2;
  ASSERT_TRUE(Load(network));
  EXPECT_EQ(Run(kInput), kOutput);

  VPUNetwork next;
  next.cores = 3;
  EXPECT_FALSE(Load(next));
  EXPECT_THAT(host::TakeLogTexts(), Contains(testing::EndsWith("numReqs = 3")));
}

// The network has two independent parts. The caller's thread prepares one while another thread runs
// the other. The input of the second part lies in plain memory and in a file by turns.
TEST_P(VPUNetworkTest, RunsResultsSideBySide) {
  VPUNetwork network, other;
  auto compiled = network.Make();
  other.AddTo(compiled->GetFirstGraph());
  ASSERT_TRUE(Load(std::move(compiled)));
  Shared shared;
  const IoBufferDescriptor file = {.length = VPUNetwork::kSize, .fd = shared.file.Get()};
  for (int i = 0; i < 100; ++i) {
    std::ranges::copy(kInput, shared.memory);
    Bytes output(VPUNetwork::kSize);
    ASSERT_TRUE(
        runtime->SetInferenceInput(1, shared.memory, VPUNetwork::kSize, i % 2 ? &file : nullptr) &&
        runtime->SetInferenceOutput(1, output.data(), output.size()));
    ASSERT_EQ(Run(kInput), kOutput);
    ASSERT_EQ(output, kOutput);
  }
}

// Three threads load and run networks of their own, while this one runs the same network again and
// again.
TEST_P(VPUNetworkTest, RunsWhileOtherNetworksAreLoaded) {
  VPUNetwork network;
  ASSERT_TRUE(Load(network));
  std::atomic<int> working = 3;
  std::vector<std::thread> threads;
  for (int t = working; t > 0; --t) {
    threads.emplace_back([&working] {
      for (int i = 0; i < 10; ++i) {
        VPUNetwork other;
        const auto runtime = Runtime::CreateDefault();
        Bytes output(VPUNetwork::kSize);
        EXPECT_TRUE(Load(*runtime, other.Make()) && Run(*runtime, kInput, output));
        EXPECT_EQ(output, kOutput);
      }
      --working;
    });
  }
  while (working > 0) EXPECT_EQ(Run(kInput), kOutput);
  for (std::thread& thread : threads) thread.join();
}

// The output of one compiled result is the input of another.
TEST_P(VPUNetworkTest, PassesTensorsOn) {
  constexpr uint64_t kTransit = uint64_t{1} << 63;  // the link of a tensor between two results
  VPUNetwork first, second;
  first.outputLink = second.inputLink = kTransit;
  second.outputLink = 0;
  auto compiled = first.Make();
  second.AddTo(compiled->GetFirstGraph());
  ASSERT_TRUE(Load(std::move(compiled)));

  // The second result computes |relu(y) - 100|. That is 100 - y, since each y is between 10 and
  // 100.
  Bytes expected = kOutput;
  for (uint8_t& value : expected) value = 100 - value;
  for (int i = 0; i < 2; ++i) EXPECT_EQ(Run(kInput), expected);
}

TEST_P(VPUNetworkTest, RunsInAnotherProcess) {
  // Commands for Kolvex's kernel driver are only made when a network is loaded. So it is stored on
  // a machine where the VPU's own library runs it.
  Bytes stored;
  {
    const Machine machine((GetParam().number == 2 ? kSecond : kThird).GetMachine());
    VPUNetwork network;
    ASSERT_TRUE(Load(network) && runtime->WriteCompiledNetwork(stored));
  }
  const std::string path = testing::TempDir() + "vpu-network" + std::to_string(getpid());
  std::ofstream(path, std::ios::binary)
      .write(reinterpret_cast<const char*>(stored.data()), stored.size());
  const Variable file(kStoredNetwork, path.c_str());
  EXPECT_TRUE(PassInSecondProcess(std::string("*RunsAfterwards/") + GetParam().name));
  std::filesystem::remove(path);
}

// Runs in the process that the test above starts.
TEST_P(VPUNetworkTest, DISABLED_RunsAfterwards) {
  std::ifstream file(std::getenv(kStoredNetwork), std::ios::binary);
  const Bytes stored(std::istreambuf_iterator<char>(file), {});
  runtime = Runtime::CreateDefault();
  for (int i = 0; i < 2; ++i) {
    ASSERT_TRUE(runtime->RestoreCompiledNetwork(stored));
    EXPECT_EQ(Run(kInput), kOutput);
  }
}

// The DSP's library has no operation DIV. The device asks for the DSP's operations when it loads a
// network.
TEST_P(VPUDeviceTest, RefusesOperationsThatTheDspLacks) {
  VPUNetwork network;
  network.commands.push_back(network.commands[0]);
  network.commands.back().opType = vpu::OpType::DIV;
  network.operations.versions[49] = 256;  // version 1.0 of DIV
  EXPECT_FALSE(Load(network));
  EXPECT_THAT(host::TakeLogTexts(),
              Contains("ERROR: DLA has op which is not defined in Vpu algo. OpName = DIV"));

  // Networks that only have operations on images (kCvOnly) aren't checked. So this one is loaded,
  // and fails when it runs. By the result 18, the DSP says that it lacks an operation.
  network.options.flags |= vpu::VPUCompiledOptions::kCvOnly;
  ASSERT_TRUE(Load(network));
  Bytes output(VPUNetwork::kSize);
  EXPECT_FALSE(Run(kInput, output));
  EXPECT_THAT(host::TakeLogTexts(), Contains(HasSubstr("Command run failed!! Result = 18")));
}

// The profiler's report has the times of a network that was restored twice. Only the third
// generation of the VPU measures each operation.
TEST_P(VPUDeviceTest, ProfilesRestoredNetworks) {
  VPUNetwork network;
  Bytes stored;
  ASSERT_TRUE(Load(network) && runtime->WriteCompiledNetwork(stored));
  const std::string path = testing::TempDir() + "vpu-times-" + std::to_string(getpid());
  host::SetSystemProperty("debug.quiren.runtime.EnableProfiler", "true");
  host::SetSystemProperty("debug.quiren.runtime.ProfilerLogPath", path);
  host::SetSystemProperty("debug.quiren.runtime.PerOpProfile", "true");
  util::Profiler::ReadSettings();
  runtime = Runtime::CreateDefault();
  for (int i = 0; i < 2; ++i) {
    ASSERT_TRUE(runtime->RestoreCompiledNetwork(stored));
    EXPECT_EQ(Run(kInput), kOutput);
  }
  runtime.reset();

  // The 2 in each line is the number of runs.
  std::ifstream file(path);
  const std::string report(std::istreambuf_iterator<char>(file), {});
  if (GetParam().number == 2) {
    EXPECT_THAT(report, testing::ContainsRegex(" 2, [^\n]*, VPU - subgraph#0\n"));
  } else {
    EXPECT_THAT(report, testing::ContainsRegex(" 2, [^\n]*, VPU - subgraph#0, cmdIdx#0: RELU\n"));
    EXPECT_THAT(report,
                testing::ContainsRegex(" 2, [^\n]*, VPU - subgraph#0, cmdIdx#1: BUILTIN_CV_OP\n"));
  }
  std::filesystem::remove(path);
}

// The commands of a network refer to tensors by the numbers of their buffers. Bindings tell where
// in the commands these numbers are written. Each of these changes is only possible in a damaged
// file.
TEST_P(VPUDeviceTest, RefusesDamagedCommands) {
  using Damage = void (*)(VPUNetwork&);
  const Damage damages[] = {
      // A command has the number of a buffer in a place that no binding writes to.
      [](VPUNetwork& network) { network.commands[0].inputIndexes[1] = 3; },
      [](VPUNetwork& network) { network.commands[1].outputIndexes[31] = 0; },
      // A command has the wrong size.
      [](VPUNetwork& network) { network.commands[1].recordSize = 0; },
      // A binding writes between two numbers, or to the command's parameters, which begin at 72.
      [](VPUNetwork& network) { ++network.bindings.mBindings[0].mOffset; },
      [](VPUNetwork& network) { network.bindings.mBindings[0].mOffset = 72; },
      // A binding has an offset in its tensor, or writes 32 bits in place of 16.
      [](VPUNetwork& network) { network.bindings.mBindings[0].mOffsetInObject = 1; },
      [](VPUNetwork& network) { network.bindings.mBindings[0].mAttrs.mValue = 2; },
      // A command would read the code, or write to the network's input.
      [](VPUNetwork& network) { network.bindings.mBindings[0].mObjId = VPUNetwork::kCode; },
      [](VPUNetwork& network) { network.bindings.mBindings.back().mObjId = VPUNetwork::kX; },
  };
  for (const Damage& damage : damages) {
    VPUNetwork network;
    damage(network);
    host::TakeLogTexts();
    EXPECT_FALSE(Load(network)) << &damage - damages;
    EXPECT_THAT(host::TakeLogTexts(), Contains(HasSubstr("A command for the VPU ")));
  }
}

// The driver library gets the caller's wishes about speed and power with each run. Only with the
// second generation, the wish for speed also decides whether both cores work.
TEST_P(VPUDeviceTest, TellsTheDspWhatTheCallerAsksFor) {
  UseFaultyDriver();
  VPUNetwork network;
  network.cores = 2;
  ASSERT_TRUE(Load(network));
  QoSInfo& qos = runtime->GetQoSInfo();
  const bool choosesCores = GetParam().number == 2;
  for (const uint8_t preference : {kFastAnswer, kSavePower}) {
    qos.Preference = preference;
    qos.Priority = 20;
    qos.BoostValue = 30;
    qos.GetOrCreateDeviceQoS(TargetId::VPU).boostValue = 40;
    Run(kInput);
    const vpu::xrp::RunInfo& run = driverFaults.lastRun;
    EXPECT_EQ(run.multiCore, choosesCores && preference == kFastAnswer);
    EXPECT_EQ(run.boost, 40u);  // the boost value of the device, not that of the whole network
    EXPECT_EQ(run.level, 20u);
    EXPECT_EQ(run.boostHint, 30u);
  }
}

TEST_P(VPUDeviceTest, CanRunAgainAfterAFailedRun) {
  UseFaultyDriver();
  VPUNetwork network;
  ASSERT_TRUE(Load(network));
  driverFaults.failingRuns = 1;
  Bytes output(VPUNetwork::kSize);
  EXPECT_FALSE(Run(kInput, output));
  // The failing driver answers with the status 4, a driver error. The logged results don't come
  // from the DSP, which hasn't run.
  EXPECT_THAT(host::TakeLogTexts(),
              Contains(GetParam().number == 2
                           ? HasSubstr("Command run failed!! Result = 4294967295 xrpStatus = 4")
                           : HasSubstr("Command run failed!! Result = 18, status driver error, "
                                       "device error The requested functionality is absent")));
  EXPECT_EQ(Run(kInput), kOutput);
}

// The network is a single ReLU with a dynamic batch. Before each inference, the device writes the
// number of images into the command, and enlarges buffers that are too small.
TEST_P(VPUNetworkTest, FitsCommandsAndBuffersToTheBatch) {
  // The device calls this function to adapt the command.
  UseFaultyDriver([](const qir::Layer& layer, vpu::CommandRecord& command,
                     const dla::MemoryMap& map, const vpu::VPUCompiledOptions& options) {
    auto params = command.Get<vpu::ReluParams>();
    params.batch = map.GetObject(layer.GetInput(0)->GetId()).objRuntimeDimensions[0];
    command.Set(params);
    // `options` must be those of the network. By default, `bankFreeSpace` would be empty.
    return options.xtensaOperationSize == sizeof(command) &&
           options.bankFreeSpace == VPUNetwork().options.bankFreeSpace;
  });
  const qir::Dimensions dims = {qir::kDynamic, 8, 8, 16};
  VPUNetwork network;
  network.xDims = network.yDims = dims;
  network.commands.pop_back();
  network.bindings = VPUNetwork::Bind(
      {{VPUNetwork::Input(0, 0), VPUNetwork::kX}, {VPUNetwork::Output(0, 0), VPUNetwork::kY}});

  // The compiled result also needs the graph that it was made from, for the dimensions of tensors.
  auto compiled = network.Make();
  qir::Context context;
  qir::Graph& graph = *context.GetModule().AddGraph();
  const qir::Shape shape(qir::DataType::UInt8, dims);
  qir::Input* x = graph.AddInput(shape, qir::IOLink(0, 0, true));
  x->SetId(VPUNetwork::kX);
  qir::Tensor* y = qir::GraphBuilder(graph).Create<qir::ReLULayer>(shape, {x})->GetOutput();
  y->SetId(VPUNetwork::kY);
  graph.AddOutput(y, qir::IOLink(0, 0, true));
  ASSERT_TRUE(qir::SerializeGraph(*compiled->GetFirstGraph().mCompiledResults[0], graph));
  ASSERT_TRUE(Load(std::move(compiled)));

  // Returns whether an inference with `batch` images has the right results. All elements of the
  // input are 200, which the ReLU limits to 130.
  const auto run = [&](uint32_t batch) {
    const Bytes input(batch * VPUNetwork::kSize, 200);
    Bytes output(input.size());
    return runtime->SetInferenceInputShape(0, {batch, 8, 8, 16}) && Run(input, output) &&
           output == Bytes(input.size(), 130);
  };
  EXPECT_TRUE(run(1));
  // Four images need larger buffers. If these can't be allocated, only this inference fails.
  driverFaults.failingAllocations = 1;
  EXPECT_FALSE(run(4));
  EXPECT_TRUE(run(4));
  EXPECT_TRUE(run(1));

  // No images at all are possible, too.
  EXPECT_TRUE(runtime->SetInferenceInputShape(0, {0, 8, 8, 16}));
  Bytes nothing;
  EXPECT_TRUE(Run(nothing, nothing));
}

// The device's class depends on the VPU's version in the machine's configuration. Version 1 has the
// same class as version 2. Version 3 needs Kolvex, which the last machine lacks.
TEST_P(VPUDeviceTest, ChoosesTheGenerationByTheMachine) {
  const struct {
    std::string machine;
    const char* device;
  } cases[] = {
      {GetParam().GetMachine(), GetParam().number == 2 ? "quiren::platforms::vpu::V2_0::VPUDevice"
                                                       : "quiren::platforms::vpu::V3_0::VPUDevice"},
      {R"({"devices": {"VPU": {"version": 1000000}}})", "quiren::platforms::vpu::V2_0::VPUDevice"},
      {R"({"devices": {"VPU": {"version": 3000000}}})", nullptr}};
  for (const auto& [machine, name] : cases) {
    const Machine scope(machine);
    runtime = Runtime::CreateDefault();
    const Device* device = runtime->GetOrCreateDevice(TargetId::VPU);
    if (!name) {
      EXPECT_FALSE(device);
      continue;
    }
    ASSERT_TRUE(device);
    EXPECT_EQ(device->GetTypeName(), name);
  }
  EXPECT_THAT(host::TakeLogTexts(),
              Contains("ERROR: VPU 3.0 must be enabled together with KOLVEX 2.0"));
}

}  // namespace
}  // namespace quiren::test
