// Networks whose neighbouring results run as one command of the kernel driver.

#include <sys/eventfd.h>
#include <sys/mman.h>

#include <fstream>

#include "api/InterfaceFrame.h"
#include "api/Registrations.h"
#include "common/FileDescriptor.h"
#include "qir/serialization/BlockStreamWriter.h"
#include "quiren/proprietary/zuna/Sections.h"
#include "tests/api/Surroundings.h"
#include "tests/runtime/RuntimeFixture.h"
#include "tests/support/AddingEngine.h"

namespace quiren::test {
namespace {

using dla::BufferType;
using dla::CompiledResult;
using dla::MemoryAffinity;
using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;

constexpr char kMachine[] = R"({
  "global": {"kolvex_present": true, "kolvex_version": 2000000},
  "devices": {"ZUNA": {"version": 2000000}, "EDMA": {"version": 2000000}}})";

class KolvexNetworkTest : public RuntimeTest {
 protected:
  KolvexNetworkTest() {
    RegisterAll();
    TestDevice::Register(TargetId::QVM);
  }

  // Two results that add 1, 2, 3, 4 each, behind the driver.
  void AddPair(TestNetwork& network, uint64_t input, uint64_t output) {
    network.Add(TargetId::ZUNA_2_0, {{input}}, {{Transit(50)}}, {{1, 2, 3, 4}});
    network.Add(TargetId::EDMA_2_0, {{Transit(50)}}, {{output}}, {{1, 2, 3, 4}});
  }
  // The same between two others.
  void AddChain(TestNetwork& network) {
    network.Add(TargetId::QVM, {{0}}, {{Transit(0)}}, {{1, 2, 3, 4}});
    AddPair(network, Transit(0), Transit(1));
    network.Add(TargetId::QVM, {{Transit(1)}}, {{0}}, {{1, 2, 3, 4}});
  }

  std::vector<std::string> LoadAndTakeCommands(TestNetwork& network) {
    const Variable logsCommands("QUIREN_HOST_COMMANDS", "1");
    Load(network);
    return host::TakeLogTexts();
  }

  Vector Add(const Vector& input) {
    Vector output(4);
    EXPECT_TRUE(BindInput(0, input) && BindOutput(0, output));
    EXPECT_TRUE(runtime->Inference(0, 0, &status));
    return output;
  }

  const Machine machine_{kMachine};
};

// Runs on a file, input and output 128 bytes apart.
struct FileMemory {
  FileMemory() : file(memfd_create("operands", MFD_CLOEXEC)) {
    EXPECT_EQ(ftruncate(file.Get(), kSize), 0);
    memory = static_cast<int32_t*>(
        mmap(nullptr, kSize, PROT_READ | PROT_WRITE, MAP_SHARED, file.Get(), 0));
  }
  ~FileMemory() { munmap(memory, kSize); }

  bool Bind(Runtime& runtime, uint32_t inputOffset = 0, uint32_t outputOffset = 128) {
    const IoBufferDescriptor input = {.length = 16, .fd = file.Get(), .offset = inputOffset};
    const IoBufferDescriptor output = {.length = 16, .fd = file.Get(), .offset = outputOffset};
    return runtime.SetInferenceInput(0, memory + inputOffset / 4, 16, &input) &&
           runtime.SetInferenceOutput(0, memory + outputOffset / 4, 16, &output);
  }
  Vector Read(uint32_t offset) const {
    return Vector(memory + offset / 4, memory + offset / 4 + 4);
  }

  static constexpr size_t kSize = 4096;
  util::FileDescriptor file;
  int32_t* memory;
};

size_t GetMappedBytes() {
  size_t pages = 0;
  std::ifstream("/proc/self/statm") >> pages;
  return pages * 4096;
}

TEST_F(KolvexNetworkTest, NeighboursRunAsOne) {
  const AddingEngine engine;
  TestNetwork network;
  AddChain(network);
  EXPECT_THAT(LoadAndTakeCommands(network),
              ElementsAre("sub-command 0: type 2, parameters 3=0 5=2, buffers 28 24",
                          "sub-command 1: type 4, parameters 3=0 5=3, buffers 21 24",
                          "packs 0 1, edges 0>1"));
  const auto& results = runtime->GetCompiledNetwork()->GetFirstGraph().mCompiledResults;
  ASSERT_EQ(results.size(), 3u);
  EXPECT_EQ(results[1]->GetTargetKind(), TargetId::KOLVEX_2_0);
  EXPECT_THAT(Add({100, 200, 300, 400}), ElementsAre(104, 208, 312, 416));
}

