// The stand-in for the kernel driver's library. A command consists of sub-commands, each for one
// accelerator. Sub-commands of the same pack run side by side, and edges order them.

#include <fmt/core.h>
#include <gmock/gmock.h>
#include <poll.h>
#include <sys/eventfd.h>
#include <sys/mman.h>

#include <cstring>
#include <thread>

#include "common/FileDescriptor.h"
#include "host/platform/LogRecords.h"
#include "host/soc/Soc.h"
#include "quiren/proprietary/kolvex/Kolvex.h"

namespace quiren::kolvex {
namespace {

namespace soc = host::soc;
using testing::ElementsAre;
using testing::HasSubstr;

// What a sub-command of these tests does, with its arguments `first` and `second`:
//
//   kSend, kTake   the sender and the receiver of a signal. kTake waits until it was sent.
//   kStore         a device address, and the value to write there
//   kLoad          a device address, whose value is added to SteppingSimulator::loaded
//   kSleep         a time in milliseconds
struct Step {
  enum What : uint32_t { kEnd, kSend, kTake, kStore, kLoad, kSleep, kFail } what;
  uint32_t first = 0, second = 0;
};

// An accelerator that executes the steps in a sub-command's first buffer. It remembers which
// sub-commands have ended, and what they have loaded.
struct SteppingSimulator : soc::Simulator {
  struct Work : soc::Job {
    Work(SteppingSimulator& simulator, const soc::SubCommand& subCommand)
        : owner(simulator), command(subCommand) {}
    State Run() override {
      for (;; ++step) {
        const std::pair signal(step->first, step->second);
        switch (step->what) {
          case Step::kEnd:
            owner.finished.push_back(
                fmt::format("{}.{}", static_cast<int>(command.type), command.core));
            return State::kDone;
          case Step::kSend:
            ++(*command.signals)[signal];
            break;
          case Step::kTake:
            if ((*command.signals)[signal] == 0) return State::kWaiting;
            --(*command.signals)[signal];
            break;
          case Step::kStore:
          case Step::kLoad: {
            uint8_t* memory = command.memory.At(step->first, sizeof(uint32_t));
            if (!memory) return State::kFailed;
            if (step->what == Step::kStore) std::memcpy(memory, &step->second, sizeof(uint32_t));
            if (step->what == Step::kLoad)
              std::memcpy(&owner.loaded.emplace_back(), memory, sizeof(uint32_t));
            break;
          }
          case Step::kSleep:
            std::this_thread::sleep_for(std::chrono::milliseconds(step->first));
            break;
          case Step::kFail:
            return State::kFailed;
        }
      }
    }
    SteppingSimulator& owner;
    const soc::SubCommand& command;
    const Step* step = reinterpret_cast<const Step*>(command.buffers[0].data());
  };
  std::unique_ptr<soc::Job> Start(const soc::SubCommand& command) override {
    return std::make_unique<Work>(*this, command);
  }
  // The type and core of each sub-command, in the order in which they have ended. The types are 2
  // for ZUNA and 4 for EDMA. The core is the sub-command's index among those of this type in its
  // pack. So "2.1" is the second sub-command for ZUNA in a pack.
  std::vector<std::string> finished;
  std::vector<uint32_t> loaded;
};

class KolvexDriverTest : public testing::Test {
 protected:
  KolvexDriverTest() {
    for (const auto type : kTypes) soc::SetSimulator(type, &simulator);
    host::TakeLogTexts();
  }
  ~KolvexDriverTest() override {
    EXPECT_EQ(kolvexSession_deleteCmd(session, command), 0);
    for (void* buffer : buffers) EXPECT_EQ(kolvexSession_cmdBufFree(session, buffer), 0);
    EXPECT_EQ(kolvexSession_deleteInstance(session), 0);
    for (const auto type : kTypes) soc::SetSimulator(type, nullptr);
  }

