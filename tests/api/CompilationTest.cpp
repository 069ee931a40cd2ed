#include <gmock/gmock.h>

#include "api/Compilation.h"
#include "api/Registrations.h"
#include "compiler/TargetRegistry.h"
#include "host/platform/LogRecords.h"
#include "qir/serialization/BlockStreamWriter.h"
#include "runtime/DeviceFactory.h"
#include "runtime/Runtime.h"
#include "tests/api/SmallModels.h"
#include "tests/api/Surroundings.h"
#include "tests/api/mapping/TestModel.h"
#include "tests/support/TestDevice.h"
#include "tests/support/TestNetwork.h"

namespace quiren::test {
namespace {

using compiler::TargetId;
using testing::Contains;
using testing::ElementsAre;
using testing::ElementsAreArray;
using testing::HasSubstr;
using testing::IsSupersetOf;
using testing::Not;
using testing::UnorderedElementsAre;

// Callers were compiled with these numbers, so they mustn't change. The tests only use the names.
static_assert(QUIREN_OUT_OF_MEMORY == 1 && QUIREN_UNEXPECTED_NULL == 3 && QUIREN_BAD_DATA == 4 &&
              QUIREN_OP_FAILED == 5 && QUIREN_COMPILE_FAILED == 6 && QUIREN_BAD_STATE == 7 &&
              QUIREN_OUTPUT_INSUFFICIENT_SIZE == 9 && QUIREN_MISSED_DEADLINE == 11);

TEST(Compilation, NeedsAFinishedModel) {
  QuirenModel* model = nullptr;
  QuirenModel_create(&model);
  const ModelPtr owner(model);

  // QuirenModel_finish wasn't called. `compilation` isn't null at first, so that the test notices
  // whether the failed call sets it to null.
  auto* compilation = reinterpret_cast<QuirenCompilation*>(&model);
  EXPECT_EQ(QuirenCompilation_create(model, &compilation), QUIREN_BAD_STATE);
  EXPECT_EQ(compilation, nullptr);
  bool supported = true;
  EXPECT_EQ(QuirenModel_getSupportedOperations(model, &supported, /*operationCount=*/1),
            QUIREN_BAD_STATE);
  EXPECT_TRUE(supported);  // the failed call has written nothing
  EXPECT_EQ(QuirenCompilation_create(model, nullptr), QUIREN_UNEXPECTED_NULL);
}

// The pointers are 8 at first, which is no valid address but isn't null either.
TEST(Compilation, AFailedCallSetsThePointerToItsNewObjectToNull) {
  const ModelPtr model = MakeCastModel();
  const CompilationPtr unfinished = Create(model);
  auto* execution = reinterpret_cast<QuirenExecution*>(8);
  EXPECT_EQ(QuirenExecution_create(unfinished.get(), &execution), QUIREN_BAD_STATE);
  EXPECT_EQ(execution, nullptr);

  auto* restoredModel = reinterpret_cast<QuirenModel*>(8);
  auto* restored = reinterpret_cast<QuirenCompilation*>(8);
  EXPECT_EQ(QuirenModel_restoreFromCompiledNetwork(&restoredModel, &restored, "wrong", /*size=*/5),
            QUIREN_BAD_DATA);
  EXPECT_EQ(restoredModel, nullptr);
  EXPECT_EQ(restored, nullptr);
}

TEST(Compilation, ChecksItsSettings) {
  const Machine machine(R"({"global": {"tcm_size_kb": 512}})");
  const ModelPtr model = MakeCastModel(), batchModel = MakeCastModel(/*batch=*/2);
  const CompilationPtr compilation = Create(model), batchCompilation = Create(batchModel);
  QuirenCompilation* const c = compilation.get();

  // Only the three values of QuirenPriority are valid. The last one, QUIREN_PRIORITY_HIGH, becomes
  // level 0 of the accelerators' driver.
  for (const int32_t priority : {90, 100, 110}) {
    EXPECT_EQ(QuirenCompilation_setPriority(c, priority), 0);
  }
  EXPECT_EQ(c->GetQoSHints().priorityLevel, 0);
  for (const int32_t priority : {95, 120, -1}) {
    EXPECT_EQ(QuirenCompilation_setPriority(c, priority), QUIREN_BAD_DATA);
  }

  // The values of QuirenPreference go from 0, for low power, to 3, for top speed. The boost hint
  // says in percent how far accelerators should raise their clocks. 0 stands for no hint.
  EXPECT_EQ(QuirenCompilation_setPreference(c, 3), 0);
  EXPECT_EQ(c->GetQoSHints().boostHint, 100);
  EXPECT_EQ(QuirenCompilation_setPreference(c, 0), 0);
  EXPECT_EQ(c->GetQoSHints().boostHint, 0);
  EXPECT_EQ(QuirenCompilation_setPreference(c, 4), QUIREN_BAD_DATA);

  // A network can't use more L1, the accelerators' fast memory, than the machine has.
  EXPECT_EQ(QuirenCompilation_setL1MemorySizeKb(c, 512), 0);
  host::TakeLogTexts();
  EXPECT_EQ(QuirenCompilation_setL1MemorySizeKb(c, 513), QUIREN_BAD_DATA);
  EXPECT_THAT(host::TakeLogTexts(),
              ElementsAre("ERROR: QuirenCompilation_setL1MemorySizeKb passed 513, but this machine "
                          "has 512"));

  // This hint needs a batch of several images.
  EXPECT_EQ(QuirenCompilation_setOptimizationHint(c, QUIREN_OPTIMIZE_BATCH), QUIREN_BAD_DATA);
  EXPECT_EQ(QuirenCompilation_setOptimizationHint(batchCompilation.get(), QUIREN_OPTIMIZE_BATCH),
            0);

  // Padded sizes are known only once the compilation is finished. Then the priority and the
  // preference can't change any more.
  uint32_t dimensions[4] = {};
  EXPECT_EQ(QuirenCompilation_getInputPaddedDimensions(c, 0, dimensions), QUIREN_BAD_STATE);
  ASSERT_EQ(QuirenCompilation_finish(c), 0);
  EXPECT_EQ(QuirenCompilation_setPriority(c, 90), QUIREN_BAD_STATE);
  EXPECT_EQ(QuirenCompilation_setPreference(c, 1), QUIREN_BAD_STATE);
  EXPECT_EQ(QuirenCompilation_finish(c), QUIREN_BAD_STATE);

  // The model casts four floats of 4 bytes to half precision, which has 2 bytes. On this machine,
  // they need no padding. There is only one output, with the index 0.
  size_t size = 0;
  EXPECT_EQ(QuirenCompilation_getInputPaddedDimensions(c, 0, dimensions), 0);
  EXPECT_THAT(dimensions, ElementsAre(1, 2, 2, 1));
  EXPECT_EQ(QuirenCompilation_getInputPaddedSize(c, 0, &size), 0);
  EXPECT_EQ(size, 16u);
  EXPECT_EQ(QuirenCompilation_getOutputPaddedSize(c, 0, &size), 0);
  EXPECT_EQ(size, 8u);
  EXPECT_EQ(QuirenCompilation_getOutputPaddedSize(c, 1, &size), QUIREN_BAD_DATA);
  EXPECT_EQ(QuirenCompilation_getOutputPaddedSize(c, -1, &size), QUIREN_BAD_DATA);
}

// Two parts of the network get its input, but the first of them doesn't read it.
TEST(Compilation, KnowsThePaddedSizeOfAnInputThatOnlyALaterPartReads) {
  TestDevice::Register(TargetId::KIPU);
  TestNetwork network;
  network.Add(TargetId::KIPU, /*inputs=*/{{0}}, /*outputs=*/{{0}}, /*constants=*/{{1, 2, 3, 4}});

  // List another part of the network in front of the one that reads the input.
  auto& uses = (*network).GetFirstGraph().mIOMap.mInputMap.mData[0];
  uses.insert(uses.begin(), {.mAttrs = dla::IOEntry::kUnread});

  const auto runtime = Runtime::CreateDefault();
  std::vector<uint8_t> stored;
  ASSERT_TRUE(runtime->SetCompiledNetwork(network.Take()) && runtime->WriteCompiledNetwork(stored));

  const ModelPtr model = MakeCastModel();
  const CompilationPtr compilation = Create(model);
  ASSERT_EQ(compilation->Restore(ToBytes(CompilationSettings()), stored), 0);

  size_t size = 0;
  EXPECT_EQ(QuirenCompilation_getInputPaddedSize(compilation.get(), 0, &size), 0);
  EXPECT_EQ(size, 4 * sizeof(int32_t));  // inputs of a TestNetwork have four elements
}

// The options for the compiler follow from the machine, the caller's settings and a developer's
// tuning keys.
TEST(Compilation, BuildsTheCompilersArguments) {
  // On a machine with ZUNA 1.5, the library adds --int8-to-uint8.
  const Machine machine(R"({"devices": {"ZUNA": {"version": 1005000, "amount": 2}}})");
  const ModelPtr model = MakeCastModel();
  EXPECT_THAT(Create(model)->BuildCompilerArguments(), ElementsAre("adapter", "--int8-to-uint8"));

  // The machine now has L1, the accelerators' fast memory, and the caller gives two hints: 3 is
  // QUIREN_OPTIMIZE_MULTI_CORE | QUIREN_OPTIMIZE_DEPTH_FIRST.
  const Machine withMemory(R"({"devices": {"ZUNA": {"version": 1005000, "amount": 2}},
                               "global": {"tcm_size_kb": 512}})");
  const CompilationPtr tuned = Create(model);
  QuirenCompilation_setOptimizationHint(tuned.get(), 3);
  EXPECT_THAT(tuned->BuildCompilerArguments(),
              ElementsAre("adapter", "--int8-to-uint8", "--l1-size-kb", "512", "--gno=NDF",
                          "--gno=SMP", "--num-zuna", "2"));

