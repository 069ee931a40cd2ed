// Tests the simulated libraries of the KIPU, the chip's vector processor. Its runtime library
// records commands in a batch, and turns this into a pattern. The player library executes patterns.

#include <gmock/gmock.h>
#include <sys/mman.h>

#include <numeric>

#include "common/FileDescriptor.h"
#include "host/platform/LogRecords.h"
#include "host/soc/Soc.h"
#include "tests/api/Surroundings.h"
#include "tests/host/kipu/Descriptions.h"

namespace quiren::host::kipu {
namespace {

using quiren::kipu::BatchEvent;
using quiren::kipu::Buffer;
using quiren::kipu::CopyArgbCommand;
using testing::Each;
using testing::ElementsAre;
using testing::HasSubstr;

constexpr uint8_t kUnwritten = 0xA5;  // fills the KIPU's memory until something else is written

// Returns the bytes first, first + 1 and so on.
Bytes CountFrom(size_t size, uint8_t first = 0) {
  Bytes bytes(size);
  std::iota(bytes.begin(), bytes.end(), first);
  return bytes;
}

TEST(KipuPattern, CopiesPartsOfTensors) {
  Recording recording;
  const Buffer x = recording.Create("x", 80), y = recording.Create("y", 40);
  // Copies three rows of an image, from row 5 on, to row 1 of another image. `x` has 10 rows and
  // `y` has 5, each with 4 pixels of 2 bytes.
  EXPECT_TRUE(recording.Copy({x, {1, 10, 4, 2}, {0, 5, 0, 0}}, {y, {1, 5, 4, 2}, {0, 1, 0, 0}},
                             {1, 3, 4, 2}));
  PlayedPattern pattern(recording.Finish());
  pattern.Set("x", CountFrom(80));
  ASSERT_TRUE(pattern.Play());

  // Each byte of `x` is its own index, so row 5 begins with the byte 5 * kRow.
  constexpr int kRow = 4 * 2;
  Bytes expected(40, kUnwritten);
  std::iota(expected.begin() + kRow, expected.begin() + 4 * kRow, 5 * kRow);
  EXPECT_EQ(pattern.Get("y"), expected);
}

TEST(KipuPattern, AFillRepeatsItsPatternInEachRow) {
  Recording recording;
  const Buffer y = recording.Create("y", 36);
  // Fills a part of 4 rows with 9 bytes each: from row 1 on 3 rows, and from byte 2 on 5 bytes. The
  // pattern {1, 2} fits into these 5 bytes two and a half times.
  EXPECT_TRUE(recording.Fill({y, {1, 1, 4, 9}, {0, 0, 1, 2}}, {1, 1, 3, 5}, {1, 2}));
  PlayedPattern pattern(recording.Finish());
  ASSERT_TRUE(pattern.Play());
  constexpr uint8_t k = kUnwritten;
  EXPECT_THAT(pattern.Get("y"), ElementsAre(k, k, k, k, k, k, k, k, k,  //
                                            k, k, 1, 2, 1, 2, 1, k, k,  //
                                            k, k, 1, 2, 1, 2, 1, k, k,  //
                                            k, k, 1, 2, 1, 2, 1, k, k));
}

TEST(KipuPattern, PixelsOfThreeElementsBecomePixelsOfFour) {
  Recording recording;
  const Buffer x = recording.Create("x", 24), y = recording.Create("y", 32);
  // Copies the right column of an image with two rows, two columns and 16-bit elements. So a pixel
  // has 3 * 2 bytes in `x` and 4 * 2 bytes in `y`, where the fourth element becomes 0.
  const uint32_t from[] = {6, 0, 0, 0}, fromRegion[] = {6, 2, 1, 1}, fromPitches[] = {12, 24, 24};
  const uint32_t to[] = {8, 0, 0, 0}, toRegion[] = {8, 2, 1, 1}, toPitches[] = {16, 32, 32};
  CopyArgbCommand copy;
  copy.source = {x.get(), from, fromRegion, fromPitches};
  copy.target = {y.get(), to, toRegion, toPitches};
  copy.elementBytes = 2;
  EXPECT_TRUE(recording.Record(quiren::kipu::kCopyArgb, &copy));
  PlayedPattern pattern(recording.Finish());
  pattern.Set("x", CountFrom(24));
  ASSERT_TRUE(pattern.Play());
  constexpr uint8_t k = kUnwritten;
  EXPECT_THAT(pattern.Get("y"), ElementsAre(k, k, k, k, k, k, k, k, 6, 7, 8, 9, 10, 11, 0, 0,  //
                                            k, k, k, k, k, k, k, k, 18, 19, 20, 21, 22, 23, 0, 0));
}

TEST(KipuPattern, CommandsOfABatchThatIsOutOfOrderMustWaitForEachOther) {
  struct Case {
    bool isOutOfOrder, waits;
    bool isRight;  // whether the second copy gets what the first one has written
  };
  // In a batch that is out of order, the simulated KIPU always runs the last command that may
  // start. So without `waits`, it copies `b` to `c` before `b` is written.
  for (const auto& [isOutOfOrder, waits, isRight] :
       std::vector<Case>{{.isOutOfOrder = false, .waits = false, .isRight = true},
                         {.isOutOfOrder = true, .waits = false, .isRight = false},
                         {.isOutOfOrder = true, .waits = true, .isRight = true}}) {
    Recording recording(isOutOfOrder);
    const Buffer a = recording.Create("a", 8), b = recording.Create("b", 8),
                 c = recording.Create("c", 8);
    const BatchEvent first = recording.Copy(a, b);
    recording.Copy(b, c, waits ? std::vector{first} : std::vector<BatchEvent>());
    PlayedPattern pattern(recording.Finish());
    pattern.Set("a", CountFrom(8));
    ASSERT_TRUE(pattern.Play());
    EXPECT_EQ(pattern.Get("b"), CountFrom(8));
    EXPECT_EQ(pattern.Get("c") == CountFrom(8), isRight) << isOutOfOrder << waits;
  }
}

// The arguments of a pattern are the buffers that get memory before it runs. Constants are none of
// them, since the pattern contains their bytes.
TEST(KipuPattern, ItsArgumentsAreTheBuffersThatCommandsUse) {
  // Records copies of 8 bytes: from the constant to a part of the arena, from there to `dumped`,
  // and at last to `y`.
  const auto record = [] {
    Recording recording;
    const Buffer arena = recording.Create("arena", 64, quiren::kipu::kL1Buffer);
    const Buffer unused = recording.Create("unused", 64);
    const Buffer constant = recording.CreateConstant(CountFrom(100));
    const Buffer y = recording.Create("y", 8);
    const Buffer part = recording.Carve(arena, /*origin=*/16, /*size=*/8, /*flags=*/1, "part");
    // This part of the arena is an argument of its own because of the flag kNamedBuffer.
    const Buffer dumped =
        recording.Carve(arena, /*origin=*/16, /*size=*/8,
                        quiren::kipu::kScratchBuffer | quiren::kipu::kNamedBuffer, "a_DUMP_TILE_0");
    recording.Copy(recording.Carve(constant, /*origin=*/50, /*size=*/8, /*flags=*/1, ""), part);
    recording.Copy(part, dumped);
    recording.Copy(dumped, y);
    return recording.Finish();
  };
  const Bytes bytes = record();
  EXPECT_EQ(record(), bytes) << "the same batch gives another pattern";
  PlayedPattern pattern(bytes);
  EXPECT_THAT(pattern.GetNames(), ElementsAre("arena", "a_DUMP_TILE_0", "y"));
  EXPECT_THAT(pattern.GetList(quiren::kipu::kArgumentSizes), ElementsAre(64, 8, 8));

  // Each byte of the constant is its own index, and the copy has begun at byte 50.
  ASSERT_TRUE(pattern.Play());
  EXPECT_EQ(pattern.Get("a_DUMP_TILE_0"), CountFrom(8, 50));
  EXPECT_EQ(pattern.Get("y"), CountFrom(8, 50));
}

TEST(KipuPattern, RefusesWrongCommandsAndLogsWhy) {
  Recording recording, other;
  const Buffer x = recording.Create("x", 8), y = recording.Create("y", 8);
  const BatchEvent foreign = other.Copy(x, y);
  TakeLogTexts();  // removes earlier texts

  // A constant can't be written.
  EXPECT_FALSE(recording.Copy(x, recording.CreateConstant(CountFrom(8))));
  // Both buffers have 8 bytes, not 9.
  EXPECT_FALSE(recording.Copy({x, {1, 1, 1, 8}}, {y, {1, 1, 1, 8}}, {1, 1, 1, 9}));
  // A copy of 0 rows is refused with the same text as one that is too large.
  EXPECT_FALSE(recording.Copy({x, {1, 1, 1, 8}}, {y, {1, 1, 1, 8}}, {1, 1, 0, 8}));
  // A command can only wait for commands of its own batch.
  EXPECT_FALSE(recording.Copy(x, y, {foreign}));
  // There are no bytes to fill the buffer with.
  EXPECT_FALSE(recording.Fill({y, {1, 1, 1, 8}}, {1, 1, 1, 8}, /*pattern=*/{}));
  EXPECT_THAT(TakeLogTexts(),
              ElementsAre(HasSubstr("writes a constant"), HasSubstr("reaches beyond a buffer"),
                          HasSubstr("reaches beyond a buffer"), HasSubstr("of another batch"),
                          HasSubstr("fill")));

  // The batch can still be used, until it is finished.
  EXPECT_TRUE(recording.Copy(x, y));
  EXPECT_FALSE(recording.Finish().empty());
  EXPECT_FALSE(recording.Copy(x, y)) << "the batch is finished";
}

// L1 is the KIPU's own memory. The variable has the sizes of the two parts of L1 that the runtime
// library reserves, and how much of L1 the library uses.
TEST(KipuPattern, AnEnvironmentVariableSaysHowMuchOfL1TheRuntimeReserves) {
  const test::Variable reserved("QUIREN_HOST_KIPU_RESERVED", "65536,7,32769");
  const Recording recording;
  const auto ask = [&](uint32_t item) {
    using namespace quiren::kipu;
    return GetValue<uint64_t>(clGetBatchInfoVYK, recording.config.batch.get(), item);
  };
  EXPECT_EQ(ask(quiren::kipu::kBatchReservedFirst), 65536);
  EXPECT_EQ(ask(quiren::kipu::kBatchReservedSecond), 7);
  EXPECT_EQ(ask(quiren::kipu::kBatchReservedUse), 32769);
}

TEST(KipuPattern, FailsIfTheMemoryOfAnArgumentIsTooSmall) {
  Recording recording;
  recording.Copy(recording.Create("x", 8), recording.Create("y", 8));
  PlayedPattern pattern(recording.Finish());
  // `y`, which needs 8 bytes, gets a buffer with 7.
  const auto& [first, second] = quiren::kipu::kEngineAllocationValues;
  quiren::kipu::EngineMemoryRecord* small =
      quiren::kipu::cmm_alloc(nullptr, /*size=*/7, first, second);
  quiren::kipu::kipu_player_setPatternInfo(pattern.Get(), /*argument=*/1, sizeof *small, small);
  TakeLogTexts();  // removes earlier texts
  EXPECT_FALSE(pattern.Play());
  EXPECT_THAT(TakeLogTexts(), ElementsAre(HasSubstr("\"y\") has 7 of 8 bytes")));
  quiren::kipu::cmm_free(nullptr, small);
}

// Executes a pattern without the player library. The kernel driver does so, too: it passes the
// buffer that the player has made of the pattern to the KIPU.
class KipuCommand : public testing::Test {
 protected:
  // Runs the pattern until it is done or waits for a hardware semaphore. `signals` has the signals
  // that accelerators have sent to such semaphores. The pattern takes those that it waits for, and
  // adds its own. `summary` gets the size of the records that tell when kernels ran.
  soc::Job::State Run(PlayedPattern& pattern, soc::Signals& signals) {
    uint8_t* memory = nullptr;
    uint32_t type = 0, direction = 0;
    EXPECT_EQ(kipu_player_decodePattern(pattern.Get()), 0);
    const auto ask = [&](uint32_t item, auto& value) {
      EXPECT_EQ(kipu_player_getPatternCmdsInfo(pattern.Get(), item, sizeof value, &value, nullptr),
                0);
    };
    ask(quiren::kipu::kBufferAddresses, memory);
    ask(quiren::kipu::kCommandTypes, type);
    ask(quiren::kipu::kBufferDirections, direction);
    EXPECT_EQ(direction, 1);  // the KIPU reads the buffer
    const soc::SubCommand command = {
        .type = soc::AcceleratorType{type},
        .core = 0,
        .buffers = {{memory, static_cast<size_t>(soc::Find(memory).size)},
                    {reinterpret_cast<uint8_t*>(&summary), sizeof summary}},
        .memory = {},
        .signals = &signals};
    const auto job = soc::FindSimulator(command.type)->Start(command);
    return job ? job->Run() : soc::Job::State::kFailed;
  }