  // Adds a sub-command with these steps, and returns its handle. The sub-command sees the contents
  // that L1 has in the context with the number `l1Context`.
  Handle Add(DeviceType type, std::vector<Step> steps, uint64_t l1Context = 0) {
    const Handle subCommand = kolvexCmd_createSubcmd(command, type);
    steps.push_back({Step::kEnd});
    void* buffer = kolvexSession_cmdBufAlloc(session, steps.size() * sizeof(Step), 256);
    std::memcpy(buffer, steps.data(), steps.size() * sizeof(Step));
    EXPECT_EQ(kolvexSubCmd_addCmdBuf(subCommand, buffer, Direction::kToDevice), 0);
    EXPECT_EQ(kolvexSubCmd_setParam(subCommand, SubCommandParameter::kL1Usage, sizeof(uint32_t)),
              0);
    EXPECT_EQ(kolvexSubCmd_setParam(subCommand, SubCommandParameter::kL1Context, l1Context), 0);
    buffers.push_back(buffer);
    return subCommand;
  }
  // Returns 0 if the command has run to its end, kTimedOut, or -1 for a failure.
  int BuildAndRun() {
    EXPECT_EQ(kolvexCmd_build(command), 0);
    return kolvexCmd_run(command);
  }

  static constexpr soc::AcceleratorType kTypes[] = {soc::AcceleratorType::kZuna,
                                                    soc::AcceleratorType::kEdma};
  SteppingSimulator simulator;
  const Handle session = kolvexSession_createInstance();
  Handle command = kolvexSession_createCmd(session);
  std::vector<void*> buffers;
};

// Builds a command of three sub-commands. The one that was added first must run last.
TEST_F(KolvexDriverTest, PacksRunInTheOrderOfTheirEdges) {
  const Handle last = Add(DeviceType::kEdma, {});
  // `first` ends after `beside`, since it waits for a signal from there. The numbers 0 and 1 only
  // identify the signal here.
  const Handle first = Add(DeviceType::kZuna, {{Step::kTake, 0, 1}});
  const Handle beside = Add(DeviceType::kZuna, {{Step::kSend, 0, 1}});
  // The edge begins at one sub-command of the pack, but `last` waits for both.
  kolvexCmd_setDependencyPack(command, first, beside);
  kolvexCmd_setDependencyEdge(command, beside, last);
  setenv("QUIREN_HOST_COMMANDS", "1", /*overwrite=*/1);  // makes the driver log the command
  EXPECT_EQ(BuildAndRun(), 0);
  unsetenv("QUIREN_HOST_COMMANDS");
  EXPECT_THAT(simulator.finished, ElementsAre("2.1", "2.0", "4.0"));

  // Sub-commands are numbered in the order in which they were added. Parameter 3 is kL1Usage, and 5
  // is kL1Context. Each step takes 12 bytes of a buffer, and `last` only has the step kEnd.
  EXPECT_THAT(host::TakeLogTexts(),
              ElementsAre("sub-command 0: type 4, parameters 3=4 5=0, buffers 12",
                          "sub-command 1: type 2, parameters 3=4 5=0, buffers 24",
                          "sub-command 2: type 2, parameters 3=4 5=0, buffers 24",
                          "packs 1+2 0, edges 2>0"));

  // With another edge, `first` and `last` wait for each other. Such a command can't be built, and
  // so it can't run either.
  kolvexCmd_setDependencyEdge(command, last, first);
  EXPECT_NE(kolvexCmd_build(command), 0) << "a cycle";
  EXPECT_EQ(kolvexCmd_run(command), -1);
}

// Three sub-commands form a pack. An edge makes one of them wait for `before`, which was added
// last. `before` must end first, since the other two wait, too.
TEST_F(KolvexDriverTest, AnEdgeToOneSubCommandMakesItsWholePackWait) {
  const Handle first = Add(DeviceType::kZuna, {});
  const Handle second = Add(DeviceType::kZuna, {});
  const Handle third = Add(DeviceType::kZuna, {});
  const Handle before = Add(DeviceType::kEdma, {});
  // The second call joins a pack of two to another sub-command.
  kolvexCmd_setDependencyPack(command, second, third);
  kolvexCmd_setDependencyPack(command, first, second);
  kolvexCmd_setDependencyEdge(command, before, third);
  EXPECT_EQ(BuildAndRun(), 0);
  ASSERT_EQ(simulator.finished.size(), 4u);
  EXPECT_EQ(simulator.finished[0], "4.0");  // `before`, the only one for EDMA
}

TEST_F(KolvexDriverTest, RefusesAnEdgeToAnythingButASubCommand) {
  const Handle mine = Add(DeviceType::kZuna, {});
  kolvexCmd_setDependencyEdge(command, mine, /*second=*/command);
  EXPECT_NE(kolvexCmd_build(command), 0);
}

// Core 0 sends a signal to core 1, and then waits for its answer.
TEST_F(KolvexDriverTest, SubCommandsOfAPackCanWaitForEachOther) {
  const Handle first = Add(DeviceType::kZuna, {{Step::kSend, 0, 1}, {Step::kTake, 1, 0}});
  const Handle second = Add(DeviceType::kZuna, {{Step::kTake, 0, 1}, {Step::kSend, 1, 0}});
  kolvexCmd_setDependencyPack(command, first, second);
  EXPECT_EQ(BuildAndRun(), 0);
  EXPECT_THAT(simulator.finished, ElementsAre("2.1", "2.0"));
}

// Each of two cores waits for a signal that the other one would only send afterwards.
TEST_F(KolvexDriverTest, TimesOutWhenAllSubCommandsWait) {
  const Handle first = Add(DeviceType::kZuna, {{Step::kTake, 1, 0}, {Step::kSend, 0, 1}});
  const Handle second = Add(DeviceType::kZuna, {{Step::kTake, 0, 1}, {Step::kSend, 1, 0}});
  kolvexCmd_setDependencyPack(command, first, second);
  EXPECT_EQ(BuildAndRun(), kTimedOut);
}

// Each of the two sub-commands is a pack of its own. The first one takes 5 ms, but the abort time
// is 1 ms. So the first one still ends, and the second one doesn't start.
TEST_F(KolvexDriverTest, StartsNoFurtherPackAfterItsAbortTime) {
  Add(DeviceType::kZuna, {{Step::kSleep, /*milliseconds=*/5}});
  Add(DeviceType::kZuna, {});
  const auto id = CommandParameter::kAbortTime;
  const uint64_t milliseconds = 1;
  EXPECT_EQ(kolvexCmd_setParams(&command, /*count=*/1, &id, &milliseconds), 0);
  EXPECT_EQ(BuildAndRun(), kTimedOut);
  EXPECT_THAT(simulator.finished, ElementsAre("2.0"));
}

TEST_F(KolvexDriverTest, SaysWhyACommandFails) {
  // Runs the command, which must fail and log the reason. Then replaces it by an empty command.
  const auto expectFailure = [&](const char* reason) {
    host::TakeLogTexts();
    EXPECT_EQ(BuildAndRun(), -1);
    EXPECT_THAT(host::TakeLogTexts(), ElementsAre(HasSubstr(reason)));
    EXPECT_EQ(kolvexSession_deleteCmd(session, command), 0);
    command = kolvexSession_createCmd(session);
  };
  Add(DeviceType::kEdma, {{Step::kFail}});
  expectFailure("sub-command 0 of 1 has failed");

  kolvexCmd_createSubcmd(command, DeviceType::kZuna);  // unlike Add, this attaches no buffer
  expectFailure("has no buffers");

  Add(DeviceType{5}, {});
  expectFailure("no accelerator of type 5");
}

// L1 is the memory on the chip. All contexts find it at the same address, but each has contents of
// its own there. From context 2 on, the contents are lost after each run.
TEST_F(KolvexDriverTest, EachL1ContextHasItsOwnContents) {
  void* l1 = kolvexSession_memAlloc(session, /*size=*/0, /*alignment=*/0, MemoryType::kL1,
                                    /*flags=*/0);
  ASSERT_NE(l1, nullptr);
  constexpr uint64_t kL1Size = 16 << 20;  // 16 MB, whatever size the caller asks for
  EXPECT_EQ(kolvexSession_memGetInfoFromHostPtr(session, l1, MemoryInfo::kSize), kL1Size);
  const auto address = static_cast<uint32_t>(
      kolvexSession_memGetInfoFromHostPtr(session, l1, MemoryInfo::kDeviceAddress));

  // In each context, store the context's number at the same address. Then load it again, in another
  // order.
  for (const uint32_t context : {1, 2, 3}) {
    Add(DeviceType::kZuna, {{Step::kStore, address, context}}, context);
  }
  for (const uint32_t context : {3, 1, 2})
    Add(DeviceType::kZuna, {{Step::kLoad, address}}, context);
  EXPECT_EQ(BuildAndRun(), 0);
  EXPECT_THAT(simulator.loaded, ElementsAre(3, 1, 2));
  EXPECT_EQ(*static_cast<uint32_t*>(l1), 1u);  // the session itself sees context 1

  // A second command loads from the same address. Only context 1 has kept its contents, and the
  // others find 0.
  const Handle before = std::exchange(command, kolvexSession_createCmd(session));
  for (const uint32_t context : {3, 1, 2})
    Add(DeviceType::kZuna, {{Step::kLoad, address}}, context);
  EXPECT_EQ(BuildAndRun(), 0);
  EXPECT_THAT(simulator.loaded, ElementsAre(3, 1, 2, 0, 1, 0));
  EXPECT_EQ(kolvexSession_deleteCmd(session, before), 0);
}

// A fence is a file descriptor that becomes readable when it signals. The run must begin when the
// input fence signals, and the output fence must signal at the end of the run.
TEST_F(KolvexDriverTest, AFencedRunWaitsForItsFence) {
  Add(DeviceType::kZuna, {{Step::kSleep, /*milliseconds=*/5}});
  ASSERT_EQ(kolvexCmd_build(command), 0);
  util::FileDescriptor input(eventfd(0, 0));
  const util::FileDescriptor output(kolvexCmd_runFence(command, input.Get(), 0, 0));
  ASSERT_TRUE(output);

  // Before the input fence signals, the run doesn't end within 10 ms, although it only takes 5 ms.
  pollfd request = {output.Get(), POLLIN, 0};
  EXPECT_EQ(poll(&request, 1, /*timeout=*/10), 0);

  eventfd_write(input.Get(), 1);                    // signals the input fence
  input = {};                                       // closes it; the driver uses a copy
  EXPECT_EQ(poll(&request, 1, /*timeout=*/-1), 1);  // waits for the end of the run

  // Reading the status synchronises with the driver's thread in a way that sanitizers understand.
  // They don't know that a fence does so, too.
  EXPECT_EQ(kolvexCmd_getRunInfo(command, CommandInfo::kStatus),
            static_cast<uint64_t>(RunStatus::kDone));
  EXPECT_THAT(simulator.finished, ElementsAre("2.0"));
  // The sub-command was created just after the command, so it has the next handle.
  const Handle subCommand = command + 1;
  constexpr uint64_t kMicroseconds = 5000;  // the 5 ms that it sleeps
  EXPECT_GE(kolvexSubCmd_getRunInfo(subCommand, SubCommandInfo::kIpTime), kMicroseconds);

  EXPECT_EQ(kolvexCmd_run(command), 0) << "a run without fences, after one with fences";
}

// Also checks which addresses can be flushed and invalidated, and how much of a file can be
// imported.
TEST_F(KolvexDriverTest, RefusesToReleaseMemoryTwiceOrAsAnotherKind) {
  void* data = kolvexSession_memAlloc(session, /*size=*/100, /*alignment=*/256, MemoryType::kPlain,
                                      /*flags=*/0);
  // Any address in the driver's memory can be flushed or invalidated, but no other address.
  EXPECT_EQ(kolvexSession_memFlush(session, static_cast<char*>(data) + 50), 0);
  EXPECT_EQ(kolvexSession_memInvalidate(session, &data), -1) << "not the driver's";

  EXPECT_EQ(kolvexSession_cmdBufFree(session, data), -1) << "not a command buffer";
  EXPECT_EQ(kolvexSession_memFree(session, data), 0);
  EXPECT_EQ(kolvexSession_memFree(session, data), -1) << "released already";

  // A file of 5000 bytes can be imported with a length of up to 5000.
  const util::FileDescriptor file(memfd_create("test", MFD_CLOEXEC));
  ASSERT_EQ(ftruncate(file.Get(), 5000), 0);
  EXPECT_EQ(kolvexSession_memImport(session, file.Get(), 5001), nullptr);
  void* import = kolvexSession_memImport(session, file.Get(), 4096);
  ASSERT_NE(import, nullptr);
  EXPECT_EQ(kolvexSession_memUnImport(session, import), 0);
}

}  // namespace
}  // namespace quiren::kolvex