  // The caller takes back the hints and chooses other settings, and a developer sets tuning keys.
  // The size of L1 that the developer gives replaces that of the machine. Two spaces in a row make
  // an empty argument.
  QuirenCompilation_setOptimizationHint(tuned.get(), /*hint=*/0);
  QuirenCompilation_setTrimIOAlignment(tuned.get(), true);
  QuirenCompilation_setSWDilatedConv(tuned.get(), true);
  QuirenCompilation_setOptimizationString(tuned.get(), "a  b");
  const Variable size("VYKNN_ADAPTER_AXU_TCM_SIZE_KB", "1024");
  const Variable debugger("VYKNN_ENABLE_DEBUGGER", "1");  // adds --show-exec-plan
  const Variable more("VYKNN_ADAPTER_COMPILER_OPTIONS", "--opt 1");
  EXPECT_THAT(
      tuned->BuildCompilerArguments(),
      ElementsAre("adapter", "a", "", "b", "--int8-to-uint8", "--show-exec-plan", "--l1-size-kb",
                  "1024", "--trim-io-alignment", "--use-sw-dilated-conv", "--opt", "1"));
}

TEST(Compilation, LogsThatThereIsNoSecondCoreToSpreadTheNetworkOver) {
  const ModelPtr model = MakeCastModel();
  for (const int amount : {1, 2}) {
    const Machine machine(fmt::format(R"({{"devices": {{"ZUNA": {{"amount": {}}}}}}})", amount));
    host::TakeLogTexts();
    constexpr uint32_t kMultiCore = 1;  // QUIREN_OPTIMIZE_MULTI_CORE
    EXPECT_EQ(QuirenCompilation_setOptimizationHint(Create(model).get(), kMultiCore), 0);
    const std::vector<std::string> log = host::TakeLogTexts();
    EXPECT_EQ(std::ranges::count(log,
                                 "INFO: This machine lists no second core of ZUNA: the network "
                                 "isn't spread over several"),
              amount == 1);
  }
}

TEST(Compilation, WarnsIfMoreCoresAreAskedForThanTheMachineHas) {
  const ModelPtr model = MakeCastModel();
  const Machine machine(R"({"devices": {"ZUNA": {"amount": 2}}})");
  for (const char* cores : {"--num-zuna=2", "--num-zuna=5"}) {
    const CompilationPtr compilation = Create(model);
    QuirenCompilation_setOptimizationString(compilation.get(), cores);
    host::TakeLogTexts();
    EXPECT_EQ(QuirenCompilation_finish(compilation.get()), 0);
    EXPECT_EQ(std::ranges::count(host::TakeLogTexts(),
                                 "WARNING: 5 cores of ZUNA are asked for, but "
                                 "this machine has 2"),
              cores == std::string_view("--num-zuna=5"));
  }
}

TEST(Compilation, RefusesWrongOptions) {
  const ModelPtr model = MakeCastModel();
  const struct {
    const char* options;
    const char* text;  // the log must contain it
  } cases[] = {
      {"--opt high", "high"},
      // The library adds options of its own at the end. "--" would hide them, and "--platform"
      // would take the first one as its value.
      {"--opt-bw --", "--"},
      {"--opt-bw --platform", "platform"},
  };
  for (const auto& [options, text] : cases) {
    const CompilationPtr compilation = Create(model);
    QuirenCompilation_setTrimIOAlignment(compilation.get(), true);  // the library adds an option
    QuirenCompilation_setOptimizationString(compilation.get(), options);
    host::TakeLogTexts();
    EXPECT_EQ(QuirenCompilation_finish(compilation.get()), QUIREN_COMPILE_FAILED) << options;
    EXPECT_THAT(host::TakeLogTexts(), Contains(HasSubstr(text)));
  }
}

TEST(Compilation, ReportsTheLayersThatNoTargetSupports) {
  // Without accelerators and the CPU's backend, only the interpreter is left. It supports the cast,
  // but not the negation.
  const Machine machine("{}");
  const ModelPtr model = MakeCastModel(/*batch=*/1, /*negates=*/true);
  bool supported[] = {false, true, true};
  host::TakeLogTexts();
  EXPECT_EQ(QuirenModel_getSupportedOperations(model.get(), supported, 3), 0);
  EXPECT_THAT(supported, ElementsAre(true, false, true));  // there are only two operations
  const auto report = HasSubstr("NegLayer");
  EXPECT_THAT(host::TakeLogTexts(), IsSupersetOf({HasSubstr("Target report:"), report}));

  EXPECT_EQ(QuirenCompilation_finish(Create(model).get()), QUIREN_COMPILE_FAILED);
  EXPECT_THAT(host::TakeLogTexts(), IsSupersetOf({HasSubstr("Compile error: NoExecPlan"), report}));
}

// Backends look into branches and rely on valid layers there. So they mustn't be asked about this
// branch, whose results have wrong dimensions.
TEST(Compilation, AsksNoBackendAboutAWrongBranch) {
  const Machine machine(R"({"global": {"kolvex_present": true, "kolvex_version": 2000000},
                            "devices": {"ZUNA": {"version": 2000000}}})");
  RegisterAll();
  // A tile operation can't repeat its input 0 times.
  TestModel branch(QUIREN_TILE, {X({1, 2}), Ints({1, 0})}, {{1, 2}});
  branch.Finish();
  // Operands 1 and 2 of the If operation are the models for its two branches.
  TestModel choice(
      QUIREN_IF,
      {X({1}, QUIREN_TENSOR_BOOL8), {QUIREN_SUBGRAPH, {}}, {QUIREN_SUBGRAPH, {}}, X({1, 2})},
      {{1, 2}});
  for (const int32_t operand : {1, 2}) {
    EXPECT_EQ(QuirenModel_setOperandValueFromModel(&choice.model, operand, &branch.model), 0);
  }
  choice.Finish();
  bool isSupported = true;
  host::TakeLogTexts();
  EXPECT_EQ(QuirenModel_getSupportedOperations(&choice.model, &isSupported, 1), 0);
  EXPECT_FALSE(isSupported);
  EXPECT_THAT(host::TakeLogTexts(), Contains("ERROR: Fail to verify the given graph"));
}