TEST_F(KolvexNetworkTest, ResultsOfAPackRunSideBySide) {
  const AddingEngine engine;
  TestNetwork network;
  AddPair(network, 0, 0);
  const zuna::DirectCoupleInfo couple = {
      {{zuna::DirectCoupleInfo::kPackGroup, 5}}, {{zuna::DirectCoupleInfo::kHseMode, 2}}, {}};
  for (const auto& result : (*network).GetFirstGraph().mCompiledResults) {
    result->mRawSections.emplace_back(zuna::kDirectCoupleSection, ToBytes(couple));
  }
  EXPECT_THAT(LoadAndTakeCommands(network),
              ElementsAre("sub-command 0: type 2, parameters 3=0 5=2 9=2, buffers 28 24",
                          "sub-command 1: type 4, parameters 3=0 5=2 9=2, buffers 21 24",
                          "packs 0+1, edges"));
}

TEST_F(KolvexNetworkTest, WorksInPlainMemoryInFilesAndBehindFences) {
  const AddingEngine engine;
  TestNetwork network;
  AddPair(network, 0, 0);
  Load(network);
  ASSERT_TRUE(runtime->IsFencedCapable());
  FileMemory shared;
  size_t mapped = 0;
  for (int i = 0; i < 1000; ++i) {
    if (i == 10) mapped = GetMappedBytes();
    ASSERT_THAT(Add({i, 0, 0, 0}), ElementsAre(i + 2, 4, 6, 8));

    shared.memory[0] = 2 * i;
    ASSERT_TRUE(shared.Bind(*runtime) && runtime->Inference());
    ASSERT_THAT(shared.Read(128), ElementsAre(2 * i + 2, 4, 6, 8));

    if (i % 10 != 0) continue;
    FenceRecord fence;
    const util::FileDescriptor input(eventfd(0, EFD_CLOEXEC));
    fence.inputFd = input.Get();
    ASSERT_TRUE(shared.Bind(*runtime) && runtime->Inference(0, 0, &status, &fence));
    shared.memory[0] = 3 * i;  // the caller still writes
    eventfd_write(input.Get(), 1);
    util::FileDescriptor(fence.outputFd);  // is closed before anybody waits
    fence.wait(fence);
    ASSERT_EQ(fence.status, 0u);
    ASSERT_THAT(shared.Read(128), ElementsAre(3 * i + 2, 4, 6, 8));
  }
  // A page that stays from each run would be 4 MB and more.
  EXPECT_LT(GetMappedBytes(), mapped + (2 << 20));
}

TEST_F(KolvexNetworkTest, LeavesTheFilesOfEarlierRunsAlone) {
  const AddingEngine engine;
  TestNetwork network;
  AddPair(network, 0, 0);
  Load(network);
  FileMemory shared;
  ASSERT_TRUE(shared.Bind(*runtime) && runtime->Inference());
  EXPECT_THAT(Add({7, 7, 7, 7}), ElementsAre(9, 11, 13, 15));
  EXPECT_THAT(shared.Read(0), ElementsAre(0, 0, 0, 0));
  EXPECT_THAT(shared.Read(128), ElementsAre(2, 4, 6, 8));

  // Nor does it work in one that it can't have.
  IoBufferDescriptor closed = {.length = 16, .fd = 1000};
  const Vector input = {1, 1, 1, 1};
  Vector output(4);
  ASSERT_TRUE(shared.Bind(*runtime) && runtime->Inference());
  ASSERT_TRUE(runtime->SetInferenceInput(0, input.data(), 16, &closed) &&
              runtime->SetInferenceOutput(0, output.data(), 16, &closed) && runtime->Inference());
  EXPECT_THAT(output, ElementsAre(3, 5, 7, 9));
  EXPECT_THAT(shared.Read(128), ElementsAre(2, 4, 6, 8));
}

// An input at an odd place is copied, and that is too early behind a fence.
TEST_F(KolvexNetworkTest, CopiesNothingBeforeItsFence) {
  const AddingEngine engine;
  TestNetwork network;
  AddPair(network, 0, 0);
  Load(network);
  FileMemory shared;
  ASSERT_TRUE(shared.Bind(*runtime, 16, 144) && runtime->Inference());
  EXPECT_THAT(shared.Read(144), ElementsAre(2, 4, 6, 8));
  const util::FileDescriptor input(eventfd(0, EFD_CLOEXEC));
  FenceRecord fence;
  fence.inputFd = input.Get();
  ASSERT_TRUE(shared.Bind(*runtime, 16, 144));
  EXPECT_FALSE(runtime->Inference(0, 0, &status, &fence));
  EXPECT_EQ(StatusToResultCode(status), QUIREN_OP_FAILED);
}