  quiren::kipu::CounterSummary summary;
};

TEST_F(KipuCommand, WaitsForSemaphoresAndSendsThem) {
  // Records a copy that waits for a signal of the semaphores 3 and 5. When it is done, it sends a
  // signal to semaphore 9.
  Recording recording(/*isOutOfOrder=*/true);
  const Buffer x = recording.Create("x", 8), y = recording.Create("y", 8);
  const BatchEvent start =
      recording.SetSemaphores(nullptr, quiren::kipu::kWaitForSemaphores, {3, 5});
  const BatchEvent done = recording.Copy(x, y, {start});
  recording.SetSemaphores(done, quiren::kipu::kSendSemaphores, {9});
  PlayedPattern pattern(recording.Finish());
  pattern.Set("x", CountFrom(8));
  EXPECT_FALSE(pattern.Play()) << "nobody sends the semaphores";

  // In soc::Signals, {~0u, 3} stands for semaphore 3, followed by the number of its signals. Since
  // semaphore 5 has none yet, the copy must not start.
  soc::Signals signals = {{{~0u, 3}, 1}};
  EXPECT_EQ(Run(pattern, signals), soc::Job::State::kWaiting);
  EXPECT_THAT(pattern.Get("y"), Each(kUnwritten));

  // Semaphore 5 gets two signals, of which the pattern takes one.
  signals[{~0u, 5}] = 2;
  EXPECT_EQ(Run(pattern, signals), soc::Job::State::kDone);
  EXPECT_EQ(pattern.Get("y"), CountFrom(8));
  EXPECT_EQ(signals, (soc::Signals{{{~0u, 3}, 0}, {{~0u, 5}, 1}, {{~0u, 9}, 1}}));
}

TEST_F(KipuCommand, RecordsTheTimesOfKernelsWhileThereIsRoom) {
  // There are two kernels with a start and an end each, but room for three records.
  using quiren::kipu::CounterRecord;
  Recording recording;
  const KipuTensorDesc x = Tensor(DataType::kFloat32, {4});
  RecordedOperation relu(Describe(quiren::kipu::op::kReLU, {x}, {x}), recording);
  RecordedOperation::Events events;
  const Buffer a = recording.Create("a", 16), b = recording.Create("b", 16);
  relu.Record({a}, {b}, events);
  relu.Record({b}, {a}, events);
  // Both kernels belong to layer 7, the number that RecordedOperation gives to every operation.
  // They are the layer's tiles 0 and 1, and have the ids 1 and 2.
  EXPECT_EQ(recording.GetKernels(), "0:Relu_L7_T0:0:1;0:Relu_L7_T1:0:2");

  PlayedPattern pattern(recording.Finish());
  pattern.Set("a", Bytes(16));
  ASSERT_EQ(kipu_player_setPatternProperty(pattern.Get(), quiren::kipu::kCounterBytes,
                                           3 * sizeof(CounterRecord)),
            0);
  ASSERT_TRUE(pattern.Play());

  // The summary has the size of all records, and the ticks per second of their clock.
  constexpr uint32_t kTicksPerSecond = 1'000'000'000;
  EXPECT_THAT(pattern.GetList(quiren::kipu::kCounterSummary),
              ElementsAre(3 * sizeof(CounterRecord), kTicksPerSecond));
  // There is one buffer with records. Type 0 means that it holds CounterRecords.
  EXPECT_THAT(pattern.GetList(quiren::kipu::kProfileBufferTypes), ElementsAre(0));

  // The end of the second kernel is missing.
  CounterRecord records[3];
  ASSERT_EQ(kipu_player_getPatternSubInfo(pattern.Get(), 0, 0, sizeof records, &records, nullptr),
            0);
  for (const auto& [i, kernel, event] : {std::tuple(0, 1, CounterRecord::kStart),
                                         {1, 1, CounterRecord::kEnd},
                                         {2, 2, CounterRecord::kStart}}) {
    EXPECT_EQ(records[i].kernel, CounterRecord::kValid | kernel);
    EXPECT_EQ(records[i].event, event);
  }
  EXPECT_LT(records[1].ticks - records[0].ticks, kTicksPerSecond);  // it took less than a second

  // The KIPU writes the summary to the second buffer of its command.
  soc::Signals signals;
  summary = {};
  EXPECT_EQ(Run(pattern, signals), soc::Job::State::kDone);
  EXPECT_EQ(summary.bytes, sizeof records);
}

// The KIPU sees what the CPU has written to the file, once the memory is flushed.
TEST(KipuMemory, IsSharedWithFilesThatAreLargeEnough) {
  const util::FileDescriptor file(memfd_create("test", MFD_CLOEXEC));
  ASSERT_EQ(ftruncate(file.Get(), 100), 0);
  EXPECT_EQ(quiren::kipu::cmm_import(nullptr, file.Get(), /*size=*/101), nullptr);
  quiren::kipu::EngineMemoryRecord* record =
      quiren::kipu::cmm_import(nullptr, file.Get(), /*size=*/100);
  ASSERT_NE(record, nullptr);
  EXPECT_EQ(record->size, 100);

  // Write a text of 5 bytes, with its null, to the file at offset 50. Read it at the address by
  // which the KIPU finds it.
  ASSERT_EQ(pwrite(file.Get(), "here", 5, 50), 5);
  EXPECT_EQ(quiren::kipu::cmm_flush(nullptr, record), 0);
  EXPECT_STREQ(reinterpret_cast<char*>(soc::Memory().At(record->deviceAddress + 50, 5)), "here");
  quiren::kipu::cmm_unimport(nullptr, record);
}

}  // namespace
}  // namespace quiren::host::kipu