TEST(TargetSelection, FollowsDevicesAndOverrides) {
  const Machine machine(R"({"devices": {"ZUNA": {"version": 2000000}, "GPU": {}, "NEON": {},
                                        "KIPU": {}, "EDMA": {"version": 3000000}}})");
  const QuirenDevice gpu = {"vyk-gpu", "GPU"};
  const DeviceSelection onlyGpu = {{&gpu}};
  const struct {
    DeviceSelection selection;  // the devices that the caller has chosen; {} if he has chosen none
    const char* override;       // targets that a developer names, in place of the selection
    const char* key;            // does the same as `override`, which takes precedence
    TargetSet targets;          // the expected ones
  } cases[] = {
      // Without a choice, the compiler may use all targets of the machine.
      {{},
       "",
       "",
       {TargetId::QVM, TargetId::EDMA_3_0, TargetId::NEON, TargetId::GPU, TargetId::KIPU,
        TargetId::ZUNA_2_0}},
      // The QVM and EDMA belong to every selection, since they convert and move data for the
      // others.
      {onlyGpu, "", "", {TargetId::QVM, TargetId::EDMA_3_0, TargetId::GPU}},
      // Names that begin with "zuna" stand for the machine's ZUNA, whatever its version, and for
      // EDMA.
      {onlyGpu, "zuna,gpu", "", {TargetId::EDMA_3_0, TargetId::GPU, TargetId::ZUNA_2_0}},
      {{}, "ZUNA_3_0", "", {TargetId::EDMA_3_0, TargetId::ZUNA_2_0}},
      {{}, "neon", "gpu", {TargetId::NEON}},
      {{}, "", "gpu", {TargetId::GPU}},
      {{}, "KIPU", "", {TargetId::KIPU}},
      // The QVM and EDMA can't be named, and there is no target "" or "xgpu".
      {{}, "qvm,,edma_3_0,xgpu", "", {}},
  };
  for (const auto& c : cases) {
    const Variable key("VYKNN_ADAPTER_CONFIG_TARGET", c.key);
    EXPECT_THAT(ResolveTargets(c.selection, c.override), ElementsAreArray(c.targets))
        << c.override << " " << c.key;
  }

  // A name without a target is reported. "gpu" has one.
  host::TakeLogTexts();
  ResolveTargets({}, "img,gpu");
  EXPECT_THAT(host::TakeLogTexts(),
              Contains("WARNING: \"img\" is no target of this machine").Times(1));

  // Neither target belongs to the GPU, the only device that was chosen.
  EXPECT_FALSE(ServesSelection({TargetId::QVM, TargetId::EDMA_3_0}, onlyGpu));
}