TEST_F(KolvexNetworkTest, NetworksFollowEachOtherOnOneRuntime) {
  const AddingEngine engine;
  runtime = Runtime::CreateDefault();
  constexpr uint64_t kLarge = 1 << 20;
  size_t mapped = 0;
  for (int i = 0; i < 20; ++i) {
    if (i == 2) mapped = GetMappedBytes();
    TestNetwork network;
    network.Add(TargetId::ZUNA_2_0, {{.link = 0, .bufferSize = kLarge}},
                {{.link = Transit(0), .bufferSize = kLarge}}, {{1, 2, 3, 4}});
    network.Add(TargetId::EDMA_2_0, {{.link = Transit(0), .bufferSize = kLarge}},
                {{.link = 0, .bufferSize = kLarge}});
    ASSERT_TRUE(runtime->SetCompiledNetwork(network.Take()) && runtime->Prepare());
    EXPECT_THAT(Add({i, i, i, i}), ElementsAre(i + 1, i + 2, i + 3, i + 4));
  }
  EXPECT_LT(GetMappedBytes(), mapped + 4 * kLarge);
}

TEST_F(KolvexNetworkTest, FailsWithoutItsEngine) {
  TestNetwork network;
  AddPair(network, 0, 0);
  Load(network);
  const Vector input(4);
  Vector output(4, -1);
  ASSERT_TRUE(BindInput(0, input) && BindOutput(0, output));
  EXPECT_FALSE(runtime->Inference(0, 0, &status));
  EXPECT_EQ(StatusToResultCode(status), QUIREN_OP_FAILED);
  EXPECT_THAT(output, ElementsAre(-1, -1, -1, -1));
  EXPECT_THAT(host::TakeLogTexts(), Contains(HasSubstr("libengine_zuna.so")));
}

// What results share on the chip stays at its place there.
TEST_F(KolvexNetworkTest, HandsObjectsOnThroughTheChip) {
  const AddingEngine engine;
  const auto put = [](CompiledResult& result, size_t buffer, uint8_t group) {
    dla::BufferRecord& record = result.mMemoryMap.mBufferMap[buffer];
    record.bufferType = BufferType::kTemporary;
    record.memoryAffinity = MemoryAffinity::kL1;
    record.addrGroupId.mGroupId = group;
  };
  for (const uint8_t group : {255, 254}) {
    TestNetwork network;
    AddPair(network, 0, 0);
    const auto& results = (*network).GetFirstGraph().mCompiledResults;
    put(*results[0], 0, group);
    put(*results[1], 1, group);
    if (group == 255) {
      EXPECT_THAT(LoadAndTakeCommands(network),
                  ElementsAre("sub-command 0: type 2, parameters 3=16 5=1, buffers 28 24",
                              "sub-command 1: type 4, parameters 3=16 5=1, buffers 21 24",
                              "packs 0 1, edges 0>1"));
      EXPECT_THAT(Add({1, 1, 1, 1}), ElementsAre(3, 5, 7, 9));
    } else {
      // Each has a memory of its own.
      runtime = Runtime::CreateDefault();
      ASSERT_TRUE(runtime->SetCompiledNetwork(network.Take()));
      EXPECT_FALSE(runtime->Prepare());
      EXPECT_THAT(host::TakeLogTexts(), Contains(HasSubstr("where only its device can reach it")));
    }
  }
}

TEST_F(KolvexNetworkTest, RefusesResultsThatCantRunTogether) {
  const AddingEngine engine;
  TestNetwork network;
  AddPair(network, 0, 0);
  // Its output depends on the data, so the driver doesn't take it.
  (*network).GetFirstGraph().mCompiledResults[0]->mHeader |= CompiledResult::kDataDependentShape;
  Load(network);
  const Vector input(4);
  Vector output(4);
  ASSERT_TRUE(BindInput(0, input) && BindOutput(0, output));
  EXPECT_FALSE(runtime->Inference(0, 0, &status));
  EXPECT_THAT(host::TakeLogTexts(),
              Contains("ERROR: Currently ZUNA 1.5 HW device can only be drived by uP."));

  TestNetwork stored;
  stored.Add(TargetId::KOLVEX_2_0, {{0}}, {{0}});
  runtime = Runtime::CreateDefault();
  ASSERT_TRUE(runtime->SetCompiledNetwork(stored.Take()));
  EXPECT_FALSE(runtime->Prepare());
}

}  // namespace
}  // namespace quiren::test