TEST(TargetSelection, ChecksDevices) {
  // Devices must come from the library. This one isn't from there, although it has a usual name.
  QuirenDevice stranger = {"vyk-gpu", "GPU"};
  const ModelPtr model = MakeCastModel();
  const struct {
    std::vector<const QuirenDevice*> devices;
    int result;
    const char* text;
  } cases[] = {
      {{}, QUIREN_BAD_DATA, "ERROR: GetSelectedDevices passed an empty device list"},
      {{nullptr}, QUIREN_UNEXPECTED_NULL, "ERROR: GetSelectedDevices passed a nullptr as a device"},
      {{&stranger, &stranger},
       QUIREN_BAD_DATA,
       "ERROR: GetSelectedDevices passed duplicate devices"},
      {{&stranger}, QUIREN_BAD_DATA, "ERROR: GetSelectedDevices passed an invalid device set"},
  };
  const QuirenDevice* none = nullptr;  // an empty list still needs an address
  for (const auto& c : cases) {
    host::TakeLogTexts();
    QuirenCompilation* compilation = nullptr;
    EXPECT_EQ(QuirenCompilation_createForDevices(model.get(),
                                                 c.devices.empty() ? &none : c.devices.data(),
                                                 c.devices.size(), &compilation),
              c.result);
    EXPECT_THAT(host::TakeLogTexts(),
                ElementsAre(c.text,
                            "ERROR: QuirenCompilation_createForDevices failed with "
                            "incorrect arguments"));
  }
}

TEST(TargetSelection, AsksTheChosenDeviceAlone) {
  const Machine machine(R"({"global": {"kolvex_present": true, "kolvex_version": 2000000},
                            "devices": {"NEON": {}, "GPU": {}, "VPU": {"version": 2000000},
                                        "ZUNA": {"version": 2000000}}})");
  RegisterAll();
  // The table of devices is normally built only once, so build it again for this machine.
  const auto table = std::exchange(GetDeviceTable(), BuildDeviceTable());

  // The model computes relu(exp(x)) with 8-bit numbers.
  const TestOperand bytes = {QUIREN_TENSOR_QUANT8_ASYMM, {1, 4}, {}, false, 1};
  TestModel model(QUIREN_EXP, {bytes}, std::vector{bytes});
  const uint32_t x = 0, y = 1, z = model.Add(bytes);
  QuirenModel_addOperation(&model.model, QUIREN_RELU, 1, &y, 1, &z);
  QuirenModel_identifyInputsAndOutputs(&model.model, 1, &x, 1, &z);
  QuirenModel_finish(&model.model);

  // Only ZUNA supports both operations, so the model compiles for no other device.
  const struct {
    const char* name;
    bool isSupported[2];  // the exponential function, and ReLU
  } cases[] = {{"vyk-zuna", {true, true}}, {"vyk-dsp", {false, true}}, {"vyk-gpu", {false, false}}};
  for (uint32_t i = 0; i < std::size(cases); ++i) {
    QuirenDevice* device = nullptr;
    ASSERT_EQ(Quiren_getDevice(i, &device), 0);
    EXPECT_EQ(device->name, cases[i].name);

    bool isSupported[2] = {};
    EXPECT_EQ(QuirenModel_getSupportedOperationsForDevices(&model.model, &device,
                                                           /*deviceCount=*/1, isSupported),
              0);
    EXPECT_THAT(isSupported, ElementsAreArray(cases[i].isSupported)) << cases[i].name;

    QuirenCompilation* compilation = nullptr;
    EXPECT_EQ(QuirenCompilation_createForDevices(&model.model, &device, 1, &compilation), 0);
    EXPECT_EQ(QuirenCompilation_finish(compilation), i == 0 ? 0 : QUIREN_COMPILE_FAILED);
    QuirenCompilation_free(compilation);
  }
  GetDeviceTable() = table;
}

// Returns the targets that RegisterAll registers on a machine with this configuration.
std::vector<int> RegisterOn(const char* configuration) {
  const Machine machine(configuration);
  TargetRegistry saved = std::exchange(TargetRegistry::Get(), {});  // begin with no targets
  RegisterAll();
  RegisterAll();  // doing it twice must not matter
  std::vector<int> kinds;
  for (int kind = 0; kind < 256; ++kind) {  // a TargetId::Kind has 8 bits
    if (TargetRegistry::Get().IsRegistered(static_cast<TargetId::Kind>(kind))) {
      kinds.push_back(kind);
    }
  }
  TargetRegistry::Get() = std::move(saved);
  return kinds;
}

TEST(Registrations, EveryMachineHasTheInterpreter) {
  EXPECT_THAT(RegisterOn("{}"), ElementsAre(TargetId::QVM));
  EXPECT_NE(FindDeviceFactory(TargetId::QVM), nullptr);
}

TEST(Registrations, NoAcceleratorWithoutItsDriver) {
  const struct {
    const char* device;
    TargetId::Kind kind;
    // The versions of the kernel driver that the accelerator works with. 0 stands for no driver.
    std::vector<int> drivers;
  } cases[] = {{R"("ZUNA": {"version": 1005000})", TargetId::ZUNA_1_5, {1, 2}},
               {R"("ZUNA": {"version": 2001000})", TargetId::ZUNA_2_1, {1, 2}},
               {R"("ZUNA": {"version": 3000000})", TargetId::ZUNA_3_0, {2}},
               {R"("EDMA": {"version": 2000000})", TargetId::EDMA_2_0, {1, 2}},
               {R"("EDMA": {"version": 3000000})", TargetId::EDMA_3_0, {1, 2}},
               {R"("VPU": {"version": 2000000})", TargetId::VPU, {0, 1, 2}},
               {R"("VPU": {"version": 3000000})", TargetId::VPU, {2}}};
  for (const auto& [device, kind, drivers] : cases) {
    std::vector<int> found;
    for (const int driver : {0, 1, 2}) {
      const std::string machine = fmt::format(
          R"({{"global": {{"kolvex_present": {}, "kolvex_version": {}}}, "devices": {{{}}}}})",
          driver != 0, driver * 1'000'000, device);
      if (std::ranges::count(RegisterOn(machine.c_str()), kind)) found.push_back(driver);
    }
    EXPECT_EQ(found, drivers) << device;
  }
}

TEST(Registrations, OnlyAVpuWithAnFpuComputesInHalfPrecision) {
  EXPECT_THAT(RegisterOn(R"({"devices": {"VPU": {"attributes": {"fpu": false}}}})"),
              UnorderedElementsAre(TargetId::QVM, TargetId::VPU));
  EXPECT_THAT(RegisterOn(R"({"devices": {"VPU": {"attributes": {"fpu": true}}}})"),
              UnorderedElementsAre(TargetId::QVM, TargetId::VPU, TargetId::VPU_FPU));
}

}  // namespace
}  // namespace quiren::test
